// The operating system's files and folders. Paths are UTF-8; an int result is 0 or an errno value.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace nimbrel::platform {

struct FileIdentity {
    uint64_t device, inode;
    auto operator<=>(const FileIdentity&) const = default;
};

/// An open file with a position of its own.
class SystemFile {
public:
    struct Access {
        bool write = false;
        bool create = false;  ///< Creates the file, or empties it.
    };

    /// A file that another SystemFile holds cannot be opened for writing: that gives EBUSY and leaves it untouched.
    /// `replaced` is about to close, and does not count.
    static int open(const char* path, Access access, std::unique_ptr<SystemFile>& file,
                    const SystemFile* replaced = nullptr);

    /// Unless it is `listed`, the file does not keep others from opening it for writing.
    SystemFile(int descriptor, FileIdentity identity, bool regular, bool listed = true)
        : descriptor_(descriptor), identity_(identity), regular_(regular), listed_(listed) {}
    SystemFile(const SystemFile&) = delete;
    SystemFile& operator=(const SystemFile&) = delete;
    ~SystemFile() { close(); }

    int close();

    /// Another, unlisted way to the same bytes. It outlives this one, and the file's name. Null on failure.
    std::unique_ptr<SystemFile> duplicate() const;

    /// `count` is short only at the end of the file.
    int readAt(uint64_t offset, std::span<uint8_t> out, size_t& count) const;
    int read(std::span<uint8_t> out, size_t& count);
    int write(std::span<const uint8_t> bytes);
    int flush() const;

    uint64_t position() const { return position_; }
    void setPosition(uint64_t position) { position_ = position; }
    std::optional<uint64_t> length() const;
    int setLength(uint64_t length) const;

    FileIdentity identity() const { return identity_; }
    /// False for devices and pipes.
    bool isRegular() const { return regular_; }

private:
    int descriptor_;
    FileIdentity identity_;
    bool regular_;
    bool listed_;
    uint64_t position_ = 0;
};

struct FileTime {
    int64_t seconds;
    uint32_t nanoseconds;
};

struct ItemInfo {
    FileIdentity identity;
    bool isFolder, isRegular, readOnly;
    uint64_t size;
    std::optional<FileTime> created, modified;
};

/// Follows symbolic links. Nothing for an item that is missing or out of reach.
std::optional<ItemInfo> itemInfo(const char* path);

/// The names in a folder, without "." and "..".
int listFolder(const std::string& folder, std::vector<std::string>& names);

/// The same, sorted; none for a folder that is not there. Throws if it cannot be read just now.
std::vector<std::string> namesIn(const std::string& folder);

/// Throws std::system_error for an errno value, unless that says that something is not there, or not for this process.
/// Only then may a caller remember that it found nothing: a lack of descriptors or memory passes.
void requireAbsence(int error);

int removeFile(const char* path);

/// Replaces `to` in one step, across devices too. A temporary file thereby gets the permissions of the file that it
/// replaces, or else those of a new file.
int moveFile(const std::string& from, const std::string& to);

/// The bytes that this process may still write to the volume of `path`; 0 on failure.
uint64_t freeSpace(const char* path);

/// The path without links, "." and ".."; empty when it leads nowhere.
std::string realPath(const char* path);

std::string systemTemporaryFolder();

int32_t processId();

/// This library's folder in the user's cache folder, made when it is missing; empty when the user has none of their
/// own.
std::string userCacheFolder();

enum class Readers { Owner, All };

/// Writes a file under another name and then gives it this one, so that nobody sees half of it and no link is followed.
int replaceFile(const std::string& path, std::span<const uint8_t> contents, Readers readers);

/// Creates an empty file that only this user can read, and returns its path; empty on failure.
std::string createTemporaryFile(const std::string& folder);

/// Deletes the temporary files that processes which no longer run have left directly in `folder`.
void removeStaleTemporaryFiles(const std::string& folder);

}  // namespace nimbrel::platform
