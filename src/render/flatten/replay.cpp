/*
 * Paints the objects of a stack from the bottom up onto a raster target, which does the blending.
 * For each object its recorded settings are put into the target's state, and then its kind selects
 * the drawing call. Groups and soft masks walk their own stacks on the renderers made for them.
 * Objects are recorded in page pixels, and the matrix that the target has at the start moves them
 * into its buffer.
 */
#include "render/flatten/replay.h"

#include "render/frontend/front.h"

namespace nimbrel {
namespace {

/// Moves an image that was opened for the pixels of a device to those of a buffer, and back.
class MovedImage {
public:
    // The image belongs to the recorded object, which may be painted again for another strip or
    // region, so both grids are kept for the destructor to put back.
    MovedImage(YRipImageState& image, FloatPoint offset) : image_(image), grid_(image.grid), maskGrid_(image.maskGrid) {
        move(image.grid, offset);
        move(image.maskGrid, offset);
    }
    ~MovedImage() {
        image_.grid = grid_;
        image_.maskGrid = maskGrid_;
    }
    MovedImage(const MovedImage&) = delete;
    MovedImage& operator=(const MovedImage&) = delete;

private:
    static void move(ImageGrid& grid, FloatPoint offset) {
        grid.matrix = grid.matrix.then({1, 0, 0, 1, offset.x, offset.y});
        // The inverse takes the shift back first. With an offset of -100, -40, buffer pixel 5, 5
        // becomes page pixel 105, 45 before the old inverse finds its place in the image.
        grid.invMatrix = Affine{1, 0, 0, 1, -offset.x, -offset.y}.then(grid.invMatrix);
    }

    YRipImageState& image_;
    const ImageGrid grid_, maskGrid_;
};

YRipPaint movedPaint(YRipPaint paint, const FloatMatrix& toPixels) {
    if (paint.pattern) {
        // The recorded object shares its pattern, so a copy is moved. Moving the original would
        // add up the shifts of all strips.
        auto moved = std::make_shared<PaintPattern>(*paint.pattern);
        moved->matrix = moved->matrix.then(toPixels);
        paint.pattern = std::move(moved);
    }
    return paint;
}

class StackPainter {
public:
    // The matrix is kept from the start, since drawing may change the one in the state.
    // `applySettings` puts it back for each object.
    StackPainter(RasterRenderer& target, const YRipRect& area)
        : target_(target), toPixels_(target.state.ctm), area_(area) {}

    void paint(const YRipDLObject& object) {
        applySettings(object);
        switch (object.kind) {
            case YRipDLObject::Kind::PT_Fill: return fillArea();
            case YRipDLObject::Kind::PT_Mask: return drawGlyph(*object.glyph);
            case YRipDLObject::Kind::PT_Image: return drawImage(*object.image);
            case YRipDLObject::Kind::PT_Group: return drawGroup(object);
        }
    }

private:
    void applySettings(const YRipDLObject& object) {
        YRipState& state = target_.state;
        state.ctm = toPixels_;
        state.blendMode = object.blendMode;
        state.fillAlpha = object.opacity;
        state.alphaIsShape = object.alphaIsShape;
        state.transfer = object.transfer;
        state.smoothness = object.smoothness;
        state.fillPaint = movedPaint(object.paint, toPixels_);
        // Clears the mask of the object before, which must not act on this one.
        state.softMask = nullptr;
        if (object.softMask) YRipBandRenderSoftMask(*object.softMask);
    }

    void YRipBandRenderSoftMask(const YRipDLSoftMaskRef& mask) {
        SoftMaskDesc desc = mask.desc;
        // The content of the mask was recorded in page pixels already, so its matrix must not be
        // applied again. The area replaces the box, as nothing outside it is needed.
        desc.matrix.reset();
        desc.bbox = area_;
        target_.setSoftMask(desc, [&mask, area = area_](YRipRenderer& renderer) {
            YRipBandWalk(mask.content, dynamic_cast<RasterRenderer&>(renderer), area);
            return true;
        });
    }

    void fillArea() {
        // A recorded fill has no shape of its own: it covers the whole area, and the clip of the
        // target gives the outline. The path is freed so that the next fill does not add to it.
        addCorners(target_.path, area_);
        target_.fill(FillRule::NonZero);
        YRipPathFree(target_.path);
    }

    void drawGlyph(const GlyphBits& glyph) {
        GlyphBitmap bitmap = glyph.bitmap;
        // Bitmaps sit on whole pixels, and so do the corners of strips, so the cast loses nothing.
        // The position is changed in a copy, and the recorded glyph stays where it was.
        bitmap.x += int32_t(toPixels_.e);
        bitmap.y += int32_t(toPixels_.f);
        if (glyph.isCoverage)
            target_.fillGrayBitmap(bitmap, /*threeSamples=*/false);
        else
            target_.fillMonoBitmap(bitmap);
    }

    void drawImage(YRipImageState& image) {
        // Has to live until the rows are painted, as its destructor moves the image back.
        const MovedImage moved(image, {toPixels_.e, toPixels_.f});
        // The spans follow the clip of the current target, so they are made anew for each drawing.
        image.spans = spansOfRect(target_.clipBounds(), target_.state.clip.get());
        target_.paintImageRows(image);
    }

    void drawGroup(const YRipDLObject& object) {
        YRipRenderer* group = target_.beginGroup(
            {.transparency = true, .isolated = object.isolated, .knockout = object.knockout, .bbox = area_});
        // Without a renderer for the group, its content is left out and there is nothing to end.
        if (!group) return;
        YRipBandWalk(object.content, dynamic_cast<RasterRenderer&>(*group), area_);
        target_.endGroup(*group);
    }

    RasterRenderer& target_;
    const FloatMatrix toPixels_;
    const YRipRect area_;
};

}  // namespace

void YRipBandWalk(const PaintStack& stack, RasterRenderer& target, const YRipRect& area) {
    // Each walk has its own painter, so nested content uses the matrix of its own target.
    StackPainter painter(target, area);
    for (const YRipDLObject* object : stack.objects()) painter.paint(*object);
}

}  // namespace nimbrel
