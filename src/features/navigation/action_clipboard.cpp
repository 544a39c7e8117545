// Copying actions between documents, through the handlers of their subtypes.
#include <algorithm>
#include <ranges>

#include "features/navigation/action_handlers.h"
#include "objects/access.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

/// An action and all that its Next entries lead to.
struct ActionChain {
    /// Depth first, each once.
    std::vector<QDAction> actions;
    bool hasRepeats = false;
};

ActionChain chainOf(QDAction first) {
    ActionChain chain;
    VisitedSet visited;
    const auto isNew = [&](QabObj object) {
        const bool inserted = visited.insert(object);
        chain.hasRepeats |= !inserted;
        return inserted;
    };
    std::vector<QDAction> pending = {first};
    while (!pending.empty()) {
        const QDAction action = pending.back();
        pending.pop_back();
        if (!isNew(action)) continue;
        chain.actions.push_back(action);
        const QabObj next = isDict(action) ? get(action, atom::Next) : nullObj;
        if (lengthOf(next) > 0 && !isNew(next)) continue;
        const std::vector<QDAction> following = listOf(next);
        pending.insert(pending.end(), following.rbegin(), following.rend());
    }
    return chain;
}

/// Calls one procedure of the subtype's handler. The result is zero when there is no such handler or procedure.
template <class Result, class... Parameters>
Result callHandler(QUAtom subtype, HostProc<Result(QDActionHandler*, Parameters...)> QDActionHandler::*procedure,
                   Parameters... arguments) {
    QDActionHandler* handler = QDGetActionHandlerByType(subtype);
    return handler && handler->*procedure ? (handler->*procedure)(handler, arguments...) : Result();
}

bool canCopy(QDAction action) { return callHandler(QDActionGetSubtype(action), &QDActionHandler::CanCopy, action); }

/// The list is the host's until it gives it back.
QDActionClipboardData* QDActionCopyChain(QDAction first) {
    QDActionClipboardData* head = nullptr;
    ScopeExit discard([&] { QDActionDestroyClipboardData(head); });
    QDActionClipboardData** end = &head;
    for (const QDAction action : chainOf(first).actions) {
        const QUAtom subtype = QDActionGetSubtype(action);
        auto node = std::make_unique<QDActionClipboardData>();
        node->subtype = subtype;
        node->data = callHandler(subtype, &QDActionHandler::Copy, action);
        *end = node.release();
        end = &(*end)->next;
    }
    discard.dismiss();
    return head;
}

std::vector<QDActionClipboardData> nodesOf(const QDActionClipboardData* list) {
    std::vector<QDActionClipboardData> nodes;
    for (; list; list = list->next) nodes.push_back(*list);
    return nodes;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDActionCanCopy(QDAction action) {
    return valueOr(false, [&] {
        const ActionChain chain = chainOf(action);
        return !chain.hasRepeats && std::ranges::all_of(chain.actions, canCopy);
    });
}

QDActionClipboardData* QDActionCopy(QDAction action) {
    if (isNull(action)) return nullptr;
    using Chain = Owned<QDActionClipboardData*, QDActionDestroyClipboardData>;
    return valueOr(Chain(), [&] { return Chain(QDActionCopyChain(action)); }).release();
}

QUBool QDActionCanPaste(QDDoc doc, const QDActionClipboardData* data) {
    const auto canPaste = [&](const QDActionClipboardData& node) {
        return callHandler(node.subtype, &QDActionHandler::CanPaste, doc, node.data);
    };
    return valueOr(false, [&] { return data && std::ranges::all_of(nodesOf(data), canPaste); });
}

QDAction QDActionPaste(QDDoc doc, const QDActionClipboardData* data) {
    return guarded([&] {
        const std::vector<QDActionClipboardData> nodes = nodesOf(data);
        QDAction following = nullObj;
        for (const QDActionClipboardData& node : nodes | std::views::reverse) {
            const QDAction action = callHandler(node.subtype, &QDActionHandler::Paste, doc, node.data);
            if (isDict(action) && !isNull(following)) QabDictPut(action, atom::Next, following);
            following = action;
        }
        return following;
    });
}

void QDActionDestroyClipboardData(QDActionClipboardData* data) {
    for (std::unique_ptr<QDActionClipboardData> node(data); node; node.reset(node->next))
        attempt([&] { callHandler(node->subtype, &QDActionHandler::DestroyClipboardData, node->data); });
}
