// Files and paths as the library itself uses them: owning handles and the operations that are not exported.
#pragma once

#include <nimbrel/files.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "support/bytes.h"

namespace nimbrel {

namespace fileMode {
constexpr uint16_t Read = QUFileModeRead;
constexpr uint16_t Update = QUFileModeRead | QUFileModeWrite;
constexpr uint16_t WriteNew = QUFileModeWrite | QUFileModeCreate;
constexpr uint16_t UpdateNew = QUFileModeRead | QUFileModeWrite | QUFileModeCreate;
}  // namespace fileMode

struct FileCloser {
    void operator()(QUFile file) const noexcept;
};

/// Owns an open file.
using FilePtr = std::unique_ptr<QUFileRec, FileCloser>;

struct PathReleaser {
    QUFileSys fileSys = nullptr;
    void operator()(QUPathName path) const noexcept;
};

/// Owns a path: `PathPtr path(QUFileAcquirePathName(file), {fileSys})`.
using PathPtr = std::unique_ptr<QUPathNameRec, PathReleaser>;

/// The bytes in `itemCount` items, as far as a 32-bit result can report them.
constexpr size_t itemBytes(int32_t itemSize, int32_t itemCount) {
    return std::clamp<int64_t>(int64_t{itemSize} * itemCount, 0, INT32_MAX);
}

/// Opens a file, or throws the file system's error.
FilePtr openFile(QUFileSys fileSys, QUPathName path, uint16_t mode);

/// Reads at `offset` and leaves the file's position alone. Returns fewer bytes only at the end of the
/// file; fails like QUFileRead.
size_t readFileAt(QUFile file, uint64_t offset, std::span<uint8_t> out);

/// The bytes of an open file, for readers that may outlive it. Those of a local file or a URL stay readable when the
/// file closes or another takes its place; elsewhere reading then fails.
class FileBytes {
public:
    explicit FileBytes(QUFile file);
    ~FileBytes();
    FileBytes(const FileBytes&) = delete;
    FileBytes& operator=(const FileBytes&) = delete;

    /// Like readFileAt. It throws once the bytes are gone.
    size_t readAt(uint64_t offset, std::span<uint8_t> out);

    void fileCloses();
    void fileIsOverwritten() { gone_ = true; }

private:
    size_t readFromServer(uint64_t offset, std::span<uint8_t> out);

    std::recursive_mutex lock_;
    QUFile file_;  ///< null once it has closed
    QUFileSys fileSys_;
    QUMDFile own_ = nullptr;  ///< of a file system that reads at any offset, or null
    uint32_t expectedLength_;
    std::atomic<bool> gone_ = false;
};

/// From now on, reading fails where the file ends before that length: another program is just writing it anew.
void expectLength(QUFile file, uint32_t length);

/// All readers of one file share these.
std::shared_ptr<FileBytes> bytesOf(QUFile file);

/// Lets readers fail that hold the bytes of a file which is about to be overwritten.
void endReadersOf(QUFile file);

/// Writes all of `bytes` at the file's position, or throws.
void writeFile(QUFile file, ByteView bytes);

/// The path that `file` was opened with; it stays the file's.
QUPathName pathOf(QUFile file);

/// The mode that `file` is open in.
uint16_t modeOf(QUFile file);

/// How often the file has been written to, or cut, through this very handle.
uint32_t changesOf(QUFile file);

/// The device-independent form of a path; empty when its file system has none.
std::string diPathOf(QUFileSys fileSys, QUPathName path);

/// Whether two paths of one file system name the same file; false when it cannot tell.
bool isSameFile(QUFileSys fileSys, QUPathName first, QUPathName second);

/// Moves a file, replacing what is at `to`.
QUErrorCode renameFile(QUFileSys fileSys, QUPathName from, QUPathName to);

/// Creates and opens a temporary file near `sibling` (null: in the temporary folder). Returns null on
/// failure. Its owner removes it.
QUFile QUFileSysOpenTempFile(QUFileSys fileSys, QUPathName sibling, uint16_t mode);

/// For a file that is about to change. A forked process has the temporary files of its parent, who goes on using them,
/// and so takes a copy under another path.
void leaveFileOfAnotherProcess(QUFile file);

/// Closes a file and deletes it, unless another process made it as a temporary one.
void closeAndRemove(FilePtr file) noexcept;

struct FileRemover {
    void operator()(QUFile file) const noexcept { closeAndRemove(FilePtr(file)); }
};

/// Owns a file that is deleted when it closes.
using TemporaryFile = std::unique_ptr<QUFileRec, FileRemover>;

/// For a temporary file that has been moved to `path`, where it stays.
FilePtr keepAt(PathPtr path, TemporaryFile file) noexcept;

/// Moves a temporary file to the path of `file`, which goes on with its bytes. Only the move itself can fail, and
/// leaves everything as it was.
void replaceFile(QUFile file, TemporaryFile temporary);

/// The whole path on the default file system; on any other, the name that it gives the path.
std::string QUFileSysGetPathString(QUFileSys fileSys, QUPathName path);

/// True for a null file and for a file on any file system but the default one.
bool QUFileIsOnRemovableDrive(QUFile file);

/// Reads a byte of a file on a removable medium and tells whether the medium has gone.
bool QUFileReadProbeFailed(QUFile file);

/// The path of the default file system that a device-independent UTF-8 text names, seen from the
/// folder of `base`. Null for a relative text without a base, and for a missing file if `mustExist`.
QUPathName QUWin32PathFromDIPath(std::string_view diPath, QUPathName base, bool mustExist);

/// Builds the default file system. Temporary files go to `temporaryFolder`, or to the system's folder
/// when that is empty.
void QUFileTableInit(std::string_view temporaryFolder);

/// Forgets all file systems and closes the local files that are still open.
void QUFileTableFin();

}  // namespace nimbrel
