// Four pixels of three bytes, worked on at once. Glyphs are too narrow for the loops that the compiler vectorises, and
// a test for each pixel's coverage is mispredicted at every edge.
#pragma once

#ifdef __SSE2__

#include <emmintrin.h>

#include <cstddef>
#include <cstdint>

namespace nimbrel {

/// Eight 16-bit lanes.
using Words = __m128i;

/// The twelve components of four pixels, one to a lane: eight in front and four at the back.
struct PixelQuad {
    static constexpr int32_t pixels = 4;

    Words front;
    Words back;

    static Words wordsOf(__m128i bytes) { return _mm_unpacklo_epi8(bytes, _mm_setzero_si128()); }

    /// One byte for each pixel, in the first four lanes.
    static Words loadPlane(const uint8_t* bytes) { return wordsOf(_mm_loadu_si32(bytes)); }
    static void storePlane(uint8_t* bytes, Words values) { _mm_storeu_si32(bytes, _mm_packus_epi16(values, values)); }

    static PixelQuad load(const uint8_t* bytes) { return {wordsOf(_mm_loadu_si64(bytes)), loadPlane(bytes + 8)}; }

    void store(uint8_t* bytes) const {
        const __m128i packed = _mm_packus_epi16(front, back);
        _mm_storeu_si64(bytes, packed);
        _mm_storeu_si32(bytes + 8, _mm_srli_si128(packed, 8));
    }

    /// Four pixels of one colour.
    static PixelQuad of(uint16_t first, uint16_t second, uint16_t third) {
        const Words front = _mm_setr_epi16(first, second, third, first, second, third, first, second);
        return {front, _mm_srli_si128(front, 4)};
    }

    /// Gives each of the first four lanes to all components of its pixel.
    static PixelQuad spread(Words values) {
        const Words twice = _mm_unpacklo_epi64(values, values);
        return {_mm_shufflehi_epi16(_mm_shufflelo_epi16(twice, _MM_SHUFFLE(1, 0, 0, 0)), _MM_SHUFFLE(2, 2, 1, 1)),
                _mm_shufflelo_epi16(values, _MM_SHUFFLE(3, 3, 3, 2))};
    }
};

/// Calls `store(first, compute(first))` for quads that cover `count` pixels, at least four. The last may overlap the
/// one before it, so it is computed before any is stored.
void forEachQuad(ptrdiff_t count, auto compute, auto store) {
    const ptrdiff_t last = count - PixelQuad::pixels;
    const auto lastResult = compute(last);
    for (ptrdiff_t first = 0; first < last; first += PixelQuad::pixels) store(first, compute(first));
    store(last, lastResult);
}

}  // namespace nimbrel

#endif
