#include "jbig2enc/bitmap_coders.h"

#include <algorithm>

#include "support/code_packer.h"
#include "support/fax_row.h"

namespace nimbrel::jbig2 {
namespace {

/// A group of neighbouring pixels in one row of a template, relative to the pixel being coded.
struct Tap {
    int dy;
    int rightmost;
    int count;
    bool inReference = false;
};

constexpr std::array<Tap, 3> genericTemplates[] = {
    {{{0, -1, 4}, {-1, 3, 7}, {-2, 2, 5}}},
    {{{0, -1, 3}, {-1, 3, 6}, {-2, 2, 4}}},
    {{{0, -1, 2}, {-1, 2, 5}, {-2, 1, 3}}},
    {{{0, -1, 4}, {-1, 2, 6}, {-2, 0, 0}}},
};
constexpr std::array<Tap, 5> refinementTemplate = {
    {{0, -1, 1}, {-1, 1, 3}, {1, 1, 3, true}, {0, 1, 3, true}, {-1, 1, 3, true}}};

/// The bit of a window at which its middle byte starts.
constexpr int firstPixelOfWindow = 15;

/// The pixels of all taps, side by side, for the pixel at bit `position` of the windows.
template <size_t TapCount>
uint32_t contextAt(const std::array<Tap, TapCount>& taps, const uint32_t (&windows)[TapCount], int position) {
    uint32_t context = 0;
    for (size_t t = 0; t < TapCount; ++t) {
        const uint32_t pixels = windows[t] >> (position - taps[t].rightmost) & ((1 << taps[t].count) - 1);
        context = context << taps[t].count | pixels;
    }
    return context;
}

/// Slides a window of three bytes along each tap's row; the middle byte lies above the pixels being coded.
/// The first tap is in the row being coded.
template <size_t TapCount>
void encodeWithTemplate(JB2_MQ_Encoder& encoder, Vector<MQState>& contexts, const std::array<Tap, TapCount>& taps,
                        const Bitmap& bitmap, const Bitmap& reference) {
    // Most of a page is white all round, and such pixels are coded a run at a time.
    uint64_t whiteRun = 0;
    for (int32_t y = 0; y < bitmap.height(); ++y) {
        std::span<const uint8_t> rows[TapCount];
        uint32_t windows[TapCount];
        for (size_t t = 0; t < TapCount; ++t) {
            rows[t] = (taps[t].inReference ? reference : bitmap).row(y + taps[t].dy);
            windows[t] = byteAt(rows[t], 0);
        }
        for (size_t index = 0; index < bitmap.stride(); ++index) {
            uint32_t anyBlack = 0;
            for (size_t t = 0; t < TapCount; ++t)
                anyBlack |= windows[t] = (windows[t] << 8 | byteAt(rows[t], index + 1)) & 0xFFFFFF;

            const int pixels = int(std::min<size_t>(8, bitmap.width() - 8 * index));
            if (!anyBlack) {
                whiteRun += pixels;
                continue;
            }
            encoder.encodeZeros(contexts[0], std::exchange(whiteRun, 0));
            for (int position = firstPixelOfWindow; position > firstPixelOfWindow - pixels; --position)
                encoder.encode(contexts[contextAt(taps, windows, position)], windows[0] >> position & 1);
        }
    }
    encoder.encodeZeros(contexts[0], whiteRun);
}

void appendOffsets(Vector<uint8_t>& header, std::initializer_list<int8_t> offsets) {
    header.insert(header.end(), offsets.begin(), offsets.end());
}

}  // namespace

void GenericCoder::encode(JB2_MQ_Encoder& encoder, const Bitmap& bitmap) {
    encodeWithTemplate(encoder, contexts_, genericTemplates[template_], bitmap, bitmap);
}

void GenericCoder::appendAdaptivePixels(Vector<uint8_t>& header) const {
    appendOffsets(header, {int8_t(template_ < 2 ? 3 : 2), -1});
    if (template_ == 0) appendOffsets(header, {-3, -1, 2, -2, -2, -2});
}

void RefinementCoder::encode(JB2_MQ_Encoder& encoder, const Bitmap& bitmap, const Bitmap& reference) {
    encodeWithTemplate(encoder, contexts_, refinementTemplate, bitmap, reference);
}

void RefinementCoder::appendAdaptivePixels(Vector<uint8_t>& header) { appendOffsets(header, {-1, -1, -1, -1}); }

void encodeMmr(Vector<uint8_t>& out, const Bitmap& bitmap) {
    FaxRow row(bitmap.width(), bitmap.memory()), above(bitmap.width(), bitmap.memory());
    CodePacker packer;
    for (int32_t y = 0; y < bitmap.height(); ++y) {
        row.assign(bitmap.row(y), true);
        row.encode(above, INT32_MAX, [&](fax::Code code) { packer.put(out, code.bits, code.length); });
        std::swap(row, above);
    }
    packer.padToByte(out);
}

}  // namespace nimbrel::jbig2
