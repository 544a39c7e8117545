// Blends a colour into pixels of three bytes, four at a time. Glyphs are too narrow for the loops that the compiler
// vectorises, and a test for each pixel's coverage is mispredicted at every edge.
#pragma once

#ifdef __SSE2__

#include <emmintrin.h>

#include <cstddef>
#include <cstdint>

namespace nimbrel::surface {

class QuadBlender {
public:
    static constexpr int32_t pixels = 4;

    /// The colour's first byte is the lowest.
    explicit QuadBlender(uint32_t color) {
        const uint64_t twice = (color & 0xFFFFFF) * 0x1000001ULL;
        const __m128i words = widen(_mm_set_epi64x(0, static_cast<int64_t>(twice | twice << 48)));
        frontColor_ = words;
        backColor_ = _mm_srli_si128(words, 4);
    }

    /// Moves each of `count` pixels, at least four, towards the colour by its weight in 256ths.
    void blendRun(uint8_t* out, const uint8_t* weights, ptrdiff_t count) const {
        // The last four may overlap the four before them, so they are read before those are written.
        const ptrdiff_t last = count - pixels;
        const __m128i lastQuad = blended(out + 3 * last, weights + last);
        for (ptrdiff_t first = 0; first < last; first += pixels)
            store(out + 3 * first, blended(out + 3 * first, weights + first));
        store(out + 3 * last, lastQuad);
    }

private:
    // The twelve bytes of four pixels are worked on as 16-bit words: eight in front and four at the back.

    static __m128i widen(__m128i bytes) { return _mm_unpacklo_epi8(bytes, _mm_setzero_si128()); }

    static __m128i moveTowards(__m128i from, __m128i to, __m128i weights) {
        const __m128i step = _mm_mullo_epi16(_mm_sub_epi16(to, from), weights);
        return _mm_srli_epi16(_mm_add_epi16(_mm_slli_epi16(from, 8), step), 8);
    }

    __m128i blended(const uint8_t* quad, const uint8_t* fourWeights) const {
        const __m128i weights = widen(_mm_loadu_si32(fourWeights));
        const __m128i inBothHalves = _mm_unpacklo_epi64(weights, weights);
        const __m128i frontWeights =
            _mm_shufflehi_epi16(_mm_shufflelo_epi16(inBothHalves, _MM_SHUFFLE(1, 0, 0, 0)), _MM_SHUFFLE(2, 2, 1, 1));
        const __m128i backWeights = _mm_shufflelo_epi16(weights, _MM_SHUFFLE(3, 3, 3, 2));
        return _mm_packus_epi16(moveTowards(widen(_mm_loadu_si64(quad)), frontColor_, frontWeights),
                                moveTowards(widen(_mm_loadu_si32(quad + 8)), backColor_, backWeights));
    }

    static void store(uint8_t* quad, __m128i bytes) {
        _mm_storeu_si64(quad, bytes);
        _mm_storeu_si32(quad + 8, _mm_srli_si128(bytes, 8));
    }

    __m128i frontColor_;
    __m128i backColor_;
};

}  // namespace nimbrel::surface

#endif
