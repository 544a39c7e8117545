// Undoing the prediction that may precede Flate or LZW compression (ISO 32000-1, 7.4.4.4).
#pragma once

#include "support/files/stream.h"

namespace nimbrel {

struct PredictorParams {
    int32_t columns = 1;
    int32_t colors = 1;
    int32_t bitsPerComponent = 8;
    /// No row is read before it is asked for.
    bool exactRead = false;
};

/// Null when the parameters describe no row. Depths other than 1, 2, 4, 8 and 16 pass unchanged.
StreamPtr QUFilterOpenTIFFPredictor(StreamPtr source, const PredictorParams& params);

/// Null when the parameters describe no row. Rows of an unknown filter type pass unchanged.
StreamPtr QUFilterOpenPNGPredictor(StreamPtr source, const PredictorParams& params);

}  // namespace nimbrel
