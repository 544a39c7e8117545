/*
 * Reads and edits what configuration dictionaries say about groups: starting states, order,
 * radio-button sets and locks. Getters and setters work on the dictionary itself, so each call
 * sees its present entries. Several setters first ask for a dictionary to write to, which may
 * create the default one. Starting states come from a snapshot of the base state and the ON and
 * OFF arrays, which contexts use too. Lists for the host are held by owning pointers until the
 * steps that may fail are over.
 */
#include "features/layers/configurations.h"

#include <array>

#include "document/document.h"
#include "features/layers/lists.h"
#include "features/layers/records.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

/// By QDOCBaseState... code.
constexpr std::array<std::string_view, 3> baseStateNames = {"OFF", "ON", "Unchanged"};

QabObj dictOf(QDOCConfig config) { return recordOf(config).dict(); }

/// The dictionary to write to, which the default configuration is given if it has none.
std::optional<QabObj> QDOCConfigEnsureDict(QDOCConfig config) {
    // Only a configuration without a dictionary of its own is given one, and it goes under D in
    // the document's optional-content properties.
    if (!isDict(dictOf(config)) && !config->ownDict)
        QabDictPut(obtainOCProperties(config->doc), atom::D, makeDict(config->doc->objects));
    // The dictionary is fetched again because it may just have been made. If there is still none,
    // the result is empty and the setters that ask here write nothing.
    return asKind(config->dict(), QabDict);
}

GroupListPtr readGroupList(QabObj config, QUAtom key) {
    // A missing array gives a null list.
    const auto array = getArray(config, key);
    return GroupListPtr(array ? listForHost(QDOCGListFromQabArray(*array)) : nullptr);
}

void writeGroupList(QDOCConfig config, QUAtom key, const QDOCG* list) {
    const std::vector<QDOCG> groups = withoutRepeats(entriesOf(list));
    // Repeated groups are written once. For an empty list the null object is put, which in PDF
    // means the same as no entry.
    QabDictPut(config->dict(), key, groups.empty() ? nullObj : makeGroupArray(config->doc, groups));
}

/// RBGroups is an array of sets, but some files write their only set in its place.
std::vector<std::vector<QDOCG>> radioButtonSets(QabObj config) {
    const QabObj entry = get(config, "RBGroups"_atom);
    std::vector<QabObj> arrays = elementsOf(entry);
    // Only the elements that are arrays count as sets: [[a b] [c]] gives two, and a stray group
    // beside them is dropped. In [a b] no element is left, so the entry itself is taken as the one
    // set of a and b.
    std::erase_if(arrays, [](QabObj element) { return !isArray(element); });
    if (arrays.empty()) arrays.push_back(entry);

    std::vector<std::vector<QDOCG>> sets;
    for (const QabObj array : arrays)
        if (auto set = QDOCGListFromQabArray(array); !set.empty()) sets.push_back(std::move(set));
    return sets;
}

bool includes(const std::vector<QDOCG>& groups, QDOCG wanted) {
    // Groups are compared by their dictionaries, not by their record pointers. A null group is in
    // no list.
    return wanted &&
           std::ranges::any_of(groups, [&](QDOCG group) { return ObjKey(group->dict) == ObjKey(wanted->dict); });
}

}  // namespace

uint8_t baseStateOf(QabObj config) {
    const auto name = getName(config, "BaseState"_atom);
    // The position in the table is the code, so Unchanged gives 2. A missing or unknown name
    // counts as ON.
    const auto found = std::ranges::find(baseStateNames, atomName(name.value_or(QUAtomNull)));
    return found == baseStateNames.end() ? uint8_t(QDOCBaseStateOn) : uint8_t(found - baseStateNames.begin());
}

InitialStates::InitialStates(QabObj config) : baseState_(baseStateOf(config)) {
    for (const QabObj group : elementsOf(get(config, atom::ON))) on_.insert(group);
    for (const QabObj group : elementsOf(get(config, atom::OFF))) off_.insert(group);
}

// A list that merely repeats the base state is ignored. With base ON only the OFF list counts, and
// with base OFF only the ON list. With base Unchanged both count and ON is asked first, so a group
// in both lists starts on, and one in neither has no state.
std::optional<bool> InitialStates::of(QDOCG group) const {
    if (baseState_ != QDOCBaseStateOn && on_.contains(group->dict)) return true;
    if (baseState_ != QDOCBaseStateOff && off_.contains(group->dict)) return false;
    if (baseState_ == QDOCBaseStateUnchanged) return std::nullopt;
    return baseState_ == QDOCBaseStateOn;
}

}  // namespace nimbrel

using namespace nimbrel;

// The configurations of a document

QDOCConfig QDDocGetOCConfig(QDDoc doc) {
    return guarded([&] { return optionalContentOf(doc).defaultConfig(); });
}

void QDDocEnumOCConfigs(QDDoc doc, QDOCConfigEnumProc proc, void* clientData) {
    if (!proc) return;
    guarded([&] {
        OptionalContent& content = optionalContentOf(doc);
        // The default configuration comes first, and only if it has a dictionary. A false answer
        // from the callback ends the whole enumeration.
        if (isDict(content.defaultConfig()->dict()) && !proc(content.defaultConfig(), clientData)) return;
        for (const QabObj dict : elementsOf(get(QDDocGetOCProperties(doc), "Configs"_atom)))
            if (!proc(content.obtainConfig(dict), clientData)) return;
    });
}

QDOCConfig QDOCConfigCreate(QDDoc doc) {
    return guarded([&] {
        OptionalContent& content = optionalContentOf(doc);
        // A direct dictionary could not be found again after a save that renumbers the objects.
        const QabObj dict = makeIndirectDict(doc->objects);
        const QDOCConfig config = content.addConfig(dict);
        addToArray(obtainOCProperties(doc), "Configs"_atom, dict);
        return config;
    });
}

void QDOCConfigDestroy(QDOCConfig config) {
    if (!config) return;
    // The record goes last, since this step still reads its document and dictionary. Each step has
    // its own attempt, so that failing to edit the array does not keep the record alive.
    attempt([&] { removeFromArray(get(QDDocGetOCProperties(config->doc), "Configs"_atom), config->dict()); });
    attempt([&] { optionalContentOf(config->doc).removeConfig(config); });
}

QabObj QDOCConfigGetQabObj(QDOCConfig config) {
    return guarded([&] { return dictOf(config); });
}

QDDoc QDOCConfigGetQDDoc(QDOCConfig config) {
    return guarded([&] { return recordOf(config).doc; });
}

// Descriptive entries

QUText QDOCConfigGetName(QDOCConfig config) {
    return guarded([&] { return readText(dictOf(config), atom::Name); });
}

void QDOCConfigSetName(QDOCConfig config, QUText name) {
    guarded([&] {
        require(name != nullptr);
        // If no dictionary can be had, the name is dropped without an error.
        if (const auto dict = QDOCConfigEnsureDict(config)) writeText(*dict, atom::Name, name);
    });
}

QUText QDOCConfigGetCreator(QDOCConfig config) {
    return valueOr<QUText>(nullptr, [&] { return readText(dictOf(config), atom::Creator); });
}

void QDOCConfigSetCreator(QDOCConfig config, QUText creator) {
    guarded([&] {
        require(creator != nullptr);
        writeText(dictOf(config), atom::Creator, creator);
    });
}

QUAtom* QDOCConfigGetIntent(QDOCConfig config) {
    return guarded([&] { return readIntents(dictOf(config)); });
}

void QDOCConfigSetIntent(QDOCConfig config, const QUAtom* intents) {
    guarded([&] {
        if (const auto dict = QDOCConfigEnsureDict(config)) writeIntents(*dict, intents);
    });
}

QUBool QDOCConfigGetOCGOrder(QDOCConfig config, QabObj* order) {
    return guarded([&] {
        const bool hasOwn = has(dictOf(config), "Order"_atom);
        // A configuration without an Order reports that of the default configuration, and the
        // false result tells the caller that it is not its own. The order pointer may be null when
        // only that answer is wanted.
        if (order) *order = get(dictOf(hasOwn ? config : QDDocGetOCConfig(config->doc)), "Order"_atom);
        return hasOwn;
    });
}

void QDOCConfigSetOCGOrder(QDOCConfig config, QabObj order) {
    guarded([&] {
        if (const auto dict = QDOCConfigEnsureDict(config)) QabDictPut(*dict, "Order"_atom, order);
    });
}

// Initial states

void QDOCConfigGetInitState(QDOCConfig config, uint8_t* baseState, QDOCG** on, QDOCG** off) {
    guarded([&] {
        const QabObj dict = dictOf(config);
        // Both lists are made before an output is written, so a failure leaves the caller's
        // variables alone. A list that the caller did not ask for is freed by its owner here.
        GroupListPtr onList = readGroupList(dict, atom::ON), offList = readGroupList(dict, atom::OFF);
        if (baseState) *baseState = baseStateOf(dict);
        if (on) *on = onList.release();
        if (off) *off = offList.release();
    });
}

void QDOCConfigSetInitState(QDOCConfig config, uint8_t baseState, const QDOCG* on, const QDOCG* off) {
    guarded([&] {
        // A code past the table, 3 or more, stores the null object, which reads back as ON.
        const bool known = baseState < baseStateNames.size();
        QabDictPut(dictOf(config), "BaseState"_atom, known ? makeName(atomOf(baseStateNames[baseState])) : nullObj);
        writeGroupList(config, atom::ON, on);
        writeGroupList(config, atom::OFF, off);
    });
}

QUBool QDOCGGetInitialState(QDOCG group, QDOCConfig config, QUBool* state) {
    return guarded([&] {
        require(group != nullptr);
        const std::optional<bool> initial = InitialStates(dictOf(config)).of(group);
        // When the configuration leaves the group unchanged, the state is the one the group now
        // has in the document's own context, and the result is false.
        if (state) *state = initial.value_or(optionalContentOf(config->doc).context()->isOn(group));
        return initial.has_value();
    });
}

void QDOCGSetInitialState(QDOCG group, QDOCConfig config, QUBool state) {
    guarded([&] {
        require(group != nullptr);
        // Both steps are needed, since the base state decides which list counts. To turn a group
        // on, leaving OFF is what works with base ON, and joining ON is what works with base OFF
        // or Unchanged.
        removeFromArray(get(dictOf(config), state ? atom::OFF : atom::ON), group->dict);
        addToArray(dictOf(config), state ? atom::ON : atom::OFF, group->dict);
    });
}

void QDOCGRemoveInitialState(QDOCG group, QDOCConfig config) {
    guarded([&] {
        const QabObj dict = dictOf(config);
        if (!group) return;
        // Out of both lists, the group falls back to the base state.
        for (const QUAtom key : {atom::ON, atom::OFF}) {
            const auto array = getArray(dict, key);
            if (!array) continue;
            removeFromArray(*array, group->dict);
            // An array with nothing left in it is removed along with its key.
            if (lengthOf(*array) == 0) QabDictRemove(dict, key);
        }
    });
}

// Radio-button sets and locks

QDOCG** QDOCConfigGetAllRadioButtonGroups(QDOCConfig config) {
    return guarded([&] {
        // Each inner list stays owned here until the outer list exists, so a failure halfway frees
        // those already made. The releases come last, when nothing more can fail.
        std::vector<GroupListPtr> owners;
        std::vector<QDOCG*> lists;
        for (const std::vector<QDOCG>& set : radioButtonSets(dictOf(config)))
            lists.push_back(owners.emplace_back(listForHost(set)).get());
        QDOCG** const result = listForHost(lists);
        for (GroupListPtr& owner : owners) std::ignore = owner.release();
        return result;
    });
}

QDOCG* QDOCConfigGetRadioButtonGroupForOCG(QDOCConfig config, QDOCG group) {
    return guarded([&]() -> QDOCG* {
        // A group that is in several sets gets the first of them only.
        for (const std::vector<QDOCG>& set : radioButtonSets(dictOf(config)))
            if (includes(set, group)) return listForHost(set);
        return nullptr;
    });
}

void QDOCConfigMakeRadioButtonGroup(QDOCConfig, const QDOCG*) {}

QDOCG* QDOCConfigGetLockedArray(QDOCConfig config) {
    return guarded([&] { return listForHostOrNull(QDOCGListFromQabArray(get(dictOf(config), "Locked"_atom))); });
}

void QDOCConfigSetLockedArray(QDOCConfig config, const QDOCG* groups) {
    guarded([&] {
        failingAsInvalidObject([&] {
            // A null list clears the entry, whereas a list that has no groups writes an empty
            // array.
            if (const auto dict = QDOCConfigEnsureDict(config))
                QabDictPut(*dict, "Locked"_atom, groups ? makeGroupArray(config->doc, entriesOf(groups)) : nullObj);
        });
    });
}

QUBool QDOCGGetLocked(QDOCG group, QDOCConfig config) {
    return guarded([&] { return includes(QDOCGListFromQabArray(get(dictOf(config), "Locked"_atom)), group); });
}

void QDOCGSetLocked(QDOCG group, QDOCConfig config, QUBool locked) {
    guarded([&] {
        require(group != nullptr);
        if (locked)
            addToArray(dictOf(config), "Locked"_atom, group->dict);
        else
            removeFromArray(get(dictOf(config), "Locked"_atom), group->dict);
    });
}
