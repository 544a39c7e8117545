// CCITTFaxDecode (ITU-T T.4 and T.6; ISO 32000-1, 7.4.6).
#pragma once

#include "support/files/stream.h"

namespace nimbrel {

struct FaxParams {
    /// Below 0: Group 4. 0: Group 3, one-dimensional. Above 0: Group 3, mixed.
    int32_t k = 0;
    int32_t columns = 1728;
    /// 0 when not known.
    int32_t rows = 0;
    bool blackIs1 = false;
    bool endOfLine = false;
    bool encodedByteAlign = false;
    bool endOfBlock = true;
};

/// A coding error ends the data, without an error, after the row that holds it. With `exactRead` no row is decoded
/// before it is asked for. Null when `columns` is out of range.
StreamPtr QUFilterOpenCCITTFaxDecode(StreamPtr source, const FaxParams& params, bool exactRead = false);

/// Always writes Group 4, and so uses only `columns` and `blackIs1`. Null when `columns` is out of range.
StreamPtr QUFilterOpenCCITTFaxEncode(StreamPtr source, const FaxParams& params);

}  // namespace nimbrel
