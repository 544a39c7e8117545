/*
 * Records what a page paints as a list of areas, each with its stack of objects, instead of
 * painting it. An operation runs inside orLeaveOver, turns its shape into a clipped path, builds
 * an object from the graphics state and hands both to YRipDLAddPaint, which splits them by the
 * soft mask and adds them to list_. Groups and soft masks are recorded by nested renderers, whose
 * lists become the contents of objects here. All of them share one DrawRecord, which holds the
 * steps and image bytes used so far and the area left over to be printed as a picture.
 */
#include "render/flatten/recording_renderer.h"

#include "colour/colour_context.h"
#include "colour/shadings/shading.h"
#include "geometry/stroke.h"
#include "render/backends/cell_renderer.h"
#include "render/frontend/front.h"
#include "render/frontend/shared_operations.h"
#include "render/printer/image_output.h"
#include "render/printer/path_output.h"
#include "support/call_bounds.h"
#include "support/error.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

using Kind = YRipDLObject::Kind;

LayerFormat formatOf(const QDDrawParams& params) {
    return layerFormat(ColorStorage::Premultiplied, params.colorSpace, /*recordsColor=*/true);
}

YRipPath pathAround(const ImageGrid& grid) {
    const Quad corners = cornersOf(grid);
    YRipPath path;
    startPathAt(path, corners[0]);
    for (const FloatPoint corner : std::span(corners).subspan(1)) appendPathElement(path, {corner});
    YRipPathClose(path);
    return path;
}

size_t bytesOf(const ImageGrid& grid, int32_t components) {
    // Widened before the product: 50000 by 50000 cells would overflow 32 bits.
    return size_t(grid.columns.cells) * size_t(grid.rows.cells) * size_t(components);
}

/// Whether a pattern leaves none of an area out.
bool coversAll(const PaintPattern& pattern) {
    // Only an opaque, coloured tile can qualify, and its steps must not exceed its box: a step of
    // 12 with a box 10 wide would leave gaps of 2. Anything else is taken to let the objects below
    // show.
    const auto* tile = dynamic_cast<const YRipTileRecord*>(pattern.tile.get());
    return tile && tile->opaque && pattern.isColored() && pattern.desc.xStep <= pattern.desc.box.width() &&
           pattern.desc.yStep <= pattern.desc.box.height();
}

}  // namespace

/// A soft mask whose content has been recorded.
struct RecordingRenderer::RecordedMask : SoftMask {
    RecordedMask(const SoftMaskDesc& softMask, YRipDL list) : desc(softMask), content(std::move(list)) {}

    SoftMaskDesc desc;
    YRipDL content;
};

RecordingRenderer::RecordingRenderer(YRipDevice& printer, const QDDrawParams& drawParams, QCColorContext* context,
                                     const YRipIRect& area)
    : YRipRenderer(printer, drawParams, context),
      draw_(std::make_shared<DrawRecord>()),
      scope_(*this, formatOf(params), area.width(), area.height()),
      wholeArea_(pathAround(area)),
      list_(area),
      isNested_(false),
      isolated_(true),
      knockout_(false) {}

// For a group or a soft mask. It shares the parent's draw_, so the limits hold for the page as a
// whole and nesting does not renew them. The scope keeps the parent's size, while the list covers
// only `area`.
RecordingRenderer::RecordingRenderer(const RecordingRenderer& parent, const QDDrawParams& drawParams,
                                     YRipState firstState, const YRipIRect& area, bool isolated, bool knockout)
    : YRipRenderer(parent, drawParams, std::move(firstState)),
      draw_(parent.draw_),
      scope_(*this, parent.scope_, formatOf(params), parent.scope_.bounds().width(), parent.scope_.bounds().height()),
      wholeArea_(pathAround(area)),
      list_(area),
      isNested_(true),
      isolated_(isolated),
      knockout_(knockout) {
    // Charged for each nested renderer, so that a great many groups count even if they paint
    // nothing.
    constexpr int64_t bytesOfEmptyList = 2000;
    takeMemory(bytesOfEmptyList);
}

// ---- Areas

bool RecordingRenderer::orLeaveOver(const std::function<void()>& operation) {
    // All operations together must leave enough of the call's time to read the rest of the page.
    constexpr int64_t mostSteps = 100'000'000;
    // Stands when the steps are already used up; the operation is then not tried at all.
    QUErrorCode code = error::TooComplex;
    if (draw_->steps < mostSteps) {
        const LossWatch toldToNobody;  // What it leaves over is printed as a picture.
        const SweepLimit limit(mostSteps - draw_->steps);
        code = attempt(operation);
        draw_->steps += limit.taken();
    }
    if (code && code != error::TooComplex) fail(code);
    // The whole clip is given up, because the operation's own area may be the very thing that
    // could not be computed. If a new clip failed, the old and larger one stays in force, and
    // appendParts drops later shapes that lie within this box.
    if (code) draw_->leftover.updateShadingRect(currentClip().bbox);
    pendingClip.reset();
    return true;
}

YRipPath RecordingRenderer::areaOf(const YRipPath& shape, const FloatMatrix& matrix, FillRule rule) const {
    // Clipping happens here, at recording time, so the objects need not carry a clip of their own.
    return YRipPathClipToPath(shape, matrix, rule, currentClip());
}

YRipPath RecordingRenderer::areaOfStroke() const {
    // A thinner line could fall between the pixels.
    constexpr double thinnest = 1.25;  // given
    StrokeState pen = state;
    const double scale = pen.ctm.xScale();
    // The width is in user space: at a scale of 2, a line of 0.5 is 1 pixel wide and is raised to
    // 1.25 / 2 = 0.625. A scale of 0 must not reach the division.
    if (scale > 0 && scale * pen.lineWidth < thinnest) pen.lineWidth = float(thinnest / scale);
    YRipPath outline;
    YRipStrokeToOutline(path, outline, pen, params.antialias, /*outlineThin=*/true);
    return areaOf(outline, state.ctm, FillRule::NonZero);
}

void RecordingRenderer::keepThinParts() { widenThinParts(path, state.ctm, /*paintsTouchedPixels=*/false); }

void RecordingRenderer::applyPendingClip(std::optional<FillRule> fillRule, const YRipPath& areaOfFill) {
    if (!pendingClip) return;
    keepThinParts();
    // When the fill used the same rule, its area is the new clip already and need not be computed
    // twice. Callers without such an area pass no rule, which cannot equal a pending one.
    state.clipPath =
        std::make_shared<const YRipPath>(fillRule == pendingClip ? areaOfFill : areaOf(path, state.ctm, *pendingClip));
}

// ---- Objects

YRipDLObject RecordingRenderer::objectWith(Kind kind, const YRipPaint& paint, float opacity) const {
    return {.kind = kind,
            .blendMode = state.blendMode,
            .opacity = opacity,
            .alphaIsShape = state.alphaIsShape,
            .paint = paint,
            .transfer = state.transfer,
            .smoothness = state.smoothness};
}

Cover RecordingRenderer::coverOf(const YRipDLObject& object) const {
    // The object has no soft mask of its own yet, since appendParts attaches it later, so the
    // state's must be asked too.
    if (!object.isPlain() || state.softMask) return Cover::Blends;
    const PaintPattern* pattern = object.paint.pattern.get();
    // The stacks of a group must be complete, since the group is blended as a whole.
    const Cover ofStencil = isNested_ || pattern ? Cover::Blends : Cover::Spares;
    switch (object.kind) {
        case Kind::PT_Fill: return !pattern || coversAll(*pattern) ? Cover::Hides : Cover::Blends;
        case Kind::PT_Mask: return object.glyph->isCoverage ? Cover::Blends : ofStencil;
        case Kind::PT_Image:
            if (object.image->imageMask) return ofStencil;
            if (!object.image->maskHidesPixels()) return Cover::Hides;
            // A hard mask either shows or spares a pixel, but a soft one mixes it with what lies
            // below.
            return object.image->softMask || isNested_ ? Cover::Blends : Cover::Spares;
        case Kind::PT_Group: break;
    }
    return Cover::Blends;
}

/// Whether a shape may cut up so many others, or come to so many pixels, that a page can afford only some of its kind.
bool RecordingRenderer::isCostly(const YRipDLObject& object) const {
    constexpr size_t manyObjects = 20480;  // given
    // Translucent fills start to count only once the list is long; up to 20480 objects they are
    // recorded without limit.
    if (object.opacity < 1) return list_.size() > manyObjects;
    if (state.softMask) return false;
    if (object.blendMode != BlendMode::Normal) return !text.isOpen;
    const PaintPattern* pattern = object.paint.pattern.get();
    return pattern && pattern->kind == PatternKind::Shading;
}

/// What follows very many objects is left to be printed as a picture, and so are costly shapes from the hundredth on.
bool RecordingRenderer::isTooCostly(const YRipDLObject& object, Cover cover) {
    constexpr size_t mostObjects = 204800, mostRegions = 1 << 18;
    constexpr int32_t firstLeftOver = 100;  // given
    if (cover == Cover::Blends && list_.regionCount() > mostRegions) return true;
    if (object.kind != Kind::PT_Fill) return false;
    // A fill that hides what is below tends to simplify the list, so only the number of objects
    // limits it.
    if (cover == Cover::Hides) return list_.size() >= mostObjects;
    // The counter moves only for costly fills, because && stops at the first false. The first 99
    // are recorded, and the one that brings it to 100 is left over.
    return isCostly(object) && ++costlyObjects_ >= firstLeftOver;
}

void RecordingRenderer::appendParts(std::vector<PaintedArea>& parts, const YRipPath& area, const YRipDLObject& object) {
    // What lies in the leftover area will be part of the picture anyway, so recording it would
    // only cost steps.
    if (YRipPathIsEmpty(area) || object.opacity == 0 || draw_->leftover.YRipInShadingRect(area.bbox)) return;
    const Cover cover = coverOf(object);
    if (isTooCostly(object, cover)) return draw_->leftover.updateShadingRect(area.bbox);

    auto* mask = dynamic_cast<RecordedMask*>(state.softMask.get());
    if (!mask) {
        parts.push_back({area, std::make_shared<YRipDLObject>(object), cover});
        return;
    }
    // The mask's own list cuts the area into pieces, within each of which one stack decides the
    // mask's value. Each piece gets its own copy of the object with that stack, and it always
    // blends, as the mask may let the objects below show through.
    for (auto& [path, stack] : mask->content.piecesOf(area)) {
        auto masked = std::make_shared<YRipDLObject>(object);
        masked->softMask = std::make_shared<YRipDLSoftMaskRef>(mask->desc, std::move(stack));
        parts.push_back({std::move(path), std::move(masked), Cover::Blends});
    }
}

void RecordingRenderer::YRipDLAddPaint(YRipPath area, const YRipDLObject& object) {
    std::vector<PaintedArea> parts;
    appendParts(parts, area, object);
    if (!parts.empty()) list_.add(parts, std::move(area));
}

// ---- Paths

bool RecordingRenderer::fill(FillRule rule) {
    // Comes first because it changes the path from which the area is computed.
    keepThinParts();
    return orLeaveOver([&] {
        const YRipPath area = areaOf(path, state.ctm, rule);
        YRipDLAddPaint(area, objectWith(Kind::PT_Fill, state.fillPaint, state.fillAlpha));
        applyPendingClip(rule, area);
    });
}

bool RecordingRenderer::stroke() {
    return orLeaveOver([&] {
        YRipDLAddPaint(areaOfStroke(), objectWith(Kind::PT_Fill, state.strokePaint, state.strokeAlpha));
        applyPendingClip(std::nullopt, {});
    });
}

bool RecordingRenderer::fillStroke(FillRule rule) {
    // A translucent stroke would let the fill shine through along its inner half, so the two are
    // painted as one group. In a knockout group the stroke replaces the fill without that help.
    // The pending clip is left for clip() to apply.
    if (state.isTransparent() && !knockout_ && scope_.canNest()) {
        fillStrokeInGroup(*this, rule);
        return clip();
    }
    return orLeaveOver([&] {
        YRipDLAddPaint(areaOf(path, state.ctm, rule), objectWith(Kind::PT_Fill, state.fillPaint, state.fillAlpha));
        YRipDLAddPaint(areaOfStroke(), objectWith(Kind::PT_Fill, state.strokePaint, state.strokeAlpha));
        applyPendingClip(std::nullopt, {});
    });
}

bool RecordingRenderer::clip() {
    return orLeaveOver([&] { applyPendingClip(std::nullopt, {}); });
}

bool RecordingRenderer::shFill(QabObj dictionary) {
    const std::shared_ptr<YRipShading> shading = shadingToPaint(colorContext, dictionary);
    if (!shading || !YRipShadingInit(*shading)) return true;
    const auto reach = YRipShadingGetDeviceBounds(*shading, state.ctm);
    const PaintPattern pattern{.kind = PatternKind::Shading, .matrix = state.ctm, .shading = shading};
    return orLeaveOver([&] {
        YRipDLAddPaint(
            reach ? areaOf(pathAround(*reach), {}, FillRule::NonZero) : currentClip(),
            objectWith(Kind::PT_Fill, {.pattern = std::make_shared<PaintPattern>(pattern)}, state.fillAlpha));
    });
}

// ---- Images and glyphs

void RecordingRenderer::YRipDLAddImage(std::unique_ptr<YRipImageState> image) {
    constexpr size_t mostImageBytes = size_t(1) << 28;
    if (!image) return;
    while (YRipImageData(*image)) continue;
    // All rows have been read by now, because the object outlives this call and is used only when
    // the page is complete.
    if (image->rowsDone == 0) return;

    // Counted before the check and not taken back, so after the image that passes the limit, later
    // ones are left over as well. One of 10000 by 10000 cells with 3 components takes 300,000,000
    // bytes, more than the 268,435,456 allowed.
    draw_->imageBytes += bytesOf(image->grid, image->outComps) + (image->maskRows ? bytesOf(image->maskGrid, 1) : 0);
    orLeaveOver([&] {
        const YRipPath area = areaOf(pathAround(image->grid), {}, FillRule::NonZero);
        if (draw_->imageBytes > mostImageBytes) return draw_->leftover.updateShadingRect(area.bbox);
        YRipDLObject object =
            objectWith(Kind::PT_Image, image->imageMask ? state.fillPaint : YRipPaint(), state.fillAlpha);
        // Takes the image over, so its grid and imageMask have to be read before this.
        object.image = std::move(image);
        YRipDLAddPaint(area, object);
    });
}

ImageTarget RecordingRenderer::imageTarget() const {
    ImageTarget target = scope_.imageTarget();
    target.mode = ImageMode::WithoutSpans;
    target.clipRect = currentClip().bbox;
    return target;
}

ImageHandle RecordingRenderer::imageBegin(QabObj image) {
    YRipDLAddImage(YRipImageBegin(imageTarget(), image));
    // The image is already read and recorded, so there is no handle with which to go on.
    return nullptr;
}

bool RecordingRenderer::drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView /*lookup*/) {
    YRipDLAddImage(YRipImageBeginDecoded(imageTarget(), attrs, samples));
    return true;
}

void RecordingRenderer::YRipDLAddMask(const GlyphBitmap& bitmap, bool isCoverage) {
    const YRipPath area = areaOf(pathAround(bitmap.bounds()), {}, FillRule::NonZero);
    if (YRipPathIsEmpty(area)) return;
    auto glyph = std::make_shared<GlyphBits>();
    // Rows are packed without padding: 10 pixels take 2 bytes as bits and 10 as coverage. The copy
    // makes the object independent of the caller's buffer, whose pitch may be wider.
    const int32_t rowBytes = isCoverage ? bitmap.width : (bitmap.width + 7) / 8;
    for (int32_t row = 0; row < bitmap.height; ++row) {
        const uint8_t* bytes = bitmap.bits + row * bitmap.pitch;
        glyph->bytes.insert(glyph->bytes.end(), bytes, bytes + rowBytes);
    }
    glyph->bitmap = bitmap;
    // Set only after the last insert, since a growing vector moves its bytes.
    glyph->bitmap.bits = glyph->bytes.data();
    glyph->bitmap.pitch = rowBytes;
    glyph->isCoverage = isCoverage;
    YRipDLObject object = objectWith(Kind::PT_Mask, state.fillPaint, state.fillAlpha);
    object.glyph = std::move(glyph);
    YRipDLAddPaint(area, object);
}

void RecordingRenderer::fillMonoBitmap(const GlyphBitmap& bitmap) {
    orLeaveOver([&] { YRipDLAddMask(bitmap, /*isCoverage=*/false); });
}

void RecordingRenderer::fillGrayBitmap(const GlyphBitmap& bitmap, bool /*threeSamples*/) {
    orLeaveOver([&] { YRipDLAddMask(bitmap, /*isCoverage=*/true); });
}

// ---- Patterns, groups and soft masks

std::optional<PaintPattern> RecordingRenderer::tilingPattern(const YRipPatternCellDesc& desc, QabObj content,
                                                             FormRunner run) {
    return renderedPattern(scope_, desc, content, run);
}

YRipRenderer* RecordingRenderer::beginGroup(const GroupDesc& desc) {
    // A group that changes nothing as a whole, is not isolated and has the same knockout as its
    // surroundings gives the same result when its objects are painted one by one. endGroup
    // recognises this case by getting this renderer back.
    const bool isNeutral = state.fillAlpha == 1 && state.blendMode == BlendMode::Normal && !state.softMask;
    if (!desc.transparency || (isNeutral && !desc.isolated && desc.knockout == knockout_))
        return YRipBeginFormInPlace(*this, desc);

    YRipState first = state;
    first.ctm = desc.matrix ? desc.matrix->then(state.ctm) : state.ctm;
    // Opacity, blend mode and soft mask belong to the group as a whole. The objects inside start
    // without them, and endGroup applies them once from this renderer's state; left here, they
    // would count twice.
    first.fillAlpha = first.strokeAlpha = 1;
    first.blendMode = BlendMode::Normal;
    first.softMask = nullptr;
    const YRipRect box = desc.bbox ? first.ctm.map(*desc.bbox) : wholeArea_.bbox;
    // Rounded outwards, so that pixels the group only touches are kept.
    const YRipIRect area = YRipIRectIntersect(roundRectOut(box), roundRectOut(currentClip().bbox));
    if (YRipIRectIsEmpty(area) || !scope_.canNest()) return nullptr;
    if (draw_->leftover.YRipInShadingRect(YRipIRectToFloat(area))) return nullptr;

    QDDrawParams groupParams = params;
    // Has to be read before `first` is moved into the new renderer.
    groupParams.baseMatrix = first.ctm;
    std::unique_ptr<RecordingRenderer> group(
        new RecordingRenderer(*this, groupParams, std::move(first), area, desc.isolated, desc.knockout));
    // The area is an upright rectangle of whole pixels; a turned or fractional box still needs its
    // exact clip.
    if (desc.bbox) clipToBox(*group, *desc.bbox);
    return openGroups_.emplace_back(std::move(group)).get();
}

void RecordingRenderer::endGroup(YRipRenderer& group) {
    if (&group == this) return YRipEndFormInPlace(*this);
    const auto open = std::ranges::find(openGroups_, &group, [](const auto& candidate) { return candidate.get(); });
    if (open == openGroups_.end()) return;
    // Keeps the group alive after it leaves openGroups_, as its list is read below.
    const std::unique_ptr<RecordingRenderer> finished = std::move(*open);
    openGroups_.erase(open);

    orLeaveOver([&] {
        list_.YRipDLAddGroupRegion(finished->list_, [&](const YRipDLRegion& region) {
            YRipDLObject object = objectWith(Kind::PT_Group, {}, state.fillAlpha);
            std::vector<PaintedArea> parts;
            // Where the group adds nothing of its own and the region hides what is below, the top
            // object goes into the list directly. This spares a group object and lets the region
            // hide here too.
            const bool changesNothing = object.isPlain() && !state.softMask && region.cover == Cover::Hides;
            if (changesNothing) {
                parts.push_back({region.path, region.stack.top(), Cover::Hides});
                return parts;
            }
            object.content = region.stack;
            object.isolated = finished->isolated_;
            object.knockout = finished->knockout_;
            // Goes through appendParts like any other object, so this renderer's soft mask and
            // limits apply to the group as well.
            appendParts(parts, region.path, object);
            return parts;
        });
    });
}

void RecordingRenderer::setSoftMask(const SoftMaskDesc& desc, FormRunner run) {
    YRipState first;
    first.ctm = desc.matrix ? desc.matrix->then(state.ctm) : state.ctm;
    const YRipIRect area = YRipIRectIntersect(roundRectOut(first.ctm.map(desc.bbox)), scope_.bounds());
    YRipDL content(area);
    // If the mask has no area or cannot nest, the content stays empty but the mask is still set.
    // Its value then comes from an empty stack: 0 for an alpha mask, the backdrop for a luminosity
    // one, before any transfer.
    if (!YRipIRectIsEmpty(area) && scope_.canNest()) {
        QDDrawParams maskParams = params;
        maskParams.baseMatrix = first.ctm;
        // The mask is recorded in gray, as YRipPointSoftMaskValue evaluates it in gray and reads a
        // single component.
        maskParams.colorSpace = QCColorContextGetGraySpace(colorContext);
        RecordingRenderer renderer(*this, maskParams, std::move(first), area, /*isolated=*/true, desc.knockout);
        clipToBox(renderer, desc.bbox);
        run(renderer);
        // The list outlives the renderer that recorded it, which ends with this block.
        content = std::move(renderer.list_);
    }
    state.softMask = std::make_shared<RecordedMask>(desc, std::move(content));
}

}  // namespace nimbrel
