/* Buffered byte streams. A stream is used by one thread at a time. */
#ifndef NIMBREL_STREAMS_H
#define NIMBREL_STREAMS_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Stores up to `count` bytes in `buffer` and returns how many: fewer only at the end of the data. */
typedef NIMBREL_PROC(int32_t, QUStmProc, char* buffer, int32_t count, void* clientData);

/** Opens a stream over a block of memory, which is not copied and must outlive the stream. */
NIMBREL_API QUStm QUMemStmRdOpen(const void* data, uint32_t length);

/** Opens a stream over `file` from its current position to its end. Reading does not move the file,
 *  and closing the stream leaves it open. `bufferSize` is held between 4096 and 32000. */
NIMBREL_API QUStm QUFileStmRdOpen(QUFile file, uint16_t bufferSize);

/** Opens a stream whose bytes come from `procedure`, 1024 at a time. */
NIMBREL_API QUStm QUProcStmRdOpen(QUStmProc procedure, void* clientData);

/** Opens a stream that writes to `file`. Closing the stream leaves the file open. */
NIMBREL_API QUStm QUFileStmWrOpen(QUFile file);

/** Reads up to `itemSize * itemCount` bytes and returns the number of bytes read: fewer only at the
 *  end of the data, and 0 for a null stream. Raises what the underlying file or encoder raises. */
NIMBREL_API int32_t QUStmRead(void* buffer, int32_t itemSize, int32_t itemCount, QUStm stream);

/** Writes `itemSize * itemCount` bytes and returns the number of bytes written: 0 for a stream that
 *  was opened for reading. Raises what QUFileWrite raises. */
NIMBREL_API int32_t QUStmWrite(const void* buffer, int32_t itemSize, int32_t itemCount, QUStm stream);

/** Closes a stream and what it owns. Null is ignored. */
NIMBREL_API void QUStmClose(QUStm stream);

/** Parameters of the CCITTFaxDecode encoder, which always writes Group 4. */
typedef struct QUFaxEncodeParams {
    int32_t k;
    int32_t columns;
    QUBool blackIs1;
} QUFaxEncodeParams;

/** Parameters of the JBIG2Decode encoder. */
typedef struct QUJbig2EncodeParams {
    int32_t width;
    int32_t height;
    QUBool blackIs1; /**< Has no effect: 0 bits are black. */
} QUJbig2EncodeParams;

/** Parameters of the DCTDecode encoder. */
typedef struct QUImageEncodeParams {
    int32_t colors;
    int32_t rows;
    int32_t columns;
    QUAtom quality; /**< VeryLow, Low, Medium, High, VeryHigh, or a decimal number from 20 to 100. */
} QUImageEncodeParams;

/** Opens a stream that delivers the bytes of `source` encoded for `filter`; closing it leaves
 *  `source` open. For CCITTFaxDecode, JBIG2Decode and DCTDecode, `*params` points to the matching
 *  record above; FlateDecode, LZWDecode, RunLengthDecode, ASCII85Decode and ASCIIHexDecode take none.
 *  JPXDecode raises QUErrExpectedName, as no rate can be given. Any other atom returns null. */
NIMBREL_API QUStm QUStmCreateWithFilter(QUStm source, QUAtom filter, void* const* params);

NIMBREL_END_C

#endif
