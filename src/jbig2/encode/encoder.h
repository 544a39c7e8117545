// The JBIG2 encoder (ITU-T T.88). It compresses one bilevel page, fed row by row.
//
// It stands on its own: memory, messages and output go through the caller's procedures, and every call returns a
// status instead of raising. The order is Start, Set_Property, Line for each row, End, Export_Document, Document_End.
#pragma once

#include <cstdint>

namespace nimbrel {

struct JB2_Compression;
struct JB2_Document;

enum JB2_Status : int32_t {
    cJB2_OK = 0,
    cJB2_Bad_Handle = -1,
    cJB2_No_Alloc_Proc = -2,
    cJB2_No_Free_Proc = -3,
    cJB2_Out_Of_Memory = -5,
    cJB2_Nothing_To_Free = -6,
    cJB2_Null_Argument = -7,
    cJB2_Unknown_Key = -8,
    cJB2_Bad_Value = -11,
    cJB2_Write_Failed = -12,
    cJB2_Segment_Access_Failed = -13,
    cJB2_Bad_Export_Format = -18,
    cJB2_Bad_Segment = -19,
    cJB2_Properties_Locked = -20,
    cJB2_Not_Finished = -21,
    cJB2_Unsupported = -22,
    cJB2_Bad_Huffman_Table = -24,
    cJB2_Misuse = -500,
};

enum JB2_Severity : uint32_t { cJB2_Message_Info = 1, cJB2_Message_Warning = 11, cJB2_Message_Error = 91 };

enum JB2_Property : uint32_t {
    cJB2_Prop_Width = 11,
    cJB2_Prop_Height = 12,
    cJB2_Prop_X_Resolution = 13,  ///< Pixels per metre.
    cJB2_Prop_Y_Resolution = 14,
    cJB2_Prop_Bitmap_Coder = 30,
    cJB2_Prop_Generic_Template = 40,  ///< 0 to 3.
    cJB2_Prop_Text_Template = 41,     ///< 0 to 3, for the bitmaps of symbols.
    cJB2_Prop_Symbol_Matching = 50,
    cJB2_Prop_Matching_Quality = 51,  ///< 0 to 10, for lossy matching by classes.
    cJB2_Prop_Encoding_Mode = 60,
};

inline constexpr uint32_t cJB2_Coder_MMR = 10, cJB2_Coder_Arithmetic = 20;
inline constexpr uint32_t cJB2_Matching_None = 0, cJB2_Matching_Classes = 1, cJB2_Matching_Dictionary = 2;
inline constexpr uint32_t cJB2_Encoding_Lossless = 0, cJB2_Encoding_Lossy = 1;

enum JB2_Export_Format : uint32_t {
    cJB2_Export_Format_JBIG2_File = 10,
    cJB2_Export_Format_PDF_File = 20,
    cJB2_Export_Format_Stream_For_PDF = 100,  ///< The data of a JBIG2Decode stream that needs no globals.
};

using JB2_Alloc_Proc = void* (*)(uint32_t size, void* data);
using JB2_Free_Proc = int32_t (*)(void* block, void* data);
/// An empty text of the same severity follows each warning and error.
using JB2_Message_Proc = void (*)(const char* text, uint32_t severity, void* data);
/// Returns the number of bytes written. The offsets are consecutive from 0.
using JB2_Write_Proc = uint32_t (*)(const uint8_t* bytes, uint32_t offset, uint32_t count, void* data);

/// `message` may be null.
int32_t JB2_Compress_Start(JB2_Compression** handle, JB2_Alloc_Proc allocate, void* allocateData, JB2_Free_Proc free,
                           void* freeData, JB2_Message_Proc message, void* messageData);

/// Properties are locked by the first row.
int32_t JB2_Compress_Set_Property(JB2_Compression* handle, uint32_t key, uint32_t value);

/// Takes the next row, top first, with 1 for black and the leftmost pixel in the highest bit. The last row encodes
/// the page.
int32_t JB2_Compress_Line(JB2_Compression* handle, const uint8_t* row);

/// Always frees the handle. Makes a document, if one is asked for, only of a page that was encoded whole.
int32_t JB2_Compress_End(JB2_Compression** handle, JB2_Document** document);

int32_t JB2_Document_Export_Document(JB2_Document* document, JB2_Write_Proc write, void* writeData, uint32_t format);

int32_t JB2_Document_End(JB2_Document** document);

}  // namespace nimbrel
