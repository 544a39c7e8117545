#include "features/annotations/movie_appearance.h"

#include "geometry/public_types.h"
#include "objects/access.h"
#include "objects/document.h"
#include "support/format.h"

namespace nimbrel {
namespace {

struct Frame {
    double width, height;
    /// 0 for none.
    double border;
};

std::string strokeColorOperator(QDAnnot annot) {
    QDColorRec color;
    if (!QDAnnotGetColor(annot, &color)) return "0 G ";
    return formatted("%.4lf %.4lf %.4lf RG ", QUFixedToFloat(color.components[0]), QUFixedToFloat(color.components[1]),
                     QUFixedToFloat(color.components[2]));
}

std::string lineStyleOperators(const QDLinkBorderRec& border) {
    std::string text = formatted("%d w", border.width);
    if (border.dashCount == 0) return text;
    text += " [ ";
    for (const QUFixed dash : std::span(border.dashes, border.dashCount))
        text += formatted("%.4lf ", QUFixedToFloat(dash));
    return text + " ] 0 d";
}

std::string outlineOperators(const Frame& frame) {
    const auto [width, height, border] = frame;
    return formatted(" %.4f %.4f %.4lf %.4lf re s ", border / 2, border / 2, width - border, height - border);
}

std::string posterOperators(const Frame& frame, int32_t rotation) {
    constexpr const char* straight = " q  %.4lf 0 0 %.4lf  %.4lf %.4lf cm /Im1 Do Q ";
    constexpr const char* turned = " q  0 %.4lf %.4lf 0  %.4lf %.4lf cm /Im1 Do Q ";
    const double left = frame.border, right = frame.width - frame.border, width = right - left;
    const double bottom = frame.border, top = frame.height - frame.border, height = top - bottom;
    switch (rotation) {
        case 0: return formatted(straight, width, height, left, bottom);
        case 90: return formatted(turned, height, -width, right, bottom);
        case 180: return formatted(straight, -width, -height, right, top);
        case 270: return formatted(turned, -height, width, left, top);
        default: return "";
    }
}

QabObj makePosterForm(QDAnnot annot, QabObj poster, int32_t rotation) {
    QUFixedRect rect{};
    QDAnnotGetRect(annot, &rect);
    QDLinkBorderRec border;
    QDLinkAnnotGetBorder(annot, &border);
    const QURealRect box = QUFixedRectToReal(rect);
    const Frame frame = {box.right - box.left, box.top - box.bottom, double(std::max(border.width, 0))};

    std::string content;
    if (frame.border > 0) content = strokeColorOperator(annot) + lineStyleOperators(border) + outlineOperators(frame);
    content += posterOperators(frame, rotation);

    const QabDoc doc = QabObjGetDoc(annot);
    const KeepDirtyState unchanged(doc);
    const QabObj resources = makeDict(doc, {{atom::XObject, makeDict(doc, {{"Im1"_atom, poster}})}});
    const std::array bounds = {0.f, 0.f, float(frame.width), float(frame.height)};
    return makeStream(doc, asBytes(content),
                      makeDict(doc, {{atom::Type, makeName(atom::XObject)},
                                     {atom::Subtype, makeName(atom::Form)},
                                     {atom::BBox, makeNumbers(doc, bounds)},
                                     {atom::Resources, resources}}));
}

}  // namespace

QabObj QDAnnotBuildDefaultAppearance(QDAnnot annot, int32_t rotation) noexcept {
    return valueOr(nullObj, [&] {
        const auto poster = getStream(get(annot, atom::Movie), atom::Poster);
        return poster ? makePosterForm(annot, *poster, rotation) : nullObj;
    });
}

}  // namespace nimbrel
