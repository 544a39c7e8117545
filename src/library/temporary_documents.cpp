// Documents that live in a temporary file: new ones, and copies of the start of another.
#include <nimbrel/save.h>

#include <algorithm>

#include "ciphers/md5.h"
#include "library/open_document.h"
#include "platform/system.h"
#include "security/standard/data.h"
#include "support/bytes.h"
#include "support/files/file.h"
#include "support/format.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

/// Every date has 23 characters, so the offsets are fixed.
constexpr char emptyFileText[] =
    "%%PDF-1.6\r"
    "1 0 obj\r<< \r/Type /Catalog \r/Pages 2 0 R \r>> \rendobj\r"
    "2 0 obj\r<< \r/Type /Pages \r/Kids [ ] \r/Count 0 \r>> \rendobj\r"
    "3 0 obj\r<< \r/ModDate (%s)\r/CreationDate (%s)\r>> \rendobj\r"
    "xref\r0 4 \r0000000000 65535 f \r0000000009 00000 n \r0000000062 00000 n \r0000000120 00000 n \r"
    "trailer\r<<\r/Size 4\r/Info 3 0 R \r/Root 1 0 R \r/ID[<%s><%s>]\r>>\rstartxref\r218\r%%%%EOF\r";

TemporaryFile newTemporaryFile() {
    TemporaryFile file(QUFileSysOpenTempFile(QUGetDefaultFileSys(), nullptr, fileMode::UpdateNew));
    require(file != nullptr, error::TempFileOpen);
    return file;
}

// Ends the writing phase: the file was opened for update and is only read from here on. A failure
// to reopen is raised.
void finishWriting(QUFile file) { raiseIf(QUFileReopen(file, fileMode::Read)); }

void QDDocWriteEmptyFile(QUFile file) {
    const std::string now = QUFormatPDFDate();
    // The path and the tick count are mixed in because the date alone would give files made at the
    // same moment the same ID.
    const std::string seed = now + diPathOf(file) + std::to_string(QUGetTickCount());
    // The digest is written as hexadecimal text, two characters for each byte, so 16 bytes need
    // 32.
    std::string id(2 * MD5Value().size(), '\0');
    MD5HexDigest(seed.data(), seed.size(), id.data());
    // The arguments follow the order of the placeholders: modification date, creation date, then
    // both halves of the ID, which are equal in a new file.
    writeFile(file, asBytes(formatted(emptyFileText, now.c_str(), now.c_str(), id.c_str(), id.c_str())));
    finishWriting(file);
}

void copyStartOfFile(QDDoc doc, uint32_t length, QUFile copy) {
    // Held until the copy is finished, as the blocks are read from the file that the document
    // itself uses.
    const std::lock_guard lock(lockOf(doc->objects));
    Bytes block(64 * 1024);
    for (uint32_t offset = 0; offset < length;) {
        // The last block is cut to what is left: a length of 100000 is copied as 65536 and 34464
        // bytes.
        const size_t count =
            readFileAt(doc->file, offset, std::span(block).first(std::min<size_t>(block.size(), length - offset)));
        // The source may be shorter than `length`; the copy then holds all of it. Without this the
        // loop would never end, since `offset` would stand still.
        if (count == 0) break;
        writeFile(copy, std::span(block).first(count));
        offset += uint32_t(count);
    }
    finishWriting(copy);
}

// `release` ends the temporary file's own clean-up, so the flag has to be set for the document to
// delete the file when it closes.
void removeFileOnClose(QDDoc doc, TemporaryFile file) {
    handOverFile(doc, FilePtr(file.release()));
    QDDocSetFlags(doc, QDDocFlagDeleteOnClose);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDDoc QDDocCreate() {
    return guarded([&] {
        // Declared before `doc`, so that if a later step throws, the record over the file is
        // destroyed before the file itself.
        TemporaryFile file = newTemporaryFile();
        QDDocWriteEmptyFile(file.get());
        NewDocument doc = QDDocRecNew(
            file.get(), ObjectsPtr(QabDocOpenFromFile(openParamsFor(file.get(), /*repair=*/false), file.get())));
        // Set by hand, since a new document does not go through unlockDocument.
        doc->security.permissions = QDPermAll;
        // Has to precede publishDocument, which expects a document whose pages have been read.
        QDDocBuildPageTable(doc.get());
        QabDocSetFlags(doc->objects, QDDocFlagCreatedNew);
        removeFileOnClose(doc.get(), std::move(file));
        return publishDocument(std::move(doc), {});
    });
}

QDDoc QDDocOpenByDoc(QDDoc doc, uint32_t length) {
    return guarded([&] {
        require(doc != nullptr);
        TemporaryFile copy = newTemporaryFile();
        copyStartOfFile(doc, length, copy.get());
        // The copy is protected as its source is, so the password already known for `doc` is
        // passed along. Without reuse, the copy gets a document of its own that later opens do not
        // share.
        DocPtr opened = QDDocOpenCore(copy.get(), {.password = knownPassword(doc), .reuse = false});
        removeFileOnClose(opened.get(), std::move(copy));
        return opened;
    });
}
