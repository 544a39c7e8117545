#include "support/work_budget.h"

#include <nimbrel/preferences.h>

#include <algorithm>
#include <utility>

#include "support/error.h"
#include "support/files/read_watch.h"
#include "support/held_memory.h"
#include "support/limits.h"
#include "support/work_meter.h"

namespace nimbrel {
namespace {

/// It starts as centuries of work.
thread_local int64_t unitsLeft = INT64_MAX;

/// How many budgets enclose each other.
thread_local int depth = 0;

/// The newest bound that content was lost to under the innermost budget; 0 for none.
thread_local QUErrorCode boundMet = 0;

}  // namespace

uint64_t limit::scaled(uint64_t bound) noexcept {
    const auto factor = uint64_t(QDGetPreference(QDPrefBoundFactor));
    uint64_t scaled;
    return factor == 0 || __builtin_mul_overflow(bound, factor, &scaled) ? UINT64_MAX : scaled;
}

WorkBudget::WorkBudget(int64_t units) : boundMetBefore_(std::exchange(boundMet, 0)) {
    const auto allowed = int64_t(std::min<uint64_t>(limit::scaled(units), INT64_MAX));
    withheld_ = std::max(unitsLeft, allowed) - allowed;
    unitsLeft -= withheld_;
    ++depth;
}

WorkBudget::~WorkBudget() {
    unitsLeft += withheld_;
    boundMet = boundMetBefore_;
    --depth;
}

void WorkBudget::check() const { raiseIf(boundMet); }

LentMemory::LentMemory(size_t bytes) : price_(int64_t(bytes) * cost::heldByte) { spendWork(price_); }

LentMemory::~LentMemory() { countWork(-price_); }

void rememberBound(QUErrorCode code) noexcept {
    if (isPassing(code) && depth > 0) boundMet = code;
}

void countWork(int64_t units) noexcept {
    // Memory may be given back by another thread than the one that has paid for it.
    if (__builtin_sub_overflow(unitsLeft, units, &unitsLeft)) unitsLeft = INT64_MAX;
}

int64_t workLeft() noexcept { return unitsLeft; }

bool hasMetBound() noexcept { return boundMet != 0; }

QUErrorCode newestBoundMet() noexcept { return boundMet; }

void restoreBoundMet(QUErrorCode code) noexcept { boundMet = code; }

bool hasWorkLeft() noexcept {
    if (unitsLeft >= 0) return true;
    rememberBound(error::TooComplex);
    return false;
}

void spendWork(int64_t units) {
    countWork(units);
    require(hasWorkLeft(), error::TooComplex);
}

}  // namespace nimbrel
