/*
 * Registers the copies of a source's layer groups with the destination, sets their states and
 * extends the destination's default configuration. The copy table links the two sides, and a group
 * that has no copy in it is skipped. The groups are registered first, then the group array is
 * accepted and the states are set, and ConfigMerge works last on the pairs collected on the way. A
 * source without groups changes nothing and sends no notification.
 */
#include "assembly/merge_layers.h"

#include <nimbrel/notifications.h>

#include "document/entries.h"
#include "features/layers/configurations.h"
#include "features/layers/records.h"
#include "support/call_bounds.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// A group of the source and its copy.
struct CopiedGroup {
    QDOCG source, copy;
};

/// Adds to the array under `key`, which is made if need be.
void appendTo(QabObj dict, QUAtom key, QabObj item) {
    if (!isArray(get(dict, key))) QabDictPut(dict, key, makeArray(QabObjGetDoc(dict)));
    append(get(dict, key), item);
}

/// Carries over what the source's default configuration says about groups that have come along.
class ConfigMerge {
public:
    ConfigMerge(QDDoc destination, QDDoc source, const QDCopyTable& copies)
        : doc_(destination->objects),
          target_(obtainDict(obtainOCProperties(destination), atom::D)),
          source_(QDDocGetOCConfig(source)->dict()),
          sourceContext_(QDDocGetOCContext(source)),
          copies_(copies) {}

    void QDOCMergeConfig(std::span<const CopiedGroup> groups) {
        for (const QabObj entry : elementsOf(get(source_, "Order"_atom)))
            if (const QabObj copy = QDOCOrderCopyEntry(entry); !isNull(copy)) appendTo(target_, "Order"_atom, copy);
        // Each application is attempted by itself, so one that fails costs neither the others nor
        // the initial states.
        for (const QabObj application : elementsOf(get(source_, atom::AS)))
            attempt([&] { QDOCMergeUsageApps(application); });
        mergeInitialStates(groups);
    }

private:
    /// Null for what names no copied group. A label stands at the front of an array.
    QabObj QDOCOrderCopyEntry(QabObj entry) {
        if (isDict(entry)) return copies_.find(entry);
        // An array that was met before gives null, so one that contains itself cannot recurse
        // forever, and a shared one is copied only once.
        if (!isArray(entry) || !copiedArrays_.insert(entry)) return nullObj;
        const DepthGuard guard(depth_, limit::nesting);
        const QabObj copy = makeArray(doc_);
        for (const QabObj element : elementsOf(entry))
            if (const QabObj member = QDOCOrderCopyEntry(element); !isNull(member)) append(copy, member);
        // Labels give null in the loop, so they do not count as members. From ["A", g1, g2] with
        // only g2 copied, the copy holds one group and then gets "A" in front; with neither
        // copied, the whole array is dropped.
        if (lengthOf(copy) == 0) return nullObj;
        if (const auto label = asString(at(entry, 0))) QabArrayInsert(copy, 0, makeString(doc_, *label));
        return copy;
    }

    void QDOCMergeUsageApps(QabObj application) {
        // Any number of applications may share a list of groups.
        takeMemory(int64_t(lengthOf(get(application, atom::OCGs)) * sizeof(DictPair)));
        const std::optional<QUAtom> event = getName(application, "Event"_atom);
        const QabObj categories = makeArray(doc_), groups = makeArray(doc_);
        for (const QabObj category : elementsOf(get(application, "Category"_atom)))
            if (const auto name = asName(category)) append(categories, makeName(*name));
        for (const QabObj group : elementsOf(get(application, atom::OCGs)))
            if (const QabObj copy = copies_.find(group); !isNull(copy)) append(groups, copy);
        // The target is touched only past this point, so an application without an event, a
        // category or a copied group leaves nothing in it.
        if (!event || lengthOf(categories) == 0 || lengthOf(groups) == 0) return;
        appendTo(
            target_, atom::AS,
            makeDict(doc_, {{"Event"_atom, makeName(*event)}, {"Category"_atom, categories}, {atom::OCGs, groups}}));
    }

    /// The copies are in none of the target's lists yet, so its base state alone decides on them.
    void mergeInitialStates(std::span<const CopiedGroup> groups) {
        const InitialStates states(source_);
        const uint8_t baseState = baseStateOf(target_);
        for (const auto& [source, copy] : groups) {
            // The configuration's answer comes first, and the source's current state fills in only
            // where it gives none.
            const bool isOn = states.of(source).value_or(sourceContext_->isOn(source));
            // Only a state that differs from the base state is listed. With a base state of on, a
            // group that is on adds nothing and one that is off goes to OFF. A base state that is
            // neither on nor off gets every group listed.
            if (baseState != (isOn ? QDOCBaseStateOn : QDOCBaseStateOff))
                appendTo(target_, isOn ? atom::ON : atom::OFF, copy->dict);
        }
    }

    QabDoc doc_;
    QabObj target_, source_;
    QDOCContext sourceContext_;
    const QDCopyTable& copies_;
    VisitedSet copiedArrays_;
    int depth_ = 0;
};

}  // namespace

void QDDocMergeOptionalContent(QDDoc destination, QDDoc source, const QDCopyTable& copies) {
    const QDOCContext context = QDDocGetOCContext(destination), sourceContext = QDDocGetOCContext(source);
    const std::vector<QDOCG> sourceGroups = optionalContentOf(source).groups();
    if (sourceGroups.empty()) return;

    OptionalContent& content = optionalContentOf(destination);
    std::vector<CopiedGroup> groups;
    std::vector<GroupState> states;
    for (const QDOCG group : sourceGroups) {
        const QabObj copy = copies.find(group->dict);
        if (!isGroupDict(copy)) continue;
        QDOCG known = content.findGroup(copy);
        // A copy that is already registered is not put into the group array a second time, but
        // still gets its state and configuration.
        if (!known) {
            appendTo(obtainOCProperties(destination), atom::OCGs, copy);
            known = content.addGroup(copy);
        }
        groups.push_back({group, known});
        states.push_back({groups.back().copy, sourceContext->isOn(group)});
    }
    content.acceptGroupArray();
    if (!groups.empty()) {
        announceAndSetStates(context, states);
        // The groups and their states are in place by now, so a failure here costs only
        // configuration entries.
        attempt([&] { ConfigMerge(destination, source, copies).QDOCMergeConfig(groups); });
    }
    Notify_PDDocOCDidChange(destination, QDOCPagesChanged, QDDocGetOCConfig(destination), 0);
}

}  // namespace nimbrel
