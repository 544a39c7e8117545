// The lives of the word finders of a document.

#include <list>
#include <mutex>

#include "document/document.h"
#include "text/word_finder.h"

namespace nimbrel {
namespace {

/// An attachment of the document, so that closing frees the finders.
struct DocumentFinders {
    /// Threads that search different pages make and destroy finders at once.
    std::mutex lock;
    // Made by the first QDDocGetWordFinder and kept from then on; QDWordFinderDestroy searches
    // only the list and leaves this one alone.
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
    // Hosts hold this address. A list never moves its elements, so it stays valid while other
    // finders come and go.
    return &finders.listed.emplace_front(QDWordFinderRec{doc, std::move(alphabet), algorithmVersion});
}

void detachFromFonts(QDWordFinderRec& finder) {
    finder.sources = {};
    if (!finder.list.collector) return;
    // Runs may share a style; clearing its font again does no harm.
    for (const CollectedRun* run : finder.list.collector->runs) run->style->font = nullptr;
}

}  // namespace

void detachWordListsFromFonts(QDDoc doc) {
    DocumentFinders* finders = doc->attachments.find<DocumentFinders>();
    // A document that has no finders has nothing to detach, and gets no attachment for the asking.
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
        // Tested and made under the lock, so that threads asking at once get the same finder.
        if (!own) own = QDWordFinderRec{.doc = doc, .alphabet = Alphabet(nullptr, nullptr, nullptr)};
        return &*own;
    });
}

void QDWordFinderDestroy(QDWordFinder finder) {
    if (!finder) return;
    // This reads the finder, so it must still be alive: destroying it twice is not allowed.
    DocumentFinders& finders = findersOf(finder->doc);
    // The words are freed without the lock.
    std::list<QDWordFinderRec> removed;
    // Locals die in reverse order: declared after the list, the lock is released before the list
    // frees its finder.
    const std::lock_guard lock(finders.lock);
    const auto found = std::ranges::find(finders.listed, finder, [](const QDWordFinderRec& each) { return &each; });
    // Splicing moves the element over without copying or freeing it.
    if (found != finders.listed.end()) removed.splice(removed.end(), finders.listed, found);
}

uint16_t QDWordFinderGetLatestAlgVersion(QDWordFinder finder) { return finder->algorithmVersion; }
