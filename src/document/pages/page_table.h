// A document's pages by number, and their numbers by page.
#pragma once

#include <map>
#include <unordered_map>
#include <vector>

#include "objects/access.h"

namespace nimbrel {

/// A flat view of the page tree. It descends the tree only as far as look-ups need, and remembers what it found.
class PageTable {
public:
    /// Starts afresh with `count` pages below `root`. `hints` may guess the object of each page.
    void reset(QabObj root, int32_t count, std::vector<QabObj> hints = {});

    int32_t size() const { return int32_t(pages_.size()); }

    /// Null for a number out of range. Fails when the tree does not lead to the page.
    QabObj page(int32_t number);
    /// -1 for an object that is no page of this table.
    int32_t numberOf(QabObj page);

    /// Looks every page up. True when all are there and no two are the same, which `insert` and `erase` require.
    bool resolveAll();
    bool isResolved() const { return regular_; }
    void insert(int32_t number, QabObj page);
    void erase(int32_t first, int32_t count);

private:
    /// Pages that lie somewhere below a node that has not been looked into.
    struct Run {
        QabObj node;
        int32_t length;
    };
    /// By the number of their first page.
    using Runs = std::map<int32_t, Run>;

    std::optional<QabObj> find(int32_t number);
    bool expandRunAround(int32_t number);
    /// Notes the pages that the run's node lists itself, and returns the runs below it.
    Runs expand(int32_t start, Run run);
    bool holds(int32_t number, QabObj page);
    void indexNext();

    /// Empty where the page has not been found yet.
    std::vector<std::optional<QabObj>> pages_;
    Runs runs_;
    VisitedSet expanded_;
    std::vector<QabObj> hints_;

    /// Exact for the pages before `indexed_`; for the others a guess, or missing.
    std::unordered_map<ObjKey, int32_t> numbers_;
    int32_t indexed_ = 0;
    bool regular_ = false;
};

/// A dictionary without an array of kids.
bool QDPageTreeIsPage(QabObj node);

/// The node's /Count; 0 when that is negative or no integer.
int32_t declaredPageCount(QabObj node);

/// Makes the /Parent of everything below `root` name the node that lists it.
void QDPageTreeFixParents(QabObj root);

/// Gives each page that the tree lists again an object of its own, so that either can change or go without the other.
/// Returns whether there was one.
bool separateRepeatedPages(QDDoc doc);

/// Reads the page tree afresh, mending its counts and parents, and moves the page records to their new numbers.
void QDDocBuildPageTable(QDDoc doc);

/// The same if the tree has been changed through its objects. Call it before looking into the document's page table.
void followPageTree(QDDoc doc);

/// -1 for an object that is no page of the document.
int32_t QDDocPageNumFromPageObj(QDDoc doc, QabObj page);

}  // namespace nimbrel
