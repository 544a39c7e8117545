// Records that are parsed once from an object and shared by all its users: fonts, XObjects, colour spaces.
#pragma once

#include <nimbrel/types.h>

#include <functional>
#include <memory>

#include "document/attachments.h"

namespace nimbrel {

/// The untyped bodies of QDResCacheAcquire and QDResCacheAcquireInPlace.
struct RecordReader {
    std::function<std::shared_ptr<void>()> build;
    /// Null for records that are built anew.
    std::function<void(void*)> reread = nullptr;
};
std::shared_ptr<void> acquireCachedRecord(QabObj object, const void* type, const RecordReader& reader, bool* created);

/// The record of that type for an indirect or composite object. The first call makes it with `build`, which returns a
/// unique or shared pointer and may acquire other records; a null result or a failure is not remembered. The cache
/// keeps the record until its document closes or is purged, so a plain pointer to it lasts as long. When the objects
/// that it was read from have changed, a new one takes its place. A direct scalar has no identity, and is built every
/// time. Threads that work on different documents never wait for each other's builds.
///
///     auto function = QDResCacheAcquire<QDFunctionRec>(object, [&] { return readFunction(object); });
template <class Record, class Build>
std::shared_ptr<Record> QDResCacheAcquire(QabObj object, Build build, bool* created = nullptr) {
    const auto erased = [&] { return std::const_pointer_cast<void>(std::shared_ptr<const void>(build())); };
    return std::static_pointer_cast<Record>(acquireCachedRecord(object, typeTag<const Record>(), {erased}, created));
}

/// The same for records whose addresses hosts have. When the objects have changed, `reread` brings the record up to
/// date.
template <class Record, class Build, class Reread>
std::shared_ptr<Record> QDResCacheAcquireInPlace(QabObj object, Build build, Reread reread, bool* created = nullptr) {
    const RecordReader reader{[&] { return std::shared_ptr<void>(build()); },
                              [&](void* record) { reread(*static_cast<Record*>(record)); }};
    return std::static_pointer_cast<Record>(acquireCachedRecord(object, typeTag<const Record>(), reader, created));
}

/// The object that `resources` list under a category (Font or XObject) and a name; null when they lack the whole
/// category. Fails when the category has no dictionary or stream of that name.
QabObj findResource(QabObj resources, QUAtom category, QUAtom name);

/// For a document in which objects are destroyed all the time. Sooner or later it drops their records.
void dropRecordsOfDestroyed(QabDoc doc);

/// Drops every record of the document, newest first.
void QDResCachePurgeDoc(QabDoc doc);

/// Drops the records of all documents.
void QDResCacheFin();

}  // namespace nimbrel
