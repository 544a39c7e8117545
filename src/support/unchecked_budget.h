#pragma once

#include "support/work_budget.h"

namespace nimbrel {

/// For work that loses nothing by ending early, because it is optional or fails as a whole. An enclosing budget never
/// hears of what it has gone on without. All other work takes a WorkBudget, and checks that at the end.
class UncheckedBudget {
public:
    explicit UncheckedBudget(int64_t units) : budget_(units) {}

private:
    WorkBudget budget_;
};

}  // namespace nimbrel
