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
#include "save/save_target.h"
#include "text/word_finder.h"

namespace nimbrel {
namespace {

/// Drops what belongs to the old handles, while these still lead to their objects.
void dropCachedRecords(QDDoc doc) {
    doc->attachments.objectsWillBeRenumbered();
    QDRenderFontPurgeDoc(doc->objects);
    detachWordListsFromFonts(doc);
    QDResCachePurgeDoc(doc->objects);
}

/// Makes `file` the one that the document reads. The old one closes, if the document owns it, and a temporary one goes.
void exchangeFile(QDDoc doc, FilePtr file, bool removesOld) {
    const QUFile old = doc->file;
    const bool ownedOld = changeFile(doc, std::move(file));
    if (removesOld)
        closeAndRemove(FilePtr(old));
    else if (ownedOld)
        QUFileClose(old);
}

bool isMapped(QabObj old, std::span<const uint32_t> numberMap) {
    return handle::isIndirect(old) && handle::number(old) < numberMap.size() && numberMap[handle::number(old)] != 0;
}

/// Has all that outlives the old handles go by the new ones.
void followObjects(QDDoc doc, std::span<const uint32_t> numberMap) {
    const ObjectRenumbering renumbering = [&](QabObj old) {
        return isMapped(old, numberMap) ? QabDocGetObjByNum(doc->objects, numberMap[handle::number(old)]) : nullObj;
    };
    forgetCopiesOf(*doc->objects);
    doc->pageCache.forEach([&](QDPage page) { page->setObject(renumbering(page->object)); });
    doc->pageTable = {};
    QDDocBuildPageTable(doc);
    noteMetadataNumber(doc->objects);
    doc->attachments.objectsRenumbered(renumbering);
    renumberWrappers(doc->objects, renumbering);
}

}  // namespace

void moveToSavedFile(const SaveJob& job, Rebinding& rebinding, SavedFile saved, uint32_t lastingFlags,
                     std::span<const uint32_t> numberMap) {
    // Nothing that is lost from here on belongs to the document.
    const LossWatch toldToNobody;
    const QDDoc doc = job.doc;
    QabDocRec& objects = *job.objects;
    job.draft->adopt();
    emptyAutoSave(objects);
    QDDisplayListCachePurgeDoc(&objects);
    const auto renumber = [&](auto step) { return numberMap.empty() || attempt(step) == 0; };
    const bool hasDropped = renumber([&] { dropCachedRecords(doc); });

    const bool isTemporary = objects.flags & QDDocFlagDeleteOnClose;
    const bool leavesTemporary =
        isTemporary && !saved.isAtHome && valueOr(false, [&] { return isOwnFile(doc, nullptr, nullptr); });
    rebinding.finish(saved.file ? saved.file.get() : doc->file);
    if (saved.file) exchangeFile(doc, std::move(saved.file), leavesTemporary);
    const bool hasFollowed = renumber([&] { followObjects(doc, numberMap); });

    QabDocApplyCatalogVersion(&objects);
    // A temporary file stays one when it is saved in its place.
    objects.flags &= lastingFlags | headerFlags | (saved.isAtHome ? QDDocFlagDeleteOnClose : 0);
    objects.dirty = objects.touched = false;
    if (hasDropped && hasFollowed) return;
    // There was no memory for the new handles, and no save may go by the old ones.
    doc->hasDamagedFile = true;
    fail(error::AfterSave);
}

void rereadDocument(QDDoc doc) {
    QDEDocDetachObjects(doc->objects, handle::isIndirect);
    dropCachedRecords(doc);
    doc->attachments.drop<DocumentXmp>();
    for (const QDPage page : doc->pageCache.records()) page->setObject(nullObj);
    QDDocBuildPageTable(doc);
    for (const QDPage page : doc->pageCache.records()) {
        QDDocBuildPageRecord(doc, page->number, page);
        page->passingFailure = 0;
    }
    doc->attachments.objectsRenumbered([](QabObj old) { return handle::isIndirect(old) ? old : nullObj; });
}

void detachFromUnnumbered(QDDoc doc, std::span<const uint32_t> numberMap) {
    QDEDocDetachObjects(doc->objects, [&](QabObj object) { return isMapped(object, numberMap); });
}

}  // namespace nimbrel
