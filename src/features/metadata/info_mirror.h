// Keeping the XMP packet in step with the Info dictionary.
#pragma once

#include <nimbrel/types.h>

#include <span>

#include "features/metadata/document_xmp.h"

namespace nimbrel {

/// Writes the strings of the Info dictionary that differ from those that it had before into the properties that repeat
/// them. False if nothing has changed. Does not announce it.
bool mirrorChangedInfo(QDDoc doc, DocumentXmp& xmp, std::span<const DictPair> before);

/// At open: if a program that knew nothing of XMP changed the file last, the Info dictionary's strings hold over the
/// packet's. This does not count as a change of the document. Never throws.
void QDDocSyncXMPFromInfo(QDDoc doc);

}  // namespace nimbrel
