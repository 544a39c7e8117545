// Stores streams with Flate that are uncompressed or use a weaker general filter. Images keep their codecs.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Does so for every stream that the document uses, but for the metadata and those that cannot be decoded.
void QabDocCompressStreamsForSave(QabDoc objects);

enum class Unfiltered { Leave, Compress };

/// Does so for the LZW streams among a page's Contents, and for the unfiltered ones if asked.
void QDSaveRecompressContents(QabObj contents, Unfiltered unfiltered);

/// A stream of Type Metadata and Subtype XML.
bool QabStreamIsXMLMetadata(QabObj object);

}  // namespace nimbrel
