// Stream objects: where their data lie and how they are protected there.
#pragma once

#include "objects/crypt.h"
#include "objects/sources.h"
#include "support/bytes.h"

namespace nimbrel {

/// The body of a stream object. The length of its data is the dictionary's Length.
struct QabStreamSource {
    enum class Storage : uint8_t {
        AsInFile,   ///< read from a PDF file, so the dictionary and the Encrypt dictionary decide
        Clear,      ///< made through the interface
        Encrypted,  ///< made through the interface, and kept under the document's stream cipher
    };

    QabObj dictionary{};
    QUFile file = nullptr;
    uint32_t position = 0;
    /// Whose key the data are under. It travels with the data when another stream takes them over.
    ObjectId keyOwner;
    Storage storage = Storage::AsInFile;

    /// Data made through the interface never need the Crypt filter that their dictionary may name.
    bool madeByCaller() const { return storage != Storage::AsInFile; }
};

/// Throws unless `stream` is a stream.
QabStreamSource QabStreamGetSource(QabObj stream);

/// The selected cipher for reading the stored bytes. Null if they are in the clear (no key, a
/// cross-reference stream, exempt metadata) or left to a leading Crypt filter.
CryptContextPtr streamDecryptor(QabObj stream);

/// The Name of a leading Crypt filter, which defaults to Identity; nullopt without such a filter.
std::optional<QUAtom> leadingCryptFilter(QabObj stream);

/// Takes a leading Crypt filter and its parameters out of a direct copy of a stream's dictionary.
void removeLeadingCryptFilter(QabObj dict);

/// The mode that gives a stream's own bytes, still encoded but free of all encryption that can be undone.
QabOpenMode storedDataMode(QabObj stream);

bool isCatalogMetadata(QabObj stream);

/// Whether the stream is the catalog's metadata in a file whose handler brings its own cipher, which never sees those.
bool isLeftAloneByHandler(const CryptState& state, QabObj stream);

/// Whether `keyword` stands at `offset`, after any line ends.
bool QabFileMatchKeywordAt(QUFile file, uint64_t offset, std::string_view keyword);

/// The offset of the next occurrence of `text` at or after `start`.
std::optional<uint64_t> findInFile(QUFile file, uint64_t start, std::string_view text);

/// The number of bytes from `start` to the line end before the next "endstream"; nullopt if there is none.
std::optional<uint32_t> QabStreamFindEndstream(QUFile file, uint32_t start);

/// The number of bytes that the stream delivers in that mode, counted up to the first error.
uint32_t QabStreamMeasure(QabObj stream, QabOpenMode mode);
inline uint32_t QabStreamGetDecodedLength(QabObj stream) { return QabStreamMeasure(stream, QabOpenDecoded); }

/// The decoded data. Throws if they cannot be read or exceed the limit for data held in memory.
Bytes QabStreamReadAll(QabObj stream);

/// QabNewStream for data that are to be kept under the key of another object.
QabObj QabNewStreamEx(QabDoc doc, Stream& source, bool encode, QabObj dict, QabObj parms, int32_t length = -1,
                      std::optional<ObjectId> keyOwner = {});

/// Gives `destination` the data of `source`, a stream of the same document, and a copy of its dictionary.
void QabStreamCopySource(QabObj destination, QabObj source);

/// Data that were slow to decode, which a document keeps until the stream changes or room runs out.
struct CachedStreamData {
    std::shared_ptr<const Bytes> stored;
    /// Differs from the stored size when the data are kept compressed.
    uint32_t decodedLength = 0;
    /// The stream, its parameters and whatever else they were decoded with.
    Sources sources;
};

std::optional<CachedStreamData> QabStmCacheLookup(QabObj stream);
void QabStmCacheAdd(QabObj stream, CachedStreamData data);

}  // namespace nimbrel
