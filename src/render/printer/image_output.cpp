/*
 * Prints images and pattern fills on a device that takes pictures, stencils and masks of one bit
 * per pixel. An image goes out in one piece if the device can stretch it. Otherwise, like a
 * pattern fill, it is worked out band by band: the spans decide which pixels of a band take part,
 * a bit mask records them, and the device gets the band with that mask. Positions stay in the
 * scope's pixels until a target is magnified for the drawing call.
 */
#include "render/printer/image_output.h"

#include "render/backends/clip_walk.h"
#include "render/printer/turned_rows.h"

namespace nimbrel {
namespace {

std::span<const uint8_t> bytesUnder(const YRipSpan& span, const uint8_t* bytes) {
    return {bytes, size_t(span.xEnd - span.xStart)};
}

// Has to start without set bits, because the rows written later only add some. Its first column
// and row stand for the area's left and bottom.
YRipBitMask clearMaskOver(const YRipIRect& area) {
    YRipBitMask mask;
    YRipBitMaskInit(mask, area.width(), area.height());
    return mask;
}

/// Paints what `mask` leaves of a paint that has been made ready for `band`.
void paintSource(VectorDevice& device, const PaintSource& source, const YRipBitMask& mask, const YRipIRect& band,
                 ResolutionFactors factors) {
    const YRipIRect target = magnified(band, factors);
    const DeviceMask printed = deviceMask(mask);
    // A paint without pixels is one plain colour, so the mask alone gives the shape. Otherwise the
    // pixels are drawn through it.
    if (source.pixels.empty())
        device.drawStencil(target, printed, device.colorToPixel(source.color));
    else
        device.drawImage(target, deviceImage(source.pixels), &printed);
}

class ImagePrinter {
public:
    ImagePrinter(const PixelScope& scope, VectorDevice& device, const YRipImageState& image, const YRipSpanList& spans,
                 ResolutionFactors factors)
        : scope_(scope), device_(device), image_(image), spans_(spans), factors_(factors) {}

    /// An image along the device's axes can be stretched by the device, as long as no pixel needs a look of its own.
    bool goesWhole(const YRipPaint& paint) const {
        // A pattern matters only to a stencil, which takes its colours from the paint. A picture
        // brings its own colours, so for it only a mask that hides pixels counts.
        const bool needsPixels = image_.imageMask ? paint.pattern != nullptr : image_.maskHidesPixels();
        return !needsPixels && !image_.interpolate && YRipMatrixIsAxisAligned(image_.grid.matrix);
    }

    // Holds only after goesWhole() has agreed. The spans are not consulted: the target follows
    // from the grid's corners alone.
    void drawWhole(const YRipPaint& paint) {
        const ImageGrid& grid = image_.grid;
        const YRipIRect box = Extent::of(cornersOf(grid)).roundedOut();
        const YRipIRect target = magnified(box, factors_);
        const Orientation orientation = YRipImageOrientation(grid.matrix);
        if (image_.imageMask) {
            // goesWhole() rules out a pattern for stencils, so the colour is all that is needed
            // from the source.
            const PaintSource source = YRipPaintSourcePrepare(scope_, box, paint);
            const YRipBitMask mask = YRipTurnMask(*image_.outRows, grid, orientation);
            device_.drawStencil(target, deviceMask(mask), device_.colorToPixel(source.color));
        } else {
            const TurnedImage turned = YRipTurnImage(*image_.outRows, grid, orientation);
            device_.drawImage(target, {.rows = turned.rows}, nullptr);
        }
    }

    void drawStencilBand(const YRipIRect& band, const YRipPaint& paint) {
        const PaintSource source = YRipPaintSourcePrepare(scope_, band, paint);
        YRipBitMask mask = clearMaskOver(band);
        forEachSpanWithin(spans_, band, [&](const YRipSpan& span) {
            uint8_t* samples = sampleRow(span, 1);
            if (!source.alpha.empty()) {
                const uint8_t* alpha = source.alpha.at(span.xStart, span.y);
                // One bit cannot hold partial opacity, so any alpha but 0 counts as full: samples
                // 255 255 0 under alpha 0 1 255 become 0 255 0.
                for (int32_t i = 0; i < span.xEnd - span.xStart; ++i) samples[i] = alpha[i] ? samples[i] : 0;
            }
            YRipBitMaskFromRow(mask, span.xStart - band.left, span.y - band.bottom, bytesUnder(span, samples));
        });
        paintSource(device_, source, mask, band, factors_);
    }

    void drawPictureBand(const YRipIRect& band) {
        const bool isMasked = image_.maskHidesPixels();
        // Pixels outside the spans are never sampled, so a mask has to keep them off the page
        // unless the spans fill the band.
        const bool needsMask = isMasked || !coversFully(spans_, band);
        YRipPixelBuffer pixels;
        YRipPixelBufferInit(pixels, image_.target.colorSpace, image_.outComps, band.width(), band.height());
        YRipBitMask mask = needsMask ? clearMaskOver(band) : YRipBitMask{};
        forEachSpanWithin(spans_, band, [&](const YRipSpan& span) {
            const int32_t x = span.xStart - band.left, row = span.y - band.bottom;
            const int32_t count = span.xEnd - span.xStart;
            YRipImageSampleRow(image_, pixels.row(row) + ptrdiff_t{x} * pixels.components, span.xStart, span.xEnd,
                               span.y);
            if (isMasked) {
                row_.resize(size_t(count));
                YRipImageSampleMaskRow(image_, row_.data(), span.xStart, span.xEnd, span.y);
                YRipBitMaskFromRow(mask, x, row, row_);
            } else if (needsMask) {
                // Without a mask of its own, the image shows wherever a span lies, so the whole
                // run is set.
                setBitRun(mask.row(row), x, count, /*set=*/true);
            }
        });
        const DeviceMask printed = deviceMask(mask);
        device_.drawImage(magnified(band, factors_), deviceImage(pixels), needsMask ? &printed : nullptr);
    }

private:
    // The result lies in row_, which the next call overwrites. The caller may change it in place
    // until then.
    uint8_t* sampleRow(const YRipSpan& span, int32_t components) {
        const int32_t count = span.xEnd - span.xStart;
        row_.resize(size_t(count) * size_t(components));
        YRipImageSampleRow(image_, row_.data(), span.xStart, span.xEnd, span.y);
        return row_.data();
    }

    const PixelScope& scope_;
    VectorDevice& device_;
    const YRipImageState& image_;
    const YRipSpanList& spans_;
    ResolutionFactors factors_;
    Bytes row_;
};

}  // namespace

Quad cornersOf(const ImageGrid& grid) {
    const Quad corners = grid.matrix.map(rectangleCorners(0, 0, grid.columns.extent, grid.rows.extent));
    // An upright image is widened to whole pixels, so that its edges fall on pixel borders. A
    // turned one keeps its exact corners, as a box around it would cover more than the image.
    if (!YRipMatrixIsAxisAligned(grid.matrix)) return corners;
    const YRipIRect box = Extent::of(corners).roundedOut();
    return rectangleCorners(box.left, box.bottom, box.right, box.top);
}

// Sets bits for bytes that are not 0 and clears none, so several spans can share a byte of the
// mask. The leftmost pixel is the highest bit: x = 10 sets 0x20 in byte 1. The run must fit in the
// row, as nothing here checks it.
void YRipBitMaskFromRow(YRipBitMask& mask, int32_t x, int32_t row, std::span<const uint8_t> bytes) {
    uint8_t* bits = mask.row(row);
    for (const uint8_t byte : bytes) {
        if (byte) bits[x >> 3] |= uint8_t(0x80 >> (x & 7));
        ++x;
    }
}

void YRipDeviceFillSpansWithPattern(const PixelScope& scope, VectorDevice& device, const YRipPaint& paint,
                                    const YRipSpanList& spans) {
    forEachBand(YRipIRectIntersect(spans.bbox, scope.bounds()), [&](const YRipIRect& band) {
        const PaintSource source = YRipPaintSourcePrepare(scope, band, paint);
        YRipBitMask mask = clearMaskOver(band);
        forEachSpanWithin(spans, band, [&](const YRipSpan& span) {
            // The pattern's own alpha decides which pixels of a span are printed, again with
            // anything but 0 as full.
            YRipBitMaskFromRow(mask, span.xStart - band.left, span.y - band.bottom,
                               bytesUnder(span, source.alpha.at(span.xStart, span.y)));
        });
        paintSource(device, source, mask, band, {});
    });
}

void YRipDeviceDrawImage(const PixelScope& scope, VectorDevice& device, const YRipImageState& image,
                         const YRipSpanList& spans, const YRipPaint& paint, ResolutionFactors factors) {
    ImagePrinter printer(scope, device, image, spans, factors);
    // Has to come before the whole drawing, which ignores the spans and would print an image that
    // is clipped away entirely.
    if (spans.empty()) return;
    if (printer.goesWhole(paint)) return printer.drawWhole(paint);
    forEachBand(YRipIRectIntersect(spans.bbox, scope.bounds()), [&](const YRipIRect& band) {
        image.imageMask ? printer.drawStencilBand(band, paint) : printer.drawPictureBand(band);
    });
}

}  // namespace nimbrel
