/*
 * Prints with the calling thread switched to the "C" locale for the moment, first into a small
 * buffer and, if the text is too long for it, again into a string of the right length.
 */
#include "support/format.h"

#include <algorithm>
#include <clocale>
#include <cstdarg>
#include <cstdio>

namespace nimbrel {
namespace {

int printInCLocale(char* buffer, size_t size, const char* format, va_list arguments) {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    const locale_t hosts = uselocale(plain);
    const int length = vsnprintf(buffer, size, format, arguments);
    uselocale(hosts);
    return std::max(length, 0);
}

}  // namespace

std::string formatted(const char* format, ...) {
    char small[128];
    va_list arguments;
    va_start(arguments, format);
    const size_t length = printInCLocale(small, sizeof small, format, arguments);
    va_end(arguments);
    // The closing null takes a byte, so 127 characters fit and 128 are printed again.
    if (length < sizeof small) return {small, length};

    std::string text(length, '\0');
    va_start(arguments, format);
    printInCLocale(text.data(), length + 1, format, arguments);
    va_end(arguments);
    return text;
}

}  // namespace nimbrel
