#include "content/draw/bitmap_glyphs.h"

#include <cmath>

namespace nimbrel {
namespace {

constexpr int32_t mostSamplesAcross = 1024;

bool isUpright(const FloatMatrix& m) { return m.b == 0 && m.c == 0; }
bool isQuarterTurned(const FloatMatrix& m) { return m.a == 0 && m.d == 0; }

/// How the columns or the rows of a stencil fall on the pixels of one device axis.
struct Axis {
    /// A sample is no larger than a pixel, so it lies in one and perhaps in the next.
    struct Sample {
        size_t pixel;  ///< Counted from `firstPixel`.
        float inPixel, inNext;
    };

    int32_t firstPixel;
    size_t pixels;
    std::vector<Sample> samples;

    /// `length` is negative for samples that run against the device's axis.
    Axis(float start, float length, int32_t count)
        : firstPixel(clampToPixel(std::floor(std::min(start, start + length)))), pixels(size_t(std::abs(length)) + 3) {
        const float step = length / float(count), size = std::abs(step);
        const float first = start - float(firstPixel) + std::min(step, 0.0F);
        samples.reserve(count);
        for (int32_t i = 0; i < count; ++i) {
            const float low = std::clamp(first + float(i) * step, 0.0F, float(pixels - 2));
            const float inPixel = std::min(size, std::floor(low) + 1 - low);
            samples.push_back({size_t(low), inPixel, size - inPixel});
        }
    }
};

/// Adds the inked samples of one row to the pixels along it.
void addInk(ByteView row, uint8_t blankByte, const Axis& columns, std::span<float> line) {
    for (size_t byte = 0; byte < row.size(); ++byte) {
        for (uint8_t ink = row[byte] ^ blankByte; ink != 0; ink &= ink - 1) {
            const size_t column = 8 * byte + 7 - std::countr_zero(ink);
            if (column >= columns.samples.size()) continue;
            const Axis::Sample& sample = columns.samples[column];
            line[sample.pixel] += sample.inPixel;
            line[sample.pixel + 1] += sample.inNext;
        }
    }
}

/// The covered share of each pixel, in lines that run as the stencil's rows do.
std::vector<float> coverageOf(const QDImageAttrs& image, ByteView samples, const Axis& columns, const Axis& rows) {
    const uint8_t blankByte = image.hasDecode && image.decode[0] > image.decode[1] ? 0x00 : 0xFF;
    const size_t rowBytes = (columns.samples.size() + 7) / 8;
    std::vector<float> coverage(columns.pixels * rows.pixels), line(columns.pixels);
    for (size_t row = 0; row < std::min(rows.samples.size(), samples.size() / rowBytes); ++row) {
        std::ranges::fill(line, 0.0F);
        addInk(samples.subspan(row * rowBytes, rowBytes), blankByte, columns, line);
        const auto [pixel, inPixel, inNext] = rows.samples[row];
        for (size_t i = 0; i < line.size(); ++i) {
            coverage[pixel * line.size() + i] += line[i] * inPixel;
            coverage[(pixel + 1) * line.size() + i] += line[i] * inNext;
        }
    }
    return coverage;
}

}  // namespace

bool isReducedGlyphBitmap(const YRipRenderer& renderer, const QDImageAttrs& image) {
    const auto isReduced = [](float pixels, int32_t samples) {
        return samples > 0 && samples <= mostSamplesAcross && std::abs(pixels) <= float(samples);
    };
    const FloatMatrix& m = YRipGetCTM(renderer);
    const bool smooths = YRipGetDrawOption(renderer) && renderer.printerText() != PrinterText::Direct;
    return image.imageMask && smooths && !YRipGetTextFlag(renderer) && (isUpright(m) || isQuarterTurned(m)) &&
           std::isfinite(m.e + m.f) && isReduced(m.a + m.b, image.width) && isReduced(m.c + m.d, image.height);
}

void paintGlyphBitmap(YRipRenderer& renderer, const QDImageAttrs& image, ByteView samples) {
    // The first row is at the top of the unit square.
    const FloatMatrix& m = YRipGetCTM(renderer);
    const bool upright = isUpright(m);
    const Axis columns = upright ? Axis(m.e, m.a, image.width) : Axis(m.f, m.b, image.width);
    const Axis rows = upright ? Axis(m.f + m.d, -m.d, image.height) : Axis(m.e + m.c, -m.c, image.height);
    const std::vector<float> coverage = coverageOf(image, samples, columns, rows);

    const Axis &across = upright ? columns : rows, &down = upright ? rows : columns;
    Bytes levels(coverage.size());
    for (size_t y = 0; y < down.pixels; ++y) {
        for (size_t x = 0; x < across.pixels; ++x) {
            const float covered = coverage[upright ? y * columns.pixels + x : x * columns.pixels + y];
            levels[y * across.pixels + x] = uint8_t(std::min(covered, 1.0F) * 255 + 0.5F);
        }
    }
    const auto width = int32_t(across.pixels), height = int32_t(down.pixels);
    YRipFillGrayBitmap(renderer, {levels.data(), width, height, across.firstPixel, down.firstPixel, width},
                       /*threeSamples=*/false);
}

}  // namespace nimbrel
