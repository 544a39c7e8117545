/*
 * Keeps the records behind a document's layer handles in step with the catalog's OCGs array. The
 * constructor reads the array; syncGroups rereads it when its sources have changed, and
 * followGroups then drops and adds records to match and restarts the context's states. The vectors
 * own the records, while the maps and liveGroups_ hold bare pointers to them, so a record that
 * leaves its vector must leave the indexes too. Renumbered objects invalidate the keys, which
 * objectsRenumbered builds again.
 */
#include "features/layers/records.h"

#include <nimbrel/notifications.h>
#include <nimbrel/preferences.h>

#include <algorithm>

#include "document/document.h"
#include "objects/load_watch.h"
#include "objects/marks.h"
#include "support/files/waiting.h"

using namespace nimbrel;

QabObj QDOCConfigRec::dict() const {
    return ownDict ? *ownDict : getDict(QDDocGetOCProperties(doc), atom::D).value_or(nullObj);
}

namespace nimbrel {

OptionalContent::OptionalContent(QDDoc doc)
    : doc_(doc),
      defaultConfig_{doc, std::nullopt},
      context_(std::make_unique<QDOCContextRec>(doc, *this, ContextOwner::Document)) {
    // Content whose layer could not be read would show.
    const LoadWatch loads(*doc->objects);
    context_->takesMarks = false;
    for (const QabObj element : readGroupArray())
        if (isGroupDict(element)) addGroup(element);
    context_->startFrom(&defaultConfig_);
    loads.check();
}

// Groups

std::vector<QDOCG> OptionalContent::groups() const {
    std::vector<QDOCG> handles;
    handles.reserve(groups_.size());
    for (const auto& group : groups_) handles.push_back(group.get());
    return handles;
}

// For a dictionary listed twice this is the record added last, since later entries overwrite
// earlier ones in the map.
QDOCG OptionalContent::findGroup(QabObj dict) const {
    const auto found = groupByDict_.find(ObjKey(dict));
    return found == groupByDict_.end() ? nullptr : found->second;
}

// A dictionary that already has a record passes on its state index. An array of A, B, A gives the
// indexes 0, 1, 0, and the next new group gets 2.
QDOCG OptionalContent::addGroup(QabObj dict) {
    const QDOCG twin = findGroup(dict);
    groups_.push_back(std::make_unique<QDOCGRec>(QDOCMDRec{dict, doc_}, twin ? twin->stateIndex : nextStateIndex_++));
    const QDOCG group = groups_.back().get();
    // Should either index fail to take its entry, the record goes again, so that none is left half
    // known.
    ScopeExit takeBack([&] { removeGroup(group); });
    liveGroups_.insert(group);
    groupByDict_[ObjKey(dict)] = group;
    takeBack.dismiss();
    return group;
}

void OptionalContent::removeGroup(QDOCG group) {
    liveGroups_.erase(group);
    groupByDict_.erase(ObjKey(group->dict));
    // Last, because it destroys the record, whose dict is still needed for the key above.
    std::erase_if(groups_, [&](const auto& record) { return record.get() == group; });
}

void OptionalContent::indexGroups() {
    liveGroups_.clear();
    groupByDict_.clear();
    for (const auto& group : groups_) {
        liveGroups_.insert(group.get());
        if (isDict(group->dict)) groupByDict_[ObjKey(group->dict)] = group.get();
    }
}

std::vector<QabObj> OptionalContent::readGroupArray() {
    std::vector<QabObj> listed;
    groupSources_ = Sources::of([&] {
        listed = elementsOf(get(QDDocGetOCProperties(doc_), atom::OCGs));
        // What a host has listed before it says that it is a group.
        for (const QabObj element : listed)
            if (!findGroup(element)) isGroupDict(element);
    });
    return listed;
}

void OptionalContent::syncGroups() {
    // Every draw comes through here, on whatever thread.
    const std::lock_guard lock(lockOf(doc_->objects));
    const LoadWatch loads(*doc_->objects);
    // After an exception the sources no longer speak for the records, so they are emptied and the
    // next call reads the array again.
    ScopeExit readAgain([&] { groupSources_ = {}; });
    if (!groupSources_.areUnchanged()) {
        const std::vector<QabObj> listed = readGroupArray();
        // Reads each Type now, so that the check below catches a failed load before followGroups
        // changes any record.
        std::ranges::for_each(listed, isGroupDict);
        loads.check();
        followGroups(listed);
    }
    loads.check();
    // Cleared only here: if starting the context fails, the flag makes the next call start it
    // again even though the records already match.
    statesAreStale_ = false;
    readAgain.dismiss();
}

// Matches records and array with a count for each listed dictionary. With records A, A, B and a
// list of A, B, C, the second A finds its count at 0 and goes, while C, still at 1, gets a new
// record.
void OptionalContent::followGroups(const std::vector<QabObj>& listed) {
    std::unordered_map<ObjKey, size_t> withoutRecord;
    for (const QabObj element : listed) ++withoutRecord[ObjKey(element)];
    const auto claim = [&](QabObj dict) {
        const auto entry = withoutRecord.find(ObjKey(dict));
        return entry != withoutRecord.end() && entry->second > 0 && entry->second--;
    };

    if (std::erase_if(groups_, [&](const auto& group) { return !claim(group->dict); }) > 0) {
        statesAreStale_ = true;
        indexGroups();
    }
    for (const QabObj element : listed) {
        if (!isGroupDict(element) || !claim(element)) continue;
        statesAreStale_ = true;
        Notify_PDDocOCWillChange(doc_, QDOCGroupCreated, nullptr);
        Notify_PDDocOCDidChange(doc_, QDOCGroupCreated, addGroup(element), 0);
    }
    if (statesAreStale_) context_->startFrom(&defaultConfig_);
}

// Memberships and configurations

QDOCMD OptionalContent::obtainMembership(QabObj dict) {
    // Pages that are drawn at once add their memberships as they meet them.
    const std::lock_guard lock(lockOf(doc_->objects));
    // If making the record throws, the slot stays null and the next call fills it.
    QDOCMD& membership = membershipByDict_[ObjKey(dict)];
    if (!membership) membership = memberships_.emplace_back(std::make_unique<QDOCMDRec>(dict, doc_)).get();
    return membership;
}

QDOCConfig OptionalContent::obtainConfig(QabObj dict) {
    if (isDict(dict) && ObjKey(dict) == ObjKey(defaultConfig_.dict())) return &defaultConfig_;
    const std::lock_guard lock(lockOf(doc_->objects));
    QDOCConfig& config = configByDict_[ObjKey(dict)];
    if (!config) config = addConfig(dict);
    return config;
}

QDOCConfig OptionalContent::addConfig(QabObj dict) {
    return configs_.emplace_back(std::make_unique<QDOCConfigRec>(doc_, dict)).get();
}

void OptionalContent::removeConfig(QDOCConfig config) {
    std::erase_if(configByDict_, [&](const auto& entry) { return entry.second == config; });
    std::erase_if(configs_, [&](const auto& record) { return record.get() == config; });
}

void OptionalContent::forgetAll() {
    // Made before anything is retired, so that a failure here leaves the records as they were.
    auto context = std::make_unique<QDOCContextRec>(doc_, *this, ContextOwner::Document);
    const auto retire = [&](auto& records) {
        const auto kept = std::make_shared<std::remove_reference_t<decltype(records)>>();
        retired_.push_back(kept);
        std::swap(*kept, records);
    };
    retire(groups_);
    retire(memberships_);
    retire(configs_);
    retire(context_);
    context_ = std::move(context);
    indexGroups();
    membershipByDict_.clear();
    configByDict_.clear();
    // Takes the present array as already followed, so that syncGroups adds no records until it
    // changes again.
    acceptGroupArray();
}

void OptionalContent::objectsRenumbered(const ObjectRenumbering& newHandle) {
    for (const auto& group : groups_) group->dict = newHandle(group->dict);
    indexGroups();
    groupSources_ = {};

    membershipByDict_.clear();
    for (const auto& membership : memberships_) {
        membership->dict = newHandle(membership->dict);
        if (isDict(membership->dict)) membershipByDict_[ObjKey(membership->dict)] = membership.get();
    }

    // The default configuration is not among these; it finds its dictionary through the catalog.
    for (const auto& config : configs_) config->ownDict = newHandle(config->dict());
    // Only what was in the map goes back, so records from addConfig stay unknown to obtainConfig.
    for (const auto& [oldKey, config] : std::exchange(configByDict_, {}))
        if (config && isDict(config->dict())) configByDict_[ObjKey(config->dict())] = config;
}

// The document

OptionalContent& optionalContentOf(QDDoc doc) {
    return waitingUnlocked(
        [&]() -> OptionalContent& { return recordOf(doc).attachments.obtain<OptionalContent>(doc); });
}

QDDoc owningDocument(QabObj object) { return QabDocGetClientDoc(QabObjGetDocOrNull(object)); }

bool isGroupDict(QabObj object) { return isDict(object) && isName(get(object, atom::Type), "OCG"_atom); }
bool isMembershipDict(QabObj object) { return isDict(object) && isName(get(object, atom::Type), "OCMD"_atom); }

QabObj QDDocGetOCProperties(QDDoc doc) { return get(catalogOf(doc), "OCProperties"_atom); }

QabObj obtainOCProperties(QDDoc doc) {
    if (isNull(QDDocGetOCProperties(doc))) {
        const QabDoc objects = doc->objects;
        const KeepDirtyState unchanged(objects);
        const QabObj config =
            makeDict(objects, {{"Order"_atom, makeArray(objects)}, {"RBGroups"_atom, makeArray(objects)}});
        QabDictPut(catalogOf(doc), "OCProperties"_atom, makeIndirectDict(objects, {{atom::D, config}}));
    }
    return QDDocGetOCProperties(doc);
}

void QDDocCreateOCContext(QDDoc doc) {
    // Building the store is what reads the groups, so this is needed even when the preference is
    // off.
    OptionalContent& content = optionalContentOf(doc);
    if (QDGetPreference(QDPrefAutoOCStates))
        QDOCContextApplyAutoStateChanges(content.context(), content.defaultConfig(), atom::View);
}

}  // namespace nimbrel
