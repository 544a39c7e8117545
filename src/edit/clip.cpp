/*
 * Keeps the list of elements that make up a clip, and gives hosts the calls to create, copy, read
 * and change it. Hosts add elements through QDEClipAddElem, which admits them by type.
 */
#include "edit/clip.h"

#include <algorithm>

#include "edit/element.h"

namespace nimbrel {
namespace {

bool canClip(QDEType type) {
    return type == QDETypeText || type == QDETypePath || type == QDETypePlace || type == QDETypeContainer ||
           type == QDETypeGroup;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

Ref<QDEClipRec> QDEClipRec::copy() const {
    auto copy = QDEObjNew<QDEClipRec>(*this);
    // The copied record still refers to the same elements, so each is replaced by a copy;
    // otherwise a change to one would show in both clips.
    for (auto& element : copy->elements) element = element->copy(QDECopyBarePath);
    return copy;
}

QDEClip QDEClipCreate() {
    return guarded([] { return QDEObjNew<QDEClipRec>(); });
}

QDEClip QDEClipCopy(QDEClip clip) {
    return guarded([&] { return checked<QDEClipRec>(clip).copy(); });
}

int32_t QDEClipGetNumElems(QDEClip clip) {
    return guarded([&] {
        require(clip != nullptr, error::WrongContentObject);
        return int32_t(checked<QDEClipRec>(clip).elements.size());
    });
}

QDEElement QDEClipGetElem(QDEClip clip, int32_t index) {
    return guarded([&] { return elementAt(checked<QDEClipRec>(clip).elements, index); });
}

void QDEClipAddElem(QDEClip clip, int32_t after, QDEElement element) {
    guarded([&] {
        auto& record = checked<QDEElementRec>(element);
        require(canClip(record.type), error::WrongContentObject);
        insertAfter(checked<QDEClipRec>(clip).elements, after, record);
    });
}

void QDEClipRemoveElems(QDEClip clip, int32_t index, int32_t count) {
    guarded([&] {
        auto& elements = checked<QDEClipRec>(clip).elements;
        require(index >= 0 && size_t(index) < elements.size(), error::WrongContentObject);
        // The index must exist, but the count is cut to fit: of 5 elements, index 3 with count 10
        // removes 2, and a count of -1 removes none.
        elements.erase(index, std::clamp<int64_t>(count, 0, elements.size() - index));
    });
}
