#include "features/annotations/appearance.h"

#include "document/number_arrays.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

bool hasArea(const YRipRect& rect) { return FloatToQUFixed(rect.width()) != 0 && FloatToQUFixed(rect.height()) != 0; }

}  // namespace

QabObj normalAppearanceOf(QDAnnot annot) {
    const QabObj normal = get(get(annot, atom::AP), atom::N);
    const std::optional<QUAtom> state = getName(annot, atom::AS);
    return state && has(normal, *state) ? get(normal, *state) : normal;
}

std::optional<YRipRect> appearanceBox(QabObj form) {
    const std::optional<YRipRect> bbox = readRect(get(form, atom::BBox));
    if (!bbox) return std::nullopt;
    const YRipRect box = YRipMatrixTransformRect(*bbox, readMatrix(get(form, atom::Matrix)));
    return hasArea(box) ? std::optional(box) : std::nullopt;
}

std::optional<YRipMatrix> appearanceFit(QDAnnot annot, QabObj form) {
    const std::optional<YRipRect> rect = readRect(get(annot, atom::Rect)), box = appearanceBox(form);
    if (!rect || !box || !hasArea(*rect)) return std::nullopt;
    const float sx = rect->width() / box->width(), sy = rect->height() / box->height();
    return YRipMatrix{sx, 0, 0, sy, rect->left - box->left * sx, rect->bottom - box->bottom * sy};
}

}  // namespace nimbrel
