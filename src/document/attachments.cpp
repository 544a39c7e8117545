#include "document/attachments.h"

#include <algorithm>

namespace nimbrel {

void* Attachments::find(const void* type) const {
    const std::lock_guard lock(lock_);
    const auto slot = std::ranges::find(slots_, type, &Slot::type);
    return slot == slots_.end() ? nullptr : slot->value.get();
}

void Attachments::add(Slot slot) {
    const std::lock_guard lock(lock_);
    slots_.push_back(std::move(slot));
}

void Attachments::drop(const void* type) {
    // The value's destructor may use the other attachments, so it runs once the lock is free again.
    std::shared_ptr<void> value;
    const std::lock_guard lock(lock_);
    const auto slot = std::ranges::find(slots_, type, &Slot::type);
    if (slot == slots_.end()) return;
    value = std::move(slot->value);
    slots_.erase(slot);
}

std::vector<Attachments::Slot> Attachments::slots() const {
    const std::lock_guard lock(lock_);
    return slots_;
}

void Attachments::clear() {
    while (!slots_.empty()) drop(slots_.back().type);
}

void Attachments::objectsWillBeRenumbered() {
    const std::vector<Slot> all = slots();
    for (auto slot = all.rbegin(); slot != all.rend(); ++slot)
        if (!slot->follow) drop(slot->type);
}

void Attachments::objectsRenumbered(const ObjectRenumbering& renumbering) {
    for (const Slot& slot : slots())
        if (slot.follow) slot.follow(slot.value.get(), renumbering);
}

}  // namespace nimbrel
