// Keeping the XMP packet in step with the Info dictionary.
#pragma once

#include <nimbrel/types.h>

#include <string_view>

namespace nimbrel {

/// Writes one entry, given as a PDF text string, into the properties that repeat it. Never throws.
void QDDocSyncInfoKeyToXMP(QDDoc doc, QUAtom key, std::string_view value);

/// At open: if a program that knew nothing of XMP changed the file last, the Info dictionary's strings hold over the
/// packet's. This does not count as a change of the document. Never throws.
void QDDocSyncXMPFromInfo(QDDoc doc);

}  // namespace nimbrel
