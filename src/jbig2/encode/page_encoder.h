#pragma once

#include "jbig2/bitmap.h"
#include "jbig2/encode/encoder.h"
#include "jbig2/encode/segments.h"

namespace nimbrel::jbig2 {

struct JB2_Compression_Properties {
    PageInformation page;
    uint32_t bitmapCoder = cJB2_Coder_Arithmetic;
    uint32_t genericTemplate = 0;
    uint32_t textTemplate = 0;
    uint32_t symbolMatching = cJB2_Matching_Classes;
    uint32_t matchingQuality = 5;
    uint32_t encodingMode = cJB2_Encoding_Lossless;

    bool isLossless() const { return encodingMode == cJB2_Encoding_Lossless; }
};

/// Codes a page as symbols, where they repeat, and a generic region for the rest. It uses the bitmap up.
JB2_File JB2_Encode_Page(Bitmap& page, const JB2_Compression_Properties& properties);

}  // namespace nimbrel::jbig2
