#include "document/resources/missing_resources.h"

#include <mutex>
#include <unordered_set>

#include "document/document.h"

namespace nimbrel {
namespace {

/// Threads that draw at once may all add names.
struct MissingResources {
    std::mutex lock;
    std::unordered_set<QUAtom> names;
};

}  // namespace

void noteMissingResource(QabDoc doc, QUAtom name) {
    const QDDoc owner = QDDocFromQabDoc(doc);
    if (!owner) return;
    auto& missing = owner->attachments.obtain<MissingResources>();
    const std::lock_guard lock(missing.lock);
    missing.names.insert(name);
}

bool isResourceMissed(QDDoc doc, QUAtom name) {
    auto* missing = doc->attachments.find<MissingResources>();
    if (!missing) return false;
    const std::lock_guard lock(missing->lock);
    // Contents read a name as null while nobody else uses it.
    return missing->names.contains(name) || missing->names.contains(QUAtomNull);
}

}  // namespace nimbrel
