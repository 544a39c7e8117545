/*
 * Keeps a list's accounts while it is recorded: a stack of regions that follows saves and
 * restores, the box of what is drawn within them, and the memory held.
 */
#include "content/display_list/display_list.h"

namespace nimbrel {

size_t QDDisplayList::byteCount() const {
    constexpr size_t usualObjectSize = 128;
    return sizeof *this + arena_.size() + (objects_ ? objects_->size() * usualObjectSize : 0);
}

void QDDisplayList::adopt(TemporaryObj object) {
    if (!objects_) objects_ = std::make_shared<AdoptedObjects>();
    objects_->push_back(std::move(object));
}

void QDDisplayList::recordSave() {
    regions_.push_back(regions_.back());
    append<SaveElement>(QD_DL_SAVE);
}

void QDDisplayList::recordRestore() {
    // The outermost region stays even after a surplus restore, since include() reads the top one
    // unchecked.
    if (regions_.size() > 1) regions_.pop_back();
    append(QD_DL_RESTORE);
}

void QDDisplayList::recordEnd(QUErrorCode error) {
    append(QD_DL_END);
    error_ = error;
}

void QDDisplayList::include(const YRipRect& drawn) {
    YRipRect visible;
    // A line counts, such as 100 by 0, but a single point does not.
    if (YRipRectIntersect(visible, drawn, regions_.back()) && (visible.width() > 0 || visible.height() > 0))
        box_ = united(box_, visible);
}

void QDDisplayList::dropElements() {
    arena_.clear();
    objects_.reset();
    head_.next = nullptr;
    last_ = &head_;
}

}  // namespace nimbrel
