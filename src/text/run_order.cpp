// Content shows text in any order. This puts the runs of each line in the order of their places on it.
#include "support/checked.h"
#include "support/limits.h"
#include "text/runs.h"

namespace nimbrel {
namespace {

using Runs = std::span<CollectedRun* const>;

/// Runs that stay together, with the measures of the first on the page, as a link of the ordered list.
struct Node {
    Runs runs;
    const CollectedRun* run = nullptr;
    int angle = 0;
    /// Turned so that h grows along the line.
    QUFixedPoint origin{};
    QUFixed halfLineHeight = 0;
    QUFixed halfGlyph = 0;
    Node* previous = nullptr;
    Node* next = nullptr;
};

QUFixed halfLineHeightOf(const CollectedRun& run, int angle) {
    const bool vertical = runsVertically(angle);
    const QUFixedMatrix& m = run.matrix;
    const YRipRect& box = run.font->lineBox;
    const float extent =
        std::abs(box.width() * float(vertical ? m.a : m.b)) + std::abs(box.height() * float(vertical ? m.c : m.d));
    return saturate(extent / 2);
}

/// Whether the run is the next string of the same operator, and starts where the one before it ends.
bool continues(const CollectedRun& run, const CollectedRun& previous) {
    constexpr double leastSpace = 0.2;  // em
    return run.continuesTextOf(previous) && double(distance(run.positions[0], previous.endOfLastGlyph())) <=
                                                leastSpace * QUFixedOne * run.font->glyphScale;
}

/// The first runs, up to one that does not continue the one before it. Where texts overlap, as those of neighbouring
/// cells in a table, ordering each string by itself would shuffle them together.
Runs firstChain(Runs runs) {
    size_t count = 1;
    while (count < runs.size() && continues(*runs[count], *runs[count - 1])) ++count;
    return runs.first(count);
}

Node measure(Runs runs) {
    const CollectedRun& run = *runs.front();
    const int angle = QDMatrixAngle(run.matrix.a, run.matrix.b);
    const int nearestQuarterTurns = (angle + 44) / 90;
    const QUFixed halfWidth = run.font->widthInEm(run.widths[0]) / 2;
    const int64_t halfGlyph = distance(wideProduct(run.matrix.a, halfWidth), wideProduct(run.matrix.b, halfWidth));
    return {.runs = runs,
            .run = &run,
            .angle = angle,
            .origin = turned(run.pointAt(0), nearestQuarterTurns),
            .halfLineHeight = halfLineHeightOf(run, angle),
            .halfGlyph = clampToFixed(halfGlyph)};
}

QUFixed slackBetween(const Node& first, const Node& second) { return std::min(first.halfGlyph, second.halfGlyph); }

bool repeats(const Node& node, const Node& placed) {
    const QUFixed slack = std::min(slackBetween(node, placed), QUFixedOne);
    return distance(node.origin.h, placed.origin.h) < slack && distance(node.origin.v, placed.origin.v) < slack &&
           node.run->form == placed.run->form && node.run->font == placed.run->font &&
           std::ranges::equal(node.runs, placed.runs, [](const CollectedRun* first, const CollectedRun* second) {
               return std::ranges::equal(first->bytes(), second->bytes());
           });
}

bool isOnLineOf(const Node& node, const Node& placed, QUFixed tolerance) {
    return distance(node.origin.v, placed.origin.v) <= tolerance && std::abs(node.angle - placed.angle) < 45;  // given
}

bool startsBefore(const Node& node, const Node& placed) {
    return int64_t(placed.origin.h) - slackBetween(node, placed) > node.origin.h;
}

/// A ring of nodes. Each new one is placed from the cursor, the one placed last, which mostly is its neighbour.
class RunList {
public:
    RunList() { ends_.previous = ends_.next = &ends_; }

    void place(Node& node) {
        if (!continuesLine(node)) return insertAfter(*ends_.previous, node);
        if (repeats(node, *cursor_)) return;
        if (slackBetween(node, *cursor_) == 0) return insertAfter(*cursor_, node);
        walkAndInsert(node, startsBefore(node, *cursor_));
    }

    void appendTo(std::vector<CollectedRun*>& runs) const {
        for (const Node* node = ends_.next; node != &ends_; node = node->next)
            runs.insert(runs.end(), node->runs.begin(), node->runs.end());
    }

private:
    bool continuesLine(const Node& node) const {
        return cursor_ && isOnLineOf(node, *cursor_, cursor_->halfLineHeight / 2) &&
               node.run->form == cursor_->run->form && steps_ < limit::textComparisons;
    }

    void walkAndInsert(Node& node, bool backwards) {
        Node* Node::*const onward = backwards ? &Node::previous : &Node::next;
        Node* stop = cursor_->*onward;
        for (; stop != &ends_; stop = stop->*onward, ++steps_) {
            if (repeats(node, *stop)) {
                cursor_ = stop;
                return;
            }
            if (!isOnLineOf(node, *stop, stop->halfLineHeight) || startsBefore(node, *stop) != backwards) break;
        }
        insertAfter(backwards ? *stop : *stop->previous, node);
    }

    void insertAfter(Node& place, Node& node) {
        node.previous = &place;
        node.next = place.next;
        place.next = node.next->previous = cursor_ = &node;
    }

    Node ends_;
    Node* cursor_ = nullptr;
    size_t steps_ = 0;
};

}  // namespace

void QDTextRunsOrder(QDTextCollector& collector) {
    const std::vector<CollectedRun*> shown = std::exchange(collector.runs, {});
    std::vector<Node> nodes;
    nodes.reserve(shown.size());
    RunList list;
    for (Runs rest = shown; !rest.empty(); rest = rest.subspan(nodes.back().runs.size()))
        list.place(nodes.emplace_back(measure(firstChain(rest))));
    list.appendTo(collector.runs);
}

}  // namespace nimbrel
