/*
 * Encodes bitmaps for generic and refinement regions, with arithmetic coding or MMR. The
 * arithmetic coders share one loop that takes a byte of pixels at a time, gathers uniform areas
 * into runs and codes the rest pixel by pixel. Their contexts last from one bitmap to the next, so
 * a decoder has to take the bitmaps in the same order.
 */
#include "jbig2/encode/bitmap_coders.h"

#include <algorithm>

#include "jbig2/templates.h"
#include "support/code_packer.h"
#include "support/fax_row.h"

namespace nimbrel::jbig2 {
namespace {

/// Codes the pixels with the contexts that a template's windows show.
template <const auto& taps>
void encodeWithTemplate(JB2_MQ_Encoder& encoder, Vector<MQState>& contexts, const Bitmap& bitmap,
                        const Bitmap& reference) {
    TemplateWindows<taps> windows(bitmap, reference);
    // Most of a page has one colour all round, and such pixels are coded a run at a time.
    bool isBlack = false;
    // A run can go on over the ends of rows. It is coded before any pixel that does not belong to
    // it, because the coding order must remain that of the pixels.
    uint64_t run = 0;
    const auto encodeRun = [&] {
        // The exchange clears the run as it is coded. Between two mixed bytes the run is 0, so the
        // encoder is also called with nothing to code.
        encoder.encodeRun(contexts[contextWithin<taps>(isBlack)], isBlack, std::exchange(run, 0));
    };
    for (int32_t y = 0; y < bitmap.height(); ++y) {
        windows.startRow(y);
        for (size_t index = 0; index < bitmap.stride(); ++index) {
            // The last byte of a row may be partly used: at a width of 20, the third byte has 4
            // pixels.
            const int pixels = int(std::min<size_t>(8, bitmap.width() - 8 * index));
            const Surroundings around = windows.advanceTo(index);
            const bool isWithinBlack = around == Surroundings::Black && bitmap.row(y)[index] == byteOf(true);
            if (around == Surroundings::White || isWithinBlack) {
                // The old run has to be coded before `isBlack` changes, since that selects both
                // its context and its colour.
                if (isBlack != isWithinBlack) encodeRun();
                isBlack = isWithinBlack;
                run += pixels;
                continue;
            }
            encodeRun();
            for (int position = windows.firstPixel; position > windows.firstPixel - pixels; --position)
                encoder.encode(contexts[windows.contextAt(position)], windows.currentRow() >> position & 1);
        }
    }
    encodeRun();
}

void appendPixels(Vector<uint8_t>& header, std::span<const AdaptivePixel> pixels) {
    // Negative offsets become two's complement bytes, so -3 is written as 0xFD.
    for (const auto [dx, dy] : pixels) header.insert(header.end(), {uint8_t(dx), uint8_t(dy)});
}

}  // namespace

void GenericCoder::encode(JB2_MQ_Encoder& encoder, const Bitmap& bitmap) {
    // The template number becomes a compile-time constant here, which the taps need. Without a
    // reference, the bitmap itself fills that parameter.
    withTemplate(template_,
                 [&](auto number) { encodeWithTemplate<genericTaps<number>>(encoder, contexts_, bitmap, bitmap); });
}

void GenericCoder::appendAdaptivePixels(Vector<uint8_t>& header) const {
    appendPixels(header, adaptivePixels(template_));
}

void RefinementCoder::encode(JB2_MQ_Encoder& encoder, const Bitmap& bitmap, const Bitmap& reference) {
    encodeWithTemplate<refinementTaps<0>>(encoder, contexts_, bitmap, reference);
}

void RefinementCoder::appendAdaptivePixels(Vector<uint8_t>& header) { appendPixels(header, nominalRefinementPixels); }

void encodeMmr(Vector<uint8_t>& out, const Bitmap& bitmap) {
    FaxRow row(bitmap.width(), bitmap.memory()), above(bitmap.width(), bitmap.memory());
    CodePacker packer;
    for (int32_t y = 0; y < bitmap.height(); ++y) {
        row.assign(bitmap.row(y), true);
        row.encode(above, INT32_MAX, [&](fax::Code code) { packer.put(out, code.bits, code.length); });
        // The row just coded becomes the reference for the next one, and the old reference is
        // overwritten by the next `assign`.
        std::swap(row, above);
    }
    packer.padToByte(out);
}

}  // namespace nimbrel::jbig2
