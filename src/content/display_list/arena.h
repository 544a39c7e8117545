#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <span>
#include <type_traits>
#include <vector>

namespace nimbrel {

/// Memory for many small values that need no destructor and are all freed at once.
class Arena {
public:
    template <class T>
    T& make() {
        static_assert(std::is_trivially_destructible_v<T>);
        return *std::construct_at(static_cast<T*>(allocate(sizeof(T), alignof(T))));
    }

    /// The elements are not initialised.
    template <class T>
    std::span<T> makeArray(size_t count) {
        static_assert(std::is_trivially_copyable_v<T>);
        return {static_cast<T*>(allocate(count * sizeof(T), alignof(T))), count};
    }

    template <class T>
    std::span<const T> copy(std::span<const T> values) {
        const std::span<T> copied = makeArray<T>(values.size());
        std::ranges::copy(values, copied.begin());
        return copied;
    }

    /// The bytes of all blocks.
    size_t size() const { return size_; }
    bool spansSeveralBlocks() const { return blocks_.size() > 1; }

    /// Forgets all values, and keeps the newest block for the next ones.
    void clear();

private:
    struct BlockRelease {
        size_t size = 0;
        void operator()(std::byte* bytes) const noexcept;
    };
    using Block = std::unique_ptr<std::byte[], BlockRelease>;

    void* allocate(size_t bytes, size_t alignment) {
        size_t offset = (used_ + alignment - 1) & ~(alignment - 1);
        if (offset + bytes > capacity_) [[unlikely]] {
            addBlock(bytes);
            offset = 0;
        }
        used_ = offset + bytes;
        return block_ + offset;
    }

    void addBlock(size_t atLeast);

    std::vector<Block> blocks_;
    std::byte* block_ = nullptr;
    size_t used_ = 0;
    size_t capacity_ = 0;
    size_t size_ = 0;
};

}  // namespace nimbrel
