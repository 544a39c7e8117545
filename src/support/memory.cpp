#include "support/memory.h"

#include <cstdlib>
#include <cstring>
#include <new>

void* QUmalloc(uint32_t size) { return std::calloc(size ? size : 4, 1); }
void* QUrealloc(void* block, uint32_t size) { return std::realloc(block, size); }
void QUfree(void* block) { std::free(block); }

namespace nimbrel {

void* blockForHost(size_t size) {
    void* const block = size <= UINT32_MAX ? QUmalloc(uint32_t(size)) : nullptr;
    return block ? block : throw std::bad_alloc();
}

char* copyForHost(std::string_view bytes) {
    auto* copy = allocateForHost<char>(bytes.size() + 4);
    bytes.copy(copy, bytes.size());
    return copy;
}

int32_t copyToBuffer(std::string_view text, char* buffer, int64_t size) {
    if (!buffer || size < 1) return 0;
    const size_t length = text.copy(buffer, size - 1);
    buffer[length] = '\0';
    return int32_t(length);
}

void copyAtMost(const void* data, size_t size, void* buffer, int32_t room) {
    if (buffer && room > 0 && size > 0) std::memcpy(buffer, data, std::min<size_t>(size, room));
}

int32_t copyOrMeasure(std::string_view bytes, char* buffer, int64_t size) {
    return int32_t(buffer && size > 0 ? bytes.copy(buffer, size) : bytes.size());
}

}  // namespace nimbrel
