// The scratch document has the objects of elements that belong to no document of a host: what a host makes, and what it
// keeps of a document that closes.
//
// What one call makes there is a bundle. It goes with the last that holds it: the wrapper of an object in it, or
// another bundle whose objects refer to it. Whatever else may still be in use stays. That is so for what is made
// outside of a bundle, and for an object that a host has been given the handle of, since it may name that for as long
// as it likes.
#pragma once

#include "edit/object.h"

namespace nimbrel {

/// Makes the document on first use.
QabDoc QDEScratchDocGet();
void endScratchDoc();

struct Bundle;

/// While one lives, what this thread makes in the scratch document is a bundle of its own.
struct NewBundle {
    /// `changed` is the object that the call changes, if there is one.
    explicit NewBundle(QabObj changed = {}) noexcept;
    ~NewBundle();
    NewBundle(const NewBundle&) = delete;
    NewBundle& operator=(const NewBundle&) = delete;

    /// Null as long as nothing is made.
    Ref<Bundle> bundle;

private:
    NewBundle* const outer_;
    const QabObj changed_;
};

/// What keeps an object of the scratch document; null when it stays anyway, or is in another document.
Ref<Bundle> bundleOf(QabObj object);

/// A bundle of one new direct object, which may be in any document, and then has to go before that. If the object is in
/// a container by the end, it stays there.
Ref<Bundle> ownBundle(QabObj direct);

/// For whoever gives an object of the bundle to a host. Null is fine.
void keepForHost(const Ref<Bundle>& bundle);

}  // namespace nimbrel
