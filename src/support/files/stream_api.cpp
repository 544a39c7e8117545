// The exported stream functions, and the kinds of stream that only they make.
#include <algorithm>
#include <array>
#include <atomic>

#include "support/files/file_range.h"

namespace nimbrel {
namespace {

constexpr uint16_t smallestFileBuffer = 4096;
constexpr uint16_t largestFileBuffer = 32000;

std::atomic<void (*)()> idleProcedure;

class ProcedureStream final : public Stream {
public:
    ProcedureStream(QUStmProc procedure, void* clientData) : procedure_(procedure), clientData_(clientData) {}

private:
    static constexpr int32_t blockSize = 1024;

    ByteView nextBlock() override {
        const int32_t count = procedure_ ? procedure_(block_.data(), blockSize, clientData_) : 0;
        // A negative count becomes an empty block, which ends the data, and one above 1024 is cut
        // to the block's size.
        return asBytes({block_.data(), size_t(std::clamp(count, 0, blockSize))});
    }

    // A short block ends the read: the host is not asked again until the next one.
    size_t readBeyondBlock(std::span<uint8_t> out) override {
        size_t stored = 0;
        // The window is empty on entry, so each `peek` asks the host for a new block, and the
        // loop's last step copies it. If 3000 bytes are wanted and the host gives 1024 and then
        // 500, the read returns 1524 without a third call.
        for (bool fullBlock = true; fullBlock && stored < out.size(); stored += takeBuffered(out.subspan(stored)))
            fullBlock = peek().size() == blockSize;
        return stored;
    }

    QUStmProc procedure_;
    void* clientData_;
    std::array<char, blockSize> block_;
};

// Keeps only the file's handle, so closing the stream leaves the file open. Reading from it finds
// the end at once.
class FileWriteStream final : public Stream {
public:
    explicit FileWriteStream(QUFile file) : file_(file) {}

    size_t write(ByteView bytes) override { return QUFileWrite(file_, bytes.data(), int32_t(bytes.size())); }

private:
    ByteView nextBlock() override { return {}; }

    QUFile file_;
};

}  // namespace

void setStreamIdleProcedure(void (*procedure)()) { idleProcedure = procedure; }

}  // namespace nimbrel

using namespace nimbrel;

QUStm QUMemStmRdOpen(const void* data, uint32_t length) {
    // The bytes are not copied and must outlive the stream. Null data make an empty stream,
    // whatever the length. The caller owns the result and ends it with `QUStmClose`.
    return guarded([&] { return std::make_unique<MemoryStream>(data, data ? length : 0).release(); });
}

QUStm QUFileStmRdOpen(QUFile file, uint16_t bufferSize) {
    return guarded([&] {
        const uint32_t length = QUFileGetEOF(file);
        const uint16_t blockSize = std::clamp(bufferSize, smallestFileBuffer, largestFileBuffer);
        // The requested size is first brought into 4096 to 32000, then cut to the file's length: a
        // request for 0 on a 100-byte file gives a 100-byte buffer.
        auto reader = std::make_unique<QUFileRangeReader>(std::min<size_t>(blockSize, length));
        // Reading starts at the file's current position, not at its beginning.
        reader->setSource(file, QUFileGetPos(file), length);
        return reader.release();
    });
}

QUStm QUProcStmRdOpen(QUStmProc procedure, void* clientData) {
    return guarded([&] { return std::make_unique<ProcedureStream>(procedure, clientData).release(); });
}

QUStm QUFileStmWrOpen(QUFile file) {
    return guarded([&] { return std::make_unique<FileWriteStream>(file).release(); });
}

int32_t QUStmRead(void* buffer, int32_t itemSize, int32_t itemCount, QUStm stream) {
    return guarded([&] {
        // Runs even when the stream or buffer is null and nothing will be read.
        if (const auto idle = idleProcedure.load()) idle();
        // The result counts bytes, not items.
        return stream && buffer ? int32_t(stream->read(buffer, itemBytes(itemSize, itemCount))) : 0;
    });
}

int32_t QUStmWrite(const void* buffer, int32_t itemSize, int32_t itemCount, QUStm stream) {
    if (!stream || !buffer) return 0;
    const ByteView bytes(static_cast<const uint8_t*>(buffer), itemBytes(itemSize, itemCount));
    return guarded([&] { return int32_t(stream->write(bytes)); });
}

void QUStmClose(QUStm stream) {
    // A `StreamPtr` made from a plain pointer owns it, so the stream is deleted as `closing`
    // leaves scope; null is ignored.
    guarded([&] { const StreamPtr closing(stream); });
}
