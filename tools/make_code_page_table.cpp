// Writes "CPT.Tab": for each UTF-16 unit a little-endian mask of the code pages in which it survives a round trip.
#include <cstdio>
#include <fstream>

#include "platform/code_page_conversion.h"

using namespace nimbrel;

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fputs("usage: make_code_page_table OUT\n", stderr);
        return 2;
    }
    std::ofstream table(argv[1], std::ios::binary);
    for (uint32_t unit = 0; unit <= 0xFFFF; ++unit) {
        unsigned mask = 0;
        for (size_t bit = 0; bit < codePage::supported.size(); ++bit) {
            const auto code = encodeCharacter(codePage::supported[bit], unit);
            if (code && decodeCharacter(codePage::supported[bit], *code) == unit) mask |= 1 << bit;
        }
        table.put(char(mask)).put(char(mask >> 8));
    }
    return table.flush() ? 0 : 1;
}
