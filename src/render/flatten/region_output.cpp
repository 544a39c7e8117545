/*
 * Prints the regions of a finished list from the oldest to the newest, each by the simplest means
 * that its stack allows. An image that does not blend is drawn as an image. Otherwise the weight
 * of the stack decides: a filled path for one flat colour, a fill and a stencil where a glyph is
 * involved, and strips of composed pixels for the rest. The order matters, since a newer region is
 * printed over older ones. Regions are in the pixels of the scope, and the factors scale them up
 * for the printer. Clips are set between a save and a restore, so that none reaches the next
 * region.
 */
#include "render/flatten/region_output.h"

#include "raster/surfaces/context_units.h"
#include "raster/surfaces/surface.h"
#include "render/backends/renderer_factory.h"
#include "render/flatten/point_colour.h"
#include "render/flatten/replay.h"
#include "render/frontend/front.h"
#include "render/frontend/path_spans.h"
#include "render/postscript/device.h"
#include "render/printer/image_output.h"
#include "render/printer/path_output.h"
#include "support/error.h"

namespace nimbrel {
namespace {

using Kind = YRipDLObject::Kind;

/// The glyph of a stack that has one colour but for that. It may lie in a group or a soft mask.
const GlyphBits* glyphIn(const PaintStack& stack) {
    // Searches depth first: an object's soft mask comes before its content, and the first mask
    // found ends the search. The result points into the stack's objects and is null when no glyph
    // is there.
    for (const YRipDLObject* object : stack.objects()) {
        if (object->kind == Kind::PT_Mask) return object->glyph.get();
        if (const GlyphBits* glyph = object->softMask ? glyphIn(object->softMask->content) : nullptr) return glyph;
        if (const GlyphBits* glyph = glyphIn(object->content)) return glyph;
    }
    return nullptr;
}

/// The rows of a strip of a region that is made of pixels.
int32_t rowsPerStrip(const YRipIRect& area) {
    // A strip holds about 262144 pixels, or five times as many when it is wider than 1024. An area
    // 1000 wide gets 262 rows per strip, one 2000 wide gets 655. The area must not be empty,
    // because its width is a divisor and its height the upper limit of the clamp.
    constexpr int32_t usualPixels = 1 << 18, usualWidth = 1024, manyTimes = 5;
    const int32_t pixels = area.width() > usualWidth ? usualPixels * manyTimes : usualPixels;
    return std::clamp(pixels / area.width(), 1, area.height());
}

/// The pixels of a strip that a region touches, and those next to them. The printer gets the region's corners in whole
/// pixels, and may look for colours a little outside.
YRipSpanList pixelsAround(const YRipPath& region, const YRipIRect& strip) {
    const int32_t width = strip.width(), height = strip.height();
    // The frame is one pixel larger than the strip on each side, so that parts of the region just
    // outside still reach the pixels next to them. Pixel 0 of the strip is pixel 1 of the frame.
    const FloatMatrix insideFrame{.e = 1 - float(strip.left), .f = 1 - float(strip.bottom)};
    YRipSpanList touched, around;
    YRipPathFillToSpans(region, FillRule::EvenOdd, insideFrame, {.width = width + 2, .height = height + 2}, touched);
    std::vector<YRipSpan> near;
    for (int32_t y = 0; y < height; ++y) {
        // Row y of the strip is row y + 1 of the frame, so these three rows are the one above, the
        // one below and the row itself.
        const std::span<const YRipSpan> rows = rowsOfSpans(touched, y, y + 3);
        near.assign(rows.begin(), rows.end());
        // Spans of three rows are mixed here. Without sorting them by their start, the merge with
        // `done` would skip pixels.
        std::ranges::sort(near, {}, &YRipSpan::xStart);
        int32_t done = 0;
        for (const YRipSpan& span : near) {
            // Takes one pixel for the frame and one for the neighbour from the start; at the end
            // the two cancel out. A span from 5 to 8 in the frame is 4 to 7 in the strip and
            // becomes 3 to 8. Starting no earlier than `done` keeps overlapping spans from adding
            // a pixel twice.
            const int32_t start = std::max(span.xStart - 2, done), end = std::min(span.xEnd, width);
            if (start >= end) continue;
            YRipSpanListAdd(around, y, start, end, fullCoverage);
            done = end;
        }
    }
    return around;
}

class RegionPrinter {
public:
    explicit RegionPrinter(const RegionTarget& target)
        : scope_(target.scope),
          renderer_(target.scope.renderer()),
          printer_(target.printer),
          factors_(target.factors),
          toPrinter_{float(factors_.x), 0, 0, float(factors_.y)} {}

    void print(const YRipDLRegion& region) {
        const YRipDLObject& object = *region.stack.top();
        // An image that blends needs the colours below it, so it goes on to the choice by weight.
        // In the other cases the image is the whole stack of its region.
        if (region.cover != Cover::Blends && object.kind == Kind::PT_Image) return printImage(region, object);
        const int32_t weight = region.stack.weight();
        if (weight == YRipDLObject::flat)
            YRipDLFillPathOnDevice(region, colorOf(region, GlyphMasks::LeaveOut));
        else if (weight == YRipDLObject::stencil)
            printGlyph(region);
        else
            printPixels(region);
    }

private:
    // The stack is reduced to a single colour, so this suits flat stacks, and stencil stacks when
    // they are asked once without and once with the glyph.
    PackedPixel colorOf(const YRipDLRegion& region, GlyphMasks masks) const {
        const QCColorValue color =
            YRipRegionFlatColor(region.stack, renderer_.colorContext, renderer_.params.colorSpace, masks);
        return printer_.colorToPixel(color);
    }

    /// Regions that were cut apart must not grow into each other, unless they would vanish.
    DevicePath onPrinter(const YRipDLRegion& region) const {
        // Thinness is measured in printer pixels. A blending region 0.3 wide is thin at a factor
        // of 2, where it comes to 0.6, but not at 4, where it comes to 1.2. Regions that do not
        // blend were never cut apart, so they are always treated as areas.
        const YRipRect box = toPrinter_.map(region.path.bbox);
        const bool isThin = box.width() < 1 || box.height() < 1;
        return YRipPathToDevice(region.path, toPrinter_,
                                region.cover == Cover::Blends && !isThin ? ShapeUse::Line : ShapeUse::Area);
    }

    void YRipDLFillPathOnDevice(const YRipDLRegion& region, PackedPixel pixel) {
        printer_.fillPath(onPrinter(region), DeviceFillRule::EvenOdd, pixel);
    }

    template <class Draw>
    void drawClipped(const YRipDLRegion& region, Draw draw) {
        printer_.save();
        // Restores the printer's state even if the clip or the draw throws; otherwise the clip
        // would cut off all later regions.
        const ScopeExit restore([this] { printer_.restore(); });
        printer_.clipPath(onPrinter(region), DeviceFillRule::EvenOdd);
        draw();
    }

    void printImage(const YRipDLRegion& region, const YRipDLObject& object) {
        QUDebugLog("YRipDLOutput PT_Image...\n");
        // Null for any other device, which then gets the image through spans.
        auto* page = dynamic_cast<YRipPSDevice*>(&printer_);
        drawClipped(region, [&] {
            page ? YRipDLImageToPS(*page, *object.image, colorOf(region, GlyphMasks::Include))
                 : YRipDLImageToDevice(region, object);
        });
    }

    /// PostScript places and scales images by itself.
    void YRipDLImageToPS(YRipPSDevice& page, const YRipImageState& image, PackedPixel colorOfStencil) {
        // An image mask has no colours of its own, so the current colour must be set before it is
        // written. Other images bring theirs.
        if (image.imageMask) YRipPSSetRGB(page.out, contextColor(colorOfStencil));
        // The image is first placed in region pixels and then scaled to the printer. This changes
        // the coordinates of the page, so it has to stay inside `drawClipped`.
        YRipPSConcat(page.out, placeOf(image).then(Affine::from(toPrinter_)));
        YRipPSWriteImage(page.out, page.level, image);
    }

    void YRipDLImageToDevice(const YRipDLRegion& region, const YRipDLObject& object) {
        YRipSpanList spans;
        // No matrix is needed, as the region is already in the pixels of the scope. The factors
        // are applied when the image is drawn.
        YRipPathFillToSpans(region.path, FillRule::EvenOdd, {},
                            {.width = scope_.bounds().width(), .height = scope_.bounds().height()}, spans);
        YRipDeviceDrawImage(scope_, printer_, *object.image, spans, object.paint, factors_);
    }

    void printGlyph(const YRipDLRegion& region) {
        const GlyphBits* glyph = glyphIn(region.stack);
        const bool isAlone = region.stack.hasOneObject() && region.stack.top()->kind == Kind::PT_Mask;
        // A mask by itself lets the older regions show between its bits, so nothing may be filled
        // there. In any other stack the ground is part of the region and must be printed before
        // the glyph.
        if (!isAlone) YRipDLFillPathOnDevice(region, colorOf(region, GlyphMasks::LeaveOut));
        if (!glyph) return;
        const GlyphBitmap& bitmap = glyph->bitmap;
        const DeviceMask mask{{bitmap.bits, bitmap.pitch, bitmap.width, bitmap.height}, /*paintedBit=*/true};
        const PackedPixel pixel = colorOf(region, GlyphMasks::Include);
        drawClipped(region, [&] {
            // A glyph that can print itself as text is given the colour and no bitmap. Otherwise
            // its bits are painted into its bounds, magnified to printer pixels.
            if (bitmap.text)
                (*bitmap.text)(contextColor(pixel));
            else
                printer_.drawStencil(magnified(bitmap.bounds(), factors_), mask, pixel);
        });
    }

    void printPixels(const YRipDLRegion& region) {
        constexpr float thinnest = 0.5F;
        const YRipIRect area = YRipIRectIntersect(roundRectOut(widenRect(region.path.bbox, 1, 1)), scope_.bounds());
        // Nothing is printed for a region less than half a pixel wide or outside the scope. The
        // test for emptiness must come before `rowsPerStrip`, which divides by the width.
        if (region.path.bbox.width() < thinnest || YRipIRectIsEmpty(area)) return;
        const YRipRect& box = region.path.bbox;
        const int32_t rows = rowsPerStrip(area);
        QUDebugLog("YRipDLOutput %.2f,%.2f,%.2f,%.2f nBandHeight=%d...\n", box.left, box.bottom, box.right, box.top,
                   rows);
        drawClipped(region, [&] {
            // The last strip takes what is left: 600 rows at 262 per strip give 262, 262 and 76.
            // Cancelling takes effect between strips.
            for (int32_t y = area.bottom; y < area.top && !renderer_.params.cancelled(); y += rows)
                YRipBandCompose(region, {area.left, std::min(y + rows, area.top), area.right, y});
        });
    }

    void YRipBandCompose(const YRipDLRegion& region, const YRipIRect& strip) {
        const SurfacePtr pixels = YRipSurfaceCreateRGB24Owned(strip.width(), strip.height());
        require(pixels != nullptr, error::OutOfMemory);
        QDDrawParams params = renderer_.params;
        // Moves the lower left corner of the strip to pixel 0, 0 of the buffer. The replay reads
        // this shift from the renderer and applies it to all that was recorded.
        params.baseMatrix = {.e = -float(strip.left), .f = -float(strip.bottom)};
        params.directDraw = params.antialias = false;
        const auto raster = YRipRendererCreate(*pixels, params, renderer_.colorContext, {});
        YRipSetClientData(*raster, renderer_.clientData);
        // Replayed objects paint the whole area they are given, so this clip, set before the walk,
        // is what limits the work to pixels near the region.
        YRipSetClipSpans(*raster, pixelsAround(region.path, strip));
        YRipBandWalk(region.stack, dynamic_cast<RasterRenderer&>(*raster), widenRect(region.path.bbox, 1, 1));
        // Must come before the rows are read for the printer. The exact edge of the region comes
        // from the printer's clip, which `printPixels` has set.
        raster->finish();
        printer_.drawImage(magnified(strip, factors_), {.rows = rowsOver(strip, strip, pixels->rowsAt(0, 0))}, nullptr);
    }

    const PixelScope& scope_;
    const YRipRenderer& renderer_;
    VectorDevice& printer_;
    const ResolutionFactors factors_;
    const FloatMatrix toPrinter_;
};

}  // namespace

void YRipDLOutput(const YRipDL& list, const Leftover& leftover, const RegionTarget& target) {
    RegionPrinter printer(target);
    for (const YRipDLRegion* region : list.regions()) {
        // A region that reaches past the left over area is still printed in full; one that lies
        // wholly inside is skipped.
        if (leftover.YRipInShadingRect(region->path.bbox)) continue;
        printer.print(*region);
        if (target.scope.renderer().params.cancelled()) return;
    }
}

}  // namespace nimbrel
