// Open files, and the table of open files and registered file systems.
#include "support/files/file.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

#include "platform/files.h"
#include "support/atoms.h"
#include "support/files/local_file_system.h"
#include "support/files/read_watch.h"
#include "support/files/url_file_system.h"
#include "support/files/waiting.h"
#include "support/ownership.h"

// What a QUFile points to. The handle, path, mode and temporaryOf change together when a file is
// reopened or replaced, while holders of the QUFile keep the same record.
struct QUFileRec {
    QUFileRec(QUFileSys openedOn, uint16_t openedIn) : fileSys(openedOn), mode(openedIn) {}

    QUFileSys fileSys;
    uint16_t mode;
    nimbrel::PathPtr path;
    QUMDFile handle = nullptr;
    /// False while the file cannot be reopened. Any value may be a host's handle, 0 too.
    bool hasHandle = false;
    uint32_t flags = 0;
    uint32_t changes = 0;
    // Set by failRead and cleared by the next QUFileRead that succeeds, which is what
    // QUFileReadProbeFailed relies on.
    bool readFailed = false;
    // Only ever counted up, so that a ReadWatch can tell whether a read has failed since it was
    // made.
    std::atomic<uint32_t> readFailures = 0;
    std::atomic<QUErrorCode> lastReadFailure = 0;
    /// See expectLength.
    std::atomic<uint32_t> expectedLength = 0;
    /// The process that removes it; 0 for what is no temporary file.
    int32_t temporaryOf = 0;

    /// Guards `bytes`, the handle while another takes its place, and the position while a read moves it: a host's file
    /// system has no other way to read at an offset.
    std::recursive_mutex lock;
    // Shared with readers that may outlive this record, hence the notice in the destructor.
    std::shared_ptr<nimbrel::FileBytes> bytes;

    ~QUFileRec() {
        if (bytes) bytes->fileCloses();
    }
};

namespace nimbrel {
namespace {

constexpr uint32_t knownFileFlags = 1;
constexpr QUErrorCode cannotOpenAtAll = 0xFFFFFFFF;

struct QUOpenFileTable {
    // Files beyond this number open normally, but are not listed: QUFileGetMDFile and
    // QUFileFromMDFile do not find them, and QUFileTableFin does not close them.
    static constexpr size_t maxListedFiles = 1024;

    // Recursive because QUFileTableFin holds it while QUFileClose takes it again.
    std::recursive_mutex lock;
    std::vector<QUFile> files;
    std::array<QUFileSys, 256> fileSystems{localFileSystem()};
    // Atomic because QUGetDefaultFileSys reads it without the lock.
    std::atomic<QUFileSys> defaultFileSys = localFileSystem();
};

/// The table, locked for as long as this object lives.
class LockedTable {
public:
    QUOpenFileTable* operator->() const { return &table_; }

private:
    // Must be declared before the guard, which locks through it during construction.
    QUOpenFileTable& table_ = immortal<QUOpenFileTable>();
    std::lock_guard<std::recursive_mutex> guard_{table_.lock};
};

/// A procedure of the file's file system, which must exist.
template <class Procedure>
Procedure slotOf(QUFile file, Procedure QUFileSysRec::*slot) {
    require(file && file->fileSys->*slot, error::NotImplemented);
    return file->fileSys->*slot;
}

// Keeps hasHandle in step with the outcome, so a failed attempt leaves the file to be opened again
// by handleOf.
QUErrorCode openOnHost(QUFile file, uint16_t mode) {
    const QUErrorCode code = attempt([&] { raiseIf(file->fileSys->open(pathOf(file), mode, &file->handle)); });
    file->hasHandle = code == 0;
    return code;
}

/// A file that could not be reopened may be within reach again.
QUMDFile handleOf(QUFile file) {
    // The flag is tested again under the lock, as another thread may have reopened the file in the
    // meantime.
    if (!file->hasHandle) {
        const std::lock_guard lock(file->lock);
        // Creating it once emptied the file, and must not do so again.
        require(file->hasHandle || openOnHost(file, file->mode & ~QUFileModeCreate) == 0, error::FileIO);
    }
    return file->handle;
}

template <class Procedure, class Argument>
void position(QUFile file, Procedure QUFileSysRec::*slot, Argument argument) {
    const Procedure procedure = slotOf(file, slot);
    // Whatever code the procedure returns, the caller gets FileIO.
    require(procedure(handleOf(file), argument) == 0, error::FileIO);
}

uint32_t measure(QUFile file, decltype(QUFileSysRec::getPos) QUFileSysRec::*slot) {
    uint32_t value = 0;
    position(file, slot, &value);
    return value;
}

// A failure on the URL file system is reported as a timeout and leaves readFailed alone, since the
// same read may succeed later.
[[noreturn]] void failRead(QUFile file) {
    const auto getName = file->fileSys->getFileSysName;
    if (getName && getName() == "URL"_atom) fail(error::FileTimeout);
    file->readFailed = true;
    fail(error::FileIO);
}

int32_t countOf(size_t size) { return int32_t(std::min<size_t>(size, INT32_MAX)); }

// Files on a server and local files are read at the offset directly. Others have to be moved
// there, read and moved back, all under the file's lock.
size_t readAt(QUFile file, uint64_t offset, std::span<uint8_t> out) {
    if (file->fileSys == QUURLFileSysNew()) return readUrlAt(file->handle, offset, out);
    size_t count = 0;
    if (file->fileSys == localFileSystem()) {
        if (!readLocalFileAt(file->handle, offset, out, count)) failRead(file);
    } else {
        const std::lock_guard lock(file->lock);
        // Declared after the lock, so the position is restored before the lock is released, also
        // when the read throws.
        const ScopeExit restore([file, former = QUFileGetPos(file)] { QUFileSetPos(file, former); });
        QUFileSetPos(file, uint32_t(offset));
        count = QUFileRead(file, out.data(), countOf(out.size()));
    }
    // A short read counts as the end of the file only from the expected length on. With 1000 bytes
    // expected, 50 bytes read at 900 are a failure, but 100 bytes are not.
    if (count < out.size() && offset + count < file->expectedLength) failRead(file);
    return count;
}

void reopenLocally(QUFile file, uint16_t mode) {
    const QUMDFile before = file->handle;
    // Has to be asked before reopening, which puts another handle in place of this one.
    const bool wasReplaced = !isLocalHandleOf(before, pathOf(file));
    // Another thread may be asking which file this is.
    const std::lock_guard lock(file->lock);
    const QUErrorCode code = reopenLocalFile(file->handle, pathOf(file), mode);
    // Closing may have failed, which can mean lost bytes, but the file is open again all the same.
    if (file->handle != before) {
        file->mode = mode;
        // Those who read the old file go on with it, and others start with the new one.
        if (wasReplaced && file->bytes) std::exchange(file->bytes, nullptr)->fileCloses();
    }
    // The position is reset whether or not the reopening worked, and only then is its error
    // raised.
    QUFileSetPos(file, 0);
    raiseIf(code);
}

void reopenOnHost(QUFile file, uint16_t mode) {
    // A path that could not be copied is gone, and the file could never be opened again.
    require(pathOf(file) != nullptr, error::NotImplemented);
    const std::lock_guard lock(file->lock);
    // If closing fails, the error leaves here with hasHandle still true, so the old handle stays
    // in use.
    if (file->hasHandle) raiseIf(slotOf(file, &QUFileSysRec::close)(file->handle));
    file->hasHandle = false;
    const QUErrorCode failure = openOnHost(file, mode);
    // The mode changes only on success, so that a later attempt by handleOf uses the mode that
    // last worked.
    if (failure == 0) file->mode = mode;
    attempt([&] { QUFileSetPos(file, 0); });  // In the old mode after a failure.
    raiseIf(failure);
}

// True in a forked child for a temporary file that its parent made, because the record still
// carries the parent's process id.
bool isTemporaryOfAnotherProcess(QUFile file) {
    return file->temporaryOf != 0 && file->temporaryOf != platform::processId();
}

}  // namespace

// Called before a file is changed. A temporary file that belongs to another process is copied, and
// the record goes over to the copy, so that the other process keeps its data as it was.
void leaveFileOfAnotherProcess(QUFile file) {
    if (!isTemporaryOfAnotherProcess(file)) return;
    const std::lock_guard lock(file->lock);
    const TemporaryFile copy(QUFileSysOpenTempFile(file->fileSys, nullptr, fileMode::UpdateNew));
    require(copy != nullptr, error::TempFileOpen);
    Bytes block(256 * 1024);
    for (uint32_t offset = 0; const size_t count = readFileAt(file, offset, block); offset += uint32_t(count))
        writeFile(copy.get(), ByteView(block).first(count));
    // The copy takes the old position before the swap, so the caller continues where it was.
    QUFileSetPos(copy.get(), QUFileGetPos(file));
    // The copy's record closes the old file, and does not remove it.
    std::swap(file->handle, copy->handle);
    std::swap(file->path, copy->path);
    // With the other process's id in its record, the copy counts as a foreign file, for which
    // closeAndRemove removes nothing.
    std::swap(file->temporaryOf, copy->temporaryOf);
    if (file->bytes) std::exchange(file->bytes, nullptr)->fileCloses();
}

namespace {

// To be called only while an exception is being handled, because currentErrorCode rethrows it to
// find its code. A postponed wait is not a failure and is not counted.
void recordReadFailure(QUFile file) {
    if (isWaitPostponed()) return;
    file->lastReadFailure = currentErrorCode();
    // Counted after the code is stored, so that whoever sees the new count finds the code that
    // belongs to it.
    ++file->readFailures;
}

}  // namespace

void FileCloser::operator()(QUFile file) const noexcept { QUFileClose(file); }

FilePtr openFile(QUFileSys fileSys, QUPathName path, uint16_t mode) {
    QUFile file = nullptr;
    raiseIf(QUFileSysOpenFile(fileSys, path, mode, &file));
    return FilePtr(file);
}

// Positions in files are 32 bits wide, so an offset from UINT32_MAX on reads as the end. Failures
// are recorded for any ReadWatch and then passed on.
size_t readFileAt(QUFile file, uint64_t offset, std::span<uint8_t> out) {
    if (offset >= UINT32_MAX) return 0;
    require(file != nullptr, error::NotImplemented);
    try {
        return readAt(file, offset, out);
    } catch (...) {
        recordReadFailure(file);
        throw;
    }
}

// Local and URL files get a handle of their own, with which reading can go on after the file has
// closed. Files of other file systems can be read only as long as the QUFile is open.
FileBytes::FileBytes(QUFile file) : file_(file), fileSys_(file->fileSys), expectedLength_(file->expectedLength) {
    if (fileSys_ == localFileSystem()) own_ = duplicateLocalHandle(file->handle);
    if (fileSys_ == QUURLFileSysNew()) own_ = duplicateUrlHandle(file->handle);
}

FileBytes::~FileBytes() {
    if (own_) fileSys_->close(own_);
}

size_t FileBytes::readAt(uint64_t offset, std::span<uint8_t> out) {
    if (offset >= UINT32_MAX) return 0;
    if (own_ && fileSys_ == QUURLFileSysNew()) return readFromServer(offset, out);
    size_t count = 0;
    // Reads through the own handle need no lock. A failed read, or one that is short of the
    // expected length, falls through to the open file, where the failure is recorded.
    if (!gone_ && own_ && readLocalFileAt(own_, offset, out, count))
        if (count == out.size() || offset + count >= expectedLength_) return count;
    // Held during the read, so fileCloses waits and the file cannot go away in the middle of it.
    const std::lock_guard lock(lock_);
    require(file_ && !gone_, error::FileIO);
    return readFileAt(file_, offset, out);
}

size_t FileBytes::readFromServer(uint64_t offset, std::span<uint8_t> out) {
    try {
        return readUrlAt(own_, offset, out);
    } catch (...) {
        // The lock is taken only to record the failure, so that a slow server does not hold up
        // fileCloses.
        const std::lock_guard lock(lock_);
        if (file_) recordReadFailure(file_);
        throw;
    }
}

void FileBytes::fileCloses() {
    const std::lock_guard lock(lock_);
    file_ = nullptr;
}

// All callers share one object until the file is closed, overwritten or replaced; after a
// replacement the next call makes a new one.
std::shared_ptr<FileBytes> bytesOf(QUFile file) {
    require(file != nullptr, error::NotImplemented);
    const std::lock_guard lock(file->lock);
    if (!file->bytes) file->bytes = std::make_shared<FileBytes>(file);
    return file->bytes;
}

void expectLength(QUFile file, uint32_t length) { file->expectedLength = length; }

void endReadersOf(QUFile file) {
    const std::lock_guard lock(file->lock);
    // Taken out of the record first, so the next call of bytesOf starts with a fresh object for
    // the new contents.
    if (const auto bytes = std::exchange(file->bytes, nullptr)) bytes->fileIsOverwritten();
}

ReadWatch::ReadWatch(QUFile file) : file_(file), failuresBefore_(file ? file->readFailures.load() : 0) {}

// A postponed wait comes first, since recordReadFailure leaves it out of the count.
QUErrorCode ReadWatch::failure() const {
    if (isWaitPostponed()) return error::FileTimeout;
    return file_ && file_->readFailures != failuresBefore_ ? file_->lastReadFailure.load() : 0;
}

bool isLocalFileAt(QUFile file, QUPathName path) {
    const std::lock_guard lock(file->lock);
    return isLocalHandleOf(file->handle, path);
}

// More than INT32_MAX bytes are written in several calls, because countOf limits each one.
void writeFile(QUFile file, ByteView bytes) {
    while (!bytes.empty()) bytes = bytes.subspan(QUFileWrite(file, bytes.data(), countOf(bytes.size())));
}

QUPathName pathOf(QUFile file) { return file->path.get(); }

uint16_t modeOf(QUFile file) { return file->mode; }

uint32_t changesOf(QUFile file) { return file->changes; }

// Returns null when no file could be opened. The process id noted here decides later who may
// remove the file.
QUFile QUFileSysOpenTempFile(QUFileSys fileSys, QUPathName sibling, uint16_t mode) {
    QUFile file = nullptr;
    attempt([&] {
        const PathPtr path(QUFileSysGetTempPathName(fileSys, sibling), {fileSys});
        // A failed opening may have left a file behind, so the path is removed again.
        if (path && QUFileSysOpenFile(fileSys, path.get(), mode, &file) != 0) QUFileSysRemoveFile(fileSys, path.get());
        if (file) file->temporaryOf = platform::processId();
    });
    return file;
}

void closeAndRemove(FilePtr file) noexcept {
    if (!file) return;
    // The file system and the path have to be taken out before reset() deletes the record that
    // holds them.
    const QUFileSys fileSys = file->fileSys;
    // A copy of the path would need memory.
    const PathPtr path = isTemporaryOfAnotherProcess(file.get()) ? PathPtr() : std::move(file->path);
    file.reset();
    if (path) QUFileSysRemoveFile(fileSys, path.get());
}

FilePtr keepAt(PathPtr path, TemporaryFile file) noexcept {
    file->path = std::move(path);
    // The file is no longer temporary, and the FilePtr that now owns it closes it without removing
    // it.
    file->temporaryOf = 0;
    return FilePtr(file.release());
}

// Moves a finished temporary file over the path of an open one, while holders of the QUFile keep
// their pointer. Until the renaming has succeeded, any failure removes the temporary file and
// leaves the old one in place.
void replaceFile(QUFile file, TemporaryFile temporary) {
    const bool isLocal = file->fileSys == localFileSystem();
    const uint16_t mode = file->mode & fileMode::Update;
    // A copy, because the temporary file's record may be gone before the path is used for renaming
    // or removal.
    const PathPtr path(QUFileAcquirePathName(temporary.get()), {file->fileSys});
    ScopeExit removeTemporary([&] { QUFileSysRemoveFile(file->fileSys, path.get()); });
    // Some write errors show only when a file closes, and a host may move only what is closed.
    require((isLocal ? QUFileReopen(temporary.get(), mode) : QUFileClose(temporary.release())) == 0,
            error::FileGeneral);
    require(renameFile(file->fileSys, path.get(), pathOf(file)) == 0, error::CannotRenameTemp);
    removeTemporary.dismiss();

    const std::lock_guard lock(file->lock);
    // The new contents are in place by now, so a failure to reopen is not reported; handleOf tries
    // again at the next use.
    if (!isLocal) return void(attempt([&] { reopenOnHost(file, mode); }));
    // The handle of the temporary file already refers to the renamed file. After the swap its
    // record holds the old handle, which is closed last.
    std::swap(file->handle, temporary->handle);
    std::swap(file->mode, temporary->mode);
    // Those who read the old file go on with it.
    if (file->bytes) std::exchange(file->bytes, nullptr)->fileCloses();
    QUFileClose(temporary.release());
}

// No drive is examined: the answer is true for null and for every file that is not on the default
// file system.
bool QUFileIsOnRemovableDrive(QUFile file) { return !file || file->fileSys != QUGetDefaultFileSys(); }

// Tries to read one byte, which sets or clears readFailed and, on success, moves the position.
bool QUFileReadProbeFailed(QUFile file) {
    // What a server has refused once it may give the next time.
    if (!file || !QUFileIsOnRemovableDrive(file) || file->fileSys == QUURLFileSysNew()) return false;
    uint8_t byte;
    attempt([&] { QUFileRead(file, &byte, 1); });
    return file->readFailed;
}

void QUFileTableInit(std::string_view temporaryFolder) {
    setTemporaryFolder(temporaryFolder);
    const LockedTable table;
    // Empties all slots but the first.
    table->fileSystems = {localFileSystem()};
    table->defaultFileSys = localFileSystem();
}

void QUFileTableFin() {
    const LockedTable table;
    // The list is emptied before the walk, so that QUFileClose, which erases from it, does not
    // change what is being walked.
    for (const QUFile file : std::exchange(table->files, {})) {
        if (file->fileSys == localFileSystem()) {
            QUFileClose(file);
        } else {
            // A host's file system may be gone by now, so none of its procedures is called.
            std::ignore = std::unique_ptr<QUFileRec>(file)->path.release();
        }
    }
    table->fileSystems = {};
    table->defaultFileSys = nullptr;
}

}  // namespace nimbrel

using namespace nimbrel;

QUFileSys QUGetDefaultFileSys() { return immortal<QUOpenFileTable>().defaultFileSys; }

QUBool QUFileRegisterFileSys(void*, QUFileSys fileSys) {
    const LockedTable table;
    // Takes the first free slot without looking for duplicates, so a file system registered twice
    // has to be unregistered twice.
    const auto slot = std::ranges::find(table->fileSystems, nullptr);
    if (slot == table->fileSystems.end()) return false;
    *slot = fileSys;
    return true;
}

QUBool QUFileUnregisterFileSys(void*, QUFileSys fileSys) {
    const LockedTable table;
    const auto slot = std::ranges::find(table->fileSystems, fileSys);
    // Null has to be refused, as it would match a free slot.
    if (!fileSys || slot == table->fileSystems.end()) return false;
    *slot = nullptr;
    if (table->defaultFileSys == fileSys) table->defaultFileSys = nullptr;
    return true;
}

QUFileSys QUFileGetFileSysByName(QUAtom name) {
    return guarded([&]() -> QUFileSys {
        const LockedTable table;
        // With equal names the lower slot wins; file systems that cannot name themselves are
        // passed over.
        for (const QUFileSys fileSys : table->fileSystems) {
            if (fileSys && fileSys->getFileSysName && fileSys->getFileSysName() == name) return fileSys;
        }
        return nullptr;
    });
}

// Without a file system the default one is used. On failure the caller's variable is not written.
QUErrorCode QUFileSysOpenFile(QUFileSys fileSys, QUPathName path, uint16_t mode, QUFile* file) {
    if (!fileSys) fileSys = QUGetDefaultFileSys();
    if (!fileSys || !fileSys->open) return cannotOpenAtAll;
    return attempt([&] {
        require(file);
        auto record = std::make_unique<QUFileRec>(fileSys, mode);
        raiseIf(fileSys->open(path, mode, &record->handle));
        record->hasHandle = true;
        // Until here a failure only deletes the record; from here on FilePtr also closes the file
        // that the host has opened.
        FilePtr opened(record.release());
        opened->path = PathPtr(QUFileSysCopyPath(fileSys, path), {fileSys});

        const LockedTable table;
        if (table->files.size() < QUOpenFileTable::maxListedFiles) table->files.push_back(opened.get());
        *file = opened.release();
    });
}

QUErrorCode QUFileClose(QUFile file) {
    if (!file) return error::NotImplemented;
    // Owns the record from here on, so it is deleted even if closing fails, and the QUFile must
    // not be used afterwards.
    const std::unique_ptr<QUFileRec> record(file);
    // The table is locked for this statement alone, so the host's close procedure runs without
    // that lock.
    std::erase(LockedTable()->files, file);
    return attempt([&] { raiseIf(slotOf(file, &QUFileSysRec::close)(handleOf(file))); });
}

QUErrorCode QUFileReopen(QUFile file, uint16_t mode) {
    return attempt([&] {
        require(file && file->fileSys->open, error::NotImplemented);
        // Nothing needs reopening in the same mode, but the position still goes back to the start.
        if (mode == file->mode && file->hasHandle) return QUFileSetPos(file, 0);
        if (mode & QUFileModeWrite) leaveFileOfAnotherProcess(file);
        // Creating empties the file, so a length expected of the old contents would turn its early
        // end into a failure.
        if (mode & QUFileModeCreate) file->expectedLength = 0;
        file->fileSys == localFileSystem() ? reopenLocally(file, mode) : reopenOnHost(file, mode);
    });
}

int32_t QUFileRead(QUFile file, void* buffer, int32_t count) {
    if (count == 0) return 0;
    return guarded([&] {
        const auto read = slotOf(file, &QUFileSysRec::read);
        int32_t done = 0;
        // A socket delivers what it has. Only nothing at all means the end.
        for (int32_t delivered = -1; done < count && delivered != 0; done += delivered) {
            QUErrorCode code = 0;
            delivered = read(static_cast<uint8_t*>(buffer) + done, 1, count - done, handleOf(file), &code);
            // A count outside what was asked for is treated like an error code, as it would move
            // `done` past the buffer or backwards.
            if (delivered < 0 || delivered > count - done || code != 0) failRead(file);
        }
        file->readFailed = false;
        return done;
    });
}

int32_t QUFileWrite(QUFile file, const void* buffer, int32_t count) {
    if (count == 0 || !buffer) return 0;
    return guarded([&] {
        const auto write = slotOf(file, &QUFileSysRec::write);
        leaveFileOfAnotherProcess(file);
        // Counted before writing, so a write that fails halfway is noticed as a change too.
        ++file->changes;
        for (int32_t done = 0; done < count;) {
            QUErrorCode code = 0;
            const int32_t taken =
                write(static_cast<const uint8_t*>(buffer) + done, 1, count - done, handleOf(file), &code);
            // Taking nothing has to fail, or the loop would never end. The host's own code is
            // passed on if it gave one.
            require(taken > 0 && taken <= count - done, code != 0 ? code : error::FileWrite);
            done += taken;
        }
        return count;
    });
}

void QUFileSetPos(QUFile file, uint32_t newPosition) {
    guarded([&] { position(file, &QUFileSysRec::setPos, newPosition); });
}

uint32_t QUFileGetPos(QUFile file) {
    return guarded([&] { return measure(file, &QUFileSysRec::getPos); });
}

void QUFileSetEOF(QUFile file, uint32_t length) {
    // A file opened only for reading is left alone without an error.
    if (file && file->mode == fileMode::Read) return;
    guarded([&] {
        if (file) leaveFileOfAnotherProcess(file);
        position(file, &QUFileSysRec::setEOF, length);
        // Shortening lowers the expected length, so the new end is not taken for a failed read.
        // Lengthening leaves it as it is.
        file->expectedLength = std::min(file->expectedLength.load(), length);
        ++file->changes;
    });
}

uint32_t QUFileGetEOF(QUFile file) {
    return guarded([&] { return measure(file, &QUFileSysRec::getEOF); });
}

void QUFileFlush(QUFile file) {
    guarded([&] { raiseIf(slotOf(file, &QUFileSysRec::flush)(handleOf(file))); });
}

QUFileSys QUFileGetFileSys(QUFile file) { return file ? file->fileSys : nullptr; }

QUPathName QUFileAcquirePathName(QUFile file) {
    return valueOr<QUPathName>(nullptr, [&] { return slotOf(file, &QUFileSysRec::copyPath)(pathOf(file)); });
}

char* QUFileGetURL(QUFile file) {
    return valueOr<char*>(nullptr, [&] { return slotOf(file, &QUFileSysRec::urlFromPath)(pathOf(file)); });
}

QUBool QUFileGetMDFile(QUFile file, QUMDFile* handle, QUFileSys* fileSys) {
    const LockedTable table;
    // The list is searched before the file is touched, so null or a pointer to a closed file gets
    // false instead of being dereferenced.
    if (std::ranges::find(table->files, file) == table->files.end() || !file->hasHandle) return false;
    if (handle) *handle = file->handle;
    if (fileSys) *fileSys = file->fileSys;
    return true;
}

QUBool QUFileFromMDFile(QUMDFile handle, QUFileSys fileSys, QUFile* file) {
    if (!fileSys) fileSys = QUGetDefaultFileSys();
    const LockedTable table;
    const auto found = std::ranges::find_if(table->files, [&](QUFile listed) {
        // Two file systems may use the same handle value, so both have to match, and a value left
        // in a record without a handle does not count.
        return listed->hasHandle && listed->handle == handle && listed->fileSys == fileSys;
    });
    if (found == table->files.end()) return false;
    if (file) *file = *found;
    return true;
}

// Returns the flags as they were before. With both arguments 0 it only reads them; a mask without
// a known flag changes nothing and gives 0.
uint32_t QUFileSetMode(QUFile file, uint32_t bits, uint32_t mask) {
    if (!file) return 0;
    if (bits == 0 && mask == 0) return file->flags;
    return mask & knownFileFlags ? std::exchange(file->flags, bits & knownFileFlags) : 0;
}

void QUFilePushData(QUFile, const void*, int32_t, int32_t) {}
