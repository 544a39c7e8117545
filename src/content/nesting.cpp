#include "content/nesting.h"

#include "content/interpreter/content_data.h"
#include "support/limits.h"
#include "support/work_budget.h"

namespace nimbrel {

std::shared_ptr<const Bytes> NestingContext::contentOf(QabObj stream) {
    constexpr size_t bytesPerRun = 256;
    if (runs_ >= limit::formRuns || !hasWorkLeft()) return std::make_shared<const Bytes>();
    std::shared_ptr<const Bytes> content = decodedOnce(stream);
    runs_ += int(content->size() / bytesPerRun);
    return content;
}

std::shared_ptr<const Bytes> NestingContext::decodedOnce(QabObj stream) {
    constexpr size_t mostKeptBytes = 32 << 20;
    if (const auto found = decoded_.find(ObjKey(stream)); found != decoded_.end()) return found->second;
    if (decodedBytes_ > mostKeptBytes) {
        decoded_.clear();
        decodedBytes_ = 0;
    }
    const auto content = std::make_shared<const Bytes>(decodeContent(stream).bytes);
    decodedBytes_ += content->size();
    return decoded_[ObjKey(stream)] = content;
}

RunningStream::RunningStream(const RunningStream& invoker, QabObj stream)
    : context_(invoker.context_),
      invoker_(&invoker),
      stream_(stream),
      repeats_(invoker.repeats_ + !context_.everRun_.insert(stream)) {
    // Repeats inside repeats are what makes the work grow exponentially, so they use up the allowance sooner.
    constexpr int weightOfRepeats[] = {1, 1, 4, 16, 64, 256, 1024};
    ++context_.depth_;
    context_.runs_ += weightOfRepeats[std::min<size_t>(repeats_, std::size(weightOfRepeats) - 1)];
}

bool RunningStream::mayInvoke(QabObj stream) const {
    if (context_.depth_ > limit::formDepth || context_.runs_ >= limit::formRuns) return false;
    for (const RunningStream* link = this; link; link = link->invoker_)
        if (link->stream_ == ObjKey(stream)) return false;
    return true;
}

}  // namespace nimbrel
