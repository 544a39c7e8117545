/*
 * Builds a form that draws a movie annotation's poster inside its border. The entry point fetches
 * the poster stream, and the form maker then reads the rectangle and border, writes the drawing
 * operators and wraps them in a stream whose resources name the poster Im1. Drawing uses
 * coordinates that start at the annotation's lower left corner, so the box of the form starts at 0
 * 0.
 */
#include "features/annotations/movie_appearance.h"

#include "geometry/matrix.h"
#include "geometry/public_types.h"
#include "objects/access.h"
#include "objects/document.h"
#include "objects/write/operator_writer.h"

namespace nimbrel {
namespace {

struct Frame {
    double width, height;
    /// 0 for none.
    double border;
};

void writeBorder(OperatorWriter& out, QDAnnot annot, const QDLinkBorderRec& border, const Frame& frame) {
    QDColorRec color;
    if (QDAnnotGetColor(annot, &color)) {
        const auto component = [&](int index) { return QUFixedToFloat(color.components[index]); };
        out.op("RG", component(0), component(1), component(2));
    } else {
        // Without a colour of its own the border is stroked in black.
        out.op("G", 0);
    }
    out.op("w", border.width);
    std::vector<double> dashes;
    for (const QUFixed dash : std::span(border.dashes, border.dashCount)) dashes.push_back(QUFixedToFloat(dash));
    if (!dashes.empty()) out.numbers(dashes).op("d", 0);
    const auto [width, height, inset] = frame;
    // A stroke lies half on each side of its path, so the path is moved in by half the width. A
    // 100 by 50 frame with a border of 4 gets a rectangle at 2 2 of 96 by 46, whose stroke ends
    // exactly at the frame.
    out.op("re", inset / 2, inset / 2, width - inset, height - inset).op("s");
}

/// Where the unit square of the poster goes, so that it is upright on a page of that rotation.
std::optional<FloatMatrix> posterPlacement(const Frame& frame, int32_t rotation) {
    // The border is taken off on each side: a 100 by 50 frame with a border of 4 leaves 4 to 96
    // across and 4 to 46 up, so 92 by 42.
    const float left = float(frame.border), right = float(frame.width) - left, width = right - left;
    const float bottom = left, top = float(frame.height) - bottom, height = top - bottom;
    switch (rotation) {
        case 0: return FloatMatrix{width, 0, 0, height, left, bottom};
        // The poster's x axis now runs up and its y axis to the left, so its origin goes to the
        // lower right. In the frame above, (0, 0) lands on (96, 4), (1, 0) on (96, 46) and (0, 1)
        // on (4, 4).
        case 90: return FloatMatrix{0, height, -width, 0, right, bottom};
        case 180: return FloatMatrix{-width, 0, 0, -height, right, top};
        case 270: return FloatMatrix{0, -height, width, 0, left, top};
        // Other values, 360 and -90 among them, give no placement, and the form then has at most a
        // border.
        default: return std::nullopt;
    }
}

QabObj makePosterForm(QDAnnot annot, QabObj poster, int32_t rotation) {
    QUFixedRect rect{};
    QDAnnotGetRect(annot, &rect);
    QDLinkBorderRec border;
    QDLinkAnnotGetBorder(annot, &border);
    const QURealRect box = QUFixedRectToReal(rect);
    // A negative border width counts as 0, which leaves the whole frame to the poster.
    const Frame frame = {box.right - box.left, box.top - box.bottom, double(std::max(border.width, 0))};

    OperatorWriter content;
    if (frame.border > 0) writeBorder(content, annot, border, frame);
    if (const auto placement = posterPlacement(frame, rotation))
        content.save().concat(*placement).invoke("Im1"_atom).restore();

    const QabDoc doc = QabObjGetDoc(annot);
    // This has to stand before the first object is made, because the new objects are added to the
    // annotation's own document.
    const KeepDirtyState unchanged(doc);
    const QabObj resources = makeDict(doc, {{atom::XObject, makeDict(doc, {{"Im1"_atom, poster}})}});
    const std::array bounds = {0.f, 0.f, float(frame.width), float(frame.height)};
    return makeStream(doc, asBytes(content.text()),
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
