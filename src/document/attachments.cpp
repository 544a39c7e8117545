#include "document/attachments.h"

#include <algorithm>

namespace nimbrel {

void* Attachments::find(const void* type) const {
    const std::lock_guard lock(lock_);
    const auto slot = std::ranges::find(slots_, type, &Slot::type);
    return slot == slots_.end() ? nullptr : slot->value.get();
}

void Attachments::drop(const void* type) {
    const std::lock_guard lock(lock_);
    const auto slot = std::ranges::find(slots_, type, &Slot::type);
    if (slot == slots_.end()) return;
    // The value's destructor may use the other attachments, so it runs once the list is in order again.
    const std::shared_ptr<void> value = std::move(slot->value);
    slots_.erase(slot);
}

void Attachments::clear() {
    const std::lock_guard lock(lock_);
    while (!slots_.empty()) drop(slots_.back().type);
}

void Attachments::objectsRenumbered(const ObjectRenumbering& renumbering) {
    const std::lock_guard lock(lock_);
    for (const Slot& slot : std::vector(slots_)) slot.tellOfRenumbering(slot.value.get(), renumbering);
}

}  // namespace nimbrel
