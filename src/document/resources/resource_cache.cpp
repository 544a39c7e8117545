#include "document/resources/resource_cache.h"

#include <list>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "objects/access.h"
#include "objects/marks.h"
#include "objects/sources.h"
#include "support/brief_lock.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

/// The records of one document.
class DocumentRecords {
public:
    ~DocumentRecords() {
        while (!records_.empty()) records_.pop_back();
    }

    std::shared_ptr<void> acquire(QabObj object, const void* type, const RecordReader& reader, bool* created) {
        const BriefLock lock(lock_);
        const Key key{ObjKey(object), type};
        if (const auto found = positions_.find(key); found != positions_.end()) {
            // Reading may add records, which leaves this where it is.
            Known& known = found->second;
            const std::shared_ptr<void> record = *known.record;
            if (known.sources.areUnchanged()) return record;
            if (reader.reread) {
                known.sources = Sources::of([&] { reader.reread(record.get()); });
                return record;
            }
        }

        std::shared_ptr<void> record;
        Sources sources = Sources::of([&] { record = reader.build(); });
        if (!record) return nullptr;
        records_.push_back(record);
        positions_.insert_or_assign(key, Known{std::prev(records_.end()), std::move(sources)});
        if (created) *created = true;
        return record;
    }

    /// Hands over the records of objects that have been destroyed, newest first, to be destroyed outside the lock. This
    /// looks at every record, so with many records most calls do nothing.
    std::vector<std::shared_ptr<void>> takeDestroyed() {
        constexpr size_t recordsPerCall = 8;
        const std::unique_lock lock(lock_, std::try_to_lock);  // Whoever is at work here may wait for the caller.
        if (!lock || ++callsSinceTaken_ * recordsPerCall < positions_.size()) return {};
        callsSinceTaken_ = 0;
        std::unordered_set<const std::shared_ptr<void>*> destroyed;
        std::erase_if(positions_, [&](const auto& entry) {
            const bool isGone = !QabObjIsValid(entry.first.first.object());
            if (isGone) destroyed.insert(&*entry.second.record);
            return isGone;
        });
        std::vector<std::shared_ptr<void>> taken;
        for (auto record = records_.end(); record != records_.begin();) {
            if (!destroyed.contains(&*--record)) continue;
            taken.push_back(std::move(*record));
            record = records_.erase(record);
        }
        return taken;
    }

private:
    using Key = std::pair<ObjKey, const void*>;
    struct KeyHash {
        size_t operator()(const Key& key) const { return ObjKey::Hash()(key.first); }
    };

    using Records = std::list<std::shared_ptr<void>>;

    struct Known {
        Records::iterator record;
        Sources sources;
    };

    std::recursive_mutex lock_;
    std::unordered_map<Key, Known, KeyHash> positions_;
    /// In the order in which they were finished, so a record comes after those that it was built from.
    Records records_;
    size_t callsSinceTaken_ = 0;
};

class QDResCache {
public:
    std::shared_ptr<DocumentRecords> recordsOf(QabDoc doc) {
        const BriefLock lock(lock_);
        auto& records = documents_[doc];
        if (!records) records = std::make_shared<DocumentRecords>();
        return records;
    }

    // What these two take out is destroyed by the caller, outside the lock.
    auto take(QabDoc doc) {
        const BriefLock lock(lock_);
        return documents_.extract(doc);
    }
    auto takeAll() {
        const BriefLock lock(lock_);
        return std::exchange(documents_, {});
    }

private:
    std::mutex lock_;
    std::unordered_map<QabDoc, std::shared_ptr<DocumentRecords>> documents_;
};

}  // namespace

std::shared_ptr<void> acquireCachedRecord(QabObj object, const void* type, const RecordReader& reader, bool* created) {
    if (created) *created = false;
    const QabDoc doc = QabObjGetDocOrNull(object);
    return doc ? immortal<QDResCache>().recordsOf(doc)->acquire(object, type, reader, created) : reader.build();
}

QabObj findResource(QabObj resources, QUAtom category, QUAtom name) {
    const QabObj entries = get(resources, category);
    if (isNull(entries)) return nullObj;
    const QabObj resource = get(entries, name);
    require(isDictOrStream(resource), error::FontResourceMissing);
    return resource;
}

void dropRecordsOfDestroyed(QabDoc doc) {
    for (std::shared_ptr<void>& record : immortal<QDResCache>().recordsOf(doc)->takeDestroyed()) record.reset();
}

void QDResCachePurgeDoc(QabDoc doc) { immortal<QDResCache>().take(doc); }

void QDResCacheFin() { immortal<QDResCache>().takeAll(); }

}  // namespace nimbrel
