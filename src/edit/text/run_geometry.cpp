#include "edit/text/run_geometry.h"

namespace nimbrel {
namespace {

double toDouble(QUFixed value) { return double(value) / QUFixedOne; }

}  // namespace

RunGeometry::RunGeometry(const QDETextItemRec& run, const FontCodes& codes) : run_(run), font_(codes) {
    const QDETextState state = run.textState.value_or(defaultTextState);
    size_ = toDouble(state.fontSize);
    scale_ = toDouble(state.horizontalScale) / 100;
    rise_ = toDouble(state.rise);
    if (size_ == 0) return;
    charSpacing_ = toDouble(state.charSpacing) / size_;
    wordSpacing_ = toDouble(state.wordSpacing) / size_;
}

template <class Visitor>
void RunGeometry::forEachGlyph(ByteView codes, Visitor visit) const {
    while (!codes.empty()) {
        const ShownCode code = font_.next(codes);
        const double width = toDouble(code.advance);
        visit(font_.isVertical() ? -width : width, charSpacing_ + (code.isWordSpace ? wordSpacing_ : 0));
        codes = codes.subspan(std::min<size_t>(code.length, codes.size()));
    }
}

std::vector<FloatPoint> RunGeometry::advances(ByteView codes) const {
    std::vector<FloatPoint> points;
    double distance = 0;
    forEachGlyph(codes, [&](double width, double space) { points.push_back(along(distance += width + space)); });
    return points;
}

FloatPoint RunGeometry::advance(ByteView codes, Spacing spacing) const {
    double distance = 0;
    forEachGlyph(codes,
                 [&](double width, double space) { distance += width + (spacing == Spacing::With ? space : 0); });
    return along(distance);
}

Affine RunGeometry::matrixAt(size_t offset) const {
    const FloatPoint start = run_.lineOffset + run_.stringOffset + run_.adjustment;
    const FloatPoint before = sizing().mapVector(advance(ByteView(run_.codes).first(offset)));
    const FloatPoint place = run_.textMatrix.map(start + before);
    return {run_.textMatrix.a, run_.textMatrix.b, run_.textMatrix.c, run_.textMatrix.d, place.x, place.y};
}

Affine RunGeometry::glyphMatrixAt(size_t offset) const {
    Affine glyph = sizing();
    glyph.f = rise_;
    return glyph.then(matrixAt(offset));
}

std::array<FloatPoint, 4> RunGeometry::cornersOf(const TextPart& part, Spacing spacing) const {
    const FloatPoint end = advance(part.codes(), spacing);
    const QURealRect box = font_.glyphBox();
    // Vertical text is centred on its line.
    const double half = box.right / 2;
    const bool isVertical = font_.isVertical();
    const double left = isVertical ? box.left - half : 0, right = isVertical ? box.right - half : end.x;
    const double top = isVertical ? 0 : box.top, bottom = isVertical ? end.y : box.bottom;
    const Affine matrix = glyphMatrixAt(part.offset);
    return {matrix.map(FloatPoint{left, top}), matrix.map(FloatPoint{right, top}), matrix.map(FloatPoint{left, bottom}),
            matrix.map(FloatPoint{right, bottom})};
}

QUFixedMatrix toFixed(const Affine& m) {
    return {FloatToQUFixed(m.a), FloatToQUFixed(m.b),         FloatToQUFixed(m.c),
            FloatToQUFixed(m.d), QUDoubleToFixedClamped(m.e), QUDoubleToFixedClamped(m.f)};
}

QUFixedPoint toFixed(FloatPoint point) { return {QUDoubleToFixedClamped(point.x), QUDoubleToFixedClamped(point.y)}; }

}  // namespace nimbrel
