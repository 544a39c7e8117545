#include "save/save_target.h"

#include <nimbrel/memory.h>

#include <cerrno>

#include "platform/files.h"
#include "support/files/local_file_system.h"
#include "support/files/protected_files.h"

namespace nimbrel {
namespace {

bool isSharingViolation(QUErrorCode code) { return code == error::FileInUse || code == error::SystemSharingViolation; }

QUErrorCode tryToOpen(QUFileSys fileSys, QUPathName path, uint16_t mode) {
    return attempt([&] { openFile(fileSys, path, mode); });
}

/// A host's file system has its own codes for a missing file.
bool isMissing(QUFileSys fileSys, QUPathName path, QUErrorCode refusal) {
    if (fileSys == localFileSystem() || refusal == 0 || isSharingViolation(refusal))
        return refusal == error::FileNotFound;
    QUFileSysItemProps item{.size = sizeof item};
    const bool isThere = QUFileSysGetItemProps(fileSys, path, &item) == 0 && item.present;
    return !isThere && tryToOpen(fileSys, path, fileMode::Read) != 0;
}

/// Throws for a file that is there but does not open: taken for missing, it would be emptied.
bool exists(QUFileSys fileSys, QUPathName path) {
    const QUErrorCode refusal = tryToOpen(fileSys, path, fileMode::Read);
    if (isMissing(fileSys, path, refusal)) return false;
    raiseIf(refusal);
    return true;
}

/// Such a target takes bytes, but can be neither read nor replaced.
bool isDeviceOrPipe(QUFileSys fileSys, QUPathName path) {
    if (fileSys != localFileSystem()) return false;
    const auto item = platform::itemInfo(QUFileSysGetPathString(fileSys, path).c_str());
    return item && !item->isRegular && !item->isFolder;
}

/// The path of an existing local file without symbolic links; null on any other file system.
PathPtr resolvedLocalPath(QUFileSys fileSys, QUPathName path) {
    if (fileSys != localFileSystem()) return nullptr;
    const std::string resolved = platform::realPath(QUFileSysGetPathString(fileSys, path).c_str());
    return PathPtr(resolved.empty() ? nullptr : QUPathFromPlatformPath(resolved.c_str()));
}

/// Leaves at most `length` bytes of a file. Opening it as a new one empties it, where nothing else can cut it.
void shorten(QUFile file, uint32_t length) {
    if (QUFileGetFileSys(file)->setEOF) return QUFileSetEOF(file, length);
    raiseIf(QUFileReopen(file, fileMode::Read));
    raiseIf(QUFileReopen(file, fileMode::UpdateNew));
}

void replaceContents(QUFile target, QUFile source, std::span<uint8_t> block) {
    raiseIf(QUFileReopen(target, fileMode::Update));
    const uint32_t length = QUFileGetEOF(source);
    if (QUFileGetEOF(target) > length) shorten(target, length);
    copyFileContents(source, target, block);
    if (QUFileGetFileSys(target)->flush) QUFileFlush(target);
    // Some write errors show only when a file closes.
    raiseIf(QUFileReopen(target, fileMode::Read));
}

}  // namespace

SaveTarget::SaveTarget(QDDoc doc, QUFileSys fileSys, QUPathName path, Use use)
    : doc_((leaveFileOfAnotherProcess(doc->file), doc)),
      use_(use),
      fileSys_(path ? fileSys : QUFileGetFileSys(doc->file)),
      path_(QUFileSysCopyPath(fileSys_, path ? path : pathOf(doc->file)), {fileSys_}),
      isOwnFile_(nimbrel::isOwnFile(doc, fileSys_, path)),
      isProtected_(isProtectedFileSystem(fileSys_)) {
    require(path_ && (isProtected_ || !diPathOf(fileSys_, path_.get()).empty()), error::Internal);
    require(use == Use::NewHome || (path && !isOwnFile_), error::CannotWrite);
    if (isOwnFile_) {
        reopenForUpdate(doc);
        raiseIf(QUFileReopen(doc->file, fileMode::Read));
        renamedTo_ = resolvedLocalPath(fileSys_, path_.get());
    } else if (isDeviceOrPipe(fileSys_, path_.get())) {
        require(use == Use::Copy, error::CannotWrite);
    } else {
        checkOtherFile();
        // What another program has put where the document's file was is not the host's to replace.
        require(path || !existed_, error::CannotOpenForWriting);
    }
    openOutput();
}

SaveTarget::SaveTarget(const SaveJob& job)
    : SaveTarget(job.doc, job.params.fileSys, job.params.path, job.has(QDSaveCopy) ? Use::Copy : Use::NewHome) {}

void SaveTarget::checkOtherFile() {
    existed_ = exists(fileSys_, path_.get());
    if (existed_) {
        const QUErrorCode refusal = tryToOpen(fileSys_, path_.get(), fileMode::Update);
        require(refusal == 0, isSharingViolation(refusal) ? refusal : error::CannotWrite);
        renamedTo_ = resolvedLocalPath(fileSys_, path_.get());
        return;
    }
    // Creating the file for a moment gives the file system's own reason why it cannot be, before any work is done.
    raiseIf(tryToOpen(fileSys_, path_.get(), fileMode::UpdateNew));
    const ScopeExit removeAgain([&] { removeNewFile(); });
    renamedTo_ = resolvedLocalPath(fileSys_, path_.get());
}

void SaveTarget::removeNewFile() const {
    const PathPtr resolved = resolvedLocalPath(fileSys_, path_.get());
    QUFileSysRemoveFile(fileSys_, resolved ? resolved.get() : path_.get());
}

void SaveTarget::openOutput() {
    if (renamedTo_) output_.reset(QUFileSysOpenTempFile(fileSys_, renamedTo_.get(), fileMode::UpdateNew));
    if (output_) return;
    renamedTo_.reset();
    output_ = openTemporaryFile();
}

TemporaryFile SaveTarget::openTemporaryFile() const { return openTemporaryFileFor(fileSys_); }

FilePtr SaveTarget::commit() {
    if (renamedTo_) QUFileFlush(output());
    // Some write errors show only when a file closes.
    raiseIf(QUFileReopen(output(), fileMode::Read));
    PathPtr path(QUFileSysCopyPath(fileSys_, path_.get()), {fileSys_});
    require(path != nullptr, error::OutOfMemory);
    FilePtr home =
        renameOntoTarget(pathOf(output())) ? keepAt(std::move(path), std::move(output_)) : copyOntoTarget(output());
    output_.reset();
    return use_ == Use::NewHome ? std::move(home) : nullptr;
}

/// False where no file can take the target's place. Any other failure would only be made worse by writing over the
/// target, and throws.
bool SaveTarget::renameOntoTarget(QUPathName finished) const {
    if (!renamedTo_) return false;
    const int failure = platform::moveFile(QUFileSysGetPathString(fileSys_, finished),
                                           QUFileSysGetPathString(fileSys_, renamedTo_.get()));
    switch (failure) {
        case 0: return true;
        case EBUSY:
        case EPERM:
        case EACCES:
        case EXDEV: return false;
        case ENOSPC:
        case EDQUOT: fail(error::DiskFull);
        default: fail(error::FileIO);
    }
}

FilePtr SaveTarget::copyOntoTarget(QUFile finished) {
    if (isOwnFile_) {
        endReadersOf(doc_->file);
        reopenForUpdate(doc_);
        const ScopeExit readAgain([&] { QUFileReopen(doc_->file, fileMode::Read); });
        overwrite(doc_->file, finished);
        return nullptr;
    }

    const bool holdsData = existed_ && !isDeviceOrPipe(fileSys_, path_.get());
    FilePtr target = openFile(fileSys_, path_.get(), holdsData ? fileMode::Update : fileMode::UpdateNew);
    ScopeExit removePartial([&] {
        target.reset();
        if (!existed_) removeNewFile();
    });
    if (holdsData) {
        overwrite(target.get(), finished);
    } else {
        copyFileContents(finished, target.get());
        // A copy may go where nobody can read it.
        raiseIf(use_ == Use::Copy ? QUFileClose(target.release()) : QUFileReopen(target.get(), fileMode::Read));
    }
    removePartial.dismiss();
    return target;
}

/// Without a rename there is no single step from old to new, so the old bytes are kept to be put back.
void SaveTarget::overwrite(QUFile target, QUFile finished) const {
    TemporaryFile backup = openTemporaryFile();
    // All that this takes is there before the target is touched, since memory may be what runs out.
    Bytes block(copiedAtOnce);
    const bool isLocal = QUFileGetFileSys(backup.get()) == localFileSystem();
    const std::string name = isLocal ? QUFileSysGetPathString(localFileSystem(), pathOf(backup.get())) : "";
    // Not one that is swept away with other temporary files.
    const std::string lastingName = name + ".backup.pdf";
    copyFileContents(target, backup.get(), block);
    ScopeExit putBack([&] {
        if (attempt([&] { replaceContents(target, backup.get(), block); }) == 0) return;
        FilePtr(backup.release()).reset();
        if (isLocal) platform::moveFile(name, lastingName);
        if (target == doc_->file) doc_->hasDamagedFile = true;
    });
    replaceContents(target, finished, block);
    putBack.dismiss();
}

bool isOwnFile(QDDoc doc, QUFileSys fileSys, QUPathName path) {
    const QUFileSys ownFileSys = QUFileGetFileSys(doc->file);
    if (path && fileSys != ownFileSys) return false;
    if (ownFileSys == localFileSystem()) return isLocalFileAt(doc->file, path ? path : pathOf(doc->file));
    if (!path) return true;
    require(pathOf(doc->file) != nullptr, error::CannotWrite);
    if (fileSys->isSameFile) return isSameFile(fileSys, path, pathOf(doc->file));
    return diPathOf(fileSys, path) == diPathOf(doc->file);
}

void reopenForUpdate(QDDoc doc) {
    // Reopening goes by the path. If that leads elsewhere by now, the document would lose the only way to its bytes.
    require(isOwnFile(doc, nullptr, nullptr), error::CannotOpenForWriting);
    const QUErrorCode refusal = QUFileReopen(doc->file, fileMode::Update);
    require(refusal == 0, isSharingViolation(refusal) ? error::AlreadyOpen : error::CannotOpenForWriting);
}

uint32_t copyFileContents(QUFile source, QUFile target, std::span<uint8_t> block,
                          const std::function<void(uint32_t)>& afterBlock) {
    QUFileSetPos(target, 0);
    for (uint32_t copied = 0;;) {
        const size_t count = readFileAt(source, copied, block);
        writeFile(target, block.first(count));
        copied += uint32_t(count);
        if (count < block.size()) return copied;
        if (afterBlock) afterBlock(copied);
    }
}

}  // namespace nimbrel
