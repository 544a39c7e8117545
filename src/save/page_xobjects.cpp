/*
 * Walks the content that a page leads to, tells whether some of it lacks resources to draw by, and
 * gives a page reduced resources. NestedContents works through a stack: each content taken from it
 * adds what its own resources list, while a set of visited objects, kept from one search to the
 * next, stops cycles and repeats. BorrowerSearch supplies the visitor that ends a search at the
 * first borrower.
 */
#include "save/page_xobjects.h"

#include "objects/copy.h"

namespace nimbrel {

bool NestedContents::search(QabObj page, QabObj resources, const std::function<bool(QabObj content)>& visit) {
    // A search that its visitor ended leaves entries here, which belong to another page.
    pending_.clear();
    addResources(resources);
    for (const QabObj annot : elementsOf(get(page, atom::Annots))) addAppearances(annot);
    while (!pending_.empty()) {
        const QabObj content = pending_.back();
        pending_.pop_back();
        if (!visit(content)) return false;
        addResources(get(content, atom::Resources));
    }
    return true;
}

void NestedContents::addIfContent(QabObj object) {
    const auto subtype = getName(object, atom::Subtype);
    // A tiling pattern is a stream without a Subtype, so every stream but an image counts.
    const bool isContent = isStream(object) ? subtype != atom::Image : subtype == atom::Type3;
    if (isContent && visited_.insert(object)) pending_.push_back(object);
}

void NestedContents::addResources(QabObj resources) {
    if (!visited_.insert(resources)) return;
    for (const QUAtom category : {atom::Font, atom::Pattern, atom::XObject}) {
        if (const QabObj entries = get(resources, category); visited_.insert(entries))
            for (const DictPair& entry : pairsOf(entries)) addIfContent(entry.value);
    }
    for (const DictPair& state : pairsOf(get(resources, atom::ExtGState))) {
        addIfContent(get(get(state.value, atom::SMask), atom::G));
        addIfContent(at(get(state.value, atom::Font), 0));
    }
}

void NestedContents::addAppearances(QabObj annot) {
    for (const auto& [kind, appearance] : pairsOf(get(annot, atom::AP))) {
        addIfContent(appearance);
        if (isDict(appearance))
            for (const DictPair& state : pairsOf(appearance)) addIfContent(state.value);
    }
}

namespace {

/// Resources without XObjects are enough for a content that draws none.
bool drawsNothing(QabObj content) {
    constexpr size_t mostRead = 64 * 1024;
    const auto text = readStream(content, mostRead);
    // A text that fills the limit may go on, so it counts as drawing. So does "Do" inside a string
    // or a longer name, which errs towards finding a borrower.
    return text && text->size() < mostRead && asText(*text).find("Do") == std::string_view::npos;
}

}  // namespace

bool BorrowerSearch::findsIn(QabObj page, QabObj resources) {
    if (borrowed_.contains(resources)) return true;
    const auto hasResources = [](QabObj content) {
        const auto own = getDict(content, atom::Resources);
        // Own resources without XObjects leave a doubt: a stream must then draw nothing, while a
        // Type 3 font passes if they have any entry.
        if (!own || isDict(get(*own, atom::XObject))) return own.has_value();
        return isStream(content) ? drawsNothing(content) : !pairsOf(*own).empty();
    };
    if (sound_.search(page, resources, hasResources)) return false;
    borrowed_.insert(resources);
    // What was met on the way may lead other pages to the same borrower.
    sound_ = {};
    return true;
}

void keepOnly(const std::vector<QUAtom>& names, QabObj page, QabObj resources, QabObj xobjects) {
    const QabDoc objects = QabObjGetDoc(page);
    const QabObj ownXObjects = makeDict(objects);
    for (const QUAtom name : names) QabDictPut(ownXObjects, name, QabObjCopyDirect(objects, get(xobjects, name)));
    const QabObj ownResources = makeDict(objects);
    for (const auto& [key, value] : pairsOf(resources))
        QabDictPut(ownResources, key, key == atom::XObject ? ownXObjects : QabObjCopyDirect(objects, value));
    // An entry on the page itself takes precedence over inherited resources.
    QabDictPut(page, atom::Resources, ownResources);
}

}  // namespace nimbrel
