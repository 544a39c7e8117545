/*
 * Turns the samples of masks into grids of opacities, and uses such a grid to undo a matte.
 * MaskBuilder reduces the rows it is given and then looks up the opacity of each cell; readMask
 * feeds it from a stream, while matchColorKey makes a row for it out of the image's own samples.
 * Unmatter runs a builder of its own when constructed, and later corrects one grid row at a time.
 */
#include "colour/images/image_mask.h"

namespace nimbrel {
namespace {

int32_t byteFromFixed(int64_t value) { return int32_t(std::clamp<int64_t>(value * 255 >> 16, 0, 255)); }

void softenRow(std::span<uint8_t> row) {
    uint32_t before = row[0];
    for (size_t index = 1; index + 1 < row.size(); ++index) {
        // `before` is the left neighbour as already softened, so an edge trails off to the right.
        // The weights add up to 8, which leaves even areas unchanged; 0, 255, 255 gives (1530 +
        // 255 + 0) >> 3 = 223 in the middle. The first and last values stay.
        before = (6u * row[index] + row[index + 1] + before) >> 3;
        row[index] = uint8_t(before);
    }
}

}  // namespace

OpacityTable opacityTable(const std::array<QUFixed, 2>& decode, bool isSoft) {
    OpacityTable table;
    for (size_t value = 0; value < table.size(); ++value) {
        // Decoding and scaling are one step, so that the default Decode changes no value.
        const int64_t scaled = int64_t{decode[0]} * 255 + (int64_t{decode[1]} - decode[0]) * int64_t(value);
        // With the default Decode, 100 gives 65536 * 100 >> 16 = 100, or 155 in a mask that is not
        // soft. Decode values outside 0 to 1 are cut off here.
        const auto decoded = uint8_t(std::clamp<int64_t>(scaled >> 16, 0, 255));
        table[value] = isSoft ? decoded : uint8_t(255 - decoded);
    }
    return table;
}

MaskBuilder::MaskBuilder(const SampleLayout& layout, const ImageGrid& grid, GridReducer::Method method,
                         const OpacityTable& opacities)
    : reducer_({layout, grid.columns, 1}, grid, method),
      opacities_(opacities),
      rowCount_(grid.rows.cells),
      rows_(std::make_shared<GridRows>(grid.columns.cells, 1, rowCount_)) {
    // Matters when data end early: with the default Decode, missing rows of a hard mask show the
    // image, and those of a soft one hide it.
    if (opacities[0] != 0) std::fill_n(rows_->row(0), rows_->stride() * size_t(rowCount_), opacities[0]);
}

void MaskBuilder::YRipImageMaskRow(const uint8_t* row) {
    const uint8_t* values = reducer_.take(row);
    if (!values) return;
    // The reducer has already counted the row that it returns, hence the - 1.
    const std::span<uint8_t> out(rows_->row(reducer_.rowsDone() - 1), rows_->stride());
    std::transform(values, values + out.size(), out.begin(), [this](uint8_t value) { return opacities_[value]; });
    opaque_ = opaque_ && std::ranges::all_of(out, [](uint8_t opacity) { return opacity == 255; });
}

void readMask(RowSource& source, const ImageGrid& grid, bool soften, MaskBuilder& builder) {
    if (!source.skip(grid.rows.first)) return;
    for (int32_t row = 0; !builder.isComplete(); ++row) {
        // As with an image, the last row may be missing.
        const bool hasData = source.read() > 0;
        // Of 10 rows, a missing row 8 ends the reading, but for a missing row 9 the buffer is
        // passed on as it stands, so that the last cells get finished. Without a first row there
        // is nothing to pass on.
        if (!hasData && (row == 0 || row < grid.rows.count - 1)) return;
        if (soften && hasData) softenRow(source.row());
        builder.YRipImageMaskRow(source.row().data());
    }
}

void matchColorKey(const ImageDescription& image, const GridAxis& columns, const uint8_t* row, uint8_t* matches) {
    const int32_t* ranges = image.colorKeyRanges->data();
    const auto components = size_t(image.srcComps());
    const auto channels = size_t(image.layout.channels);
    const int32_t bpc = image.layout.bpc;
    for (size_t pixel = size_t(columns.first), end = pixel + size_t(columns.count); pixel < end; ++pixel) {
        bool inRange = true;
        for (size_t component = 0; inRange && component < components; ++component) {
            // Steps by channels but compares only the colour components, so an extra channel has
            // no say.
            const auto sample = int32_t(sampleAt(row, pixel * channels + component, bpc));
            inRange = ranges[2 * component] <= sample && sample <= ranges[2 * component + 1];
        }
        matches[pixel] = inRange ? 255 : 0;
    }
}

bool Unmatter::appliesTo(const ImageDescription& image) {
    if (!image.hasMatte() || QCColorSpaceIsIndexed(image.colorSpace)) return false;
    const SampleLayout& mask = image.mask->layout;
    // Equal sizes let the mask be reduced on the image's own grid, so that each cell finds its
    // opacity at the same place.
    return mask.width == image.layout.width && mask.height == image.layout.height && mask.bpc == 8 &&
           image.layout.bpc == 8 && image.layout.channels == image.srcComps();
}

Unmatter::Unmatter(const ImageDescription& image, const ImageGrid& grid, GridReducer::Method method) {
    const MaskDescription& mask = *image.mask;
    MaskBuilder builder(mask.layout, grid, method, opacityTable(mask.decode, /*isSoft=*/true));
    RowSource rows(openStream(mask.stream), mask.layout);
    readMask(rows, grid, /*soften=*/false, builder);
    opacities_ = builder.rows();
    for (const QUFixed value : mask.matte) matte_.push_back(byteFromFixed(value));
    // Missing matte components become 0 and surplus ones are dropped. The length also serves as
    // the size of a cell in YRipImageUnmatte.
    matte_.resize(size_t(image.srcComps()));
}

const uint8_t* Unmatter::YRipImageUnmatte(const uint8_t* cells, int32_t gridRow) {
    const std::span<const int32_t> matte = matte_;
    const std::span opacities(opacities_->row(gridRow), opacities_->stride());
    cells_.assign(cells, cells + opacities.size() * matte.size());
    uint8_t* cell = cells_.data();
    for (const int32_t alpha : opacities) {
        if (alpha < 255) {
            // Solves cell = matte + (colour - matte) * alpha / 255 for the colour: 100 over a
            // matte of 0 at alpha 128 gives 199. At alpha 0 nothing of the colour is left, and 255
            // avoids the division.
            for (size_t i = 0; i < matte.size(); ++i)
                cell[i] = alpha == 0 ? 255 : uint8_t(std::clamp((cell[i] - matte[i]) * 255 / alpha + matte[i], 0, 255));
        }
        cell += matte.size();
    }
    return cells_.data();
}

}  // namespace nimbrel
