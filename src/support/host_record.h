#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace nimbrel {

/// The first `size` bytes of a record that a host passes, and zeros for the fields behind them.
template <class Record>
Record recordFromHost(const Record& given, int64_t size) {
    Record record{};
    std::memcpy(&record, &given, size_t(std::clamp<int64_t>(size, 0, sizeof record)));
    return record;
}

}  // namespace nimbrel
