#pragma once

#include "colour/images/image_colour.h"
#include "colour/images/image_mask.h"
#include "colour/images/image_source.h"

namespace nimbrel {

/// Produces the rows of an image's grid: reads, unpacks, reduces and converts them.
class ImageReader {
public:
    ImageReader(ImageSource source, ImageColors colors, const ImageGrid& grid, GridReducer::Method method);

    /// Produces the rows before `endRow` that are still missing. Answers how many there are, which may be fewer when
    /// the data end first.
    int32_t readUpTo(int32_t endRow, GridRows& out);

    /// The mask that comes out of the image's own samples, by a colour key or as their last channel; or null.
    const MaskBuilder* ownMask() const { return ownMask_ ? &*ownMask_ : nullptr; }

private:
    bool readRow();
    void addToOwnMask();
    void store(const uint8_t* cells, GridRows& out);

    ImageDescription image_;
    std::shared_ptr<YRipImageSlot> slot_;
    GridAxis columns_;
    int32_t firstRow_;
    int32_t srcRowsRead_ = 0;
    RowSource source_;
    ImageColors colors_;
    GridReducer reducer_;

    std::optional<Unmatter> unmatter_;
    std::optional<MaskBuilder> ownMask_;
    Bytes maskSrcRow_;
};

}  // namespace nimbrel
