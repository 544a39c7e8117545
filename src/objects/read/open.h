// The steps that the ways of opening a file share. The document's lock must be held.
#pragma once

#include "objects/document_record.h"

namespace nimbrel {

struct FileHeader {
    uint32_t offset = 0;
    PdfVersion version;
    /// The file starts with a linearization dictionary that still gives its length.
    bool linearized = false;
};

/// Looks for `marker` (null: "%PDF-") in about the first thousand bytes.
std::optional<FileHeader> QabDocProbeHeader(QUFile file, const char* marker);

/// Records the header and the length of the source file.
void adoptHeader(QabDocRec& doc, const FileHeader& header);

/// Those of the document's flags that follow from the header.
constexpr uint32_t headerFlags =
    docFlag::NewMajorVersion | docFlag::NewMinorVersion | docFlag::OldVersion | docFlag::Linearized;

/// Fills the empty entries and trailer from a source file that was just written with `header`.
void readSavedFile(QabDocRec& doc, const FileHeader& header, const KnownSections* known);

}  // namespace nimbrel
