// What all elements of a content have in common.
#pragma once

#include <nimbrel/content_elements.h>

#include <atomic>
#include <unordered_map>

#include "edit/clip.h"
#include "edit/graphics_state.h"
#include "edit/object.h"
#include "geometry/public_types.h"
#include "objects/access.h"
#include "support/checked.h"
#include "support/gap_buffer.h"

namespace nimbrel {

inline bool isNoBox(const QUFixedRect& box) { return box.left == noBox.left && box.right == noBox.right; }

/// The corners of a box: top left, top right, bottom left, bottom right.
QUFixedQuad cornersOf(const QUFixedRect& box);

/// The corners in order around a quadrilateral, from the bottom left.
Quad cornersAround(const QUFixedQuad& quad);

/// Counts one level of a walk into containers, groups and forms for its scope. Fails where they nest too deeply, or
/// hold themselves.
class ContentLevel {
    static thread_local constinit int depth;
    DepthGuard guard_{depth, limit::nesting};
};

/// The boxes of what forms paint, by their streams. One walk looks at each stream only once, however many forms draw
/// it.
using FormBoxes = std::unordered_map<ObjKey, QUFixedRect>;

}  // namespace nimbrel

struct QDEElementRec : QDEObjectRec {
    nimbrel::Ref<QDEClipRec> clip;
    /// Maps the element into the space of its content. The two agree: set them through setMatrix.
    QUFixedMatrix matrix = nimbrel::fixedIdentity;
    QURealMatrix realMatrix = nimbrel::realIdentity;
    /// The serial number of the document whose content has the element; 0 for one that was made or copied.
    uint64_t readFrom = 0;
    /// The address of the content that it was first written with.
    std::atomic<const void*> home = nullptr;
    /// It was written with other contents too, and may have been changed for them.
    std::atomic<bool> isShared = false;

    /// The float matrix is the exact one when an element is read from a page.
    void setMatrix(const QURealMatrix& exact);
    void setMatrix(const QUFixedMatrix& exact);
    nimbrel::Affine exactMatrix() const { return nimbrel::toAffine(realMatrix); }

    /// Where the element paints, or noBox. The default is for elements that paint nothing.
    virtual QUFixedRect boundingBox() { return nimbrel::noBox; }
    /// The same, but for a form it is where its content paints, and not the box that the form is clipped to.
    virtual QUFixedRect contentBox(nimbrel::FormBoxes&) { return boundingBox(); }
    virtual QUFixedQuad quad() { return nimbrel::cornersOf(boundingBox()); }

    /// A new element of the same kind; for `flags` see QDECopyState.
    virtual nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const = 0;

protected:
    using QDEObjectRec::QDEObjectRec;
    QDEElementRec(const QDEElementRec& other)
        : QDEObjectRec(other), clip(other.clip), matrix(other.matrix), realMatrix(other.realMatrix) {}
};

namespace nimbrel {

/// An element with a graphics state of its own: a path, an image, a form or a shading. A text has one for each run.
struct PaintedElement : QDEElementRec {
    static constexpr bool includes(QDEType type) {
        return type == QDETypePath || type == QDETypeImage || type == QDETypeForm || type == QDETypeShading;
    }

    /// Null for an element that was made without one.
    GStatePtr gstate;

protected:
    using QDEElementRec::QDEElementRec;
};

/// A copy of an element with its clip and its graphics state only if the flags say so.
template <class T>
Ref<T> copyOf(const T& source, uint32_t flags) {
    auto copy = QDEObjNew<T>(source);
    if (flags & QDECopyState) return copy;
    copy->clip = nullptr;
    if constexpr (std::derived_from<T, PaintedElement>) copy->gstate = nullptr;
    return copy;
}

/// Inserts an element behind element `after`, which may be out of range: first when that is negative, and last when it
/// is beyond the end.
void insertAfter(GapBuffer<Ref<QDEElementRec>>& elements, int32_t after, QDEElementRec& element);

inline QDEElement elementAt(const GapBuffer<Ref<QDEElementRec>>& elements, int32_t index) {
    require(index >= 0 && size_t(index) < elements.size());
    return elements[index].get();
}

}  // namespace nimbrel
