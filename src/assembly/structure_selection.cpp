/*
 * Works out which elements of a source's structure tree go along with the copied pages. The
 * constructor starts from elements that hold copied content, selects them with all their ancestors
 * and files each under its parent; kidsOf then reduces the kids of a node to what is carried. For
 * long arrays of kids, the candidates come from an index that stays attached to the source
 * document. The insertion is kept by reference and must outlive the selection, and its copies must
 * be entered before the constructor runs, which already looks them up. With QDInsertAll nothing is
 * marked, as every element counts as selected.
 */
#include "assembly/structure_selection.h"

#include <algorithm>

#include "features/structure/content_items.h"
#include "objects/sources.h"

namespace nimbrel {
namespace {

/// Finds kids in arrays so long that looking through them for every inserted page would take too much time. It stays
/// with the source document, from which a host may insert one page after the other.
class KidPositions {
public:
    /// In their order, the kids that are one of `elements` or lie on one of `pages`.
    std::vector<QabObj> find(QabObj node, std::span<const QabObj> elements, std::span<const InsertedPage> pages) {
        const QabObj kids = get(node, atom::K);
        Positions& positions = positions_[ObjKey(node)];
        // The index remembers what it was read from and is built again once any of that has
        // changed.
        if (!positions.sources.areUnchanged()) positions = complete([&] { return positionsIn(node); });

        std::vector<uint32_t> found;
        const auto add = [&](QabObj key) {
            const auto [first, last] = positions.byKey.equal_range(ObjKey(key));
            for (auto position = first; position != last; ++position) found.push_back(position->second);
        };
        for (const QabObj element : elements) add(element);
        for (const InsertedPage& page : pages) add(page.source);
        // Sorting brings back the order of the kids, which the lookup by key has lost. A key that
        // is given twice yields its positions twice, so 7, 2, 7 has to become 2, 7.
        std::ranges::sort(found);
        found.erase(std::ranges::unique(found).begin(), found.end());

        std::vector<QabObj> result;
        for (const uint32_t position : found) result.push_back(at(kids, position));
        return result;
    }

private:
    struct Positions {
        Sources sources;
        // One page can have many content items of the same node, hence several positions for a
        // key.
        std::unordered_multimap<ObjKey, uint32_t> byKey{};
    };

    // Files elements under themselves and content items under their page, so that one lookup
    // serves both. All reading goes through the reader, since an object it does not see could
    // change without the index being rebuilt.
    static Positions positionsIn(QabObj node) {
        Positions positions;
        SourceReader reader;
        std::vector<QabObj> kids;
        reader.run([&] { kids = elementsOf(get(node, atom::K)); });
        for (uint32_t position = 0; position < kids.size(); ++position) {
            QabObj key = kids[position];
            // What an element says about itself does not matter here.
            if (isContentItem(key)) reader.run([&] { key = QDSKidGetPage(node, key); });
            positions.byKey.emplace(key, position);
        }
        positions.sources = reader.sources();
        return positions;
    }

    std::unordered_map<ObjKey, Positions> positions_;
};

}  // namespace

StructureSelection::StructureSelection(const Insertion& insertion, QabObj root, ParentTreeReader& parents,
                                       std::span<const StructureKey> keys)
    : insertion_(insertion), root_(root) {
    // selected_ stays empty in this case, and isCarried does not ask it.
    if (insertion.has(QDInsertAll)) return;
    if (getDict(root, atom::ParentTree)) {
        // In a damaged file, keys may share an array of elements, and elements one of kids.
        VisitedSet examined;
        // Only arrays are checked for repetition, so null or a single element passes each time.
        const auto isNew = [&](QabObj object) { return !isArray(object) || examined.insert(object); };
        for (const StructureKey& key : keys) {
            const QabObj entry = parents.find(key.key);
            if (!isNew(entry)) continue;
            for (const QabObj element : listOf(entry))
                if (examined.insert(element) && isNew(get(element, atom::K)) && QDStructElemHasCopiedContent(element))
                    select(element);
        }
    } else {
        // Without a parent tree, the whole structure has to be walked. Returning false keeps the
        // search going to the last item.
        findContentItem(root, [&](QabObj element, QabObj kid) {
            if (isCarried(element, kid)) select(element);
            return false;
        });
    }
}

// Climbs to the root and stops early at an element that is already selected, since its ancestors
// are too. This also ends a loop of damaged parent links and files each element only once. If A
// and C are both in B, selecting A files A and B, and selecting C afterwards files only C.
void StructureSelection::select(QabObj element) {
    while (isDict(element) && ObjKey(element) != ObjKey(root_) && selected_.insert(element)) {
        const QabObj parent = get(element, atom::P);
        selectedKids_[ObjKey(parent)].push_back(element);
        element = parent;
    }
}

bool StructureSelection::isCarried(QabObj node, QabObj kid) const {
    if (!isContentItem(kid)) return isDict(kid) && (insertion_.has(QDInsertAll) || selected_.contains(kid));
    // A referenced object or a form's stream decides for itself whether it has come along. Where
    // there is none, as with a plain number, the page decides.
    const QabObj object = get(kid, isObjectReference(kid) ? atom::Obj : atom::Stm);
    return !isNull(insertion_.copies.find(isDictOrStream(object) ? object : QDSKidGetPage(node, kid)));
}

// Looks only at content that the element holds directly. Elements below it are selected through
// their own content.
bool StructureSelection::QDStructElemHasCopiedContent(QabObj element) const {
    return std::ranges::any_of(candidatesIn(element),
                               [&](QabObj kid) { return isContentItem(kid) && isCarried(element, kid); });
}

std::vector<QabObj> StructureSelection::candidatesIn(QabObj node) const {
    constexpr size_t fewKids = 100;
    const QabObj kids = get(node, atom::K);
    const auto selected = selectedKids_.find(ObjKey(node));
    const std::span<const QabObj> elements =
        selected == selectedKids_.end() ? std::span<const QabObj>() : selected->second;
    // The index pays off only if there are far more kids than keys to look up. With one selected
    // element and two pages, the limit is 100 + 4 * 3 = 112, so 112 kids are listed and 113 are
    // searched.
    const bool isWorthSearching = lengthOf(kids) > fewKids + 4 * (elements.size() + insertion_.pages.size());
    if (insertion_.has(QDInsertAll) || !isWorthSearching) return listOf(kids);
    // Threads may insert from one document at once.
    const std::lock_guard lock(lockOf(insertion_.source->objects));
    return insertion_.source->attachments.obtain<KidPositions>().find(node, elements, insertion_.pages);
}

std::vector<QabObj> StructureSelection::kidsOf(QabObj node) const {
    std::vector<QabObj> kids = candidatesIn(node);
    // Candidates can be too many even from the index, for example a reference on a copied page to
    // an object that was not copied.
    std::erase_if(kids, [&](QabObj kid) { return !isCarried(node, kid); });
    return kids;
}

}  // namespace nimbrel
