/*
 * Drives an image from its source rows to finished rows of device colours. Each source row first
 * feeds the image's own mask, if it has one, and then the reducer; when that completes a grid row,
 * the matte is undone, the colours converted and the transfer tables applied. Progress is kept
 * between calls, so readUpTo can be called again with a higher end row.
 */
#include "colour/images/image_reader.h"

#include "platform/system.h"

namespace nimbrel {

// The initialisers rely on the order of the members: `source_` needs the layout in `image_`, and
// `reducer_` the unpacker in `colors_`.
ImageReader::ImageReader(ImageSource source, ImageColors colors, const ImageGrid& grid, GridReducer::Method method)
    : image_(std::move(source.image)),
      slot_(std::move(source.slot)),
      columns_(grid.columns),
      firstRow_(grid.rows.first),
      source_(std::move(source.samples), image_.layout),
      colors_(std::move(colors)),
      reducer_(colors_.unpacker, grid, method) {
    if (Unmatter::appliesTo(image_)) unmatter_.emplace(image_, grid, method);
    if (image_.colorKeyRanges || image_.hasAlphaChannel()) {
        const SampleLayout bytes{.width = image_.layout.width, .bpc = 8};
        // An alpha of 255 shows a pixel, but a colour key match of 255 hides it, so only the alpha
        // channel counts as soft.
        ownMask_.emplace(bytes, grid, method, opacityTable({0, QUFixedOne}, image_.hasAlphaChannel()));
        maskSrcRow_.resize(bytes.rowBytes());
    }
}

int32_t ImageReader::readUpTo(int32_t endRow, GridRows& out) {
    if (srcRowsRead_ < firstRow_ && !source_.skip(firstRow_)) return 0;
    srcRowsRead_ = std::max(srcRowsRead_, firstRow_);

    while (reducer_.rowsDone() < endRow && readRow()) {
        // Takes the samples before they are reduced, since averaged ones could miss or falsely
        // meet a colour key.
        if (ownMask_) addToOwnMask();
        if (const uint8_t* cells = reducer_.take(source_.row().data())) store(cells, out);
    }
    return reducer_.rowsDone();
}

/// Many files end within their last row, so that one is taken as it is.
bool ImageReader::readRow() {
    const size_t count = source_.read();
    ++srcRowsRead_;
    if (count == source_.row().size()) return true;
    QUDebugLog("\tYRipImageData readImgdata Fail %d of %d\n", int(count), int(source_.row().size()));
    // A short row ends the reading unless it is the last: with a height of 50, row 20 fails and
    // row 50 passes.
    return srcRowsRead_ >= image_.layout.height;
}

void ImageReader::addToOwnMask() {
    const uint8_t* row = source_.row().data();
    if (image_.colorKeyRanges) {
        matchColorKey(image_, columns_, row, maskSrcRow_.data());
    } else {
        const auto channels = size_t(image_.layout.channels);
        // Picks the last channel of each pixel: with 4 channels, bytes 3, 7, 11 and so on.
        for (size_t pixel = 0; pixel < maskSrcRow_.size(); ++pixel)
            maskSrcRow_[pixel] = row[(pixel + 1) * channels - 1];
    }
    ownMask_->YRipImageMaskRow(maskSrcRow_.data());
}

void ImageReader::store(const uint8_t* cells, GridRows& out) {
    const int32_t gridRow = reducer_.rowsDone() - 1;
    // Has to precede the conversion, because the matte is given in the image's own colour
    // components.
    if (unmatter_) cells = unmatter_->YRipImageUnmatte(cells, gridRow);
    uint8_t* row = out.row(gridRow);
    colors_.convert(cells, row, size_t(columns_.cells));
    if (colors_.transfer) applyTransfer(*colors_.transfer, colors_.outComps, {row, out.stride()});
}

}  // namespace nimbrel
