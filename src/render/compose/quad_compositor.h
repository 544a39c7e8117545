/*
 * Paints a solid colour through a shape with SSE2, keeping each sample in a 16-bit lane. Bytes are
 * widened to fractions, weighted by shape times opacity, and cut back to bytes when stored.
 */
#pragma once

#include "raster/surfaces/quad.h"

#ifdef __SSE2__

namespace nimbrel {

/// Composites a colour over premultiplied RGB, four pixels at a time, by the arithmetic of pixel_math.h.
class QuadCompositor {
public:
    QuadCompositor(const uint16_t* rgb, uint16_t opacity)
        : color_(PixelQuad::of(rgb[0], rgb[1], rgb[2])), opacity_(_mm_set1_epi16(opacity)) {}

    /// Paints `count` pixels, at least four, through their `shape`.
    [[gnu::flatten]] void paintRun(uint8_t* colors, uint8_t* alphas, const uint8_t* shape, ptrdiff_t count) const {
        // Only reads and computes; the second function does the storing.
        const auto composite = [&](ptrdiff_t first) {
            const Words alpha = mul(opacity_, widen(PixelQuad::loadPlane(shape + first)));
            const PixelQuad weight = PixelQuad::spread(alpha);
            const PixelQuad old = PixelQuad::load(colors + 3 * first);
            return Pixels{{mix(old.front, color_.front, weight.front), mix(old.back, color_.back, weight.back)},
                          highByte(unite(widen(PixelQuad::loadPlane(alphas + first)), alpha))};
        };
        forEachQuad(count, composite, [&](ptrdiff_t first, const Pixels& result) {
            result.colors.store(colors + 3 * first);
            PixelQuad::storePlane(alphas + first, result.alphas);
        });
    }

private:
    struct Pixels {
        PixelQuad colors;
        Words alphas;
    };

    static Words one() { return _mm_set1_epi16(-1); }
    // Repeats the byte in both halves of the lane, which is times 257, so 255 becomes 65535.
    static Words widen(Words samples) { return _mm_or_si128(samples, _mm_slli_epi16(samples, 8)); }
    static Words highByte(Words components) { return _mm_srli_epi16(components, 8); }
    // The sum may wrap round 16 bits, but the subtraction wraps it back.
    static Words unite(Words a, Words b) { return _mm_sub_epi16(_mm_add_epi16(a, b), mul(a, b)); }

    static Words mul(Words a, Words b) {
        const Words high = _mm_mulhi_epu16(a, b);
        // The exact quotient is one more than `high` when low + high reaches 65535. The saturated
        // sum then equals one(), and the comparison gives -1, which is subtracted.
        const Words minusCarry = _mm_cmpeq_epi16(_mm_adds_epu16(_mm_mullo_epi16(a, b), high), one());
        return _mm_sub_epi16(high, minusCarry);
    }

    static Words mix(Words oldSamples, Words source, Words weight) {
        // The two weights add up to 65535, so the sum cannot overflow its lane.
        return highByte(_mm_add_epi16(mul(widen(oldSamples), _mm_xor_si128(weight, one())), mul(source, weight)));
    }

    PixelQuad color_;
    Words opacity_;
};

}  // namespace nimbrel

#endif
