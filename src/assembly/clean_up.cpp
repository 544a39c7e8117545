#include "assembly/clean_up.h"

#include <unordered_map>

#include "assembly/field_names.h"
#include "assembly/field_values.h"
#include "document/entries.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "features/navigation/beads.h"
#include "support/atoms.h"
#include "support/files/waiting.h"

namespace nimbrel {

/// How many pages list an annotation, or a whole list of them, besides the first that does.
class AnnotationUses {
public:
    explicit AnnotationUses(QDDoc doc) {
        VisitedSet seen;
        const auto isFirstUse = [&](QabObj object) {
            const bool isNew = seen.insert(object);
            if (!isNew) ++furtherUses_[ObjKey(object)];
            return isNew;
        };
        for (int32_t number = 0; number < QDDocGetNumPages(doc); ++number) {
            const QabObj page = valueOr(nullObj, [&] { return QDDocGetPageObjByNum(doc, number); });
            const QabObj list = get(page, atom::Annots);
            if (isArray(list) && isFirstUse(list))
                for (const QabObj annot : elementsOf(list)) isFirstUse(annot);
        }
    }

    /// Takes one use away, and answers whether it was the last.
    bool release(QabObj object) {
        const auto uses = furtherUses_.find(ObjKey(object));
        if (uses == furtherUses_.end()) return true;
        if (--uses->second == 0) furtherUses_.erase(uses);
        return false;
    }

    /// Takes annotations off one of the pages with that list, and returns those that no other page has.
    std::vector<QabObj> takeOff(QabObj list, std::vector<QabObj> annots) {
        // The page gets a list of its own, which for a start has the same annotations.
        if (!release(list))
            for (const QabObj annot : elementsOf(list)) ++furtherUses_[ObjKey(annot)];
        std::erase_if(annots, [&](QabObj annot) { return !release(annot); });
        return annots;
    }

private:
    std::unordered_map<ObjKey, int32_t> furtherUses_;
};

namespace {

/// Takes widgets out of a form, together with the fields that have no others.
class WidgetRemoval {
public:
    explicit WidgetRemoval(QabObj form) : topFields_(get(form, atom::Fields)), calculated_(get(form, "CO"_atom)) {}

    void run(const std::vector<QabObj>& widgets) {
        std::vector<QabObj> emptied = leave(widgets, /*areWidgets=*/true), fields;
        while (!emptied.empty()) {
            fields.insert(fields.end(), emptied.begin(), emptied.end());
            emptied = leave(emptied, /*areWidgets=*/false);
        }
        if (isArray(calculated_)) {
            std::vector<QabObj> leaving = widgets;
            leaving.insert(leaving.end(), fields.begin(), fields.end());
            LeavingObjects(leaving).takeOutOf(calculated_);
        }
        // Actions of other pages may still name them.
        for (const QabObj field : fields) QabObjDestroy(field);
    }

private:
    /// Passes once over the kids of each field that loses any, and returns the fields that are left empty.
    std::vector<QabObj> leave(const std::vector<QabObj>& leaving, bool areWidgets) {
        const LeavingObjects leavers(leaving);
        VisitedSet passed;
        std::vector<QabObj> emptied;
        for (const QabObj kid : leaving) {
            const QabObj parent = parentFieldOf(kid);
            const QabObj kids = isNull(parent) ? topFields_ : get(parent, atom::Kids);
            // A field that does not list its widgets may have others.
            if (!isNull(parent) && !isArray(kids)) continue;
            // In a damaged file, fields may share an array of kids.
            if (!passed.insert(parent) || (isArray(kids) && !passed.insert(kids))) continue;
            attempt([&] {
                if (areWidgets && !isNull(parent) && !has(kid, atom::T) &&
                    isName(QDDictGetInherited(kid, atom::FT), atom::Btn))
                    removeButtons(parent, leavers);
                leavers.takeOutOf(kids);
            });
            if (!isNull(parent) && lengthOf(kids) == 0 && emptied_.insert(parent)) emptied.push_back(parent);
        }
        return emptied;
    }

    QabObj topFields_, calculated_;
    VisitedSet emptied_;
};

void QDPageRemoveWidgetFields(QDDoc doc, std::span<const QabObj> annots) {
    const auto form = getDict(catalogOf(doc), atom::AcroForm);
    if (!form) return;
    std::vector<QabObj> widgets(annots.begin(), annots.end());
    std::erase_if(widgets, [](QabObj annot) { return !isName(get(annot, atom::Subtype), atom::Widget); });
    if (widgets.empty()) return;
    WidgetRemoval(*form).run(widgets);
    // It has the values of all fields once more, and programs that read it would show those that have gone.
    if (has(*form, "XFA"_atom)) QabDictRemove(*form, "XFA"_atom);
}

/// Whether more than its page may lead to an annotation: the form, the structure tree, or a reply and a pop-up window.
bool isKnownElsewhere(QabObj annot) {
    return !isName(get(annot, atom::Subtype), atom::Link) || has(annot, atom::StructParent);
}

}  // namespace

CleanUp::CleanUp(QDDoc doc)
    : doc_(doc), annotationUses_(rememberedBy<AnnotationUses>(doc)), references_(rememberedBy<PageReferences>(doc)) {}

void CleanUp::begin() {
    annotationUses_.open();
    references_.open();
}

void CleanUp::finish() {
    annotationUses_.keep();
    references_.keep();
}

AnnotationUses& CleanUp::annotationUses() {
    return annotationUses_.obtain([&] { return AnnotationUses(doc_); });
}

PageReferences* CleanUp::structure() {
    const QabObj root = get(catalogOf(doc_), atom::StructTreeRoot);
    return isDict(root) ? &references_.obtain([&] { return PageReferences(root); }) : nullptr;
}

std::vector<QabObj> CleanUp::annotationsLeavingWith(std::span<const QabObj> pages) {
    std::vector<QabObj> annots;
    VisitedSet plainLists;
    for (const QabObj page : pages) {
        const QabObj list = get(page, atom::Annots);
        if (!isArray(list) || plainLists.contains(list)) continue;
        // Most pages have only links, which spares the search of all the others.
        const std::vector<QabObj> listed = elementsOf(list);
        if (std::ranges::none_of(listed, isKnownElsewhere)) {
            plainLists.insert(list);
            continue;
        }
        if (!annotationUses().release(list)) continue;
        for (const QabObj annot : listed)
            if (annotationUses().release(annot) && isKnownElsewhere(annot)) annots.push_back(annot);
    }
    return annots;
}

void CleanUp::removeAnnotations(QDPage page, std::span<const QabObj> annots, const std::function<void()>& replaceThem) {
    requireComplete();  // They may have been chosen by what could not be read.
    VisitedSet leaving;
    for (const QabObj annot : annots) {
        leaving.insert(annot);
        if (const auto popup = getDict(annot, atom::Popup)) leaving.insert(*popup);
    }
    const QabObj list = get(page->object, atom::Annots);
    std::vector<QabObj> listed = elementsOf(list);
    std::erase_if(listed, [&](QabObj annot) { return !leaving.contains(annot); });
    if (listed.empty() && !replaceThem) return;
    std::vector<QabObj> homeless;
    if (!listed.empty()) homeless = annotationUses().takeOff(list, std::move(listed));
    readStructure();

    // The fields go only once the page shows what stands for them.
    const Uninterrupted change;
    if (replaceThem) replaceThem();
    if (!homeless.empty()) forget({}, homeless);
    // From the end, so that the indices still to come hold and little has to move.
    for (int32_t index = QDPageGetNumAnnots(page); index-- > 0;)
        if (leaving.contains(QDPageGetAnnot(page, index))) QDPageRemoveAnnot(page, index);
    for (const QabObj annot : homeless) QabObjDestroy(annot);
}

PageReferences* CleanUp::readStructure() {
    const LossWatch losses;
    PageReferences* references = nullptr;
    attempt([&] { references = structure(); });
    losses.check();
    return references;
}

void CleanUp::forget(std::span<const QabObj> pages, std::span<const QabObj> annots) {
    PageReferences* const references = readStructure();
    const LossWatch losses;
    // The structure may take too long to read. The rest costs less, and must not stop half-way.
    const Uninterrupted removal;
    attempt([&] { QDPageDestroyBeads(pages); });
    attempt([&] { QDPageRemoveWidgetFields(doc_, annots); });
    attempt([&] {
        if (references) references->QDSElementRemovePageRefs(pages, annots);
    });
    losses.check();
}

void CleanUp::removeContents(QabObj page, const std::function<Loss(QabObj item)>& lossOf) {
    const LossWatch losses;
    // Programs keep pages in forms of their own beside the contents, which then say what these no longer do.
    if (has(page, "PieceInfo"_atom)) QabDictRemove(page, "PieceInfo"_atom);
    attempt([&] {
        if (PageReferences* references = structure()) references->removeContents(page, lossOf);
    });
    losses.check();
}

void CleanUp::exchangeContents(std::span<const QabObj> pages) {
    const LossWatch losses;
    attempt([&] {
        if (PageReferences* references = structure()) references->exchangeContents(pages);
    });
    losses.check();
}

void CleanUp::moveContents(QabObj page, QabObj form) {
    if (PageReferences* references = structure()) references->moveContents(page, form);
}

}  // namespace nimbrel
