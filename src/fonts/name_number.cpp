/*
 * Keeps one row of flags for each kind, shared by the whole process; a constructor sets the first
 * clear flag and the destructor clears it again, both under one lock.
 */
#include "fonts/name_number.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

#include "support/ownership.h"

namespace nimbrel {
namespace {

struct TakenNumbers {
    std::mutex lock;
    std::array<std::vector<bool>, NameNumber::Kinds> ofKind;
};

TakenNumbers& takenNumbers() { return immortal<TakenNumbers>(); }

}  // namespace

NameNumber::NameNumber(Kind kind) : kind_(kind) {
    const std::lock_guard lock(takenNumbers().lock);
    std::vector<bool>& taken = takenNumbers().ofKind[kind];
    // With 0, 1 and 2 taken and 1 given back, the next number is 1, then 3.
    const auto free = std::ranges::find(taken, false);
    value_ = uint32_t(free - taken.begin());
    if (free == taken.end())
        taken.push_back(true);
    else
        *free = true;
}

NameNumber::~NameNumber() {
    const std::lock_guard lock(takenNumbers().lock);
    takenNumbers().ofKind[kind_][value_] = false;
}

}  // namespace nimbrel
