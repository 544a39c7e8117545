// Linearized files that are read while they arrive.
#pragma once

#include <nimbrel/objects.h>

#include "support/files/prefetch.h"

#include <vector>

namespace nimbrel {

/// The linearization dictionary of a file opened with QabDocOpenRemote (ISO 32000-1, F.2).
struct Linearization {
    uint32_t fileLength = 0;       // L
    uint32_t hintOffset = 0;       // H
    uint32_t hintLength = 0;       // H
    uint32_t firstPageObject = 0;  // O
    uint32_t firstPageEnd = 0;     // E
    uint32_t pageCount = 0;        // N
    uint32_t mainXrefOffset = 0;   // T
    QabObj hintStream{};
};

/// All zeros for a document that was opened in the ordinary way.
const Linearization& linearizationOf(QabDoc doc);

/// Sorts ranges, drops the empty ones and joins adjacent ones in pairs.
void QabByteRangesMerge(std::vector<ByteRange>& ranges);

/// Fetches data and rows of the main cross-reference table ahead of their use. False on any failure.
bool QabDocRequestByteRanges(QabDoc doc, std::vector<ByteRange> data, std::vector<ByteRange> xrefRows);

/// Fetches every cross-reference row and object that a file which is still arriving lacks.
void QabDocFetchAllObjects(QabDoc doc);

/// Reads the row of an entry that is marked RowUnread, with a few after it, and fetches their objects.
void fetchUnreadRow(QabDoc doc, uint32_t number);

}  // namespace nimbrel
