/*
 * Gives each page a copy of what it would otherwise inherit, and then removes the inherited
 * entries from the tree. The order is fixed: the Parent links are repaired first, because the
 * lookups climb through them, and the nodes are stripped only when the pages, hidden ones
 * included, have their copies. Annotations, contents and fonts are put in order page by page,
 * while stream lengths and the open action are handled once for the whole document.
 */
#include "save/linearized/preparation.h"

#include "document/number_arrays.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "objects/copy.h"
#include "objects/handle.h"
#include "objects/marks.h"
#include "save/recompression.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// An inherited box is copied rather than taken from the page's record, whose numbers are rounded and clamped.
void makeGeometryExplicit(QDDoc doc, QabObj dict) {
    const QabDoc objects = doc->objects;
    QDPageRec page{.doc = doc, .object = dict};
    const PageGeometry geometry = geometryOf(&page);
    if (!getArray(dict, atom::MediaBox)) {
        const QabObj inherited = QDDictGetInherited(dict, atom::MediaBox);
        QabDictPut(dict, atom::MediaBox,
                   isArray(inherited) ? directCopyOf(inherited) : QDFixedRectToArray(objects, &geometry.mediaBox));
    }
    // Runs after the media box is settled, because that is the last resort. A page that inherits a
    // media box of [0 0 612 792] but no crop box ends up with two separate arrays of these values.
    if (!getArray(dict, atom::CropBox)) {
        const QabObj inherited = QDDictGetInherited(dict, atom::CropBox);
        QabDictPut(dict, atom::CropBox, directCopyOf(isArray(inherited) ? inherited : get(dict, atom::MediaBox)));
    }
    if (!isInteger(get(dict, atom::Rotate))) QabDictPut(dict, atom::Rotate, makeInt(geometry.rotation));
}

void QDLinInheritResources(QabDoc objects, QabObj page) {
    if (getDict(page, atom::Resources)) return;
    // The search starts at the parent, so an entry of the page's own that is no dictionary does
    // not stand in the way. If nothing is found, the page is left as it is.
    const QabObj inherited = QDDictGetInherited(get(page, atom::Parent), atom::Resources);
    if (!isNull(inherited)) QabDictPut(page, atom::Resources, QabObjCopyDirect(objects, inherited));
}

/// Drops the annotations that have no subtype, and makes the integers and names of the others direct.
void QDSaveCleanAnnots(QabObj annots) {
    // Runs backwards, since a removal moves the later entries down. When the entry at index 3 of 5
    // goes, the one that takes its place has been handled already.
    for (size_t i = lengthOf(annots); i-- > 0;) {
        const QabObj annot = at(annots, i);
        if (!getName(annot, atom::Subtype)) {
            QabArrayRemoveNth(annots, int32_t(i));
            continue;
        }
        for (const auto& [key, value] : pairsOf(annot)) {
            if (!handle::isIndirect(value)) continue;
            if (isInteger(value)) QabDictPut(annot, key, makeInt(*asInt(value)));
            if (isName(value)) QabDictPut(annot, key, makeName(*asName(value)));
        }
    }
}

void prepareContents(QabObj page) {
    const QabObj contents = get(page, atom::Contents);
    if (!isStream(contents) && !isArray(contents)) return QabDictRemove(page, atom::Contents);
    // A direct array is read together with the page. Its streams stay objects of their own.
    if (isArray(contents) && handle::isIndirect(contents)) QabDictPut(page, atom::Contents, directCopyOf(contents));
    QDSaveRecompressContents(contents, Unfiltered::Compress);
}

void QDLinIndirectFontDescriptors(QabDoc objects, QabObj fonts) {
    for (const auto& [name, font] : pairsOf(fonts)) {
        // A composite font has its descriptor in its descendant font, not in its own dictionary.
        const QabObj owner = has(font, atom::DescendantFonts) ? at(get(font, atom::DescendantFonts), 0) : font;
        const auto descriptor = getDict(owner, atom::FontDescriptor);
        if (descriptor && !handle::isIndirect(*descriptor))
            QabDictPut(owner, atom::FontDescriptor, indirectCopyOf(objects, *descriptor));
    }
}

void QDLinPreparePages(const SaveJob& job, std::span<const QabObj> pages, Layout layout) {
    // Pages can share a list of fonts or annotations, so each list is handled only at the first
    // page that has it.
    VisitedSet fontLists, annotLists;
    for (size_t i = 0; i < pages.size(); ++i) {
        checkTime();
        // Counts the current page as done: with three pages the values are 33, 66 and 100.
        job.setProgress(int32_t((i + 1) * 100 / pages.size()));
        const QabObj page = pages[i];
        makeGeometryExplicit(job.doc, page);
        QDLinInheritResources(job.objects, page);
        if (const auto annots = getArray(page, atom::Annots); !annots)
            QabDictRemove(page, atom::Annots);
        else if (annotLists.insert(*annots))
            QDSaveCleanAnnots(*annots);

        // Contents that cannot be decoded go into a file with tables as they are.
        const QUErrorCode failure = attempt([&] { prepareContents(page); });
        if (layout == Layout::Streams) raiseIf(failure);

        const auto resources = getDict(page, atom::Resources);
        if (!resources) continue;
        if (isPdfA4(job)) QabDictRemove(*resources, atom::ProcSet);
        if (const QabObj fonts = get(*resources, atom::Font); layout == Layout::Streams && fontLists.insert(fonts))
            QDLinIndirectFontDescriptors(job.objects, fonts);
    }
}

/// Every page has its own by now. A linearized file must not have any that are inherited.
void removeInheritableEntries(std::span<const QabObj> pages) {
    VisitedSet nodes;
    for (const QabObj page : pages) {
        // Climbs from each page to the first node already handled, whose ancestors are done too.
        // The same test ends a loop of Parent links.
        for (QabObj node = get(page, atom::Parent); isDict(node) && nodes.insert(node); node = get(node, atom::Parent))
            for (const QUAtom key : {atom::MediaBox, atom::CropBox, atom::Rotate, atom::Resources})
                QabDictRemove(node, key);
    }
}

/// A stream means the same afterwards, so a later update need not write it again.
void makeLengthsDirect(QabDoc objects) {
    for (uint32_t number = 1, count = QabDocGetObjCount(objects); number < count; ++number) {
        const QabObj stream = QabDocGetObjByNum(objects, number);
        const QabObj length = isStream(stream) ? get(stream, atom::Length) : nullObj;
        if (!handle::isIndirect(length) || !isInteger(length)) continue;
        // Read before the new length is written, because that write counts as a change. A stream
        // that was unchanged before gets its mark removed again.
        const bool wasChanged = QabObjIsChanged(stream);
        QabDictPut(stream, atom::Length, makeInt(*asInt(length)));
        if (!wasChanged) QabObjClearUpdateFlag(stream);
    }
}

void QDSaveCheckOpenAction(QabObj catalog) {
    const auto action = getDict(catalog, atom::OpenAction);
    if (!action || getName(*action, atom::S) != atom::GoTo) return;
    const QabObj destination = get(*action, atom::D);
    // An array needs a page and a name for the view. An action with [page] alone is removed, while
    // one with a named destination stays, since that is neither null nor an array.
    const bool namesPageAndFit = !isNull(at(destination, 0)) && isName(at(destination, 1));
    if (isNull(destination) || (isArray(destination) && !namesPageAndFit)) QabDictRemove(catalog, atom::OpenAction);
}

}  // namespace

void prepareForLinearizing(const SaveJob& job, std::span<const QabObj> pages, Layout layout) {
    // The tree is about to be flattened, and a page finds what it inherits only through its Parent.
    QDPageTreeFixParents(get(catalogOf(job.doc), atom::Pages));
    QDLinPreparePages(job, pages, layout);
    // Hidden pages may inherit from the nodes that are stripped next, so they need their copies by
    // now. Their annotations and contents are left alone.
    for (const QabObj page : job.hiddenPages) {
        makeGeometryExplicit(job.doc, page);
        QDLinInheritResources(job.objects, page);
    }
    removeInheritableEntries(pages);
    makeLengthsDirect(job.objects);
    QDSaveCheckOpenAction(catalogOf(job.doc));
}

}  // namespace nimbrel
