// The caller's memory and message procedures, and how failures travel inside the encoder.
#pragma once

#include "jbig2/containers.h"
#include "jbig2/encode/encoder.h"

namespace nimbrel::jbig2 {

/// Thrown inside the encoder; the interface reports the message, if there is one, and returns the status.
struct Failure {
    JB2_Status status;
    const char* message = nullptr;
};

class JB2_Memory final : public std::pmr::memory_resource {
public:
    JB2_Memory(JB2_Alloc_Proc allocate, void* allocateData, JB2_Free_Proc free, void* freeData)
        : allocate_(allocate), allocateData_(allocateData), free_(free), freeData_(freeData) {}

    /// The first refusal of the free procedure, or 0. Freeing goes on regardless.
    int32_t freeStatus() const { return freeStatus_; }

private:
    void* do_allocate(size_t size, size_t alignment) override;
    void do_deallocate(void* block, size_t size, size_t alignment) override;
    bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

    JB2_Alloc_Proc allocate_;
    void* allocateData_;
    JB2_Free_Proc free_;
    void* freeData_;
    int32_t freeStatus_ = 0;
};

struct JB2_Message {
    JB2_Message_Proc procedure = nullptr;
    void* data = nullptr;

    [[gnu::format(printf, 3, 4)]] void report(JB2_Severity severity, const char* format, ...) const;
    /// Reports a warning or an error, and the empty text that ends it.
    void complain(JB2_Severity severity, const char* text) const;
};

}  // namespace nimbrel::jbig2
