#include "save/rebind.h"

#include <nimbrel/save.h>

#include "content/display_list/cache.h"
#include "document/pages/page.h"
#include "document/resources/resource_cache.h"
#include "edit/wrapper.h"
#include "features/metadata/document_xmp.h"
#include "fonts/font_engine.h"
#include "objects/write/rebind.h"
#include "save/save_metadata.h"
#include "text/word_finder.h"

namespace nimbrel {
namespace {

/// Makes `file` the one that the document reads, and closes the old one when it goes.
class FileChange {
public:
    FileChange(QDDoc doc, FilePtr file, bool replacesOldFile) {
        const bool oldIsStillThere = !replacesOldFile && isOwnFile(doc, nullptr, nullptr);
        removesOld_ = QabDocGetFlags(doc->objects) & QDDocFlagDeleteOnClose && oldIsStillThere;
        setSourceFile(*doc->objects, file.get());
        const QUFile old = doc->file;
        const bool ownedOld = changeFile(doc, std::move(file));
        if (ownedOld || removesOld_) old_.reset(old);
    }

    ~FileChange() {
        if (removesOld_) closeAndRemove(std::move(old_));
    }

private:
    FilePtr old_;
    bool removesOld_;
};

/// Until a page is read again, no call takes it for a blank one.
void forgetPages(QDDoc doc) {
    doc->pageCache.forEach([](QDPage page) {
        page->setObject(nullObj);
        page->awaitsFile = true;
    });
}

void dropCachedRecords(QDDoc doc) {
    doc->attachments.objectsWillBeRenumbered();
    QDRenderFontPurgeDoc(doc->objects);
    detachWordListsFromFonts(doc);
    QDResCachePurgeDoc(doc->objects);
    forgetPages(doc);
}

void rereadPages(QDDoc doc) {
    QDDocBuildPageTable(doc);
    for (const QDPage page : doc->pageCache.records()) {
        QDDocBuildPageRecord(doc, page->number, page);
        page->awaitsFile = false;
    }
}

bool isMapped(QabObj old, std::span<const uint32_t> numberMap) {
    return handle::isIndirect(old) && handle::number(old) < numberMap.size() && numberMap[handle::number(old)] != 0;
}

}  // namespace

void moveToSavedFile(QDDoc doc, const SaveTarget* target, uint32_t lastingFlags,
                     const std::function<void()>& rebindObjects) {
    const QUErrorCode failure = attempt([&] {
        // Tells of objects that could not be read.
        const LossWatch reading;
        QabDocRec& objects = *doc->objects;
        emptyAutoSave(objects);
        if (FilePtr file = target ? target->openForReading() : nullptr)
            doc->formerFile = std::make_shared<FileChange>(doc, std::move(file), target->isOwnFile());
        // Unless all goes well, the document is left with a part of its objects, which no save may take for the whole.
        doc->attachments.obtain<DamagedFile>();
        // A temporary file stays one when it is saved in its place.
        const bool staysHome = !target || target->isOwnFile();
        objects.flags &= lastingFlags | (staysHome ? QDDocFlagDeleteOnClose : 0);

        rebindObjects();
        QabDocApplyCatalogVersion(&objects);
        objects.flags &= ~(QDDocFlagChanged | QDDocFlagModified);
        objects.dirty = objects.touched = false;
        reading.check();
        doc->attachments.drop<DamagedFile>();
        doc->formerFile.reset();
    });
    // Where the new file was written over the old one, what was loaded would read the wrong bytes.
    if (failure != 0 && target && !doc->formerFile) forgetPages(doc);
    require(failure == 0, error::AfterSave);
}

void rebindSameNumbers(const SaveJob& job, std::span<const uint32_t> retained) {
    QDDisplayListCachePurgeDoc(job.objects);
    rebindKeepingObjects(*job.objects, retained);
}

void rereadDocument(QDDoc doc) {
    QDEDocDetachObjects(doc->objects, handle::isIndirect);
    dropCachedRecords(doc);
    doc->attachments.drop<DocumentXmp>();
    rereadPages(doc);
    doc->attachments.objectsRenumbered([](QabObj old) { return handle::isIndirect(old) ? old : nullObj; });
}

void detachFromUnnumbered(QDDoc doc, std::span<const uint32_t> numberMap) {
    QDEDocDetachObjects(doc->objects, [&](QabObj object) { return isMapped(object, numberMap); });
}

void rebindNewNumbers(QDDoc doc, std::span<const uint32_t> numberMap) {
    dropCachedRecords(doc);
    QabDocRebindToSavedFile(doc->objects, doc->file);
    doc->objects->sideFile.reset();
    setMetadataNumber(doc->objects, 0);
    noteMetadataNumber(doc->objects);
    const ObjectRenumbering renumbering = [&](QabObj old) {
        return isMapped(old, numberMap) ? QabDocGetObjByNum(doc->objects, numberMap[handle::number(old)]) : nullObj;
    };
    doc->attachments.objectsRenumbered(renumbering);
    renumberWrappers(doc->objects, renumbering);
    // Before their layers are known, they must not show.
    rereadPages(doc);
}

}  // namespace nimbrel
