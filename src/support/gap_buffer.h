// A sequence that is cheap to change at one place after the other, in whatever direction.
//
// Its room to grow lies where it was changed last, and not at its end. So an insertion or a removal moves only what is
// between the two places.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <utility>
#include <vector>

namespace nimbrel {

// The items before the gap lie at the start of the storage and the others at its end. With 5
// items, room for 8 and gap_ at 2, item 1 is at place 1 and item 3 at place 6. Indices are not
// checked.
template <class T>
class GapBuffer {
    template <class Buffer>
    class Iterator {
    public:
        using value_type = T;
        using difference_type = ptrdiff_t;

        Iterator() = default;
        // It holds an index and no address, so it survives growth and moves of the gap, but may
        // then stand for another item.
        Iterator(Buffer* buffer, size_t index) : buffer_(buffer), index_(index) {}

        auto& operator*() const { return (*buffer_)[index_]; }
        Iterator& operator++() {
            ++index_;
            return *this;
        }
        Iterator operator++(int) { return {buffer_, index_++}; }
        bool operator==(const Iterator&) const = default;

    private:
        Buffer* buffer_ = nullptr;
        size_t index_ = 0;
    };

public:
    using value_type = T;

    GapBuffer() = default;
    template <std::input_iterator Source>
    GapBuffer(Source first, Source last) {
        reserve(std::distance(first, last));
        std::copy(first, last, items_.get());
        size_ = gap_ = capacity_;
    }
    GapBuffer(const GapBuffer& other) : GapBuffer(other.begin(), other.end()) {}
    GapBuffer(GapBuffer&& other) noexcept { swap(other); }
    // The argument is already a copy or a moved value, so the swap cannot fail, and the old items
    // go with it.
    GapBuffer& operator=(GapBuffer other) noexcept {
        swap(other);
        return *this;
    }

    size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    T& operator[](size_t index) { return items_[placeOf(index)]; }
    const T& operator[](size_t index) const { return items_[placeOf(index)]; }
    T& front() { return (*this)[0]; }
    const T& front() const { return (*this)[0]; }
    T& back() { return (*this)[size_ - 1]; }

    auto begin() { return Iterator(this, 0); }
    auto end() { return Iterator(this, size_); }
    auto begin() const { return Iterator(this, 0); }
    auto end() const { return Iterator(this, size_); }

    // The item comes by value, so it may be a copy of one in this buffer although reserve replaces
    // the storage. Starting empty, the capacity goes to 4, 8, 16.
    void insert(size_t index, T item) {
        if (size_ == capacity_) reserve(std::max<size_t>(2 * size_, 4));
        moveGap(index);
        items_[gap_++] = std::move(item);
        ++size_;
    }
    void push_back(T item) { insert(size_, std::move(item)); }

    void erase(size_t index, size_t count = 1) {
        moveGap(index);
        // The items to remove now lie right behind the gap. Their address must be taken before
        // size_ shrinks, since that widens the gap over them. They are then overwritten to release
        // what they hold.
        T* const first = items_.get() + gap_ + gapLength();
        size_ -= count;
        for (size_t i = 0; i < count; ++i) first[i] = T();
    }

    void reserve(size_t capacity) {
        if (capacity <= capacity_) return;
        auto items = std::make_unique_for_overwrite<T[]>(capacity);
        T* const behindGap = items_.get() + gap_ + gapLength();
        std::move(items_.get(), items_.get() + gap_, items.get());
        // The gap grows in place, and gap_ stays. From 4 full places with gap_ at 1 to 8 places,
        // the last three items go to places 5 to 7.
        std::move(behindGap, items_.get() + capacity_, items.get() + capacity - (size_ - gap_));
        items_ = std::move(items);
        capacity_ = capacity;
    }

    std::vector<T> toVector() const {
        std::vector<T> items;
        items.reserve(size_);
        items.insert(items.end(), items_.get(), items_.get() + gap_);
        items.insert(items.end(), items_.get() + gap_ + gapLength(), items_.get() + capacity_);
        return items;
    }

private:
    size_t gapLength() const { return capacity_ - size_; }
    size_t placeOf(size_t index) const { return index < gap_ ? index : index + gapLength(); }

    // With 5 items, room for 8 and gap_ at 4, a move to 1 shifts places 1 to 3 to 4 to 6. The
    // ranges can overlap, so each direction needs its own order of moving. A full buffer has no
    // gap to shift, and only gap_ changes.
    void moveGap(size_t index) {
        T* const items = items_.get();
        const size_t length = gapLength();
        if (length > 0 && index < gap_)
            std::move_backward(items + index, items + gap_, items + gap_ + length);
        else if (length > 0)
            std::move(items + gap_ + length, items + index + length, items + gap_);
        gap_ = index;
    }

    void swap(GapBuffer& other) noexcept {
        std::swap(items_, other.items_);
        std::swap(size_, other.size_);
        std::swap(capacity_, other.capacity_);
        std::swap(gap_, other.gap_);
    }

    std::unique_ptr<T[]> items_;
    uint32_t size_ = 0, capacity_ = 0;
    /// How many items lie before the gap.
    uint32_t gap_ = 0;
};

}  // namespace nimbrel
