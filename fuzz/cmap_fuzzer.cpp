// The input is read as a font's embedded CMap, as its ToUnicode data and as a file of the codemap folder. Its last
// bytes are also the string that is looked up in each.
#include "fonts/cmap/cmap_file.h"
#include "fonts/font_fixture.h"
#include "fonts/font_text.h"
#include "fuzzer.h"

namespace nimbrel::test {
namespace {

constexpr size_t shownBytes = 32;

void readAsStreams(std::string_view program, ByteView shown) {
    const TestFont font{type0("/BaseFont/Mincho/Encoding 6 0 R/ToUnicode 6 0 R", "Japan1"), stream("", program)};
    shownText(font, shown);
    for (const uint8_t code : shown) {
        font.width(code);
        QDFontLookupToUnicodeBest(font, code);
    }
}

void readAsFile(std::string_view contents, ByteView shown) {
    const TestFile file(contents);
    const QDCIDToUnicodeRec texts = loadCIDToUnicodeFile(file.path());
    for (const uint8_t cid : shown) texts.textOf(cid);

    const std::shared_ptr<QDCMapRec> cmap = QDCMapLoadFile(file.path());
    if (!cmap) return;
    cmap->settleCodeLengths();
    while (!shown.empty()) {
        const CharCode code = cmap->nextCode(shown);
        cmap->codeOf(cmap->map(code.value).cid);
        shown = shown.subspan(code.length);
    }
}

}  // namespace

void fuzz(ByteView input) {
    const ByteView shown = input.last(std::min(input.size(), shownBytes));
    readAsFile(asText(input), shown);
    readAsStreams(asText(input), shown);
}

}  // namespace nimbrel::test
