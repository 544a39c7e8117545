// Blocks and buffers that belong to a host.
#pragma once

#include <nimbrel/memory.h>

#include <algorithm>
#include <span>
#include <string_view>
#include <type_traits>

namespace nimbrel {

/// A cleared block for the host to free with QUfree. Fails with out of memory rather than return null.
void* blockForHost(size_t size);

/// The same for `count` records.
template <class T>
T* allocateForHost(size_t count) {
    return static_cast<T*>(blockForHost(count * sizeof(T)));
}

/// A copy of a vector's elements for the host to free with QUfree, followed by `spare` cleared ones.
template <class Vector>
auto* arrayForHost(const Vector& values, size_t spare = 0) {
    auto* array = allocateForHost<typename Vector::value_type>(values.size() + spare);
    std::ranges::copy(values, array);
    return array;
}

/// An array that a host has passed; empty for null and for a count below 1.
template <class T>
std::span<T> hostArray(T* items, int32_t count) {
    return {items, items && count > 0 ? size_t(count) : 0};
}

/// A copy for the host to free with QUfree, followed by enough zeros to end a UTF-16 string.
char* copyForHost(std::string_view bytes);

/// Copies as much of the text as fits into a host's buffer and terminates it. Returns the bytes copied.
/// A null buffer or a size below 1 takes nothing.
int32_t copyToBuffer(std::string_view text, char* buffer, int64_t size);

/// Copies as many of the bytes as fit into a host's buffer, without a terminator, and returns their number.
/// Without a buffer, or with a size below 1, it returns their whole length.
int32_t copyOrMeasure(std::string_view bytes, char* buffer, int64_t size);

/// Copies as much of a record or a table as fits into a host's buffer, which may be null.
void copyAtMost(const void* data, size_t size, void* buffer, int32_t room);

/// Fills an out parameter, unless the host has passed null for it.
template <class T>
void setIfGiven(T* out, std::type_identity_t<T> value) {
    if (out) *out = value;
}

}  // namespace nimbrel
