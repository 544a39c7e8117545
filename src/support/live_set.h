#pragma once

#include <memory>
#include <mutex>
#include <unordered_map>

namespace nimbrel {

/// Owns the records behind one kind of handle, so that a stale handle is recognised and shut-down frees the rest.
template <class Record>
class LiveSet {
public:
    Record* add(std::unique_ptr<Record> record) {
        const std::lock_guard lock(lock_);
        Record* handle = record.get();
        records_.emplace(handle, std::move(record));
        return handle;
    }

    bool contains(const Record* handle) const {
        const std::lock_guard lock(lock_);
        return records_.contains(handle);
    }

    /// Returns null for a handle that is not live.
    std::unique_ptr<Record> take(const Record* handle) {
        const std::lock_guard lock(lock_);
        auto node = records_.extract(handle);
        return node ? std::move(node.mapped()) : nullptr;
    }

    void clear() {
        Records doomed;
        const std::lock_guard lock(lock_);
        doomed.swap(records_);
    }

private:
    using Records = std::unordered_map<const Record*, std::unique_ptr<Record>>;

    mutable std::mutex lock_;
    Records records_;
};

}  // namespace nimbrel
