#include "features/structure/page_references.h"

#include "features/structure/content_items.h"
#include "features/structure/one_or_many.h"

namespace nimbrel {
namespace {

/// Walks the tree bottom-up without recursion, since an element's fate depends on that of its kids.
class PageRefRemoval {
public:
    explicit PageRefRemoval(std::span<const QabObj> deletedPages) {
        for (const QabObj page : deletedPages) deleted_.insert(page);
    }

    void run(QabObj root) {
        enter(root);
        while (!path_.empty()) {
            if (Level& level = path_.back(); level.keep.size() < level.kids.size())
                examineNextKid(level);
            else
                leave();
        }
    }

private:
    struct Level {
        QabObj node;
        std::vector<QabObj> kids;
        /// For the kids that have been examined.
        std::vector<bool> keep;
    };

    bool QDSPageIsDeleted(QabObj page) const { return deleted_.contains(page); }

    /// A node without kids is left as it is. In a damaged file, nodes may share kids or even a whole array of them.
    void enter(QabObj node) {
        const QabObj kids = get(node, atom::K);
        if (!isDict(node) || isNull(kids) || !visited_.insert(node)) return;
        if (!isArray(kids) || visited_.insert(kids)) path_.push_back({node, listOf(kids)});
    }

    void examineNextKid(Level& level) {
        const QabObj kid = level.kids[level.keep.size()];
        if (!isContentItem(kid)) {
            level.keep.push_back(!isNull(kid));
            return enter(kid);
        }
        const bool isGone = QDSPageIsDeleted(QDSKidGetPage(level.node, kid));
        if (isGone && isDict(kid)) QabDictRemove(kid, atom::Pg);
        level.keep.push_back(!isGone);
    }

    void leave() {
        const QabObj node = path_.back().node;
        OneOrMany(node, atom::K).keepOnly(path_.back().keep);
        if (QDSPageIsDeleted(get(node, atom::Pg))) QabDictRemove(node, atom::Pg);
        path_.pop_back();
        const bool parentIsElement = path_.size() > 1;
        if (parentIsElement && !has(node, atom::K)) path_.back().keep.back() = false;
    }

    VisitedSet deleted_;
    VisitedSet visited_;
    std::vector<Level> path_;
};

}  // namespace

void QDSElementRemovePageRefs(QabObj root, std::span<const QabObj> deletedPages) {
    PageRefRemoval(deletedPages).run(root);
}

}  // namespace nimbrel
