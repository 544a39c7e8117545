/*
 * Decodes the streams of a page walk and keeps their bytes for reuse, while a chain of running
 * streams, linked from each to its invoker, detects recursion and excessive depth.
 */
#include "content/nesting.h"

#include "content/interpreter/content_data.h"
#include "support/call_bounds.h"
#include "support/limits.h"

namespace nimbrel {

std::shared_ptr<const Bytes> NestingContext::contentOf(QabObj stream, bool isImage) {
    checkTime();
    return decodedOnce(stream, isImage);
}

std::shared_ptr<const Bytes> NestingContext::decodedOnce(QabObj stream, bool isImage) {
    constexpr size_t mostKeptBytes = 32 << 20;
    if (const auto found = decoded_.find(ObjKey(stream)); found != decoded_.end()) return found->second;
    // The limit is tested before decoding, so the kept bytes may pass 32 MiB by one stream.
    // Clearing drops only the table's shares; a caller that still holds a pointer keeps its bytes.
    if (decodedBytes_ > mostKeptBytes) {
        decoded_.clear();
        decodedBytes_ = 0;
    }
    const auto content = std::make_shared<const Bytes>(decodeContent(stream, isImage).bytes);
    decodedBytes_ += content->size();
    return decoded_[ObjKey(stream)] = content;
}

RunningStream::RunningStream(const RunningStream& invoker, QabObj stream)
    : context_(invoker.context_), invoker_(&invoker), stream_(stream) {
    ++context_.depth_;
}

bool RunningStream::mayInvoke(QabObj stream) const {
    require(context_.depth_ <= limit::formDepth, error::TooComplex);
    for (const RunningStream* link = this; link; link = link->invoker_)
        if (link->stream_ == ObjKey(stream)) return false;
    return true;
}

}  // namespace nimbrel
