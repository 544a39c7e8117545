// The entry of every save: settles what kind it is, prepares the document and picks the writer.

#include "document/damaged_file.h"
#include "document/pages/lost_pages.h"
#include "document/pages/page.h"
#include "document/progress.h"
#include "document/remote.h"
#include "document/resources/orphans.h"
#include "document/trees/sorted_tree.h"
#include "objects/copy.h"
#include "objects/document_record.h"
#include "objects/marks.h"
#include "objects/read/xref.h"
#include "save/embedded_files.h"
#include "save/optimize_pages.h"
#include "save/recompression.h"
#include "save/save_metadata.h"
#include "save/save_security.h"
#include "save/save_target.h"
#include "save/unused_images.h"
#include "save/writers.h"
#include "security/prepare_save.h"
#include "support/files/protected_files.h"
#include "support/files/waiting.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

/// Flags that ask for more than an update of the document's own file.
constexpr uint16_t rewritingFlags = 0x00FF;
/// Records below this size end with the cancel procedure.
constexpr uint32_t sizeWithCallbacks = 52;

/// A document so large that its save does without all that has to look at every object: it keeps what nothing uses,
/// compresses no stream anew and is not linearized. Many pages cost as much as many bytes. The numbers are given.
bool isLarge(QDDoc doc) {
    constexpr uint32_t mebibyte = 1 << 20, manyObjects = 5 << 20;
    const uint32_t length = doc->objects->file.length;
    const int32_t pages = QDDocGetNumPages(doc);
    return length > 1008 * mebibyte || (length > 384 * mebibyte && pages > 10'000) ||
           (length > 512 * mebibyte && pages > 5'000) || fileObjectCount(doc->objects) >= manyObjects;
}

bool isIncremental(uint16_t flags) { return flags & QDSaveIncrementalToPath || !(flags & rewritingFlags); }

/// The protected file system takes only whole files.
bool needsFullSaveToProtect(QDDoc doc, QUFileSys target) {
    if (!isProtectedFileSystem(target)) return false;
    if (QUFileGetFileSys(doc->file) != target) return true;
    return !hasNextCryptHandler(doc) || QDDocGetCryptHandler(doc) == "MicrosoftIRMServices"_atom;
}

/// Settles what is really done.
void planSave(SaveJob& job) {
    const QDDoc doc = job.doc;
    QDDocSaveParams& params = job.params;
    if (!params.fileSys) params.fileSys = QUGetDefaultFileSys();
    if (needsFullSaveToProtect(doc, params.fileSys)) params.flags = QDSaveFull;
    // What is still locked would not open under a new number, on which its key depends.
    if (params.flags & QDSaveLinearized && (job.large || hasLockedStreams(doc))) params.flags &= ~QDSaveLinearized;

    job.flags = params.flags;
    // An update can neither change the key nor point back at a section that was not sound.
    if (isIncremental(job.flags) && (securityChanges(doc) || job.objects->file.repaired))
        job.flags = (job.flags & ~QDSaveIncrementalToPath) | QDSaveFull | QDSaveNewSecurity;
    require(isIncremental(job.flags) || job.has(QDSaveFull));

    if (params.size == sizeof params) job.options = params.options;
    job.compresses = job.options == 0 || job.hasOption(QDSaveOptionCompressStreams);
    if (params.size >= sizeWithCallbacks && params.majorVersion != 0)
        job.requestedVersion = PdfVersion{params.majorVersion, params.minorVersion};

    const bool amidWork = job.has(QDSaveKeepUnreachable);
    job.linearizes = !amidWork && job.has(QDSaveLinearized);
    job.writesOnlyReachable = amidWork || !job.large;
    job.keepsLeftOut = amidWork && !job.has(QDSaveCopy);
    job.tidies = !amidWork;
    job.announcesWriting = amidWork;
    job.canBeCancelled = !amidWork;
    job.updatesOnlyDefaultFileSys = amidWork;
}

void settleHybridOption(SaveJob& job) {
    if (job.objects->file.hybrid && job.options == 0 && !job.large) job.options = QDSaveOptionHybrid;
    if (!getDict(catalogOf(job.doc), atom::StructTreeRoot)) job.options &= ~QDSaveOptionHybrid;
}

QUBool QDDocMarkObjectForSave(QabObj object, QUBool mark) {
    QabObjSetMark(object, mark);
    return mark;
}

void callPreSaveProcedure(SaveJob& job) {
    const QDDocSaveParams& params = job.params;
    if (params.size < sizeWithCallbacks || !params.preSaveProc) return;
    QDDocPreSaveRecord record{sizeof record, QDDocMarkObjectForSave};
    params.preSaveProc(job.doc, &record, params.preSaveClient);
    job.reportsObjects = bool(params.objectWrittenProc);
}

bool hasChanges(QDDoc doc) { return QDDocGetFlags(doc) & QDDocFlagChanged || doc->saveSettings.revisionLabel; }

/// Throws if the save would lose an object that its source has. That is one that something refers to or, as an update
/// leaves everything else in place, a page that a blank one has replaced and that a repair would bring back.
void requireWholeContent(const SaveJob& job) {
    const bool isUpdate = isIncremental(job.flags);
    if (isUpdate && !hasChanges(job.doc)) return;
    std::unordered_set<uint32_t> standIns;
    if (const auto* pages = job.doc->attachments.find<LostPages>())
        for (const auto& [standIn, lost] : pages->standIns)
            if (isUpdate ? isFoundByRepair(*job.objects, lost) : isOutOfReach(*job.objects, lost))
                standIns.insert(QabObjGetID(standIn.object()));
    const auto missing = isUpdate ? std::vector<uint32_t>() : objectsOutOfReach(*job.objects);
    if (missing.empty() && standIns.empty()) return;
    QabDocMarkReachable(job.objects, job.objects->trailer.info, [&](uint32_t number) {
        require(!std::ranges::binary_search(missing, number) && !standIns.contains(number), error::NeedsRepair);
    });
}

/// The preparation removes or replaces what it finds missing, so what it looks at is read before it starts.
void loadObjects(const SaveJob& job) {
    const QabDocRec& objects = *job.objects;
    const auto load = [](QabObj object) { std::ignore = kindOf(object); };
    if (isIncremental(job.flags)) {
        load(objects.trailer.info);
        load(get(objects.trailer.root, atom::Metadata));
        if (const auto* pages = job.doc->attachments.find<LostPages>())
            for (const auto& [standIn, lost] : pages->standIns) load(lost);
    } else {
        for (uint32_t number = 1; number < objects.entries.count() && !job.loads.failed(); ++number)
            load(QabDocGetObjByNum(job.objects, number));
    }
    job.loads.check();
    requireWholeContent(job);
}

/// From here on, the save has the document's objects to itself.
void makeDraft(SaveJob& job) {
    require(isDict(catalogOf(job.doc)), error::BadRoot);
    job.standards = valueOr(ClaimedStandards(), [&] { return xmpOf(job.doc).standards(); });
    const bool isUpdate = isIncremental(job.flags);
    if (isUpdate && hasChanges(job.doc) && job.writesOnlyReachable) job.reachable = QabDocMarkReachable(job.objects);
    if (!isUpdate) job.pages = pageObjectsOf(job.doc);
    // Nobody could open the file.
    const bool hasPages = isUpdate ? QDDocGetNumPages(job.doc) > 0 : std::ranges::any_of(job.pages, isDict);
    require(hasPages, job.linearizes ? error::Internal : error::NoPages);
    if (!isUpdate) {
        for (QabObj& page : job.pages)
            if (!QabObjIsIndirect(page)) page = nullObj;
        const QabObj templates = get(get(catalogOf(job.doc), atom::Names), "Templates"_atom);
        NameTree(templates).enumerate([&](QabObj, QabObj page) {
            if (isDict(page) && QabObjIsIndirect(page)) job.hiddenPages.push_back(page);
            return true;
        });
    }
    job.draft = std::make_unique<Draft>(*job.objects);
}

void prepareDraft(SaveJob& job, MetadataUpdate& metadata) {
    loadObjects(job);
    const bool shrinks = !isIncremental(job.flags) && !job.large;
    metadata.apply();

    if (shrinks && job.tidies && !(QDDocGetFlags(job.doc) & QDDocFlagKeepResources)) removeUnusedImages(job);
    // A locked attachment need not name a Crypt filter, and would be compressed on top of its cipher.
    if (shrinks && job.compresses && !hasLockedEmbeddedFiles(job.doc)) QabDocCompressStreamsForSave(job.objects);
    if (job.has(QDSaveOptimize)) {
        QDDocOptimizeFormFonts(job.doc);
        QDDocOptimizePages(job);
    }
}

void runWriter(const SaveJob& job) {
    if (isIncremental(job.flags)) return QDDocWriteIncremental(job);
    job.linearizes ? QDDocWriteLinearized(job) : QDDocWriteFull(job);
}

/// False, with nothing saved, if a host has changed the document on the way.
bool writeOnce(SaveJob& job, MetadataUpdate& metadata) {
    const QUErrorCode failure = attempt([&] {
        makeDraft(job);
        // The page table stays that of the document.
        ++job.doc->pageTreeEdits;
        const ScopeExit done([&] { --job.doc->pageTreeEdits; });
        prepareDraft(job, metadata);
        runWriter(job);
    });
    job.draft.reset();
    if (job.hostHasEdited && failure != error::SaveCancelled) return false;
    raiseIf(failure);
    return true;
}

void write(SaveJob& job, MetadataUpdate& metadata) {
    if (writeOnce(job, metadata)) return;
    job.callsHost = job.hostHasEdited = false;
    job.imageUses.clear();
    job.reports.clear();
    // New numbers would end the handles by which the host knows the objects that it is told of.
    if (job.reportsObjects && std::exchange(job.linearizes, false)) job.params.flags &= ~QDSaveLinearized;
    writeOnce(job, metadata);
    // The file is written. What the host changes now is for the next save, and its failure is no longer that of this
    // one.
    attempt([&] { job.sendReports(); });
}

/// For a document on a web server. Nothing waits for it later on.
void fetchWholeFile(const SaveJob& job) {
    const auto isStopped = [&job] {
        job.checkCancelled();
        return false;
    };
    require(runUnlessStopped(isStopped, [&job] { QDDocStopRemoteBrowse(job.doc); }), error::SaveCancelled);
}

void saveDocument(QDDoc doc, QDDocSaveParams& params) {
    const Progress progress(params.monitor, params.monitorClient, 100);
    const std::lock_guard pagesLock(doc->pageCache.lock);
    const DocLock objectsLock(doc->objects->lock);

    SaveJob job{.doc = doc, .objects = doc->objects, .params = params, .large = isLarge(doc)};
    planSave(job);
    if (!job.has(QDSaveCopy)) job.objects->requireMovable();
    const bool isNested = std::exchange(job.objects->isBeingSaved, true);
    const ScopeExit done([&] { job.objects->isBeingSaved = isNested; });
    fetchWholeFile(job);
    requireSoundFile(doc);
    MetadataUpdate metadata(job);
    callPreSaveProcedure(job);
    settleHybridOption(job);
    listEmbeddedFiles(doc);

    if (job.announcesWriting)
        runAnnounced([&] { Notify_PDDocWillWriteFile(doc, &params); }, [&] { write(job, metadata); },
                     [&](QUErrorCode failure) { Notify_PDDocDidWriteFile(doc, failure); });
    else
        write(job, metadata);

    for (const SaveJob::Report& report : job.reports) QabObjSetMark(report.object, false);
    if (job.optimizesImages()) doc->saveSettings.isQualityNew = false;
    doc->saveSettings.revisionLabel.reset();
    if (job.has(QDSaveCopy)) return;
    metadata.documentHasMoved();
    if (job.tidies && !isIncremental(job.flags)) forgetOrphans(doc);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDDocSaveWithParams(QDDoc doc, QDDocSaveParams* params) {
    guarded([&] {
        if (!params) return;
        require(QDDocIsRegistered(doc));
        const DocPtr open = keepOpen(doc);
        runAnnounced(
            [&] {
                Notify_PDDocWillSaveEx(doc, params);
                Notify_PDDocWillSaveWithParams(doc);
            },
            [&] { saveDocument(doc, *params); }, [&](QUErrorCode failure) { Notify_PDDocDidSave(doc, failure); });
    });
}

void QDDocSave(QDDoc doc, uint16_t flags, QUPathName path, QUFileSys fileSys, const QDProgressMonitor* monitor,
               void* monitorClient) {
    guarded([&] {
        require(QDDocIsRegistered(doc));
        Notify_PDDocWillSave(doc);
        QDDocSaveParams params{.size = sizeof params,
                               .flags = flags,
                               .path = path,
                               .fileSys = fileSys ? fileSys : QUGetDefaultFileSys(),
                               .monitor = monitor,
                               .monitorClient = monitorClient};
        QDDocSaveWithParams(doc, &params);
    });
}
