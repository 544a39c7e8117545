// Making marked content a part of the structure tree, and taking it out again.
#include <nimbrel/structure_content.h>

#include "assembly/marked_containers.h"
#include "edit/layers.h"
#include "features/structure/content_items.h"
#include "features/structure/conventions.h"
#include "features/structure/one_or_many.h"
#include "features/structure/parent_tree.h"
#include "objects/copy.h"
#include "objects/marks.h"

namespace nimbrel {
namespace {

// A handle is cast only when it is live. One that is not live, or is an object of another type,
// ends in the same parameter error, so callers can use the reference without further checks.
QDEContainerRec& containerOf(QDEContainer handle) {
    auto* container = QDEObjIsLive(handle) ? as<QDEContainerRec>(handle) : nullptr;
    requireParameter(container != nullptr);
    return *container;
}

/// A copy that a single container has. It goes into the content stream if it can, where more programs look for an MCID.
PropertyList ownCopyOf(const PropertyList& properties) {
    TemporaryObj copy(directCopyOf(properties.object()));
    std::vector<QabObj> references;
    QabDocCollectRefs(copy, references);
    // An inline property list in a content stream cannot hold indirect references, so a list with
    // any of them stays an object of its own. release() takes the copy away from the temporary,
    // which would otherwise end its life here.
    if (!references.empty()) return PropertyList::ofNew(copy.release());
    const QabDoc scratch = QDEScratchDocGet();
    // Anything but a dictionary is replaced by an empty one, which gives setMcid a place for the
    // number.
    const QabObj list = isDict(copy) ? QabObjCopy(copy, scratch, /*deep=*/false) : makeDict(scratch);
    return PropertyList(list, ownBundle(list));
}

// Gives the container its number. A list that is not inline may serve several containers, so the
// container first gets a copy of its own; otherwise the MCID would turn up in all of them. The
// check comes before any change.
void setMcid(QDEContainerRec& container, int32_t mcid) {
    // A layer's dictionary has to stay the one that everybody refers to.
    requireParameter(container.tag != atom::OC || !isLayerDict(container.properties.object()));
    if (!container.properties.isInline()) container.properties = ownCopyOf(container.properties);
    QabDictPut(container.properties.object(), atom::MCID, makeInt(mcid));
}

/// The elements of the marked content in a page or in the stream of a form, by MCID.
class ContentParents {
public:
    // key_ is read from holder_, so the order in which the members are declared matters. A holder
    // without StructParents is fine and leaves elements_ null. One with a key must have an array
    // under that key in the parent tree, or the structure counts as damaged.
    explicit ContentParents(QabObj pageOrStream) : holder_(pageOrStream), key_(getInt(holder_, atom::StructParents)) {
        const QDNumTree tree = QDSGetParentTree(holder_);
        if (key_)
            require(!isNull(tree) && QDNumTreeGet(tree, *key_, &elements_) && isArray(elements_), error::BadStructure);
    }

    // Empty means that the parent tree has no entry for the holder. An entry with an array of
    // length zero is not empty in this sense.
    bool isEmpty() const { return isNull(elements_); }
    // An MCID is an index into the array, so its length is the next free number: after entries 0,
    // 1 and 2 comes 3. Slots that forgetParent has set to null still count, so their numbers are
    // not given out again while the array exists.
    int32_t nextMcid() const { return int32_t(lengthOf(elements_)); }

    // Has to follow nextMcid with no other addition in between, because the element must land at
    // the index that was given out as its MCID. The first element gets a new array, where its
    // index is 0.
    void add(QDSElement element) {
        if (!isEmpty()) return append(elements_, element);
        const int32_t key = takeParentTreeKey(holder_);
        QDNumTreePut(QDSGetParentTree(holder_), key, makeArray(QabObjGetDoc(holder_), {element}));
        // The holder gets its key last, when the entry that the key leads to is already in the
        // tree.
        QabDictPut(holder_, atom::StructParents, makeInt(key));
    }

private:
    QabObj holder_, elements_ = nullObj;
    std::optional<int32_t> key_;
};

// In PDF, an entry with a null value is the same as a missing one, so content directly on a page
// can leave out the stream and its owner.
QabObj makeReference(QabObj page, int32_t mcid, QabObj stream = nullObj, QabObj streamOwner = nullObj) {
    return makeDict(QabObjGetDoc(page), {{atom::Type, makeName(atom::MCR)},
                                         {atom::Pg, page},
                                         {atom::MCID, makeInt(mcid)},
                                         {atom::Stm, stream},
                                         {atom::StmOwn, streamOwner}});
}

/// Marked content on the element's own page needs no more than its number.
QabObj makePageKid(QDSElement element, QabObj page, int32_t mcid) {
    // The first page that an element gets content on becomes its own. If that is page A, content 5
    // on A is the plain integer 5, while content 5 on page B needs a dictionary with both the page
    // and the number.
    if (!has(element, atom::Pg)) QabDictPut(element, atom::Pg, page);
    return ObjKey(get(element, atom::Pg)) == ObjKey(page) ? makeInt(mcid) : makeReference(page, mcid);
}

// Ties three places together with one number: the container's property list, the kid of the
// element and the slot in the parent tree. `holder` is whatever owns the numbering, a page or a
// form's stream. makeKid receives the number because the form of the kid differs between the two.
template <class MakeKid>
void insertMarkedContent(QDSElement element, QabObj holder, QDEContainer handle, int32_t after, MakeKid makeKid) {
    QDEContainerRec& container = containerOf(handle);
    ContentParents parents(holder);
    // Marked content has one parent, so a container that already has a number is refused while it
    // is still unchanged.
    require(!has(container.properties.object(), atom::MCID), error::StructDuplicateName);
    const int32_t mcid = parents.nextMcid();
    setMcid(container, mcid);
    OneOrMany(element, atom::K).insert(makeKid(mcid), after);
    parents.add(element);
}

// Looks from both ends at once. In [null, null, null, A], the first pass already meets A at index
// 3. An empty array counts as having only nulls.
bool hasOnlyNulls(QabObj array) {
    // Whoever removes content in either order finds what is left at one of the ends.
    for (size_t index = 0, count = lengthOf(array); index < count; ++index)
        if (!isNull(at(array, index)) || !isNull(at(array, count - 1 - index))) return false;
    return true;
}

// Empties the slot but keeps its place, because the others are found by index: [A, B, C] without 1
// becomes [A, null, C], and C is still number 2. Once only nulls are left, the entry and the
// holder's key go too, and numbering starts at 0 with the next insertion.
void forgetParent(QabObj holder, int32_t mcid) {
    const QabObj key = get(holder, atom::StructParents);
    require(isInteger(key), error::BadStructure);
    const QDNumTree tree = QDSGetParentTree(holder);
    QabObj elements = nullObj;
    // A missing tree or entry is no error here. The key then leads nowhere and is just removed
    // from the holder.
    const bool isListed = !isNull(tree) && QDNumTreeGet(tree, *asInt(key), &elements);
    if (isListed) {
        require(isArray(elements), error::BadStructure);
        if (mcid >= 0 && size_t(mcid) < lengthOf(elements)) QabArrayPut(elements, mcid, nullObj);
        if (!hasOnlyNulls(elements)) return;
        QDNumTreeRemove(tree, *asInt(key));
    }
    QabDictRemove(holder, atom::StructParents);
}

/// The index of the kid that is marked content `mcid` on a page.
std::optional<int32_t> findOnPage(QDSElement element, QabObj page, int32_t mcid) {
    // The index counts kids of every kind, since it is later used as a position in K.
    const std::vector<QabObj> kids = listOf(get(element, atom::K));
    std::optional<int32_t> elsewhere;
    for (size_t index = 0; index < kids.size(); ++index) {
        if (!isMarkedContent(kids[index])) continue;
        const MarkedContentPlace place(element, kids[index]);
        if (place.mcid != mcid) continue;
        // A kid on the right page wins at once. Failing that, the first one with the same number
        // on another page is taken.
        if (ObjKey(place.page) == ObjKey(page)) return int32_t(index);
        if (!elsewhere) elsewhere = int32_t(index);
    }
    return elsewhere;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDSElementInsertMCAsKid(QDSElement element, QabObj page, QDEContainer container, int32_t after) {
    guardedStructure([&] {
        requireElement(element);
        requireParameter(isDict(page));
        insertMarkedContent(element, page, container, after,
                            [&](int32_t mcid) { return makePageKid(element, page, mcid); });
    });
}

void QDSElementInsertStmMCAsKid(QDSElement element, QabObj page, QabObj stream, QabObj streamOwner,
                                QDEContainer container, int32_t after) {
    guardedStructure([&] {
        if (!isStream(stream)) return QDSElementInsertMCAsKid(element, page, container, after);
        requireParameter(isDict(element) && isDict(page));
        // The stream is the holder, so numbers count separately in each form and may equal those
        // on the page. The kid is a full reference in every case, because a plain integer stands
        // for content of the page itself.
        insertMarkedContent(element, stream, container, after,
                            [&](int32_t mcid) { return makeReference(page, mcid, stream, streamOwner); });
    });
}

void QDSElementRemoveKidMC(QDSElement element, QabObj pageOrStream, QDEContainer container) {
    guardedStructure([&] {
        requireElement(element);
        const QDEContainerRec& marked = containerOf(container);
        // The number has to be read before the next line removes it, as both the kid and the
        // parent tree are looked up by it.
        const std::optional<int32_t> mcid = mcidOf(marked);
        if (const QabObj list = marked.properties.object(); isDict(list)) QabDictRemove(list, atom::MCID);
        if (!mcid) return;
        for (const QabObj kid : listOf(get(element, atom::K))) {
            if (!isMarkedContent(kid) || !MarkedContentPlace(element, kid).isIn(pageOrStream, *mcid)) continue;
            OneOrMany(element, atom::K).removeAndCollapse(kid);
            // An element without kids gives up its page, so that makePageKid can take the page of
            // whatever is inserted next.
            if (!has(element, atom::K)) QabDictRemove(element, atom::Pg);
            return forgetParent(pageOrStream, *mcid);
        }
    });
}

void QDSElementReplaceKidMC(QDSElement element, QabObj page, QDEContainer oldContainer, QabObj newPage,
                            QDEContainer newContainer) {
    guardedStructure([&] {
        requireElement(element);
        requireParameter(isDict(page) && isDict(newPage));
        QDEContainerRec& replacement = containerOf(newContainer);
        const std::optional<int32_t> oldMcid = mcidOf(containerOf(oldContainer));
        const std::optional<int32_t> index = oldMcid ? findOnPage(element, page, *oldMcid) : std::nullopt;
        // Old content without a number, or without a kid in this element, leaves everything as it
        // is and raises no error.
        if (!index) return;

        ContentParents parents(newPage);
        // Unlike an insertion, a replacement needs a page that already has its entry in the parent
        // tree.
        require(!parents.isEmpty(), error::BadStructure);
        const int32_t mcid = parents.nextMcid();
        setMcid(replacement, mcid);
        // The new kid takes the position of the old one, which keeps the reading order.
        OneOrMany(element, atom::K).replace(*index, makePageKid(element, newPage, mcid));
        parents.add(element);
    });
}
