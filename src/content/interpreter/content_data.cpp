/*
 * Decodes a content stream into one contiguous buffer. Blocks are peeked, appended and consumed
 * until an empty one ends the data or the size limit stops it, with makeRoom growing the buffer
 * ahead of the appends. An error is returned beside the bytes decoded before it.
 */
#include "content/interpreter/content_data.h"

#include "objects/access.h"
#include "objects/streams/stream_open.h"
#include "platform/system.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

/// Large content grows in long strides: room that is never written costs nothing, but every move touches fresh memory.
void makeRoom(Bytes& bytes, size_t needed) {
    constexpr size_t largeContent = 64 << 10, growth = 8, longStride = 64 << 20;
    if (needed <= bytes.capacity() || needed < largeContent) return;
    // The factor of 8 is the smaller up to about 10.7 MB: 100 KB reserves 800 KB, but 20 MB
    // reserves 104 MB.
    bytes.reserve(std::min(growth * needed, 2 * needed + longStride));
    preferHugePages(bytes.data(), bytes.capacity());
}

}  // namespace

DecodedContent decodeContent(QabObj stream, bool isImage) {
    DecodedContent content;
    content.error = attempt([&] {
        const StreamPtr decoded = isImage ? openStream(stream) : openText(stream, ExternalData::Honour);
        for (ByteView block; !(block = decoded->peek()).empty(); decoded->consume(block.size())) {
            require(content.bytes.size() + block.size() <= limit::contentBytes, error::TooComplex);
            makeRoom(content.bytes, content.bytes.size() + block.size());
            content.bytes.insert(content.bytes.end(), block.begin(), block.end());
        }
    });
    return content;
}

}  // namespace nimbrel
