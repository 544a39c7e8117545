// The four ways in which a mask limits an image, each of which ends as a grid of opacities.
#pragma once

#include "colour/images/grid_reducer.h"
#include "colour/images/image_description.h"

namespace nimbrel {

/// The opacity that each 8-bit value of a mask stands for.
using OpacityTable = std::array<uint8_t, 256>;

/// Applies a mask's Decode. In a mask that is not soft, the high value hides the image.
OpacityTable opacityTable(const std::array<QUFixed, 2>& decode, bool isSoft);

/// Fills a grid of opacities from the rows of a mask's box.
class MaskBuilder {
public:
    /// Cells that no row reaches keep the opacity of the value 0.
    MaskBuilder(const SampleLayout& layout, const ImageGrid& grid, GridReducer::Method method,
                const OpacityTable& opacities);

    void YRipImageMaskRow(const uint8_t* row);

    bool isComplete() const { return reducer_.rowsDone() == rowCount_; }

    /// Whether the rows so far hide nothing.
    bool isOpaque() const { return opaque_; }

    const std::shared_ptr<GridRows>& rows() const { return rows_; }

private:
    GridReducer reducer_;
    OpacityTable opacities_;
    int32_t rowCount_;
    std::shared_ptr<GridRows> rows_;
    bool opaque_ = true;
};

/// Reads as much of a mask stream as the grid needs. `soften` blurs 8-bit rows a little along their length.
void readMask(RowSource& source, const ImageGrid& grid, bool soften, MaskBuilder& builder);

/// Writes 255 for each pixel of the box's columns whose samples all lie in the ranges of the colour key, and else 0.
/// Both rows start at column 0.
void matchColorKey(const ImageDescription& image, const GridAxis& columns, const uint8_t* row, uint8_t* matches);

/// Undoes the blending with a matte colour (ISO 32000-1, 11.6.5.3) that an image's samples have been through. That
/// comes after the reduction, so that a cell has the colour of what shows of it.
class Unmatter {
public:
    /// The mask must have the image's size, and both 8 bits.
    static bool appliesTo(const ImageDescription& image);

    /// Reads the mask stream once more, for opacities that are not softened.
    Unmatter(const ImageDescription& image, const ImageGrid& grid, GridReducer::Method method);

    /// Returns the cells of a grid row as they were before. The result is valid until the next call.
    const uint8_t* YRipImageUnmatte(const uint8_t* cells, int32_t gridRow);

private:
    std::shared_ptr<const GridRows> opacities_;
    std::vector<int32_t> matte_;
    Bytes cells_;
};

}  // namespace nimbrel
