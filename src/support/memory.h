// Blocks and buffers that belong to a host.
#pragma once

#include <nimbrel/memory.h>

#include <string_view>

namespace nimbrel {

/// A copy for the host to free with QUfree, followed by enough zeros to end a UTF-16 string.
char* copyForHost(std::string_view bytes);

/// Copies as much of the text as fits into a host's buffer and terminates it. Returns the bytes copied.
/// A null buffer or a size below 1 takes nothing.
int32_t copyToBuffer(std::string_view text, char* buffer, int64_t size);

}  // namespace nimbrel
