// Code pages for plug-ins, which reach these functions through the "VariDadiver" table only.
// <nimbrel/table_slots.h> tells what they do.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel::codePageEntries {

int32_t QUUTF16ToMultiByte(uint32_t codePage, const void* text, int32_t length, char* result, int32_t size);
uint32_t QUGuessCodePageForBOMText(const void* text, int32_t length);
QUBool QUIsUnicodeBOM(const void* text, int32_t length);
int32_t QUMultiByteToUTF16BE(uint32_t codePage, const char* text, int32_t length, void* result, int32_t size);
uint32_t QUGuessCodePageForUnicode(const char16_t* text, int32_t length);
void QURankCodePagesForText(char16_t* text, int32_t length, uint32_t* pages, int32_t capacity, uint32_t preferred);
void QUCodePagesForUnits(char16_t* text, int32_t length, uint32_t* pages, uint32_t preferred);

}  // namespace nimbrel::codePageEntries
