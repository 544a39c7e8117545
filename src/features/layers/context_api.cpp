// The exported functions of contexts.

#include "features/layers/lists.h"
#include "features/layers/records.h"
#include "features/layers/visibility.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

// `change` runs between the two notifications. Both carry the same kind and detail, so a listener
// can pair them, and the second also gets the failure code.
template <class Change>
void announcing(QDOCContext context, uint8_t kind, const void* data, Change change) {
    // The notifications take a plain void pointer, so const is cast away to pass the detail on.
    // For QDOCStatesSet the detail is the host's own group list.
    void* const detail = const_cast<void*>(data);
    runAnnounced([&] { Notify_PDOCContextWillChange(context, kind, detail); }, change,
                 [&](QUErrorCode failure) { Notify_PDOCContextDidChange(context, kind, detail, failure); });
}

/// Every rule but the copy from another context, which creation and re-initialisation do differently.
void startStates(QDOCContextRec& context, uint8_t init, QDOCConfig config) {
    // QDOCInitFromContext fails here, so callers have to branch on it first. A null configuration
    // is refused for QDOCInitFromConfig and ignored for the two plain values.
    require(init == QDOCInitOff || init == QDOCInitOn || (init == QDOCInitFromConfig && config));
    if (init == QDOCInitFromConfig)
        context.startFrom(config);
    else
        context.setAll(init == QDOCInitOn);
}

/// `object` if it makes content optional, and otherwise the null object.
QabObj markOf(QabObj object) {
    // A group dictionary counts once its document has a record for it, whereas a membership
    // dictionary counts by itself.
    const bool optional = isMembershipDict(object) || (isGroupDict(object) && QDOCGGetFromQabObj(object));
    return optional ? object : nullObj;
}

// A state index means something only within one document, so a group of another document is
// refused instead of being mistaken for the group with the same index here.
size_t stateIndexIn(QDOCContext context, QDOCG group) {
    require(context && group && group->doc == context->doc);
    return group->stateIndex;
}

}  // namespace

// Splits the pairs into the parallel lists of the exported setter, so that internal changes are
// announced like those of hosts. A on and B off become the groups A, B, null and the values 1, 0.
void announceAndSetStates(QDOCContext context, std::span<const GroupState> states) {
    std::vector<QDOCG> groups;
    std::vector<QUBool> values;
    for (const auto [group, on] : states) {
        groups.push_back(group);
        values.push_back(on);
    }
    // The setter finds the end of both lists by this null. With no states the list is the null
    // alone, and the setter returns without announcing anything.
    groups.push_back(nullptr);
    QDOCContextSetOCGStates(context, groups.data(), values.data());
}

void QDOCContextPushOCDict(QDOCContext context, QabObj properties) {
    if (!context) return;
    require(context->takesMarks);
    // A membership that content has used is one that QDOCMDFindOrCreate can find.
    if (isMembershipDict(properties) && QabObjIsIndirect(properties)) QDOCMDGetFromQabObj(properties);
    // An object that makes nothing optional is still handed on, as the null object, so that the
    // caller can pair each push with a pop without looking at the properties.
    context->pushUnchanging(markOf(properties));
}

// Sets the hidden marks aside for the lifetime of this object, so that what is judged meanwhile
// starts from none. A null context is accepted, as in the other visibility functions here.
OwnVisibility::OwnVisibility(QDOCContext context) : context_(context) {
    if (context_) hiddenMarks_ = context_->exchangeHiddenMarks(0);
}

// Puts the earlier marks back and drops those counted meanwhile. Several such objects on one
// context therefore have to end in the reverse order of their making.
OwnVisibility::~OwnVisibility() {
    if (context_) context_->exchangeHiddenMarks(hiddenMarks_);
}

bool isXObjectShown(QDOCContext context, QabObj xobject) {
    if (!context) return true;
    // An object without an OC entry depends on the current content alone. The entry is not judged
    // at all when the current content is hidden.
    const auto entry = getDict(xobject, atom::OC);
    return context->showsCurrentContent() && (!entry || context->showsUnchanging(markOf(*entry)));
}

}  // namespace nimbrel

using namespace nimbrel;

// Making and freeing

QDOCContext QDDocGetOCContext(QDDoc doc) {
    return guarded([&] {
        OptionalContent& content = optionalContentOf(doc);
        // The groups are synced on each call before the context is handed out. The context comes
        // from the document's own OptionalContent and is not made for the caller.
        content.syncGroups();
        return content.context();
    });
}

// `source` is read only for QDOCInitFromContext, and `config` only for QDOCInitFromConfig. The new
// record stays in a unique_ptr until it is returned, so a refused `init` or a failed copy frees it
// again.
QDOCContext QDOCContextNew(uint8_t init, QDOCContext source, QDOCConfig config, QDDoc doc) {
    return guarded([&] {
        auto context = std::make_unique<QDOCContextRec>(doc, optionalContentOf(doc));
        if (init == QDOCInitFromContext)
            context->copyStatesAndSettings(recordOf(source));
        else
            startStates(*context, init, config);
        return context;
    });
}

QDOCContext QDOCContextNewWithInitialState(QDDoc doc) {
    return guarded([&] { return QDOCContextNew(QDOCInitFromConfig, nullptr, QDDocGetOCConfig(doc), doc); });
}

QDOCContext QDOCContextNewWithOCDisabled(QDDoc doc) {
    return guarded([&] {
        const QDOCContext context = QDOCContextNew(QDOCInitOn, nullptr, nullptr, doc);
        // Written straight into the new record, so no notification is sent, unlike in
        // QDOCContextSetOCDrawEnumType.
        context->drawType = QDOCDrawAll;
        return context;
    });
}

// The copy belongs to the same document as its source and takes over settings as well as states.
QDOCContext QDOCContextMakeCopy(QDOCContext context) {
    return guarded([&] { return QDOCContextNew(QDOCInitFromContext, context, nullptr, recordOf(context).doc); });
}

void QDOCContextInit(QDOCContext context, uint8_t init, QDOCContext source, QDOCConfig config) {
    guarded([&] {
        // The other ways to start are shared with QDOCContextNew. Starting from a context differs:
        // below, the on and off states are copied, but not the settings.
        if (init != QDOCInitFromContext) return startStates(recordOf(context), init, config);
        require(context && source);
        // All states are read from the source before the first is set. The groups asked about are
        // those of the context being changed.
        std::vector<GroupState> states;
        for (const QDOCG group : optionalContentOf(context->doc).groups())
            states.push_back({group, source->isOn(group)});
        announceAndSetStates(context, states);
    });
}

void QDOCContextFree(QDOCContext context) {
    // A context with any other owner is left alone, as is null.
    if (context && context->owner == ContextOwner::Host) delete context;
}

QDDoc QDOCContextGetQDDoc(QDOCContext context) {
    return guarded([&] { return recordOf(context).doc; });
}

// States

void QDOCContextGetOCGStates(QDOCContext context, const QDOCG* groups, QUBool* states) {
    guarded([&] {
        require(context != nullptr);
        if (!states) return;
        // One value is written for each group before the null, in list order and without a
        // terminator, so the host needs room for that many.
        for (const QDOCG group : entriesOf(groups)) *states++ = context->isOn(group);
    });
}

void QDOCContextSetOCGStates(QDOCContext context, const QDOCG* groups, const QUBool* states) {
    guarded([&] {
        require(context != nullptr);
        const auto listed = entriesOf(groups);
        // One group of this document is enough to go on. An empty or null list ends here without a
        // notification, and before `states` is required.
        if (std::ranges::none_of(listed, [&](QDOCG group) { return group->doc == context->doc; })) return;
        require(states != nullptr);

        announcing(context, QDOCStatesSet, groups, [&] {
            // Backwards, so that a group listed twice ends in its first state.
            std::vector<GroupState> changes;
            // The groups A, B, A with the states 1, 0, 0 become A off, B off, A on, so A ends on.
            // Testing before the decrement ends the loop at 0 without wrapping the unsigned index.
            for (size_t index = listed.size(); index-- > 0;) changes.push_back({listed[index], states[index] != 0});
            context->setStates(changes);
        });
    });
}

QUBool QDOCGGetCurrentState(QDOCG group, QDOCContext context) {
    return guarded([&] { return recordOf(context).isOn(group); });
}

void QDOCGSetCurrentState(QDOCG group, QDOCContext context, QUBool state) {
    // A list of one group, so a single change is checked and announced like a longer one. A null
    // group makes the list empty, and nothing is changed.
    const QDOCG groups[] = {group, nullptr};
    QDOCContextSetOCGStates(context, groups, &state);
}

QUBool QDOCGGetUserOverride(QDOCG group, QDOCContext context) {
    return guarded([&] {
        // An override is the presence of the group's state index in the context's set, separate
        // from whether the group is on.
        const size_t index = stateIndexIn(context, group);
        return context->userOverrides.contains(index);
    });
}

void QDOCGSetUserOverride(QDOCG group, QDOCContext context, QUBool overridden) {
    guarded([&] {
        // This touches neither the state of the group nor sends a notification.
        const size_t index = stateIndexIn(context, group);
        if (overridden)
            context->userOverrides.insert(index);
        else
            context->userOverrides.erase(index);
    });
}

void QDOCContextClearAllUserOverrides(QDOCContext) {}

// Settings

QUBool QDOCContextGetNonOCDrawing(QDOCContext context) {
    return guarded([&] { return recordOf(context).nonOCDrawing; });
}

void QDOCContextSetNonOCDrawing(QDOCContext context, QUBool shown) {
    guarded([&] {
        // Setting the value it already has announces nothing.
        if (recordOf(context).nonOCDrawing != shown)
            announcing(context, QDOCNonOCDrawingSet, nullptr, [&] { context->nonOCDrawing = shown; });
    });
}

uint8_t QDOCContextGetOCDrawEnumType(QDOCContext context) {
    return guarded([&] { return recordOf(context).drawType; });
}

void QDOCContextSetOCDrawEnumType(QDOCContext context, uint8_t type) {
    guarded([&] {
        // Types are compared as numbers, and QDOCDrawNone is the highest accepted. A higher one is
        // refused before anything is announced.
        require(type <= QDOCDrawNone);
        if (recordOf(context).drawType != type)
            announcing(context, QDOCDrawEnumTypeSet, nullptr, [&] { context->drawType = type; });
    });
}

QUAtom* QDOCContextGetIntent(QDOCContext context) {
    // No intents give null, not an empty list. Otherwise the list ends with 0, while those of
    // groups from readIntents end with QUAtomNull.
    return guarded([&] { return recordOf(context).intents.empty() ? nullptr : listForHost(context->intents); });
}

void QDOCContextSetIntent(QDOCContext context, const QUAtom* intents) {
    // Null leaves the intents as they are. A list that begins with its terminator is different: it
    // clears them.
    if (!intents) return;
    guarded([&] {
        require(context != nullptr);
        const auto names = intentsOf(intents);
        announcing(context, QDOCIntentSet, nullptr, [&] { context->intents.assign(names.begin(), names.end()); });
    });
}

// Visibility

void QDOCContextPushOCMD(QDOCContext context, QDOCMD membership) {
    if (!context) return;
    guarded([&] {
        require(context->takesMarks);
        // A null membership is pushed as the null object, so the host's later pop still has its
        // counterpart.
        context->push(membership ? membership->dict : nullObj);
    });
}

void QDOCContextPopOCMD(QDOCContext context) {
    if (!context) return;
    guarded([&] {
        require(context->takesMarks);
        context->pop();
    });
}

void QDOCContextResetOCMDStack(QDOCContext context) {
    if (context) context->clearStack();
}

// Without a context nothing is hidden.
QUBool QDOCContextContentIsVisible(QDOCContext context) { return !context || context->showsCurrentContent(); }

QUBool QDOCContextXObjectIsVisible(QDOCContext context, QabObj xobject) {
    if (!context) return true;
    return guarded([&] {
        const auto entry = getDict(xobject, atom::OC);
        // The same rule as in isXObjectShown, but judged with `shows` where that uses
        // `showsUnchanging`.
        return context->showsCurrentContent() && (!entry || context->shows(markOf(*entry)));
    });
}

QUBool QDOCMDIsCurrentlyVisible(QDOCMD membership, QDOCContext context) {
    return guarded([&] { return recordOf(context).shows(membership ? membership->dict : nullObj); });
}

QUBool QDOCMDsAreCurrentlyVisible(const QDOCMD* memberships, QDOCContext context) {
    return guarded([&] {
        // Stops at the first hidden membership. An empty or null list counts as visible.
        return std::ranges::all_of(entriesOf(memberships),
                                   [&](QDOCMD membership) { return QDOCMDIsCurrentlyVisible(membership, context); });
    });
}
