// Small JP2 files, box by box.
#pragma once

#include <string>

#include "common/sample_data.h"
#include "platform/jpeg2000.h"

namespace nimbrel::test {

// The length field is four big-endian bytes that count themselves and the type too, so contents of
// 4 bytes give a length of 12. `type` must have exactly four characters for that sum to hold.
inline std::string box(const std::string& type, const std::string& contents) {
    Bytes length;
    appendBigEndian(length, contents.size() + 8, 4);
    return std::string(asText(length)) + type + contents;
}

/// A JP2 file of rows of two pixels; `boxes` say what their samples mean. Two rows are enough for two resolutions.
inline std::string jp2Of(const std::string& pixels, const std::string& boxes, uint32_t rows = 1) {
    // Samples take one byte each, so 12 bytes in 2 rows give 12 / 2 / 2 = 3 components.
    const auto components = uint32_t(pixels.size() / 2 / rows);
    const std::vector<uint8_t> codeStream = platform::encodeJpeg2000({.width = 2,
                                                                      .height = rows,
                                                                      .components = components,
                                                                      .pixels = asBytes(pixels).data(),
                                                                      .levels = 1,
                                                                      .layerBytes = {0}});
    // Height and width take four bytes each and the component count two. `rows` and `components`
    // fill just the lowest byte of theirs, so both must stay below 256.
    const std::string header =
        fromHex("000000") + char(rows) + fromHex("0000000200") + char(components) + fromHex("07070000");
    return box("jP  ", "\r\n\x87\n") + box("ftyp", "jp2 " + fromHex("00000000") + "jp2 ") +
           box("jp2h", box("ihdr", header) + boxes) + box("jp2c", std::string(asText(codeStream)));
}

enum JpxSpace : char { Cmyk = 12, Srgb = 16, Grey = 17, Sycc = 18 };

// The last four of the seven bytes are the number of the colour space, with `space` as the lowest.
inline std::string colourBox(JpxSpace space) { return box("colr", fromHex("010000000000") + char(space)); }

}  // namespace nimbrel::test
