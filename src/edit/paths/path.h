// Paths that a content paints or clips to.
#pragma once

#include <nimbrel/content_paths.h>

#include <initializer_list>
#include <span>
#include <vector>

#include "edit/element.h"

namespace nimbrel {

/// How many coordinates follow the code of a segment; 0 for an unknown code.
constexpr size_t coordinateCount(uint32_t code) {
    constexpr uint8_t counts[] = {2, 2, 6, 4, 4, 4, 0};
    return code < std::size(counts) ? counts[code] : 0;
}

/// One segment of a path.
struct PathSegment {
    uint32_t code;
    std::span<const float> coordinates;
};

}  // namespace nimbrel

struct QDEPathRec final : nimbrel::PaintedElement {
    static constexpr QDEType kind = QDETypePath;
    QDEPathRec() : PaintedElement(kind) {}

    /// QDEPathStroke and its fellows.
    uint32_t paintOp = QDEPathInvisible;
    /// The segments in user space: the code of each as a float, followed by its coordinates. Hosts may leave the last
    /// one incomplete, so read them with forEachSegment.
    std::vector<float> segments;

    void add(uint32_t code, std::initializer_list<float> coordinates = {}) { add(code, std::span(coordinates)); }
    void add(uint32_t code, std::span<const float> coordinates) {
        segments.push_back(static_cast<float>(code));
        segments.insert(segments.end(), coordinates.begin(), coordinates.end());
    }

    template <class Visitor>
    void forEachSegment(Visitor visit) const;

    /// A box around all points, control points included, with a margin for the line width.
    QUFixedRect boundingBox() override;
    QUFixedQuad quad() override;
    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;
};

template <class Visitor>
void QDEPathRec::forEachSegment(Visitor visit) const {
    std::span<const float> rest = segments;
    while (!rest.empty()) {
        const auto code = uint32_t(nimbrel::saturate<int32_t>(rest[0]));
        const size_t count = nimbrel::coordinateCount(code);
        if (rest.size() <= count) return;
        visit(nimbrel::PathSegment{code, rest.subspan(1, count)});
        rest = rest.subspan(1 + count);
    }
}
