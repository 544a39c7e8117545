// The file that a save produces. It is written elsewhere and takes the target's place only when it is complete.
#pragma once

#include <functional>

#include "objects/document_record.h"
#include "save/save_job.h"

namespace nimbrel {

class SaveTarget {
public:
    enum class Use {
        Copy,    ///< The document stays on its own file, which cannot be the target.
        NewHome  ///< The document goes on from the target, which cannot be a device or a pipe.
    };

    /// Makes sure that the target can be written, without touching it. A null path is the document's own.
    SaveTarget(QDDoc doc, QUFileSys fileSys, QUPathName path, Use use);
    explicit SaveTarget(const SaveJob& job);

    /// An empty temporary file, open for reading and writing until the commit.
    QUFile output() const { return output_.get(); }
    bool isOwnFile() const { return isOwnFile_; }
    bool isProtected() const { return isProtected_; }

    /// Another empty file, in a place that is safe for what the target holds.
    TemporaryFile openTemporaryFile() const;

    /// Puts the output in the target's place, and returns it for the document to go on from. That is null when the
    /// document's file record reads it already, and for a copy. After a failure the target is as it was.
    FilePtr commit();

private:
    void checkOtherFile();
    /// The file that this has made at the path, and not the link that may lead there.
    void removeNewFile() const;
    void openOutput();
    bool renameOntoTarget(QUPathName finished) const;
    FilePtr copyOntoTarget(QUFile finished);
    void overwrite(QUFile target, QUFile finished) const;

    QDDoc doc_;
    Use use_;
    QUFileSys fileSys_;
    PathPtr path_;
    bool isOwnFile_;
    bool isProtected_;
    bool existed_ = true;
    /// The target without symbolic links, if it is a local regular file; then the output lies beside it.
    PathPtr renamedTo_;
    TemporaryFile output_;
};

/// Whether a save to `path` would replace the file that the document reads. A null path is the one that it was opened
/// from, where another program may have put a different file since.
bool isOwnFile(QDDoc doc, QUFileSys fileSys, QUPathName path);

/// Makes the document's file writable, or throws the error that tells why it cannot be.
void reopenForUpdate(QDDoc doc);

/// Writes all of `source` at the start of `target`, through `block`, and returns its length. `afterBlock` is told the
/// bytes copied so far after each whole block.
uint32_t copyFileContents(QUFile source, QUFile target, std::span<uint8_t> block,
                          const std::function<void(uint32_t)>& afterBlock = {});
constexpr size_t copiedAtOnce = 512 * 1024;
inline uint32_t copyFileContents(QUFile source, QUFile target) {
    Bytes block(copiedAtOnce);
    return copyFileContents(source, target, block);
}

}  // namespace nimbrel
