// The document information dictionary.
#pragma once

#include <nimbrel/types.h>

#include <array>

namespace nimbrel {

/// Whether a repair finds an Info dictionary that could not be read.
bool isInfoLost(QDDoc doc);

/// The trailer's Info dictionary, which is made when there is none. Fails if that would replace one that is lost.
QabObj obtainInfoDict(QDDoc doc);

/// Unlike QabDocGetInfoDict, this makes none: the result may be any object.
QabObj existingInfoDict(QDDoc doc);

/// A new identifier, from the time and the path and length of the file, which may be null.
std::array<uint8_t, 16> makeFileID(QUFile file);

}  // namespace nimbrel
