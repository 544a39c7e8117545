// Reporting the resources of a range of pages, as objects.
#include <nimbrel/resources.h>

#include <algorithm>

#include "document/document.h"
#include "document/pages/page.h"
#include "support/atoms.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

// Walks the resources of pages, their annotations' appearances and what is nested in them, and
// hands those of the wanted category to the host. One walk serves a whole range, since its sets
// keep an object that several pages share from being reported or walked twice.
class ResourceWalk {
public:
    ResourceWalk(QUAtom category, QDResourceProc proc, void* clientData)
        : category_(category), proc_(proc), clientData_(clientData) {}

    bool stopped() const { return stopped_; }

    void walkPage(QDPage page) {
        QDResEnumWalk(QDPageGetQabResources(page));
        for (const QabObj annot : elementsOf(get(page->object, atom::Annots))) attempt([&] { walkAnnotation(annot); });
    }

private:
    bool wants(QUAtom category) const { return category_ == QUAtomNull || category_ == category; }

    void QDResEnumReport(QUAtom category, QabObj resource) {
        // The order of the tests matters: an object enters reported_ only when its category is
        // wanted, so meeting it first under another category does not hide it. A false answer from
        // the host stops all further reports.
        if (!stopped_ && wants(category) && !isNull(resource) && reported_.insert(resource))
            stopped_ = !proc_(resource, nullObj, clientData_);
    }

    void walkAnnotation(QabObj annot) {
        for (const DictPair& appearance : pairsOf(get(annot, atom::AP))) {
            // An entry of AP is either one appearance or a dictionary of them by state, such as On
            // and Off for a check box.
            if (isStream(appearance.value))
                walkAppearance(appearance.value);
            else
                for (const DictPair& state : pairsOf(appearance.value)) walkAppearance(state.value);
        }
    }

    void walkAppearance(QabObj form) {
        if (!isStream(form)) return;
        // No resource dictionary need list an appearance, so it is reported here as an XObject
        // before its own resources are walked.
        QDResEnumReport(atom::XObject, form);
        QDResEnumWalk(get(form, atom::Resources));
    }

    void QDResEnumWalk(QabObj resources) {
        // Marking the dictionary before going deeper ends the recursion when a form's resources
        // lead back to itself.
        if (stopped_ || !isDict(resources) || !walked_.insert(resources)) return;
        const DepthGuard guard(depth_, limit::nesting);
        // Many resource dictionaries may share one long list of fonts or XObjects.
        std::vector<DictPair> categories = pairsOf(resources);
        std::erase_if(categories, [&](const DictPair& category) { return !listed_.insert(category.value); });

        for (const auto [category, entries] : categories)
            for (const DictPair& entry : pairsOf(entries)) QDResEnumReport(category, entry.value);
        // This second pass starts when the whole level has been offered to the host. Entries that
        // are in reported_ by then are passed over. When colour spaces are wanted, for example, an
        // image is not in it, and is looked into for its ColorSpace.
        for (const auto [category, entries] : categories)
            for (const DictPair& entry : pairsOf(entries))
                if (isDictOrStream(entry.value) && !reported_.contains(entry.value)) lookInto(category, entry.value);
    }

    void lookInto(QUAtom category, QabObj resource) {
        // Forms and tiling patterns carry resources of their own.
        QDResEnumWalk(get(resource, atom::Resources));
        if (category == atom::Pattern) QDResEnumPattern(resource);
        if (category == atom::Shading) QDResEnumShading(resource);
        if (category == atom::XObject && isName(get(resource, atom::Subtype), atom::Image)) QDResEnumImage(resource);
    }

    void QDResEnumShading(QabObj shading) { QDResEnumReport(atom::ColorSpace, get(shading, atom::ColorSpace)); }

    void QDResEnumPattern(QabObj pattern) {
        // A shading that belongs to a pattern may stand in no Shading category, so it is reported
        // from here, and its colour space after it.
        QDResEnumReport(atom::Shading, get(pattern, atom::Shading));
        QDResEnumShading(get(pattern, atom::Shading));
        QDResEnumReport(atom::ExtGState, get(pattern, atom::ExtGState));
    }

    void QDResEnumImage(QabObj image) {
        // Images share walked_ with the dictionaries, which also ends a chain of masks that comes
        // back to its start.
        if (stopped_ || !walked_.insert(image)) return;
        const DepthGuard guard(depth_, limit::nesting);
        QDResEnumReport(atom::ColorSpace, get(image, atom::ColorSpace));
        // Mask may also be an array of colour ranges, which getStream leaves out. The masks
        // themselves are not reported, only their colour spaces.
        for (const QUAtom key : {"Mask"_atom, atom::SMask})
            if (const auto mask = getStream(image, key)) QDResEnumImage(*mask);
    }

    QUAtom category_;
    QDResourceProc proc_;
    void* clientData_;
    VisitedSet reported_, walked_, listed_;
    int depth_ = 0;
    bool stopped_ = false;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDDocEnumResources(QDDoc doc, int32_t first, int32_t last, QUAtom category, QDResourceProc proc,
                        void* clientData) {
    if (!doc || !proc) return;
    guarded([&] {
        // Page numbers start at 0 and `last` is included, so a document of three pages takes 0 to
        // 2 at most.
        require(first >= 0 && first <= last && last < QDDocGetNumPages(doc));
        ResourceWalk walk(category, proc, clientData);
        // Pages are acquired one at a time, and none after the host has asked to stop.
        for (int32_t number = first; number <= last && !walk.stopped(); ++number)
            walk.walkPage(acquirePage(doc, number).get());
    });
}
