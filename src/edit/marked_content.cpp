// Containers, places, groups and marks, as hosts use them.
#include "edit/content.h"
#include "objects/access.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// Serves the creators of containers, places and begin marks alike. A null dict pointer becomes the
// null object, so the element starts without properties.
template <class T>
QDEElement make(QUAtom tag, const QabObj* dict, QUBool isInline) {
    return guarded([&] { return QDEObjNew<T>(tag, PropertyList(dict ? *dict : nullObj, isInline)); });
}

// Reaches the tag through the class that marked elements share, so one helper serves several
// kinds. A null or stale handle, or one of another kind, fails in checked.
QUAtom tagOf(QDEElement element) {
    return guarded([&] { return checked<MarkedElement>(element).tag; });
}

void setTag(QDEElement element, QUAtom tag) {
    guarded([&] { checked<MarkedElement>(element).tag = tag; });
}

QUBool getProperties(QDEElement element, QabObj* dict, QUBool* isInline) {
    return guarded([&] {
        // Tested before checked, whose own test for null would fail with the default error instead
        // of this one.
        require(element != nullptr, error::WrongContentObject);
        const PropertyList& properties = checked<MarkedElement>(element).properties;
        setIfGiven(isInline, properties.isInline());
        // By now isInline has been written, even though the result is false. The caller's dict
        // stays as it was, so it may be read only after a true result.
        if (isNull(properties.object())) return false;
        setIfGiven(dict, properties.handOut());
        return true;
    });
}

void setProperties(QDEElement element, const QabObj* dict, QUBool isInline) {
    // Replaces dictionary and inline flag together, so neither can be kept by leaving it out. A
    // null dict pointer takes the properties away.
    guarded([&] { checked<MarkedElement>(element).properties = PropertyList(dict ? *dict : nullObj, isInline); });
}

QDEElement makeMarker(QDEType type) {
    return guarded([&] { return QDEObjNew<Marker>(type); });
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDEContainer QDEContainerCreate(QUAtom tag, const QabObj* dict, QUBool isInline) {
    return make<QDEContainerRec>(tag, dict, isInline);
}

QUAtom QDEContainerGetMCTag(QDEContainer container) { return tagOf(container); }

void QDEContainerSetMCTag(QDEContainer container, QUAtom tag) { setTag(container, tag); }

QUBool QDEContainerGetDict(QDEContainer container, QabObj* dict, QUBool* isInline) {
    return getProperties(container, dict, isInline);
}

void QDEContainerSetDict(QDEContainer container, const QabObj* dict, QUBool isInline) {
    setProperties(container, dict, isInline);
}

QDEContent QDEContainerGetContent(QDEContainer container) {
    return guarded([&] {
        const auto& record = checked<QDEContainerRec>(container);
        // A container without a group is an error here, whereas QDEGroupGetContent returns null
        // for a group without content.
        require(record.group.get() != nullptr);
        return record.content();
    });
}

void QDEContainerSetContent(QDEContainer container, QDEContent content) {
    // Null passes through, but any other handle must be a live content. The Ref takes a reference
    // of its own, so the caller still owns the one it had.
    guarded([&] { checked<QDEContainerRec>(container).setContent(Ref(checkedOrNull<QDEContentRec>(content))); });
}

QDEPlace QDEPlaceCreate(QUAtom tag, const QabObj* dict, QUBool isInline) {
    return make<QDEPlaceRec>(tag, dict, isInline);
}

QUAtom QDEPlaceGetMCTag(QDEPlace place) { return tagOf(place); }

void QDEPlaceSetMCTag(QDEPlace place, QUAtom tag) { setTag(place, tag); }

QUBool QDEPlaceGetDict(QDEPlace place, QabObj* dict, QUBool* isInline) { return getProperties(place, dict, isInline); }

void QDEPlaceSetDict(QDEPlace place, const QabObj* dict, QUBool isInline) { setProperties(place, dict, isInline); }

QDEGroup QDEGroupCreate() {
    return guarded([] { return QDEObjNew<QDEGroupRec>(); });
}

QDEContent QDEGroupGetContent(QDEGroup group) {
    // The pointer comes without a new reference, so it holds only as long as the group or someone
    // else keeps the content.
    return guarded([&] { return checked<QDEGroupRec>(group).content.get(); });
}

void QDEGroupSetContent(QDEGroup group, QDEContent content) {
    // The new content is acquired before the old one is released. Setting the same content again
    // is therefore harmless: a count of 1 goes to 2, then back to 1, and never reaches 0.
    guarded([&] { checked<QDEGroupRec>(group).content = Ref(checkedOrNull<QDEContentRec>(content)); });
}

QDEElement QDEBeginContainerCreate(QUAtom tag, const QabObj* dict, QUBool isInline) {
    return make<BeginContainer>(tag, dict, isInline);
}

QUAtom QDEBeginContainerGetMCTag(QDEElement mark) { return tagOf(mark); }

void QDEBeginContainerSetMCTag(QDEElement mark, QUAtom tag) { setTag(mark, tag); }

QUBool QDEBeginContainerGetDict(QDEElement mark, QabObj* dict, QUBool* isInline) {
    return getProperties(mark, dict, isInline);
}

void QDEBeginContainerSetDict(QDEElement mark, const QabObj* dict, QUBool isInline) {
    setProperties(mark, dict, isInline);
}

QDEElement QDEEndContainerCreate() { return makeMarker(QDETypeEndContainer); }

QDEElement QDEBeginGroupCreate() { return makeMarker(QDETypeBeginGroup); }

QDEElement QDEEndGroupCreate() { return makeMarker(QDETypeEndGroup); }

QUAtom QDEUnknownGetOpName(QDEElement unknown) {
    return guarded([&] { return checked<UnknownOperator>(unknown).name; });
}
