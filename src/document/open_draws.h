// The draws that hosts have begun on a document, and not ended.
#pragma once

#include <mutex>
#include <unordered_set>

namespace nimbrel {

/// Attached to a document. A draw that is still open when this goes has to let go of the document in `abandon()`.
template <class Draw>
class OpenDraws {
public:
    ~OpenDraws() {
        for (Draw* draw : draws_) draw->abandon();
    }

    void add(Draw* draw) {
        const std::lock_guard lock(lock_);
        draws_.insert(draw);
    }

    void remove(Draw* draw) {
        const std::lock_guard lock(lock_);
        draws_.erase(draw);
    }

private:
    /// Threads may draw different pages at once.
    std::mutex lock_;
    std::unordered_set<Draw*> draws_;
};

}  // namespace nimbrel
