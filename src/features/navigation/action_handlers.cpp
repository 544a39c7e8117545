#include "features/navigation/action_handlers.h"

#include <mutex>
#include <vector>

#include "support/atoms.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

/// Hands out copies of its list, so that no handler runs under the lock.
class QDActionHandlerRegistry {
public:
    using Handlers = std::vector<QDActionHandler*>;

    void add(QDActionHandler* handler) {
        const std::lock_guard lock(lock_);
        handlers_.push_back(handler);
    }

    Handlers list() {
        const std::lock_guard lock(lock_);
        return handlers_;
    }

    Handlers takeAll() {
        const std::lock_guard lock(lock_);
        return std::exchange(handlers_, {});
    }

private:
    std::mutex lock_;
    Handlers handlers_;
};

QDActionHandlerRegistry& registry() { return immortal<QDActionHandlerRegistry>(); }

}  // namespace

QDActionHandler* QDGetActionHandlerByType(QUAtom subtype) {
    if (subtype == atom::Empty || subtype == QUAtomNull) return nullptr;
    for (QDActionHandler* handler : registry().list())
        if (handler->GetType && valueOr(QUAtomNull, [&] { return handler->GetType(handler); }) == subtype)
            return handler;
    return nullptr;
}

void QDActionHandlerRegistryFin() {
    for (QDActionHandler* handler : registry().takeAll())
        if (handler->Destroy) attempt([&] { handler->Destroy(handler); });
}

}  // namespace nimbrel

using namespace nimbrel;

void QDRegisterActionHandler(QDActionHandler* handler) {
    guarded([&] {
        if (handler) registry().add(handler);
    });
}
