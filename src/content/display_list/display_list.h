// The recorded form of one content stream, which can be drawn again without parsing.
#pragma once

#include "content/display_list/arena.h"
#include "content/display_list/elements.h"
#include "objects/marks.h"

namespace nimbrel {

/// The direct objects that a list's elements refer to: property lists and the colour spaces of inline images.
using AdoptedObjects = std::vector<TemporaryObj>;

/// A chain of elements. It grows until its end element is appended, and never changes once it has been analysed.
class QDDisplayList {
public:
    /// `region` is the part of the plane that counts for `box`.
    explicit QDDisplayList(const YRipRect& region) : regions_{region} {}
    QDDisplayList(const QDDisplayList&) = delete;
    QDDisplayList& operator=(const QDDisplayList&) = delete;

    const DisplayElement& head() const { return head_; }
    const DisplayElement& last() const { return *last_; }
    bool isComplete() const { return last_->kind == QD_DL_END; }
    /// The bounds of what is drawn inside the region and the clips.
    const YRipRect& box() const { return box_; }
    /// The code of the error that stopped the recording, or 0.
    QUErrorCode error() const { return error_; }
    size_t byteCount() const;
    /// Null for none. Whoever holds them last changes the document by destroying them.
    std::shared_ptr<const AdoptedObjects> adoptedObjects() const { return objects_; }

    // Recording

    template <class Element = DisplayElement>
    Element& append(ElementKind kind) {
        Element& element = arena_.make<Element>();
        element.kind = kind;
        last_ = last_->next = &element;
        return element;
    }

    /// For the arrays that elements point to.
    Arena& arena() { return arena_; }
    /// Takes over a direct object that an element refers to.
    void adopt(TemporaryObj object);

    void recordSave();
    void recordRestore();
    void recordEnd(QUErrorCode error);

    /// Counts a drawn box for `box`.
    void include(const YRipRect& drawn);
    /// Keeps what follows from counting outside a clip's box, until the next restore.
    void narrowRegion(const YRipRect& clip) { YRipRectIntersect(regions_.back(), YRipRect(regions_.back()), clip); }

    /// For a list that is played only once: whether it is worth calling `dropElements`.
    bool hasElementsToDrop() const { return arena_.spansSeveralBlocks(); }
    /// Forgets all elements, so that the next ones take their memory.
    void dropElements();

    /// Finds the groups that can be skipped and the clips that cut nothing. The list must be complete.
    void analyse();

private:
    Arena arena_;
    DisplayElement head_;
    DisplayElement* last_ = &head_;
    std::shared_ptr<AdoptedObjects> objects_;
    std::vector<YRipRect> regions_;
    YRipRect box_ = emptyBox;
    QUErrorCode error_ = 0;
};

}  // namespace nimbrel
