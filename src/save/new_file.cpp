#include "save/new_file.h"

#include "save/rebind.h"

namespace nimbrel {

NewFile::NewFile(const SaveJob& job, PdfVersion version)
    : job_(job),
      version_(version),
      target_(job.doc, job.params.fileSys, job.params.path,
              job.has(QDSaveCopy) ? SaveTarget::OwnFile::Refused : SaveTarget::OwnFile::Allowed),
      id_(job.doc),
      security_(job, version_, target_.isProtected()) {}

void NewFile::commit(const std::function<void()>& rebindObjects) {
    constexpr uint32_t lastingFlags = 0x200000 | QDDocFlagNoNewInfo;
    target_.commit();
    id_.keep();
    if (job_.has(QDSaveCopy)) return;
    moveToSavedFile(job_.doc, &target_, lastingFlags, [&] {
        rebindObjects();
        security_.adopt();
    });
}

void writeHeader(QabOutput& out, PdfVersion version) {
    QabDocWriteFormat(out, "%%PDF-%d.%d\r%%\xA6\xE9\xCF\xC4", version.major, version.minor);
}

}  // namespace nimbrel
