/*
 * Makes, finds and reads memberships, and works out group states that would make them visible.
 * Groups, policy and expression are read from the dictionary on each call, through groupsOf,
 * policyOf and expressionOf, so a changed dictionary takes effect at once. Finding compares the
 * known memberships through these readers and makes a new one when none matches. To make content
 * visible, each membership is solved alone, the results are merged, and the context gets them in
 * one announced change.
 */
#include "features/layers/memberships.h"

#include <array>
#include <ranges>

#include "document/document.h"
#include "features/layers/lists.h"
#include "features/layers/records.h"

namespace nimbrel {
namespace {

/// By QDOCMD... code.
constexpr std::array<std::string_view, 4> policyNames = {"AllOn", "AnyOn", "AnyOff", "AllOff"};

QDOCMD QDOCMDNew(QDDoc doc, std::span<const QDOCG> groups, uint8_t policy, QabObj expression) {
    const QabObj dict = makeIndirectDict(doc->objects, {{atom::Type, makeName("OCMD"_atom)}});
    // A policy outside the table leaves P out, which policyOf reads as AnyOn.
    if (policy < policyNames.size()) QabDictPut(dict, atom::P, makeName(atomOf(policyNames[policy])));
    const std::vector<QDOCG> distinct = withoutRepeats(groups);
    // A single distinct group is entered directly and several as an array; groupsOf reads both
    // forms. The groups A, A give just A. With no groups there is no OCGs entry.
    if (!distinct.empty())
        QabDictPut(dict, atom::OCGs, distinct.size() == 1 ? distinct.front()->dict : makeGroupArray(doc, distinct));
    if (isArray(expression)) QabDictPut(dict, "VE"_atom, expression);
    return optionalContentOf(doc).obtainMembership(dict);
}

// The order of the groups counts: a request for A, B does not match a membership of B, A.
bool QDOCMDMatch(QabObj membership, std::span<const QDOCG> groups, uint8_t policy, QabObj expression) {
    return isDict(membership) && policyOf(membership) == policy &&
           QabObjEqual(get(membership, "VE"_atom), expression) && std::ranges::equal(groupsOf(membership), groups);
}

/// States under which a membership without a visibility expression is visible.
std::vector<GroupState> QDOCMDSolveStates(QabObj membership) {
    // A missing P is solved as AllOn although policyOf reads it as AnyOn. All groups on satisfies
    // that policy too.
    const uint8_t policy = has(membership, atom::P) ? policyOf(membership) : uint8_t(QDOCMDAllOn);
    std::vector<GroupState> states;
    // AnyOn switches on the first group alone, so A, B gives A on and B off. AnyOff and AllOff
    // both switch all of them off.
    for (const QDOCG group : withoutRepeats(groupsOf(membership)))
        states.push_back({group, policy == QDOCMDAllOn || (policy == QDOCMDAnyOn && states.empty())});
    return states;
}

/// Gathers the states that all the memberships need. Stops and returns false where two of them disagree.
bool mergeStates(std::span<const QDOCMD> memberships, std::vector<GroupState>& merged) {
    std::unordered_map<QDOCG, bool> needed;
    for (const QDOCMD membership : memberships) {
        for (const GroupState state : QDOCMDSolveStates(membership->dict)) {
            const auto [earlier, isNew] = needed.try_emplace(state.group, state.on);
            // try_emplace keeps the state that was needed first. If one membership needs A and B
            // on and the next needs B off, this returns false with A and B on already in `merged`.
            if (earlier->second != state.on) return false;
            if (isNew) merged.push_back(state);
        }
    }
    return true;
}

}  // namespace

std::vector<QDOCG> groupsOf(QabObj membership) {
    // Anything but a membership dictionary is taken as the members themselves, which lets a group
    // dictionary or a bare array be passed.
    const QabObj members = isMembershipDict(membership) ? get(membership, atom::OCGs) : membership;
    if (const QDOCG group = QDOCGGetFromQabObj(members)) return {group};
    return QDOCGListFromQabArray(members);
}

uint8_t policyOf(QabObj membership) {
    const auto name = isMembershipDict(membership) ? getName(membership, atom::P) : std::nullopt;
    // The position in the table is the code, so AnyOff gives 2. A missing or unknown name falls
    // back to AnyOn, and so does a group dictionary.
    const auto found = std::ranges::find(policyNames, atomName(name.value_or(QUAtomNull)));
    return found == policyNames.end() ? uint8_t(QDOCMDAnyOn) : uint8_t(found - policyNames.begin());
}

std::optional<QabObj> expressionOf(QabObj membership) {
    // An entry that is not an array counts as no expression.
    return isMembershipDict(membership) ? getArray(membership, "VE"_atom) : std::nullopt;
}

}  // namespace nimbrel

using namespace nimbrel;

QDOCMD QDOCMDCreate(QDDoc doc, const QDOCG* groups, uint8_t policy) {
    return guarded([&] {
        require(doc != nullptr);
        QDOCMD membership = nullptr;
        // An empty list gives null without an error. This makes a new dictionary without looking
        // for an equal one, unlike QDOCMDFindOrCreate.
        if (!entriesOf(groups).empty())
            failingAsInvalidObject([&] { membership = QDOCMDNew(doc, entriesOf(groups), policy, nullObj); });
        return membership;
    });
}

QDOCMD QDOCMDFindOrCreate(QDDoc doc, const QDOCG* groups, uint8_t policy) {
    return QDOCMDFindOrCreateEx(doc, groups, policy, nullObj);
}

QDOCMD QDOCMDFindOrCreateEx(QDDoc doc, const QDOCG* groups, uint8_t policy, QabObj expression) {
    return guarded([&]() -> QDOCMD {
        const OptionalContent& content = optionalContentOf(doc);
        const auto members = entriesOf(groups);
        // With neither groups nor an expression there is nothing to find or make.
        if (members.empty() && isNull(expression)) return nullptr;
        return valueOr<QDOCMD>(nullptr, [&] {
            // Searches from the end of the list, so of several equal memberships the one added
            // last is returned.
            for (const auto& known : std::views::reverse(content.memberships()))
                if (QDOCMDMatch(known->dict, members, policy, expression)) return known.get();
            return QDOCMDNew(doc, members, policy, expression);
        });
    });
}

QDOCMD QDOCMDGetFromQabObj(QabObj dict) {
    if (!isMembershipDict(dict) && !isGroupDict(dict)) return nullptr;
    // A group dictionary gets a membership record as well and reads as the membership of that
    // group.
    return valueOr<QDOCMD>(nullptr, [&] { return optionalContentOf(owningDocument(dict)).obtainMembership(dict); });
}

QabObj QDOCMDGetQabObj(QDOCMD membership) {
    return guarded([&] { return recordOf(membership).dict; });
}

QDDoc QDOCMDGetQDDoc(QDOCMD membership) {
    return guarded([&] { return recordOf(membership).doc; });
}

QDOCG* QDOCMDGetOCGs(QDOCMD membership) {
    // Null stands for no groups here, not a list with just a terminator.
    return guarded([&] { return listForHostOrNull(groupsOf(recordOf(membership).dict)); });
}

uint8_t QDOCMDGetVisPolicy(QDOCMD membership) {
    return guarded([&] { return policyOf(recordOf(membership).dict); });
}

QUBool QDOCMDGetVisibilityExpression(QDOCMD membership, QabObj* expression) {
    return guarded([&] {
        const auto found = expressionOf(recordOf(membership).dict);
        // The host's variable keeps its value when there is no expression. It may pass null just
        // to ask whether there is one.
        if (found && expression) *expression = *found;
        return found.has_value();
    });
}

QUBool QDOCMDsMakeContentVisible(const QDOCMD* memberships, QDOCContext context) {
    return valueOr(false, [&] {
        const auto listed = entriesOf(memberships);
        // Expressions are not solved, so a single one among the memberships ends the call before
        // any state is changed.
        if (std::ranges::any_of(listed, [](QDOCMD membership) { return expressionOf(membership->dict).has_value(); }))
            return false;
        std::vector<GroupState> states;
        const bool consistent = mergeStates(listed, states);
        // The states gathered before a disagreement are set as well, so a false result can come
        // with changed states.
        announceAndSetStates(context, states);
        return consistent;
    });
}
