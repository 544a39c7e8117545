// Conversion between UTF-8 and UTF-16 (RFC 3629 and RFC 2781). What is malformed becomes U+FFFD.
#include "platform/code_page_conversion.h"

namespace nimbrel {
namespace {

// The first code point that needs a surrogate pair in UTF-16 and four bytes in UTF-8.
constexpr char32_t firstSupplementary = 0x10000;
constexpr char32_t lastCodePoint = 0x10FFFF;

/// Takes one sequence from the front. A bad one is taken as far as it was plausible.
std::optional<char32_t> takeUtf8(std::string_view& bytes) {
    // The view must not be empty; both callers loop on that condition. At least this byte is
    // always consumed, so those loops end.
    const uint8_t lead = bytes.front();
    bytes.remove_prefix(1);
    if (lead < 0x80) return lead;
    // 0x80 to 0xBF only continue a sequence, 0xC0 and 0xC1 could only start overlong ones, and
    // leads above 0xF4 would pass U+10FFFF.
    if (lead < 0xC2 || lead > 0xF4) return std::nullopt;

    const int trailing = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    char32_t value = lead & (0x3F >> trailing);
    for (int i = 0; i < trailing; ++i) {
        // The offending byte stays in the view and is read as the next lead: C3 41 gives U+FFFD
        // and then "A".
        if (bytes.empty() || (bytes.front() & 0xC0) != 0x80) return std::nullopt;
        value = value << 6 | (bytes.front() & 0x3F);
        bytes.remove_prefix(1);
    }
    // Indexed by the number of trailing bytes, to refuse overlong forms: E0 80 80 decodes to 0,
    // which is below 0x800.
    constexpr char32_t shortest[] = {0, 0x80, 0x800, firstSupplementary};
    if (value < shortest[trailing] || value > lastCodePoint || isHighSurrogate(value) || isLowSurrogate(value))
        return std::nullopt;
    return value;
}

void appendUtf8(std::string& bytes, char32_t value) {
    constexpr uint8_t leads[] = {0, 0xC0, 0xE0, 0xF0};
    int trailing = value < 0x80 ? 0 : value < 0x800 ? 1 : value < firstSupplementary ? 2 : 3;
    // U+20AC has two trailing bytes: the lead is 0xE0 | 2 = E2, and 82 and AC follow.
    bytes += char(leads[trailing] | value >> 6 * trailing);
    while (trailing-- > 0) bytes += char(0x80 | (value >> 6 * trailing & 0x3F));
}

}  // namespace

void appendUtf16(std::u16string& text, char32_t codePoint) {
    if (codePoint < firstSupplementary) {
        text += char16_t(codePoint);
    } else if (codePoint > lastCodePoint) {
        text += replacementCharacter;
    } else {
        text += char16_t(0xD800 + ((codePoint - firstSupplementary) >> 10));
        text += char16_t(0xDC00 + (codePoint & 0x3FF));
    }
}

bool isValidUtf8(std::string_view bytes) {
    while (!bytes.empty())
        if (!takeUtf8(bytes)) return false;
    return true;
}

std::u16string fromUtf8(std::string_view bytes) {
    std::u16string text;
    // Enough for any input, as no sequence yields more UTF-16 units than it has bytes.
    text.reserve(bytes.size());
    while (!bytes.empty()) appendUtf16(text, takeUtf8(bytes).value_or(replacementCharacter));
    return text;
}

std::string toUtf8(std::u16string_view text) {
    std::string bytes;
    bytes.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        char32_t value = text[i];
        if (isHighSurrogate(value) && i + 1 < text.size() && isLowSurrogate(text[i + 1]))
            value = joinSurrogates(value, text[++i]);
        else if (isHighSurrogate(value) || isLowSurrogate(value))
            value = replacementCharacter;
        appendUtf8(bytes, value);
    }
    return bytes;
}

}  // namespace nimbrel
