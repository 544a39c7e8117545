// Content that runs inside other content: forms, patterns, soft masks and Type 3 glyphs.
#pragma once

#include <memory>
#include <unordered_map>

#include "content/display_list/recorded_streams.h"
#include "support/bytes.h"

namespace nimbrel {

/// What all streams of one walk through a page share: the decoded bytes, and the bound on depth.
class NestingContext {
public:
    /// A stream is decoded once, however often it is used. What cannot be decoded is left out.
    std::shared_ptr<const Bytes> contentOf(QabObj stream, bool isImage = false);

    RecordedStreams recorded;

private:
    friend class RunningStream;

    std::shared_ptr<const Bytes> decodedOnce(QabObj stream, bool isImage);

    std::unordered_map<ObjKey, std::shared_ptr<const Bytes>> decoded_;
    size_t decodedBytes_ = 0;
    size_t depth_ = 0;
};

/// A stream while it runs, as a link in the chain of those that have invoked it.
class RunningStream {
public:
    /// The start of a chain: a page.
    explicit RunningStream(NestingContext& context) : context_(context) { ++context_.depth_; }
    RunningStream(const RunningStream& invoker, QabObj stream);
    ~RunningStream() { --context_.depth_; }
    RunningStream(const RunningStream&) = delete;
    RunningStream& operator=(const RunningStream&) = delete;

    /// False for a stream that would run inside itself. Fails when the nesting has gone too deep.
    bool mayInvoke(QabObj stream) const;

private:
    NestingContext& context_;
    const RunningStream* invoker_ = nullptr;
    ObjKey stream_;
};

/// A form's own resources, or else those of its invoker.
inline QabObj resourcesOf(QabObj form, QabObj fallback) { return getDict(form, atom::Resources).value_or(fallback); }

}  // namespace nimbrel
