/*
 * Converts PDF text strings to and from UTF-16 and formats PDF dates. Decoding goes by the byte
 * order mark: without one, bytes are looked up in pdfDocEncoding; with one, the units behind it
 * are read and a leading language escape is moved into the fields of PdfText. Encoding searches
 * the same table backwards and falls back to marked UTF-16BE when a character is missing there, a
 * language must be kept or the result would look marked.
 */
#include "support/text/pdf_text.h"

#include <algorithm>
#include <array>

#include "platform/system.h"
#include "support/format.h"
#include "support/text/code_pages.h"

namespace nimbrel {
namespace {

constexpr std::string_view bigEndianMark = "\xFE\xFF";
constexpr std::string_view littleEndianMark = "\xFF\xFE";
constexpr std::string_view utf8Mark = "\xEF\xBB\xBF";
constexpr char16_t escape = 0x1B;
constexpr uint8_t fiLigature = 0x93;
constexpr uint8_t flLigature = 0x94;

// Byte 0x1E is a ring in the standard, but stored files hold it for the degree sign.
constexpr auto pdfDocEncoding = [] {
    std::array<char16_t, 256> units{};
    for (char16_t byte = 0; byte < 256; ++byte) units[byte] = byte;
    std::ranges::copy(std::u16string_view(u"˘ˇˆ˙˝˛°˜"), &units[0x18]);
    // Positions 0x93 and 0x94 hold a plain f, the first letter of the two ligatures; the decoder
    // adds the i or l.
    std::ranges::copy(std::u16string_view(u"•†‡…—–ƒ⁄‹›−‰„“”‘’‚™ffŁŒŠŸŽıłœšž"), &units[0x80]);
    units[0x7F] = units[0x9F] = units[0xAD] = replacementCharacter;
    units[0xA0] = u'€';
    return units;
}();

std::u16string decodePdfDocEncoding(std::string_view bytes) {
    std::u16string text;
    for (const uint8_t byte : bytes.substr(0, bytes.find('\0'))) {
        text += pdfDocEncoding[byte];
        if (byte == fiLigature || byte == flLigature) text += byte == fiLigature ? u'i' : u'l';
    }
    return text;
}

std::optional<std::string> encodePdfDocEncoding(std::u16string_view text) {
    std::string bytes;
    for (const char16_t unit : text) {
        // A character that stands at its own byte is taken first. The degree sign thus becomes
        // 0xB0, where a plain search would find 0x1E. Unit 0x93 is not its own byte and is found
        // nowhere, so a text with it cannot be encoded.
        const bool ownByte = unit < 256 && pdfDocEncoding[unit] == unit;
        const size_t byte = ownByte ? unit : std::ranges::find(pdfDocEncoding, unit) - pdfDocEncoding.begin();
        if (byte == pdfDocEncoding.size()) return std::nullopt;
        bytes += char(byte);
    }
    return bytes;
}

std::endian orderOfMark(std::string_view marked) {
    return marked.starts_with(bigEndianMark) ? std::endian::big : std::endian::little;
}

std::u16string unitsBehindMark(std::string_view marked) {
    return unitsFromBytes(marked.substr(std::min<size_t>(2, marked.size())), orderOfMark(marked));
}

/// Takes "ESC language [country] ESC" off the front. Some writers leave out the second ESC.
void takeLanguageEscape(PdfText& text, std::endian order) {
    const std::u16string& units = text.unicode;
    if (!units.starts_with(escape)) return;

    const auto isEscape = [&](size_t at) { return at < units.size() && units[at] == escape; };
    const auto letters = [&](size_t at) -> uint16_t {
        if (at >= units.size()) return 0;
        // Brings the first letter into the high byte: the bytes 65 6E are read as 0x6E65 in
        // little-endian text and swapped to 0x656E.
        return order == std::endian::big ? units[at] : __builtin_bswap16(units[at]);
    };
    const auto isLetterPair = [&](size_t at) { return letters(at) >> 8 != 0 && (letters(at) & 0xFF) != 0; };

    // A closing ESC after one or two units gives the count. Without it, units count while both
    // their bytes are nonzero: in 001B 656E 0041 only 656E does, which leaves "A" as the text.
    const size_t codes = isEscape(2) ? 1 : isEscape(3) ? 2 : !isLetterPair(1) ? 0 : isLetterPair(2) ? 2 : 1;
    if (codes >= 1) text.language = letters(1);
    if (codes == 2) text.country = letters(2);
    text.unicode.erase(0, 1 + codes + (codes > 0 && isEscape(1 + codes)));
}

}  // namespace

PdfText decodePdfText(std::string_view string) {
    if (!QUIsUnicodeBOM(string)) return {decodePdfDocEncoding(string)};
    // Passing through c_str() cuts the text at its first zero unit.
    PdfText text{unitsBehindMark(string).c_str()};
    takeLanguageEscape(text, orderOfMark(string));
    return text;
}

std::string encodePdfText(const PdfText& text) {
    std::u16string prefix;
    if (text.language != 0) {
        prefix = {escape, text.language};
        if (text.country != 0) prefix += text.country;
        prefix += escape;
    } else if (const auto bytes = encodePdfDocEncoding(text.unicode)) {
        // Text such as "þÿ" would come out as FE FF and be read back as a mark, so it goes out as
        // UTF-16BE.
        if (!QUIsUnicodeBOM(*bytes) && !bytes->starts_with(utf8Mark)) return *bytes;
    }
    return std::string(bigEndianMark) + unitsToBytes(prefix + text.unicode);
}

bool QUIsUnicodeBOM(std::string_view bytes) {
    return bytes.starts_with(bigEndianMark) || bytes.starts_with(littleEndianMark);
}

std::u16string unitsFromBytes(std::string_view bytes, std::endian order) {
    const size_t high = order == std::endian::big ? 0 : 1;
    std::u16string units(bytes.size() / 2, 0);
    for (size_t i = 0; i < units.size(); ++i)
        units[i] = uint8_t(bytes[2 * i + high]) << 8 | uint8_t(bytes[2 * i + 1 - high]);
    return units;
}

std::string unitsToBytes(std::u16string_view units, std::endian order) {
    const size_t high = order == std::endian::big ? 0 : 1;
    std::string bytes(2 * units.size(), 0);
    for (size_t i = 0; i < units.size(); ++i) {
        bytes[2 * i + high] = char(units[i] >> 8);
        bytes[2 * i + 1 - high] = char(units[i]);
    }
    return bytes;
}

std::string QUMultiByteToUTF16BE(CodePage codePage, std::string_view bytes) {
    return std::string(bigEndianMark) + unitsToBytes(fromCodePage(codePage, bytes));
}

std::string QUFormatPDFDate() {
    const LocalTime now = localTimeNow();
    const int offset = std::abs(now.bias);
    // The sign is the reverse of the bias: -60 is written as +01'00' and 300 as -05'00'.
    return formatted("D:%4d%02d%02d%02d%02d%02d%c%02d'%02d'", now.year, now.month, now.day, now.hour, now.minute,
                     now.second, now.bias < 0 ? '+' : '-', offset / 60, offset % 60);
}

int QUDayOfWeek(int year, int month, int day) {
    constexpr int daysBefore[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};
    const bool leap = year % 4 == 0 && (year % 400 == 0 || year % 100 != 0);
    const int past = year - 1;
    // Counts days so that 1 January of year 1 is day 1, a Monday. For 1 March 2024 the sum is
    // 738945, the leap day makes it 738946, and the remainder 5 is Friday.
    const int days = 365 * past + past / 4 - past / 100 + past / 400 + daysBefore[std::clamp(month, 1, 12) - 1] + day;
    return (days + (leap && month > 2)) % 7;
}

}  // namespace nimbrel
