// The property lists of marked content.
#pragma once

#include "edit/resources/xobject.h"

namespace nimbrel {

/// A property list, or none.
class PropertyList {
public:
    PropertyList() = default;
    /// A list that belongs to a document, or the null object.
    explicit PropertyList(QabObj list, bool isInline = false);
    /// A new direct list, of whatever document, that goes with its last user.
    static PropertyList ofNew(QabObj list, bool isInline = false);
    /// A list that was read from a content stream.
    PropertyList(QabObj list, Ref<Bundle> owner) : isInline_(true), inline_(list), owner_(std::move(owner)) {}

    /// The null object for none.
    QabObj object() const { return shared_ ? shared_->object : inline_; }
    /// The same for a host. One that stands in a content stream goes with the elements that have it.
    QabObj handOut() const { return shared_ ? shared_->handOut() : inline_; }
    /// Whether the list stands in the content stream and not among the resources.
    bool isInline() const { return isInline_; }

    /// A list of its own, unless the object has a number: it may be a layer then, which others refer to.
    PropertyList copy() const;
    /// A list of its own that lacks some entries; the same one if it does so already.
    PropertyList without(std::initializer_list<QUAtom> keys) const;

private:
    PropertyList ownCopy() const;

    bool isInline_ = false;
    Ref<QDEXObjectRec> shared_;
    QabObj inline_{};
    Ref<Bundle> owner_;
};

}  // namespace nimbrel
