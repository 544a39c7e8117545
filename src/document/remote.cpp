/*
 * Fetches parts of a linearized file before they are used, guided by hint tables.
 * startRemoteBrowse stores the tables in the document; while they are there, the fetch functions
 * find the object group of a page or another part and request its bytes, where possible together
 * with its cross-reference rows. A group that has arrived is marked, so it is not requested again.
 * QDDocStopRemoteBrowse loads everything and drops the tables.
 */
#include "document/remote.h"

#include <algorithm>

#include "document/document.h"
#include "objects/marks.h"
#include "objects/read/remote.h"
#include "objects/read/xref.h"
#include "support/atoms.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

bool request(QabDoc objects, const std::vector<ObjectGroup*>& groups) {
    std::vector<ByteRange> data, xrefRows;
    for (const ObjectGroup* group : groups) {
        data.push_back({group->offset, group->length});
        // A cross-reference stream cannot be read in parts.
        if (QabDocHasObjStreams(objects)) continue;
        // The table has one fixed-size row per object, so objects 10 to 12 need three rows,
        // starting ten rows in.
        xrefRows.push_back({linearizationOf(objects).mainXrefOffset + group->firstObject * xrefRowSize,
                            group->objectCount * xrefRowSize});
    }
    return QabDocRequestByteRanges(objects, std::move(data), std::move(xrefRows));
}

/// Fetches a group with the shared groups that it needs, in one request and only once.
bool fetch(QDDoc doc, ObjectGroup& group) {
    const auto fetchMissing = [&] {
        const std::lock_guard lock(lockOf(doc->objects));
        // Checked under the lock, since another thread may have fetched the group meanwhile.
        if (group.fetched) return true;
        std::vector<ObjectGroup>& shared = doc->hints->shared;
        std::vector<ObjectGroup*> missing = {&group};
        for (const uint32_t index : group.sharedGroups)
            if (index < shared.size() && !shared[index].fetched) missing.push_back(&shared[index]);
        if (!request(doc->objects, missing)) return false;
        // Shared groups are marked too, so the next page that needs them asks only for the rest. A
        // failed request marks nothing and can be repeated.
        for (ObjectGroup* each : missing) each->fetched = true;
        return true;
    };
    return valueOr(false, [&] { return waitingUnlocked(fetchMissing); });
}

/// What the hints do not list is read object by object, when it is used.
bool fetchIfListed(QDDoc doc, std::optional<ObjectGroup> QDHintTables::*table) {
    if (!doc->hints) return true;
    std::optional<ObjectGroup>& group = *doc->hints.*table;
    return !group || fetch(doc, *group);
}

}  // namespace

void startRemoteBrowse(QDDoc doc) {
    doc->hints = std::make_unique<QDHintTables>(readHintTables(doc->objects));
    std::vector<QabObj> pages;
    // The first object of a page's group is taken as its page object, so the page table is filled
    // without walking the tree.
    for (const ObjectGroup& page : doc->hints->pages) pages.push_back(QabDocMakeRef(doc->objects, page.firstObject));
    const auto count = int32_t(pages.size());
    doc->pageTable.reset(get(catalogOf(doc), atom::Pages), count, std::move(pages));
}

void fetchWhole(QDDoc doc) {
    if (doc->hints) waitingUnlocked([&] { QabDocFetchAllObjects(doc->objects); });
}

void QDDocStopRemoteBrowse(QDDoc doc) {
    // Must come first: without the hints fetchWhole does nothing.
    fetchWhole(doc);
    doc->hints.reset();
}

bool QDDocRemoteFetchPage(QDDoc doc, int32_t number) {
    if (!doc->hints) return true;
    QDDocRemoteFetchForm(doc);
    // The form's outcome does not count here. A page beyond the hints gives true, as does -1,
    // which the cast makes huge.
    return size_t(number) >= doc->hints->pages.size() || fetch(doc, doc->hints->pages[number]);
}

bool QDDocRemoteFetchForm(QDDoc doc) { return fetchIfListed(doc, &QDHintTables::form); }

bool QDDocRemoteFetchDests(QDDoc doc) { return fetchIfListed(doc, &QDHintTables::destinations); }

bool QDDocRemoteFetchGroup(QDDoc doc, QUAtom which) {
    switch (which) {
        case atom::Info: return fetchIfListed(doc, &QDHintTables::info);
        case atom::Outlines: return fetchIfListed(doc, &QDHintTables::outlines);
        case atom::Thread: return fetchIfListed(doc, &QDHintTables::threads);
        default: return false;
    }
}

std::optional<QabObj> QDDocRemoteGetThumbObj(QDDoc doc, int32_t number) {
    if (!doc->hints || size_t(number) >= doc->hints->pages.size()) return std::nullopt;
    // Someone may have given the page another one.
    if (QabObjIsChanged(QabDocMakeRef(doc->objects, doc->hints->pages[number].firstObject))) return std::nullopt;
    auto& thumbnails = doc->hints->thumbnails;
    const auto thumbnail = std::ranges::lower_bound(thumbnails, uint32_t(number), {}, &QDHintTables::Thumbnail::page);
    // The search stops at the first page not below the number: with entries for 3 and 7, asking
    // for 5 finds 7.
    if (thumbnail == thumbnails.end() || thumbnail->page != uint32_t(number)) return std::nullopt;
    // Raises instead of returning empty, which would send findThumb to the page's dictionary.
    require(fetch(doc, doc->hints->sharedByThumbnails) && fetch(doc, thumbnail->group), error::FileTimeout);
    return QabDocMakeRef(doc->objects, thumbnail->group.firstObject);
}

}  // namespace nimbrel

QUBool QDDocRemoteBrowse(QDDoc doc) { return doc && doc->hints; }
