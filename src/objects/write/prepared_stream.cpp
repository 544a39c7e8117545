/*
 * Settles in the constructor how one stream goes into the output, then supplies the dictionary and
 * the data in that form. The choice falls between metadata, which are decoded where possible, and
 * other streams, whose stored bytes are kept unless encryption or a Crypt filter calls for a
 * change. The choice is held in mode_, deflate_ and cipher_, which both the length and the data
 * are later derived from, so the two agree. Edits go to a copy of the dictionary, made at the
 * first change, and the stream itself stays as it is.
 */
#include "objects/write/prepared_stream.h"

#include "objects/copy.h"
#include "objects/document_record.h"
#include "objects/streams/stream_open.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// Such a list has nothing behind its Crypt filter: the data are not compressed.
bool QabStreamFilterEndsWithCrypt(QabObj stream) {
    const QabObj filters = get(stream, atom::Filter);
    return isName(at(filters, lengthOf(filters) - 1), atom::Crypt);
}

/// Sets an entry of a copied dictionary and frees the value that it had.
void replaceEntry(QabObj dict, QUAtom key, QabObj value) {
    // The old value must be fetched before the removal, as the key no longer leads to it
    // afterwards. It is freed on return, when the new value is already in place.
    const TemporaryObj old(get(dict, key));
    QabDictRemove(dict, key);
    QabDictPut(dict, key, value);
}

}  // namespace

PreparedStream::PreparedStream(QabObj stream, ObjectId id, const WriteOptions& options)
    : doc_(documentOf(stream)), stream_(stream), id_(id), options_(options), mode_(storedDataMode(stream)) {
    // CryptMode::Read keeps the key that the file is read with, and any other encryption takes the
    // key set for the save. A null target means that the output is in the clear.
    const CryptState* target = options.encryption == CryptMode::Read ? &doc_->fileCrypt : &doc_->saveCrypt;
    if (!options.encryption || !target->active()) target = nullptr;

    if (handle::number(stream) == doc_->metadataNumber || (target && isCatalogMetadata(stream)))
        prepareMetadata(target);
    else
        prepareOrdinary(target);
    // This comes after the filters and the cipher are settled, because the length is measured
    // through them.
    setLength();
    if (options.markDataReplaced) QabDictPut(editable(), "StmRep"_atom, makeInt(1));
}

QabObj PreparedStream::dictionary() const { return isNull(copy_) ? QabStreamDict(stream_) : copy_; }

void PreparedStream::writeData(OutputSink& out) { writeStreamData(out, *openClearData(), cipher_.get()); }

/// The metadata are written unfiltered, so that programs which know nothing of PDF can find them.
void PreparedStream::prepareMetadata(const CryptState* target) {
    // This is a document with an Encrypt entry for which no key is held.
    const bool keyless = !isNull(doc_->trailer.encrypt) && doc_->fileCrypt.key.empty() && doc_->saveCrypt.key.empty();
    const bool exempt = target ? !target->config.encryptMetadata : keyless;
    const LossWatch toldToNobody;
    // A trial run through the decoder. A stream that fails, or that yields
    // limit::recompressedBytes or more, counts as not decodable and keeps its filters except for a
    // leading Crypt.
    const bool decodable = valueOr(false, [&] {
        return openStream(stream_, QabOpenInternalDecoded)->skip(limit::recompressedBytes) < limit::recompressedBytes;
    });
    if (decodable) {
        mode_ = QabOpenInternalDecoded;
        if (has(stream_, atom::DecodeParms)) replaceEntry(editable(), atom::DecodeParms, nullObj);
        // In PDF a Crypt filter without parameters means Identity, so it tells readers not to
        // decrypt these data. Metadata that are not exempt end up with no filter.
        if (exempt || has(stream_, atom::Filter))
            replaceEntry(editable(), atom::Filter, exempt ? makeArray(doc_, {makeName(atom::Crypt)}) : nullObj);
    } else {
        removeLeadingCryptFilter(editable());
    }
    if (target && !exempt && !isLeftAloneByHandler(*target, stream_)) encryptWith(CryptTarget::Stream);
}

void PreparedStream::prepareOrdinary(const CryptState* target) {
    // Readers decrypt neither of the first two; the third is data that we have no key for.
    const auto cryptFilter = leadingCryptFilter(stream_);
    if (cryptFilter == atom::Identity || getName(stream_, atom::Type) == atom::XRef || mode_ == QabOpenInternalRaw)
        return;
    // With no encryption on either side the stored bytes and their filters remain valid as they
    // are.
    if (!target && !doc_->fileCrypt.active()) return;

    const bool listed = QabDocInSaveObjList(doc_, stream_);
    // Recompressing replaces the whole filter list, so the Crypt entry goes with it. In the other
    // branch only the leading Crypt is taken off and the data keep their compression.
    if (listed && QabStreamFilterEndsWithCrypt(stream_))
        recompress();
    else if (cryptFilter)
        removeLeadingCryptFilter(editable());
    if (!target) return;

    // The new Crypt filter has to be added after the old one is gone, or the list would name two.
    // Without a filter for embedded files in the target, the stream is encrypted like the others.
    const bool ownFilter = (listed || cryptFilter) && target->config.embeddedFileFilterGiven;
    if (ownFilter) prependCryptFilter(target->config.embeddedFiles.name);
    encryptWith(ownFilter ? CryptTarget::EmbeddedFile : CryptTarget::Stream);
}

void PreparedStream::recompress() {
    mode_ = QabOpenInternalDecoded;
    deflate_ = true;
    replaceEntry(editable(), atom::Filter, makeName(atom::FlateDecode));
    replaceEntry(editable(), atom::DecodeParms, nullObj);
    // DL is the size of the decoded data, measured without the compression that openClearData()
    // adds on top.
    QabDictPut(editable(), "DL"_atom, makeInt(int32_t(QabStreamMeasure(stream_, mode_))));
}

void PreparedStream::prependCryptFilter(QUAtom name) {
    const QabObj dict = editable();
    const std::vector<QabObj> oldFilters = listOf(get(dict, atom::Filter));
    std::vector<QabObj> oldParms = listOf(get(dict, atom::DecodeParms));
    // The two lists run in parallel. With two filters and one set of parameters, the second list
    // grows to two, and each has three elements once Crypt stands in front.
    oldParms.resize(oldFilters.size());

    const QabObj filters = makeArray(doc_, {makeName(atom::Crypt)});
    const QabObj parms = makeArray(doc_, {makeDict(doc_, {{atom::Name, makeName(name)}})});
    // The elements are copied because replaceEntry() below frees the arrays that they come from.
    for (const QabObj filter : oldFilters) append(filters, QabObjCopyDirect(doc_, filter));
    for (const QabObj parm : oldParms) append(parms, QabObjCopyDirect(doc_, parm));
    replaceEntry(dict, atom::Filter, filters);
    replaceEntry(dict, atom::DecodeParms, parms);
}

void PreparedStream::encryptWith(CryptTarget target) {
    cipher_ = selectedCipher(doc_, id_, *options_.encryption, target);
}

void PreparedStream::setLength() {
    // The cipher needs the clear length first and then gives the stored one. With AES as PDF uses
    // it, 100 bytes become 16 for the initialization vector and 112 with padding, so 128.
    uint32_t length = clearLength();
    if (cipher_) {
        cipher_->setLength(length);
        length = cipher_->encryptedLength(length);
    }
    // An autosave record must be readable before any other object is.
    const QabObj declared = get(stream_, atom::Length);
    // A Length that is already right is left alone, which can spare the copy of the dictionary.
    if (!isInteger(declared) || asInt(declared) != int32_t(length) || options_.markDataReplaced)
        QabDictPut(editable(), atom::Length, QabNewOffsetInteger(length));
}

uint32_t PreparedStream::clearLength() const {
    // Bytes that pass through unchanged can be counted from the declared length. Otherwise the
    // data are run through once just to count them.
    const bool copiedAsStored =
        mode_ == QabOpenInternalRaw || (mode_ == QabOpenInternalDecrypted && !streamDecryptor(stream_));
    if (!copiedAsStored) return uint32_t(openClearData()->skip(UINT32_MAX));

    const QabStreamSource source = QabStreamGetSource(stream_);
    // For a stream in another file this is 0, so the check against the length of that file itself
    // decides below.
    const int64_t fileLength = source.file == doc_->source ? doc_->file.length : 0;
    const int64_t declared = isInteger(get(stream_, atom::Length)) ? QabStreamLength(stream_) : 0;
    if (declared >= 0 && source.position + declared <= fileLength) return uint32_t(declared);
    // The length is cut to what the file holds. At position 900 in a file of 1000 bytes, a
    // declared 200 gives 100, and a negative length gives 0, in step with the empty data from
    // openClearData().
    return uint32_t(std::max<int64_t>(std::min(declared, int64_t(QUFileGetEOF(source.file)) - source.position), 0));
}

StreamPtr PreparedStream::openClearData() const {
    // The file ends inside such a stream, so nothing tells where its data do.
    const QabObj declared = get(stream_, atom::Length);
    if (!isInteger(declared) || asInt(declared) < 0) return openBytes(Bytes());

    StreamPtr data = openStream(stream_, mode_);
    if (deflate_) data = QUStmBuildEncodeChain(std::move(data), makeName(atom::FlateDecode), nullObj);
    require(data != nullptr, error::Internal);
    return data;
}

QabObj PreparedStream::editable() {
    if (isNull(copy_)) copy_ = TemporaryObj(directCopyOf(stream_));
    return copy_;
}

}  // namespace nimbrel
