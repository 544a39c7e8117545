// Opening an image, and stepping through its bands.
#include "colour/images/image.h"

#include "colour/images/image_reader.h"
#include "colour/images/image_sampler.h"
#include "colour/images/image_spans.h"
#include "platform/system.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

using Method = GridReducer::Method;

Method methodFor(const ImageTarget& target) { return target.smooth ? Method::Average : Method::Pick; }

// The clip comes from the field that belongs to the mode, and without one the whole device is the
// limit. Top is the larger y here.
YRipRect clipRectOf(const ImageTarget& target) {
    if (target.mode == ImageMode::WithoutSpans && target.clipRect) return *target.clipRect;
    if (target.mode != ImageMode::WithoutSpans && target.clip) return YRipIRectToFloat(target.clip->bbox);
    return {0, float(target.deviceHeight), float(target.deviceWidth), 0};
}

/// Lays out the grids of the image and its mask. False when nothing of either can be seen.
bool ImageStateInit(YRipImageState& state, const ImageDescription& image, const Affine& ctm) {
    const YRipRect clip = clipRectOf(state.target);
    // Written as a negated comparison so that a clip with a NaN edge counts as empty too.
    if (!(clip.left < clip.right && clip.bottom < clip.top)) {
        QUDebugLog("\tImageStateInit Fail1(%.2f,%.2f,%.2f,%.2f)\n", clip.left, clip.top, clip.right, clip.bottom);
        return false;
    }
    const std::optional<ImageGrid> grid = layOutGrid(image.layout.width, image.layout.height, ctm, clip);
    if (!grid) return false;
    // Without a mask description the image's own grid serves, so maskGrid is set in either case.
    const std::optional<ImageGrid> maskGrid =
        image.mask ? layOutGrid(image.mask->layout.width, image.mask->layout.height, ctm, clip) : grid;
    if (!maskGrid) return false;

    state.grid = *grid;
    state.maskGrid = *maskGrid;
    return true;
}

// Must come before the reading starts: readMaskStream asks for softMask and may clear it and
// stencilMask again.
void copyAttributes(YRipImageState& state, const ImageDescription& image) {
    state.imageMask = image.imageMask;
    state.stencilMask = image.mask && !image.maskIsSMask;
    state.colorKey = image.colorKeyRanges.has_value();
    state.softMask = image.softMask || image.hasAlphaChannel();
    state.indexed = image.colorSpace && QCColorSpaceIsIndexed(image.colorSpace);
    state.interpolate = image.interpolate;
    state.maskInterpolate = image.mask && image.mask->interpolate;
    state.width = image.layout.width;
    state.height = image.layout.height;
    state.bpc = image.layout.bpc;
    state.srcComps = image.srcComps();
}

/// A mask stream is read before the first band, as its grid is kept whole anyway. One that cannot be opened hides
/// nothing.
void readMaskStream(YRipImageState& state, ImageSource& source) {
    // The description is dropped together with the flags, so the reader that is later made from
    // this source finds no mask either.
    if (!source.maskSamples) {
        state.stencilMask = state.softMask = false;
        source.image.mask.reset();
        return;
    }
    const MaskDescription& mask = *source.image.mask;
    RowSource rows(std::move(source.maskSamples), mask.layout);
    MaskBuilder builder(mask.layout, state.maskGrid, methodFor(state.target),
                        opacityTable(mask.decode, state.softMask));
    // A magnified mask would show the blur as a fringe of what it hides.
    const bool softens = mask.layout.bpc == 8 && !source.image.jpx && state.maskGrid.matrix.xScale() < magnifiedFrom;
    readMask(rows, state.maskGrid, softens, builder);
    state.maskRows = builder.rows();
    // Rows that did not arrive say nothing about opacity, so an incomplete mask is not called
    // opaque.
    state.softMaskOpaque = state.softMask && builder.isComplete() && builder.isOpaque();
}

/// A band holds one row more than it paints.
int32_t bandCapacity(const YRipImageState& state) {
    // With 100 rows and 32 per band the capacity is 33; an image of 32 rows or fewer is held
    // whole. The extra row is held again as the first of the next band.
    const int32_t rows = state.grid.rows.cells;
    const bool isBanded = state.target.mode == ImageMode::Banded && state.target.rowsPerBand > 0;
    return isBanded && state.target.rowsPerBand < rows ? state.target.rowsPerBand + 1 : rows;
}

// The order matters: the colours are chosen from the source's description and the mask is read out
// of it before the reader takes the source over.
void startReading(YRipImageState& state, ImageSource source, int32_t rowsHeld) {
    ImageColors colors = YRipImageSetupColor(source.image, state.target, state.grid.columns);
    state.outComps = colors.outComps;
    state.devicePalette = colors.devicePalette;
    state.outRows = std::make_shared<GridRows>(state.grid.columns.cells, state.outComps, rowsHeld);
    if (source.image.mask) readMaskStream(state, source);

    // Packed samples stand for entries of a palette, and the mean of two entries would be an
    // unrelated colour.
    const Method method = state.devicePalette.empty() ? methodFor(state.target) : Method::Pick;
    state.reader = std::make_unique<ImageReader>(std::move(source), std::move(colors), state.grid, method);
    if (const MaskBuilder* mask = state.reader->ownMask()) state.maskRows = mask->rows();
}

// Returns the number of rows that are there, which is less than `endRow` when the data end early.
int32_t readUpTo(YRipImageState& state, int32_t endRow) {
    const int32_t rows = state.reader->readUpTo(endRow, *state.outRows);
    // Asked before the reader is let go below, as this mask belongs to it.
    if (const MaskBuilder* mask = state.reader->ownMask()) state.softMaskOpaque = state.softMask && mask->isOpaque();
    if (endRow == state.grid.rows.cells) state.reader.reset();
    coverHiddenCells(state, rows);
    return rows;
}

// False when the clip leaves out some of the samples. Such a grid would be of no use at another
// place.
bool YRipImageCoversWhole(const ImageGrid& grid, const SampleLayout& layout) {
    return grid.columns.count == layout.width && grid.rows.count == layout.height;
}

// A transfer function or a device palette would change the result without being part of the
// conditions or of what the slot keeps, so such images are read on their own.
bool canShareGrids(const YRipImageState& state, const ImageSource& source) {
    const ImageDescription& image = source.image;
    return source.slot && !state.target.transfer && !state.target.takesPalette &&
           YRipImageCoversWhole(state.grid, image.layout) &&
           (!image.mask || YRipImageCoversWhole(state.maskGrid, image.mask->layout));
}

/// Takes the finished grids from the image's slot, after making them if they were made for another size.
void shareGrids(YRipImageState& state, ImageSource source) {
    // Copied first, as the source is moved from when the grids have to be made.
    const std::shared_ptr<YRipImageSlot> slot = source.slot;
    // Whatever changes the finished grids must be among these, since equal conditions are taken to
    // mean equal grids.
    const ReducedImage::Conditions conditions{
        {state.grid.columns.scale, state.grid.rows.scale, state.maskGrid.columns.scale, state.maskGrid.rows.scale},
        state.target.colorSpace,
        state.target.smooth};
    // Depending on its place, an image of one size touches one pixel more or less each way.
    constexpr size_t sizesKept = 4;
    auto found = std::ranges::find(slot->reduced, conditions, &ReducedImage::conditions);
    if (found == slot->reduced.end()) {
        startReading(state, std::move(source), state.grid.rows.cells);
        require(readUpTo(state, state.grid.rows.cells) == state.grid.rows.cells);
        // The grids made first go first; being found again does not move them back in the queue.
        if (slot->reduced.size() == sizesKept) slot->reduced.erase(slot->reduced.begin());
        found = slot->reduced.insert(slot->reduced.end(),
                                     {conditions, state.outRows, state.maskRows, state.softMaskOpaque});
    }
    // From here on no reader is left, whether the grids were found or just made, and nextBand
    // delivers their rows without reading.
    state.outRows = found->rows;
    state.outComps = state.outRows->components();
    state.maskRows = found->maskRows;
    state.softMaskOpaque = found->softMaskOpaque;
}

/// Opens an image whose samples `open` provides once it knows the matrix that places them.
template <class Open>
std::unique_ptr<YRipImageState> beginImage(const ImageTarget& target, Open open) {
    checkTime();
    std::unique_ptr<YRipImageState> result;
    // The result is set as the last step, so an error raised on the way, like an image that cannot
    // be seen, leaves it null. Only the error is logged.
    const QUErrorCode code = attempt([&] {
        auto state = std::make_unique<YRipImageState>();
        state->target = target;
        Affine ctm = Affine::from(target.ctm);
        state->widened = YRipMatrixWidenThin(ctm);
        // The matrix is adjusted before `open` gets it, so the samples and the grid rest on the
        // same one. A widened matrix is not fitted to pixels as well.
        if (!state->widened && target.mode == ImageMode::Banded) YRipMatrixFitToPixels(ctm);

        ImageSource source = open(ctm);
        copyAttributes(*state, source.image);
        if (!ImageStateInit(*state, source.image, ctm)) return;
        if (canShareGrids(*state, source))
            shareGrids(*state, std::move(source));
        else
            startReading(*state, std::move(source), bandCapacity(*state));
        result = std::move(state);
    });
    if (code) QUDebugLog("YRipImageBegin Fail %d\n", 0);
    return result;
}

/// Where the data end early, so does the image.
void cutShort(YRipImageState& state, int32_t rows) {
    state.grid.rows.extent = state.grid.rows.cells = state.rowsDone = rows;
    state.reader.reset();
}

// Bands overlap by one row. With 100 rows and 32 per band they hold rows 0 to 32, 32 to 64, 64 to
// 96 and 96 to 99.
bool nextBand(YRipImageState& state) {
    state.bandFirst = std::max(state.rowsDone - 1, 0);
    state.rowsDone = state.bandFirst + std::min(bandCapacity(state), state.grid.rows.cells - state.bandFirst);
    if (!state.reader) return true;
    state.outRows->startAt(state.bandFirst);
    const int32_t rows = readUpTo(state, state.rowsDone);
    if (rows < state.rowsDone) cutShort(state, rows);
    // Data that end right after the repeated row still give a band, because the band before held
    // that row without painting it.
    return rows > state.bandFirst;
}

// An image without spans passes through both tests, and its span list is left alone.
void findSpans(YRipImageState& state) {
    if (state.target.mode == ImageMode::Banded) YRipImageBandSpans(state);
    if (state.target.mode == ImageMode::Vector) YRipImageSpansByPath(state);
}

}  // namespace

// Defined here and not in the header because the unique_ptr to the reader needs the complete
// ImageReader to destroy it.
YRipImageState::YRipImageState() = default;
YRipImageState::~YRipImageState() = default;

std::unique_ptr<YRipImageState> YRipImageBegin(const ImageTarget& target, QabObj image) {
    return beginImage(target, [&](const Affine& ctm) { return openImageSource(target, ctm, image); });
}

std::unique_ptr<YRipImageState> YRipImageBeginDecoded(const ImageTarget& target, const QDImageAttrs& attrs,
                                                      std::span<const uint8_t> samples) {
    ImageTarget inOneBand = target;
    // With 0 rows per band bandCapacity gives the whole height, so a single nextBand reads
    // everything. It also lets go of the reader, after which the caller's samples are no longer
    // needed.
    inOneBand.rowsPerBand = 0;
    std::unique_ptr<YRipImageState> state = beginImage(inOneBand, [&](const Affine&) {
        return ImageSource{describeInlineImage(target.colorContext, attrs), std::make_unique<MemoryStream>(samples)};
    });
    // An error while reading or finding spans counts as not ready, and so does an image that
    // covers no pixel. In both cases the caller gets null.
    const bool isReady = state && valueOr(false, [&] {
                             if (!nextBand(*state)) return false;
                             if (target.mode == ImageMode::WithoutSpans) return true;
                             YRipImageBandSpans(*state);
                             return !state->spans.empty();
                         });
    return isReady ? std::move(state) : nullptr;
}

bool YRipImageData(YRipImageState& state) {
    if (state.rowsDone == state.grid.rows.cells) return false;
    const bool isReady = valueOr(false, [&] {
        if (!nextBand(state)) return false;
        findSpans(state);
        return true;
    });
    if (!isReady) {
        // nextBand may have moved rowsDone ahead before it failed. Ending the image at the band's
        // first row makes later calls return false, and clearing the spans keeps those of the last
        // band from being painted again.
        cutShort(state, state.bandFirst);
        YRipSpanListReset(state.spans);
    }
    return isReady;
}

}  // namespace nimbrel
