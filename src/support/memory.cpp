#include "support/memory.h"

#include <cstdlib>

#include "support/error.h"

void* QUmalloc(uint32_t size) { return std::calloc(size ? size : 4, 1); }
void* QUrealloc(void* block, uint32_t size) { return std::realloc(block, size); }
void QUfree(void* block) { std::free(block); }

namespace nimbrel {

char* copyForHost(std::string_view bytes) {
    auto* copy = static_cast<char*>(std::calloc(bytes.size() + 4, 1));
    require(copy, error::OutOfMemory);
    bytes.copy(copy, bytes.size());
    return copy;
}

int32_t copyToBuffer(std::string_view text, char* buffer, int64_t size) {
    if (!buffer || size < 1) return 0;
    const size_t length = text.copy(buffer, size - 1);
    buffer[length] = '\0';
    return int32_t(length);
}

int32_t copyOrMeasure(std::string_view bytes, char* buffer, int64_t size) {
    return int32_t(buffer && size > 0 ? bytes.copy(buffer, size) : bytes.size());
}

}  // namespace nimbrel
