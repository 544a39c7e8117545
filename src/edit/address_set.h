// A set of addresses that needs no block of memory for each.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace nimbrel {

/// A hash table in which an address that finds its slot taken lies in the next free one.
template <class T>
class AddressSet {
public:
    size_t size() const { return size_; }
    bool contains(const T* address) const { return address && slots_[slotOf(address)] == address; }

    /// The address must be new.
    void insert(T* address) {
        if (2 * (size_ + 1) > slots_.size()) resize(2 * slots_.size());
        slots_[slotOf(address)] = address;
        ++size_;
    }

    /// The address must be there.
    void erase(const T* address) {
        const size_t mask = slots_.size() - 1;
        size_t hole = slotOf(address);
        // Whatever could not lie in the hole because it was taken moves there, and leaves a hole itself.
        for (size_t next = (hole + 1) & mask; slots_[next]; next = (next + 1) & mask) {
            if (((next - homeOf(slots_[next])) & mask) < ((next - hole) & mask)) continue;
            slots_[hole] = slots_[next];
            hole = next;
        }
        slots_[hole] = nullptr;
        --size_;
        if (slots_.size() > fewestSlots && 16 * size_ < slots_.size()) resize(slots_.size() / 4);
    }

    template <class Visitor>
    void forEach(Visitor visit) const {
        for (T* address : slots_)
            if (address) visit(address);
    }

private:
    static constexpr size_t fewestSlots = 1024;

    size_t homeOf(const T* address) const {
        constexpr uint64_t goldenRatio = 0x9E3779B97F4A7C15;
        return reinterpret_cast<uintptr_t>(address) * goldenRatio >> (std::countl_zero(slots_.size()) + 1);
    }

    /// The slot of the address, or else the free one where it belongs.
    size_t slotOf(const T* address) const {
        size_t slot = homeOf(address);
        while (slots_[slot] && slots_[slot] != address) slot = (slot + 1) & (slots_.size() - 1);
        return slot;
    }

    void resize(size_t count) {
        const std::vector<T*> old = std::exchange(slots_, std::vector<T*>(count));
        for (T* address : old)
            if (address) slots_[slotOf(address)] = address;
    }

    std::vector<T*> slots_ = std::vector<T*>(fewestSlots);
    size_t size_ = 0;
};

}  // namespace nimbrel
