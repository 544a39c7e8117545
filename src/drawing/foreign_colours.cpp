/*
 * Notes the other documents whose objects are about to be used with a colour context, and clears
 * their spaces out of it at the end of the scope. The object must therefore live until the drawing
 * is done.
 */
#include "drawing/foreign_colours.h"

#include <unordered_set>

namespace nimbrel {

ForeignColors::ForeignColors(QCColorContext& colors, QabDoc own, std::initializer_list<QabObj> objects)
    : colors_(colors) {
    // A document may be noted twice; the second pass then finds nothing to forget.
    for (const QabObj object : objects)
        if (const QabDoc owner = QabObjGetDocOrNull(object); owner && owner != own) documents_.push_back(owner);
}

ForeignColors::~ForeignColors() {
    for (const QabDoc foreign : documents_) attempt([&] { forget(foreign); });
}

void ForeignColors::forget(QabDoc foreign) {
    const std::lock_guard lock(colors_.lock);
    std::unordered_set<const QCColorSpaceRec*> forgotten;
    for (const auto& [key, space] : colors_.spaces)
        if (QabObjGetDocOrNull(key.object()) == foreign) forgotten.insert(space.record.get());
    if (forgotten.empty()) return;
    // Cached entries point to the records of spaces, so they are matched and erased while those
    // records are still held by the list of spaces.
    std::erase_if(colors_.cache, [&](const QCColorContext::CacheEntry& entry) {
        return forgotten.contains(entry.source) || forgotten.contains(entry.dest);
    });
    // The next transform takes the slot that is appended for it.
    colors_.cacheNext = colors_.cache.size() % QCColorContext::cacheSize;
    std::erase_if(colors_.spaces, [&](const auto& entry) { return forgotten.contains(entry.second.record.get()); });
}

}  // namespace nimbrel
