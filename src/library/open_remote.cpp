// Opening files that are slow to read, if possible without reading them whole.
#include "document/remote.h"
#include "library/open_document.h"
#include "objects/read/open.h"
#include "support/atoms.h"
#include "support/bytes.h"
#include "support/call_bounds.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

// A read shorter than this ends the loop in download, so the size is also its test for the end of
// the file.
constexpr size_t downloadBlockBytes = 32768;

bool looksLinearized(QUFile file) {
    const auto header = QabDocProbeHeader(file, nullptr);
    return header && header->linearized;
}

/// Reading a remote file makes it arrive.
void download(QUFile file, QDCancelProc cancel = nullptr, void* clientData = nullptr) {
    Bytes block(downloadBlockBytes);
    // `count` starts out full so that the first read takes place. A file of 70000 bytes is read at
    // 0, 32768 and 65536, where 4464 bytes come back and end the loop; one of exactly 65536 bytes
    // takes a third read, which brings none.
    for (uint64_t offset = 0, count = block.size(); count == block.size(); offset += count) {
        count = readFileAt(file, offset, block);
        require(!cancel || !cancel(clientData), error::UserStop);
    }
}

/// Null when the file is not linearized, or not soundly.
NewDocument openByHints(QUFile file, const OpenRequest& request) {
    NewDocument doc;
    // A failure here is swallowed, unlike one in unlockDocument: the null result sends
    // QDDocOpenFromRemoteQUFile on to the full download.
    if (attempt([&] {
            doc = QDDocRecNew(file, ObjectsPtr(QabDocOpenRemote(file, openParamsFor(file, /*repair=*/false))));
        }) != 0)
        return nullptr;
    // A refused password is final: reading the whole file would only ask for it again.
    unlockDocument(doc.get(), request);
    const QUErrorCode failure = attempt([&] {
        QabDocApplyCatalogVersion(doc->objects);
        startRemoteBrowse(doc.get());
    });
    // An empty page table counts as a failure too. When null is returned, the half-opened record
    // is destroyed before the caller opens the file anew.
    return failure == 0 && doc->pageTable.size() > 0 ? std::move(doc) : nullptr;
}

DocPtr acquireDocumentOver(QUFile file) {
    DocPtr doc = findSharedDocument(file);
    // The shared document may have been opened over another QUFile of the same file. It is turned
    // down then, and the reference just taken goes with `doc`.
    return doc && doc->file == file ? std::move(doc) : nullptr;
}

FilePtr openUrl(const char* url) {
    QUFileSys fileSys = QUFileGetFileSysByName("WWWFileSys"_atom);
    if (!fileSys) fileSys = QUFileGetFileSysByName("URL"_atom);
    require(url && fileSys, error::FileOpenFailed);

    const PathPtr path(QUFileSysCreatePathName(fileSys, "Cstring"_atom, url, nullptr), {fileSys});
    QUFile file = nullptr;
    const QUErrorCode refusal =
        path ? QUFileSysOpenFile(fileSys, path.get(), fileMode::Read, &file) : error::FileOpenFailed;
    // LibraryMissing is the one code passed on as it is; any other refusal, and a path that could
    // not be made, becomes FileOpenFailed.
    require(refusal == 0, refusal == error::LibraryMissing ? refusal : error::FileOpenFailed);
    FilePtr opened(file);
    // Opening alone asks the server nothing.
    const LossWatch toldByTheCode;
    uint8_t firstByte;
    // Reading one byte brings a failure to light here, as FileOpenFailed, and not in the middle of
    // opening the document.
    require(attempt([&] { readFileAt(file, 0, {&firstByte, 1}); }) == 0, error::FileOpenFailed);
    return opened;
}

DocPtr openFromUrl(const char* url, QDAuthProc authorize, bool readWhole, QDCancelProc cancel, void* clientData) {
    FilePtr file = openUrl(url);
    const bool browse = !readWhole && looksLinearized(file.get());
    if (!browse) download(file.get(), cancel, clientData);
    DocPtr doc = browse ? DocPtr(QDDocOpenFromRemoteQUFile(file.get(), authorize))
                        : QDDocOpenCore(file.get(), {.authorize = authorize});
    // The file changes owner only after opening has succeeded; if that throws, `file` still holds
    // it.
    handOverFile(doc.get(), std::move(file));
    return doc;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDDoc QDDocOpenFromRemoteQUFile(QUFile file, QDAuthProc authorize) {
    return guarded([&] {
        require(file != nullptr);
        if (DocPtr open = acquireDocumentOver(file)) return open;
        const OpenRequest request{.authorize = authorize, .repair = true};
        // openByHints opens without repair whatever `request` says. The full open below gets the
        // request with `repair` set, after download has read the file to its end.
        if (NewDocument doc = openByHints(file, request)) return publishDocument(std::move(doc), request);
        download(file);
        return QDDocOpenCore(file, request);
    });
}

QDDoc QDDocOpenFromURL(const char* url, QDAuthProc authorize, QUBool readWhole, QDCancelProc cancel, void* clientData) {
    return guarded([&] {
        DocPtr doc;
        const auto open = [&] { doc = openFromUrl(url, authorize, readWhole, cancel, clientData); };
        require(runUnlessStopped(cancel, clientData, open), error::UserStop);
        return doc;
    });
}
