// The corrections that collected runs get before words are made of them.
#include <nimbrel/trees.h>

#include <cstring>

#include "document/document.h"
#include "objects/access.h"
#include "objects/peek.h"
#include "text/glyph_reader.h"
#include "text/runs.h"

namespace nimbrel {
namespace {

constexpr QUFixed widestSpacing = fixedOf(0.2);  // given

/// The furthest end of a glyph. The further bytes of a code have its place and no width.
QUFixed endOfGlyphs(const CollectedRun& run) {
    QUFixed end = run.positions[0];
    for (int32_t i = 0; i < run.count; ++i) end = std::max(end, run.endOfGlyph(i));
    return end;
}

int32_t firstJumpInComposite(const CollectedRun& run) {
    QUFixed end = run.positions[0];
    for (int32_t i = 0; i < run.count; ++i) {
        if (int64_t(run.positions[i]) - end > widestSpacing) return i;
        end = std::max(end, run.endOfGlyph(i));
    }
    return run.count;
}

/// Where a subset has a letter at the code of the space, word spacing after that letter can be all that parts two
/// words. Character spacing follows the letters beside it too.
bool isSpacedLikeWord(const CollectedRun& run, int32_t glyph) {
    constexpr QUFixed narrowestSpace = fixedOf(0.125);
    if (run.codes[glyph] != ' ') return false;
    const auto gapAfter = [&](int32_t i) { return int64_t(run.positions[i + 1]) - run.endOfGlyph(i); };
    const int32_t beside = glyph > 0 ? glyph - 1 : glyph + 1;
    const int64_t characterSpacing = beside + 1 < run.count && run.codes[beside] != ' ' ? gapAfter(beside) : 0;
    return gapAfter(glyph) - characterSpacing > narrowestSpace && glyphNameOf(*run.font->record, ' ') != atom::space;
}

/// The first glyph that is too far from the one before it, or `count` when there is none.
int32_t firstJump(const CollectedRun& run) {
    // Down a column, the glyphs reach up to each other.
    if (run.count < 2 || run.font->isVertical) return run.count;
    if (run.font->isComposite) return firstJumpInComposite(run);
    if (int64_t(run.positions[1]) - run.endOfGlyph(0) > widestSpacing * run.font->glyphScale) return 1;
    if (run.font->isType3) return run.count;

    const QUFixed stepPerEm = clampToFixed(std::abs(int64_t(run.matrix.a)) + std::abs(int64_t(run.matrix.b)));
    for (int32_t i = 1; i < run.count; ++i) {
        const QUFixed step = clampToFixed(distance(run.positions[i], run.positions[i - 1]));
        if (wideProduct(step, stepPerEm) > run.style->size || isSpacedLikeWord(run, i - 1)) return i;
    }
    return run.count;
}

/// Moves the first glyphs of a run into a new one.
CollectedRun& cutOffHead(CollectedRun& run, int32_t count, Arena& arena) {
    CollectedRun& head = arena.make<CollectedRun>() = run;
    head.count = count;
    head.end = run.font->isComposite ? endOfGlyphs(head) : head.endOfGlyph(count - 1);

    run.codes += count;
    run.positions += count;
    run.widths += count;
    run.count -= count;
    if (run.count == 1) run.end = run.endOfGlyph(0);
    return head;
}

/// The end of a run of a composite font includes the spacing, which would bridge the gap to the next string.
void dropWideSpacingAtEnd(CollectedRun& run) {
    if (!run.font->isComposite || run.font->isVertical) return;
    if (const QUFixed end = endOfGlyphs(run); int64_t(run.end) - end > widestSpacing) run.end = end;
}

struct PlacedRun {
    uint64_t place;
    uint32_t index;
};

int compareCodes(const CollectedRun& first, const CollectedRun& second) {
    return first.count != second.count ? first.count - second.count
                                       : std::memcmp(first.codes, second.codes, first.count);
}

bool printsOver(const CollectedRun& later, const CollectedRun& earlier) {
    if (compareCodes(later, earlier) != 0) return false;
    for (int32_t i = 0; i < later.count; ++i)
        if (later.pointAt(i) != earlier.pointAt(i)) return false;
    return true;
}

/// Runs that start at one point with the same codes come to stand together, in the order shown.
std::vector<PlacedRun> sortedByPlace(const std::vector<CollectedRun*>& runs) {
    std::vector<PlacedRun> placed(runs.size());
    for (uint32_t i = 0; i < runs.size(); ++i) placed[i] = {topDownKey(runs[i]->pointAt(0)), i};
    std::ranges::stable_sort(placed, [&](const PlacedRun& first, const PlacedRun& second) {
        if (first.place != second.place) return first.place < second.place;
        return compareCodes(*runs[first.index], *runs[second.index]) < 0;
    });
    return placed;
}

}  // namespace

void QDTextCollectorSplitRuns(QDTextCollector& collector) {
    std::vector<CollectedRun*> pieces;
    pieces.reserve(collector.runs.size());
    for (CollectedRun* run : collector.runs) {
        for (int32_t jump = firstJump(*run); jump < run->count; jump = firstJump(*run))
            pieces.push_back(&cutOffHead(*run, jump, collector.arena));
        dropWideSpacingAtEnd(*run);
        pieces.push_back(run);
    }
    collector.runs = std::move(pieces);
}

void QDTextCollectorDropDuplicateRuns(QDTextCollector& collector) {
    std::vector<CollectedRun*>& runs = collector.runs;
    const PlacedRun* kept = nullptr;
    for (const PlacedRun& placed : sortedByPlace(runs)) {
        CollectedRun*& run = runs[placed.index];
        if (!kept || kept->place != placed.place || !printsOver(*run, *runs[kept->index])) {
            kept = &placed;
            continue;
        }
        CollectedRun& original = *runs[kept->index];
        original.style = run->style;
        original.font = run->font;
        original.mcid = run->mcid;
        original.structParent = run->structParent;
        run = nullptr;
    }
    std::erase(runs, nullptr);
}

void untagUnknownRuns(QDDoc doc, QDTextCollector& collector) {
    const QDNumTree parents = QDNumTreeFromQabObj(get(get(catalogOf(doc), atom::StructTreeRoot), atom::ParentTree));
    if (!QDNumTreeIsValid(parents)) return;

    int32_t key = untagged;
    QabObj entry{};
    for (CollectedRun* run : collector.runs) {
        if (run->structParent < 0) continue;
        if (run->structParent != key) {
            key = run->structParent;
            if (!QDNumTreeGet(parents, key, &entry)) entry = nullObj;
        }
        if (isNull(entry) || (isArray(entry) && !isDictUnloaded(at(entry, run->mcid))))
            run->mcid = run->structParent = untagged;
    }
}

}  // namespace nimbrel
