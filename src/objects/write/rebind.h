// Going on from a saved file without invalidating the handles that hosts and caches hold.
#pragma once

#include "objects/document_record.h"

namespace nimbrel {

/// Reads the cross-references of the source file, which a save has just written or extended with every object under its
/// own number, and takes on the key of that save. Loaded objects stay as they are. Those that the file lacks are gone,
/// but for the `retained` numbers, whose entries are kept whole. The document's lock must be held.
void rebindKeepingObjects(QabDocRec& doc, std::span<const uint32_t> retained);

/// The number of the indirect object that a direct one is in, at whatever depth, or 0 when it is in none. An indirect
/// object gives its own.
uint32_t numberOfHolder(QabObj object);

}  // namespace nimbrel
