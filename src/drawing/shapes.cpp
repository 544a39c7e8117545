// Rectangles, lines, paths, images and clips.
#include "document/resources/xobject.h"
#include "drawing/painting.h"
#include "edit/content.h"
#include "edit/images/image.h"
#include "edit/paths/path.h"
#include "render/frontend/front.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

// Gathers the whole path in one list and hands it over in a single call. Each segment gives its
// operation and then its coordinates, so code c with the point (10, 20) becomes c + 1, 10, 20.
// Codes beyond QDEClosePath are left out along with their coordinates.
void appendPath(YRipRenderer& renderer, const QDEPathRec& path) {
    std::vector<float> operations;
    path.forEachSegment([&](const PathSegment& segment) {
        // The renderer numbers the same operations from 1.
        if (segment.code > QDEClosePath) return;
        operations.push_back(float(segment.code + 1));
        operations.insert(operations.end(), segment.coordinates.begin(), segment.coordinates.end());
    });
    YRipAppendOpBuffer(renderer, operations);
}

// Needs a paintOp that strokes or fills, since whatever has no stroke bit ends in YRipFill;
// drawPath sees to that. If both fill bits are set, the non-zero rule wins.
void paintPath(YRipRenderer& renderer, uint32_t paintOp) {
    const auto rule = paintOp & QDEPathFill ? FillRule::NonZero : FillRule::EvenOdd;
    if (paintOp == QDEPathStroke)
        YRipStroke(renderer);
    else if (paintOp & QDEPathStroke)
        YRipFillStroke(renderer, rule);
    else
        YRipFill(renderer, rule);
}

void drawPath(VyrDrawContextRec& context, const QDEPathRec& path) {
    constexpr uint32_t fills = QDEPathFill | QDEPathEvenOddFill;
    // Passes a plain stroke or anything with a fill bit. Zero paints nothing.
    if (path.paintOp != QDEPathStroke && !(path.paintOp & fills)) return;
    paintInState(context, path.gstate, ReplacementMode::Paths, [&](YRipRenderer& renderer) {
        // The path's matrix goes on top of the one in force, so that of the clip still counts. It
        // is set within paintInState, which takes it back afterwards, so the matrices of
        // successive paths do not pile up.
        YRipConcatCTM(renderer, toMatrix(path.realMatrix));
        appendPath(renderer, path);
        paintPath(renderer, path.paintOp);
    });
}

/// Draws a path of one segment or two that is made for the occasion.
void drawShape(VyrDrawContextRec& context, const QDEGraphicState* state, uint32_t size, uint32_t paintOp,
               std::initializer_list<std::pair<uint32_t, std::initializer_list<float>>> segments) {
    const Ref<QDEPathRec> path = QDEObjNew<QDEPathRec>();
    for (const auto& [code, coordinates] : segments) path->add(code, coordinates);
    path->paintOp = paintOp;
    // Without a state from the host this stays null, and paintInState then paints nothing.
    path->gstate = stateFromHost(state, size);
    drawPath(context, *path);
}

// Narrows the clip by one element after another, going down into containers and groups, so that
// what remains lies within all of their paths.
void clipToElement(YRipRenderer& renderer, QDEElementRec& element) {
    if (const QDEContentRec* content = contentIn(element)) {
        const ContentLevel level;
        for (const Ref<QDEElementRec>& part : content->elements) clipToElement(renderer, *part);
        return;
    }
    const auto* path = as<QDEPathRec>(&element);
    // Replaces the matrix rather than adding to it, and does so even for an element that gives no
    // path. The matrix of the last element stays in force for later drawing until VyrResetClip.
    YRipSetCTM(renderer, toMatrix(element.realMatrix));
    if (!path || path->segments.empty()) return;
    appendPath(renderer, *path);
    // Here the even-odd bit decides even if QDEPathFill is set too, and a path that paints nothing
    // clips by the non-zero rule.
    YRipSetClipRule(renderer, path->paintOp & QDEPathEvenOddFill ? FillRule::EvenOdd : FillRule::NonZero);
    YRipClip(renderer);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void VyrDrawRect(VyrDrawContext context, const QUFixedRect* rect, const QDEGraphicState* state, uint32_t size,
                 QUBool stroke) {
    if (!context) return;
    guarded([&] {
        require(rect != nullptr);
        const YRipRect r = toRect(*rect);
        // A rectangle from (10, 20) to (110, 70) is passed on as 10, 20, 100, 50.
        drawShape(*context, state, size, stroke ? QDEPathStroke : QDEPathFill,
                  {{QDERect, {r.left, r.bottom, r.width(), r.height()}}});
    });
}

void VyrFillRect(VyrDrawContext context, const QUFixedRect* rect, const QDEGraphicState* state, uint32_t size) {
    VyrDrawRect(context, rect, state, size, /*stroke=*/false);
}

void VyrDrawLine(VyrDrawContext context, const QUFixedPoint* from, const QUFixedPoint* to,
                 const QDEGraphicState* state) {
    if (!context) return;
    guarded([&] {
        require(from && to);
        // The host gives no size here, so its state must be a full record. sizeof does not read
        // through the pointer, so a null state gets as far as paintInState and paints nothing.
        drawShape(*context, state, sizeof *state, QDEPathStroke,
                  {{QDEMoveTo, {toFloat(from->h), toFloat(from->v)}}, {QDELineTo, {toFloat(to->h), toFloat(to->v)}}});
    });
}

void VyrDrawPath(VyrDrawContext context, QDEPath path) {
    if (!context) return;
    guarded([&] {
        // An object of another kind is passed over without an error.
        if (const auto* record = as<QDEPathRec>(&checked<QDEObjectRec>(path))) drawPath(*context, *record);
    });
}

void VyrDrawImage(VyrDrawContext context, QDEImage image, const QUFixedMatrix* matrix) {
    if (!context) return;
    guarded([&] {
        auto& record = checked<QDEImageRec>(image);
        if (!context->renderer || !record.xobject || hasExternalData(record.xobject->object)) return;
        const QabObj stream = record.xobject->object;
        const YRipDevice& surface = *context->surface;
        // Widened before the multiplication: 100000 by 50000 pixels is more than 32 bits hold.
        growBoundsWithPicture(int64_t{surface.width} * surface.height);
        const LossWatch losses;
        // paintInState looks after the colours of the state only, so the image's own stream is
        // handled here, until the call ends.
        const ForeignColors foreign(*context->renderer->colorContext, context->session.doc, {stream});
        // Only a stencil takes its colour from the state.
        const bool usesState = record.gstate && attributesOf(record).flags & QDEImageIsMask;
        paintInState(*context, usesState ? record.gstate : defaultGState(), ReplacementMode::None,
                     [&](YRipRenderer& renderer) {
                         // Unlike the matrix of a path, this one replaces what is in force.
                         YRipSetCTM(renderer, matrix ? toMatrix(*matrix) : toMatrix(record.realMatrix));
                         if (const ImageHandle rows = YRipFrontImageBegin(renderer, stream))
                             while (YRipFrontImageData(renderer, *rows)) continue;
                     });
        losses.check();
    });
}

void VyrSetClip(VyrDrawContext context, QDEClip clip) {
    if (!context || !context->renderer || !clip) return;
    attempt([&] {
        const auto& elements = checked<QDEClipRec>(clip).elements;
        // An empty clip saves no state, so it must not count in clipDepth either.
        if (elements.empty()) return;
        YRipGSave(*context->renderer);
        // Counted as soon as the state is saved and before any clipping, so that VyrResetClip can
        // undo a clip that failed halfway.
        ++context->clipDepth;
        for (const Ref<QDEElementRec>& element : elements) clipToElement(*context->renderer, *element);
    });
}

void VyrResetClip(VyrDrawContext context) {
    // At depth 0 the topmost saved state is not one of VyrSetClip's, and restoring it would upset
    // whoever saved it.
    if (!context || !context->renderer || context->clipDepth == 0) return;
    YRipGRestore(*context->renderer);
    --context->clipDepth;
}
