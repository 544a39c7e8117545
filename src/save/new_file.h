// What the full and the linearized writer share: the target, the file's identity and security, and the commit.
#pragma once

#include "objects/write/rebind.h"
#include "save/file_id.h"
#include "save/save_security.h"
#include "save/save_target.h"

namespace nimbrel {

class NewFile {
public:
    /// The security may raise `version`.
    NewFile(const SaveJob& job, PdfVersion version);

    QUFile output() const { return target_.output(); }
    const SaveTarget& target() const { return target_; }
    PdfVersion version() const { return version_; }
    /// For content that older readers do not know.
    void requireVersion(PdfVersion least) { version_ = std::max(version_, least); }
    const FileId& id() const { return id_; }
    const SaveSecurity& security() const { return security_; }

    /// To be given to whatever writes into the output: what the document needs to know to go on from there.
    std::vector<WrittenStream>* streams() { return job_.has(QDSaveCopy) ? nullptr : &streams_; }

    /// Puts the finished output in the target's place. Unless the save is a copy, the document then moves there.
    /// `saveRest` is called while the document still has its old file, to take what somebody holds of that from there.
    /// `retain` names the objects that are to outlast it.
    void commit(const std::function<void()>& saveRest, const std::function<void(Rebinding&)>& retain,
                std::span<const uint32_t> numberMap = {});

private:
    const SaveJob& job_;
    PdfVersion version_;
    SaveTarget target_;
    FileId id_;
    SaveSecurity security_;
    std::vector<WrittenStream> streams_;
};

/// The version line and the comment that marks a file as binary, without a line end.
void writeHeader(OutputSink& out, PdfVersion version);

}  // namespace nimbrel
