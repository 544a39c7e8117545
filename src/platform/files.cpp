/*
 * Wraps the system's file calls: reading and writing, listing folders, moving and replacing files,
 * and making temporary ones. Functions that report an error return 0 or an errno value.
 * `SystemFile::open` enters each file by device and inode in a list shared by the whole process,
 * and `close` takes it out again, so that opening a file for changes can be refused while it is in
 * use. Temporary files carry the id of their process in their name, from which `moveFile` and
 * `removeStaleTemporaryFiles` recognise them later.
 */
#include "platform/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <set>
#include <string_view>
#include <system_error>
#include <tuple>
#include <utility>

namespace nimbrel::platform {
namespace {

// The umask still takes bits away: with 022 a new file gets 0644.
constexpr mode_t newFileMode = 0666;

// A temporary file is named <prefix><process id>_<random letters><suffix>.
constexpr std::string_view temporaryPrefix = "ONP";
constexpr std::string_view temporaryLetters = "_XXXXXX";
constexpr std::string_view temporarySuffix = ".tmp";

int resultOf(int status) { return status == 0 ? 0 : errno; }

/// The files that this process holds open through SystemFile.
class OpenFiles {
public:
    static OpenFiles& instance() {
        static auto& files = *new OpenFiles;  // A host may close files from its exit handlers.
        return files;
    }

    // Only the newcomer's wish to be alone is tested, so a reader may join a file that is open for
    // writing. If the file being replaced is the same one, its own entry is forgiven: one holder
    // passes, two do not. Test and entry share one lock, or two writers could both get in.
    bool add(FileIdentity identity, bool mustBeAlone, bool isHeldByReplaced) {
        const std::lock_guard lock(lock_);
        if (mustBeAlone && held_.count(identity) > size_t{isHeldByReplaced}) return false;
        held_.insert(identity);
        return true;
    }

    // Erases one entry by iterator, since erasing by value would drop all holders of the file. The
    // identity must have been added before.
    void remove(FileIdentity identity) {
        const std::lock_guard lock(lock_);
        held_.erase(held_.find(identity));
    }

private:
    std::mutex lock_;
    std::multiset<FileIdentity> held_;
};

// Without a slash, `rfind` gives npos, and adding 1 wraps to 0, so the whole path is the name.
std::string_view nameOf(std::string_view path) { return path.substr(path.rfind('/') + 1); }

/// The process that made a temporary file of this name; nothing for any other name.
std::optional<pid_t> temporaryFileOwner(std::string_view name) {
    if (!name.starts_with(temporaryPrefix) || !name.ends_with(temporarySuffix)) return std::nullopt;
    pid_t process = 0;
    const char* const end = name.data() + name.size();
    // If no number can be read, `process` stays 0 and the name is rejected below. So is a negative
    // number, which `kill` would take for a process group. For "ONP123_abcdef.tmp" the rest is
    // "_abcdef.tmp", 11 characters.
    const std::string_view rest(std::from_chars(name.data() + temporaryPrefix.size(), end, process).ptr, end);
    const bool matches =
        process > 0 && rest.starts_with('_') && rest.size() == temporaryLetters.size() + temporarySuffix.size();
    return matches ? std::optional(process) : std::nullopt;
}

int copyContents(const std::string& from, const std::string& to) {
    std::unique_ptr<SystemFile> source, target;
    if (const int error = SystemFile::open(from.c_str(), {}, source)) return error;
    // Opened without `create`, so the target must exist already; it is not shortened either.
    if (const int error = SystemFile::open(to.c_str(), {.write = true}, target)) return error;
    std::vector<uint8_t> buffer(256 * 1024);
    // `read` fills the buffer unless the file ends, so a short count marks the last round. A file
    // of 600 KiB takes rounds of 256, 256 and 88 KiB.
    for (size_t count = buffer.size(); count == buffer.size();) {
        if (const int error = source->read(buffer, count)) return error;
        if (const int error = target->write({buffer.data(), count})) return error;
    }
    return target->close();
}

/// The owner and the group too, as far as this user may give files away.
void copyPermissions(const std::string& from, const std::string& to) {
    struct stat status;
    if (::stat(from.c_str(), &status) != 0) return;
    // Giving a file to another owner usually needs privileges. The second attempt passes -1 to
    // leave the owner alone and sets just the group.
    if (::chown(to.c_str(), status.st_uid, status.st_gid) != 0)
        std::ignore = ::chown(to.c_str(), uid_t(-1), status.st_gid);
    ::chmod(to.c_str(), status.st_mode & ACCESSPERMS);
}

/// Makes a change of names last through a crash. Without the memory for that, the change is still made.
void syncFolderOf(const std::string& path) try {
    // The new directory entry is only sure to be on disk once the folder itself is synced. A path
    // without a folder means the current one.
    const std::string folder = path.substr(0, path.size() - nameOf(path).size());
    const int descriptor = ::open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) return;
    ::fsync(descriptor);
    ::close(descriptor);
} catch (const std::bad_alloc&) {
}

// A rename cannot cross file systems. The contents therefore go to a temporary file in the
// target's folder, and renaming that puts the finished copy in place in one step. Then the source
// is removed, or after an error the copy.
int moveAcrossDevices(const std::string& from, const std::string& to) {
    // The "." keeps a bare file name in the current folder; an empty folder name would turn into
    // the root.
    const std::string copy = createTemporaryFile(to.substr(0, to.size() - nameOf(to).size()) + ".");
    if (copy.empty()) return errno;
    int error = copyContents(from, copy);
    copyPermissions(from, copy);
    if (error == 0) error = resultOf(::rename(copy.c_str(), to.c_str()));
    ::unlink(error == 0 ? from.c_str() : copy.c_str());
    return error;
}

// True only if this call made the file, which tells `moveFile` whether it may delete it again.
bool createIfMissing(const std::string& path) {
    const int descriptor = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, newFileMode);
    return descriptor >= 0 && ::close(descriptor) == 0;
}

}  // namespace

int SystemFile::open(const char* path, Access access, std::unique_ptr<SystemFile>& file, const SystemFile* replaced) {
    const bool changes = access.write || access.create;
    // There is no O_TRUNC here, because the file may turn out to be in use. It is emptied further
    // down, once the list has accepted it.
    const int flags = (changes ? O_RDWR : O_RDONLY) | (access.create ? O_CREAT : 0) | O_CLOEXEC;
    // It closes the descriptor also when there is no memory to go on.
    auto opened = std::make_unique<SystemFile>(-1, FileIdentity{}, /*regular=*/false, /*listed=*/false);
    opened->descriptor_ = TEMP_FAILURE_RETRY(::open(path, flags, newFileMode));
    if (opened->descriptor_ < 0) return errno;

    struct stat status {};
    int error = resultOf(::fstat(opened->descriptor_, &status));
    const FileIdentity identity{status.st_dev, status.st_ino};
    const bool regular = S_ISREG(status.st_mode);
    if (error == 0 && S_ISDIR(status.st_mode)) error = EACCES;
    const bool isHeldByReplaced = replaced && replaced->identity_ == identity;
    // Only regular files demand to be alone when opened for changes; devices and pipes can be
    // shared. On an error `listed_` is still false, so closing the descriptor does not remove
    // another holder's entry.
    if (error == 0 && !OpenFiles::instance().add(identity, changes && regular, isHeldByReplaced)) error = EBUSY;
    if (error != 0) return error;

    opened->identity_ = identity;
    opened->regular_ = regular;
    opened->listed_ = true;
    if (access.create && regular && status.st_size != 0) error = opened->setLength(0);
    if (error == 0) file = std::move(opened);
    return error;
}

int SystemFile::close() {
    if (descriptor_ < 0) return 0;
    if (listed_) OpenFiles::instance().remove(identity_);
    // The descriptor is forgotten even if closing fails, since Linux has released its number by
    // then and another file may get it. A second call does nothing and returns 0.
    return resultOf(::close(std::exchange(descriptor_, -1)));
}

// The copy is not listed, so closing it leaves the original's entry alone. The object is made
// before the descriptor, which would leak if memory ran out in between.
std::unique_ptr<SystemFile> SystemFile::duplicate() const {
    auto copy = std::make_unique<SystemFile>(-1, identity_, regular_, /*listed=*/false);
    copy->descriptor_ = ::fcntl(descriptor_, F_DUPFD_CLOEXEC, 0);
    return copy->descriptor_ < 0 ? nullptr : std::move(copy);
}

// Repeats until `out` is full, because one call may deliver less. Without an error, a `count`
// below the size of `out` means the end of the file. What is not a regular file has no positions,
// so `offset` is ignored there.
int SystemFile::readAt(uint64_t offset, std::span<uint8_t> out, size_t& count) const {
    for (count = 0; count < out.size();) {
        const auto rest = out.subspan(count);
        const ssize_t got =
            TEMP_FAILURE_RETRY(regular_ ? ::pread(descriptor_, rest.data(), rest.size(), off_t(offset + count))
                                        : ::read(descriptor_, rest.data(), rest.size()));
        if (got < 0) return errno;
        if (got == 0) break;
        count += got;
    }
    return 0;
}

int SystemFile::read(std::span<uint8_t> out, size_t& count) {
    const int error = readAt(position_, out, count);
    // Advances after an error too, by what arrived before it.
    position_ += count;
    return error;
}

int SystemFile::write(std::span<const uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t put =
            TEMP_FAILURE_RETRY(regular_ ? ::pwrite(descriptor_, bytes.data(), bytes.size(), off_t(position_))
                                        : ::write(descriptor_, bytes.data(), bytes.size()));
        // A call that writes nothing would repeat forever, so it is reported as a full disk.
        if (put <= 0) return put < 0 ? errno : ENOSPC;
        position_ += put;
        bytes = bytes.subspan(put);
    }
    return 0;
}

// `fdatasync` also stores a changed length, but not times. Pipes and many devices cannot be
// synced, so they count as done.
int SystemFile::flush() const { return regular_ ? resultOf(::fdatasync(descriptor_)) : 0; }

std::optional<uint64_t> SystemFile::length() const {
    struct stat status;
    if (::fstat(descriptor_, &status) != 0) return std::nullopt;
    return status.st_size;
}

int SystemFile::setLength(uint64_t length) const { return resultOf(::ftruncate(descriptor_, off_t(length))); }

// Uses `statx` because plain `stat` has no creation time. Links are followed.
std::optional<ItemInfo> itemInfo(const char* path) {
    struct statx status;
    if (::statx(AT_FDCWD, path, 0, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) return std::nullopt;
    // The mask tells which fields the file system supplied; a time it lacks becomes empty rather
    // than 1970.
    const auto timeOf = [&](unsigned field, statx_timestamp time) {
        return status.stx_mask & field ? std::optional(FileTime{time.tv_sec, time.tv_nsec}) : std::nullopt;
    };
    return ItemInfo{.identity = {makedev(status.stx_dev_major, status.stx_dev_minor), status.stx_ino},
                    .isFolder = S_ISDIR(status.stx_mode),
                    .isRegular = S_ISREG(status.stx_mode),
                    .readOnly = (status.stx_mode & (S_IWUSR | S_IWGRP | S_IWOTH)) == 0,
                    .size = status.stx_size,
                    .created = timeOf(STATX_BTIME, status.stx_btime),
                    .modified = timeOf(STATX_MTIME, status.stx_mtime)};
}

int listFolder(const std::string& folder, std::vector<std::string>& names) {
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(::opendir(folder.c_str()), ::closedir);
    if (!listing) return errno;
    // `readdir` returns null both at the end and on failure, and only errno tells them apart. It
    // is cleared again before each further call, as storing a name may change it. After a failure,
    // the names found so far remain.
    errno = 0;
    while (const dirent* entry = ::readdir(listing.get())) {
        if (const std::string_view name = entry->d_name; name != "." && name != "..") names.emplace_back(name);
        errno = 0;
    }
    return errno;
}

// A folder that is missing or may not be read counts as empty; other errors throw. Sorting is
// needed because `readdir` promises no order.
std::vector<std::string> namesIn(const std::string& folder) {
    std::vector<std::string> names;
    requireAbsence(listFolder(folder, names));
    std::ranges::sort(names);
    return names;
}

// Errors in this list mean that there is nothing to find at the path. Others, such as EIO or
// EMFILE, say nothing about that and are thrown. 0 is included so that a result can be passed on
// unchecked.
void requireAbsence(int error) {
    constexpr int absences[] = {0, ENOENT, ENOTDIR, EACCES, EPERM, ELOOP, ENAMETOOLONG, ENODEV, ENXIO};
    if (!std::ranges::count(absences, error)) throw std::system_error(error, std::generic_category());
}

int removeFile(const char* path) { return resultOf(::unlink(path)); }

int moveFile(const std::string& from, const std::string& to) {
    bool created = false;
    // Temporary files are created readable by their owner alone, so they need the target's
    // permissions before they take its place. The test for existence avoids creating a target for
    // a source that is missing.
    const bool isTemporary = temporaryFileOwner(nameOf(from)) && itemInfo(from.c_str());
    if (isTemporary) {
        created = createIfMissing(to);  // The only thread-safe way to learn what the umask allows.
        // Goes from target to source. With a umask of 022, a new target has 0644, and the
        // temporary file's 0600 becomes that too.
        copyPermissions(to, from);
    }
    int error = resultOf(::rename(from.c_str(), to.c_str()));
    if (error == EXDEV) error = moveAcrossDevices(from, to);
    // A target that was there before the move is kept when the move fails.
    if (error != 0 && created) ::unlink(to.c_str());
    if (error == 0 && isTemporary) syncFolderOf(to);
    return error;
}

// Counts the blocks open to ordinary users, without the reserve for root. 0 can also mean that the
// volume could not be queried.
uint64_t freeSpace(const char* path) {
    struct statvfs volume;
    return ::statvfs(path, &volume) == 0 ? uint64_t{volume.f_bavail} * volume.f_frsize : 0;
}

std::string realPath(const char* path) {
    char resolved[PATH_MAX];
    return ::realpath(path, resolved) ? resolved : "";
}

std::string systemTemporaryFolder() {
    const char* folder = ::secure_getenv("TMPDIR");
    return folder && *folder ? folder : "/tmp";
}

int32_t processId() { return ::getpid(); }

// For folder "/tmp" and process 123 the pattern is "/tmp/ONP123_XXXXXX.tmp". `mkostemps` replaces
// the six letters in place and creates the file, so the name stays taken after the descriptor is
// closed. On failure the result is empty and errno holds the reason.
std::string createTemporaryFile(const std::string& folder) {
    std::string path = folder.ends_with('/') ? folder : folder + '/';
    path.append(temporaryPrefix).append(std::to_string(::getpid())).append(temporaryLetters).append(temporarySuffix);
    const int descriptor = ::mkostemps(path.data(), temporarySuffix.size(), O_CLOEXEC);
    if (descriptor < 0) return {};
    ::close(descriptor);
    return path;
}

std::string userCacheFolder() {
    const auto absolutePathIn = [](const char* variable) {
        const char* value = ::secure_getenv(variable);
        return std::string(value && value[0] == '/' ? value : "");
    };
    const auto isOwnFolder = [](const std::string& folder) {
        ::mkdir(folder.c_str(), S_IRWXU);
        struct stat status;
        // The result of `mkdir` is not needed, as the folder often exists; this test decides. It
        // must belong to the effective user and not be writable by others.
        return ::stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == ::geteuid() &&
               !(status.st_mode & S_IWOTH);
    };
    std::string caches = absolutePathIn("XDG_CACHE_HOME");
    if (const std::string home = absolutePathIn("HOME"); caches.empty() && !home.empty()) caches = home + "/.cache";
    const std::string folder = caches + "/nimbrel";
    // `mkdir` makes one level at a time, so the parent has to come first. Testing `caches` before
    // that prevents a folder in the root when neither variable is usable.
    return !caches.empty() && isOwnFolder(caches) && isOwnFolder(folder) ? folder : "";
}

// Writes a draft beside the target and renames it, so that readers find either the old contents or
// the new, never a part. After any error the draft is removed and the target is as before.
int replaceFile(const std::string& path, std::span<const uint8_t> contents, Readers readers) {
    std::string draft = path + ".XXXXXX";
    const int descriptor = ::mkostemp(draft.data(), O_CLOEXEC);
    if (descriptor < 0) return errno;
    // `mkostemp` gives access to the owner alone; this sets 0644 whatever the umask is.
    if (readers == Readers::All) ::fchmod(descriptor, S_IRUSR | S_IWUSR | S_IRGRP | S_IROTH);
    int error = TEMP_FAILURE_RETRY(::write(descriptor, contents.data(), contents.size())) == ssize_t(contents.size())
                    ? 0
                    : ENOSPC;
    if (::close(descriptor) != 0) error = errno;
    if (error == 0) error = resultOf(::rename(draft.c_str(), path.c_str()));
    if (error != 0) ::unlink(draft.c_str());
    return error;
}

void removeStaleTemporaryFiles(const std::string& folder) {
    std::vector<std::string> names;
    listFolder(folder, names);
    for (const std::string& name : names) {
        const auto owner = temporaryFileOwner(name);
        // Signal 0 sends nothing and only asks whether the process exists. EPERM means that it
        // does but belongs to someone else, so only ESRCH proves that the owner is gone.
        if (!owner || ::kill(*owner, 0) == 0 || errno != ESRCH) continue;
        const std::string path = folder + '/' + name;
        // `lstat` does not follow links, so a link with a matching name is left alone.
        if (struct stat status; ::lstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode)) ::unlink(path.c_str());
    }
}

}  // namespace nimbrel::platform
