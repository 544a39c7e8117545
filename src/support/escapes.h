#pragma once

#include <cstdint>
#include <optional>

namespace nimbrel {

/// Reads what follows a backslash in a literal string (ISO 32000-1, 7.3.4.2). A continued line and the end of the
/// data give no byte. The source has get() and peekByte(), which are negative at the end.
template <class Source>
std::optional<uint8_t> QDPageStmReadEscape(Source& source) {
    const auto isOctal = [](int c) { return c >= '0' && c <= '7'; };
    const int first = source.get();
    switch (first) {
        case 'n': return '\n';
        case 'r': return '\r';
        case 't': return '\t';
        case 'b': return '\b';
        case 'f': return '\f';
        case '\r':
            if (source.peekByte() == '\n') source.get();
            return std::nullopt;
        case '\n': return std::nullopt;
    }
    if (first < 0) return std::nullopt;
    if (!isOctal(first)) return first;
    int value = first - '0';
    for (int digits = 1; digits < 3 && isOctal(source.peekByte()); ++digits) value = 8 * value + source.get() - '0';
    return uint8_t(value);
}

}  // namespace nimbrel
