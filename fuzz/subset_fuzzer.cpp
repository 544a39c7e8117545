// The input is a font file or a bare CFF program. It is cut down in every way, and what comes out is read back. Its
// last bytes choose the glyphs.
#include <nimbrel/font_tables.h>

#include "common/testing.h"
#include "fonts/embed/cff_subset.h"
#include "fonts/embed/subset.h"
#include "fuzzer.h"

namespace nimbrel::test {
namespace {

void checkProgram(const SubsetFont& font) {
    // A subset that cannot be read again would be a broken font in somebody's document.
    if (font.isCff) {
        if (attempt([&] { QDCffSubset(font.program, {{1}}, {}); }) != 0) std::abort();
        return;
    }
    const TempFolder folder;
    const auto face = SfntFace::open(folder.write("subset", asText(font.program)), 0);
    if (!face || attempt([&] { fileForSimpleFont(*face, {}); }) != 0) std::abort();
}

}  // namespace

void fuzz(ByteView input) {
    std::vector<uint16_t> glyphs;
    std::vector<uint32_t> cids;
    for (const uint8_t byte : input.last(std::min<size_t>(input.size(), 8))) {
        glyphs.push_back(byte);
        cids.push_back(byte * 200);
    }
    attempt([&] { checkProgram({QDCffSubset(input, glyphs, cids), /*isCff=*/true}); });
    const NamedGlyph named[] = {{"first", glyphs.empty() ? uint16_t(0) : glyphs.front(), 500}, {"second", 1, 500}};
    attempt([&] { checkProgram({nameCffGlyphs(input, named), /*isCff=*/true}); });

    const TempFolder folder;
    const std::string path = folder.write("font", asText(input));
    ytt_GetFontInfo(path.c_str(), 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    const auto face = SfntFace::open(path, 0);
    if (!face) return;
    attempt([&] { checkProgram(subsetForCIDFont(*face, glyphs)); });
    attempt([&] { checkProgram(subsetForCIDFont(*face, glyphs, cids)); });
    attempt([&] { checkProgram(subsetForSimpleFont(*face, glyphs)); });
    attempt([&] { checkProgram(fileForSimpleFont(*face, {})); });
}

}  // namespace nimbrel::test
