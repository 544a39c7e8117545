#include "edit/page_contents.h"

#include <nimbrel/content_pages.h>
#include <nimbrel/preferences.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "document/document.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/resources/orphans.h"
#include "edit/guests.h"
#include "edit/images/filters.h"
#include "edit/page_resources.h"
#include "edit/parse/parser.h"
#include "edit/text/text.h"
#include "edit/write/content_writer.h"
#include "objects/access.h"
#include "objects/change_count.h"
#include "support/call_bounds.h"
#include "support/memory.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

/// What a page is written back with, beside the flags that hosts set.
constexpr uint32_t writeFlags = QDEWriteForPage | QDEWriteKeepRuns;

/// The streams that a page draws, and the resources that a content names there.
using PageState = std::vector<std::pair<ObjKey, uint32_t>>;

PageState stateOf(QDPage page, const QDEContentRec& content) {
    const LossWatch losses;
    PageState state;
    for (const QabObj stream : listOf(get(page->object, atom::Contents)))
        state.emplace_back(stream, lastChangeOf(stream));
    const QabObj resources = QDPageGetQabResources(page);
    state.emplace_back(resources, 0);
    for (const auto& [category, name] : content.usedResources) {
        const QabObj resource = get(get(resources, category), name);
        state.emplace_back(isNull(resource) ? nullObj : resource, 0);
    }
    losses.check();  // What cannot be read for the moment has not changed.
    return state;
}

/// The content of one page.
struct QDEPageContentRecord {
    Ref<QDEContentRec> content;
    /// Of the page's first content stream.
    std::vector<QDEFilterSpec> filters;
    uint32_t flags = 0;
    int32_t acquired = 0;
    /// Nothing is lost with the content. False again for the next user after its release, who may change it.
    bool writtenBack = false;
    /// Elements are on other pages too, or stand for objects of which the document has a copy. So the page is read
    /// again for its next user, who changes only what the page shows.
    bool hasOthersObjects = false;
    /// The page's contents have changed, and the new ones could not be read.
    bool outdated = false;
    /// Nobody holds the content, and it may be dropped for others.
    bool cached = false;
    /// When the content was released. A host may have changed the page's objects since.
    PageState state;
    /// Grows with each acquire.
    uint64_t lastUse = 0;
};

/// Of the released contents, only the last ones stay, and of the large ones fewer still.
constexpr size_t mostCached = 64;
constexpr size_t keptAfterTrim = 10;
constexpr size_t largeKeptAfterTrim = 5;
constexpr size_t largeContent = 4096;  // elements, which take more than a megabyte

/// Attached to a document whose pages are edited.
class QDEPageRecordList {
public:
    /// Threads may read the contents of different pages at once.
    std::recursive_mutex lock;

    QDEPageContentRecord* find(QDPage page) {
        const std::lock_guard finding(lock);
        const auto found = records_.find(ObjKey(page->object));
        return found == records_.end() ? nullptr : &found->second;
    }

    QDEPageContentRecord& add(QDPage page, QDEPageContentRecord record) {
        return records_[ObjKey(page->object)] = std::move(record);
    }

    std::vector<ObjKey> pagesMissing(QUAtom name) const {
        const bool isDefaultSpace = name == atom::DefaultGray || name == atom::DefaultRGB || name == "DefaultCMYK"_atom;
        std::vector<ObjKey> pages;
        for (const auto& [page, record] : records_) {
            const auto& missing = record.content->missingResources;
            // Contents read a name as null while nobody else uses it.
            if (isDefaultSpace || missing.contains(name) || missing.contains(QUAtomNull)) pages.push_back(page);
        }
        return pages;
    }

    void use(QDEPageContentRecord& record) {
        ++record.acquired;
        if (std::exchange(record.cached, false)) record.writtenBack = false;
        record.lastUse = ++uses_;
    }

    void discard(ObjKey page) {
        const auto found = records_.find(page);
        if (found == records_.end()) return;
        if (found->second.acquired > 0) orphans_.push_back(std::move(found->second.content));
        records_.erase(found);
    }

    void discardReleased() {
        std::erase_if(records_, [](const auto& entry) { return entry.second.acquired == 0; });
        writtenPages.clear();
    }

    /// Room is made earlier when nothing is lost by it.
    void QDEPageRecordTrim() {
        std::vector<uint64_t> uses;
        bool areWrittenBack = true;
        for (const auto& [page, record] : records_) {
            if (!record.cached) continue;
            uses.push_back(record.lastUse);
            areWrittenBack &= record.writtenBack;
        }
        if (uses.size() <= (areWrittenBack ? keptAfterTrim : mostCached)) return;
        std::ranges::sort(uses, std::greater());
        std::erase_if(records_, [&](const auto& entry) {
            const QDEPageContentRecord& record = entry.second;
            const bool isLarge = record.content->elements.size() > largeContent;
            return record.cached && record.lastUse < uses[(isLarge ? largeKeptAfterTrim : keptAfterTrim) - 1];
        });
    }

    void objectsRenumbered(const ObjectRenumbering& renumbering) {
        decltype(records_) renumbered;
        for (auto& [page, record] : records_) renumbered[ObjKey(renumbering(page.object()))] = std::move(record);
        records_ = std::move(renumbered);
        writtenPages.clear();
    }

    /// The pages whose contents were written from a QDEContent since the last save.
    std::unordered_set<ObjKey> writtenPages;

private:
    std::unordered_map<ObjKey, QDEPageContentRecord> records_;
    /// Contents that hosts still hold although their pages have gone.
    std::vector<Ref<QDEContentRec>> orphans_;
    uint64_t uses_ = 0;
};

QDEPageRecordList& pageRecordsOf(QDDoc doc) { return doc->attachments.obtain<QDEPageRecordList>(); }

QDEPageContentRecord* findRecord(QDPage page) {
    auto* list = page ? page->doc->attachments.find<QDEPageRecordList>() : nullptr;
    return list ? list->find(page) : nullptr;
}

bool haveSamePlace(const QDETextRec& first, const QDETextRec& second) {
    return first.clip == second.clip && std::memcmp(&first.matrix, &second.matrix, sizeof first.matrix) == 0;
}

/// Joins texts that follow each other directly.
void QDEContentMergeTextElems(QDEContentRec& content) {
    GapBuffer<Ref<QDEElementRec>> joined;
    for (Ref<QDEElementRec>& element : content.elements) {
        auto* previous = joined.empty() ? nullptr : as<QDETextRec>(joined.back().get());
        auto* text = as<QDETextRec>(element.get());
        if (previous && text && haveSamePlace(*previous, *text))
            std::ranges::move(text->runs, std::back_inserter(previous->runs));
        else
            joined.push_back(std::move(element));
    }
    content.elements = std::move(joined);
}

/// A content that was held when the page's contents changed stays the same object, with new elements.
void QDPageReloadQDEContent(QDPage page) {
    QDEPageContentRecord* record = findRecord(page);
    if (!record) return;
    if (record->acquired == 0) return QDPageDiscardQDEContent(page->doc, page->object);
    record->outdated = true;
    record->content->takeOver(*readPageContent(page->object));
    record->filters = QDEPageContentReadFilters(get(page->object, atom::Contents));
    record->flags = 0;
    record->outdated = false;
}

void contentsChanged(QDPage page, void*) { QDPageReloadQDEContent(page); }

std::vector<ObjKey> pagesMissingResource(QDDoc doc, QUAtom name) {
    const auto* list = doc->attachments.find<QDEPageRecordList>();
    return list ? list->pagesMissing(name) : std::vector<ObjKey>();
}

/// What several pages draw, each with its own resources, is given those of the page that is written first.
void noteResourcesOf(QDPage page, const QDEContentRec& content) {
    const QabObj resources = QDPageGetQabResources(page);
    for (const auto& [category, name] : content.usedResources) {
        if (category != atom::XObject && category != atom::Font) continue;
        const QDEType type = category == atom::Font ? QDETypeFont : QDETypeXObject;
        if (const auto wrapper = findWrapper(type, get(get(resources, category), name)))
            wrapper->wasReadWith(resources);
    }
}

}  // namespace

void writeContents(QDPage page, const std::function<void()>& beforeChange) {
    QDEPageContentRecord* const held = findRecord(page);
    require(held && !held->outdated);
    QDEPageContentRecord& record = *held;
    noteResourcesOf(page, *record.content);
    record.hasOthersObjects = settleGuests(*record.content, QabObjGetDoc(page->object));
    auto written = QDEContentWrite(*record.content, record.flags | writeFlags, nullptr, QabObjGetDoc(page->object),
                                   record.filters);
    beforeChange();
    handDownResources(page->object, written.resources);
    noteOrphans(page->doc, QDPageGetQabResources(page));
    pageRecordsOf(page->doc).writtenPages.insert(ObjKey(page->object));
    decltype(record.content->usedResources) usedResources;
    for (const auto& [category, entries] : pairsOf(written.resources))
        for (const DictPair& entry : pairsOf(entries)) usedResources.emplace(category, entry.key);
    exchangeContents(page, written.stream, written.resources);
    QabDictRemove(page->object, atom::Thumb);

    record.writtenBack = true;
    record.content->usedResources = std::move(usedResources);
    record.content->missingResources.clear();
    record.content->standIns = std::move(written.standIns);
    announceContents(page, EditableContent::IsCurrent, /*invalidateViews=*/false);
}

void QDEPageRecordListInit() {
    listen(QUNotifyPDPageContentsDidChangeEarly, contentsChanged);
    setMissingResourceFinder(pagesMissingResource);
}

void QDEDocReleasePageContents(QabDoc doc) {
    const QDDoc owner = QDDocFromQabDoc(doc);
    if (auto* list = owner ? owner->attachments.find<QDEPageRecordList>() : nullptr) list->discardReleased();
}

bool isContentHeld(QDPage page) {
    const QDEPageContentRecord* record = findRecord(page);
    return record && record->acquired > 0;
}

void exchangeContents(QDPage page, QabObj contents, QabObj resources) {
    const QabObj dict = page->object;
    const LossWatch losses;
    const bool hasContents = has(dict, atom::Contents), hasResources = has(dict, atom::Resources);
    losses.check();  // What cannot be read for the moment seems to be missing.
    // Entries that are there are replaced without taking memory, so nothing fails below these.
    if (!hasContents) QabDictPut(dict, atom::Contents, makeArray(QabObjGetDoc(dict)));
    if (!hasResources) QabDictPut(dict, atom::Resources, makeInt(0));
    QabDictPut(dict, atom::Contents, contents);
    QabDictPut(dict, atom::Resources, resources);
}

Ref<QDEContentRec> readPageContent(QabObj page) {
    const LossWatch losses;
    const QabObj contents = get(page, atom::Contents), resources = QDDictGetInherited(page, atom::Resources);
    const bool hasContents = isArray(contents) || isStream(contents);
    losses.check();  // What cannot be read for the moment seems to be missing.
    return QDEContentParse(hasContents ? contents : nullObj, resources);
}

std::vector<QDEFilterSpec> QDEPageContentReadFilters(QabObj contents) {
    return reusableFilters(isArray(contents) ? at(contents, 0) : contents);
}

void QDPageDiscardQDEContent(QDDoc doc, QabObj page) {
    if (auto* list = doc->attachments.find<QDEPageRecordList>()) list->discard(ObjKey(page));
}

}  // namespace nimbrel

using namespace nimbrel;

QDEContent QDPageAcquireQDEContent(QDPage page) {
    return guarded([&]() -> QDEContent {
        if (!page) return nullptr;
        require(isDict(page->object), error::InvalidObject);
        QDEPageRecordList& list = pageRecordsOf(page->doc);
        std::unique_lock lock(list.lock);
        QDEPageContentRecord* record = list.find(page);
        if (record && record->outdated) {
            QDPageReloadQDEContent(page);
            record = list.find(page);
        }
        if (record && record->acquired == 0 &&
            ((record->cached && record->writtenBack && hasSharedElements(*record->content)) ||
             record->state != stateOf(page, *record->content))) {
            list.discard(ObjKey(page->object));
            record = nullptr;
        }
        if (!record) {
            const bool joinsTexts =
                QDGetPreference(QDPrefMergeText) && !list.writtenPages.contains(ObjKey(page->object));
            lock.unlock();
            QDEPageContentRecord fresh{.content = readPageContent(page->object),
                                       .filters = QDEPageContentReadFilters(get(page->object, atom::Contents))};
            if (joinsTexts) QDEContentMergeTextElems(*fresh.content);
            lock.lock();
            // Another thread may have been faster.
            record = list.find(page);
            if (!record) record = &list.add(page, std::move(fresh));
        }
        list.use(*record);
        return record->content.get();
    });
}

int32_t QDPageReleaseQDEContent(QDPage page) {
    return valueOr(0, [&] {
        if (!page) return 0;
        QDEPageRecordList& list = pageRecordsOf(page->doc);
        const std::lock_guard lock(list.lock);
        QDEPageContentRecord* record = list.find(page);
        if (!record) return 0;
        if (record->acquired > 1) return --record->acquired;

        const int32_t left = record->acquired - 1;
        record->acquired = 0;
        record->state = valueOr(PageState(), [&] { return stateOf(page, *record->content); });
        record->cached = !(QDDocGetFlags(page->doc) & keepReleasedContents);
        if (record->cached && record->writtenBack && record->hasOthersObjects)
            QDPageDiscardQDEContent(page->doc, page->object);
        else if (record->cached)
            list.QDEPageRecordTrim();
        return left;
    });
}

QUBool QDPageSetQDEContent(QDPage page) {
    return attempt([&] { writeContents(page); }) == 0;
}

void QDPageQDEContentWasChanged(QDPage page) {
    guarded([&] {
        const QDEPageContentRecord* record = findRecord(page);
        require(record != nullptr);
        Notify_PDPageQDEContentDidChange(page, record->content.get());
    });
}

void QDPageRegisterForQDEContentChanged(QDPageQDEContentChangedProc proc, void* clientData) {
    __QVAppRegisterNotification(QUNotifyPDPageQDEContentDidChange, clientData, QUProc(proc), nullptr);
}

void QDPageUnRegisterForQDEContentChanged(QDPageQDEContentChangedProc proc, void* clientData) {
    __QVAppUnregisterNotification(QUNotifyPDPageQDEContentDidChange, clientData, QUProc(proc), nullptr);
}

QUBool QDPageGetQDEContentFlags(QDPage page, uint32_t* flags) {
    const QDEPageContentRecord* record = findRecord(page);
    if (record) setIfGiven(flags, record->flags);
    return record != nullptr;
}

QUBool QDPageSetQDEContentFlags(QDPage page, uint32_t flags) {
    QDEPageContentRecord* record = findRecord(page);
    if (record) record->flags = flags;
    return record != nullptr;
}

QUBool QDPageGetQDEContentFilters(QDPage page, int32_t* count, QUAtom** filters) {
    const QDEPageContentRecord* record = findRecord(page);
    if (!record) return false;
    setIfGiven(count, int32_t(record->filters.size()));
    if (filters && *filters) std::ranges::transform(record->filters, *filters, &QDEFilterSpec::name);
    return true;
}

QUBool QDPageSetQDEContentFilters(QDPage page, int32_t count, const QUAtom* filters) {
    return guarded([&] {
        QDEPageContentRecord* record = findRecord(page);
        if (!record) return false;
        std::vector<QDEFilterSpec> given;
        for (const QUAtom name : hostArray(filters, count)) given.push_back({.name = name});
        record->filters = std::move(given);
        return true;
    });
}
