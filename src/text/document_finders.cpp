// The word finders of a document: their lives, and the changes of pages that make their lists stale.

#include <list>
#include <mutex>

#include "document/document.h"
#include "document/pages/page.h"
#include "objects/access.h"
#include "support/plugins/notifications.h"
#include "text/word_finder.h"

namespace nimbrel {
namespace {

/// An attachment of the document, so that closing frees the finders.
struct DocumentFinders {
    /// Threads that search different pages make and destroy finders at once.
    std::mutex lock;
    std::optional<QDWordFinderRec> own;
    /// Those that hosts have made.
    std::list<QDWordFinderRec> listed;

    void objectsRenumbered(const ObjectRenumbering&) {}
};

DocumentFinders& findersOf(QDDoc doc) {
    require(doc);
    return doc->attachments.obtain<DocumentFinders>();
}

QDWordFinder QDWordFinderNew(QDDoc doc, Alphabet alphabet, uint16_t algorithmVersion) {
    DocumentFinders& finders = findersOf(doc);
    const std::lock_guard lock(finders.lock);
    return &finders.listed.emplace_front(QDWordFinderRec{doc, std::move(alphabet), algorithmVersion});
}

/// A negative first page stands for all pages.
void QDWordFinderMarkPageStale(QDDoc doc, int32_t first, int32_t last) {
    DocumentFinders* finders = doc ? doc->attachments.find<DocumentFinders>() : nullptr;
    if (!finders) return;
    const std::lock_guard lock(finders->lock);
    for (QDWordFinderRec& finder : finders->listed)
        finder.stale |= first < 0 || (finder.page >= first && finder.page <= last);
}

void detachFromFonts(QDWordFinderRec& finder) {
    finder.stale = true;
    if (!finder.list.collector) return;
    for (const CollectedRun* run : finder.list.collector->runs) run->style->font = nullptr;
}

bool hasAppearance(QabObj annot) { return isDict(annot) && has(annot, atom::AP); }

// The listeners

void pagesChanged(QDDoc doc, int16_t, int32_t first, int32_t last, QUErrorCode, void*) {
    QDWordFinderMarkPageStale(doc, first, last);
}

void contentsChanged(QDPage page, void*) {
    if (page) QDWordFinderMarkPageStale(page->doc, page->number, page->number);
}

void contentsChangedEx(QDPage page, QUBool, void*) { contentsChanged(page, nullptr); }

void annotAddedOrRemoved(QDPage page, QabObj annot, QUErrorCode, void*) {
    if (hasAppearance(annot)) contentsChanged(page, nullptr);
}

void annotRemovedAt(QDPage page, int32_t, QUErrorCode, void*) { contentsChanged(page, nullptr); }

void annotChanged(QabObj annot, QUAtom, QUErrorCode, void*) {
    if (hasAppearance(annot)) QDWordFinderMarkPageStale(QDDocFromQabDoc(QabObjGetDocOrNull(annot)), -1, -1);
}

}  // namespace

void QDWordFinderRegisterHooks() {
    listen(QUNotifyPDDocDidChangePages, pagesChanged);
    listen(QUNotifyPDPageContentsDidChange, contentsChanged);
    listen(QUNotifyPDPageContentsDidChangeEx, contentsChangedEx);
    listen(QUNotifyPDPageDidAddAnnot, annotAddedOrRemoved);
    listen(QUNotifyPDPageDidRemoveAnnotEx, annotAddedOrRemoved);
    listen(QUNotifyPDPageDidRemoveAnnot, annotRemovedAt);
    listen(QUNotifyPDAnnotDidChange, annotChanged);
}

void detachWordListsFromFonts(QDDoc doc) {
    DocumentFinders* finders = doc->attachments.find<DocumentFinders>();
    if (!finders) return;
    const std::lock_guard lock(finders->lock);
    if (finders->own) detachFromFonts(*finders->own);
    std::ranges::for_each(finders->listed, detachFromFonts);
}

}  // namespace nimbrel

using namespace nimbrel;

QDWordFinder QDDocCreateWordFinder(QDDoc doc, const uint16_t* characterTypes, const char* const* glyphNames,
                                   const char* const* ligatures, uint16_t algorithmVersion, uint16_t, void*) {
    return guarded(
        [&] { return QDWordFinderNew(doc, Alphabet(characterTypes, glyphNames, ligatures), algorithmVersion); });
}

QDWordFinder QDDocCreateWordFinderUCS(QDDoc doc, uint16_t algorithmVersion, uint16_t, void*) {
    return guarded([&] { return QDWordFinderNew(doc, Alphabet::unicode(), algorithmVersion); });
}

QDWordFinder QDDocGetWordFinder(QDDoc doc, uint16_t) {
    return guarded([&] {
        DocumentFinders& finders = findersOf(doc);
        const std::lock_guard lock(finders.lock);
        std::optional<QDWordFinderRec>& own = finders.own;
        if (!own) own = QDWordFinderRec{.doc = doc, .alphabet = Alphabet(nullptr, nullptr, nullptr)};
        return &*own;
    });
}

void QDWordFinderDestroy(QDWordFinder finder) {
    if (!finder) return;
    DocumentFinders& finders = findersOf(finder->doc);
    // The words are freed without the lock.
    std::list<QDWordFinderRec> removed;
    const std::lock_guard lock(finders.lock);
    const auto found = std::ranges::find(finders.listed, finder, [](const QDWordFinderRec& each) { return &each; });
    if (found != finders.listed.end()) removed.splice(removed.end(), finders.listed, found);
}

uint16_t QDWordFinderGetLatestAlgVersion(QDWordFinder finder) { return finder->algorithmVersion; }
