#pragma once

#include <numeric>

#include "jbig2/encode/context.h"

namespace nimbrel::jbig2 {

/// Sets of the numbers below a count. Each set is known by its lowest member.
class DisjointSets {
public:
    DisjointSets(size_t count, Memory memory) : parents_(count, memory) {
        std::iota(parents_.begin(), parents_.end(), 0);
    }

    uint32_t find(uint32_t member) {
        while (parents_[member] != member) member = parents_[member] = parents_[parents_[member]];
        return member;
    }

    /// False when the two were in one set already.
    bool join(uint32_t first, uint32_t second) {
        first = find(first);
        second = find(second);
        parents_[std::max(first, second)] = std::min(first, second);
        return first != second;
    }

private:
    Vector<uint32_t> parents_;
};

}  // namespace nimbrel::jbig2
