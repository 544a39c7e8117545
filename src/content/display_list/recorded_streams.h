// The lists of forms, pattern cells and other streams that one draw or one text extraction runs again and again.
#pragma once

#include <unordered_map>

#include "content/display_list/display_list.h"
#include "objects/access.h"

namespace nimbrel {

/// What a stream takes over from its invoker and writes into its list: the metrics of text, the reach of strokes, and
/// whether its colours count.
struct InheritedState {
    explicit InheritedState(const QDContentGState& state);
    bool operator==(const InheritedState&) const = default;

    bool ignoresColors, fillsWhite;
    float lineWidth, miterLimit;
    QDFont font;
    float fontSize;
    float charSpacing, wordSpacing, leading, rise;
    QUFixed horizScale;
    int32_t renderMode;
    FloatMatrix textMatrix;
};

class RecordedStreams {
public:
    /// How a run begins.
    struct Start {
        bool operator==(const Start&) const = default;

        ObjKey stream, resources;
        InheritedState state;
    };

    /// A longer list is not kept.
    static constexpr size_t mostListBytes = size_t(8) << 20;

    struct Lookup {
        /// Of an earlier run that began in the same way; null for none.
        std::shared_ptr<const QDDisplayList> list;
        /// The stream has run before, so that the list of this run may well be wanted again.
        bool repeats = false;
    };
    Lookup find(const Start& start);
    void keep(const Start& start, std::shared_ptr<const QDDisplayList> list);

private:
    struct Entry {
        Start start;
        std::shared_ptr<const QDDisplayList> list;
    };

    std::unordered_map<ObjKey, Entry> streams_;
    size_t bytes_ = 0;
};

}  // namespace nimbrel
