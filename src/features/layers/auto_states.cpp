// The states that a configuration's usage applications give for viewing, printing and export (ISO 32000-1, 8.11.4.4).
#include "features/layers/lists.h"
#include "features/layers/records.h"

namespace nimbrel {
namespace {

// Each event has its own key in the usage entry. An unknown event has none, so no group gets a
// state from it.
std::optional<QUAtom> stateKeyFor(QUAtom event) {
    if (event == atom::View) return atom::ViewState;
    if (event == atom::Print) return atom::PrintState;
    if (event == "Export"_atom) return "ExportState"_atom;
    return std::nullopt;
}

/// Empty when the group's usage says nothing about the event.
std::optional<bool> QDOCGGetUsageState(QDOCG group, QUAtom event) {
    const auto key = stateKeyFor(event);
    // With the event View, a ViewState of OFF gives false, any other name gives true, and a
    // missing one gives an empty result.
    const auto state = key ? getName(QDOCGGetUsageEntry(group, event), *key) : std::nullopt;
    return state ? std::optional(*state != atom::OFF) : std::nullopt;
}

/// The groups that the configuration lets follow their usage for the event.
VisitedSet groupsFollowingUsage(QabObj config, QUAtom event) {
    const auto namesEvent = [&](QabObj name) { return isName(name, event); };
    VisitedSet groups, arrays;
    for (const QabObj application : elementsOf(get(config, atom::AS))) {
        const QabObj members = get(application, atom::OCGs);
        // The event has to be the application's Event and also stand among its Category names. An
        // application for View with the categories Print and Zoom is passed over.
        const bool applies = namesEvent(get(application, "Event"_atom)) &&
                             std::ranges::any_of(elementsOf(get(application, "Category"_atom)), namesEvent);
        // Applications may share one array of groups, which is then read once. The order of the
        // tests matters: an application that does not apply must not mark the array as seen, or a
        // later one that does apply would be skipped.
        if (!applies || !arrays.insert(members)) continue;
        for (const QabObj group : elementsOf(members)) groups.insert(group);
    }
    return groups;
}

// Goes through the document's groups, not the configuration's arrays, so the changes come in the
// document's order and a listed object that is not one of its groups has no effect.
std::vector<GroupState> autoStateChanges(QDOCContext context, QDOCConfig config, QUAtom event) {
    if (!context || !config) return {};
    const VisitedSet following = groupsFollowingUsage(config->dict(), event);
    std::vector<GroupState> changes;
    for (const QDOCG group : optionalContentOf(context->doc).groups()) {
        const auto on = following.contains(group->dict) ? QDOCGGetUsageState(group, event) : std::nullopt;
        // Only real differences are reported: a group that is on and whose usage says OFF yields
        // {group, false}, and one that is already off yields nothing.
        if (on && *on != context->isOn(group)) changes.push_back({group, *on});
    }
    return changes;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDOCG* QDOCContextFindAutoStateChanges(QDOCContext context, QDOCConfig config, QUAtom event) {
    const auto find = [&] {
        std::vector<QDOCG> groups;
        for (const GroupState change : autoStateChanges(context, config, event)) groups.push_back(change.group);
        return listForHostOrNull(groups);
    };
    // The list stays owned until the release hands it to the caller. A failure gives null.
    return valueOr(GroupListPtr(), find).release();
}

QUBool QDOCContextApplyAutoStateChanges(QDOCContext context, QDOCConfig config, QUAtom event) {
    return valueOr(false, [&] {
        const std::vector<GroupState> changes = autoStateChanges(context, config, event);
        // Nothing is announced when no group changes. The result is true only if there were
        // changes and applying them succeeded.
        if (!changes.empty()) announceAndSetStates(context, changes);
        return !changes.empty();
    });
}

QDOCContext QDOCContextMakeCopyWithAutoStateChanges(QDOCContext context, QDOCConfig config, QUAtom event) {
    return guarded([&] {
        // The changes are found and applied on the copy, so the given context keeps its states.
        // The result of applying them is not looked at: the copy is returned even if nothing
        // changed.
        const QDOCContext copy = QDOCContextMakeCopy(context);
        QDOCContextApplyAutoStateChanges(copy, config, event);
        return copy;
    });
}
