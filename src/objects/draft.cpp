#include "objects/draft.h"

#include "objects/idle_tick.h"
#include "objects/sources.h"

namespace nimbrel {

Draft::Draft(QabDocRec& doc)
    : doc_(doc),
      other_{.trailer = doc.trailer,
             .streamCache = doc.file.streamCache,
             .saveCrypt = doc.saveCrypt,
             .saveObjList = doc.saveObjList,
             .metadataNumber = doc.metadataNumber,
             .flags = doc.flags,
             .dirty = doc.dirty},
      countBefore_(doc.entries.count()) {
    exchange();
}

Draft::~Draft() {
    if (isInPlace_) exchange();
    doc_.directs.drop(directs_);
    doc_.entries.drop(entries_, countBefore_);
}

void Draft::exchange() noexcept {
    isInPlace_ = !isInPlace_;
    doc_.entries.drafts = isInPlace_ ? &entries_ : nullptr;
    doc_.directs.drafts = isInPlace_ ? &directs_ : nullptr;
    std::swap(doc_.trailer, other_.trailer);
    std::swap(doc_.file.streamCache, other_.streamCache);
    std::swap(doc_.temporaryFiles, other_.temporaryFiles);
    std::swap(doc_.saveCrypt, other_.saveCrypt);
    std::swap(doc_.saveObjList, other_.saveObjList);
    std::swap(doc_.metadataNumber, other_.metadataNumber);
    std::swap(doc_.flags, other_.flags);
    std::swap(doc_.touchedLocks, other_.touchedLocks);
    std::swap(doc_.dirty, other_.dirty);
    sourcesHaveChanged(doc_);
    // A listener would find the draft.
    QabIdleTickSuspensions += isInPlace_ ? 1 : -1;
}

void Draft::adopt() noexcept {
    if (isInPlace_) exchange();
    doc_.directs.adopt(directs_);
    doc_.entries.adopt(entries_);
    directs_.clear();
    entries_.clear();
    countBefore_ = UINT32_MAX;
    doc_.trailer = other_.trailer;
    doc_.file.streamCache.swap(other_.streamCache);
    // Streams may have their data in the temporary files of either.
    doc_.temporaryFiles.splice(doc_.temporaryFiles.end(), other_.temporaryFiles);
    std::swap(doc_.saveCrypt, other_.saveCrypt);
    doc_.saveObjList.swap(other_.saveObjList);
    doc_.metadataNumber = other_.metadataNumber;
}

}  // namespace nimbrel
