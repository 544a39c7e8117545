/*
 * Brings a renderer in step with the content's graphics state just before something is painted,
 * setting mostly what the dirty bits mark as changed. QDDrawSyncState applies the extended state
 * first, then the matrix, the line parameters and the two colours. Building a pattern can be
 * costly, so its colour stays dirty until a caller names that side in its needs. Soft masks are
 * handed over as a description with a callback that runs the mask's form.
 */
#include "content/draw/sync.h"

#include "colour/colour_space.h"
#include "content/draw/colours.h"
#include "content/draw/forms.h"
#include "content/ext_gstate.h"

namespace nimbrel {
namespace {

SoftMaskDesc readSoftMask(QabObj dict, QCColorContext* colorContext) {
    // The bbox can be dereferenced below because QDFormGetGroupAttrs fills it in even when the
    // form has none.
    const GroupDesc group = QDFormGetGroupAttrs(get(dict, atom::G), colorContext);
    const QabObj transfer = get(dict, atom::TR);
    SoftMaskDesc desc{.isolated = group.isolated,
                      .knockout = group.knockout,
                      .colorSpace = group.colorSpace,
                      .matrix = group.matrix,
                      .bbox = *group.bbox,
                      .luminosity = getName(dict, atom::S) == atom::Luminosity,
                      .transfer = isName(transfer, atom::Identity) ? nullObj : transfer};
    // The backdrop's numbers can be read only in the group's colour space; without one the default
    // backdrop stays.
    if (const auto backdrop = asNumbers(get(dict, atom::BC)); backdrop && group.colorSpace)
        desc.backdrop = QCColorFromFloats(*backdrop, group.colorSpace);
    return desc;
}

void setSoftMask(const Painter& painter, const PlacedObject& softMask, QabObj resources) {
    YRipRenderer& renderer = painter.renderer;
    const QabObj form = get(softMask.object, atom::G);
    // A mask without a form to run, such as the name None, removes the current one.
    if (!isStream(form)) {
        renderer.state.softMask = nullptr;
        return;
    }

    const SoftMaskDesc desc = readSoftMask(softMask.object, renderer.colorContext);
    // The mask is placed with the matrix stored alongside it, not with the present one.
    // QDDrawSyncState sets the present matrix again afterwards.
    YRipSetCTM(renderer, softMask.ctm);
    YRipSetSoftMaskDict(renderer, desc, formRunner(painter, form, resources));
}

void QDDrawApplyExtGState(const Painter& painter, QDContentGState& state, QabObj resources) {
    YRipRenderer& renderer = painter.renderer;
    const bool approximate = painter.session.approximateBlending && state.blendMode != atom::Normal;
    // Only full opacity is changed: with a blend mode other than Normal, alpha 1 becomes 0.5 while
    // 0.8 stays 0.8.
    const auto shown = [&](float alpha) { return approximate && alpha == 1 ? 0.5f : alpha; };
    YRipSetAlpha(renderer, shown(state.fillAlpha), PaintSide::Fill);
    YRipSetAlpha(renderer, shown(state.strokeAlpha), PaintSide::Stroke);
    YRipSetBlendMode(renderer, QDBlendModeIndex(state.blendMode));

    // Taken out of the state, so that each pending entry is applied once and not again at the next
    // change.
    const PendingExtGState pending = std::exchange(state.pending, {});
    if (pending.transfer) {
        YRipSetTransfer(renderer, *pending.transfer);
        state.dirty |= dirty::Colors;  // A pattern's cell may be drawn already.
    }
    if (pending.alphaIsShape) YRipSetAlphaIsShape(renderer, *pending.alphaIsShape);
    if (pending.smoothness) YRipSetSmoothness(renderer, *pending.smoothness);
    if (pending.strokeAdjust) YRipSetStrokeAdjust(renderer, *pending.strokeAdjust);
    if (pending.softMask) setSoftMask(painter, *pending.softMask, resources);
}

void syncIntent(YRipRenderer& renderer, QUAtom intent) {
    // The position in this list is used as the RenderingIntent value, so its order must match that
    // enum: Saturation, for example, gives 2. A name not listed leaves the renderer's intent
    // alone.
    static constexpr QUAtom intents[] = {atom::AbsoluteColorimetric, atom::RelativeColorimetric, atom::Saturation,
                                         atom::Perceptual};
    const auto found = std::ranges::find(intents, intent);
    if (found != std::end(intents)) YRipSetRenderingIntent(renderer, RenderingIntent(found - intents));
}

void syncLineParameters(YRipRenderer& renderer, const QDContentGState& state) {
    if (state.dirty & dirty::Flatness) YRipSetFlatness(renderer, state.flatness);
    if (state.dirty & dirty::LineWidth) YRipSetLineWidth(renderer, state.lineWidth);
    if (state.dirty & dirty::LineCap) YRipSetLineCap(renderer, LineCap{state.lineCap});
    if (state.dirty & dirty::LineJoin) YRipSetLineJoin(renderer, LineJoin{state.lineJoin});
    if (state.dirty & dirty::MiterLimit) YRipSetMiterLimit(renderer, state.miterLimit);
    // Only the first count entries of the lengths are in use; a count of 0 passes an empty span.
    if (state.dirty & dirty::Dash)
        YRipSetDash(renderer, std::span(state.dash.lengths).first(state.dash.count), state.dash.phase);
}

void syncColor(const Painter& painter, QDContentGState& state, PaintSide side, SyncNeeds needs) {
    const uint32_t bit = dirtyBitOf(side);
    const ContentColor& color = colorOf(state, side);
    // A clean colour is skipped, and so is a pattern that the caller did not ask for, which keeps
    // its bit for later.
    if (!(state.dirty & bit) || (color.isPattern() && !(needs.patterns & bit))) return;
    QDDrawSetColor(painter, color, side, painter.style.colorReplace ? needs.replacement : ReplacementMode::None);
    // Cleared even when QDDrawSetColor could not read the colour, so the failure is not repeated
    // at every sync.
    state.dirty &= ~bit;
}

}  // namespace

void QDDrawSyncState(const Painter& painter, QDContentGState& state, QabObj resources, SyncNeeds needs) {
    // Must come before the matrix and the colours: a soft mask changes the renderer's matrix, and
    // a new transfer function marks both colours dirty.
    if (state.dirty & dirty::ExtGState) {
        state.dirty &= ~dirty::ExtGState;
        QDDrawApplyExtGState(painter, state, resources);
    }
    // Set on every call, as no dirty bit is consulted for the matrix.
    YRipSetCTM(painter.renderer, state.ctmReal);

    // Text and paths may replace the same colour differently. When the mode changes from one to
    // the other, both colours are set anew although the content has not touched them.
    if (painter.style.colorReplace && std::exchange(state.colorsReplacedFor, needs.replacement) != needs.replacement)
        state.dirty |= dirty::Colors;
    if (state.dirty == 0) return;

    if (state.dirty & dirty::Intent) syncIntent(painter.renderer, state.intent);
    syncLineParameters(painter.renderer, state);
    // Everything else has been handled by now. The colour bits remain for syncColor, which clears
    // each one that it deals with.
    state.dirty &= dirty::Colors;
    syncColor(painter, state, PaintSide::Fill, needs);
    syncColor(painter, state, PaintSide::Stroke, needs);
}

}  // namespace nimbrel
