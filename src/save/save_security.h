// The security of a file that is written anew, and how the document takes it on.
#pragma once

#include "objects/crypt.h"
#include "save/save_job.h"

namespace nimbrel {

/// Whether the next full save has a security handler.
bool hasNextCryptHandler(QDDoc doc);

/// Whether the host has chosen other security than the file has.
bool securityChanges(QDDoc doc);

/// Holds the Encrypt dictionary and the key of one save. Unless they are adopted, the document forgets them again.
class SaveSecurity {
public:
    /// Raises `version` as far as the cipher needs. With `leftToFileSystem` nothing is encrypted here.
    SaveSecurity(const SaveJob& job, PdfVersion& version, bool leftToFileSystem);
    ~SaveSecurity() { forgetNextKey(); }
    SaveSecurity(const SaveSecurity&) = delete;
    SaveSecurity& operator=(const SaveSecurity&) = delete;

    /// The trailer's Encrypt entry; null for a file in the clear.
    QabObj dictionary() const { return dictionary_; }
    /// The dictionary and all that it refers to. A reader needs them before it has the key.
    const std::vector<QabObj>& clearObjects() const { return clearObjects_; }
    /// How all other objects are written.
    std::optional<CryptMode> encryption() const;

    /// Makes this the security of the document, which has moved to the new file.
    void adopt() noexcept;

private:
    void forgetNextKey();

    QDDoc doc_;
    bool leftToFileSystem_;
    QabObj dictionary_{};
    std::vector<QabObj> clearObjects_;
    /// What stands in for the dictionary on the protected file system, which has none in the file.
    QabObj standIn_{};
};

}  // namespace nimbrel
