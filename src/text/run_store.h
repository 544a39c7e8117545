// Turns the text elements of a page's content into the runs of a collector.
#pragma once

#include <unordered_set>

#include "content/display_list/elements.h"
#include "text/runs.h"

namespace nimbrel {

/// What the text of one content stream has in common.
struct TextOrigin {
    int32_t structParent = untagged;
    uint32_t form = 0;
    bool inAnnotation = false;
    std::span<const QDOCMD> memberships;
};

class RunStore {
public:
    explicit RunStore(QDTextCollector& collector) : collector_(collector) {}

    /// Each string of the element gives runs of its own.
    void QDTextCollectorAddRuns(const TextElement& text, const QDContentGState& state, const TextOrigin& origin);

    /// The memberships of a form, given those of the stream that invokes it and its own.
    std::span<const QDOCMD> extended(std::span<const QDOCMD> memberships, QDOCMD added);

private:
    /// The width of an em is no part of a style's identity.
    struct StyleIdentity {
        size_t operator()(const QDStyleRec* style) const;
        bool operator()(const QDStyleRec* first, const QDStyleRec* second) const;
    };

    QDStyleRec* QDTextCollectorAddStyle(QDStyleRec style);
    const MeasuredFont* measured(QDFont font);
    const TextLayers* layersOf(const QDContentGState& state, const TextOrigin& origin);
    void addString(const CollectedRun& element, const GlyphRun& string, bool vertical);

    QDTextCollector& collector_;
    std::unordered_set<QDStyleRec*, StyleIdentity, StyleIdentity> styles_;

    // Most elements are like the one before.
    QDStyleRec* lastStyle_ = nullptr;
    const MeasuredFont* lastFont_ = nullptr;
    const TextLayers* lastLayers_ = nullptr;
    OCMarks lastMarks_;
};

}  // namespace nimbrel
