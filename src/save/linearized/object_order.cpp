/*
 * Walks the page tree, the pages, the Info dictionary and the catalog, and writes the object
 * numbers it meets into the lists of an ObjectOrder. One collector remembers what these walks have
 * met, so an object usually goes to the group that reaches it first, and the order of the steps in
 * run() matters. Pages are the exception: they also list objects that other pages have, which is
 * how sharing is found once all pages are gathered. A later pass picks up reachable objects that
 * no walk has met.
 */
#include "save/linearized/object_order.h"

#include "objects/copy.h"
#include "objects/handle.h"
#include "save/linearized/sharing.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

bool isWidget(QabObj annot) { return getName(annot, atom::Subtype) == atom::Widget; }

class Orderer {
public:
    // newCollector() runs in this initializer list and reads request_ and catalog_, so both must
    // stay declared before collector_.
    explicit Orderer(const OrderRequest& request)
        : request_(request),
          catalog_(QabDocGetRoot(request.objects)),
          outlinesFirst_(getName(catalog_, atom::PageMode) == atom::UseOutlines),
          collector_(newCollector()) {
        for (const QabObj page : request.pages) pages_.insert(page);
    }

    ObjectOrder run(ProgressTicker& progress) {
        // The nodes of the tree are claimed before a page can lead to them. The walk does not run
        // on into the pages, which newCollector() has set aside.
        gatherGroup(order_.pageTree, get(catalog_, atom::Pages));
        for (const QabObj page : request_.pages) {
            progress.tick();
            checkTime();
            // The page is added only after it has been gathered. Until then the list is empty for
            // the first page, which is what onFirstPage() tests.
            order_.pages.push_back(gatherPage(page));
        }
        // Needs all the pages, and must come before the catalog, since gatherStructure() asks
        // which objects are shared.
        QDLinClassifyShared(order_, request_.objects);

        // Comes before the catalog so that the Info dictionary heads its list. gatherGroup() sorts
        // only what it adds behind it.
        if (collector_.listIfNew(order_.info, request_.info)) collector_.collect(order_.info, request_.info);
        gatherCatalog();
        gatherLeftovers();
        progress.tick();
        QDLinCollectSharedRefs(order_, request_.objects);
        return std::move(order_);
    }

private:
    Collector newCollector() const {
        Collector collector(request_.objects);
        collector.setAside(catalog_);
        for (const QabObj object : request_.pages) collector.setAside(object);
        for (const QabObj object : request_.placedElsewhere) collector.setAside(object);
        return collector;
    }

    bool onFirstPage() const { return order_.pages.empty(); }

    // Pages

    PageObjects gatherPage(QabObj dict) {
        // The page's number must stay at the front: the sorts begin behind it, and the number plan
        // takes the front entry as the page object.
        PageObjects page{.own = {handle::number(dict)}};
        const QabObj annots = get(dict, atom::Annots);
        // The outline joins the first page when the document opens with it. The catalog walk later
        // finds its root already met and adds nothing.
        if (onFirstPage() && outlinesFirst_) QDLinGatherOutlines(page.own);
        collector_.listAgain(page.own, annots);
        QDLinGatherAnnots(page.own, annots);
        QDLinGatherBeads(page.own, dict);
        collector_.listAgain(page.own, get(dict, atom::Contents));
        collector_.collect(page.own, get(dict, atom::Contents), Repeats::List);
        QDSaveCollectAnnotContents(page.own, annots);
        // The keys left out have steps of their own, except Parent, which would lead up into the
        // page tree.
        collector_.collect(page.own, dict, Repeats::List,
                           {atom::Annots, atom::Resources, atom::Contents, atom::Thumb, atom::B, atom::Parent});
        gatherResources(page, get(dict, atom::Resources));
        QDLinGatherWidgets(page.shareable, annots);
        QDLinGatherThumb(page, get(dict, atom::Thumb));
        return page;
    }

    /// The widgets of later pages are left for the form.
    void QDLinGatherAnnots(QDSaveIdList& list, QabObj annots) {
        const size_t first = list.size();
        for (const QabObj annot : elementsOf(annots)) {
            if (isWidget(annot) && !onFirstPage()) continue;
            collector_.listAgain(list, annot);
            if (isWidget(annot)) collector_.collect(list, annot, Repeats::Omit, {atom::Parent, atom::P});
        }
        sortFrom(list, first);
    }

    void QDSaveCollectAnnotContents(QDSaveIdList& list, QabObj annots) {
        const size_t first = list.size();
        for (const QabObj annot : elementsOf(annots))
            if (!isWidget(annot)) collector_.collect(list, annot, Repeats::List);
        sortFrom(list, first);
    }

    void QDLinGatherWidgets(QDSaveIdList& list, QabObj annots) {
        // An index rather than an iterator, because the list may move as it grows. If it holds 5
        // numbers and this page adds 3, entries 5 to 7 are copied to the page.
        const size_t first = order_.widgets.size();
        for (const QabObj annot : elementsOf(annots))
            if (isWidget(annot) && collector_.listIfNew(order_.widgets, annot))
                collector_.collect(order_.widgets, annot, Repeats::Omit, {atom::Parent});
        list.insert(list.end(), order_.widgets.begin() + first, order_.widgets.end());
    }

    void QDLinGatherBeads(QDSaveIdList& list, QabObj page) {
        const size_t first = list.size();
        for (const QabObj bead : elementsOf(get(page, atom::B))) {
            if (!isDict(bead)) continue;
            if (onFirstPage())
                collector_.collect(list, bead, Repeats::Omit, {atom::T, atom::P});
            else if (collector_.listIfNew(list, bead))
                followBeads(list, bead, page);
        }
        sortFrom(list, first);
    }

    // Follows the chain from a bead that is already listed. With A and B on this page and C on
    // another, a walk from A puts B in the page's list and C in the threads, then meets A again
    // and ends. A next entry that is no dictionary ends it too.
    void followBeads(QDSaveIdList& list, QabObj start, QabObj page) {
        for (QabObj bead = get(start, atom::N); isDict(bead); bead = get(bead, atom::N)) {
            const bool isOnThisPage = ObjKey(get(bead, atom::P)) == ObjKey(page);
            if (!collector_.listIfNew(isOnThisPage ? list : order_.threads, bead)) return;
        }
    }

    void gatherResources(PageObjects& page, QabObj resources) {
        if (!isDict(resources)) return;
        // A resource dictionary met before is only listed again, without its members.
        // QDLinClassifyShared() makes up for this by following the references of what is shared.
        if (handle::isIndirect(resources) && !collector_.listIfNew(page.own, resources))
            return collector_.listAgain(page.own, resources);

        collector_.collect(page.shareable, resources, Repeats::List, {atom::ProcSet, atom::XObject});
        // Gathered apart first, since a form may use a font that is already shareable. If font 12
        // is shareable and the drawn objects are 12 and 30, only 30 becomes the page's own.
        QDSaveIdList drawn;
        for (const QUAtom key : {atom::ProcSet, atom::XObject}) {
            // Its members have been met with it, and would not be repeated.
            const QabObj list = get(resources, key);
            if (!handle::isIndirect(list) || collector_.listIfNew(drawn, list))
                collector_.collect(drawn, list, Repeats::List);
            else
                collector_.listAgain(drawn, list);
        }
        const std::unordered_set<uint32_t> shareable(page.shareable.begin(), page.shareable.end());
        std::ranges::copy_if(drawn, std::back_inserter(page.own), [&](uint32_t n) { return !shareable.contains(n); });
    }

    void QDLinGatherThumb(PageObjects& page, QabObj thumbnail) {
        QDSaveIdList image;
        // A thumbnail that an earlier page has is passed over, and this page's thumbnail number
        // stays 0.
        if (!isDictOrStream(thumbnail) || !collector_.listIfNew(image, thumbnail)) return;
        page.thumbnail = image.front();
        collector_.collect(order_.thumbnailContents, thumbnail);
    }

    // The outline

    void QDLinGatherOutlines(QDSaveIdList& list) {
        const QabObj root = get(catalog_, atom::Outlines);
        const size_t first = list.size();
        if (!collector_.listIfNew(list, root)) return;
        // An explicit stack instead of recursion, so that a deep outline cannot use up the call
        // stack. Direct members are always followed, as they have no number to be remembered by,
        // and indirect ones only when new.
        for (std::vector<QabObj> pending{root}; !pending.empty();) {
            const QabObj node = pending.back();
            pending.pop_back();
            // Must come before the members are visited, or the walk would go on into a deleted
            // page.
            QDLinFixDest(node);
            const auto meet = [&](QabObj member) {
                if (handle::isDirectComposite(member) || collector_.listIfNew(list, member)) pending.push_back(member);
            };
            std::ranges::for_each(elementsOf(node), meet);
            std::ranges::for_each(pairsOf(node), meet, &DictPair::value);
        }
        sortFrom(list, first);
    }

    /// A deleted page must not come back into the file through a bookmark.
    void QDLinFixDest(QabObj item) const {
        const QabObj action = get(item, atom::A);
        // A Dest entry counts before the action. A null or an integer in the first place of the
        // destination stays, but an object that is not among the pages is replaced: [page /Fit]
        // becomes [null /Fit], and the outline item itself remains.
        const bool goesTo = !has(item, atom::Dest) && getName(action, atom::S) == atom::GoTo;
        const QabObj destination = goesTo ? get(action, atom::D) : get(item, atom::Dest);
        const QabObj page = at(destination, 0);
        if (!isNull(page) && !isInteger(page) && !pages_.contains(page)) QabArrayPut(destination, 0, nullObj);
    }

    // The catalog

    void gatherCatalog() {
        std::vector<DictPair> entries = pairsOf(catalog_);
        // A hybrid file packs only the structure, so that entry goes first and claims what other
        // entries reach as well. The others keep their order.
        if (request_.layout == Layout::Hybrid)
            std::ranges::stable_partition(entries, [](DictPair entry) { return entry.key == atom::StructTreeRoot; });
        for (const auto& [key, value] : entries) gatherCatalogEntry(key, value);
        for (QDSaveIdList* list : {&order_.documentLevel, &order_.nameTrees, &order_.destinations, &order_.form})
            sortFrom(*list);
    }

    void gatherCatalogEntry(QUAtom key, QabObj value) {
        const bool isSearchIndex = key == "Search"_atom && request_.layout == Layout::Streams;
        if (key == atom::Pages) return;
        if (key == atom::Outlines) return QDLinGatherOutlines(order_.outlines);
        if (key == "PageLabels"_atom) return gatherGroup(order_.pageLabels, value);
        if (key == atom::StructTreeRoot) return gatherStructure(value);
        if (key == atom::Threads) return QDLinGatherThreads(value);
        if (key == atom::Metadata || key == "URI"_atom || isSearchIndex) return gatherGroup(order_.info, value);
        if (key == atom::Names) return gatherNames(value);
        if (key == atom::Dests) return collector_.listAndCollect(order_.destinations, value);
        // The value itself is needed on opening, even for the form, whose members go to a list of
        // their own.
        collector_.listIfNew(order_.documentLevel, value);
        collector_.collect(key == atom::AcroForm ? order_.form : order_.documentLevel, value);
    }

    void gatherGroup(QDSaveIdList& list, QabObj root) {
        const size_t first = list.size();
        if (collector_.listIfNew(list, root)) collector_.collect(list, root);
        sortFrom(list, first);
    }

    void gatherStructure(QabObj root) {
        if (!collector_.listIfNew(request_.layout == Layout::Hybrid ? order_.structure : order_.documentLevel, root))
            return;
        collector_.collect(order_.structure, root);
        sortFrom(order_.structure);

        // A fresh collector, because the first one remembers what the pages have met. This walk
        // finds what the structure reaches regardless of that, and the filter then keeps what is
        // shared or on the first page.
        newCollector().collect(order_.sharedByStructure, root);
        const std::vector<bool> shared = sharedOrOnFirstPage(order_, QabDocGetObjCount(request_.objects));
        std::erase_if(order_.sharedByStructure, [&](uint32_t number) { return !shared[number]; });
        sortFrom(order_.sharedByStructure);
    }

    // Lists the thread dictionaries and what their information leads to. The beads are not
    // followed from here: they come in through the pages, or through gatherLeftovers() if no page
    // names them.
    void QDLinGatherThreads(QabObj threads) {
        if (!isArray(threads)) return;
        if (handle::isIndirect(threads) && !collector_.listIfNew(order_.documentLevel, threads)) return;
        for (const QabObj thread : elementsOf(threads))
            if (collector_.listIfNew(order_.documentLevel, thread))
                collector_.collect(order_.threads, get(thread, atom::I));
    }

    void gatherNames(QabObj names) {
        if (!isDict(names)) return;
        collector_.listIfNew(order_.documentLevel, names);
        for (const auto& [key, tree] : pairsOf(names))
            collector_.listAndCollect(key == atom::Dests ? order_.destinations : order_.nameTrees, tree);
    }

    /// The walks leave out some keys and some containers. What only those lead to must not be lost.
    void gatherLeftovers() {
        const std::vector<bool> reachable = QabDocMarkReachable(request_.objects, request_.info);
        for (uint32_t number = 1; number < reachable.size(); ++number)
            if (reachable[number] && !collector_.wasMet(number)) order_.info.push_back(number);
    }

    const OrderRequest& request_;
    QabObj catalog_;
    bool outlinesFirst_;
    VisitedSet pages_;
    Collector collector_;
    ObjectOrder order_;
};

}  // namespace

ObjectOrder orderObjects(const OrderRequest& request, ProgressTicker& progress) {
    // Each page lists what it shares with the others, and all of them may share everything.
    const LossWatch losses;
    ObjectOrder order = Orderer(request).run(progress);
    losses.check();
    return order;
}

}  // namespace nimbrel
