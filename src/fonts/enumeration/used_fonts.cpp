// Finding the fonts of a range of pages.
#include <unordered_set>

#include "document/document.h"
#include "document/pages/page.h"
#include "document/progress.h"
#include "fonts/enumeration/page_resources.h"
#include "fonts/font_record.h"
#include "support/atoms.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// The fonts that an enumeration was the first to load. A save may drop their records, so it is objects that are kept.
/// The lock of the document guards them.
struct LoadedFonts {
    std::vector<QabObj> dicts;

    void objectsRenumbered(const ObjectRenumbering& newHandle) {
        // A handle that becomes null belongs to an object that is gone, and its entry is dropped.
        std::ranges::transform(dicts, dicts.begin(), newHandle);
        std::erase_if(dicts, isNull);
    }
};

class FontWalk {
public:
    FontWalk(QDDoc doc, QDFontEnumProc proc, void* clientData) : doc_(doc), proc_(proc), clientData_(clientData) {}

    bool stopped() const { return stopped_; }

    void walkPage(QDPage page) {
        // The page's own resources come first, then those of its annotations' normal, down and
        // rollover appearances.
        QDFontEnumWalk(QDPageGetQabResources(page));
        for (const QabObj annot : elementsOf(get(page->object, atom::Annots)))
            for (const QUAtom key : {atom::N, atom::D, atom::R})
                walkAppearance(get(get(annot, atom::AP), key), getName(annot, atom::AS));
    }

private:
    void walkAppearance(QabObj appearance, std::optional<QUAtom> state) {
        if (isStream(appearance)) return walkResourcesOf(appearance);
        // With a known state just that appearance is walked. If the state is missing or names
        // nothing, all of them are, once per dictionary.
        if (state && has(appearance, *state)) return walkResourcesOf(get(appearance, *state));
        if (!allStatesWalked_.insert(appearance)) return;
        for (const DictPair& each : pairsOf(appearance)) walkResourcesOf(each.value);
    }

    void walkResourcesOf(QabObj owner) { QDFontEnumWalk(get(owner, atom::Resources)); }

    /// A failure ends the walk of this dictionary only.
    void QDFontEnumWalk(QabObj resources) {
        if (stopped_ || !isDict(resources)) return;
        attempt([&] {
            // The depth is checked before the dictionary is marked, so one that is nested too deep
            // here can still be walked when a shorter path leads to it.
            const DepthGuard guard(depth_, limit::nesting);
            if (!walked_.insert(resources)) return;
            // Resource dictionaries may share a category, which needs walking only once. The marks
            // also end cycles, such as a form that refers to itself.
            for (const auto [category, entries] : pairsOf(resources))
                if (walked_.insert(entries)) walkCategory(resources, category, entries);
        });
    }

    void walkCategory(QabObj resources, QUAtom category, QabObj entries) {
        for (const auto [name, resource] : pairsOf(entries)) {
            if (stopped_) return;
            if (category == atom::Font && !isNull(resource)) reportFont(name, resources);
            // Done for all categories, since forms, patterns and Type 3 fonts can have resources
            // with further fonts.
            walkResourcesOf(resource);
        }
    }

    void reportFont(QUAtom name, QabObj resources) {
        bool created = false;
        const QDFont font = QDResCacheAcquireFont(name, resources, &created);
        if (created) {
            // The lock is held just for the entry in the list and is released before the procedure
            // runs.
            const std::lock_guard lock(lockOf(doc_->objects));
            doc_->attachments.obtain<LoadedFonts>().dicts.push_back(font->fontDict);
        }
        // The same record can be reached under several names or from several pages, but the
        // procedure sees it once.
        if (font && seen_.insert(font).second) stopped_ = !proc_(font, nullptr, clientData_);
    }

    QDDoc doc_;
    QDFontEnumProc proc_;
    void* clientData_;
    std::unordered_set<QDFont> seen_;
    VisitedSet walked_, allStatesWalked_;
    int depth_ = 0;
    bool stopped_ = false;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDDocEnumFonts(QDDoc doc, int32_t first, int32_t last, QDFontEnumProc proc, void* clientData,
                    const QDProgressMonitor* monitor, void* monitorData) {
    guarded([&] {
        const Progress progress(monitor, monitorData, 100);
        // A range with first above last passes and visits nothing, so the division below never has
        // a zero divisor.
        require(doc && proc && first >= 0 && last < QDDocGetNumPages(doc));
        FontWalk walk(doc, proc, clientData);
        for (int32_t number = first, reported = 0; number <= last && !walk.stopped(); ++number) {
            // For four pages this gives 0, 25, 50 and 75. The product is taken in 64 bits so that
            // it cannot overflow, and progress is set only when the number grows.
            const auto percent = int32_t(int64_t(number - first) * 100 / (last - first + 1));
            if (percent > reported) progress.set(reported = percent);
            // The page is held until the walk of it returns, and then let go before the next one
            // is loaded.
            walk.walkPage(acquirePage(doc, number).get());
        }
    });
}

int32_t QDDocEnumLoadedFonts(QDDoc doc, QDFontEnumProc proc, void* clientData) {
    return guarded([&] {
        require(doc && proc);
        std::unique_lock lock(lockOf(doc->objects));
        // Copied, so that the lock is free while fonts are loaded and the procedure runs, and a
        // change to the list meanwhile cannot disturb the loop.
        const std::vector<QabObj> dicts = doc->attachments.obtain<LoadedFonts>().dicts;
        lock.unlock();
        for (const QabObj dict : dicts)
            if (const QDFont font = QDResCacheAcquireFont(dict); font && !proc(font, nullptr, clientData)) return 0;
        // The result is the number of dictionaries on the list, or 0 when the procedure stopped
        // the enumeration.
        return int32_t(dicts.size());
    });
}
