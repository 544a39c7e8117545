#include <cmath>

#include "filters/flate.h"
#include "filters/jpx.h"
#include "objects/streams/stream_open.h"
#include "save/recoded_image.h"

namespace nimbrel {
namespace {

// What has been made here must not lose detail again in each later save. So a box of the file says at what quality that
// was. Readers pass over it.

constexpr std::string_view qualityBoxId = "\x8C\x1D\x4E\x5A\x2B\x97\x4F\x30\xA6\x61\x0D\xE3\x72\xB8\x59\xC4";

uint8_t percentOf(Quality quality) { return uint8_t(std::lround(quality * 100)); }

constexpr size_t boxHeader = 8;

/// The content of the first box before the code-stream that is of that type and begins so.
std::optional<std::string_view> findBox(ByteView file, std::string_view type, std::string_view start = "") {
    for (std::string_view rest = asText(file); rest.size() >= boxHeader;) {
        size_t length = 0;
        for (const char byte : rest.substr(0, 4)) length = length << 8 | uint8_t(byte);
        const std::string_view found = rest.substr(4, 4);
        if (length < boxHeader || found == "jp2c") break;
        const std::string_view content = rest.substr(0, length).substr(boxHeader);
        if (found == type && content.starts_with(start)) return content;
        // The header is a box of boxes.
        rest.remove_prefix(found == "jp2h" ? boxHeader : std::min(length, rest.size()));
    }
    return std::nullopt;
}

/// 100 for data of another origin.
uint8_t percentMadeWith(ByteView file) {
    const auto box = findBox(file, "uuid", qualityBoxId);
    return box && box->size() > qualityBoxId.size() ? uint8_t((*box)[qualityBoxId.size()]) : 100;
}

// All rates, factors and thresholds from here on are given. The rates are shares of the samples' size. They follow from
// the share that the present data take, which tells how much detail there is to keep: the more generous the data, the
// more of them can go without being missed.

/// Below a fiftieth there is nothing left to take away.
float rateFromJpeg2000(float stored, Quality quality) {
    const float kept = stored > 0.05F ? 0.4F : stored > 0.033F ? 0.5F : stored > 0.02F ? 0.8F : 1;
    return stored * kept * (1 + (quality - 0.5F));
}

/// JPEG 2000 needs fewer bytes for the same look, but hardly any fewer where JPEG data are small already.
float rateFromJpeg(float stored, Quality quality) {
    const float rate = stored > 0.1F      ? (stored - 0.1F) * 0.3F + 0.04F
                       : stored > 0.05F   ? (stored - 0.05F) * 0.4F + 0.02F
                       : stored > 0.0125F ? (stored - 0.0125F) * 0.5F + 0.0125F
                                          : stored * 0.8F + 0.0025F;
    constexpr float strongest = 2.5F;
    return std::max(rate * (0.6F + 0.4F * quality), stored / strongest);
}

/// The least share that Flate takes of a picture worth another codec.
constexpr float leastOfPicture = 0.015F;

bool isLargeAndShort(const SourceImage& image, float stored) {
    constexpr int32_t largeSide = 1200;
    return stored < 0.01F && image.width > largeSide && image.height > largeSide;
}

/// Small images get high rates, since they have few bytes to save and much to lose.
float rateBySize(const DecodedPixels& samples, float rateOfLarge, Quality quality) {
    const int64_t pixels = int64_t{samples.width} * samples.height;
    const float rate = pixels < 128 * 128   ? 0.333F
                       : pixels < 256 * 256 ? 0.17F
                       : pixels < 384 * 384 ? 0.08F
                                            : rateOfLarge;
    if (quality >= 0.5F) return rate;
    return quality > 0.25F ? rate * (quality + 0.5F) * 0.85F : rate * (quality + 0.25F) * 0.7F;
}

/// Nothing for a drawing or a screen shot, which Flate compresses better and without loss.
std::optional<float> rateFromFlate(const SourceImage& image, const DecodedPixels& samples, float stored,
                                   Quality quality) {
    const float estimate = QDOptEstimateFlateRatio(samples, stored);
    const bool isLargeAndPlain = estimate < 0.00001F && isLargeAndShort(image, stored);
    if (!isLargeAndPlain && (estimate < leastOfPicture || estimate > stored)) return std::nullopt;
    return rateBySize(samples, stored, quality);
}

std::optional<float> rateFor(const SourceImage& image, const DecodedPixels& samples, float stored, Quality quality) {
    switch (image.filter) {
        case atom::JPXDecode: return rateFromJpeg2000(stored, quality);
        case atom::DCTDecode: return rateFromJpeg(stored, quality);
        case atom::FlateDecode: return rateFromFlate(image, samples, stored, quality);
        default: return stored;
    }
}

/// 1 for an image that keeps its size, as it does unless less than half of it is enough.
float scaleFor(const SourceImage& image, Quality quality) {
    constexpr uint8_t half = 8;
    constexpr float quarter = 0.251F;
    if (image.use.scale < 1 || image.use.scale >= half) return 1;
    const float scale = float(image.use.scale) / 16;
    return scale > quarter || !image.use.fullPage ? scale * (1 + (quality - 0.5F)) : scale;
}

RecodedImage asFlate(const DecodedPixels& samples) {
    return {atom::FlateDecode, QUFilterOpenFlateEncode(std::make_unique<MemoryStream>(samples.data))->readAll(),
            samples.width, samples.height};
}

/// The encoder makes a bare code-stream, but an image in a PDF file has to be a whole JP2 file (ISO 32000-1, 7.4.9).
Bytes jp2FileOf(const DecodedPixels& image, ByteView codeStream, Quality quality) {
    constexpr uint32_t ihdrLength = 14, colrLength = 7;
    Bytes file;
    const auto append = [&](std::string_view text) { file.insert(file.end(), text.begin(), text.end()); };
    const auto beginBox = [&](size_t length, std::string_view type) {
        appendBigEndian(file, length + boxHeader, 4);
        append(type);
    };
    beginBox(4, "jP  ");
    append("\r\n\x87\n");
    beginBox(12, "ftyp");
    append({"jp2 \0\0\0\0jp2 ", 12});

    beginBox(2 * boxHeader + ihdrLength + colrLength, "jp2h");
    beginBox(ihdrLength, "ihdr");
    appendBigEndian(file, image.height, 4);
    appendBigEndian(file, image.width, 4);
    appendBigEndian(file, image.channels, 2);
    append({"\x07\x07\0\0", 4});  // 8 bits, wavelets, a stated colour space, and no rights.
    constexpr uint32_t srgb = 16, grey = 17;
    beginBox(colrLength, "colr");
    append({"\x01\0\0", 3});
    appendBigEndian(file, image.channels == 1 ? grey : srgb, 4);

    beginBox(qualityBoxId.size() + 1, "uuid");
    append(qualityBoxId);
    file.push_back(percentOf(quality));

    beginBox(codeStream.size(), "jp2c");
    file.insert(file.end(), codeStream.begin(), codeStream.end());
    return file;
}

/// Where the encoder has run out of bytes, it leaves medium grey. That happens to small images, whose rates hardly pay
/// for the headers.
bool isMostlyLost(const RecodedImage& image) {
    constexpr uint8_t mediumGrey = 128;
    const StreamPtr decoded = QUFilterOpenJPXDecode(std::make_unique<MemoryStream>(image.data), 8);
    if (!decoded) return true;
    const Bytes samples = decoded->readAll();
    return size_t(std::ranges::count(samples, mediumGrey)) > samples.size() / 3;
}

/// Smaller images can be mostly lost.
constexpr float safeSide = 48;

float storedShare(const SourceImage& image, int32_t channels) {
    return float(image.length) / (float(image.width) * float(image.height) * float(channels));
}

}  // namespace

bool hasPalette(ByteView jp2) { return findBox(jp2, "pclr").has_value(); }

bool mayGainByJpeg2000(const SourceImage& image, Quality quality) {
    if (image.filter == atom::JPXDecode) {
        constexpr size_t headerRoom = 4096;
        return percentOf(quality) < percentMadeWith(openJpxData(image.stream)->readAll(headerRoom));
    }
    if (image.filter != atom::FlateDecode) return true;
    // Small pictures are stored without loss once they would suffer, and stay so.
    if (image.width < safeSide || image.height < safeSide) return false;
    const float stored = storedShare(image, image.channels);
    return stored >= leastOfPicture || isLargeAndShort(image, stored);
}

std::optional<RecodedImage> recodeAsJpeg2000(const SourceImage& image, const DecodedPixels& samples, Quality quality) {
    constexpr float leastSide = 24, quarter = 0.251F, third = 0.3333F;
    const float stored = storedShare(image, samples.channels);
    std::optional<float> rate = rateFor(image, samples, stored, quality);
    if (!rate) return std::nullopt;

    const float scale = scaleFor(image, quality);
    const float width = float(samples.width) * scale, height = float(samples.height) * scale;
    const bool shrinks = scale < 1 && width >= 1 && height >= 1;
    const DecodedPixels smaller = shrinks ? reduced(samples, scale, int32_t(width), int32_t(height)) : DecodedPixels{};
    const DecodedPixels& result = shrinks ? smaller : samples;
    if (shrinks && (width < leastSide || height < leastSide)) return asFlate(result);
    if (shrinks && scale < quarter && *rate / stored < third) *rate *= 1 + third;
    if (shrinks) rate = std::max(*rate, rateBySize(result, /*rateOfLarge=*/0.08F, quality));

    checkTime();
    const StreamPtr codeStream = QUFilterOpenJPXEncode(std::make_unique<MemoryStream>(result.data), result.width,
                                                       result.height, result.channels, *rate);
    RecodedImage encoded{atom::JPXDecode, jp2FileOf(result, codeStream->readAll(), quality), result.width,
                         result.height};
    const bool isSafe =
        shrinks ? width > safeSide && height > safeSide : samples.width >= safeSide && samples.height >= safeSide;
    return isSafe || !isMostlyLost(encoded) ? std::move(encoded) : asFlate(result);
}

}  // namespace nimbrel
