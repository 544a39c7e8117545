// The entries of a page's dictionary: annotations, contents, resources and presentation.

#include <algorithm>
#include <atomic>

#include "document/document.h"
#include "document/entries.h"
#include "document/number_arrays.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/resources/missing_resources.h"
#include "document/resources/orphans.h"
#include "objects/change_count.h"
#include "objects/copy.h"
#include "objects/marks.h"
#include "objects/sources.h"
#include "support/atoms.h"
#include "support/call_bounds.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

// Null until a finder is set; putResource then takes it that no page misses the name.
constinit std::atomic<PagesMissingResource> missingResourceFinder = nullptr;

/// Has everything read again that tells what the page shows, and its editable content if that is outdated.
void forget(QDPage page, EditableContent content) {
    outdateReadersOf(page->object);
    if (content == EditableContent::IsOutdated) Notify_PDPageContentsDidChangeEarly(page);
}

/// Lets go of what only the old contents show, and of the thumbnail that shows them.
void exchangeContents(QDPage page, int16_t kind, QabObj contents) {
    // All steps run inside the change, so a failure in any of them is announced with the page's
    // number before it is raised. The orphans are noted first, while the old contents are still in
    // place.
    changePage(page, kind, [&] {
        noteOrphans(page->doc, QDPageGetQabResources(page));
        QabDictPut(page->object, atom::Contents, contents);
        QabDictRemove(page->object, atom::Thumb);
        forget(page, EditableContent::IsOutdated);
    });
}

// Fails for a null page. For a placeholder the result is the null object.
QabObj dictOf(QDPage page) {
    require(page != nullptr);
    return page->object;
}

QabObj annotsOf(QDPage page) { return get(dictOf(page), atom::Annots); }

/// Which arrays of annotations the pages of a document share. They are counted when a host may have shared another.
class AnnotationArrays {
public:
    // A direct array stands in one dictionary only, so no other page can have it. While the
    // document has hints, an array that is not known as one of annotations counts as shared, which
    // costs a copy at worst.
    bool areShared(QDDoc doc, QabObj array) {
        if (!QabObjIsIndirect(array)) return false;
        // To ask the other pages would fetch the whole file.
        if (doc->hints) return !isKnownAnnots(array);
        // The count is read before the pages are gone through, so a repeat noted meanwhile leads
        // to a new count at the next question.
        const uint64_t repeated = repeatedAnnotsCountOf(doc->objects);
        if (!furtherPages_ || repeated != repeatedAnnots_) furtherPages_ = countFurtherPages(doc);
        repeatedAnnots_ = repeated;
        const auto further = furtherPages_->find(ObjKey(array));
        return further != furtherPages_->end() && further->second > 0;
    }

    // An array on three pages has a count of 2. After two of them have taken their own, it is 0
    // and the last page may change the array in place. An array without an entry goes to -1, which
    // areShared also takes as not shared.
    void pageHasLeft(QabObj array) {
        if (furtherPages_ && isArray(array)) --(*furtherPages_)[ObjKey(array)];
    }
    void forgetPages() { furtherPages_.reset(); }

private:
    /// The pages that have an array besides the first.
    using PageCounts = std::unordered_map<ObjKey, int32_t>;

    // The first page with an array only enters it in `seen`, and each later one adds 1: an array
    // on pages 2, 5 and 7 ends with 2. If this fails, the old counts and the old `repeatedAnnots_`
    // stay, so the next question counts again.
    static PageCounts countFurtherPages(QDDoc doc) {
        const LossWatch losses;
        PageCounts counts;
        VisitedSet seen;
        for (int32_t number = 0; number < QDDocGetNumPages(doc); ++number) {
            const QabObj array = valueOr(nullObj, [&] { return get(QDDocGetPageObjByNum(doc, number), atom::Annots); });
            if (!isArray(array)) continue;
            markAnnots(array);
            if (!seen.insert(array)) ++counts[ObjKey(array)];
        }
        losses.check();
        return counts;
    }

    std::optional<PageCounts> furtherPages_;
    uint64_t repeatedAnnots_ = 0;
};

/// The page's array of annotations, to be changed. A page that shares one gets a new array first. It takes the
/// annotations along that stand in the old one, since a host may hold them.
QabObj ownAnnotsOf(QDPage page) {
    const QabDoc objects = page->doc->objects;
    const QabObj old = annotsOf(page);
    auto& arrays = page->doc->attachments.obtain<AnnotationArrays>();
    // What goes on from here is a shared array, a single dictionary, or no annotations at all.
    if (isArray(old) && !arrays.areShared(page->doc, old)) return old;
    const QabObj annots = QabNewArray(objects, /*indirect=*/true, 1);
    for (int32_t index = 0; index < int32_t(lengthOf(old)); ++index) {
        const QabObj annot = at(old, index);
        // A direct annotation itself moves to the new array, and a copy takes its place in the old
        // one for the other pages. Indirect ones can stand in both.
        if (isDict(annot) && !QabObjIsIndirect(annot)) QabArrayPut(old, index, QabObjCopyDirect(objects, annot));
        append(annots, annot);
    }
    // The entry is replaced only after the loop, so a failure while copying leaves the page with
    // its old array.
    QabDictPut(page->object, atom::Annots, annots);
    // Some files have a single annotation in the place of the array.
    if (isDict(old)) append(annots, old);
    arrays.pageHasLeft(old);
    return annots;
}

// An `after` of -1 inserts at index 0, and 0 at index 1. INT32_MAX and anything below -1 mean the
// end; testing for INT32_MAX first also keeps `after + 1` from overflowing. An annotation other
// than a popup gets a link to its page unless it has one.
void addAnnot(QDPage page, int32_t after, QabObj annot) {
    if (!isName(get(annot, atom::Subtype), atom::Popup) && !has(annot, atom::P))
        QabDictPut(annot, atom::P, page->object);
    constexpr int32_t beforeAll = -1;
    const bool last = after < beforeAll || after == INT32_MAX;
    QabArrayInsert(ownAnnotsOf(page), last ? INT32_MAX : after + 1, annot);
}

/// Returns the annotation that was there, if any.
QabObj removeAnnot(QDPage page, int32_t index) {
    // An index out of range is no failure and changes nothing. It is tested before ownAnnotsOf,
    // which might give the page a new array for no use.
    if (index < 0 || index >= QabArrayLength(annotsOf(page))) return nullObj;
    const QabObj annots = ownAnnotsOf(page);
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

/// Changes what a name stands for among the resources of one category; null for nothing. Other pages may use the same
/// resources, and show something else then. A new name changes only the contents that were read without it, and leaves
/// alone what hosts do to others.
void putResource(QDPage page, QUAtom category, QabObj entries, QUAtom name, QabObj resource) {
    // The old value has to be read before the new one overwrites it. It decides who is told:
    // replacing or removing an entry outdates every page with these resources, while a new name
    // outdates the editable content only of pages in `missing`.
    const QabObj old = get(entries, name);
    const bool isSame = QabObjEqual(old, resource), isNew = isNull(old);
    QabDictPut(entries, name, resource);
    if (category == atom::XObject) noteAddedXObject(entries, resource);
    std::vector<ObjKey> missing;
    if (const auto find = missingResourceFinder.load(); find && isNew) missing = find(page->doc, name);
    // Nothing more happens when the value is equal, or when the name is new and nobody missed it.
    // Removing a name that was not there also ends here, as null equals null.
    if (isSame || (isNew && missing.empty() && !isResourceMissed(page->doc, name))) return;

    const auto contentOf = [&](QDPage other) {
        const bool isKept = isNew && std::ranges::find(missing, ObjKey(other->object)) == missing.end();
        return isKept ? EditableContent::IsCurrent : EditableContent::IsOutdated;
    };
    // This page is not announced here, because both callers run inside changePage, which does that
    // afterwards.
    forget(page, contentOf(page));
    std::vector<QDPage> pages = page->doc->pageCache.records();
    // Pages are matched by the dictionary of the category, not by their whole resources: two pages
    // with separate resources that share one such dictionary both count. The list is complete
    // before the first announcement, so what hosts do in a notification does not change who is
    // told.
    std::erase_if(pages, [&](QDPage other) {
        return other == page || ObjKey(get(QDPageGetQabResources(other), category)) != ObjKey(entries);
    });
    for (const QDPage other : pages) announceContents(other, contentOf(other), /*invalidateViews=*/true);
}

}  // namespace

void forgetSharedAnnotations(QDDoc doc) {
    // `find` rather than `obtain`: without earlier counts there is nothing to forget.
    if (auto* arrays = doc->attachments.find<AnnotationArrays>()) arrays->forgetPages();
}

void setMissingResourceFinder(PagesMissingResource find) { missingResourceFinder = find; }

void announceContents(QDPage page, EditableContent content, bool invalidateViews) {
    // This comes before the notifications, so that listeners who read the page again get its new
    // state.
    forget(page, content);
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

// The annotation is not yet on the page: its /Annots stays as it is until QDPageAddAnnot.
QabObj QDPageCreateAnnot(QDPage page, QUAtom subtype, const QUFixedRect* rect) {
    return guarded([&] {
        require(page && rect);
        const QabDoc objects = page->doc->objects;
        const QabObj annot = makeIndirectDict(objects, {{atom::Type, makeName(atom::Annot)},
                                                        {atom::Subtype, makeName(subtype)},
                                                        {atom::Rect, QDFixedRectToArray(objects, rect)}});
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

// Going through both public calls lets hosts hear of the creation first and then of the addition.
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
        // Stays null if the removal fails or the index is out of range, and the extended
        // notification then passes on null.
        QabObj removed = nullObj;
        runAnnounced([&] { Notify_PDPageWillRemoveAnnot(page, index); }, [&] { removed = removeAnnot(page, index); },
                     [&](QUErrorCode failure) {
                         Notify_PDPageDidRemoveAnnot(page, index, failure);
                         Notify_PDPageDidRemoveAnnotEx(page, removed, failure);
                     });
    });
}

// The new contents take the place of the old ones; they are not appended.
void QDPageAddQabContents(QDPage page, QabObj contents) {
    guarded([&] { exchangeContents(page, QDPageContentsSet, contents); });
}

void QDPageRemoveQabContents(QDPage page) {
    guarded([&] { exchangeContents(page, QDPageContentsRemoved, nullObj); });
}

void QDPageAddQabResource(QDPage page, const char* category, const char* name, QabObj resource) {
    guarded([&] {
        changePage(page, QDPageResourceAdded, [&] {
            require(name != nullptr);
            const QUAtom key = resourceCategory(category);
            const QabObj inherited = QDPageGetQabResources(page);
            // Inherited resources are changed where they stand, so other pages that inherit them
            // get the entry too. Only a page that finds none gets a dictionary of its own.
            const QabObj resources = isDict(inherited) ? inherited : obtainDict(page->object, atom::Resources);
            putResource(page, key, obtainDict(resources, key), atomOf(name), resource);
        });
    });
}

void QDPageRemoveQabResource(QDPage page, const char* category, const char* name) {
    guarded([&] {
        changePage(page, QDPageResourceRemoved, [&] {
            require(name != nullptr);
            const QUAtom key = resourceCategory(category);
            // Unlike adding, this looks only at the page's own entry, so an inherited resource
            // stays. The change is announced even if there was nothing to remove.
            if (const auto entries = getDict(get(page->object, atom::Resources), key))
                putResource(page, key, *entries, atomOf(name), nullObj);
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

// A page without a duration, or with one that is no number, answers 0.
QUFixed QDPageGetDuration(QDPage page) {
    return guarded([&] { return asFixed(QDDictGetInherited(dictOf(page), atom::Dur)).value_or(0); });
}

void QDPageSetDuration(QDPage page, QUFixed seconds) {
    guarded([&] { QabDictPut(dictOf(page), atom::Dur, makeFixed(seconds)); });
}

QabObj QDPageGetTransition(QDPage page) {
    return guarded([&] { return QDDictGetInherited(dictOf(page), atom::Trans); });
}

QUBool QDPageHasTransition(QDPage page) {
    return guarded([&] { return !isNull(QDPageGetTransition(page)); });
}

// The entry goes into the page's own dictionary, where it hides that of an ancestor. Null does not
// switch off an inherited transition, because the look-up passes over null values.
void QDPageSetTransition(QDPage page, QabObj transition) {
    guarded([&] { QabDictPut(dictOf(page), atom::Trans, transition); });
}
