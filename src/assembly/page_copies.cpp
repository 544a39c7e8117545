#include "assembly/page_copies.h"

#include <algorithm>

#include "assembly/open_links.h"
#include "document/document.h"
#include "document/number_arrays.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/pages/page_tree_edit.h"
#include "document/resources/orphans.h"
#include "document/resources/resource_parts.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// How many pages or nodes a new node of the page tree holds.
constexpr size_t newNodeKids = 5;  // given

bool isWidget(QabObj annot) { return isName(get(annot, atom::Subtype), atom::Widget); }

/// A page may have a single annotation in place of an array.
std::vector<QabObj> annotationsOf(QabObj page) {
    const QabObj annots = get(page, atom::Annots);
    return isDict(annots) ? std::vector{annots} : elementsOf(annots);
}

std::vector<InsertedWidget> QDPageCollectWidgets(QabObj page) {
    std::vector<InsertedWidget> widgets;
    for (const QabObj annot : annotationsOf(page))
        if (isWidget(annot)) widgets.push_back({annot});
    return widgets;
}

/// While it lasts, references to a page that is inserted again lead to new copies, and so do those to its annotations
/// and to all that hosts can change of what it draws.
class RepeatedPage {
public:
    RepeatedPage(Insertion& insertion, const InsertedPage& page) : copies_(insertion.copies) {
        if (!page.isRepeated) return;
        remember(page.source);
        copies_.set(page.source, page.copy);
        const QabObj resources = QDDictGetInherited(page.source, atom::Resources);
        std::vector<QabObj> drawn = {resources};
        for (const QabObj annot : annotationsOf(page.source)) {
            copyAgain(annot);
            drawn.push_back(get(annot, atom::AP));
        }
        VisitedSet visited;
        std::vector<QabObj> parts = partsOf(std::move(drawn), visited).editable;
        parts.push_back(resources);
        for (const QabObj part : parts)
            if (!isNull(copies_.find(part))) copyAgain(part);
    }

    ~RepeatedPage() {
        // When memory runs out here, the insertion fails at its end.
        attempt([&] {
            for (const auto& [source, copy] : firstCopies_) copies_.set(source, copy);
        });
    }

    RepeatedPage(const RepeatedPage&) = delete;
    RepeatedPage& operator=(const RepeatedPage&) = delete;

private:
    void remember(QabObj source) { firstCopies_.emplace_back(source, copies_.find(source)); }

    void copyAgain(QabObj source) {
        remember(source);
        copies_.forget(source);
    }

    QDCopyTable& copies_;
    std::vector<std::pair<QabObj, QabObj>> firstCopies_;
};

QabObj copyAnnotation(Insertion& insertion, QabObj source) {
    const QabObj copy = QDObjDeepCopy(insertion.copies, source);
    const QabObj action = get(copy, atom::A);
    anchorDestination(insertion, get(copy, atom::Dest));
    if (isName(get(action, atom::S), atom::GoTo)) anchorDestination(insertion, get(action, atom::D));
    return copy;
}

QabObj QDAnnotsCopyForInsert(Insertion& insertion, const InsertedPage& page) {
    const QabObj source = get(page.source, atom::Annots);
    if (page.sharesAnnotations) return insertion.copies.find(source);
    const size_t linksBefore = insertion.copies.openLinks.size();
    const QabObj array = QabNewArray(insertion.destination->objects, /*indirect=*/true, 0);
    // The page may have changed since its widgets were copied, or have been unreadable then.
    std::span widgets = page.widgets;
    const auto copyOfWidget = [&](QabObj annot) {
        const auto widget = std::ranges::find(widgets, ObjKey(annot), [](const auto& it) { return ObjKey(it.source); });
        if (widget == widgets.end()) return nullObj;
        widgets = {widget + 1, widgets.end()};
        return widget->copy;
    };
    for (const QabObj annot : annotationsOf(page.source)) {
        if (isNull(annot)) continue;
        require(isDict(annot), error::ExpectedDict);
        const QabObj copy = isWidget(annot) ? copyOfWidget(annot) : copyAnnotation(insertion, annot);
        if (isNull(copy)) continue;
        if (page.isRepeated) {
            QabDictPut(copy, atom::P, page.copy);
            // The widgets were copied before this page, with the appearances of the first ones.
            OwnCopies appearances;
            if (isWidget(annot)) QabDictPut(copy, atom::AP, ownCopyOf(get(copy, atom::AP), appearances));
        }
        append(array, copy);
    }
    closeAnnotationLinks(insertion, linksBefore);
    const bool isEmpty = lengthOf(array) == 0;
    if (isEmpty) QabObjDestroy(array);
    const QabObj copy = isEmpty ? nullObj : array;
    if (isArray(source) && !page.isRepeated) insertion.copies.set(source, copy);
    return copy;
}

/// Many pages may inherit one dictionary. Their copies share it too.
QabObj copyInheritedResources(Insertion& insertion, QabObj resources) {
    if (!isDict(resources) || QabObjIsIndirect(resources)) return QDObjDeepCopy(insertion.copies, resources);
    if (const QabObj known = insertion.copies.find(resources); isDict(known)) return known;
    const QabObj copy = makeIndirectDict(insertion.destination->objects);
    for (const auto& [key, value] : pairsOf(resources)) QabDictPut(copy, key, QDObjDeepCopy(insertion.copies, value));
    insertion.copies.set(resources, copy);
    return copy;
}

/// The new page has other ancestors, so it gets a value of its own for all that pages inherit.
void copyInherited(Insertion& insertion, const InsertedPage& page) {
    const QabDoc objects = insertion.destination->objects;
    const PagePtr record = acquirePage(insertion.source, page.number);
    const auto complete = [&](QUAtom key, auto makeValue) {
        if (!has(page.copy, key)) QabDictPut(page.copy, key, makeValue());
    };
    const PageGeometry geometry = geometryOf(record.get());
    complete(atom::Rotate, [&] { return geometry.rotation ? makeInt(geometry.rotation) : nullObj; });
    complete(atom::CropBox, [&] { return QDFixedRectToArray(objects, &geometry.cropBox); });
    complete(atom::MediaBox, [&] { return QDFixedRectToArray(objects, &geometry.mediaBox); });
    complete(atom::Resources, [&] { return copyInheritedResources(insertion, QDPageGetQabResources(record.get())); });
}

/// A part of a page tree in which every page lies that many levels down.
struct Subtree {
    QabObj node;
    size_t height;
};

/// Builds a tree over the new pages from below.
Subtree balancedTree(QabDoc objects, std::vector<QabObj> level) {
    for (size_t height = 1;; ++height) {
        std::vector<QabObj> nodes;
        for (std::span<const QabObj> rest = level; !rest.empty();) {
            const size_t count = std::min(newNodeKids, rest.size());
            nodes.push_back(QDPagesNodeNew(objects, rest.first(count)));
            rest = rest.subspan(count);
        }
        if (nodes.size() == 1) return {nodes.front(), height};
        level = std::move(nodes);
    }
}

/// The page, or the ancestor at most `height` levels up that begins or ends with it. A new tree goes beside one of its
/// own height, or pages that are inserted one by one would each lie a level deeper than the last.
QabObj neighbourFor(size_t height, QabObj page, Side side) {
    std::vector<QabObj> nodes = ancestorsOf(page);
    if (!nodes.empty()) nodes.pop_back();  // Nothing goes beside the root.
    QabObj neighbour = page;
    for (const QabObj node : nodes) {
        const QabObj kids = get(node, atom::Kids);
        const QabObj end = at(kids, side == Side::After ? lengthOf(kids) - 1 : 0);
        if (height-- == 0 || ObjKey(end) != ObjKey(neighbour)) break;
        neighbour = node;
    }
    return neighbour;
}

void linkTree(QDDoc doc, Subtree tree, int32_t after) {
    if (doc->pageTable.size() == 0) return QabDictPut(catalogOf(doc), atom::Pages, tree.node);
    const Side side = after < 0 ? Side::Before : Side::After;
    const QabObj page = doc->pageTable.page(std::max(after, 0));
    QDPageTreeInsertNear(doc, tree.node, neighbourFor(tree.height, page, side), side);
}

/// Keeps the pages from what their new ancestors hand down and the old ones did not.
void shieldFromAncestors(QabDoc objects, QabObj node, std::span<const QabObj> pages) {
    const bool isRotated = asInt(QDDictGetInherited(node, atom::Rotate)).value_or(0) != 0;
    const bool hasResources = !isNull(QDDictGetInherited(node, atom::Resources));
    for (const QabObj page : pages) {
        if (isRotated && !has(page, atom::Rotate)) QabDictPut(page, atom::Rotate, makeInt(0));
        if (hasResources && !has(page, atom::Resources)) QabDictPut(page, atom::Resources, makeDict(objects));
    }
}

}  // namespace

void reservePages(Insertion& insertion, std::span<const int32_t> numbers) {
    VisitedSet seen, annotationLists;
    for (const int32_t number : numbers) {
        const PagePtr record = acquirePage(insertion.source, number);
        raiseIf(record->passingFailure);
        const QabObj source = record->object;
        const QabObj copy = makeIndirectDict(insertion.destination->objects);
        const bool isRepeated = !isNull(source) && !seen.insert(source);
        if (!isNull(source) && !isRepeated) insertion.copies.set(source, copy);
        const QabObj annots = get(source, atom::Annots);
        const bool sharesAnnotations = !isRepeated && isArray(annots) && !annotationLists.insert(annots);
        insertion.pages.push_back({number, source, copy, isRepeated, sharesAnnotations,
                                   sharesAnnotations ? std::vector<InsertedWidget>() : QDPageCollectWidgets(source)});
        takeMemory(int64_t(insertion.pages.back().widgets.size() * sizeof(InsertedWidget)));
    }
}

QabObj pageNamedBy(const Insertion& insertion, QabObj destination) {
    const QabObj page = at(destination, 0);
    return isInteger(page) ? QDDocGetPageObjByNum(insertion.source, asInt(page).value_or(-1)) : page;
}

void anchorDestination(const Insertion& insertion, QabObj destination) {
    if (isInteger(at(destination, 0)))
        QabArrayPut(destination, 0, insertion.copies.find(pageNamedBy(insertion, destination)));
}

void copyPage(Insertion& insertion, const InsertedPage& page) {
    const RepeatedPage ownCopies(insertion, page);
    for (const auto& [key, value] : pairsOf(page.source)) {
        // The document's parts stay behind, and lead to all others.
        if (key == atom::Parent || key == "DPart"_atom || (key == atom::B && !insertion.has(QDInsertAll))) continue;
        QabDictPut(
            page.copy, key,
            key == atom::Annots ? QDAnnotsCopyForInsert(insertion, page) : QDObjDeepCopy(insertion.copies, value));
    }
    if (!has(page.copy, atom::Type)) QabDictPut(page.copy, atom::Type, makeName(atom::Page));
    copyInherited(insertion, page);
}

void linkPages(Insertion& insertion) {
    const QDDoc doc = insertion.destination;
    std::vector<QabObj> pages;
    for (const InsertedPage& page : insertion.pages) pages.push_back(page.copy);

    PageTreeEdit edit(doc);
    const Subtree tree = balancedTree(doc->objects, pages);
    linkTree(doc, tree, insertion.after);
    shieldFromAncestors(doc->objects, tree.node, pages);
    edit.inserted(insertion.after + 1, pages);

    // Their resources may list pictures of pages that stay behind, as hidden ones do, or of former contents.
    const bool areAll = pages.size() >= size_t(QDDocGetNumPages(insertion.source)) &&
                        !has(get(catalogOf(insertion.source), atom::Names), "Templates"_atom);
    if (!areAll || orphansOf(insertion.source).size() > 0)
        for (const QabObj page : pages) noteOrphans(doc, get(page, atom::Resources));
}

}  // namespace nimbrel
