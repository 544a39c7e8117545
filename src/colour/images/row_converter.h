// Converting the colours of an image, a row at a time.
#pragma once

#include <functional>

#include "colour/colour_transform.h"
#include "support/bytes.h"

namespace nimbrel {

/// Turns `pixels` pixels of 8-bit samples into device bytes. The two rows do not overlap.
using RowConverter = std::function<void(const uint8_t* in, uint8_t* out, size_t pixels)>;

/// Chooses the quickest way to apply Decode, which has a range for each component, and then a transform into a space
/// of at most four components. The results are those of QCColorTransformApply, to within a level or two where a row
/// goes between RGB profiles.
RowConverter makeRowConverter(const QCColorTransform& transform, std::span<const DecodeRange> decode);

/// Replaces every sample by its entry in `table`, which has `components` bytes for each of the 256 values.
RowConverter makeTableConverter(Bytes table, int32_t components);

/// Leaves the samples as they are.
RowConverter makeCopyConverter(int32_t components);

}  // namespace nimbrel
