/*
 * Serves a URL as a file by fetching blocks of 64 KiB when a read or a hint asks for them. The
 * callbacks in urlFileSystem work on handles, each of which pairs a shared UrlFile with its own
 * position, so duplicates share blocks but not positions. A read copies from the blocks that have
 * arrived and hands a missing one to waitFor. That fetches it on the spot or, under
 * waitingUnlocked, notes the fetch and fails, so that the caller can wait without its lock and
 * start again.
 */
#include "support/files/url_file_system.h"

#include <nimbrel/files.h>

#include <algorithm>
#include <map>
#include <set>

#include "platform/http.h"
#include "support/atoms.h"
#include "support/bytes.h"
#include "support/files/prefetch.h"
#include "support/files/waiting.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

constexpr uint64_t blockBytes = 64 * 1024;
constexpr uint64_t maxRequestBlocks = 64;
constexpr QUErrorCode lengthUnknown = 0xFFFFFFFF;

/// Visits each block once, however the ranges, which come from a file's hints, overlap.
std::set<uint64_t> blocksCovering(std::vector<ByteRange> ranges) {
    // Sorting lets `next` only go up: with 70000 bytes at 0 and 10 at 65000, the first range gives
    // blocks 0 and 1, and the second starts at 2 and adds none.
    std::ranges::sort(ranges, {}, &ByteRange::offset);
    std::set<uint64_t> blocks;
    uint64_t next = 0;
    for (const auto [offset, length] : ranges)
        for (next = std::max(next, offset / blockBytes); next * blockBytes < uint64_t(offset) + length; ++next)
            blocks.insert(next);
    return blocks;
}

/// What has arrived of a URL. Every block is kept, so nothing is asked for twice. Threads share it, and none holds its
/// lock while it waits.
class UrlFile : public std::enable_shared_from_this<UrlFile> {
public:
    explicit UrlFile(const char* url) : resource_(url, isWaitStopped) {}

    std::optional<uint64_t> length() { return resource_.length(); }

    size_t readAt(uint64_t offset, std::span<uint8_t> out) {
        size_t done = 0;
        while (done < out.size()) {
            // Reading 100000 bytes at 60000 takes 5536 from block 0, 65536 from block 1 and 28928
            // from block 2. If block 0 is missing, blocks 0 to 2 are asked for together.
            const uint64_t next = offset + done;
            const std::optional<size_t> count = copyArrived(next, out.subspan(done));
            // An empty optional is not equal to 0, so a missing block goes on to the wait and only
            // the end of the file stops here.
            if (count == 0) break;
            // The wait may run after this call has failed, so it holds its own share of the file.
            if (count)
                done += *count;
            else
                waitFor([file = shared_from_this(), first = next / blockBytes,
                         last = (offset + out.size() - 1) / blockBytes] { file->fetchForRead(first, last); });
        }
        return done;
    }

    void prefetch(std::span<const ByteRange> ranges) {
        std::set<uint64_t> missing = blocksCovering({ranges.begin(), ranges.end()});
        {
            const std::lock_guard lock(lock_);
            std::erase_if(missing, [&](uint64_t block) { return blocks_.contains(block) || isBeyondEnd(block); });
        }
        if (!missing.empty())
            waitFor([file = shared_from_this(), missing = std::move(missing)] { file->fetch(missing); });
    }

private:
    // The caller holds lock_. At a length of 131072, block 2 is beyond the end; with one byte more
    // it is not.
    bool isBeyondEnd(uint64_t block) const { return block * blockBytes >= length_; }

    /// Copies from one block; nothing if it has not arrived, and 0 bytes at the end of the file.
    std::optional<size_t> copyArrived(uint64_t offset, std::span<uint8_t> out) {
        const std::lock_guard lock(lock_);
        if (offset >= length_) return 0;
        const auto found = blocks_.find(offset / blockBytes);
        if (found == blocks_.end()) return std::nullopt;
        const ByteView bytes = ByteView(found->second).subspan(offset % blockBytes);
        const size_t count = std::min(bytes.size(), out.size());
        std::copy_n(bytes.begin(), count, out.begin());
        return count;
    }

    /// A reader that goes straight through the file gets ever more of it at once.
    void fetchForRead(uint64_t first, uint64_t last) {
        uint64_t count;
        {
            const std::lock_guard lock(lock_);
            // Misses of one block each in sequence fetch 1, 1, 1, 1, 2, 3 and then 4 blocks, and
            // so on up to 64. A miss elsewhere starts over with what the read needs.
            if (first != nextInSequence_) blocksReadInSequence_ = 0;
            count = std::min(std::max(last - first + 1, blocksReadInSequence_ / 2), maxRequestBlocks);
            nextInSequence_ = first + count;
            blocksReadInSequence_ += count;
        }
        fetch(first, first + count - 1);
    }

    void fetch(const std::set<uint64_t>& blocks) {
        // Blocks 3, 4, 5 and 9 become two requests, 3 to 5 and 9. The inner condition has already
        // moved on to the block that ends a run, so the next round starts there.
        for (auto block = blocks.begin(); block != blocks.end();) {
            const uint64_t first = *block;
            uint64_t last = first;
            while (++block != blocks.end() && *block == last + 1 && last - first + 1 < maxRequestBlocks) ++last;
            fetch(first, last);
        }
    }

    /// Fetches from block `first` up to block `last`, or to the first one that is there already.
    void fetch(uint64_t first, uint64_t last) {
        {
            const std::lock_guard lock(lock_);
            // If 4 to 9 are asked for and 7 is there, `last` becomes 6.
            const auto present = blocks_.lower_bound(first);
            if (isBeyondEnd(first) || (present != blocks_.end() && present->first == first)) return;
            if (present != blocks_.end()) last = std::min(last, present->first - 1);
        }
        // The request runs without the lock, so other threads can go on copying. If two fetch the
        // same block, try_emplace keeps the one stored first.
        const auto part = resource_.fetch(first * blockBytes, (last - first + 1) * blockBytes);
        require(part.has_value(), error::FileTimeout);

        const std::lock_guard lock(lock_);
        length_ = *resource_.length();
        const ByteView bytes = part->bytes;
        // An answer of 150000 bytes at offset 262144 fills blocks 4 and 5 and leaves 18928 bytes
        // for block 6.
        for (size_t start = 0; start < bytes.size(); start += blockBytes) {
            const ByteView block = bytes.subspan(start, std::min<size_t>(blockBytes, bytes.size() - start));
            blocks_.try_emplace((part->offset + start) / blockBytes, block.begin(), block.end());
        }
    }

    HttpResource resource_;
    // Guards the blocks, the length and the sequence counters, and is not held during a request.
    std::mutex lock_;
    std::map<uint64_t, Bytes> blocks_;
    /// Known once something has arrived.
    uint64_t length_ = UINT64_MAX;
    uint64_t nextInSequence_ = 0;
    uint64_t blocksReadInSequence_ = 0;
};

struct OpenUrl {
    std::shared_ptr<UrlFile> file;
    uint32_t position = 0;
};

// The cast is unchecked, so the handle must come from openUrl or duplicateUrlHandle.
OpenUrl& openUrlOf(QUMDFile handle) { return *static_cast<OpenUrl*>(handle); }

// A path is the text of the URL.
const char* textOf(QUPathName path) { return reinterpret_cast<const char*>(path); }
QUPathName makePath(const void* url) {
    return url ? reinterpret_cast<QUPathName>(copyForHost(static_cast<const char*>(url))) : nullptr;
}

QUErrorCode openUrl(QUPathName path, uint16_t, QUMDFile* handle) {
    return attempt([&] {
        require(path != nullptr);
        *handle = new OpenUrl{std::make_shared<UrlFile>(textOf(path))};
    });
}

// The blocks stay while another handle or a noted wait still shares the file.
QUErrorCode closeUrl(QUMDFile handle) {
    const std::unique_ptr<OpenUrl> closing(&openUrlOf(handle));
    return 0;
}

QUErrorCode setPosition(QUMDFile handle, uint32_t position) {
    openUrlOf(handle).position = position;
    return 0;
}

QUErrorCode getPosition(QUMDFile handle, uint32_t* position) {
    *position = openUrlOf(handle).position;
    return 0;
}

QUErrorCode getLength(QUMDFile handle, uint32_t* length) {
    // A failure counts as an unknown length. The largest length that can be told is 4294967294.
    const uint64_t announced =
        valueOr(UINT64_MAX, [&] { return openUrlOf(handle).file->length().value_or(UINT64_MAX); });
    *length = announced < UINT32_MAX ? uint32_t(announced) : 0;
    return announced < UINT32_MAX ? 0 : lengthUnknown;
}

int32_t readUrl(void* buffer, int32_t itemSize, int32_t itemCount, QUMDFile handle, QUErrorCode*) {
    // In 32 bits, 65536 items of 65536 bytes would wrap to 0; here they are refused.
    const int64_t count = int64_t(itemSize) * itemCount;
    if (count < 0 || count > INT32_MAX) return -1;
    OpenUrl& url = openUrlOf(handle);
    const int32_t done = valueOr(-1, [&] {
        return int32_t(url.file->readAt(url.position, {static_cast<uint8_t*>(buffer), size_t(count)}));
    });
    url.position += std::max(done, 0);
    return done;
}

QUErrorCode getName(QUPathName path, char* buffer, int32_t size) {
    copyToBuffer(textOf(path), buffer, size);
    return 0;
}

// prefetchRanges knows the handles of this file system by the address of this record.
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

}  // namespace

QUFileSys QUURLFileSysNew() { return &urlFileSystem; }

size_t readUrlAt(QUMDFile handle, uint64_t offset, std::span<uint8_t> out) {
    return openUrlOf(handle).file->readAt(offset, out);
}

// The new handle starts at position 0, wherever the first one stands.
QUMDFile duplicateUrlHandle(QUMDFile handle) { return new OpenUrl{openUrlOf(handle).file}; }

void prefetchRanges(QUFile file, std::span<const ByteRange> ranges) {
    QUMDFile handle = nullptr;
    QUFileSys fileSys = nullptr;
    if (!ranges.empty() && QUFileGetMDFile(file, &handle, &fileSys) && fileSys == &urlFileSystem)
        openUrlOf(handle).file->prefetch(ranges);
}

}  // namespace nimbrel
