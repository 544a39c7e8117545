/*
 * Serves a byte range of a file as blocks for the stream base class, decrypting them on the way if
 * a decryptor is set. A source must be set before there is anything to read. The range is kept in
 * absolute file offsets, with next_ as the next byte to fetch, while the base class counts its
 * position from start_. File access goes through fetch, which reads by offset and so leaves the
 * shared file position alone.
 */
#include "support/files/file_range.h"

#include <algorithm>

namespace nimbrel {
namespace {

// Room for a cipher to deliver a block that it held back from the piece before.
constexpr size_t cipherSlack = 64;

}  // namespace

QUFileRangeReader::QUFileRangeReader(size_t bufferSize) : bufferSize_(std::max<size_t>(bufferSize, 1)) {}

void QUFileRangeReader::setSource(QUFile file, uint64_t start, uint64_t length,
                                  std::unique_ptr<StreamDecryptor> decryptor) {
    restartAt(0);
    // The next source may need another capacity: with a bufferSize_ of 1024, plain data takes 1024
    // bytes, but decryption takes 2 * 1024 + 64 = 2112.
    buffer_.reset();
    file_ = file;
    held_.reset();
    start_ = next_ = start;
    end_ = start + length;
    decryptor_ = std::move(decryptor);
    if (decryptor_) decryptor_->setLength(static_cast<uint32_t>(length));
}

void QUFileRangeReader::holdSource(QUFile file, uint64_t start, uint64_t length,
                                   std::unique_ptr<StreamDecryptor> decryptor) {
    setSource(file, start, length, std::move(decryptor));
    // This has to follow setSource, which clears held_.
    if (file) held_ = bytesOf(file);
}

void QUFileRangeReader::adoptSource(FilePtr file) {
    setSource(file.get(), 0, QUFileGetEOF(file.get()));
    // A file adopted earlier closes here, once the reader no longer points at it.
    ownedFile_ = std::move(file);
}

void QUFileRangeReader::seek(uint64_t offset) {
    if (offset < start_) {
        // Positions are unsigned distances from start_, so going back before it has to move start_
        // itself.
        start_ = offset;
    } else if (moveWithinBlock(offset - start_)) {
        return;
    }
    restartAt(offset - start_);
    next_ = offset;
}

ByteView QUFileRangeReader::nextBlock() {
    const size_t capacity = decryptor_ ? 2 * bufferSize_ + cipherSlack : bufferSize_;
    if (!buffer_) buffer_ = std::make_unique_for_overwrite<uint8_t[]>(capacity);
    const std::span piece(buffer_.get(), bufferSize_);
    if (!decryptor_) return piece.first(fetch(piece));

    // A piece may hold nothing but the initial value.
    while (const size_t count = fetch(piece)) {
        // The last piece is recognised by the end of the range or by a short read, when the file
        // ends before the range does.
        const bool lastPiece = next_ >= end_ || count < piece.size();
        const size_t clear = decryptor_->decrypt({buffer_.get(), capacity}, count, lastPiece);
        if (clear != 0) return {buffer_.get(), std::min(clear, capacity)};
    }
    return {};
}

size_t QUFileRangeReader::readBeyondBlock(std::span<uint8_t> out) {
    if (decryptor_ || out.size() < bufferSize_) return Stream::readBeyondBlock(out);
    const size_t count = fetch(out);
    // These bytes bypassed the buffer, so the base class has to be told the new position.
    restartAt(next_ - start_);
    return count;
}

size_t QUFileRangeReader::fetch(std::span<uint8_t> out) {
    if (!file_ || next_ >= end_) return 0;
    const auto wanted = out.first(std::min<uint64_t>(out.size(), end_ - next_));
    const size_t count = held_ ? held_->readAt(next_, wanted) : readFileAt(file_, next_, wanted);
    next_ += count;
    return count;
}

}  // namespace nimbrel
