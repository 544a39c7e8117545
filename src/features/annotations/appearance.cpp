/*
 * Finds the form that stands for an annotation and the matrix that places it on the page. The form
 * comes from the annotation's handler, from a movie's poster or from the AP entry, depending on
 * what it is shown for. The fit then maps the form's transformed box onto Rect, and gives nothing
 * when one of them has no area.
 */
#include "features/annotations/appearance.h"

#include "document/number_arrays.h"
#include "features/annotations/handlers.h"
#include "features/annotations/movie_appearance.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

// Compares in fixed point, so a side so thin that it rounds to 0 counts as no area. This also
// keeps appearanceFit from dividing by zero.
bool hasArea(const YRipRect& rect) { return FloatToQUFixed(rect.width()) != 0 && FloatToQUFixed(rect.height()) != 0; }

QabObj printedFormOf(QDAnnot annot, uint32_t handlerMode) {
    QUFixedRect rect{};
    QDAnnotGetRect(annot, &rect);
    return askHandlerForAppearance(annot, &rect, handlerMode);
}

/// Has its handler make what the annotation lacks.
void completeForFlattening(QDAnnot annot, bool isMovie) {
    const QabObj movie = get(annot, atom::Movie);
    // A movie annotation lacks something just when it has a Movie dictionary without a poster
    // stream; others lack something when AP is no dictionary.
    const bool isComplete =
        isMovie ? !isDict(movie) || isStream(get(movie, atom::Poster)) : isDict(get(annot, atom::AP));
    if (!isComplete) askHandlerForAppearance(annot, nullptr, QDAppearanceForFlattening);
}

}  // namespace

QabObj normalAppearanceOf(QDAnnot annot) {
    const QabObj normal = get(get(annot, atom::AP), atom::N);
    const std::optional<QUAtom> state = getName(annot, atom::AS);
    // When N has no entry for the state, N itself is returned.
    return state && has(normal, *state) ? get(normal, *state) : normal;
}

QabObj shownFormOf(QDAnnot annot, const Showing& showing) {
    const bool isMovie = showing.moviePosters && getName(annot, atom::Subtype) == atom::Movie;
    const bool isFlattened = showing.handlerMode == QDAppearanceForFlattening;
    // Has to come first, since the handler may add the entries that are read below.
    if (isFlattened) completeForFlattening(annot, isMovie);
    if (isMovie) return QDAnnotBuildDefaultAppearance(annot, showing.rotation);
    const QabObj printed =
        isFlattened || showing.handlerMode == 0 ? nullObj : printedFormOf(annot, showing.handlerMode);
    // A handler that gives no form for printing leaves the annotation with its normal appearance.
    return isNull(printed) ? normalAppearanceOf(annot) : printed;
}

std::optional<YRipRect> appearanceBox(QabObj form) {
    const std::optional<YRipRect> bbox = readRect(get(form, atom::BBox));
    if (!bbox) return std::nullopt;
    const YRipRect box = YRipMatrixTransformRect(*bbox, readMatrix(get(form, atom::Matrix)));
    return hasArea(box) ? std::optional(box) : std::nullopt;
}

std::optional<FloatMatrix> appearanceFit(QDAnnot annot, QabObj form, int32_t rotation) {
    const std::optional<YRipRect> rect = readRect(get(annot, atom::Rect)), box = appearanceBox(form);
    if (!rect || !box || !hasArea(*rect)) return std::nullopt;
    const float sx = rect->width() / box->width(), sy = rect->height() / box->height();
    // Scales the box and moves its lower left corner to the origin. A box of 100 by 50 at (10, 20)
    // and a rectangle of 200 by 100 give scales of 2 and an offset of (-20, -40).
    const FloatMatrix toOrigin{sx, 0, 0, sy, -box->left * sx, -box->bottom * sy};
    const bool turns = !(getInt(annot, atom::F).value_or(0) & QDAnnotNoRotate);
    const FloatMatrix toPage{.e = rect->left, .f = rect->bottom};
    // With NoRotate set, the page's rotation matrix replaces the plain move to the rectangle's
    // corner; if there is none, the plain move is used after all.
    return toOrigin.then(turns ? toPage : QDPageRotationMatrix(rotation, *rect).value_or(toPage));
}

}  // namespace nimbrel
