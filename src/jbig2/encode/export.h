// The three forms in which an encoded page is written.
#pragma once

#include <span>

#include "jbig2/encode/context.h"
#include "jbig2/encode/segments.h"

namespace nimbrel::jbig2 {

/// Writes through the caller's procedure, and throws the given failure when that takes less than it is offered.
struct JB2_Write_Data {
    JB2_Write_Proc procedure;
    void* data;
    const JB2_Message& log;
    uint32_t offset = 0;

    void write(std::span<const uint8_t> bytes, Failure onFailure = {cJB2_Write_Failed});
    void writeNumber(uint32_t value, size_t width, Failure onFailure);
    [[gnu::format(printf, 2, 3)]] void print(const char* format, ...);
};

void JB2_Export_JBIG2_File(const JB2_File& file, JB2_Write_Data& out);
void JB2_Export_Stream_For_PDF(const JB2_File& file, JB2_Write_Data& out);
void JB2_Export_PDF_File(const JB2_File& file, JB2_Write_Data& out);

}  // namespace nimbrel::jbig2
