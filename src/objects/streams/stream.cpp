// What can be learnt about the data of a stream object without changing them.
#include "objects/streams/stream.h"

#include "objects/characters.h"
#include "objects/copy.h"
#include "objects/document_record.h"
#include "objects/marks.h"
#include "support/call_bounds.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

// Answers what other code asks about a stream object: where its bytes lie, which cipher or Crypt
// filter covers them, how long they are and what they decode to. The stream's body is copied out
// under a lock, so callers work on a snapshot. The choice of cipher and of open mode both depend
// on a leading Crypt filter and on whether the data came from a file or through the interface. Two
// searches work on the raw file to find where data end. The last part is the document's cache of
// decoded data, which serves a record only while its sources are unchanged.
constexpr size_t maxCachedBytes = 30 << 20;

QabObj firstOf(QabObj oneOrArray) { return isArray(oneOrArray) ? at(oneOrArray, 0) : oneOrArray; }

/// Takes the first item out of an entry that holds one or an array of them.
void removeFirst(QabObj dict, QUAtom key) {
    const std::vector<QabObj> items = listOf(get(dict, key));
    // Holds the old value until the remaining items have been copied out of it.
    const TemporaryObj old(get(dict, key));
    QabDictRemove(dict, key);
    // A lone item leaves no entry at all, while [Crypt FlateDecode] becomes the array
    // [FlateDecode].
    if (items.size() < 2) return;
    const QabDoc doc = documentOf(dict);
    const QabObj rest = makeArray(doc);
    for (const QabObj item : std::span(items).subspan(1)) append(rest, QabObjCopyDirect(doc, item));
    QabDictPut(dict, key, rest);
}

// Cross-reference streams are exempt in any case, the catalog's metadata only if the encryption
// settings say so.
bool isStoredInTheClear(QabDocRec& doc, QabObj stream) {
    if (getName(stream, atom::Type) == atom::XRef) return true;
    return !doc.fileCrypt.config.encryptMetadata && isCatalogMetadata(stream);
}

}  // namespace

QabStreamSource QabStreamGetSource(QabObj stream) {
    const LockedBody locked(stream);
    require(locked.as<QabStreamSource>(), error::ExpectedStream);
    return *locked.as<QabStreamSource>();
}

CryptContextPtr streamDecryptor(QabObj stream) {
    const QabStreamSource source = QabStreamGetSource(stream);
    QabDocRec& doc = *documentOf(stream);
    const DocLock lock(doc.lock);
    if (!doc.fileCrypt.active() || source.storage == QabStreamSource::Storage::Clear) return nullptr;
    // Applies to data still as in the file. Any leading Crypt filter, even Identity, takes over
    // from the stream cipher; without this the bytes would be decrypted twice. Data made through
    // the interface skip the test and go by their storage alone.
    if (!source.madeByCaller() && (leadingCryptFilter(stream) || isStoredInTheClear(doc, stream))) return nullptr;
    return selectedCipher(&doc, source.keyOwner, CryptMode::Read, CryptTarget::Stream);
}

std::optional<QUAtom> leadingCryptFilter(QabObj stream) {
    // Only the first filter counts, so a Crypt further back gives nullopt.
    if (!isName(firstOf(get(stream, atom::Filter)), atom::Crypt)) return std::nullopt;
    return getName(firstOf(get(stream, atom::DecodeParms)), atom::Name).value_or(atom::Identity);
}

void removeLeadingCryptFilter(QabObj dict) {
    // Without this test the first real filter would be removed, and the data could no longer be
    // decoded.
    if (!leadingCryptFilter(dict)) return;
    removeFirst(dict, atom::Filter);
    removeFirst(dict, atom::DecodeParms);
}

QabOpenMode storedDataMode(QabObj stream) {
    // No Crypt filter and an Identity one are treated alike, since neither adds a cipher of its
    // own.
    if (leadingCryptFilter(stream).value_or(atom::Identity) == atom::Identity) return QabOpenInternalDecrypted;
    if (QabStreamGetSource(stream).madeByCaller()) return QabOpenInternalDecrypted;
    QabDocRec& doc = *documentOf(stream);
    const DocLock lock(doc.lock);
    // Without a key the filter cannot be undone, so the bytes are given as they are stored.
    return doc.fileCrypt.key.empty() ? QabOpenInternalRaw : QabOpenCryptFilterOnly;
}

bool isCatalogMetadata(QabObj stream) {
    const QabDoc doc = QabObjGetDocOrNull(stream);
    // Looking at the type first keeps an object stream from asking for a catalog that lies inside it.
    return doc && getName(stream, atom::Type) != atom::ObjStm &&
           ObjKey(get(QabDocGetRoot(doc), atom::Metadata)) == ObjKey(stream);
}

bool isLeftAloneByHandler(const CryptState& state, QabObj stream) {
    return state.config.enabled && state.config.version == 0 && isCatalogMetadata(stream);
}

bool QabFileMatchKeywordAt(QUFile file, uint64_t offset, std::string_view keyword) {
    // The line ends and the keyword must fit into these 256 bytes together, or there is no match.
    std::array<uint8_t, 256> bytes;
    std::string_view text = asText(ByteView(bytes).first(readFileAt(file, offset, bytes)));
    while (!text.empty() && isLineEnd(text[0])) text.remove_prefix(1);
    return text.starts_with(keyword);
}

std::optional<uint64_t> findInFile(QUFile file, uint64_t start, std::string_view text) {
    std::array<uint8_t, 8192> block;
    // Blocks overlap by the length of `text`, so that a match across a border is found. For
    // "endstream" the step is 8183: a match at 8185 is cut off in the first block and stands at
    // index 2 of the second. The text must be shorter than a block, or the search would not
    // advance.
    for (uint64_t offset = start;; offset += block.size() - text.size()) {
        checkTime();
        const size_t count = readFileAt(file, offset, block);
        // The search is cut to `count`, because the rest of the block may still hold bytes of the
        // previous one.
        if (const size_t found = asText(block).substr(0, count).find(text); found != text.npos) return offset + found;
        if (count < block.size()) return std::nullopt;
    }
}

std::optional<uint32_t> QabStreamFindEndstream(QUFile file, uint32_t start) {
    const auto keyword = findInFile(file, start, "endstream");
    if (!keyword) return std::nullopt;
    const auto length = uint32_t(*keyword - start);
    std::array<uint8_t, 2> bytes;
    // At most two bytes, and fewer if the keyword follows sooner, so nothing before `start` is
    // taken for a line end.
    const auto tail = std::span(bytes).first(std::min<size_t>(length, bytes.size()));
    readFileAt(file, *keyword - tail.size(), tail);
    // One line end belongs to the keyword, not to the data. With 12 bytes before it, "\r\n" gives
    // 10, a single line end 11 and anything else 12.
    if (asText(tail) == "\r\n") return length - 2;
    return !tail.empty() && isLineEnd(tail.back()) ? length - 1 : length;
}

uint32_t QabStreamMeasure(QabObj stream, QabOpenMode mode) {
    StreamPtr data;
    attempt([&] {
        // Declared outside the lambda, so the position reached survives an error while skipping.
        // If opening fails, the result is 0.
        data = openStream(stream, mode);
        data->skip(UINT32_MAX);
    });
    return data ? uint32_t(data->position()) : 0;
}

Bytes QabStreamReadAll(QabObj stream) {
    const StreamPtr data = openStream(stream);
    Bytes bytes = data->readAll(limit::bufferBytes);
    // Reading stops at the limit without an error, so this tells data that just fit from data that
    // were cut off.
    require(data->peekByte() == Stream::End, error::OutOfMemory);
    return bytes;
}

std::optional<CachedStreamData> QabStmCacheLookup(QabObj stream) {
    const LockedBody locked(stream);
    if (!locked.as<QabStreamSource>()) return std::nullopt;
    const auto& cache = locked.doc().file.streamCache;
    const auto found = cache.find(handle::number(stream));
    // A record whose sources have changed is passed over but not erased here.
    const bool isKnown = found != cache.end() && found->second.sources.areUnchanged();
    return isKnown ? std::optional(found->second) : std::nullopt;
}

void QabStmCacheAdd(QabObj stream, CachedStreamData data) {
    const LockedBody locked(stream);
    if (!locked.as<QabStreamSource>()) return;
    auto& cache = locked.doc().file.streamCache;
    // The new data are not counted. With 29 MB held, another 10 MB are still added, and the next
    // call finds 39 MB and empties the cache first.
    size_t held = 0;
    for (const auto& [number, cached] : cache) held += cached.stored->size();
    // Readers share the data that they are using, so those outlive their records.
    if (held > maxCachedBytes) cache.clear();
    cache[handle::number(stream)] = std::move(data);
}

}  // namespace nimbrel

using namespace nimbrel;

QabObj QabStreamDict(QabObj stream) {
    return guarded([&] { return QabStreamGetSource(stream).dictionary; });
}

int32_t QabStreamLength(QabObj stream) {
    return guarded([&] {
        // This is what the dictionary states; the data are not measured.
        const QabObj length = get(QabStreamDict(stream), atom::Length);
        require(isInteger(length), error::ExpectedNumber);
        return *asInt(length);
    });
}

uint32_t QabStreamPos(QabObj stream) {
    // An offset in the file that holds the data, which is a temporary one once they have been
    // replaced.
    return guarded([&] { return QabStreamGetSource(stream).position; });
}
