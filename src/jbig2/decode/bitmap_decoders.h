// The three ways in which a bitmap is coded: by itself (T.88 6.2), against a reference (6.3), and as a fax image
// (6.2.6).
#pragma once

#include "jbig2/decode/arithmetic_decoder.h"
#include "jbig2/templates.h"

namespace nimbrel::jbig2 {

/// A template whose adaptive pixels lie where a stream puts them, and what its contexts have learnt so far.
struct TemplateContexts {
    /// A pixel that is not in its usual place.
    struct MovedPixel {
        uint32_t contextBit;
        AdaptivePixel place;
        bool inReference;
    };

    TemplateContexts(int bits, Memory memory) : states(size_t{1} << bits, memory), moved(memory) {}

    void learnFrom(const TemplateContexts& other) {
        require(other.states.size() == states.size(), error::BadObject);
        states = other.states;
    }

    Vector<MQState> states;
    Vector<MovedPixel> moved;
};

class GenericDecoder {
public:
    /// One adaptive pixel, or 4 for template 0.
    GenericDecoder(int templateNumber, std::span<const AdaptivePixel> pixels, Memory memory);
    /// Reads their places from a segment, which may have 12 for template 0.
    GenericDecoder(int templateNumber, ByteReader& segment, Memory memory, bool isExtended = false);

    /// The bitmap must be white. If it is typical, rows may be said to repeat the one above.
    void decode(ArithmeticDecoder& decoder, Bitmap& bitmap, bool isTypical = false);
    /// The bitmap stays white where `skip`, which has the same size, is black: nothing is coded there.
    void decodeBeside(ArithmeticDecoder& decoder, Bitmap& bitmap, const Bitmap& skip);

    /// Takes over what another decoder of the same template has learnt.
    void learnFrom(const GenericDecoder& other) { contexts_.learnFrom(other.contexts_); }

private:
    int template_;
    TemplateContexts contexts_;
};

class RefinementDecoder {
public:
    /// Reads the places of the adaptive pixels, which template 0 has, from a segment.
    RefinementDecoder(int templateNumber, ByteReader& segment, Memory memory);

    /// The reference lies with its top left corner at (dx, dy) of the bitmap, which must be white. If it is typical,
    /// rows may be said to keep the colour wherever the reference has one all round.
    void decode(ArithmeticDecoder& decoder, Bitmap& bitmap, const Bitmap& reference, int64_t dx, int64_t dy,
                bool isTypical = false);

    void learnFrom(const RefinementDecoder& other) { contexts_.learnFrom(other.contexts_); }

private:
    template <const auto& taps>
    void decodeRows(ArithmeticDecoder& decoder, Bitmap& bitmap, const Bitmap& reference, int64_t dx, int64_t dy,
                    bool isTypical);

    int template_;
    TemplateContexts contexts_;
};

/// Returns the number of bytes that the image takes of the data. The bitmap must be white.
size_t decodeMmr(ByteView data, Bitmap& bitmap);

}  // namespace nimbrel::jbig2
