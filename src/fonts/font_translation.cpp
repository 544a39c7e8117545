// The exported functions that translate shown strings for the host.
#include "fonts/cmap/collections.h"
#include "fonts/font_text.h"
#include "fonts/standard_fonts.h"
#include "objects/access.h"
#include "support/atoms.h"
#include "support/text/code_pages.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

// A null table, or an entry of 0 or less, leaves the byte as it is, so the result always has the
// length of the input.
Bytes translated(const XlateTable* table, ByteView bytes) {
    Bytes result(bytes.begin(), bytes.end());
    for (uint8_t& byte : result)
        if (table && (*table)[byte] > 0) byte = uint8_t((*table)[byte]);
    return result;
}

// Null when encodingTable has no table for the pair, which callers take as "leave the codes
// alone".
std::shared_ptr<const XlateTable> hostTable(const QDFontRec& font) {
    const auto [source, target] = hostTranslation(font);
    return encodingTable(source, target);
}

// Tries the sources in order: a ToUnicode map that is the identity or has entries, then the CMap
// of a Type0 font, then the byte table of a simple font. The first two may change the number of
// bytes; the last one can't.
std::string hostText(const QDFontRec& font, ByteView bytes) {
    const auto toUnicode = toUnicodeOf(&font);
    if (toUnicode->identity || !toUnicode->entries.empty()) return toCodePage(QUGetACP(), shownText(&font, bytes));
    if (font.subtype == atom::Type0) return QDCMapRecodeString(font.ordering, font.encoding, bytes);
    return std::string(asText(translated(hostTable(font).get(), bytes)));
}

// A null pointer or a length of 0 or less becomes an empty view, so the callers need no checks of
// their own.
ByteView hostBytes(const uint8_t* bytes, int32_t length) {
    return bytes && length > 0 ? ByteView(bytes, length) : ByteView();
}

/// Copies the whole units that fit, or only counts when there is no room at all.
int32_t deliver(std::string_view bytes, size_t unitSize, uint8_t* out, int32_t outSize) {
    // A negative outSize with a buffer is not a request to count: it passes this line and copies
    // nothing.
    if (!out || outSize == 0) return int32_t(bytes.size());
    // Rounds the room down to whole units: with units of 2 bytes and room for 5, at most 4 bytes
    // are copied and no UTF-16 unit is split.
    const size_t count = std::min(bytes.size(), size_t(std::max(outSize, 0)) / unitSize * unitSize);
    std::copy_n(bytes.begin(), count, out);
    return int32_t(count);
}

}  // namespace

Bytes recodeBetween(QUAtom source, QUAtom target, ByteView codes) {
    return translated(encodingTable(source, target).get(), codes);
}

HostTranslation hostTranslation(const QDFontRec& font) {
    if (isNull(font.encodingObj))
        return {font.metrics.flags & QDFontNonsymbolic ? atom::StandardEncoding : 0, atom::WinAnsiEncoding};
    // Such a font keeps its own character set, so its name serves as the target encoding in place
    // of WinAnsi.
    const bool ownEncoding = (font.metrics.flags & QDFontSymbolic) && isStandardSymbolFont(font.baseFont);
    return {font.encoding, ownEncoding ? font.baseFont : atom::WinAnsiEncoding};
}

}  // namespace nimbrel

using namespace nimbrel;

// The caller gives the table back with QDFontXlateTableRelease.
const int16_t* QDFontAcquireXlateTable(QDFont font) {
    return guarded([&] {
        const auto [source, target] = hostTranslation(*font);
        return QDEncodingAcquireXlateTable(source, target);
    });
}

void QDFontXlateTableRelease(const int16_t* table) { QDEncodingReleaseXlateTable(table); }

// `out` needs room for `length` bytes. Without a table the bytes are still copied, unchanged, and
// the result is false.
QUBool QDFontXlateString(QDFont font, const uint8_t* in, uint8_t* out, int32_t length) {
    return guarded([&]() -> QUBool {
        const auto table = hostTable(*font);
        deliver(asText(translated(table.get(), hostBytes(in, length))), 1, out, length);
        return table != nullptr;
    });
}

// Both arrays have 256 entries. The widths are gathered in a local array first, so `in` and `out`
// may be the same.
void QDFontXlateWidths(QDFont font, const int16_t* in, int16_t* out) {
    guarded([&] {
        // No table means that each width keeps its code. With one, a width moves to the code's
        // translation: if 65 becomes 97, in[65] lands at 97. Targets that no code reaches stay 0,
        // and where two codes share one the higher code wins.
        const auto table = font->encoding == atom::WinAnsiEncoding ? nullptr : hostTable(*font);
        std::array<int16_t, 256> widths{};
        for (int16_t code = 0; code < 256; ++code) {
            if (!table)
                widths[code] = in[code];
            else if ((*table)[code] > 0)
                widths[(*table)[code]] = in[code];
        }
        std::ranges::copy(widths, out);
    });
}

int32_t QDFontXlateToHost(QDFont font, const uint8_t* in, int32_t length, uint8_t* out, int32_t outSize) {
    return guarded([&] { return deliver(hostText(*font, hostBytes(in, length)), 1, out, outSize); });
}

int32_t QDFontXlateToUCS(QDFont font, const uint8_t* in, int32_t length, uint8_t* out, int32_t outSize) {
    return guarded([&] { return deliver(unitsToBytes(shownText(font, hostBytes(in, length))), 2, out, outSize); });
}

QUBool QDFontCanXlateToUCS(QDFont font) {
    return guarded([&]() -> QUBool {
        return QDFontHasUnicodeMap(font) || font->isCMapEncoding || QDFontGetCodePage(font) || font->charSet == 1 ||
               (!font->encoding && !font->embedded);
    });
}

uint32_t QDFontGetANSICodepage(QDFont font) {
    return guarded([&] { return QDFontGetCodePage(font).value_or(codePage::Western); });
}
