// Memory that a page may take again and again, since it gives it back.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nimbrel {

/// Pays for memory from the calling thread's budget while it is held (see work_budget.h).
class LentMemory {
public:
    explicit LentMemory(size_t bytes);
    ~LentMemory();
    LentMemory(const LentMemory&) = delete;
    LentMemory& operator=(const LentMemory&) = delete;

private:
    int64_t price_;
};

}  // namespace nimbrel
