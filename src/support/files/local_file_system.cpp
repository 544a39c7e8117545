/*
 * Implements a file system over local files as a table of procedures, which localFileSystem hands
 * out. An open file is a SystemFile behind an untyped handle, created by opening and destroyed by
 * closing; a path is an allocated string that its holder releases. System errors are translated
 * into the library's codes, and positions and lengths are held below a 32-bit limit. Folder
 * iteration takes a sorted listing first and then walks it until the iterator is destroyed. The
 * functions after the table serve callers that work on local handles directly and share the
 * configured temporary folder with the procedures.
 */
#include "support/files/local_file_system.h"

#include <cerrno>
#include <ctime>

#include "platform/files.h"
#include "support/atoms.h"
#include "support/files/file.h"
#include "support/files/path_text.h"
#include "support/memory.h"
#include "support/ownership.h"
#include "support/text/text.h"

namespace nimbrel {
namespace {

using platform::SystemFile;

/// Positions and lengths are 32-bit, and this value is not one of them.
constexpr uint64_t lengthLimit = UINT32_MAX;

// Codes that are not listed become FileGeneral. That includes EBADF, which this code uses itself
// for a null handle.
QUErrorCode QUWin32ErrorFromOS(int systemError) {
    switch (systemError) {
        case 0: return 0;
        case ENOENT: return error::FileNotFound;
        case EACCES:
        case EPERM:
        case EROFS: return error::SystemAccessDenied;
        case ENOMEM: return error::OutOfMemory;
        case EBUSY: return error::FileInUse;
        case ENOSPC:
        case EDQUOT: return error::DiskFull;
        default: return error::FileGeneral;
    }
}

// A path object is a string from the library's allocator.
const char* textOf(QUPathName path) { return path ? reinterpret_cast<const char*>(path) : ""; }
QUPathName newPath(std::string_view text) { return reinterpret_cast<QUPathName>(copyForHost(text)); }

// Handles

SystemFile* fileOf(QUMDFile handle) { return static_cast<SystemFile*>(handle); }

// Runs an operation that tells by a bool whether it succeeded. Its failure becomes FileIO whatever
// the system reported, while a null handle gives FileGeneral without running it.
template <class Operation>
QUErrorCode onFile(QUMDFile handle, Operation succeeds) {
    if (!handle) return error::FileGeneral;
    return succeeds(*fileOf(handle)) ? 0 : error::FileIO;
}

// Of the mode, only the write and create bits are looked at. `*handle` is assigned even when
// opening fails, so it must not hold a handle that is still needed.
QUErrorCode openInPlaceOf(const SystemFile* replaced, QUPathName path, uint16_t mode, QUMDFile* handle) {
    const SystemFile::Access access{.write = (mode & QUFileModeWrite) != 0, .create = (mode & QUFileModeCreate) != 0};
    std::unique_ptr<SystemFile> file;
    const int result = SystemFile::open(textOf(path), access, file, replaced);
    *handle = file.release();
    return QUWin32ErrorFromOS(result);
}

QUErrorCode open(QUPathName path, uint16_t mode, QUMDFile* handle) {
    return openInPlaceOf(nullptr, path, mode, handle);
}

QUErrorCode close(QUMDFile handle) {
    // The object is destroyed on return even if closing reports an error, so the handle must not
    // be used again in either case.
    const std::unique_ptr<SystemFile> file(fileOf(handle));
    return QUWin32ErrorFromOS(file ? file->close() : EBADF);
}

QUErrorCode flush(QUMDFile handle) {
    return onFile(handle, [](SystemFile& file) { return file.flush() == 0; });
}

QUErrorCode setPos(QUMDFile handle, uint32_t position) {
    return onFile(handle, [&](SystemFile& file) {
        // A refused position leaves the current one as it was.
        if (position < lengthLimit) file.setPosition(position);
        return position < lengthLimit;
    });
}

QUErrorCode getPos(QUMDFile handle, uint32_t* position) {
    return onFile(handle, [&](SystemFile& file) {
        *position = uint32_t(file.position());
        // The stored value is cut to 32 bits before this test. At position 4294967301 it would be
        // 5, and only the FileIO result tells that it is wrong.
        return file.position() < lengthLimit;
    });
}

QUErrorCode setEOF(QUMDFile handle, uint32_t length) {
    // setPos comes first, as it also rejects a length of UINT32_MAX before the file is touched.
    // Afterwards the position is at the new end.
    return onFile(handle, [&](SystemFile& file) { return setPos(handle, length) == 0 && file.setLength(length) == 0; });
}

QUErrorCode getEOF(QUMDFile handle, uint32_t* length) {
    return onFile(handle, [&](SystemFile& file) {
        *length = uint32_t(std::min(file.length().value_or(lengthLimit), lengthLimit));
        // An unknown length and one that is too large both arrive here as the limit itself, and
        // both are reported as FileIO.
        return *length < lengthLimit;
    });
}

// A failed transfer reports 0, even if some bytes got through. `error` may be null. The cast
// cannot overflow, because itemBytes caps each request at INT32_MAX.
int32_t transferred(size_t count, int systemError, QUErrorCode* error) {
    if (error) *error = QUWin32ErrorFromOS(systemError);
    return systemError == 0 ? int32_t(count) : 0;
}

// The result counts bytes, not items: 3 items of 4 bytes give 12. Reaching the end of the file
// shows as a smaller count.
int32_t read(void* buffer, int32_t itemSize, int32_t itemCount, QUMDFile handle, QUErrorCode* error) {
    const std::span out(static_cast<uint8_t*>(buffer), itemBytes(itemSize, itemCount));
    size_t count = 0;
    const int result = handle ? fileOf(handle)->read(out, count) : EBADF;
    return transferred(count, result, error);
}

int32_t write(const void* buffer, int32_t itemSize, int32_t itemCount, QUMDFile handle, QUErrorCode* error) {
    const ByteView bytes(static_cast<const uint8_t*>(buffer), itemBytes(itemSize, itemCount));
    if (!handle) return transferred(0, EBADF, error);
    // Refuses the write as a whole before any byte goes out, so the position stays below the
    // limit. At 4294967290, 4 bytes still fit, but 5 would reach 4294967295 and are reported as a
    // full disk.
    if (fileOf(handle)->position() + bytes.size() >= lengthLimit) return transferred(0, ENOSPC, error);
    return transferred(bytes.size(), fileOf(handle)->write(bytes), error);
}

QUBool isNotDiskFile(QUMDFile handle) { return !handle || !fileOf(handle)->isRegular(); }

// Whole files

QUErrorCode remove(QUPathName path) { return platform::removeFile(textOf(path)) == 0 ? 0 : error::FileIO; }

// Without a handle this only moves the item. With one, the file is closed, moved and opened again,
// and `*handle` receives the new handle.
QUErrorCode rename(QUMDFile* handle, QUPathName oldPath, QUPathName newPath) {
    const auto move = [&] { return platform::moveFile(textOf(oldPath), textOf(newPath)) == 0; };
    if (!handle) return move() ? 0 : error::FileGeneral;

    uint32_t position = 0;
    getPos(*handle, &position);
    // The old handle is gone from here on. If closing fails, nothing is moved and the caller is
    // left with null.
    if (const QUErrorCode code = close(std::exchange(*handle, nullptr))) return code;
    // After a failed move the caller still gets its file back, under the old name.
    const bool moved = move();
    // The file comes back open for reading only, whatever its mode was before, and opens anew,
    // which is why the position was saved.
    const QUErrorCode reopened = open(moved ? newPath : oldPath, fileMode::Read, handle);
    setPos(*handle, position);
    return moved ? reopened : error::FileGeneral;
}

QUBool namesSameFile(QUMDFile, QUPathName first, QUPathName second) {
    if (!first || !second) return false;
    const auto a = platform::itemInfo(textOf(first));
    const auto b = platform::itemInfo(textOf(second));
    // Identities also match when one file is reached by two spellings or links. If either item
    // does not exist there is no identity to compare, and only equal texts count as the same.
    return a && b ? a->identity == b->identity : std::string_view(textOf(first)) == textOf(second);
}

uint32_t getStorageFreeSpace(QUPathName path) {
    // The file itself may be yet to be written.
    std::string_view place = textOf(path);
    while (place.size() > 1 && !platform::itemInfo(std::string(place).c_str())) place = pathText::parentOf(place);
    // Larger amounts are capped rather than cut: 4 GiB and more report 4294967295, where a plain
    // cast would turn exactly 4 GiB into 0.
    return uint32_t(std::min<uint64_t>(platform::freeSpace(std::string(place).c_str()), UINT32_MAX));
}

// Temporary files

struct TemporaryFolder {
    std::string path;
};

/// The nearest existing folder above `sibling`, short of the root; empty when there is none.
std::string existingFolderAbove(std::string_view sibling) {
    // A length of 1 is the root, where the search stops without accepting it.
    for (auto folder = pathText::folderOf(sibling); folder.size() > 1; folder = pathText::parentOf(folder)) {
        const auto info = platform::itemInfo(std::string(folder).c_str());
        if (info && info->isFolder) return std::string(folder);
    }
    return {};
}

// Tries the folder near the sibling, then the configured one, then the system's. Once a folder
// near the sibling exists, its outcome is final, and a failure there does not move on to the
// others. An empty result means failure.
std::string createTemporaryFile(QUPathName sibling) {
    if (const auto folder = existingFolderAbove(textOf(sibling)); !folder.empty())
        return platform::createTemporaryFile(folder);
    const std::string& configured = immortal<TemporaryFolder>().path;
    const std::string path = configured.empty() ? "" : platform::createTemporaryFile(configured);
    // Reached with an empty path both when no folder is configured and when creating a file in it
    // failed.
    return path.empty() ? platform::createTemporaryFile(pathText::absolute(platform::systemTemporaryFolder())) : path;
}

QUPathName getTempPathName(QUPathName sibling) {
    return guarded([&] {
        const std::string path = createTemporaryFile(sibling);
        require(!path.empty(), error::FileGeneral);
        // The file already exists on disk, so it must go again if making the path object raises.
        // After dismiss it is the caller's to remove.
        ScopeExit remove([&] { platform::removeFile(path.c_str()); });
        const QUPathName name = newPath(path);
        remove.dismiss();
        return name;
    });
}

// Paths

QUPathName copyPath(QUPathName path) {
    return guarded([&] { return path ? newPath(textOf(path)) : nullptr; });
}

// Must match the allocator behind newPath, whose strings come from copyForHost.
void releasePath(QUPathName path) { QUfree(path); }

// A leading slash marks the text as device-independent; anything else is a system path and is made
// absolute. The file need not exist yet.
QUPathName pathFromText(std::string_view text) {
    return text.starts_with('/') ? QUWin32PathFromDIPath(text, nullptr, /*mustExist=*/false)
                                 : newPath(pathText::absolute(text));
}

QUPathName createPathName(QUAtom kind, const void* data, QUPathName) {
    return guarded([&]() -> QUPathName {
        const bool isText = kind == "DIPathWithASText"_atom || kind == "DIPathWithQUText"_atom;
        // The kind is checked before the data, so an unknown kind is an error even with null data,
        // while a known one then gives null.
        require(isText || kind == atom::Cstring || kind == "DIPath"_atom);
        if (!data) return nullptr;
        if (isText) return pathFromText(utf8Of(static_cast<QUText>(const_cast<void*>(data))));
        const auto* string = static_cast<const char*>(data);
        // Unlike pathFromText, a C string is taken as a system path even if it starts with a
        // slash.
        return kind == atom::Cstring ? newPath(pathText::absolute(string))
                                     : QUWin32PathFromDIPath(string, nullptr, /*mustExist=*/false);
    });
}

QUErrorCode getName(QUPathName path, char* buffer, int32_t size) {
    if (!path || !buffer || size < 0) return error::BadParameter;
    // Delivers just the last part of the path, so the whole path cannot be had through this
    // procedure.
    copyToBuffer(pathText::nameOf(textOf(path)), buffer, size);
    return 0;
}

// The text of a local path serves as its device-independent form, so only a base changes it.
std::string deviceIndependent(QUPathName path, QUPathName base) {
    return base ? pathText::relativeTo(textOf(path), textOf(base)) : textOf(path);
}

char* diPathFromPath(QUPathName path, QUPathName base) {
    return guarded([&] { return path ? copyForHost(deviceIndependent(path, base)) : nullptr; });
}

QUErrorCode diPathFromPathAsQUText(QUPathName path, QUPathName base, QUText text) {
    return attempt([&] {
        require(path && text);
        setUtf8(text, deviceIndependent(path, base));
    });
}

QUPathName pathFromDIPath(const char* diPath, QUPathName base) {
    // A missing file gives null here, whereas createPathName accepts names of files that are yet
    // to be written.
    return guarded([&] { return diPath ? QUWin32PathFromDIPath(diPath, base, /*mustExist=*/true) : nullptr; });
}

QUPathName pathFromDIPathQUText(QUText diPath, QUPathName base) {
    return guarded([&] { return diPath ? QUWin32PathFromDIPath(utf8Of(diPath), base, /*mustExist=*/true) : nullptr; });
}

char* urlFromPath(QUPathName path) {
    return guarded([&] { return path ? copyForHost(pathText::fileUrl(textOf(path))) : nullptr; });
}

QUPathName acquireParent(QUPathName path) {
    const std::string_view parent = pathText::parentOf(textOf(path));
    // Null where there is no parent, so a caller climbing through folders knows when to stop.
    return guarded([&] { return parent.empty() ? nullptr : newPath(parent); });
}

char* displayStringFromPath(QUPathName path) {
    // textOf turns a null path into an empty text, so null and empty paths both give null.
    return guarded([&] { return *textOf(path) ? copyForHost(textOf(path)) : nullptr; });
}

QUErrorCode displayQUTextFromPath(QUPathName path, QUText text) { return diPathFromPathAsQUText(path, nullptr, text); }

QUErrorCode acquirePlatformPath(QUPathName path, QUAtom kind, QUPlatformPath* platformPath) {
    return attempt([&] {
        require(path && platformPath);
        // The record holds its own copy of the path and does not depend on the caller's. The kind
        // is stored without being checked.
        auto record = std::make_unique<QUPlatformPathRec>();
        *record = {kind, copyPath(path)};
        *platformPath = record.release();
    });
}

void releasePlatformPath(QUPlatformPath platformPath) {
    // Frees the path copy first and then the record itself; null is accepted.
    if (const std::unique_ptr<QUPlatformPathRec> record{platformPath}) releasePath(record->path);
}

// Properties and folders

QUBool convertTime(const std::optional<platform::FileTime>& time, QUFileDate& date) {
    const time_t seconds = time ? time->seconds : 0;
    tm utc;
    if (!time || !gmtime_r(&seconds, &utc)) return false;
    // The system counts years from 1900 and months from 0, so 124 and 2 become 2024 and 3.
    // Milliseconds are rounded down: 123456789 ns give 123.
    date = {.year = int16_t(utc.tm_year + 1900),
            .month = int16_t(utc.tm_mon + 1),
            .day = int16_t(utc.tm_mday),
            .hour = int16_t(utc.tm_hour),
            .minute = int16_t(utc.tm_min),
            .second = int16_t(utc.tm_sec),
            .millisecond = int16_t(time->nanoseconds / 1'000'000),
            .dayOfWeek = int16_t(utc.tm_wday)};
    return true;
}

bool describeItem(const char* path, bool withFolderDates, QUFileSysItemProps& props) {
    const auto info = platform::itemInfo(path);
    // For a missing item this is the only field written, so callers must check it before they read
    // the others.
    props.present = info.has_value();
    if (!info) return false;

    props.folder = info->isFolder;
    // Tests the first character of the name. This relies on parentOf keeping the trailing slash;
    // otherwise the rest would start with that slash and nothing would count as hidden.
    props.hidden = std::string_view(path).substr(pathText::parentOf(path).size()).starts_with('.');
    props.readOnly = info->readOnly;
    // Folders get dates in listings only. A direct query marks both of their dates as invalid.
    const bool dated = !info->isFolder || withFolderDates;
    props.creationDateValid = dated && convertTime(info->created, props.creationDate);
    props.modificationDateValid = dated && convertTime(info->modified, props.modificationDate);
    if (info->isFolder) {
        props.folderMarker = -1;
    } else {
        // The size is split into halves: 5000000000 bytes give a low part of 705032704 and a high
        // part of 1.
        props.sizeLow = uint32_t(info->size);
        props.sizeHigh = uint32_t(info->size >> 32);
    }
    props.reserved[0] = props.reserved[1] = 0;
    return true;
}

QUErrorCode getItemProps(QUPathName path, QUFileSysItemProps* props) {
    // Null arguments count as success, with nothing written.
    if (!path || !props) return 0;
    // The caller fills in `size` beforehand; a record that still has 0 there is refused.
    if (props->size == 0) return error::BadParameter;
    return describeItem(textOf(path), /*withFolderDates=*/false, *props) ? 0 : error::Internal;
}

// The state behind a folder iterator: a snapshot of the names and the index of the next one. Items
// added later do not show up, and one that has been deleted meanwhile is still delivered, but
// described as not present.
struct Listing {
    std::string folder;
    std::vector<std::string> names;
    size_t next = 0;
};

Listing* listingOf(QUFolderIterator iterator) { return reinterpret_cast<Listing*>(iterator); }

// Clears `item` first, so the end of the listing also leaves a null path. Each delivered path
// belongs to the caller, who may pass null for whatever is not wanted.
bool deliverNext(Listing& listing, QUFileSysItemProps* props, QUPathName* item) {
    if (item) *item = nullptr;
    if (listing.next == listing.names.size()) return false;
    const std::string path = listing.folder + listing.names[listing.next++];
    if (props) describeItem(path.c_str(), /*withFolderDates=*/true, *props);
    if (item) *item = newPath(path);
    return true;
}

QUFolderIterator firstFolderItem(QUPathName folder, QUFileSysItemProps* props, QUPathName* item) {
    return guarded([&] {
        require(folder);
        auto listing = std::make_unique<Listing>();
        listing->folder = textOf(folder);
        if (!listing->folder.ends_with('/')) listing->folder += '/';
        if (const int result = platform::listFolder(listing->folder, listing->names)) fail(QUWin32ErrorFromOS(result));
        // Sorting makes the order independent of how the system lists the folder.
        std::ranges::sort(listing->names);
        // The first item is delivered right here, so nextFolderItem goes on with the second. For
        // an empty folder the listing is freed and the iterator is null.
        return reinterpret_cast<QUFolderIterator>(deliverNext(*listing, props, item) ? listing.release() : nullptr);
    });
}

QUBool nextFolderItem(QUFolderIterator iterator, QUFileSysItemProps* props, QUPathName* item) {
    return guarded([&] {
        require(iterator);
        return deliverNext(*listingOf(iterator), props, item);
    });
}

// Taking ownership is all it needs: the listing is deleted at the closing brace, and null does
// nothing.
void destroyFolderIterator(QUFolderIterator iterator) { const std::unique_ptr<Listing> listing(listingOf(iterator)); }

// The initializers must keep the order of the record's members. A procedure that is left out stays
// null, which the forwarding functions treat as not implemented.
constinit QUFileSysRec procedures{
    .size = sizeof(QUFileSysRec),
    .open = open,
    .close = close,
    .flush = flush,
    .setPos = setPos,
    .getPos = getPos,
    .setEOF = setEOF,
    .getEOF = getEOF,
    .read = read,
    .write = write,
    .remove = remove,
    .rename = rename,
    .isSameFile = namesSameFile,
    .getName = getName,
    .getTempPathName = getTempPathName,
    .copyPath = copyPath,
    .diPathFromPath = diPathFromPath,
    .pathFromDIPath = pathFromDIPath,
    .releasePath = releasePath,
    .getFileSysName = [] { return atom::DOS; },
    .getStorageFreeSpace = getStorageFreeSpace,
    .isNotDiskFile = isNotDiskFile,
    .createPathName = createPathName,
    .getItemProps = getItemProps,
    .firstFolderItem = firstFolderItem,
    .nextFolderItem = nextFolderItem,
    .destroyFolderIterator = destroyFolderIterator,
    .urlFromPath = urlFromPath,
    .acquireParent = acquireParent,
    .displayStringFromPath = displayStringFromPath,
    .acquirePlatformPath = acquirePlatformPath,
    .releasePlatformPath = releasePlatformPath,
    .displayQUTextFromPath = displayQUTextFromPath,
    .diPathFromPathAsQUText = diPathFromPathAsQUText,
    .pathFromDIPathQUText = pathFromDIPathQUText,
};

}  // namespace

// The address also serves as an identity: QUFileSysGetPathString compares with it to recognise
// local paths.
QUFileSys localFileSystem() { return &procedures; }

void setTemporaryFolder(std::string_view folder) {
    std::string& configured = immortal<TemporaryFolder>().path;
    // Made absolute at once, so a later change of the working directory does not redirect
    // temporary files. An empty folder goes back to the system's.
    configured = folder.empty() ? "" : pathText::absolute(folder);
    // Clears out leftovers in a configured folder only; the system's is not swept.
    if (!configured.empty()) platform::removeStaleTemporaryFiles(configured);
}

bool readLocalFileAt(QUMDFile handle, uint64_t offset, std::span<uint8_t> out, size_t& count) {
    return handle && fileOf(handle)->readAt(offset, out, count) == 0;
}

// Opens the new file before the old one closes, so `handle` stays valid if opening fails. It must
// refer to an open file.
QUErrorCode reopenLocalFile(QUMDFile& handle, QUPathName path, uint16_t mode) {
    QUMDFile opened = nullptr;
    if (const QUErrorCode code = openInPlaceOf(fileOf(handle), path, mode, &opened)) return code;
    // `handle` is already the new file here, so an error from this line concerns closing the old
    // one.
    return close(std::exchange(handle, opened));
}

// The duplicate is a separate object that the caller has to close.
QUMDFile duplicateLocalHandle(QUMDFile handle) { return handle ? fileOf(handle)->duplicate().release() : nullptr; }

// False once the path is gone or another file has taken its place, even though the handle itself
// still works.
bool isLocalHandleOf(QUMDFile handle, QUPathName path) {
    const auto item = platform::itemInfo(textOf(path));
    return handle && item && item->identity == fileOf(handle)->identity();
}

QUPathName QUWin32PathFromDIPath(std::string_view diPath, QUPathName base, bool mustExist) {
    const auto path = pathText::fromDeviceIndependent(diPath, base ? textOf(base) : nullptr);
    if (!path) return nullptr;
    if (mustExist) {
        const auto info = platform::itemInfo(path->c_str());
        // A folder counts as missing, since a file is asked for.
        if (!info || info->isFolder) return nullptr;
    }
    return newPath(*path);
}

}  // namespace nimbrel
