// Where the program's memory comes from. Faulting it in by small pages can take a third of a job's time, so it asks
// for huge ones, which the system gives where it has them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

/// Tunes the C heap, which is a host's business and not the library's.
void prepareHeap();

/// The bytes of one picture after another, in a mapping of their own.
class PixelMemory {
public:
    PixelMemory() = default;
    ~PixelMemory() { unmap(); }
    PixelMemory(const PixelMemory&) = delete;
    PixelMemory& operator=(const PixelMemory&) = delete;

    uint8_t* data() const { return room_.data(); }
    size_t size() const { return size_; }

    void assign(size_t size, uint8_t value);

private:
    void unmap();

    std::span<uint8_t> mapping_;
    std::span<uint8_t> room_;  ///< The part of the mapping that is on huge pages.
    size_t size_ = 0;
};
