/*
 * Carries a save from its new output to the moment when the document goes on from it. The
 * constructor settles target, identity and security, a writer then fills the output, and `commit`
 * comes last.
 */
#include "save/new_file.h"

#include "edit/page_contents.h"
#include "save/rebind.h"

namespace nimbrel {

NewFile::NewFile(const SaveJob& job, PdfVersion version)
    : job_(job), version_(version), target_(job), id_(job.doc), security_(job, version_, target_.isProtected()) {
    makeTrailerEntriesIndirect(job.objects);
}

void NewFile::commit(const std::function<void()>& saveRest, const std::function<void(Rebinding&)>& retain,
                     std::span<const uint32_t> numberMap) {
    constexpr uint32_t lastingFlags = keepReleasedContents | QDDocFlagNoNewInfo;
    job_.prepareCommit();
    if (job_.has(QDSaveCopy)) return void(target_.commit());
    {
        const Draft::Aside aside(job_.draft.get());
        QDEDocReleasePageContents(job_.objects);
        saveRest();
    }
    // Has to follow `saveRest`, which still reads from the old file. The target is replaced after
    // `retain` has run, and the new security is adopted last.
    Rebinding rebinding(*job_.objects, output(), std::move(streams_), Rebinding::Key::OfTheSave, numberMap);
    retain(rebinding);
    moveToSavedFile(job_, rebinding, {target_.commit(), target_.isOwnFile()}, lastingFlags, numberMap);
    security_.adopt();
}

void writeHeader(OutputSink& out, PdfVersion version) {
    QabDocWriteFormat(out, "%%PDF-%d.%d\r%%\xA6\xE9\xCF\xC4", version.major, version.minor);
}

}  // namespace nimbrel
