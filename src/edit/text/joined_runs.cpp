#include "edit/text/joined_runs.h"

#include <algorithm>
#include <cmath>

#include "edit/text/run_geometry.h"

namespace nimbrel {
namespace {

/// What is too small to see, in the space of a page and relative to what is smaller.
constexpr double tolerance = 0.001;

/// Whether its matrix alone says where a run starts.
bool isPlacedByMatrix(const QDETextItemRec& run) {
    const auto isZero = [](FloatPoint offset) { return offset.x == 0 && offset.y == 0; };
    return !run.inArray && isZero(run.lineOffset) && isZero(run.stringOffset) && isZero(run.adjustment);
}

double largestEntry(const Affine& m) { return std::max({std::abs(m.a), std::abs(m.b), std::abs(m.c), std::abs(m.d)}); }

bool scalesTheSame(const Affine& m, const Affine& n) {
    const double most = tolerance * std::min(1.0, largestEntry(m));
    const Affine difference = {m.a - n.a, m.b - n.b, m.c - n.c, m.d - n.d};
    return largestEntry(difference) <= most;
}

bool couldJoin(const QDETextItemRec& first, const QDETextItemRec& run) {
    return isPlacedByMatrix(first) && isPlacedByMatrix(run) && looksTheSame(first, run) &&
           scalesTheSame(first.textMatrix, run.textMatrix);
}

FloatPoint startOf(const QDETextItemRec& run) { return {run.textMatrix.e, run.textMatrix.f}; }

FloatPoint advanceOf(const QDETextItemRec& run) {
    const RunGeometry geometry(run);
    return run.textMatrix.mapVector(geometry.sizing().mapVector(geometry.advance(run.codes)));
}

bool startsAt(const QDETextItemRec& run, FloatPoint place) {
    const double size = std::abs(QUFixedToFloat(run.textState.value_or(defaultTextState).fontSize));
    const double most = tolerance * std::min(1.0, size * largestEntry(run.textMatrix));
    const FloatPoint gap = startOf(run) - place;
    return std::abs(gap.x) <= most && std::abs(gap.y) <= most;
}

/// Whether the codes stay the same when the strings become one. A damaged string may end within a code, which would
/// then take in bytes of the next one.
bool endsWithWholeCode(const QDETextItemRec& run, const QDETextItemRec& next) {
    constexpr size_t longestCode = 4;
    const size_t lastCode = offsetOfCharacter(run, charactersOf(run) - 1);
    Bytes bytes(run.codes.begin() + lastCode, run.codes.end());
    const size_t length = bytes.size();
    bytes.insert(bytes.end(), next.codes.begin(), next.codes.begin() + std::min(next.codes.size(), longestCode));
    return length == 0 || codesOf(run).next(bytes).length == length;
}

/// Finds out which runs continue the one before them. They are compared with all that they would be joined to, so that
/// small differences do not add up.
class JoinedRuns {
public:
    explicit JoinedRuns(const QDETextItemRec& first) : first_(&first), last_(&first), startOfLast_(startOf(first)) {}

    bool continuesWith(const QDETextItemRec& run) {
        if (couldJoin(*first_, run)) {
            startOfLast_ = startOfLast_ + advanceOf(*last_);
            const bool continues = startsAt(run, startOfLast_) && endsWithWholeCode(*last_, run);
            last_ = &run;
            if (continues) return true;
        }
        *this = JoinedRuns(run);
        return false;
    }

private:
    const QDETextItemRec *first_, *last_;
    FloatPoint startOfLast_;
};

void append(Ref<QDETextItemRec>& run, const QDETextItemRec& next) {
    unshare(run);
    run->codes.insert(run->codes.end(), next.codes.begin(), next.codes.end());
    run->glyphTexts.insert(run->glyphTexts.end(), next.glyphTexts.begin(), next.glyphTexts.end());
    run->codesChanged();
}

}  // namespace

void QDETextMergeRuns(QDETextRec& text, size_t first, size_t end) {
    auto& runs = text.runs;
    end = std::min(end, runs.size());
    if (first >= end) return;
    std::vector<bool> joins(end - first);
    JoinedRuns joined(*runs[first]);
    for (size_t i = first + 1; i < end; ++i) joins[i - first] = joined.continuesWith(*runs[i]);

    size_t last = first;
    for (size_t i = first + 1; i < end; ++i) {
        if (joins[i - first])
            append(runs[last], *std::exchange(runs[i], nullptr));
        else
            last = i;
    }
    for (size_t i = end; i-- > first;)
        if (joins[i - first]) runs.erase(i);
    text.runsChanged(first);
}

}  // namespace nimbrel
