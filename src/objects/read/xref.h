// Reads cross-reference data (ISO 32000-1, 7.5.4 to 7.5.8). The document's lock must be held.
#pragma once

#include "objects/document_record.h"
#include "objects/marks.h"

namespace nimbrel {

constexpr uint32_t xrefRowSize = 20;

/// One table with its trailer, or one cross-reference stream. Its rows are not read yet.
struct XrefSection {
    /// The trailer, or the stream's dictionary.
    TemporaryObj trailer;
    std::vector<XrefSubsection> subsections;
    std::optional<QabStreamSource> stream;
    /// The file position behind `trailer`.
    uint64_t end = 0;

    /// An offset that the trailer holds; nullopt for 0 as for none.
    std::optional<uint32_t> offsetAt(QUAtom key) const;
};

/// Where the last keyword startxref before `searchEnd` stands.
std::optional<uint32_t> lastStartxref(QUFileRangeReader& reader, uint32_t searchEnd);

/// The offset that follows the last startxref before `searchEnd`; nullopt if there is no such keyword.
/// Throws if no integer follows it.
std::optional<uint32_t> QabFindStartxref(QUFileRangeReader& reader, uint32_t searchEnd);

/// Reads the table or stream at a position of `file`, which `reader` is on; throws if there is neither.
XrefSection readXrefSection(QabDocRec& doc, QUFile file, QUFileRangeReader& reader, uint64_t position);

struct XrefRow {
    enum Type { Ignored, Free, InUse };

    Type type = Ignored;
    uint32_t offset = 0;
    uint16_t generation = 0;
};

/// Reads a row of a table and the line end behind it.
XrefRow readXrefRow(Stream& reader);

enum class Sections { All, NewestTableOnly };

/// Fills the entries and the trailer of a document from the section at `offset` and those before it. The rows of
/// `known` sections are taken over.
void QabTrailerRead(QabDocRec& doc, uint32_t offset, Sections sections = Sections::All,
                    const KnownSections* known = nullptr);

/// Takes a value out of a trailer for the document to keep.
QabObj detachFromTrailer(QabObj trailer, QUAtom key);

/// Records where the wrapper of a rights-managed file ends.
void readWrapperOffset(QabDocRec& doc, const XrefSection& section);

/// Rebuilds the entries and the trailer by scanning the whole file; throws if it holds nothing usable.
void QabXrefRepairScan(QabDocRec& doc);

/// Where an object's header stands, by a scan of the whole file, which is made once; nullopt if there is none.
std::optional<uint32_t> scannedPosition(QabDocRec& doc, uint32_t number);

/// For an object that is loaded: whether the file has it, but elsewhere than its cross-reference row says, or damaged.
/// A save would take it for null.
bool isOutOfReach(QabDocRec& doc, QabObj object);
/// The numbers of all such objects, for when everything is loaded.
std::vector<uint32_t> objectsOutOfReach(QabDocRec& doc);
/// Whether an object that could not be loaded is found when the file is opened for repair.
bool isFoundByRepair(QabDocRec& doc, QabObj object);

/// Adds the members of the object streams that the repair has met. An encrypted file needs its key first.
void listScannedObjectStreams(QabDocRec& doc);

}  // namespace nimbrel
