// The object-level save: every object under its own number, and one cross-reference table.
#include "objects/copy.h"
#include "objects/draft.h"
#include "objects/load_watch.h"
#include "objects/marks.h"
#include "objects/read/xref.h"
#include "objects/write/rebind.h"
#include "objects/write/writer.h"
#include "support/files/local_file_system.h"

using namespace nimbrel;

namespace {

void writeHeader(OutputSink& out, const char* header, PdfVersion version) {
    // The version is added only to a header that ends in a hyphen, so "%PDF-" with version 1.6
    // gives "%PDF-1.6". The default already has a version and is written as it stands.
    const std::string_view text = header ? header : "%PDF-1.7";
    out.write(text);
    if (text.ends_with('-') && version != PdfVersion()) QabDocWriteFormat(out, "%d.%d", version.major, version.minor);
    out.write("\r\n");
}

/// Installs the key that the caller gives, and returns the Encrypt dictionary of the new file, or null.
QabObj prepareEncryption(QabDocRec& doc, const QabDocSaveParams& params) {
    const bool keyGiven = params.cryptKey && params.cryptKeyLength > 0;
    // The document has an Encrypt dictionary but no key that works. Its contents can then be
    // copied only under the same encryption, so a new key is refused.
    const bool staysEnciphered = !isNull(doc.trailer.encrypt) && !doc.fileCrypt.active();
    if (staysEnciphered) {
        // Strings and streams pass through as they are, but object streams cannot even be read.
        require(!keyGiven && !doc.saveCrypt.active() && !doc.file.hasCompressedEntries, error::NeedsPassword);
        return doc.trailer.encrypt;
    }
    // A dictionary set for the save goes before the one that the file came with.
    const QabObj encrypt = isDict(doc.saveCrypt.dictionary) ? doc.saveCrypt.dictionary : doc.trailer.encrypt;
    if (keyGiven) {
        require(isDict(encrypt));
        QabDocSetNewCryptKey(&doc, encrypt, asBytes({params.cryptKey, size_t(params.cryptKeyLength)}));
    }
    // This is asked after the key has been installed. Without an active key for the save the new
    // file gets no Encrypt entry, even if the old one had it.
    return doc.saveCrypt.active() ? encrypt : nullObj;
}

void writeWholeFile(QabDocRec& doc, QUFile file, const QabDocSaveParams& params,
                    std::vector<WrittenStream>* streams = nullptr) {
    // The objects are about to be read from the source, so a source that has changed must stop the
    // save before the target is touched.
    doc.sourceSeal.check(doc.source);
    const LoadWatch loads(doc);
    const QabObj encrypt = prepareEncryption(doc, params);
    const QabObj info = QabDocGetInfoDict(&doc);
    QabDocFetchAllObjects(&doc);

    // The target is emptied only after the encryption is settled and the objects have been
    // fetched, so a refusal up to here leaves its contents alone.
    if (QUFileGetEOF(file) != 0) QUFileSetEOF(file, 0);
    OutputSink out(file);
    out.streams = streams;
    writeHeader(out, params.header, doc.version);
    // The table is sized after fetching, so that it has a place for each number in use. Numbers
    // that are free keep the mark notWritten.
    std::vector<uint32_t> offsets(doc.entries.count(), notWritten);
    doc.entries.forEachUsed([&](uint32_t number, const QabObjEntry& entry) {
        const QabObj object = referenceTo(doc, number, entry.generation);
        // PDF requires the Encrypt dictionary itself to be in the clear, since readers need it to
        // work out the key.
        const bool inTheClear = ObjKey(object) == ObjKey(encrypt);
        offsets[number] = QabWriteObject(out, object, {inTheClear ? std::nullopt : std::optional(CryptMode::Write)});
    });

    // An ID that does not have two parts is not carried over.
    const QabObj id = lengthOf(doc.trailer.id) == 2 ? directCopyOf(doc.trailer.id) : nullObj;
    const TemporaryObj trailer(makeDict(&doc, {{atom::Size, makeInt(int32_t(offsets.size()))},
                                               {atom::Root, QabObjCopyDirect(&doc, doc.trailer.root)},
                                               {atom::Info, QabObjCopyDirect(&doc, info)},
                                               {atom::ID, id},
                                               {atom::Encrypt, QabObjCopyDirect(&doc, encrypt)}}));
    QabWriteXrefFull(out, &doc, offsets, trailer);
    out.flush();
    // Losses while loading are known only now. In a save in place this raises before the new file
    // replaces the old one.
    loads.check();
    require(objectsOutOfReach(doc).empty(), error::NeedsRepair);
    if (QUFileGetFileSys(file)->flush) QUFileFlush(file);
}

void requireWritable(QUFile file) {
    // Reopening goes by the path, where another program may have put its own file.
    require(QUFileGetFileSys(file) != localFileSystem() || isLocalFileAt(file, pathOf(file)),
            error::CannotOpenForWriting);
    const uint16_t mode = modeOf(file) & fileMode::Update;
    // Opening for update is only a test of whether the file can be written, and the second call
    // returns it to the mode that it had.
    require(QUFileReopen(file, fileMode::Update) == 0 && QUFileReopen(file, mode) == 0, error::AlreadyOpen);
}

/// Has the file written beside the source, whose place it then takes. So a failure leaves the old one whole.
void saveInPlace(QabDocRec& doc, const std::function<void(QUFile file)>& write) {
    require(doc.source != nullptr);
    requireWritable(doc.source);
    TemporaryFile temporary(
        QUFileSysOpenTempFile(QUFileGetFileSys(doc.source), pathOf(doc.source), fileMode::UpdateNew));
    require(temporary != nullptr, error::TempFileOpen);
    // An exception here skips the replacement, and the temporary file goes with its owner.
    write(temporary.get());
    replaceFile(doc.source, std::move(temporary));
}

}  // namespace

void QabDocSaveToFile(QabDoc doc, QUFile file, uint32_t, const QabDocSaveParams* params) {
    guarded([&] {
        require(QabDocIndexOf(doc).has_value());
        const DocLock lock(doc->lock);
        const QabDocSaveParams given = params ? *params : QabDocSaveParams();
        const bool elsewhere = file && file != doc->source;
        // A document with an owner that is saved elsewhere is merely copied out and stays on its
        // own file. In the other cases it moves to the new file, so it must be free to do so.
        if (!doc->owner || !elsewhere) doc->requireMovable();
        Draft draft(*doc);
        // The pages, fonts and passwords of a QDDoc go with its own file.
        if (doc->owner && elsewhere) return writeWholeFile(*doc, file, given);
        // Saving such a document in place keeps the encryption that it has.
        if (doc->owner) doc->saveCrypt = doc->fileCrypt;
        const std::string_view header = given.header ? given.header : "%PDF-";
        // For a header "%FDF-1.2" the marker is "%FDF-", which is what the new file is then
        // searched for.
        const std::string marker(header.substr(0, header.find('-') + 1));
        std::optional<Rebinding> rebinding;
        const auto write = [&](QUFile target) {
            std::vector<WrittenStream> streams;
            writeWholeFile(*doc, target, given, &streams);
            // The rebinding reads back what was written, so a target opened just for writing has
            // to be reopened.
            if (!(modeOf(target) & fileMode::Read))
                require(QUFileReopen(target, fileMode::Read) == 0, error::FileGeneral);
            // This happens while the file is still the temporary one in a save in place. If it
            // cannot be read back, the old file is not replaced.
            rebinding.emplace(*doc, target, std::move(streams), Rebinding::Key::OfTheSave, std::span<const uint32_t>(),
                              marker.c_str());
        };
        elsewhere ? write(file) : saveInPlace(*doc, write);
        draft.adopt();
        // After a save in place the source has taken over the new contents, so the document goes
        // on with the same file object.
        rebinding->finish(elsewhere ? file : doc->source);
        // The former source may be released only now that the document no longer reads from it.
        if (elsewhere) doc->ownedSource.reset();
        emptyAutoSave(*doc);
    });
}

void QabDocSaveWithParams(QabDoc, QUFile, uint32_t, const QabDocSaveParams*) {}
