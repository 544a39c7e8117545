// Tells what the bytes of a document's file are spent on.
#include <nimbrel/pages.h>

#include <numeric>

#include "document/pages/inherited.h"
#include "document/remote.h"
#include "objects/copy.h"
#include "objects/document_record.h"
#include "save/save_job.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// The values index both Sizes and categoryNames, so a new category needs its name at the same
// position. They also set the order of the pairs in the result.
enum Category {
    Contents,
    Links,
    Annotations,
    Thumbnails,
    Fonts,
    ColorSpaces,
    Patterns,
    Shadings,
    GraphicsStates,
    Forms,
    Images,
    Destinations,
    Scripts,
    Outlines,
    AttachedFiles,
    FormFields,
    Structure,
    CrossReferences,
    Overhead,
    categoryCount
};

constexpr std::array<std::string_view, categoryCount> categoryNames = {
    "Contents",         "Link",    "Annots",         "Thumb",    "Font",       "ColorSpace",
    "Pattern",          "Shading", "ExtGState",      "Form",     "Image",      "Dest",
    "JavaScript",       "Outline", "FileAttachment", "AcroForm", "StructTree", "Cross Reference Table",
    "Document Overhead"};

// The order matters for an object that several lists reach: what a font leads to is counted before
// the color spaces are looked at.
constexpr std::pair<QUAtom, Category> resourceCategories[] = {
    {atom::Font, Fonts},       {atom::ColorSpace, ColorSpaces},   {atom::Pattern, Patterns},
    {atom::Shading, Shadings}, {atom::ExtGState, GraphicsStates},
};

using Sizes = std::array<uint64_t, categoryCount>;

/// These consist mostly of stream data, whose size is known. The size of an object's text is an estimate.
bool isExact(size_t category) {
    return category == Contents || category == Thumbnails || category == Forms || category == Images;
}

/// Counts each object once, in the category through which it is first reached.
class SpaceAudit {
public:
    explicit SpaceAudit(QDDoc doc) : doc_(doc), objects_(*doc->objects) {}

    // The order of the calls decides where a shared object goes. The pages come before the
    // catalog's trees, so an annotation that the structure tree also refers to stays with the
    // annotations.
    Sizes measure() {
        std::vector<QabObj> pages;
        for (int32_t i = 0; i < QDDocGetNumPages(doc_); ++i) pages.push_back(QDDocGetPageObjByNum(doc_, i));
        // A link leads to its page, which is no part of it.
        for (const QabObj page : pages) counted_.insert(page);
        // With all pages marked beforehand, their own bytes reach no category, and fitToFile
        // leaves them to the overhead.
        for (const QabObj page : pages) measurePage(page);

        const QabObj catalog = catalogOf(doc_);
        const QabObj names = get(catalog, atom::Names);
        count(get(catalog, atom::StructTreeRoot), Structure);
        count(get(names, atom::Dests), Destinations);
        count(get(names, "JavaScript"_atom), Scripts);
        count(get(catalog, atom::Outlines), Outlines);
        count(get(names, "EmbeddedFiles"_atom), AttachedFiles);
        // DR goes before the form that holds it, or its fonts would count as FormFields.
        count(get(get(catalog, atom::AcroForm), "DR"_atom), Fonts);
        count(get(catalog, atom::AcroForm), FormFields);
        sizes_[CrossReferences] = objects_.file.xrefBytes;
        return sizes_;
    }

private:
    struct Item {
        QabObj object;
        Category category;
    };

    void measurePage(QabObj page) {
        for (const QabObj stream : listOf(get(page, atom::Contents))) sizes_[Contents] += sizeOf(stream);
        addResources(QDDictGetInherited(page, atom::Resources));
        countPending();
        for (const QabObj annot : elementsOf(get(page, atom::Annots))) {
            // Widgets are left out here, so that the later walk from AcroForm can count them as
            // FormFields.
            const auto subtype = getName(annot, atom::Subtype);
            if (subtype != atom::Widget)
                count(annot, subtype == atom::Link             ? Links
                             : subtype == atom::FileAttachment ? AttachedFiles
                                                               : Annotations);
        }
        count(get(page, atom::Thumb), Thumbnails);
    }

    void count(QabObj object, Category category) {
        pending_.push_back({object, category});
        countPending();
    }

    void countPending() {
        while (!pending_.empty()) {
            // A copy, since the pushes below may move the elements of pending_. A form stays on
            // the stack beneath its resources and comes up again after them; addResources then
            // returns false, and the form itself is counted.
            const auto [object, category] = pending_.back();
            // The resources of a form go to their own categories before the form gets to them.
            if (isStream(object) && addResources(get(object, atom::Resources))) continue;
            pending_.pop_back();
            // Only indirect objects are marked, as they alone can be reached twice or close a
            // cycle. Direct arrays and dictionaries add no bytes but still lead to their elements.
            if (handle::isDirectScalar(object) || (handle::isIndirect(object) && !counted_.insert(object))) continue;
            sizes_[category] += sizeOf(object);
            for (const QabObj element : elementsOf(object)) pending_.push_back({element, category});
            for (const DictPair& entry : pairsOf(object)) pending_.push_back({entry.value, category});
        }
    }

    /// False if they are none, or were added before.
    bool addResources(QabObj resources) {
        // The result is true even if the dictionary lists nothing. The mark is what keeps
        // countPending from looping on the same form.
        if (!isDict(resources) || !seenResources_.insert(resources)) return false;
        std::vector<Item> items;
        for (const auto& [key, category] : resourceCategories)
            for (const DictPair& entry : unseenEntries(resources, key)) items.push_back({entry.value, category});
        const std::vector<DictPair> xobjects = unseenEntries(resources, atom::XObject);
        for (const auto& [subtype, category] : {std::pair{atom::Form, Forms}, {atom::Image, Images}})
            for (const DictPair& entry : xobjects)
                if (getName(entry.value, atom::Subtype) == subtype) items.push_back({entry.value, category});
        pending_.insert(pending_.end(), items.rbegin(), items.rend());
        return true;
    }

    // Different Resources dictionaries may share one Font or XObject list, so the lists are marked
    // as well.
    std::vector<DictPair> unseenEntries(QabObj resources, QUAtom key) {
        const auto list = getDict(resources, key);
        return list && seenResources_.insert(*list) ? pairsOf(*list) : std::vector<DictPair>();
    }

    /// A direct object is part of the one that holds it. A member of an object stream shrinks as that stream does.
    uint64_t sizeOf(QabObj object) {
        const QabObjEntry* entry = entryOf(objects_, object);
        if (!entry) return 0;
        const uint32_t length = valueOr(0u, [&] { return QabObjTextLength(object); });
        return entry->inObjectStream() ? uint64_t(float(length) * compressionOf(entry->container)) : length;
    }

    float compressionOf(uint32_t container) {
        constexpr float leastRatio = 0.001f;  // given
        // The ratio starts at 1, which counts the text at full length, and stays there unless a
        // ratio above leastRatio is found. A stream of 2,000 bytes that decodes to 8,000 gives
        // 0.25, so a text of 1,000 bytes in it counts as 250.
        const auto [known, isNew] = ratios_.try_emplace(container, 1.0f);
        if (isNew) {
            attempt([&] {
                const QabObj stream = QabDocGetObjByNum(&objects_, container);
                const float ratio = float(QabStreamLength(stream)) / std::max(QabStreamGetDecodedLength(stream), 1u);
                if (ratio > leastRatio) known->second = ratio;
            });
        }
        return known->second;
    }

    QDDoc doc_;
    QabDocRec& objects_;
    Sizes sizes_{};
    VisitedSet counted_;
    // Holds Resources dictionaries and the lists in them. It is apart from counted_, because a
    // dictionary whose entries have been sorted may still have its own bytes to count.
    VisitedSet seenResources_;
    std::vector<Item> pending_;
    std::unordered_map<uint32_t, float> ratios_;
};

/// Shrinks the estimates by steps of a percent until all fits the file, and calls the rest overhead.
void fitToFile(Sizes& sizes, uint64_t fileLength) {
    uint64_t exact = 0, estimated = 0;
    for (size_t i = 0; i < sizes.size(); ++i) (isExact(i) ? exact : estimated) += sizes[i];
    // No factor could make the sizes fit, so they stay as measured and the overhead stays 0.
    if (exact > fileLength) return;

    // For a file of 1,000 bytes with 600 exact and 420 estimated, five steps bring the factor to
    // about 0.951. The estimate becomes 399, and 1 byte is left as overhead.
    double factor = 1;
    while (uint64_t(double(estimated) * factor) > fileLength - exact) factor *= 0.99;
    for (size_t i = 0; i < sizes.size(); ++i)
        if (!isExact(i)) sizes[i] = uint64_t(double(sizes[i]) * factor);
    // Overhead is still 0 at this point, so the sum covers the other categories alone. Their
    // shares were rounded down, which keeps the unsigned subtraction from wrapping.
    sizes[Overhead] = fileLength - std::accumulate(sizes.begin(), sizes.end(), uint64_t(0));
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// The result is a flat array of pairs, a category's atom and then its bytes, while `count` is the
// number of pairs: three categories give six values and a count of 3. If no category has bytes,
// the result is null and the count 0.
uint32_t* QDDocAuditSpaceUsage(QDDoc doc, int32_t* count) {
    return guarded([&]() -> uint32_t* {
        require(QDDocIsRegistered(doc) && count);
        *count = 0;
        fetchWhole(doc);
        // Both locks last until the return. Code that takes the two in the opposite order could
        // deadlock with this.
        const std::lock_guard pagesLock(doc->pageCache.lock);
        const DocLock objectsLock(doc->objects->lock);
        Sizes sizes = SpaceAudit(doc).measure();
        fitToFile(sizes, doc->objects->file.length);

        std::vector<uint32_t> pairs;
        for (size_t i = 0; i < sizes.size(); ++i) {
            if (sizes[i] == 0) continue;
            pairs.push_back(atomOf(categoryNames[i]));
            // A larger size is capped at 4,294,967,295 instead of wrapping to a small number.
            pairs.push_back(uint32_t(std::min<uint64_t>(sizes[i], UINT32_MAX)));
        }
        if (pairs.empty()) return nullptr;
        // Made before the count is set, so a failure here leaves the count at 0.
        uint32_t* result = arrayForHost(pairs);
        *count = int32_t(pairs.size() / 2);
        return result;
    });
}
