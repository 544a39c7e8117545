// Lets an upper layer destroy objects of a document that stays open, once nothing needs them any more.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Follows the objects of one document. It is called under the document's lock.
class ObjectKeeper {
public:
    /// An indirect object is about to be made.
    virtual void made(QabObj object) noexcept = 0;
    /// An object was put into a container.
    virtual void stored(QabObj member, QabObj container) noexcept = 0;

protected:
    ~ObjectKeeper() = default;
};

/// Such a document is never saved. The numbers of its objects come back with another generation.
void setKeeper(QabDoc doc, ObjectKeeper* keeper);

}  // namespace nimbrel
