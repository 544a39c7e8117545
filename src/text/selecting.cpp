// The ways of making a selection.
#include <map>
#include <unordered_map>

#include "document/document.h"
#include "document/pages/page.h"
#include "objects/access.h"
#include "text/selection.h"

namespace nimbrel {
namespace {

using Ranges = std::vector<QDTextSelectRange>;

/// An attachment of the document: the page handles of its selections, which a host may destroy after closing it.
class SelectedPages {
public:
    SelectedPages() = default;
    // The destructor of a copy would clear handles that selections still use.
    SelectedPages(const SelectedPages&) = delete;
    /// The handles of a closed document may come to mean pages of the next.
    ~SelectedPages() {
        // Selections share these handles and may outlive the map. QDTextSelectGetDoc tells from
        // the null object that the document is gone.
        for (const auto& [key, handle] : handles_) *handle = nullObj;
    }

    // All selections on one page object share one handle, so a single write brings them all up to
    // date.
    std::shared_ptr<const QabObj> track(QabObj page) {
        auto& handle = handles_[ObjKey(page)];
        if (!handle) handle = std::make_shared<QabObj>(page);
        return handle;
    }

    void objectsRenumbered(const ObjectRenumbering& newHandle) {
        // The map is emptied first because old and new keys can overlap: if 5 becomes 7 and 7
        // becomes 5, changing keys in place would mix up the two entries.
        for (const auto& [oldKey, handle] : std::exchange(handles_, {})) {
            *handle = newHandle(*handle);
            handles_.emplace(ObjKey(*handle), handle);
        }
    }

private:
    std::unordered_map<ObjKey, std::shared_ptr<QabObj>> handles_;
};

using SelectionPtr = std::unique_ptr<QDTextSelectRec>;

// Without `bounds`, QDTextSelectGetBoundingRect works them out when first asked.
SelectionPtr newSelection(QDPage page, Ranges ranges, std::optional<QUFixedRect> bounds) {
    // Threads may select on one document at once.
    const std::lock_guard lock(lockOf(page->doc->objects));
    const auto object = page->doc->attachments.obtain<SelectedPages>().track(page->object);
    return std::make_unique<QDTextSelectRec>(QDTextSelectRec{page->doc, object, std::move(ranges), bounds});
}

/// One range for each unbroken series of chosen words; `last` is the word after the series.
template <class IsChosen>
Ranges rangesOfChosen(const SelectableWords& words, IsChosen isChosen) {
    Ranges ranges;
    // Asks once about each word, in ascending order; rangesOfMatches needs this, as its test uses
    // up what it matches. Chosen words 2, 3 and 5 give the ranges 2 to 4 and 5 to 6.
    for (int32_t i = 0; i < words.count(); ++i) {
        if (!isChosen(words[i])) continue;
        if (ranges.empty() || ranges.back().last != i) ranges.push_back({.first = i});
        ranges.back().last = i + 1;
    }
    return ranges;
}

// ---- By rectangle ----

/// Whether the corners of the rectangle do not all lie on one side of the line, and the stretch of the line between
/// the points reaches it.
bool crosses(QUFixedPoint from, QUFixedPoint to, const QUFixedRect& rect) {
    // The line through both points goes on beyond them; this test keeps to the stretch between.
    if (!meet(united(QUFixedRect{from.h, from.v, from.h, from.v}, {to.h, to.v, to.h, to.v}), rect)) return false;
    const auto sideOf = [&](double x, double y) {
        // The sign tells the side, and 0 lies on the line. For a line from (0, 0) to (10, 10) and
        // a rectangle from (4, 0) to (6, 2), the corners give -40, -60, -20 and -40: no crossing,
        // though the boxes meet. It is in double because products of fixed numbers outgrow their
        // type.
        return (double(to.h) - from.h) * (y - from.v) - (double(to.v) - from.v) * (x - from.h);
    };
    const auto [least, greatest] = std::minmax({sideOf(rect.left, rect.top), sideOf(rect.right, rect.top),
                                                sideOf(rect.left, rect.bottom), sideOf(rect.right, rect.bottom)});
    return least <= 0 && greatest >= 0;
}

/// By its edges and its diagonals.
bool crosses(const QUFixedQuad& quad, const QUFixedRect& rect) {
    for (int from = TopStart; from < BottomEnd; ++from)
        for (int to = from + 1; to <= BottomEnd; ++to)
            if (crosses(quad.points[from], quad.points[to], rect)) return true;
    return false;
}

bool touches(const QDWordRec& word, const QUFixedRect& rect) {
    return std::ranges::any_of(word.quads, [&](const QUFixedQuad& quad) {
        // The box around a rotated quad also covers page area outside it, so there the lines are
        // tested instead.
        return word.attributes & QDWordRotated ? crosses(quad, rect) : meet(boundsOf(quad), rect);
    });
}

// ---- By offsets ----

struct Stretch {
    // `end` lies behind the last unit. The units are code bytes or words, depending on the
    // function that gets the stretches.
    int32_t start, end;
};

/// Sorted, with those that meet joined.
std::vector<Stretch> mergedStretches(std::span<const QDHiliteEntry> entries) {
    std::vector<QDHiliteEntry> sorted(entries.begin(), entries.end());
    std::ranges::sort(sorted, {}, &QDHiliteEntry::offset);
    std::vector<Stretch> merged;
    for (const auto [offset, length] : sorted) {
        // Entries of offset and length (4, 3), (0, 5) and (9, 1) give 0 to 7 and 9 to 10. As the
        // results are apart and ascending, rangesOfCodeBytes can search them by their ends. A
        // length of 0 leaves an empty stretch.
        if (merged.empty() || offset > merged.back().end) merged.push_back({offset, offset});
        merged.back().end = std::max(merged.back().end, offset + length);
    }
    return merged;
}

/// The words that share bytes with a stretch. Right-to-left words come in the reverse order of their bytes.
Ranges rangesOfCodeBytes(const SelectableWords& words, std::span<const Stretch> stretches) {
    Ranges ranges;
    const Stretch* previous = nullptr;
    for (int32_t i = 0; i < words.count(); ++i) {
        const auto start = int32_t(words[i].codeOffset), end = start + int32_t(words[i].codeBytes);
        // Finds the first stretch that ends behind the start of the word; the word is chosen if
        // that stretch also begins before its end. Each word is searched for afresh because
        // offsets need not ascend from word to word.
        const auto stretch = std::ranges::upper_bound(stretches, start, {}, &Stretch::end);
        const bool isChosen = stretch != stretches.end() && stretch->start < end;
        // A range begins when the stretch changes or after a word that was not chosen.
        if (isChosen && previous != &*stretch)
            ranges.push_back({.first = i, .firstOffset = std::max(stretch->start - start, 0)});
        previous = isChosen ? &*stretch : nullptr;
        if (!isChosen) continue;
        ranges.back().last = i;
        // Here `last` is the last word itself, and the count says how many of its bytes belong.
        // For words at bytes 0 to 5 and 5 to 9, the stretch 3 to 7 gives first 0, firstOffset 3,
        // last 1, lastCount 2.
        ranges.back().lastCount = std::min(stretch->end, end) - start;
    }
    return ranges;
}

Ranges rangesOfWords(const SelectableWords& words, std::span<const Stretch> stretches) {
    Ranges ranges;
    for (const auto [start, end] : stretches) {
        // The stretches ascend, so none after this one can reach a word either.
        if (start > words.count()) break;
        ranges.push_back({.first = start, .last = std::min(end, words.count())});
    }
    return ranges;
}

// Unlike the selection by rectangle, this gives a selection even if no word is chosen; its ranges
// are then empty.
QDTextSelect selectStretches(QDPage page, const QDHiliteEntry* entries, int32_t count,
                             Ranges (*rangesOf)(const SelectableWords&, std::span<const Stretch>)) {
    return guarded([&]() -> SelectionPtr {
        if (count <= 0) return nullptr;
        require(page && entries);
        const SelectableWords words(page->doc, QDPageGetNumber(page));
        const Ranges ranges = rangesOf(words, mergedStretches({entries, size_t(count)}));
        // The ranges are copied, not moved, because boundsOf reads them in the same call and the
        // order of evaluating arguments is not fixed.
        return newSelection(page, ranges, words.boundsOf(ranges));
    });
}

// ---- By ranges and by words ----

Ranges mergedRanges(Ranges ranges) {
    // Ranges with the same first word keep the order of the caller, so the firstOffset of the
    // earlier one survives the merge.
    std::ranges::stable_sort(ranges, {}, &QDTextSelectRange::first);
    Ranges merged;
    for (const QDTextSelectRange& range : ranges) {
        if (merged.empty() || range.first > merged.back().last) {
            // Ranges 0 to 3, 3 to 5 and 7 to 9 become 0 to 5 and 7 to 9. `last` and `lastCount`
            // belong together and are replaced together.
            merged.push_back(range);
        } else if (range.first == merged.back().last || range.last > merged.back().last) {
            merged.back().last = range.last;
            merged.back().lastCount = range.lastCount;
        }
    }
    return merged;
}

/// Points that are no further apart than this count as one.
constexpr QUFixed samePlace = QUFixedOne / 512;  // given

bool coincide(const QUFixedQuad& first, const QUFixedQuad& second) {
    return std::ranges::equal(first.points, second.points, [](QUFixedPoint a, QUFixedPoint b) {
        return distance(a.h, b.h) <= samePlace && distance(a.v, b.v) <= samePlace;
    });
}

bool lieAlike(const QDWordRec& first, const QDWordRec& second) {
    // Words with different numbers of quads are compared by their first quads alone.
    return first.quads.size() == second.quads.size() ? std::ranges::equal(first.quads, second.quads, coincide)
                                                     : coincide(first.quads.front(), second.quads.front());
}

// Widened so that adding or subtracting samePlace cannot overflow.
int64_t heightOnPage(const QDWordRec& word) { return word.quads.front().points[BottomStart].v; }

/// Each given word selects at most one.
Ranges rangesOfMatches(const SelectableWords& words, std::span<const QDWord> given) {
    constexpr int32_t wholeWord = 255;
    std::multimap<int64_t, QDWord> unmatched;
    for (const QDWord word : given)
        if (word) unmatched.emplace(heightOnPage(*word), word);

    Ranges ranges = rangesOfChosen(words, [&](const QDWordRec& word) {
        // The height only narrows the search; lieAlike decides among the words within samePlace of
        // it.
        const auto lowest = unmatched.lower_bound(heightOnPage(word) - samePlace);
        const auto end = unmatched.upper_bound(heightOnPage(word) + samePlace);
        const auto match = std::find_if(lowest, end, [&](const auto& entry) { return lieAlike(word, *entry.second); });
        if (match == end) return false;
        // Without this, one given word would select every word that lies in its place.
        unmatched.erase(match);
        return true;
    });
    for (QDTextSelectRange& range : ranges)
        range = {.first = range.first, .last = range.last - 1, .lastCount = wholeWord};
    return ranges;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDTextSelect QDDocCreateTextSelect(QDDoc doc, int32_t pageNumber, const QUFixedRect* rect) {
    return guarded([&]() -> SelectionPtr {
        if (!doc) return nullptr;
        require(rect);
        // The page need only be held until newSelection returns, since the selection keeps the
        // page's object and not the page.
        const PagePtr page = acquirePage(doc, pageNumber);
        const SelectableWords words(doc, pageNumber);
        const Ranges ranges = rangesOfChosen(words, [&](const QDWordRec& word) { return touches(word, *rect); });
        return ranges.empty() ? nullptr : newSelection(page.get(), ranges, words.boundsOf(ranges));
    });
}

QDTextSelect QDTextSelectCreatePageHilite(QDPage page, const QDHiliteEntry* entries, int32_t count) {
    return selectStretches(page, entries, count, rangesOfCodeBytes);
}

QDTextSelect QDTextSelectCreateWordHilite(QDPage page, const QDHiliteEntry* entries, int32_t count) {
    return selectStretches(page, entries, count, rangesOfWords);
}

// No word list is made here, so the indices are not checked against the page; those who read the
// ranges clip them.
QDTextSelect QDTextSelectCreateRanges(QDPage page, const QDTextSelectRange* ranges, int32_t count) {
    return guarded([&]() -> SelectionPtr {
        if (count <= 0) return nullptr;
        require(page && ranges);
        return newSelection(page, mergedRanges({ranges, ranges + count}), std::nullopt);
    });
}

// The given words are matched by their place on the page, so they may come from another word
// finder than the one used here.
QDTextSelect QDWordCreateTextSelect(QDPage page, const QDWord* words, int32_t count) {
    return guarded([&]() -> SelectionPtr {
        if (count <= 0) return nullptr;
        require(page && words);
        Ranges ranges = rangesOfMatches(SelectableWords(page->doc, QDPageGetNumber(page)), {words, size_t(count)});
        return ranges.empty() ? nullptr : newSelection(page, std::move(ranges), std::nullopt);
    });
}
