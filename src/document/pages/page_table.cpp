/*
 * Finds the object of a page number and the number of a page object while reading as little of the
 * page tree as it can. At first a single run stands for all pages; a look-up replaces the run
 * around its number by the smaller runs below, until the slot of the page is filled. The way back,
 * from object to number, indexes the pages in order and checks each remembered number before use.
 * Once every page has been resolved, runs and hints are dropped, and pages can be inserted and
 * erased by shifting the slots.
 */
#include "document/pages/page_table.h"

#include <algorithm>

#include "objects/change_count.h"
#include "objects/document.h"
#include "objects/load_watch.h"
#include "support/atoms.h"
#include "support/error.h"

namespace nimbrel {

namespace {

/// Loads what `PageTable::expand` looks at. Kids that cannot be read at the time must not pass for damaged ones.
void loadKids(QabObj node) {
    const QabDoc doc = QabObjGetDocOrNull(node);
    if (!doc) return;
    // The values read in this loop are thrown away; what counts is that the watch sees a failed
    // load and reports it before `expand` draws conclusions.
    const LoadWatch loads(*doc);
    for (const QabObj kid : elementsOf(get(node, atom::Kids)))
        if (isArray(get(kid, atom::Kids))) declaredPageCount(kid);
    loads.check();
}

}  // namespace

bool QDPageTreeIsPage(QabObj node) { return isDict(node) && !isArray(get(node, atom::Kids)); }

int32_t declaredPageCount(QabObj node) {
    const QabObj count = get(node, atom::Count);
    return isInteger(count) ? std::max(*asInt(count), 0) : 0;
}

void PageTable::reset(QabObj root, int32_t count, std::vector<QabObj> hints) {
    *this = PageTable();
    pages_.resize(count);
    if (count > 0) runs_[0] = {root, count};
    hints_ = std::move(hints);
    // An object that is hinted twice keeps its first number. These are guesses, which `holds`
    // tests before they are used.
    for (size_t number = 0; number < hints_.size(); ++number) numbers_.emplace(ObjKey(hints_[number]), int32_t(number));
}

QabObj PageTable::page(int32_t number) {
    if (number < 0 || number >= size()) return nullObj;
    const std::optional<QabObj> page = find(number);
    require(page.has_value(), error::BadRoot);
    return *page;
}

std::optional<QabObj> PageTable::find(int32_t number) {
    // A hint is taken when its object says that it is a page, which saves the descent through the
    // tree. The caller has checked the range of `number`.
    if (!pages_[number] && size_t(number) < hints_.size() && isName(get(hints_[number], atom::Type), atom::Page))
        pages_[number] = hints_[number];
    while (!pages_[number] && expandRunAround(number)) {
    }
    return pages_[number];
}

bool PageTable::expandRunAround(int32_t number) {
    // The run that can cover the number is the last one starting at or before it. With runs at 0
    // and 5, number 6 finds the end and steps back to 5.
    auto found = runs_.upper_bound(number);
    if (found == runs_.begin()) return false;
    const auto [start, run] = *--found;
    if (number - start >= run.length) return false;
    // Comes before any change to the table, so after a failed load the run is still there for
    // another try.
    loadKids(run.node);
    const QabObj kids = get(run.node, atom::Kids);
    markPageKids(kids);
    // A damaged tree may hold a node twice, or inside itself.
    Runs smaller = expanded_.contains(kids) ? Runs() : expand(start, run);
    const bool isNew = expanded_.insert(kids);
    // The old run has to go first: the first smaller run often has the same start, and `merge`
    // skips keys that are taken.
    runs_.erase(found);
    runs_.merge(smaller);
    return isNew;
}

PageTable::Runs PageTable::expand(int32_t start, Run run) {
    Runs smaller;
    const std::vector<QabObj> kids = elementsOf(get(run.node, atom::Kids));
    const auto isNode = [](QabObj kid) { return isDict(kid) && isArray(get(kid, atom::Kids)); };
    // Where kids and pages match one to one, even a kid that is no dictionary keeps its place.
    if (kids.size() == size_t(run.length) && std::ranges::none_of(kids, isNode)) {
        std::ranges::copy(kids, pages_.begin() + start);
        return smaller;
    }

    // The parent's count limits its kids. In a run of 10 pages from 20, two nodes that claim 7
    // each get 20 to 26 and 27 to 29.
    const int32_t end = start + run.length;
    int32_t next = start;
    for (auto kid = kids.begin(); kid != kids.end() && next < end; ++kid) {
        if (QDPageTreeIsPage(*kid)) {
            pages_[next++] = *kid;
        } else if (const int32_t length = isDict(*kid) ? std::min(declaredPageCount(*kid), end - next) : 0) {
            smaller[next] = {*kid, length};
            next += length;
        }
    }
    return smaller;
}

bool PageTable::holds(int32_t number, QabObj page) {
    const std::optional<QabObj> found = number < size() ? find(number) : std::nullopt;
    return found && ObjKey(*found) == ObjKey(page);
}

void PageTable::indexNext() {
    const std::optional<QabObj> page = find(indexed_);
    if (page) {
        // A page that the tree lists twice keeps its first number.
        const auto [entry, isNew] = numbers_.emplace(ObjKey(*page), indexed_);
        // An older entry stays if it is lower and still true. A hint that guessed 5 for a page
        // found at 3 is corrected to 3.
        if (!isNew && !(entry->second < indexed_ && holds(entry->second, *page))) entry->second = indexed_;
    }
    ++indexed_;  // Without memory for it, the page is not passed over.
}

int32_t PageTable::numberOf(QabObj page) {
    if (!isDict(page)) return -1;
    const auto known = numbers_.find(ObjKey(page));
    if (known != numbers_.end() && holds(known->second, page)) return known->second;
    // Indexing goes on where the last call stopped, so a page is not passed again until an edit
    // lowers `indexed_`.
    while (indexed_ < size()) {
        indexNext();
        if (holds(indexed_ - 1, page)) return indexed_ - 1;
    }
    return -1;
}

bool PageTable::resolveAll() {
    VisitedSet pages;
    for (int32_t number = 0; !regular_ && number < size(); ++number) {
        const std::optional<QabObj> page = find(number);
        if (!page || !isDict(*page) || !pages.insert(*page)) return false;
    }
    runs_.clear();
    hints_.clear();
    return regular_ = true;
}

void PageTable::insert(int32_t number, QabObj page) {
    pages_.insert(pages_.begin() + number, page);
    // Numbers from here on may be out of date, so they are indexed anew.
    indexed_ = std::min(indexed_, number);
}

void PageTable::erase(int32_t first, int32_t count) {
    pages_.erase(pages_.begin() + first, pages_.begin() + first + count);
    indexed_ = std::min(indexed_, first);
}

}  // namespace nimbrel
