// Copies a document to another path without changing it.
#include <nimbrel/save.h>

#include "document/damaged_file.h"
#include "document/progress.h"
#include "document/remote.h"
#include "save/save_security.h"
#include "save/save_target.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

// Writes the document as it stands in memory, by way of an ordinary save marked as a copy.
void saveCopy(QDDoc doc, const QDDocCopyParams& copy) {
    constexpr PdfVersion leastVersion{1, 4};
    // An incremental save leaves the existing bytes in place and appends to them. A full save
    // would rewrite them, and a signature over those bytes would no longer hold.
    const bool appendsOnly = QDDocTestSigFlags(doc);
    const uint16_t kind = appendsOnly ? QDSaveIncrementalToPath : QDSaveFull | QDSaveNewSecurity;
    // A document of version 1.3 is raised to 1.4, while one of 1.4 or later passes on a default
    // PdfVersion.
    const PdfVersion version = QabDocGetVersion(doc->objects) < leastVersion ? leastVersion : PdfVersion();
    QDDocSaveParams params{.size = sizeof params,
                           .flags = uint16_t(kind | QDSaveCopy),
                           .path = copy.path,
                           .fileSys = copy.fileSys,
                           .monitor = copy.monitor,
                           .monitorClient = copy.monitorClient,
                           .cancelProc = copy.cancelProc,
                           .cancelClient = copy.cancelClient,
                           .majorVersion = version.major,
                           .minorVersion = version.minor};
    QDDocSaveWithParams(doc, &params);
}

// Copies the file's bytes as they are, without the changes made in memory.
void copyBytes(QDDoc doc, const QDDocCopyParams& copy) {
    constexpr size_t blockSize = 10'240;
    constexpr uint64_t percentForBlocks = 98;  // given
    const auto fetch = [doc] { fetchWhole(doc); };
    // The whole file is fetched before the lock is taken, so other threads are not held up by a
    // slow source, and the caller can still cancel.
    require(runUnlessStopped(copy.cancelProc, copy.cancelClient, fetch), error::SaveCancelled);
    const Progress progress(copy.monitor, copy.monitorClient, 100);
    const std::lock_guard lock(lockOf(doc->objects));
    const QUFileSys local = QUGetDefaultFileSys();
    const QUFileSys fileSys = copy.fileSys ? copy.fileSys : local;
    // A copy of only the changes is refused when both source and target are on the default file
    // system.
    require(!(copy.flags & QDCopyOnlyChanges && fileSys == local && QUFileGetFileSys(doc->file) == local),
            error::CannotWrite);

    requireSoundFile(doc);
    SaveTarget target(doc, fileSys, copy.path, SaveTarget::Use::Copy);
    // At least one, since a file shorter than a block would otherwise cause a division by zero
    // below.
    const uint64_t wholeBlocks = std::max<uint64_t>(QUFileGetEOF(doc->file) / blockSize, 1);
    Bytes block(blockSize);
    copyFileContents(doc->file, target.output(), block, [&](uint32_t copied) {
        require(!isCancelled(copy.cancelProc, copy.cancelClient), error::SaveCancelled);
        // For a file of 102,400 bytes there are ten blocks, so 51,200 bytes copied show as 5 * 98
        // / 10 = 49 percent.
        progress.set(int32_t(copied / blockSize * percentForBlocks / wholeBlocks));
    });
    // Cancelling or failing above throws, so an unfinished copy never gets this far.
    target.commit();
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDDocCopyToFile(QDDoc doc, const QDDocCopyParams* params) {
    guarded([&] {
        require(QDDocIsRegistered(doc) && params);
        const DocPtr open = keepOpen(doc);
        const bool differsFromFile =
            QDDocGetFlags(doc) & (QDDocFlagChanged | uint32_t(QDDocFlagCreatedNew)) || securityChanges(doc);
        // With no flags set the bytes of the file are copied even if the document has changed
        // since.
        if (params->flags != 0 && differsFromFile)
            saveCopy(doc, *params);
        else
            copyBytes(doc, *params);
    });
}
