#include "support/work_budget.h"

#include <algorithm>

#include "support/error.h"

namespace nimbrel {
namespace {

/// It starts as centuries of work.
thread_local int64_t unitsLeft = INT64_MAX;

}  // namespace

WorkBudget::WorkBudget(int64_t units) : withheld_(std::max(unitsLeft, units) - units) { unitsLeft -= withheld_; }

WorkBudget::~WorkBudget() { unitsLeft += withheld_; }

void countWork(int64_t units) noexcept { unitsLeft -= units; }

bool hasWorkLeft() noexcept { return unitsLeft >= 0; }

void spendWork(int64_t units) {
    countWork(units);
    require(hasWorkLeft(), error::TooComplex);
}

}  // namespace nimbrel
