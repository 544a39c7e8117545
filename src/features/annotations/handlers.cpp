/*
 * Keeps a process-wide map from annotation subtype to handler, with a mutex that registration,
 * lookup and clearing each take for themselves. An appearance request looks the handler up first
 * and calls it once the lock is released, so a handler may register or look up others from inside
 * that call. The map holds bare pointers and frees none, so a handler has to outlive its
 * registration.
 */
#include "features/annotations/handlers.h"

#include <mutex>
#include <unordered_map>

#include "objects/access.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

struct QDAnnotHandlerRegistry {
    std::mutex lock;
    std::unordered_map<QUAtom, QDAnnotHandler*> handlers;
};

}  // namespace

QabObj askHandlerForAppearance(QDAnnot annot, QUFixedRect* rect, uint32_t mode) {
    QDAnnotHandler* handler = QDGetAnnotHandlerByName(QDAnnotGetSubtype(annot));
    return handler && handler->GetAppearance ? handler->GetAppearance(handler, annot, rect, mode) : nullObj;
}

void QDAnnotHandlerRegistryFin() {
    auto& registry = immortal<QDAnnotHandlerRegistry>();
    const std::lock_guard lock(registry.lock);
    registry.handlers.clear();
}

}  // namespace nimbrel

using namespace nimbrel;

void QDRegisterAnnotHandler(QDAnnotHandler* handler) {
    guarded([&] {
        if (!handler || !handler->GetType) return;
        // The handler's own callback runs before the lock is taken.
        const QUAtom subtype = handler->GetType(handler);
        auto& registry = immortal<QDAnnotHandlerRegistry>();
        const std::lock_guard lock(registry.lock);
        // A later handler for the same subtype replaces the earlier one.
        registry.handlers[subtype] = handler;
    });
}

QDAnnotHandler* QDGetAnnotHandlerByName(QUAtom subtype) {
    auto& registry = immortal<QDAnnotHandlerRegistry>();
    const std::lock_guard lock(registry.lock);
    const auto found = registry.handlers.find(subtype);
    return found == registry.handlers.end() ? nullptr : found->second;
}
