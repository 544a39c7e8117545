#include "support/files/url_file_system.h"

#include <nimbrel/files.h>

#include <algorithm>
#include <map>
#include <set>

#include "platform/http.h"
#include "support/atoms.h"
#include "support/bytes.h"
#include "support/files/prefetch.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

constexpr uint64_t blockBytes = 64 * 1024;
constexpr uint64_t maxRequestBlocks = 64;
constexpr QUErrorCode lengthUnknown = 0xFFFFFFFF;

/// Visits each block once, however the ranges, which come from a file's hints, overlap.
std::set<uint64_t> blocksCovering(std::vector<ByteRange> ranges) {
    std::ranges::sort(ranges, {}, &ByteRange::offset);
    std::set<uint64_t> blocks;
    uint64_t next = 0;
    for (const auto [offset, length] : ranges)
        for (next = std::max(next, offset / blockBytes); next * blockBytes < uint64_t(offset) + length; ++next)
            blocks.insert(next);
    return blocks;
}

/// An open URL. Every block that has arrived is kept, so nothing is asked for twice.
class UrlFile {
public:
    explicit UrlFile(const char* url) : resource_(url) {}

    uint32_t position = 0;

    std::optional<uint64_t> length() {
        if (!length_) length_ = resource_.length();
        return length_;
    }

    size_t read(std::span<uint8_t> out) {
        size_t done = 0;
        while (done < out.size() && !isBeyondEnd(position)) {
            const uint64_t index = position / blockBytes;
            if (!blocks_.contains(index)) fetchForRead(index, (position + out.size() - done - 1) / blockBytes);
            if (isBeyondEnd(position)) break;
            const ByteView block = blocks_.at(index);
            const size_t start = position % blockBytes;
            const size_t count = std::min(block.size() - start, out.size() - done);
            std::ranges::copy(block.subspan(start, count), out.begin() + done);
            done += count;
            position += uint32_t(count);
        }
        return done;
    }

    void prefetch(std::span<const ByteRange> ranges) {
        const std::set<uint64_t> wanted = blocksCovering({ranges.begin(), ranges.end()});
        for (const uint64_t first : wanted) {
            if (blocks_.contains(first) || isBeyondEnd(first * blockBytes)) continue;
            uint64_t last = first;
            while (last - first + 1 < maxRequestBlocks && wanted.contains(last + 1)) ++last;
            fetch(first, last);
        }
    }

private:
    bool isBeyondEnd(uint64_t offset) const { return offset >= std::min(end_, length_.value_or(end_)); }

    /// A reader that goes straight through the file gets ever more of it at once.
    void fetchForRead(uint64_t first, uint64_t last) {
        if (first != nextInSequence_) blocksReadInSequence_ = 0;
        const uint64_t count = std::min(std::max(last - first + 1, blocksReadInSequence_ / 2), maxRequestBlocks);
        nextInSequence_ = first + count;
        blocksReadInSequence_ += count;
        fetch(first, first + count - 1);
    }

    /// Fetches from block `first` up to block `last`, or to the first one that is there already.
    void fetch(uint64_t first, uint64_t last) {
        if (const auto present = blocks_.upper_bound(first); present != blocks_.end())
            last = std::min(last, present->first - 1);
        const uint64_t offset = first * blockBytes, count = (last - first + 1) * blockBytes;
        const std::optional<HttpResource::Part> part = resource_.fetch(offset, count);
        require(part.has_value(), error::FileTimeout);

        const ByteView bytes = part->bytes;
        if (part->offset != offset || bytes.size() != count) end_ = std::min(end_, part->offset + bytes.size());
        for (size_t start = 0; start < bytes.size(); start += blockBytes) {
            const ByteView block = bytes.subspan(start, std::min<size_t>(blockBytes, bytes.size() - start));
            blocks_.try_emplace((part->offset + start) / blockBytes, block.begin(), block.end());
        }
    }

    HttpResource resource_;
    std::map<uint64_t, Bytes> blocks_;
    std::optional<uint64_t> length_;
    /// No byte lies at or behind this offset.
    uint64_t end_ = UINT32_MAX;
    uint64_t nextInSequence_ = 0;
    uint64_t blocksReadInSequence_ = 0;
};

UrlFile& fileOf(QUMDFile handle) { return *static_cast<UrlFile*>(handle); }

// A path is the text of the URL.
const char* textOf(QUPathName path) { return reinterpret_cast<const char*>(path); }
QUPathName makePath(const void* url) {
    return url ? reinterpret_cast<QUPathName>(copyForHost(static_cast<const char*>(url))) : nullptr;
}

QUErrorCode openUrl(QUPathName path, uint16_t, QUMDFile* handle) {
    return attempt([&] {
        require(path != nullptr);
        *handle = std::make_unique<UrlFile>(textOf(path)).release();
    });
}

QUErrorCode closeUrl(QUMDFile handle) {
    const std::unique_ptr<UrlFile> file(&fileOf(handle));
    return 0;
}

QUErrorCode setPosition(QUMDFile handle, uint32_t position) {
    fileOf(handle).position = position;
    return 0;
}

QUErrorCode getPosition(QUMDFile handle, uint32_t* position) {
    *position = fileOf(handle).position;
    return 0;
}

QUErrorCode getLength(QUMDFile handle, uint32_t* length) {
    const uint64_t announced = valueOr(UINT64_MAX, [&] { return fileOf(handle).length().value_or(UINT64_MAX); });
    *length = announced < UINT32_MAX ? uint32_t(announced) : 0;
    return announced < UINT32_MAX ? 0 : lengthUnknown;
}

int32_t readUrl(void* buffer, int32_t itemSize, int32_t itemCount, QUMDFile handle, QUErrorCode*) {
    const int64_t count = int64_t(itemSize) * itemCount;
    if (count < 0 || count > INT32_MAX) return -1;
    UrlFile& file = fileOf(handle);
    const uint32_t start = file.position;
    const int32_t done = valueOr(-1, [&] {
        return int32_t(file.read({static_cast<uint8_t*>(buffer), size_t(count)}));
    });
    if (done < 0) file.position = start;
    return done;
}

QUErrorCode getName(QUPathName path, char* buffer, int32_t size) {
    copyToBuffer(textOf(path), buffer, size);
    return 0;
}

constinit QUFileSysRec urlFileSystem = {
    .size = sizeof(QUFileSysRec),
    .open = openUrl,
    .close = closeUrl,
    .setPos = setPosition,
    .getPos = getPosition,
    .getEOF = getLength,
    .read = readUrl,
    .getName = getName,
    .copyPath = [](QUPathName path) { return makePath(path); },
    .pathFromDIPath = [](const char* text, QUPathName) { return makePath(text); },
    .releasePath = [](QUPathName path) { QUfree(path); },
    .getFileSysName = [] { return "URL"_atom; },
    .createPathName = [](QUAtom, const void* text, QUPathName) { return makePath(text); },
};

void prefetchUrl(QUFile file, std::span<const ByteRange> ranges) {
    QUMDFile handle = nullptr;
    QUFileSys fileSys = nullptr;
    if (QUFileGetMDFile(file, &handle, &fileSys) && fileSys == &urlFileSystem) fileOf(handle).prefetch(ranges);
}

}  // namespace

QUFileSys QUURLFileSysNew() {
    setPrefetchProcedure(prefetchUrl);
    return &urlFileSystem;
}

}  // namespace nimbrel
