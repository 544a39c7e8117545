/*
 * Builds the text of a ToUnicode CMap and wraps it in a stream object. The two builders that take
 * codes with their texts differ only in whether neighbours are merged into ranges, while the
 * identity builder supplies fixed ranges of its own. All three end in the makeCMap that joins the
 * header, the bfrange blocks, the bfchar blocks and the closing operators. Codes are neither
 * sorted nor checked for duplicates, so the caller's order decides what can merge.
 */
#include "fonts/embed/to_unicode_writer.h"

#include "platform/code_page_conversion.h"
#include "support/format.h"
#include "support/format_tokens.h"

namespace nimbrel {
namespace {

constexpr size_t mostEntriesOfBlock = 100;

std::string header(CodeLength length) {
    const std::string registry = token::cidRegistry;
    return "/CIDInit /ProcSet findresource begin\r\n12 dict begin\r\nbegincmap\r\n/CIDSystemInfo\r\n"
           "<< /Registry (" +
           registry +
           ") /Ordering (UCS)  /Supplement 0 >>  def\r\n"
           "/CMapName /" +
           registry + "-Identity-UCS def\r\n/CMapType 2 def\r\n1 begincodespacerange\r\n" +
           (length == CodeLength::OneByte ? "<00> <FF>" : "<0000> <FFFF>") + "\r\nendcodespacerange\r\n";
}

// Two digits for each byte, to agree with the codespace range in the header: code 0x41 is <41>
// with OneByte and <0041> with TwoBytes.
std::string hex(uint16_t code, CodeLength length) { return formatted("<%0*X>", 2 * int(length), code); }

// Four digits for each UTF-16 unit, so a character above U+FFFF is written as its surrogate pair:
// U+1F600 gives <D83DDE00>.
std::string hex(std::u16string_view text) {
    std::string digits;
    for (const char16_t unit : text) digits += formatted("%04X", unit);
    return '<' + digits + '>';
}

/// The entries of one kind, in blocks of the size that readers are sure to take.
std::string blocks(std::span<const std::string> entries, const char* kind) {
    std::string text;
    // 250 entries make blocks of 100, 100 and 50. Without entries the text stays empty, so that no
    // block of size 0 is written.
    for (; !entries.empty(); entries = entries.subspan(std::min(entries.size(), mostEntriesOfBlock))) {
        const auto block = entries.first(std::min(entries.size(), mostEntriesOfBlock));
        text += formatted("%3zu begin%s\r\n", block.size(), kind);
        for (const std::string& entry : block) text += entry + "\r\n";
        text += formatted("end%s\r\n", kind);
    }
    return text;
}

/// Whether a range may go on from one code to the next. Only the last byte counts up, on either side.
bool continuesRange(const CodeText& previous, const CodeText& next) {
    constexpr int lastByte = 0xFF;
    // The sums are made in int, so 0xFFFF does not wrap round to 0. Codes 0x00FF and 0x0100 stay
    // apart because the low byte of the second is 0.
    return previous.text.size() == 1 && next.text.size() == 1 && next.code == previous.code + 1 &&
           next.text[0] == previous.text[0] + 1 && (next.code & lastByte) != 0 && (next.text[0] & lastByte) != 0;
}

QabObj makeCMap(QabDoc doc, std::span<const std::string> ranges, std::span<const std::string> characters,
                CodeLength length) {
    const std::string cmap = header(length) + blocks(ranges, "bfrange") + blocks(characters, "bfchar") +
                             "endcmap CMapName currentdict /CMap defineresource pop end end\r\n";
    return makeStream(doc, asBytes(cmap), makeDict(doc, {{atom::Filter, makeName(atom::FlateDecode)}}));
}

QabObj makeCMap(QabDoc doc, std::span<const CodeText> codes, CodeLength length, bool withRanges) {
    std::vector<std::string> ranges, characters;
    for (size_t i = 0, end; i < codes.size(); i = end) {
        // The run is i to end - 1. Codes 0x41 to 0x43 with the texts A to C become the one range
        // <0041> <0043> <0041>. A code with an empty text cannot join a run, and alone it gets no
        // entry.
        for (end = i + 1; withRanges && end < codes.size() && continuesRange(codes[end - 1], codes[end]);) ++end;
        const std::string first = hex(codes[i].code, length), text = hex(codes[i].text);
        if (end - i > 1)
            ranges.push_back(first + ' ' + hex(codes[end - 1].code, length) + ' ' + text);
        else if (!codes[i].text.empty())
            characters.push_back(first + ' ' + text);
    }
    return makeCMap(doc, ranges, characters, length);
}

}  // namespace

QabObj QDFontBuildToUnicodeCMap(QabDoc doc, std::span<const CodeText> codes, CodeLength length) {
    return makeCMap(doc, codes, length, /*withRanges=*/false);
}

QabObj QDEFontBuildToUnicodeStream(QabDoc doc, std::span<const CodeText> codes, CodeLength length) {
    return makeCMap(doc, codes, length, /*withRanges=*/true);
}

QabObj makeIdentityToUnicode(QabDoc doc) {
    // Nothing stands for the character 0.
    std::vector<std::string> ranges{"<0001> <00FF> <0001>"};
    // One range for each high byte, as only the last byte may count up: 0x4E gives <4E00> <4EFF>
    // <4E00>. The eight high bytes 0xD8 to 0xDF are left out, since a lone surrogate is no
    // character.
    for (uint32_t high = 1; high <= 0xFF; ++high)
        if (!isHighSurrogate(high << 8) && !isLowSurrogate(high << 8))
            ranges.push_back(formatted("<%02X00> <%02XFF> <%02X00>", high, high, high));
    return makeCMap(doc, ranges, {}, CodeLength::TwoBytes);
}

}  // namespace nimbrel
