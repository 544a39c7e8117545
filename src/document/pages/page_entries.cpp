// The entries of a page's dictionary: annotations, contents, resources and presentation.

#include <atomic>

#include "document/document.h"
#include "document/entries.h"
#include "document/number_arrays.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "support/atoms.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

constinit std::atomic<void (*)(QDPage)> displayListInvalidator = nullptr;

/// Drops what is known of the page's look.
void forgetDrawing(QDPage page) {
    if (const auto invalidate = displayListInvalidator.load()) invalidate(page);
    page->contentBounds.reset();
}

QabObj dictOf(QDPage page) {
    require(page != nullptr);
    return page->object;
}

QabObj annotsOf(QDPage page) { return get(dictOf(page), atom::Annots); }

void addAnnot(QDPage page, int32_t after, QabObj annot) {
    if (!isName(get(annot, atom::Subtype), atom::Popup) && !has(annot, atom::P))
        QabDictPut(annot, atom::P, page->object);
    if (!isArray(annotsOf(page)))
        QabDictPut(page->object, atom::Annots, QabNewArray(page->doc->objects, /*indirect=*/true, 1));
    constexpr int32_t beforeAll = -1;
    const bool last = after < beforeAll || after == INT32_MAX;
    QabArrayInsert(annotsOf(page), last ? INT32_MAX : after + 1, annot);
}

/// Returns the annotation that was there, if any.
QabObj removeAnnot(QDPage page, int32_t index) {
    const QabObj annots = annotsOf(page);
    if (index < 0 || index >= QabArrayLength(annots)) return nullObj;
    const QabObj annot = at(annots, index);
    QabArrayRemoveNth(annots, index);
    if (lengthOf(annots) == 0) QabDictRemove(page->object, atom::Annots);
    return annot;
}

/// ProcSet is an array, not a dictionary of named resources.
QUAtom resourceCategory(const char* name) {
    require(name != nullptr);
    const QUAtom category = atomOf(name);
    require(category != atom::ProcSet, error::Internal);
    return category;
}

}  // namespace

void setDisplayListInvalidator(void (*invalidate)(QDPage)) { displayListInvalidator = invalidate; }

void announceContents(QDPage page, EditableContent content, bool invalidateViews) {
    forgetDrawing(page);
    if (content == EditableContent::IsOutdated) Notify_PDPageContentsDidChangeEarly(page);
    Notify_PDPageContentsDidChange(page);
    Notify_PDPageContentsDidChangeEx(page, invalidateViews);
}

}  // namespace nimbrel

using namespace nimbrel;

int32_t QDPageGetNumAnnots(QDPage page) {
    return guarded([&] { return int32_t(lengthOf(annotsOf(page))); });
}

QabObj QDPageGetAnnot(QDPage page, int32_t index) {
    return guarded([&] { return QabArrayGet(annotsOf(page), index); });
}

int32_t QDPageGetAnnotIndex(QDPage page, QabObj annot) {
    return guarded([&] { return QDArrayFindObj(annotsOf(page), annot); });
}

QabObj QDPageCreateAnnot(QDPage page, QUAtom subtype, const QUFixedRect* rect) {
    return guarded([&] {
        require(page && rect);
        const QabDoc objects = page->doc->objects;
        const QabObj annot =
            makeIndirectDict(objects, {{atom::Type, makeName(atom::Annot)},
                                       {atom::Subtype, makeName(subtype)},
                                       {atom::Rect, QDFixedRectToArray(objects, /*indirect=*/false, rect)}});
        Notify_PDAnnotWasCreated(annot, page);
        return annot;
    });
}

void QDPageAddAnnot(QDPage page, int32_t after, QabObj annot) {
    guarded([&] {
        require(page != nullptr);
        runAnnounced([&] { Notify_PDPageWillAddAnnot(page, after, annot); }, [&] { addAnnot(page, after, annot); },
                     [&](QUErrorCode failure) { Notify_PDPageDidAddAnnot(page, annot, failure); });
    });
}

QabObj QDPageAddNewAnnot(QDPage page, int32_t after, QUAtom subtype, const QUFixedRect* rect) {
    return guarded([&] {
        const QabObj annot = QDPageCreateAnnot(page, subtype, rect);
        QDPageAddAnnot(page, after, annot);
        return annot;
    });
}

void QDPageRemoveAnnot(QDPage page, int32_t index) {
    guarded([&] {
        require(page != nullptr);
        QabObj removed = nullObj;
        runAnnounced([&] { Notify_PDPageWillRemoveAnnot(page, index); }, [&] { removed = removeAnnot(page, index); },
                     [&](QUErrorCode failure) {
                         Notify_PDPageDidRemoveAnnot(page, index, failure);
                         Notify_PDPageDidRemoveAnnotEx(page, removed, failure);
                     });
    });
}

void QDPageAddQabContents(QDPage page, QabObj contents) {
    guarded([&] {
        changePage(page, QDPageContentsSet, [&] {
            QabDictPut(page->object, atom::Contents, contents);
            forgetDrawing(page);
        });
    });
}

void QDPageRemoveQabContents(QDPage page) {
    guarded([&] {
        changePage(page, QDPageContentsRemoved, [&] {
            QabDictRemove(page->object, atom::Contents);
            forgetDrawing(page);
        });
    });
}

void QDPageAddQabResource(QDPage page, const char* category, const char* name, QabObj resource) {
    guarded([&] {
        changePage(page, QDPageResourceAdded, [&] {
            require(name != nullptr);
            const QUAtom key = resourceCategory(category);
            const QabObj inherited = QDPageGetQabResources(page);
            const QabObj resources = isDict(inherited) ? inherited : obtainDict(page->object, atom::Resources);
            QabDictPut(obtainDict(resources, key), atomOf(name), resource);
        });
    });
}

void QDPageRemoveQabResource(QDPage page, const char* category, const char* name) {
    guarded([&] {
        changePage(page, QDPageResourceRemoved, [&] {
            require(name != nullptr);
            if (const auto entries = getDict(get(page->object, atom::Resources), resourceCategory(category)))
                QabDictRemove(*entries, atomOf(name));
        });
    });
}

void QDPageNotifyContentsDidChangeEx(QDPage page, QUBool invalidateViews) {
    guarded([&] {
        require(page != nullptr);
        announceContents(page, EditableContent::IsOutdated, invalidateViews);
    });
}

void QDPageNotifyContentsDidChange(QDPage page) { QDPageNotifyContentsDidChangeEx(page, /*invalidateViews=*/true); }

void QDPageEnumContents(QDPage, const void*, void*) {}

QUFixed QDPageGetDuration(QDPage page) {
    return guarded([&] { return asFixed(QDDictGetInherited(dictOf(page), atom::Dur)).value_or(0); });
}

void QDPageSetDuration(QDPage page, QUFixed seconds) {
    guarded([&] { QabDictPut(dictOf(page), atom::Dur, makeFixed(seconds)); });
}

QabObj QDPageGetTransition(QDPage page) {
    return guarded([&] { return QDDictGetInherited(dictOf(page), atom::Trans); });
}

QUBool QDPageHasTransition(QDPage page) { return !isNull(QDPageGetTransition(page)); }

void QDPageSetTransition(QDPage page, QabObj transition) {
    guarded([&] { QabDictPut(dictOf(page), atom::Trans, transition); });
}
