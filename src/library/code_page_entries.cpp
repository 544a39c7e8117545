#include "library/code_page_entries.h"

#include <algorithm>
#include <span>
#include <string>

#include "support/error.h"
#include "support/text/code_pages.h"
#include "support/text/pdf_text.h"

namespace nimbrel::codePageEntries {
namespace {

std::string_view bytesOf(const void* text, int32_t length) {
    return text && length > 0 ? std::string_view(static_cast<const char*>(text), size_t(length)) : std::string_view();
}

/// The UTF-16 text behind a byte-order mark, which it must have.
std::u16string textBehindMark(std::string_view bytes) {
    const bool bigEndian = bytes.starts_with('\xFE');
    return unitsFromBytes(bytes.substr(2), bigEndian ? std::endian::big : std::endian::little);
}

std::span<char16_t> unitsOf(char16_t* text, int32_t length) { return {text, size_t(text ? std::max(length, 0) : 0)}; }

/// Symbol fonts put ASCII into the private use area. Callers read the text afterwards, without that offset.
std::vector<CodePage> rankAndRemoveSymbolOffset(std::span<char16_t> text, CodePage preferred) {
    const std::vector<CodePage> ranked = nimbrel::QURankCodePagesForText({text.data(), text.size()}, preferred);
    for (char16_t& unit : text)
        if (unit >= 0xF000 && unit <= 0xF07F) unit &= 0x7F;
    return ranked;
}

}  // namespace

int32_t QUUTF16ToMultiByte(uint32_t codePage, const void* text, int32_t length, char* result, int32_t size) {
    return guarded([&] {
        const std::string_view bytes = bytesOf(text, length);
        if (!nimbrel::QUIsUnicodeBOM(bytes)) return 0;
        const std::string converted = toCodePage(codePage, textBehindMark(bytes));
        if (size == 0) return int32_t(converted.size());
        if (!result || size < 0 || converted.size() > size_t(size)) return 0;
        std::ranges::copy(converted, result);
        return int32_t(converted.size());
    });
}

uint32_t QUGuessCodePageForBOMText(const void* text, int32_t length) {
    return guarded([&]() -> uint32_t {
        const std::string_view bytes = bytesOf(text, length);
        return nimbrel::QUIsUnicodeBOM(bytes) ? nimbrel::QUGuessCodePageForUnicode(textBehindMark(bytes)) : 0;
    });
}

QUBool QUIsUnicodeBOM(const void* text, int32_t length) { return nimbrel::QUIsUnicodeBOM(bytesOf(text, length)); }

int32_t QUMultiByteToUTF16BE(uint32_t codePage, const char* text, int32_t length, void* result, int32_t size) {
    return guarded([&] {
        const std::string converted = nimbrel::QUMultiByteToUTF16BE(codePage, bytesOf(text, length));
        if (!result) return int32_t(converted.size());
        const size_t copied = std::min(converted.size(), size_t(std::max(size, 0)));
        std::copy_n(converted.data(), copied, static_cast<char*>(result));
        return int32_t(copied);
    });
}

uint32_t QUGuessCodePageForUnicode(const char16_t* text, int32_t length) {
    return guarded([&] {
        if (!text) return nimbrel::QUGuessCodePageForUnicode({});
        return nimbrel::QUGuessCodePageForUnicode(length < 0 ? std::u16string_view(text)
                                                             : std::u16string_view(text, size_t(length)));
    });
}

void QURankCodePagesForText(char16_t* text, int32_t length, uint32_t* pages, int32_t capacity, uint32_t preferred) {
    guarded([&] {
        const std::span<char16_t> units = unitsOf(text, length);
        const std::vector<CodePage> ranked = rankAndRemoveSymbolOffset(units, preferred);
        if (pages) std::copy_n(ranked.data(), std::min(ranked.size(), size_t(std::max(capacity, 0))), pages);
    });
}

void QUCodePagesForUnits(char16_t* text, int32_t length, uint32_t* pages, uint32_t preferred) {
    guarded([&] {
        const std::span<char16_t> units = unitsOf(text, length);
        const std::vector<CodePage> ranked = rankAndRemoveSymbolOffset(units, preferred);
        if (!pages) return;
        for (size_t i = 0; i < units.size(); ++i)
            for (const CodePage page : ranked)
                if (QUCodePageCanEncode(page, units[i])) pages[i] = page;
    });
}

}  // namespace nimbrel::codePageEntries
