#include "edit/page_resources.h"

#include "objects/copy.h"

namespace nimbrel {
namespace {

class Heirs {
public:
    Heirs(QabObj resources, VisitedSet& finished) : resources_(resources), finished_(finished) {}

    void visitPage(QabObj page) {
        for (const QabObj annot : elementsOf(get(page, atom::Annots)))
            for (const auto& [state, appearance] : pairsOf(get(annot, atom::AP))) visitAppearance(appearance);
        visitResources(resources_);
        while (!waiting_.empty()) {
            const QabObj resources = waiting_.back();
            waiting_.pop_back();
            visitResources(resources);
        }
    }

private:
    void visitAppearance(QabObj appearance) {
        if (isStream(appearance)) return visit(appearance);
        for (const auto& [state, stream] : pairsOf(appearance))
            if (isStream(stream)) visit(stream);
    }

    void visitResources(QabObj resources) {
        for (const auto& [name, xobject] : pairsOf(get(resources, atom::XObject)))
            if (isName(get(xobject, atom::Subtype), atom::Form)) visit(xobject);
        for (const auto& [name, pattern] : pairsOf(get(resources, atom::Pattern)))
            if (isStream(pattern)) visit(pattern);
        for (const auto& [name, font] : pairsOf(get(resources, atom::Font)))
            if (isName(get(font, atom::Subtype), atom::Type3)) visit(font);
        for (const auto& [name, state] : pairsOf(get(resources, atom::ExtGState)))
            if (const QabObj group = get(get(state, atom::SMask), atom::G); isStream(group)) visit(group);
    }

    void visit(QabObj heir) {
        if (!finished_.insert(heir)) return;
        if (const auto own = getDict(heir, atom::Resources))
            waiting_.push_back(*own);
        else
            QabDictPut(heir, atom::Resources, resources_ = shareableResources(resources_));
    }

    QabObj resources_;
    VisitedSet& finished_;
    std::vector<QabObj> waiting_;
};

}  // namespace

QabObj shareableResources(QabObj resources) {
    if (!isDict(resources) || QabObjIsIndirect(resources)) return resources;
    const QabDoc doc = QabObjGetDoc(resources);
    const QabObj shared = makeIndirectDict(doc);
    for (const auto& [category, entries] : pairsOf(resources))
        QabDictPut(shared, category, QabObjCopyDirect(doc, entries));
    return shared;
}

void handDownResources(QabObj page, QabObj resources, VisitedSet& finished) {
    Heirs(resources, finished).visitPage(page);
}

}  // namespace nimbrel
