// Objects of editable content that stand for one PDF object: fonts, colour spaces, patterns and the like.
#pragma once

#include <nimbrel/objects.h>

#include "document/attachments.h"
#include "edit/scratch.h"

namespace nimbrel {

/// Stands for a PDF object. When the document of that object closes first, a copy in the scratch document takes its
/// place. A class derived from this has a constructor that takes the object.
struct Wrapper : QDEObjectRec {
    ~Wrapper() override;

    QabObj object;
    /// What keeps the object.
    Ref<Bundle> bundle;

    /// Takes note of the resources around the object, in case that it draws with these.
    void wasReadWith(QabObj resources);
    /// The resources that it draws with for want of its own, wherever it was read. The latest ones are last.
    std::vector<QabObj> lenders() const;
    /// Returns the former ones.
    std::vector<QabObj> exchangeLenders(std::vector<QabObj> lenders);
    /// The object for others to refer to, with all that it draws with.
    QabObj whole();

    /// The object for a host.
    QabObj handOut() const {
        keepForHost(bundle);
        return object;
    }

    /// A wrapper that keeps parts of the object fetches them anew.
    virtual void objectReplaced() {}

    /// For the time in which the wrappers of a document's objects get others: the next of these, and whether this one
    /// is shared.
    Ref<Wrapper> next;
    bool isShared = false;

protected:
    Wrapper(QDEType type, QabObj object);

private:
    std::vector<QabObj> lenders_;
};

/// The shared wrapper of that kind for an object, or null.
Ref<Wrapper> findWrapper(QDEType type, QabObj object);
/// Makes a wrapper the shared one for its object. Returns the one that another thread has shared first, if any.
Ref<Wrapper> shareWrapper(Ref<Wrapper> wrapper);

/// The one shared wrapper of class T for an object, which is made on first use.
template <class T>
Ref<T> QDEWrapperCacheLookup(QabObj object) {
    Ref<Wrapper> wrapper = findWrapper(T::kind, object);
    if (!wrapper) wrapper = shareWrapper(QDEObjNew<T>(object));
    return Ref<T>::adopt(static_cast<T*>(wrapper.release()));
}

/// The shared wrapper of an indirect object, or a new one for a direct object.
template <class T>
Ref<T> wrapperFor(QabObj object) {
    return QabObjIsIndirect(object) ? QDEWrapperCacheLookup<T>(object) : QDEObjNew<T>(object);
}

/// The wrapper of a new direct object, which goes with it.
template <class T>
Ref<T> ownWrapper(QabObj direct) {
    Ref<Bundle> bundle = ownBundle(direct);
    auto wrapper = QDEObjNew<T>(direct);
    wrapper->bundle = std::move(bundle);
    return wrapper;
}

/// Moves the wrappers of a document's objects to copies in the scratch document, before those objects go. With `stays`,
/// only those for which it answers false. What there is no memory to copy is lost, and becomes the null object.
void QDEDocDetachObjects(QabDoc doc, const std::function<bool(QabObj object)>& stays = nullptr);

/// Follows the objects of a document to their new numbers.
void renumberWrappers(QabDoc doc, const ObjectRenumbering& renumbering);

}  // namespace nimbrel
