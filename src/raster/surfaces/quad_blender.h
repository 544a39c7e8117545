#pragma once

#include "raster/surfaces/quad.h"

#ifdef __SSE2__

namespace nimbrel::surface {

/// Blends a colour into pixels of three bytes, four at a time.
class QuadBlender {
public:
    /// The colour's first byte is the lowest.
    explicit QuadBlender(uint32_t color) : color_(PixelQuad::of(color & 0xFF, color >> 8 & 0xFF, color >> 16 & 0xFF)) {}

    /// Moves each of `count` pixels, at least four, towards the colour by its weight in 256ths.
    [[gnu::flatten]] void blendRun(uint8_t* out, const uint8_t* weights, ptrdiff_t count) const {
        const auto blend = [&](ptrdiff_t first) {
            const PixelQuad old = PixelQuad::load(out + 3 * first);
            const PixelQuad weight = PixelQuad::spread(PixelQuad::loadPlane(weights + first));
            return PixelQuad{moveTowards(old.front, color_.front, weight.front),
                             moveTowards(old.back, color_.back, weight.back)};
        };
        forEachQuad(count, blend, [&](ptrdiff_t first, const PixelQuad& blended) { blended.store(out + 3 * first); });
    }

private:
    static Words moveTowards(Words from, Words to, Words weights) {
        const Words step = _mm_mullo_epi16(_mm_sub_epi16(to, from), weights);
        return _mm_srli_epi16(_mm_add_epi16(_mm_slli_epi16(from, 8), step), 8);
    }

    PixelQuad color_;
};

}  // namespace nimbrel::surface

#endif
