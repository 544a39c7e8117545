/*
 * Selects the annotations of a page that a draw shows, finds the form and the matrix for each, and
 * draws them through the painter. The selection is finished before the first form is drawn, and
 * the colour probe can use the same list without drawing. Failures are contained per annotation,
 * while an abort or the end of the allowed time stops the whole run. A separate path unites the
 * boxes of printable annotations without drawing them.
 */
#include "content/page/annotations.h"

#include <nimbrel/notifications.h>

#include "content/draw/forms.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "features/annotations/annotation_list.h"
#include "features/annotations/appearance.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

uint32_t flagsOf(QabObj annot) { return getInt(annot, atom::F).value_or(0); }

/// Of the annotations that the flags select, hidden ones and replies are never drawn, and notes are seldom printed.
bool isDrawn(QabObj annot, uint32_t drawFlags) {
    if (flagsOf(annot) & QDAnnotHidden) return false;
    if (getName(annot, atom::Subtype) != atom::Text) return true;
    // A note that has an IRT dictionary is a reply and is left out. Other notes are drawn on
    // screen, but for printing they also need QDDrawPrintNotes.
    return !getDict(annot, "IRT"_atom) && (!(drawFlags & QDDrawForPrinting) || drawFlags & QDDrawPrintNotes);
}

QabObj appearanceOf(QabObj annot, const DrawingRequest& request) {
    // This mode matters only when printing; otherwise the handler mode below is 0.
    const uint32_t printing =
        request.flags & QDDrawFieldsOnly ? QDAppearanceForPrintingFields : QDAppearanceForPrinting;
    return shownFormOf(annot, {.handlerMode = request.flags & QDDrawForPrinting ? printing : 0,
                               .moviePosters = request.moviePosters,
                               .rotation = QURealMatrixGetRotation(toReal(request.matrix))});
}

/// From the form's space to the page's.
std::optional<FloatMatrix> placementOf(QabObj annot, QabObj form, int32_t rotation, QUFixed zoom) {
    const std::optional<FloatMatrix> fit = appearanceFit(annot, form, rotation);
    if (!fit) return std::nullopt;
    // An annotation with NoZoom is scaled by the request's zoom; the others keep the factor 1.
    const float scale = flagsOf(annot) & QDAnnotNoZoom ? toFloat(zoom) : 1;
    // The form's Matrix applies first, then the fit into the annotation's rectangle, and the scale
    // last.
    return YRipMatrixScale(readMatrix(get(form, atom::Matrix)).then(*fit), scale, scale);
}

/// A form without resources uses those of the page.
void drawAppearance(const Painter& painter, const PlacedAppearance& appearance, QabObj pageResources,
                    uint32_t drawFlags) {
    // Optional content can hide the annotation or its form, and either one is enough to skip the
    // drawing.
    if (!painter.session.objectShows(appearance.annot) || !painter.session.objectShows(appearance.form)) return;
    FormRequest request{.form = appearance.form,
                        .content = painter.session.nesting.contentOf(appearance.form),
                        .resources = resourcesOf(appearance.form, pageResources),
                        .group = QDFormGetGroupAttrs(appearance.form, painter.renderer.colorContext),
                        .playFlags = drawFlags & (QDDrawNoText | QDDrawAllText)};
    // The placement already contains the form's own Matrix, so it replaces the group's matrix.
    // Keeping both would apply the form's Matrix twice.
    request.group.matrix = appearance.matrix;
    drawWholeForm(painter, request);
}

/// The box of a printable annotation with an appearance.
std::optional<YRipRect> printedBoxOf(QabObj annot, int32_t rotation) {
    const uint32_t flags = flagsOf(annot);
    const std::optional<YRipRect> rect = readRect(get(annot, atom::Rect));
    if (!rect || flags & QDAnnotHidden || !(flags & QDAnnotPrint) || isNull(normalAppearanceOf(annot)))
        return std::nullopt;
    const std::optional<FloatMatrix> upright =
        flags & QDAnnotNoRotate ? QDPageRotationMatrix(rotation, *rect) : std::nullopt;
    // With NoRotate the box is taken at the origin in its own width and height, and the matrix
    // puts it in place. Without such a matrix the rectangle is used as it stands.
    return upright ? YRipMatrixTransformRect({0, rect->height(), rect->width(), 0}, *upright) : *rect;
}

std::vector<QabObj> annotationsOf(QDPage page) { return elementsOf(get(page->object, atom::Annots)); }

}  // namespace

std::vector<PlacedAppearance> drawnAppearances(QDPage page, const DrawingRequest& request) {
    std::vector<PlacedAppearance> appearances;
    const uint32_t flags = request.flags;
    if (!mayDrawAnnotations(flags)) return appearances;
    // Looking up appearances may change objects of the document; this guard keeps its dirty state
    // as it was before.
    const KeepDirtyState unchanged(page->doc->objects);
    for (const QDFlattenEntry& entry : QDPageGetFlattenAnnotList(page, flags)) {
        const QabObj annot = entry.annotation;
        checkTime();
        if (!isDrawn(annot, flags)) continue;
        // A failing lookup gives the null object, which is no stream, so the next test passes over
        // this annotation and the loop goes on.
        const QabObj form = valueOr(nullObj, [&] { return appearanceOf(annot, request); });
        if (!isStream(form)) continue;
        if (const auto matrix = placementOf(annot, form, geometryOf(page).rotation, request.zoom))
            appearances.push_back({annot, form, *matrix});
    }
    return appearances;
}

PlayResult QDPageDrawAnnots(QDPage page, const Painter& painter, const DrawingRequest& request) {
    const QabObj resources = QDPageGetQabResources(page);
    for (const PlacedAppearance& appearance : drawnAppearances(page, request)) {
        // The failure of one appearance ends here, and the next one is still drawn.
        attempt([&] { drawAppearance(painter, appearance, resources, request.flags); });
        if (painter.session.poll.aborted()) return PlayResult::Aborted;
        // A faulty appearance loses only itself, but after one that has taken all the time the others are lost too.
        checkTime();
    }
    return PlayResult::Finished;
}

void announceAnnotationPrinting(QDPage page) {
    const KeepDirtyState unchanged(page->doc->objects);
    for (const QabObj annot : annotationsOf(page)) Notify_PDPageWillPrintAnnot(annot, QDPageGetNumber(page));
}

}  // namespace nimbrel

using namespace nimbrel;

QUBool QDPageGetAnnotsBBox(QDPage page, uint32_t flags, int32_t rotation, QUFixedRect* box) {
    return guarded([&]() -> QUBool {
        require(page && box);
        // Fields alone are measured when the flags ask for them, and also when QDDrawAnnots is
        // absent. With both flags set, the restriction to fields wins.
        const bool widgetsOnly = flags & QDDrawFieldsOnly || !(flags & QDDrawAnnots);
        YRipRect bounds = emptyBox;
        for (const QabObj annot : annotationsOf(page)) {
            if (widgetsOnly && getName(annot, atom::Subtype) != atom::Widget) continue;
            // An annotation that would not print adds the empty box, which leaves the union
            // unchanged.
            bounds = united(bounds, printedBoxOf(annot, rotation).value_or(emptyBox));
        }
        // When nothing printable is found, the caller's box is not written.
        if (isEmptyBox(bounds)) return false;
        *box = toFixed(bounds);
        return true;
    });
}
