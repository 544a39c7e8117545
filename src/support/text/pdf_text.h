// PDF text strings and dates (ISO 32000-1, 7.9), and UTF-16 as bytes.
#pragma once

#include <bit>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace nimbrel {

/// A language or country is two ASCII letters, the first in the high byte; 0 is none.
struct PdfText {
    std::u16string unicode;
    uint16_t language = 0;
    uint16_t country = 0;
};

/// Reads a text string up to its first zero character.
PdfText decodePdfText(std::string_view string);
/// PDFDocEncoding where that holds the text unmistakably, and otherwise UTF-16BE behind a mark.
std::string encodePdfText(const PdfText& text);

/// Whether the bytes start with FE FF or FF FE.
bool QUIsUnicodeBOM(std::string_view bytes);
/// An odd last byte is dropped. Neither function looks for a mark.
std::u16string unitsFromBytes(std::string_view bytes, std::endian order = std::endian::big);
std::string unitsToBytes(std::u16string_view units, std::endian order = std::endian::big);

/// Converts text of a code page to UTF-16BE behind a mark.
std::string QUMultiByteToUTF16BE(uint32_t codePage, std::string_view bytes);

/// The present local time: D:20240131235959+01'00'.
std::string QUFormatPDFDate();

/// 0 for Sunday; `month` is 1 to 12.
int QUDayOfWeek(int year, int month, int day);

}  // namespace nimbrel
