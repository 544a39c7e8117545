/*
 * Makes equal resources of the pages one object, by redirecting the dictionary entries and array
 * elements that name the copies. One `ResourceMerger` serves the whole pass, since its registry
 * and its set of visited objects are what link one page to the next. Each page's resources start a
 * work list, and forms and patterns met for the first time add their own resources to it. The
 * groups of equal images are handed back at the end for recoding.
 */
#include "save/merge_duplicates.h"

#include "document/pages/inherited.h"
#include "save/duplicate_registry.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// Longer lists of anything but fonts are passed over.
constexpr size_t maxEntriesWalked = 4095;

class ResourceMerger {
public:
    explicit ResourceMerger(bool mergesEditable) : mergesEditable_(mergesEditable) {}

    /// Takes in the resources of the forms and patterns that `resources` list.
    void QDOptMergeResources(QabObj resources) {
        // A work list instead of recursion, so that deeply nested forms cost no call stack.
        // `visited_` ends cycles, such as a form that lists itself, and skips resources that an
        // earlier page has brought in.
        for (pending_ = {resources}; !pending_.empty();) {
            const QabObj next = pending_.back();
            pending_.pop_back();
            if (!isDict(next) || !visited_.insert(next)) continue;
            forEachEntry(next, atom::Font, &ResourceMerger::mergeFont);
            forEachEntry(next, atom::ExtGState, &ResourceMerger::mergeGraphicsState);
            forEachEntry(next, atom::ColorSpace, &ResourceMerger::mergeColorSpace);
            forEachEntry(next, atom::Pattern, &ResourceMerger::mergePattern);
            forEachEntry(next, atom::XObject, &ResourceMerger::mergeXObject);
        }
    }

    void QDOptMergeAnnotAppearances(QabObj page) {
        // Two rounds over the annotations: the resources inside the appearances are merged before
        // an appearance itself is looked up, so the lookup meets entries that are already
        // redirected.
        const std::vector<QabObj> annots = elementsOf(get(page, atom::Annots));
        for (const QabObj annot : annots)
            for (const DictPair& entry : pairsOf(get(annot, atom::AP)))
                QDOptMergeResources(get(entry.value, atom::Resources));
        for (const QabObj annot : annots)
            for (const DictPair& entry : pairsOf(get(annot, atom::AP)))
                QDOptMergeObject(get(annot, atom::AP), entry.key, atom::AP);
    }

    std::vector<std::vector<QabObj>> images() const { return registry_.groupsOf(atom::Image); }

private:
    /// Whether calls change such objects in place. What a host does to one page would then show on others.
    static bool isEditable(QUAtom category) {
        return category == atom::Image || category == atom::Form || category == atom::Pattern ||
               category == "Pattern2"_atom || category == atom::ExtGState || category == atom::AP;
    }

    // Applies `merge` to the entries of one category. A list that several resource dictionaries
    // share is walked once. The entries are copied out first, because `merge` may put new values
    // into the list during the walk. With 4096 entries a list of XObjects is skipped, while one of
    // fonts is still walked.
    void forEachEntry(QabObj resources, QUAtom category, void (ResourceMerger::*merge)(QabObj, QUAtom)) {
        const auto list = getDict(resources, category);
        if (!list || !visited_.insert(*list)) return;
        const std::vector<DictPair> entries = pairsOf(*list);
        if (category != atom::Font && entries.size() > maxEntriesWalked) return;
        for (const DictPair& entry : entries)
            if (hasTimeLeft()) (this->*merge)(*list, entry.key);
    }

    /// True if the entry names an object that was met before, or now names an equal one that was.
    bool QDOptMergeObject(QabObj parent, QUAtom key, QUAtom category) {
        // Nothing is registered in this case, so `images()` stays empty. The false also sends
        // `mergeContent` on into the form or pattern, whose fonts can still be merged.
        if (!mergesEditable_ && isEditable(category)) return false;
        const auto known = registry_.findOrAdd(get(parent, key), category);
        if (known) QabDictPut(parent, key, *known);
        return known.has_value();
    }

    // Tries the whole font, then its descriptor, then the font program, and stops at the first
    // that is known: what hangs below a known object was dealt with when that was first met.
    void mergeFont(QabObj fonts, QUAtom name) {
        if (QDOptMergeObject(fonts, name, atom::Font)) return;
        const QabObj font = get(fonts, name);
        // A composite font has its descriptor in its descendant font.
        const QabObj owner = has(font, atom::DescendantFonts) ? at(get(font, atom::DescendantFonts), 0) : font;
        if (QDOptMergeObject(owner, atom::FontDescriptor, atom::FontDescriptor)) return;
        const QabObj descriptor = get(owner, atom::FontDescriptor);
        for (const QUAtom program : {atom::FontFile, atom::FontFile2, atom::FontFile3}) {
            if (!has(descriptor, program)) continue;
            QDOptMergeObject(descriptor, program, program);
            return;
        }
    }

    void mergeGraphicsState(QabObj states, QUAtom name) { QDOptMergeObject(states, name, atom::ExtGState); }

    // Keeps the array and replaces the streams directly in it, such as the profile at index 1 of
    // an ICCBased space. A base space nested in the array is not entered.
    void mergeColorSpace(QabObj spaces, QUAtom name) {
        const QabObj space = get(spaces, name);
        if (!visited_.insert(space)) return;
        for (size_t i = 0; i < lengthOf(space); ++i) {
            if (!isStream(at(space, i))) continue;
            if (const auto known = registry_.findOrAdd(at(space, i), atom::ColorSpace))
                QabArrayPut(space, int32_t(i), *known);
        }
    }

    // Shading patterns are plain dictionaries and have no resources to go into. Tiling patterns
    // are streams with content and are treated like forms.
    void mergePattern(QabObj patterns, QUAtom name) {
        if (isDict(get(patterns, name)))
            QDOptMergeObject(patterns, name, "Pattern2"_atom);
        else
            mergeContent(patterns, name, atom::Pattern);
    }

    void mergeXObject(QabObj xobjects, QUAtom name) {
        const auto subtype = getName(get(xobjects, name), atom::Subtype);
        if (subtype == atom::Form) mergeContent(xobjects, name, atom::Form);
        if (subtype == atom::Image) QDOptMergeObject(xobjects, name, atom::Image);
    }

    // A known object needs no second visit, since its resources were queued when it was first met.
    void mergeContent(QabObj list, QUAtom name, QUAtom category) {
        if (!QDOptMergeObject(list, name, category)) pending_.push_back(get(get(list, name), atom::Resources));
    }

    bool mergesEditable_;
    DuplicateRegistry registry_;
    VisitedSet visited_;
    std::vector<QabObj> pending_;
};

}  // namespace

std::vector<std::vector<QabObj>> mergeDuplicateResources(const SaveJob& job) {
    const OptionalWork smaller;
    return valueOr(std::vector<std::vector<QabObj>>(), [&] {
        const bool thorough = job.has(QDSaveOptimize);
        // With neither flag the merger gets false, and the returned list of images is empty.
        ResourceMerger merger(thorough || job.has(QDSaveCopy));
        for (const QabObj page : job.pages) {
            if (!hasTimeLeft()) break;
            merger.QDOptMergeResources(QDDictGetInherited(page, atom::Resources));
            if (thorough) merger.QDOptMergeAnnotAppearances(page);
        }
        job.setProgress(100);
        return merger.images();
    });
}

}  // namespace nimbrel
