// Builds cross-reference streams (ISO 32000-1, 7.5.8) and trailers.
#pragma once

#include "objects/access.h"
#include "save/body_writer.h"

namespace nimbrel {

struct XrefStreamRow {
    enum Type : uint8_t { Free, Plain, Packed };

    uint32_t number;
    Type type;
    /// The next free number, the offset, or the number of the object stream.
    uint32_t place;
    /// The generation, or the index in the object stream.
    uint32_t detail;
};

using XrefStreamRows = std::vector<XrefStreamRow>;

/// A row for each number from `first` up to `end`, but for long runs of free ones; the other free ones form a list.
XrefStreamRows rowsOfRange(const Placements& placements, uint32_t first, uint32_t end);

/// The rows of an update: objects that were written or destroyed.
XrefStreamRows rowsOfUpdate(QabDoc objects, const Placements& placements, uint32_t headerOffset);

/// `rows` are in the order of their numbers. `trailer` holds the further entries of the dictionary, or is null.
FileStream QDXRefStmBuild(QabDoc objects, const XrefStreamRows& rows, uint32_t size, QabObj trailer = nullObj);

/// A dictionary of the entries whose value is not null. It takes over direct values, but copies those of Root, Info and
/// Encrypt, which stay the document's.
TemporaryObj makeTrailer(QabDoc objects, std::initializer_list<DictPair> entries);

}  // namespace nimbrel
