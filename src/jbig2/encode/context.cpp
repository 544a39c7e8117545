/*
 * Passes allocations, frees and messages on to the caller's procedures, and turns a refused
 * allocation into an exception.
 */
#include "jbig2/encode/context.h"

#include <cstdarg>
#include <cstdio>

namespace nimbrel::jbig2 {

void* JB2_Memory::do_allocate(size_t size, size_t) {
    // The procedure takes a 32-bit size, so a larger request fails rather than being cut short.
    void* block = size <= UINT32_MAX ? allocate_(uint32_t(size), allocateData_) : nullptr;
    if (!block) throw std::bad_alloc();
    return block;
}

void JB2_Memory::do_deallocate(void* block, size_t, size_t) {
    const int32_t status = free_(block, freeData_);
    if (freeStatus_ == 0) freeStatus_ = status;
}

void JB2_Message::report(JB2_Severity severity, const char* format, ...) const {
    if (!procedure) return;
    // Longer texts are cut to 1023 characters.
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    procedure(text, severity, data);
}

void JB2_Message::complain(JB2_Severity severity, const char* text) const {
    // Passed as an argument, so that a percent sign in the text is not read as a format.
    report(severity, "%s", text);
    report(severity, "%s", "");
}

}  // namespace nimbrel::jbig2
