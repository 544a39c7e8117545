/*
 * Calls the host's procedures during a save and classifies objects for the code that writes them.
 * Cancel checks, progress and the reports sent by prepareCommit go through callHostAside, which
 * lays the draft aside for the call and throws once the host has changed the document. Positions
 * gathered during writing wait in reports until prepareCommit.
 */
#include "save/save_job.h"

#include <nimbrel/pages.h>

#include "document/progress.h"
#include "objects/copy.h"
#include "objects/document_record.h"

namespace nimbrel {

template <class Call>
void SaveJob::callHostAside(Call call) const {
    {
        const Draft::Aside aside(draft.get());
        const uint64_t changesBefore = objects->changeCount;
        // Runs before aside ends, even when call throws, so the count is compared while the draft
        // is still aside. The flag stays set, so later calls throw too.
        const ScopeExit noteEdits([&] { hostHasEdited |= objects->changeCount != changesBefore; });
        call();
    }
    require(!hostHasEdited);
}

void SaveJob::checkCancelled() const {
    if (!callsHost || !canBeCancelled || !params.cancelProc) return;
    callHostAside([&] { require(!isCancelled(params.cancelProc, params.cancelClient), error::SaveCancelled); });
}

void SaveJob::setProgress(int32_t percent) const {
    if (!callsHost || !params.monitor || !params.monitor->setCurrentValue) return;
    callHostAside([&] { params.monitor->setCurrentValue(percent, params.monitorClient); });
}

void SaveJob::followMarkedObjects(OutputSink& out) const {
    if (!reportsObjects) return;
    // The callback holds this job's address, so the job must outlive its use.
    out.objectWritten = [this](QabObj object, uint32_t position, uint32_t length) {
        reports.push_back({object, position, length});
    };
}

void SaveJob::sendReports() const {
    for (const auto& [object, position, length] : reports)
        params.objectWrittenProc(object, position, length, params.objectWrittenClient);
}

void SaveJob::prepareCommit() const {
    loads.check();
    if (callsHost) callHostAside([&] { sendReports(); });
}

void SaveJob::step(uint32_t number, uint32_t total) const {
    checkCancelled();
    // At least 1, so a total of 0 does not divide by zero. A total of 250 gives 2: number 100
    // reports 50, and from 200 on the value stays at 100.
    const uint32_t onePercent = std::max(total / 100, 1u);
    if (params.monitor && number % onePercent == 0) setProgress(int32_t(std::min(number / onePercent, 100u)));
}

std::vector<QabObj> pageObjectsOf(QDDoc doc) {
    std::vector<QabObj> pages(QDDocGetNumPages(doc));
    // A page that cannot be fetched leaves null in its slot, so the index remains the page number.
    for (size_t i = 0; i < pages.size(); ++i)
        pages[i] = valueOr(nullObj, [&] { return QDDocGetPageObjByNum(doc, int32_t(i)); });
    return pages;
}

void makeTrailerEntriesIndirect(QabDoc objects) {
    for (QabObj* entry : {&objects->trailer.root, &objects->trailer.info})
        if (isDict(*entry) && !handle::isIndirect(*entry)) *entry = indirectCopyOf(objects, *entry);
}

bool isFileStructure(QabObj object) {
    const auto type = isStream(object) ? getName(object, atom::Type) : std::nullopt;
    return type == atom::ObjStm || type == atom::XRef;
}

bool QDSaveObjNeedsPlain(QabObj object) {
    if (isStream(object)) return true;
    // Type is optional in a signature dictionary, so Filter or SubFilter beside ByteRange is
    // enough.
    return has(object, atom::ByteRange) &&
           (has(object, atom::Filter) || has(object, "SubFilter"_atom) || getName(object, atom::Type) == atom::Sig);
}

}  // namespace nimbrel
