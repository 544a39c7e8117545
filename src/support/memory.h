// Blocks and buffers that belong to a host.
#pragma once

#include <nimbrel/memory.h>

#include <string_view>
#include <type_traits>

namespace nimbrel {

/// A copy for the host to free with QUfree, followed by enough zeros to end a UTF-16 string.
char* copyForHost(std::string_view bytes);

/// The same for a container of plain values.
template <class Values>
auto* arrayForHost(const Values& values) {
    using Value = typename Values::value_type;
    const std::string_view bytes(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(Value));
    return reinterpret_cast<Value*>(copyForHost(bytes));
}

/// Copies as much of the text as fits into a host's buffer and terminates it. Returns the bytes copied.
/// A null buffer or a size below 1 takes nothing.
int32_t copyToBuffer(std::string_view text, char* buffer, int64_t size);

/// Copies as many of the bytes as fit into a host's buffer, without a terminator, and returns their number.
/// Without a buffer, or with a size below 1, it returns their whole length.
int32_t copyOrMeasure(std::string_view bytes, char* buffer, int64_t size);

/// Fills an out parameter, unless the host has passed null for it.
template <class T>
void setIfGiven(T* out, std::type_identity_t<T> value) {
    if (out) *out = value;
}

}  // namespace nimbrel
