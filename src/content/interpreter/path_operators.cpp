// The operators that build, paint and clip to paths (ISO 32000-1, 8.5).
#include "content/interpreter/operators.h"

namespace nimbrel::op {
namespace {

template <PathOp Op>
void addSegment(QDContentMachine& machine) {
    // Operands are dropped unchecked here, and too few are no failure; the path and the current
    // point stay as they are.
    if (!machine.recordsGraphics()) return machine.operands.drop(coordinateCount(Op));
    constexpr bool startsSubpath = Op == PathOp::MoveTo || Op == PathOp::Rect;
    // lineTo avoids this failure by starting a subpath instead, so it is the curves that need a
    // current point.
    require(startsSubpath || machine.haveCurrentPoint, error::TooFewOperands);
    machine.path.add(Op, machine.operands.popCoordinates<coordinateCount(Op)>());
    machine.haveCurrentPoint = true;
}

/// A first fill in white is taken for the page's background, which does not count for the bounds of its content.
bool takeBackgroundFill(QDContentMachine& machine, PaintOp paint) {
    // The order of the tests matters: a stroke or an even-odd fill leaves `firstFill` set, while a
    // plain fill of any colour uses it up.
    return paint.flags == QDPathFill && std::exchange(machine.firstFill, false) && machine.state().fill.isWhite();
}

void QDDisplayListRecordPath(QDContentMachine& machine, PaintOp paint) {
    // Asked before the early return, so that a fill which records nothing still counts as the
    // first.
    const bool background = takeBackgroundFill(machine, paint);
    const std::span<const float> ops = machine.path.values();
    const std::optional<PathOp> clipOp = machine.path.clipOp();
    const YRipRect bounds = QDOpBufferBounds(ops);
    if (isEmptyBox(bounds) || (!paint.paints() && !clipOp)) return;

    const QDContentGState& state = machine.state();
    const float margin = paint.strokes() ? QDContentStrokeMargin(state) : 0;
    QDDisplayList& list = machine.displayList;
    // paint() resets the path afterwards, so the element needs its own copy.
    const std::span<const float> recordedOps = list.arena().copy(ops);
    auto& element = list.append<PathElement>(QD_DL_PATH);
    element.ops = recordedOps;
    // The margin is added before the transform, because it belongs to the user space of the path
    // and scales with the matrix.
    element.box = YRipMatrixTransformRect(widenRect(bounds, margin, margin), state.ctmReal);
    element.paint = paint;
    element.clip = clipOp.has_value();
    element.evenOddClip = clipOp == PathOp::ClipEvenOdd;
    // A rectangle stays one only under a matrix that keeps its sides parallel to the axes.
    element.clipIsBox = !paint.paints() && YRipMatrixIsRectilinear(state.ctmReal) && QDPathOpBufferIsRect(ops);

    if (background) return;
    if (element.clip) list.narrowRegion(element.box);
    if (paint.paints()) list.include(element.box);
}

}  // namespace

void moveTo(QDContentMachine& machine) { addSegment<PathOp::MoveTo>(machine); }
void curveTo(QDContentMachine& machine) { addSegment<PathOp::CurveTo>(machine); }
void curveToV(QDContentMachine& machine) { addSegment<PathOp::CurveToV>(machine); }
void curveToY(QDContentMachine& machine) { addSegment<PathOp::CurveToY>(machine); }
void rectangle(QDContentMachine& machine) { addSegment<PathOp::Rect>(machine); }

void lineTo(QDContentMachine& machine) {
    machine.haveCurrentPoint ? addSegment<PathOp::LineTo>(machine) : moveTo(machine);
}

void closePath(QDContentMachine& machine) { machine.path.close(); }

void clip(QDContentMachine& machine, PathOp rule) {
    if (machine.recordsGraphics()) machine.path.clip(rule);
}

void paint(QDContentMachine& machine, uint8_t flags) {
    if (!machine.recordsGraphics()) return;
    const PaintOp paint{flags};
    if (flags & QDPathClose) machine.path.close();
    QDDisplayListRecordPath(machine, paint);
    machine.path.reset();
    // After `n` the current point stays, so a curve may follow without a new moveTo.
    if (paint.paints()) machine.haveCurrentPoint = false;
}

}  // namespace nimbrel::op
