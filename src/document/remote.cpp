#include "document/remote.h"

#include <algorithm>

#include "document/document.h"
#include "objects/read/remote.h"
#include "objects/read/xref.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

bool request(QabDoc objects, const std::vector<ObjectGroup*>& groups) {
    std::vector<ByteRange> data, xrefRows;
    for (const ObjectGroup* group : groups) {
        data.push_back({group->offset, group->length});
        // A cross-reference stream cannot be read in parts.
        if (QabDocHasObjStreams(objects)) continue;
        xrefRows.push_back({linearizationOf(objects).mainXrefOffset + group->firstObject * xrefRowSize,
                            group->objectCount * xrefRowSize});
    }
    return QabDocRequestByteRanges(objects, std::move(data), std::move(xrefRows));
}

/// Fetches a group with the shared groups that it needs, in one request and only once.
bool fetch(QDDoc doc, ObjectGroup& group) {
    if (group.fetched) return true;
    return valueOr(false, [&] {
        std::vector<ObjectGroup>& shared = doc->hints->shared;
        std::vector<ObjectGroup*> missing = {&group};
        for (const uint32_t index : group.sharedGroups)
            if (index < shared.size() && !shared[index].fetched) missing.push_back(&shared[index]);
        if (!request(doc->objects, missing)) return false;
        for (ObjectGroup* each : missing) each->fetched = true;
        return true;
    });
}

bool fetchIfListed(QDDoc doc, std::optional<ObjectGroup> QDHintTables::*table, bool whenUnlisted) {
    if (!doc->hints) return true;
    std::optional<ObjectGroup>& group = *doc->hints.*table;
    return group ? fetch(doc, *group) : whenUnlisted;
}

}  // namespace

void startRemoteBrowse(QDDoc doc) {
    doc->hints = std::make_unique<QDHintTables>(readHintTables(doc->objects));
    std::vector<QabObj> pages;
    for (const ObjectGroup& page : doc->hints->pages) pages.push_back(QabDocMakeRef(doc->objects, page.firstObject, 0));
    const auto count = int32_t(pages.size());
    doc->pageTable.reset(get(catalogOf(doc), atom::Pages), count, std::move(pages));
}

void QDDocStopRemoteBrowse(QDDoc doc) { doc->hints.reset(); }

bool QDDocRemoteFetchPage(QDDoc doc, int32_t number) {
    if (!doc->hints) return true;
    QDDocRemoteFetchForm(doc);
    return size_t(number) >= doc->hints->pages.size() || fetch(doc, doc->hints->pages[number]);
}

bool QDDocRemoteFetchForm(QDDoc doc) { return fetchIfListed(doc, &QDHintTables::form, /*whenUnlisted=*/true); }

bool QDDocRemoteFetchDests(QDDoc doc) {
    return fetchIfListed(doc, &QDHintTables::destinations, /*whenUnlisted=*/false);
}

bool QDDocRemoteFetchGroup(QDDoc doc, QUAtom which) {
    switch (which) {
        case atom::Info: return fetchIfListed(doc, &QDHintTables::info, /*whenUnlisted=*/false);
        case atom::Outlines: return fetchIfListed(doc, &QDHintTables::outlines, /*whenUnlisted=*/true);
        case atom::Thread: return fetchIfListed(doc, &QDHintTables::threads, /*whenUnlisted=*/false);
        default: return false;
    }
}

std::optional<QabObj> QDDocRemoteGetThumbObj(QDDoc doc, int32_t number) {
    if (number < 0 || number >= doc->pageTable.size()) return std::nullopt;
    auto& thumbnails = doc->hints->thumbnails;
    const auto thumbnail = std::ranges::lower_bound(thumbnails, uint32_t(number), {}, &QDHintTables::Thumbnail::page);
    if (thumbnail == thumbnails.end() || thumbnail->page != uint32_t(number)) return std::nullopt;
    if (!fetch(doc, doc->hints->sharedByThumbnails) || !fetch(doc, thumbnail->group)) return std::nullopt;
    return QabDocMakeRef(doc->objects, thumbnail->group.firstObject, 0);
}

}  // namespace nimbrel

QUBool QDDocRemoteBrowse(QDDoc doc) { return doc && doc->hints; }
