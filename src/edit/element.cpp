/*
 * Carries the matrix, clip, boxes and graphics state of an element between the host and its
 * record, next to small helpers for corners and insertion. The entry points run inside guarded and
 * check a handle before they use its record. Whichever form of matrix the host sets, it goes
 * through setMatrix, which derives the other form from it.
 */
#include "edit/element.h"

#include <algorithm>

#include "edit/content.h"
#include "edit/resources/colour_space.h"
#include "support/memory.h"

namespace nimbrel {

// One count for each thread, so that walks on different threads do not use up each other's levels.
thread_local constinit int ContentLevel::depth = 0;

QUFixedQuad cornersOf(const QUFixedRect& box) {
    return {{{box.left, box.top}, {box.right, box.top}, {box.left, box.bottom}, {box.right, box.bottom}}};
}

// Turns the row order of cornersOf into an outline whose sides do not cross: a box with left 0,
// bottom 0, right 20 and top 10 gives (0, 0), (20, 0), (20, 10), (0, 10).
Quad cornersAround(const QUFixedQuad& quad) {
    const auto corner = [&](size_t index) {
        const QUFixedPoint& point = quad.points[index];
        return FloatPoint{QUFixedToFloat(point.h), QUFixedToFloat(point.v)};
    };
    return {corner(2), corner(3), corner(1), corner(0)};
}

void insertAfter(GapBuffer<Ref<QDEElementRec>>& elements, int32_t after, QDEElementRec& element) {
    // The sign is tested before the cast, as -5 would become a huge index and land at the end.
    // With five elements, -1 gives index 0, 2 gives 3, and 9 gives 10, which is cut to 5.
    elements.insert(std::min(after < 0 ? 0 : size_t(after) + 1, elements.size()), Ref(&element));
}

namespace {

/// An element of a kind that has a matrix.
QDEElementRec& placedElement(QDEElement element) {
    auto& record = checked<QDEElementRec>(element);
    const bool hasMatrix =
        record.type != QDETypePlace && record.type != QDETypeContainer && record.type != QDETypeGroup;
    require(hasMatrix, error::WrongContentObject);
    return record;
}

/// An element whose matrix may be set: that of a text belongs to its runs.
QDEElementRec& movableElement(QDEElement element) {
    auto& record = placedElement(element);
    require(record.type != QDETypeText, error::WrongContentObject);
    return record;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDEElementRec::setMatrix(const QURealMatrix& exact) {
    realMatrix = exact;
    matrix = QURealMatrixToFixed(exact);
}

void QDEElementRec::setMatrix(const QUFixedMatrix& exact) {
    matrix = exact;
    realMatrix = QUFixedMatrixToReal(exact);
}

void QDEElementGetMatrix(QDEElement element, QUFixedMatrix* matrix) {
    guarded([&] { setIfGiven(matrix, placedElement(element).matrix); });
}

void QDEElementSetMatrix(QDEElement element, const QUFixedMatrix* matrix) {
    guarded([&] {
        auto& record = movableElement(element);
        if (matrix) record.setMatrix(*matrix);
    });
}

void QDEElementRealMatrix(QDEElement element, QURealMatrix* matrix, int32_t set) {
    guarded([&] {
        // Only a `set` of 1 needs an element that can be moved, so the matrix of a text can still
        // be read. Values other than 0 and 1 check the element and do nothing more.
        auto& record = set == 1 ? movableElement(element) : placedElement(element);
        if (matrix && set == 0) *matrix = record.realMatrix;
        if (matrix && set == 1) record.setMatrix(*matrix);
    });
}

QDEClip QDEElementGetClip(QDEElement element) {
    return guarded([&] { return checked<QDEElementRec>(element).clip.get(); });
}

void QDEElementSetClip(QDEElement element, QDEClip clip) {
    guarded([&] { checked<QDEElementRec>(element).clip = Ref(checkedOrNull<QDEClipRec>(clip)); });
}

void QDEElementGetBBox(QDEElement element, QUFixedRect* box) {
    guarded([&] { setIfGiven(box, checked<QDEElementRec>(element).boundingBox()); });
}

void QDEElementGetQuad(QDEElement element, QUFixedQuad* quad) {
    guarded([&] { setIfGiven(quad, checked<QDEElementRec>(element).quad()); });
}

void QDEDefaultGState(QDEGraphicState* state, int32_t size) {
    guarded([&] {
        require(state != nullptr);
        const GStatePtr defaults = defaultGState();
        // Takes one count for fill and one for stroke, even where both use the same space.
        // QDEElementHasGState hands out its record without this step.
        for (const QDEColorSpec* color : {&defaults->fillColor, &defaults->strokeColor}) color->space->acquire();
        const QDEGraphicState record = recordForHost(defaults);
        copyAtMost(&record, sizeof record, state, size);
    });
}

QUBool QDEElementHasGState(QDEElement element, QDEGraphicState* state, int32_t size) {
    return guarded([&] {
        // The check is only for the base record, so an element of a kind without a state of its
        // own gives false and does not fail.
        const auto* painted = as<PaintedElement>(&checked<QDEObjectRec>(element));
        if (!painted || !painted->gstate) return false;
        const QDEGraphicState record = recordForHost(painted->gstate);
        copyAtMost(&record, sizeof record, state, size);
        return true;
    });
}

QUBool QDEElementGetGState(QDEElement element, QDEGraphicState* state, int32_t size) {
    return guarded([&] {
        // Fails in the cases where QDEElementHasGState answers false.
        require(checked<PaintedElement>(element).gstate != nullptr);
        return QDEElementHasGState(element, state, size);
    });
}

void QDEElementSetGState(QDEElement element, const QDEGraphicState* state, int32_t size) {
    guarded([&] {
        GStatePtr& gstate = checked<PaintedElement>(element).gstate;
        if (state)
            takeStateFromHost(gstate, *state, size);
        else
            gstate = nullptr;
    });
}

QDEElement QDEElementCopy(QDEElement element, uint32_t flags) {
    return guarded([&]() -> Ref<QDEObjectRec> {
        const NewBundle made;
        // A content is accepted here too; `flags` play no part in its copy.
        if (const auto* content = as<QDEContentRec>(&checked<QDEObjectRec>(element))) return content->copy();
        return checked<QDEElementRec>(element).copy(flags);
    });
}
