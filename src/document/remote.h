// Fetching the parts of a linearized file before their objects are used.
//
// For a document that is not browsed remotely everything is at hand, and the fetches answer true. What no
// hint lists is read as it is used, and counts as fetched. False means that the bytes could not be had.
#pragma once

#include <nimbrel/types.h>

#include <optional>

#include "document/hint_tables.h"

namespace nimbrel {

/// Reads the hint tables of a document whose objects were opened remotely, and sets its page table up from them.
void startRemoteBrowse(QDDoc doc);
/// Fetches all that has yet to arrive, for work that could not be left half-done. Fails if it cannot be had.
void fetchWhole(QDDoc doc);
/// The same before the page structure changes, after which the hints no longer hold.
void QDDocStopRemoteBrowse(QDDoc doc);

bool QDDocRemoteFetchPage(QDDoc doc, int32_t number);
bool QDDocRemoteFetchForm(QDDoc doc);
bool QDDocRemoteFetchDests(QDDoc doc);
/// `which` is Info, Outlines or Thread.
bool QDDocRemoteFetchGroup(QDDoc doc, QUAtom which);

/// The thumbnail of a page that is as it was in the file, without reading the page; nothing when the hints list none.
/// Fails if it cannot be had.
std::optional<QabObj> QDDocRemoteGetThumbObj(QDDoc doc, int32_t number);

}  // namespace nimbrel
