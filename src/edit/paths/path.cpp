/*
 * Measures paths and exchanges their data with hosts. The data is one flat list in which each code
 * tells how many coordinates follow, so every reader has to walk it from the front. The record
 * keeps floats in user space; hosts pass and get either fixed-point words or the floats
 * themselves. Boxes are worked out anew on each call, first in user space and then through the
 * real matrix, so a change of segments, paint operation or line width shows at once.
 */
#include "edit/paths/path.h"

#include <bit>
#include <cstring>

#include "support/bytes.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// The smallest quadrilateral along the axes of user space that holds all points of a path and the width of its line.
QURealQuad quadAround(const QDEPathRec& path) {
    // The bounds start inside out, so the first point included sets all four.
    float left = 1e10F, bottom = 1e10F, right = -1e10F, top = -1e10F;
    const auto include = [&](float x, float y) {
        left = std::min(left, x);
        right = std::max(right, x);
        bottom = std::min(bottom, y);
        top = std::max(top, y);
    };
    path.forEachSegment([&](const PathSegment& segment) {
        const auto xy = segment.coordinates;
        if (segment.code == QDERect) {
            // Two opposite corners suffice even for negative sizes: 10, 10, -4, 6 includes (10,
            // 10) and (6, 16), which gives 6 to 10 across and 10 to 16 up.
            include(xy[0], xy[1]);
            include(xy[0] + xy[2], xy[1] + xy[3]);
        } else {
            // Each count in coordinateCount is even, so the index i + 1 stays within the segment.
            for (size_t i = 0; i < xy.size(); i += 2) include(xy[i], xy[i + 1]);
        }
    });

    constexpr float marginOfThinLine = 2.5F;  // given
    // The line width counts only if the path is stroked and has a graphics state.
    const double lineWidth = path.gstate && path.paintOp & QDEPathStroke ? path.gstate->lineWidth : 0;
    // Filled paths get a margin too: it is 2.5 for widths up to 1, and 10 for a stroke of width 4.
    // It is added before the matrix applies and scales with it.
    const float margin = marginOfThinLine * std::max(float(lineWidth), 1.0F);
    left -= margin;
    bottom -= margin;
    right += margin;
    top += margin;
    return {{{left, top}, {right, top}, {left, bottom}, {right, bottom}}};
}

/// Walks the words of a path's data, which are codes and coordinates by turns.
template <class Word, class Code, class Coordinate>
void forEachWord(std::span<const Word> words, Code onCode, Coordinate onCoordinate) {
    // Coordinates still due before the next code. The words 0, 5, 7, 6 are code 0 with two
    // coordinates, then code 6 with none. An unknown code has none either, so the word after it is
    // taken for a code.
    size_t coordinates = 0;
    for (const Word word : words) {
        if (coordinates > 0) {
            --coordinates;
            onCoordinate(word);
        } else {
            coordinates = coordinateCount(onCode(word));
        }
    }
}

// The view points into the words, so they have to outlive its use.
std::string_view bytesOf(const auto& words) {
    return {reinterpret_cast<const char*>(words.data()), words.size() * sizeof words[0]};
}

/// The words that a host has passed by their number of bytes, which need not be whole words.
template <class Word>
std::vector<Word> wordsFromHost(const void* data, uint32_t size) {
    // Null data is accepted only with a size of 0, which gives an empty list.
    require(data != nullptr || size == 0);
    std::vector<Word> words((size_t(size) + sizeof(Word) - 1) / sizeof(Word));
    if (size > 0) std::memcpy(words.data(), data, words.size() * sizeof(Word));
    return words;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUFixedRect QDEPathRec::boundingBox() {
    return segments.empty() ? noBox : QURealRectToFixed(QURealQuadTransformBBox(&realMatrix, quadAround(*this)));
}

// Unlike the bounding box, this keeps the slant that the matrix gives the box of user space.
QUFixedQuad QDEPathRec::quad() {
    if (segments.empty()) return cornersOf(noBox);
    QURealQuad quad = quadAround(*this);
    QURealQuadTransform(&realMatrix, quad);
    return QURealQuadToFixed(quad);
}

// A bare path comes without a graphics state, so its box then counts no line width.
Ref<QDEElementRec> QDEPathRec::copy(uint32_t flags) const {
    auto copy = copyOf(*this, flags);
    copy->gstate = flags & QDECopyBarePath ? nullptr : gstate;
    return copy;
}

QDEPath QDEPathCreate() {
    return guarded([] { return QDEObjNew<QDEPathRec>(); });
}

// A null path is passed over before any check. Only as many values as the code takes are stored,
// so code 0 keeps a and b and ignores the rest.
void QDEPathAddSegment(QDEPath path, uint32_t code, QUFixed a, QUFixed b, QUFixed c, QUFixed d, QUFixed e, QUFixed f) {
    if (!path) return;
    guarded([&] {
        auto& segments = checked<QDEPathRec>(path).segments;
        const QUFixed coordinates[] = {a, b, c, d, e, f};
        segments.push_back(static_cast<float>(code));
        for (const QUFixed coordinate : std::span(coordinates, coordinateCount(code)))
            segments.push_back(QUFixedToFloat(coordinate));
    });
}

// Coordinates beyond the fixed-point range are clamped to it, so the floats may not survive a
// round trip through this and QDEPathSetData.
uint32_t QDEPathGetData(QDEPath path, void* buffer, uint32_t size) {
    return guarded([&] {
        std::vector<int32_t> words;
        forEachWord(
            std::span<const float>(checked<QDEPathRec>(path).segments),
            [&](float code) { return words.emplace_back(saturate<int32_t>(code)); },
            [&](float coordinate) { words.push_back(QUDoubleToFixedClamped(coordinate)); });
        return copyOrMeasure(bytesOf(words), static_cast<char*>(buffer), size);
    });
}

uint32_t QDEPathSetData(QDEPath path, const void* data, uint32_t size) {
    return guarded([&] {
        auto& record = checked<QDEPathRec>(path);
        const std::vector<int32_t> words = wordsFromHost<int32_t>(data, size);
        std::vector<float> segments;
        segments.reserve(words.size());
        forEachWord(
            std::span(words),
            [&](int32_t code) {
                segments.push_back(static_cast<float>(code));
                return code;
            },
            [&](QUFixed coordinate) { segments.push_back(QUFixedToFloat(coordinate)); });
        // The record changes only once the whole list is built, so an error before this leaves the
        // old segments in place.
        record.segments = std::move(segments);
        return 1;
    });
}

// Passes floats as they are stored, with no fixed-point conversion. A value of 0 for `set` reads,
// 1 replaces the segments, and others change nothing; all but reading return 0.
uint32_t QDEPathFloatData(QDEPath path, float* buffer, uint32_t size, int32_t set) {
    return guarded([&]() -> uint32_t {
        auto& record = checked<QDEPathRec>(path);
        if (set == 0) return copyOrMeasure(bytesOf(record.segments), reinterpret_cast<char*>(buffer), size);
        if (set == 1) record.segments = wordsFromHost<float>(buffer, size);
        return 0;
    });
}

uint32_t QDEPathGetPaintOp(QDEPath path) {
    return guarded([&] { return checked<QDEPathRec>(path).paintOp; });
}

void QDEPathSetPaintOp(QDEPath path, uint32_t paintOp) {
    guarded([&] { checked<QDEPathRec>(path).paintOp = paintOp; });
}
