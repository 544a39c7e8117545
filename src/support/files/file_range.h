// Reading a range of a file that other readers share.
#pragma once

#include "support/files/file.h"
#include "support/files/stream.h"

namespace nimbrel {

/// Decrypts the data of one stream, piece by piece.
class StreamDecryptor {
public:
    virtual ~StreamDecryptor() = default;

    /// Announces the number of encrypted bytes.
    virtual void setLength(uint32_t /*length*/) {}

    /// Decrypts the first `count` bytes of `buffer` in place and returns the number of clear bytes.
    /// The buffer has room for twice the count, and every piece but the last holds whole cipher blocks.
    virtual size_t decrypt(std::span<uint8_t> buffer, size_t count, bool lastPiece) = 0;
};

/// A stream over a byte range of a file. It never moves the file's position, so any number of
/// readers can share one file.
class QUFileRangeReader final : public Stream {
public:
    /// The length of a range that runs to the end of the file.
    static constexpr uint64_t ToEndOfFile = UINT32_MAX;

    /// Makes a reader without data.
    explicit QUFileRangeReader(size_t bufferSize);

    /// Points the reader at a range of `file` and forgets all buffered bytes.
    void setSource(QUFile file, uint64_t start, uint64_t length, std::unique_ptr<StreamDecryptor> decryptor = {});

    /// The same for a reader that may outlive `file`.
    void holdSource(QUFile file, uint64_t start, uint64_t length, std::unique_ptr<StreamDecryptor> decryptor = {});

    /// Points the reader at the whole of `file`, which closes with the reader.
    void adoptSource(FilePtr file);

    /// The file offset of the next byte. Not for decrypting readers.
    uint64_t offset() const { return start_ + position(); }

    /// Moves to a file offset, keeping the buffer when it holds that byte. Not for decrypting readers.
    void seek(uint64_t offset);

private:
    ByteView nextBlock() override;
    size_t readBeyondBlock(std::span<uint8_t> out) override;
    size_t fetch(std::span<uint8_t> out);

    size_t bufferSize_;
    std::shared_ptr<FileBytes> held_;
    std::unique_ptr<uint8_t[]> buffer_;
    QUFile file_ = nullptr;
    FilePtr ownedFile_;
    std::unique_ptr<StreamDecryptor> decryptor_;
    uint64_t start_ = 0;
    uint64_t next_ = 0;
    uint64_t end_ = 0;
};

}  // namespace nimbrel
