// Objects that content streams hold themselves.
#pragma once

#include <memory>

#include "objects/marks.h"

namespace nimbrel {

/// The property list of marked content, or the dictionary of an inline image. It belongs to the scratch document,
/// because elements may outlive the one that they were read from. It goes with its last user, unless a host has put it
/// into another object by then.
class InlineObject {
public:
    explicit InlineObject(QabObj object) : object_(object) {}
    ~InlineObject() {
        if (!QabDirectHasParent(object_)) destroyIfDirect(object_);
    }
    InlineObject(const InlineObject&) = delete;
    InlineObject& operator=(const InlineObject&) = delete;

private:
    QabObj object_;
};

using InlineObjectPtr = std::shared_ptr<const InlineObject>;

}  // namespace nimbrel
