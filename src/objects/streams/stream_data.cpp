// Making streams and replacing their data, which go to the document's temporary file.
#include "objects/copy.h"
#include "objects/document_record.h"
#include "objects/marks.h"
#include "objects/streams/stream_open.h"
#include "objects/write/writer.h"
#include "support/call_bounds.h"
#include "support/files/protected_files.h"

namespace nimbrel {
namespace {

/// The bytes to store: all of `source`, or with `encode` up to `length` of them through the encoders.
StreamPtr openDataToStore(Stream& source, bool encode, QabObj filter, QabObj parms, int32_t length) {
    if (!encode) return borrow(source);
    StreamPtr encoded = QUStmBuildEncodeChain(borrow(source), filter, parms, uint32_t(length));
    require(encoded != nullptr, error::Internal);
    return encoded.get() == &source && length >= 0 ? openLimited(std::move(encoded), length) : std::move(encoded);
}

uint32_t lengthInFile(const QabStreamSource& stream) {
    return uint32_t(std::max(getInt(stream.dictionary, atom::Length).value_or(0), 0));
}

template <class Visit>
void forEachStreamIn(QabDocRec& doc, QUFile file, Visit visit) {
    doc.entries.forEachUsed([&](uint32_t, QabObjEntry& entry) {
        auto* stream = bodyAs<QabStreamSource>(entry.body.get());
        if (stream && stream->file == file) visit(*stream);
    });
}

/// Makes the temporary file anew, with the data that streams still have. Whoever is reading others goes on with the old
/// one.
void dropUnusedData(QabDocRec& doc) {
    const QUFile old = temporaryFileOf(doc);
    TemporaryFile fresh = openTemporaryFileFor(QUFileGetFileSys(doc.source));
    OutputSink out(fresh.get());
    std::vector<std::pair<QabStreamSource*, uint32_t>> moved;
    forEachStreamIn(doc, old, [&](QabStreamSource& stream) {
        moved.emplace_back(&stream, out.position());
        QUFileRangeReader data(QabDocRec::readerBlockSize);
        data.setSource(old, stream.position, lengthInFile(stream));
        writeStreamData(out, data, nullptr);
    });
    out.flush();
    for (const auto& [stream, position] : moved) {
        stream->file = fresh.get();
        stream->position = position;
    }
    doc.temporaryFiles.front() = std::move(fresh);
}

/// With `used` bytes that streams have, the temporary file is worth making anew at this size.
uint64_t sizeToTidy(uint64_t used) {
    constexpr uint64_t leastGrowth = 64 << 20, mostGrowth = 512 << 20, mostSize = uint64_t{1} << 32;
    return used + std::min(std::clamp(used, leastGrowth, mostGrowth), (mostSize - std::min(used, mostSize)) / 2);
}

/// A host may replace the same data any number of times. To be called when `size` bytes are in the temporary file.
void tidyTemporaryFile(QabDocRec& doc, uint64_t size) noexcept {
    // A save has streams of its own with data there, and only a local file is still read when it has closed.
    if (size < std::max(doc.sizeToTidy, sizeToTidy(0)) || doc.isBeingSaved ||
        QUFileGetFileSys(temporaryFileOf(doc)) != QUGetDefaultFileSys())
        return;
    const LossWatch toldToNobody;
    uint64_t used = 0;
    const QUErrorCode failure = attempt([&] {
        forEachStreamIn(doc, temporaryFileOf(doc), [&](QabStreamSource& stream) { used += lengthInFile(stream); });
        if (size >= sizeToTidy(used)) dropUnusedData(doc);
    });
    doc.sizeToTidy = sizeToTidy(failure ? size : used);
}

/// Appends `data` to a temporary file, encrypted as the document's own streams are, and makes them those of
/// `stream`. A failure leaves the stream as it was.
void storeData(QabDocRec& doc, QabObj stream, Stream& data, ObjectId keyOwner) {
    const size_t nested = doc.openStores++;
    const ScopeExit closed([&] { --doc.openStores; });
    const QUFile file = temporaryFileOf(doc, nested);
    const uint32_t position = QUFileGetEOF(file);
    // When the disk or the file is full, what has been written must not keep the document from being saved.
    ScopeExit cutBack([&] { QUFileSetEOF(file, position); });
    const CryptContextPtr cipher = selectedCipher(&doc, keyOwner, CryptMode::Read, CryptTarget::Stream);
    if (cipher) cipher->setLength(0);
    OutputSink out(file, position);
    writeStreamData(out, data, cipher.get());
    out.flush();
    const uint64_t length = out.position() - position;
    require(std::in_range<int32_t>(length), error::DiskFull);  // More than a Length can state.
    cutBack.dismiss();
    doc.dataLength += int64_t(length);

    using Storage = QabStreamSource::Storage;
    const LockedForChange locked(stream);
    QabStreamSource* source = locked.as<QabStreamSource>();
    require(source != nullptr, error::ExpectedStream);
    QabDictPut(stream, atom::Length, makeInt(int32_t(length)));
    *source = {source->dictionary, file, position, keyOwner, cipher ? Storage::Encrypted : Storage::Clear};
    if (nested == 0) tidyTemporaryFile(doc, out.position());
}

void noteDataReplaced(QabDocRec& doc, QabObj stream) {
    doc.entries.obtain(handle::number(stream)).set(QabObjEntry::DataReplaced);
    doc.file.streamCache.erase(handle::number(stream));
    QabObjMarkChanged(stream);
}

/// A copy of a Filter value that has Flate, which compresses better, in place of LZW.
QabObj withFlateForLzw(QabDoc doc, QabObj filter) {
    const auto replaced = [&](QabObj name) {
        return isName(name, atom::LZWDecode) ? makeName(atom::FlateDecode) : QabObjCopyDirect(doc, name);
    };
    if (!isArray(filter)) return replaced(filter);
    const QabObj names = makeArray(doc);
    for (const QabObj name : elementsOf(filter)) append(names, replaced(name));
    return names;
}

}  // namespace

QabObj QabNewStreamEx(QabDoc doc, Stream& source, bool encode, QabObj dict, QabObj parms, int32_t length,
                      std::optional<ObjectId> keyOwner) {
    require(isNull(dict) || isDict(dict), error::ExpectedDict);
    require(!handle::isIndirect(dict), error::ExpectedDirect);
    require(QabObjBelongsToDoc(doc, dict) && QabObjBelongsToDoc(doc, parms), error::AlreadyInContainer);
    require(QabDocIndexOf(doc).has_value(), error::Internal);

    const DocLock lock(doc->lock);
    const StreamPtr data = openDataToStore(source, encode, get(dict, atom::Filter), parms, length);
    if (isNull(dict)) dict = makeDict(doc);
    // The dictionary of another stream must keep its own Length.
    if (QabDirectHasParent(dict)) dict = QabObjCopyDirect(doc, dict);
    const QabObj stream = addIndirectObject(*doc, QabStreamSource{dict});
    ScopeExit discard([&] { QabObjDestroy(stream); });
    storeData(*doc, stream, *data, keyOwner.value_or(ObjectId{handle::number(stream), 0}));
    discard.dismiss();
    return stream;
}

void QabStreamCopySource(QabObj destination, QabObj source) {
    require(isStream(destination) && isStream(source), error::ExpectedStream);
    QabDocRec& doc = *documentOf(destination);
    require(QabObjBelongsToDoc(&doc, source), error::AlreadyInContainer);
    if (ObjKey(destination) == ObjKey(source)) return;

    const DocLock lock(doc.lock);
    QabStreamSource taken = QabStreamGetSource(source);
    taken.dictionary = directCopyOf(source);
    QabDirectSetParent(doc, taken.dictionary, destination);
    // The old dictionary is let go rather than destroyed: callers move its values into the new one.
    const QabStreamSource old = std::exchange(*LockedForChange(destination).as<QabStreamSource>(), taken);
    QabDirectSetParent(doc, old.dictionary, nullObj);
    noteDataReplaced(doc, destination);
}

}  // namespace nimbrel

using namespace nimbrel;

QabObj QabNewStream(QabDoc doc, QUBool indirect, QUStm source, int32_t, QUBool encode, QabObj dict, QabObj parms,
                    int32_t length) {
    return guarded([&] {
        require(indirect);
        MemoryStream nothing(ByteView{});
        return QabNewStreamEx(doc, source ? *source : nothing, encode, dict, parms, length);
    });
}

void QabStreamReplaceData(QabObj stream, QUStm source, int32_t, QabObj filter, QabObj parms, QUBool encode,
                          int32_t length) {
    guarded([&] {
        require(isStream(stream), error::ExpectedStream);
        QabDocRec& doc = *documentOf(stream);
        require(QabObjBelongsToDoc(&doc, filter) && QabObjBelongsToDoc(&doc, parms), error::AlreadyInContainer);

        const DocLock lock(doc.lock);
        const bool changesFilter = encode && !isNull(filter);
        TemporaryObj newFilter(changesFilter ? withFlateForLzw(&doc, filter) : nullObj);
        MemoryStream nothing(ByteView{});
        const StreamPtr data = openDataToStore(source ? *source : nothing, encode,
                                               changesFilter ? newFilter : get(stream, atom::Filter), parms, length);
        // An entry that is there is replaced without taking memory, so that nothing fails between data and filter.
        if (changesFilter && !has(stream, atom::Filter)) QabDictPut(stream, atom::Filter, makeArray(&doc));
        storeData(doc, stream, *data, {handle::number(stream), handle::generation(stream)});
        if (changesFilter) QabDictPut(stream, atom::Filter, newFilter.release());
        noteDataReplaced(doc, stream);
    });
}
