// The three ways to code a bitmap: by itself (T.88 6.2), against a reference (6.3), and as a fax image (6.2.6).
// The adaptive template pixels always stay in their nominal places.
#pragma once

#include "jbig2/bitmap.h"
#include "jbig2/encode/mq_encoder.h"

namespace nimbrel::jbig2 {

/// Its contexts go on learning from one bitmap to the next.
class GenericCoder {
public:
    GenericCoder(uint32_t templateNumber, Memory memory) : template_(templateNumber), contexts_(1 << 16, memory) {}

    void encode(JB2_MQ_Encoder& encoder, const Bitmap& bitmap);
    void appendAdaptivePixels(Vector<uint8_t>& header) const;

private:
    uint32_t template_;
    Vector<MQState> contexts_;
};

/// Uses template 0, with the top left corners of the two bitmaps on each other.
class RefinementCoder {
public:
    explicit RefinementCoder(Memory memory) : contexts_(1 << 13, memory) {}

    void encode(JB2_MQ_Encoder& encoder, const Bitmap& bitmap, const Bitmap& reference);
    static void appendAdaptivePixels(Vector<uint8_t>& header);

private:
    Vector<MQState> contexts_;
};

/// Appends the bitmap in T.6 coding, without an end-of-block code.
void encodeMmr(Vector<uint8_t>& out, const Bitmap& bitmap);

}  // namespace nimbrel::jbig2
