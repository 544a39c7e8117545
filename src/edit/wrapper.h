// Objects of editable content that stand for one PDF object: fonts, colour spaces, patterns and the like.
#pragma once

#include <nimbrel/objects.h>

#include "document/attachments.h"
#include "edit/object.h"

namespace nimbrel {

/// Stands for a PDF object. When the document of that object closes first, a copy in the scratch document takes its
/// place. A class derived from this has a constructor that takes the object.
struct Wrapper : QDEObjectRec {
    ~Wrapper() override;

    QabObj object;

    /// Puts a copy in the place of the object. A wrapper that keeps parts of the object fetches them anew.
    virtual void QDEObjRebind(QabObj copy) { object = copy; }

protected:
    Wrapper(QDEType type, QabObj object);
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

/// Moves the wrappers of a document's objects to copies in the scratch document, before those objects go. With `stays`,
/// only those for which it answers false.
void QDEDocDetachObjects(QabDoc doc, const std::function<bool(QabObj object)>& stays = nullptr);

/// Follows the objects of a document to their new numbers.
void renumberWrappers(QabDoc doc, const ObjectRenumbering& renumbering);

/// Owns the objects of elements that belong to no document yet. It is made on first use.
QabDoc QDEScratchDocGet();
void endScratchDoc();

}  // namespace nimbrel
