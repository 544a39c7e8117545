/*
 * Turns the drawing operations of a page or a pattern's cell into PostScript. User space is device
 * space between operations: a method concatenates its matrix, draws and puts the old matrix back,
 * and it sets paints before the concatenation. The printer keeps the exact clip, while
 * state.clipPath keeps a box around it that limits shadings and images. A tiling pattern runs its
 * content through a second renderer on the same writer, whose text becomes the procedure of a
 * numbered resource.
 */
#include "render/postscript/renderer.h"

#include <atomic>

#include "colour/colour_context.h"
#include "colour/shadings/shading.h"
#include "geometry/stroke.h"
#include "render/frontend/front.h"
#include "render/frontend/shared_operations.h"
#include "render/postscript/paints.h"
#include "render/postscript/shading_raster.h"
#include "render/printer/opaque_renderer.h"
#include "render/printer/path_output.h"

namespace nimbrel {
namespace {

YRipIRect deviceBoxOf(const YRipRect& box, const FloatMatrix& matrix) {
    return roundRectOut(YRipMatrixTransformRect(box, matrix));
}

std::shared_ptr<const YRipPath> clipAround(const YRipIRect& box) {
    return std::make_shared<const YRipPath>(pathAround(box));
}

// The cell inherits the rest of the state but not the pattern paints. For an uncoloured cell, a
// fill without a pattern is also what setBoxPaint takes as the preset colour.
YRipState firstCellState(YRipState state, const FloatMatrix& ctm, const YRipRect& cellBox) {
    state.ctm = ctm;
    state.clipPath = clipAround(deviceBoxOf(cellBox, ctm));
    state.fillPaint.pattern = nullptr;
    state.strokePaint.pattern = nullptr;
    return state;
}

/// PostScript refuses a pattern without a step, which a cell that stands alone doesn't need. It draws every cell,
/// however many of them lie on each other.
float stepOf(float step, float side) {
    constexpr float mostLayers = 16;
    // Limits the overlap to 16 layers in each direction: a cell 160 wide with a step of 1 gets a
    // step of 10, while a step of 20 stays.
    return step > 0 ? std::max(step, side / mostLayers) : 32767;
}

/// PostScript refuses numbers other than these.
int32_t tilingTypeOf(const YRipPatternCellDesc& desc) {
    return desc.tilingType >= 1 && desc.tilingType <= 3 ? desc.tilingType : 1;
}

// Compares the contents if the pointers differ. Two null pointers are the same, and a null one
// differs from any table.
bool isSame(const std::shared_ptr<const TransferTables>& a, const std::shared_ptr<const TransferTables>& b) {
    return a == b || (a && b && *a == *b);
}

/// Renders the content of a draw, or that of a pattern's cell, whose text is the procedure of a pattern resource.
class PostScriptRenderer final : public OpaqueRenderer {
public:
    PostScriptRenderer(YRipPSDevice& target, const QDDrawParams& drawParams, QCColorContext* context)
        : OpaqueRenderer(target, drawParams, context), page_(target), out_(target.out) {}

    bool shFill(QabObj dictionary) override;

    ImageHandle imageBegin(QabObj image) override;
    bool drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView lookup) override;

    void fillMonoBitmap(const GlyphBitmap& bitmap) override;

    std::optional<PaintPattern> tilingPattern(const YRipPatternCellDesc& desc, QabObj content, FormRunner run) override;

    bool setBoxPaint(const YRipIRect& box);

private:
    using PatternCell = YRipPSDevice::PatternCell;

    /// The renderer of a pattern's cell.
    PostScriptRenderer(const PostScriptRenderer& parent, const QDDrawParams& cellParams,
                       const YRipPatternCellDesc& desc)
        : OpaqueRenderer(parent, cellParams, firstCellState(parent.state, cellParams.baseMatrix, desc.box)),
          page_(parent.page_),
          out_(parent.out_),
          takesColors_(desc.paintType == PaintType::Colored) {}

    /// Makes a paint current for `shape`, or paints the shape with it at once and answers false.
    bool YRipPSApplyPatternPaint(const YRipPaint& paint, const YRipPath& shape, FillRule rule);
    void paintShading(const PaintPattern& pattern, const YRipPath& shape, FillRule rule);

    void paintFill(FillRule rule) override;
    void paintStroke() override;
    void clipToPath(FillRule rule) override;
    void YRipPSStrokeDashed();

    /// The device pixels that the clip may leave.
    YRipIRect YRipPSClipBox() const;
    void narrowClipBox();

    ImageTarget imageTarget() const;
    void YRipPSRendererImageWrite(const YRipImageState& image);

    uint32_t definePattern(const YRipPatternCellDesc& desc, const QDDrawParams& cellParams, const FormRunner& run);

    YRipPSDevice& page_;
    PostScriptWriter& out_;
    bool takesColors_ = true;  ///< an uncoloured cell shows in the colour that it is used with
};

// ---- Paints ----

bool PostScriptRenderer::setBoxPaint(const YRipIRect& box) {
    // Within an uncoloured cell a solid colour must not be set, so the answer is true without any
    // output. A pattern is still set.
    const bool isPresetColor = !takesColors_ && !state.fillPaint.pattern;
    return isPresetColor || setPaint(page_, scope_, state.fillPaint, box);
}

// True leaves the painting to the caller. False means that the shape is done or that there is
// nothing to paint it with. The shape is in user space and matters to shadings alone.
bool PostScriptRenderer::YRipPSApplyPatternPaint(const YRipPaint& paint, const YRipPath& shape, FillRule rule) {
    if (!paint.pattern) {
        if (takesColors_) YRipPSSetSolidPaint(out_, *this, paint.color);
        return true;
    }
    const PaintPattern& pattern = *paint.pattern;
    if (!isInvertible(pattern.matrix)) return false;
    // The pattern is made while user space is still device space, which is why callers concatenate
    // their matrix afterwards.
    if (pattern.kind == PatternKind::Tile) return YRipPSUseTilingPattern(out_, *this, paint);
    if (pattern.kind != PatternKind::Shading || !pattern.shading) return false;
    // The strings of an image would swell a cell.
    const NativeShading* native =
        out_.isInProcedure() ? page_.nativeShading(pattern.shading, state, pattern.matrix) : nullptr;
    if (native)
        YRipPSSetShadingPattern(out_, *native, pattern.matrix);
    else
        paintShading(pattern, shape, rule);
    return native != nullptr;
}

void PostScriptRenderer::paintShading(const PaintPattern& pattern, const YRipPath& shape, FillRule rule) {
    // Pixels are computed for this box alone, so a large shape under a small clip stays cheap.
    const YRipIRect box = YRipIRectIntersect(deviceBoxOf(shape.bbox, state.ctm), YRipPSClipBox());
    if (YRipIRectIsEmpty(box)) return;
    YRipPSGSave(out_);
    YRipPSSaveMatrix(out_);
    YRipPSConcat(out_, state.ctm);
    YRipPSWritePath(out_, shape);
    YRipPSClip(out_, rule);
    YRipPSNewPath(out_);
    // The clip was laid down in user space, but the raster is placed in device space. The clip
    // outlasts this change of matrix and ends with the grestore.
    YRipPSRestoreMatrix(out_);
    YRipPSRasterShading(page_, scope_, {*pattern.shading, pattern.matrix}, box);
    YRipPSGRestore(out_);
}

// ---- Paths ----

void PostScriptRenderer::paintFill(FillRule rule) {
    // Setting the paint comes first, since a pattern made under state.ctm would be transformed a
    // second time.
    if (!YRipPSApplyPatternPaint(state.fillPaint, path, rule)) return;
    YRipPSSaveMatrix(out_);
    YRipPSConcat(out_, state.ctm);
    YRipPSWritePath(out_, path);
    YRipPSFill(out_, rule);
    YRipPSRestoreMatrix(out_);
}

void PostScriptRenderer::paintStroke() {
    // A matrix that flattens the plane leaves no pen to stroke with.
    if (!isInvertible(state.ctm)) return;
    const PaintPattern* pattern = state.strokePaint.pattern.get();
    YRipPath outline;
    // A shading may be painted through a clip, which needs the stroke as an area. For other paints
    // the outline stays empty and isn't looked at.
    if (pattern && pattern->kind == PatternKind::Shading)
        YRipStrokeToOutline(path, outline, state, /*antialias=*/false, /*outlineThin=*/false);
    if (!YRipPSApplyPatternPaint(state.strokePaint, outline, FillRule::NonZero)) return;
    YRipPSSaveMatrix(out_);
    YRipPSConcat(out_, state.ctm);
    YRipPSWritePath(out_, path, /*forStroke=*/true);
    // Must run before the matrix is restored, because line width and dashes are measured in user
    // space.
    YRipPSStrokeDashed();
    YRipPSRestoreMatrix(out_);
}

void PostScriptRenderer::YRipPSStrokeDashed() {
    const std::span<const float> dashes = state.dashPattern();
    strokeWith(out_, {.width = state.lineWidth,
                      .cap = int32_t(state.lineCap),
                      .join = int32_t(state.lineJoin),
                      .miterLimit = state.miterLimit,
                      .dashes = {dashes.begin(), dashes.end()},
                      .dashPhase = state.dashPhase});
}

void PostScriptRenderer::clipToPath(FillRule rule) {
    YRipPSSaveMatrix(out_);
    YRipPSConcat(out_, state.ctm);
    YRipPSWritePath(out_, path);
    YRipPSClip(out_, rule);
    // Clipping leaves the path current, and it would otherwise join the next one.
    YRipPSNewPath(out_);
    YRipPSRestoreMatrix(out_);
    narrowClipBox();
}

// May be larger than the real clip, since it is a bounding box rounded outwards. Without a clip
// path it is the whole device.
YRipIRect PostScriptRenderer::YRipPSClipBox() const {
    return state.clipPath ? roundRectOut(state.clipPath->bbox) : scope_.bounds();
}

void PostScriptRenderer::narrowClipBox() {
    // Replaces the clip by a rectangle, as the exact shape is already with the printer. A box from
    // 0 to 100 and a path from 50 to 200 leave 50 to 100.
    state.clipPath = clipAround(YRipIRectIntersect(YRipPSClipBox(), deviceBoxOf(path.bbox, state.ctm)));
}

// ---- Shadings, images and glyphs ----

bool PostScriptRenderer::shFill(QabObj dictionary) {
    // True says that the operator has been dealt with, even when nothing can be painted.
    if (!isInvertible(state.ctm)) return true;
    const std::shared_ptr<YRipShading> shading = shadingToPaint(colorContext, dictionary);
    if (!shading) return true;
    if (const NativeShading* native = page_.nativeShading(shading, state, state.ctm))
        YRipPSShfill(out_, *native, state.ctm);
    else
        YRipPSRasterShading(page_, scope_, {*shading, state.ctm}, YRipPSClipBox());
    return true;
}

ImageTarget PostScriptRenderer::imageTarget() const {
    ImageTarget target = scope_.imageTarget();
    target.mode = ImageMode::WithoutSpans;
    // The image code gets the box around the clip, not its exact shape, which the printer applies
    // itself.
    target.clipRect = YRipIRectToFloat(YRipPSClipBox());
    target.takesPalette = true;
    return target;
}

ImageHandle PostScriptRenderer::imageBegin(QabObj image) {
    const auto opened = YRipImageBegin(imageTarget(), image);
    // The rows must have been read before they are written, so an image whose data fail is left
    // out.
    if (opened && YRipImageData(*opened)) YRipPSRendererImageWrite(*opened);
    // The image is finished here, so there is no handle with which the caller could go on.
    return nullptr;
}

bool PostScriptRenderer::drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView /*lookup*/) {
    if (const auto opened = YRipImageBeginDecoded(imageTarget(), attrs, samples)) YRipPSRendererImageWrite(*opened);
    return true;
}

void PostScriptRenderer::YRipPSRendererImageWrite(const YRipImageState& image) {
    const Affine place = placeOf(image);
    const YRipIRect box = Extent::of(place.map(rectangleCorners(0, 0, 1, 1))).roundedOut();
    YRipPSGSave(out_);
    // A stencil needs a paint, set before the concatenation because patterns expect device space.
    // Other images bring their colours. When the paint gives nothing, the image is skipped but the
    // grestore still balances the gsave.
    if (!image.imageMask || setBoxPaint(YRipIRectIntersect(box, YRipPSClipBox()))) {
        YRipPSConcat(out_, place);
        YRipPSWriteImage(out_, page_.level, image);
    }
    YRipPSGRestore(out_);
}

void PostScriptRenderer::fillMonoBitmap(const GlyphBitmap& bitmap) {
    if (YRipIRectIsEmpty(bitmap.bounds()) || !setBoxPaint(bitmap.bounds())) return;
    const DeviceRows rows{bitmap.bits, bitmap.pitch, bitmap.width, bitmap.height};
    // Only the matrix is put back, so the fill colour set above stays current.
    YRipPSSaveMatrix(out_);
    placeUnitSquare(out_, bitmap.bounds());
    YRipPSWriteImageMask(out_, {{rows, overUnitSquare(rows)}, /*paintedBit=*/true});
    YRipPSRestoreMatrix(out_);
}

// ---- Tiling patterns ----

std::optional<PaintPattern> PostScriptRenderer::tilingPattern(const YRipPatternCellDesc& desc, QabObj content,
                                                              FormRunner run) {
    QDDrawParams cellParams = params;
    // Leads from the pattern's space to the device, by way of the space in which this renderer's
    // content started.
    cellParams.baseMatrix = desc.matrix.then(params.baseMatrix);
    const FloatMatrix& toDevice = cellParams.baseMatrix;
    constexpr double smallest = 0.001;  // pixels
    // Cells thinner than a thousandth of a pixel in either direction are given up, as are those
    // nested too deeply.
    const bool hasArea =
        desc.box.width() * toDevice.xScale() > smallest && desc.box.height() * toDevice.yScale() > smallest;
    if (!hasArea || !isInvertible(toDevice) || !scope_.canNest()) return std::nullopt;

    const auto known = page_.patternCells.find(ObjKey(content));
    // The cell's text holds device coordinates and colours after transfer, so a resource can be
    // used again only if both the matrix and the transfer tables agree.
    const bool isDefined = known != page_.patternCells.end() && known->second.matrix == toDevice &&
                           isSame(known->second.transfer, state.transfer);
    const uint32_t number = isDefined ? known->second.resourceNumber : definePattern(desc, cellParams, run);
    // Content without an object has no key to be found by. For other content the latest resource
    // replaces the one remembered before.
    if (!isNull(content))
        page_.patternCells.insert_or_assign(ObjKey(content), PatternCell{toDevice, state.transfer, number});
    return PaintPattern{.desc = desc, .tile = std::make_shared<PatternResource>(number)};
}

/// Runs the cell's content, and returns the number of the resource that it becomes.
uint32_t PostScriptRenderer::definePattern(const YRipPatternCellDesc& desc, const QDDrawParams& cellParams,
                                           const FormRunner& run) {
    // Shared by all renderers of the process, so that two devices or threads don't give out the
    // same name.
    static std::atomic<uint32_t> resourceCount = 0;

    // The cell writes to the same out_, whose text is gathered here as a string. A pattern used
    // inside the cell is defined during this call, and thus before the one that refers to it.
    const std::string procedure = out_.procedure([&] {
        // What the cell draws is placed on the device, as everywhere else, and this takes it back to the pattern's
        // space.
        YRipPSConcat(out_, *Affine::from(cellParams.baseMatrix).inverse());
        PostScriptRenderer cell(*this, cellParams, desc);
        clipToBox(cell, desc.box);
        run(cell);
    });

    const uint32_t number = resourceCount++;
    // The definition can't stand inside a procedure under construction, hence printAhead.
    // PaintProc is called with the pattern dictionary on the stack, which its first pop removes;
    // the last pop drops what defineresource returns.
    out_.printAhead("/P", number, "\n<< /PatternType 1 /TilingType ", tilingTypeOf(desc), " /PaintType ",
                    static_cast<int32_t>(desc.paintType), " \n/BBox [", desc.box.left, ' ', desc.box.bottom, ' ',
                    desc.box.right, ' ', desc.box.top, "] /XStep ", stepOf(desc.xStep, desc.box.width()), " /YStep ",
                    stepOf(desc.yStep, desc.box.height()), " /PaintProc {pop \n", procedure,
                    "} bind >> /Pattern defineresource pop\n");
    return number;
}

}  // namespace

std::unique_ptr<YRipRenderer> YRipPSRendererCreate(YRipPSDevice& device, const QDDrawParams& params,
                                                   QCColorContext* colorContext, std::span<const YRipRect> clipRects) {
    auto renderer = std::make_unique<PostScriptRenderer>(device, params, colorContext);
    // The clip is written through the renderer, so it has to be complete by then.
    YRipSetInitialClip(*renderer, clipRects);
    return renderer;
}

bool YRipPSSetBoxPaint(YRipRenderer& renderer, const YRipIRect& deviceBox) {
    // The renderer must come from YRipPSRendererCreate or be a cell's; the cast throws for another
    // kind.
    return dynamic_cast<PostScriptRenderer&>(renderer).setBoxPaint(deviceBox);
}

}  // namespace nimbrel
