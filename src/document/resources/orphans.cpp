/*
 * Collects, per document, the XObjects listed by pages that go or change their contents. A list is
 * read in full the first time. After that, noteAddedXObject queues what is added to it, and the
 * next noteOrphans for the same list moves the queue into the set. forgetOrphans drops both, so
 * later calls start afresh.
 */
#include "document/resources/orphans.h"

#include <unordered_map>

namespace nimbrel {
namespace {

struct PossibleOrphans {
    VisitedSet xobjects;
    /// The lists that have been gone through, with what they have got since. Pages may share them.
    std::unordered_map<ObjKey, std::vector<QabObj>> lists;
};

}  // namespace

void noteOrphans(QDDoc doc, QabObj resources) {
    const QabObj list = get(resources, atom::XObject);
    if (!isDict(list)) return;
    auto& known = doc->attachments.obtain<PossibleOrphans>();
    if (const auto added = known.lists.find(ObjKey(list)); added != known.lists.end()) {
        for (const QabObj xobject : added->second) known.xobjects.insert(xobject);
        // Emptied so that a long list shared by many pages costs only its additions each time.
        added->second.clear();
    } else {
        for (const auto& [name, xobject] : pairsOf(list)) known.xobjects.insert(xobject);
        known.lists.try_emplace(ObjKey(list));
    }
}

void noteAddedXObject(QabObj list, QabObj xobject) {
    const QDDoc doc = QDDocFromQabDoc(QabObjGetDoc(list));
    auto* known = doc ? doc->attachments.find<PossibleOrphans>() : nullptr;
    if (!known) return;
    // A list that has not been gone through needs no queue, since noteOrphans will read all of it.
    if (const auto found = known->lists.find(ObjKey(list)); found != known->lists.end())
        found->second.push_back(xobject);
}

VisitedSet orphansOf(QDDoc doc) {
    const auto* known = doc->attachments.find<PossibleOrphans>();
    return known ? known->xobjects : VisitedSet();
}

void forgetOrphans(QDDoc doc) { doc->attachments.drop<PossibleOrphans>(); }

}  // namespace nimbrel
