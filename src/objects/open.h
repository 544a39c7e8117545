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

/// Moves the document to a file that it has just written with `header`, and to the key of that save.
void rebindToSource(QabDocRec& doc, const FileHeader& header);

}  // namespace nimbrel
