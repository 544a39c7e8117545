// The exported conversions of short strings between the host's code page and PDF text.
#include <nimbrel/host_text.h>

#include "fonts/encodings.h"
#include "support/atoms.h"
#include "support/text/code_pages.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

constexpr size_t markBytes = 2;

struct Encoding {
    QUAtom name;
    uint8_t euro;  ///< the tables go by the glyph names of before its time
};

constexpr Encoding pdfText{atom::PDFDocEncoding, 0xA0};
constexpr Encoding hostText{atom::WinAnsiEncoding, 0x80};

// Each byte is read before its place is written, so `in` and `out` may be the same buffer. Without
// a table or a buffer nothing is written.
void translate(const Encoding& from, const Encoding& to, const char* in, char* out, int32_t length) {
    attempt([&] {
        const auto table = encodingTable(from.name, to.name);
        for (int32_t i = 0; table && in && out && i < length; ++i) {
            const auto source = uint8_t(in[i]);
            // The euro bypasses the table: 0xA0 in PDF text becomes 0x80 for the host, and the
            // reverse. Whatever else has no counterpart becomes a space.
            const int16_t code = source == from.euro ? to.euro : (*table)[source];
            out[i] = code > 0 ? char(code) : ' ';
        }
    });
}

/// Any two of the bytes FE and FF count as the mark of big-endian UTF-16.
bool hasUnicodeMark(std::string_view text) {
    return text.size() >= markBytes && uint8_t(text[0]) >= 0xFE && uint8_t(text[1]) >= 0xFE;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDXlateToHost(const char* in, char* out, int32_t length) { translate(pdfText, hostText, in, out, length); }

int32_t QDXlateToPDFDocEnc(const char* in, char* out, int32_t length) {
    translate(hostText, pdfText, in, out, length);
    return length;
}

// Accepts UTF-16 with a mark or PDFDocEncoding. Without a buffer it returns the size needed.
int32_t QDXlateToHostEx(const char* in, int32_t length, char* out, int32_t size) {
    if (!in || length <= 0) return 0;
    const bool measuring = !out || size <= 0;
    if (const std::string_view text(in, length); hasUnicodeMark(text)) {
        return valueOr(0, [&] {
            const std::string host = toCodePage(QUGetACP(), unitsFromBytes(text.substr(markBytes)));
            if (measuring) return int32_t(host.size());
            // Converted Unicode text is delivered whole or not at all, as a cut could split a
            // character of several bytes.
            return host.size() <= size_t(size) ? int32_t(host.copy(out, size)) : 0;
        });
    }
    // One byte gives one byte here, so the length is known without translating. Text that is too
    // long is cut: 10 bytes with room for 4 give 4.
    if (measuring) return length;
    QDXlateToHost(in, out, std::min(length, size));
    return std::min(length, size);
}

int32_t QDXlateToPDFDocEncEx(QUBool unicode, const char* in, int32_t length, char* out, int32_t size) {
    if (!in || length <= 0) return 0;
    return valueOr(0, [&] {
        const std::string_view host(in, length);
        const std::string text = unicode ? QUMultiByteToUTF16BE(QUGetACP(), host) : std::string(host);
        if (!out || size <= 0) return int32_t(text.size());
        // Unicode text that does not fit is reduced to its first two bytes, the mark, rather than
        // cut at some point. Two ASCII letters need 6 bytes with the mark, so room for 5 yields 2.
        // Other text is simply cut at `size`.
        const bool onlyMarkFits = unicode && text.size() > size_t(size);
        return int32_t(text.copy(out, onlyMarkFits ? std::min<size_t>(markBytes, size) : size));
    });
}

int32_t QDHostMBLen(uint8_t byte) { return byte >= 0x80; }

QUHostEncoding QDGetHostEncoding() { return QUCodePageToCharset(QUGetACP()); }
