// The state that a document keeps about each object: changed, marked, alive.
#pragma once

#include <nimbrel/objects.h>

#include <functional>
#include <utility>

namespace nimbrel {

/// Whether the handle is a direct scalar or names an object that exists. Nothing is loaded.
bool QabObjIsValid(QabObj object);

/// Whether a dictionary says the same without an entry of that value. What could not be read of the file may still be
/// something, which a repair finds.
bool isNothing(QabObj value);

/// True for a direct scalar and for the objects of `doc`.
bool QabObjBelongsToDoc(QabDoc doc, QabObj object);

/// Whether a direct composite is in a container, and so must be copied to go into another.
bool QabDirectHasParent(QabObj object);

/// The outermost container of a direct object, be it indirect or not; the object itself when it is in none.
QabObj outermostOf(QabObj object);

/// Calls `visit` with each reference that an array, a dictionary or a stream holds, in direct members at any depth too.
/// It takes no memory, and leaves out what is nested deeper than a file can have it.
void forEachReference(QabObj object, const std::function<void(QabObj)>& visit, int depth = 0) noexcept;

/// Marks an object and its containers as changed; reaching an indirect one makes the document dirty.
void QabObjMarkChanged(QabObj object);
bool QabObjIsChanged(QabObj object);

/// For another way to store an indirect object: what happens to it while this lives does not change what it says.
class KeepLastChange {
public:
    explicit KeepLastChange(QabObj object);
    ~KeepLastChange();
    KeepLastChange(const KeepLastChange&) = delete;
    KeepLastChange& operator=(const KeepLastChange&) = delete;

private:
    QabObj object_;
    uint32_t lastChange_;
};

/// Whether markPageKids was given the array.
bool arePageKids(QabObj array);
/// The same for markAnnots.
bool isKnownAnnots(QabObj object);

/// The save mark makes the writer report where it puts an object.
void QabObjSetMark(QabObj object, bool on);
bool QabObjIsMarked(QabObj object);

/// Destroys an object with its direct members at every depth.
void QabObjDestroyDeep(QabObj object) noexcept;

/// QabObjDestroyDeep for a direct object; an indirect one is left alone.
void destroyIfDirect(QabObj object) noexcept;

/// Destroys a direct object with its direct members when it goes out of scope.
class TemporaryObj {
public:
    explicit TemporaryObj(QabObj direct = {}) : object_(direct) {}
    TemporaryObj(TemporaryObj&& other) noexcept : object_(other.release()) {}
    ~TemporaryObj() { destroyIfDirect(object_); }

    TemporaryObj& operator=(TemporaryObj&& other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    operator QabObj() const { return object_; }

    QabObj release() { return std::exchange(object_, {}); }

private:
    QabObj object_;
};

}  // namespace nimbrel
