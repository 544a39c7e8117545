// The record behind a QDDoc.
#pragma once

#include <nimbrel/document.h>
#include <nimbrel/security.h>

#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "document/attachments.h"
#include "document/pages/page_cache.h"
#include "document/pages/page_table.h"
#include "document/registry.h"
#include "objects/document.h"
#include "support/files/file.h"
#include "support/ownership.h"

namespace nimbrel {

/// The bits of the permission word that QDDocGetPermissions and QDDocAuthorize tell.
inline constexpr uint32_t basicPermissions = 0x7F;

struct QDHintTables;

/// A document's security as it is, and as the next save will write it.
struct SecurityState {
    QUAtom handlerName = 0;
    const QDCryptHandler* handler = nullptr;
    /// The handler's own. The document frees `data` and `newData` through their handlers.
    void* data = nullptr;
    void* clientData = nullptr;
    QabObj encryptDict{};
    uint32_t permissions = 0;

    /// Each of these is empty while the next save keeps what is in force.
    QUAtom newHandlerName = 0;
    const QDCryptHandler* newHandler = nullptr;
    void* newData = nullptr;
    QabObj newEncryptDict{};

    /// The file lies on the file system of rights-managed files.
    bool rightsManaged = false;
    /// Lets the next creation or deletion of pages pass whatever the permissions say.
    bool pageEditAllowed = false;
};

/// What hosts leave for the next save.
struct SaveSettings {
    std::optional<std::string> revisionLabel;
    int32_t imageQualityPercent = 0;
    /// Whether the quality is meant for JPEG 2000 too, until an optimising save has gone by it.
    bool isQualityNew = false;
};

}  // namespace nimbrel

struct QDDocRec {
    QDDocRec();
    /// Drops pages, attachments and cached resources while the objects are still there; the file goes last.
    ~QDDocRec();

    std::atomic<int32_t> references = 1;
    /// The last reference has gone, and listeners are being told.
    bool closing = false;
    QabDoc objects = nullptr;

    QUFile file = nullptr;
    bool ownsFile = false;
    /// The file's device-independent path; empty when its file system has none.
    std::string diPath;
    /// Whether a later open of the same file may return this document.
    bool shareable = true;
    /// A save has damaged the file and could not put it back, or could not go on from it.
    std::atomic<bool> hasDamagedFile = false;
    /// Present while the parts of a linearized file are fetched on demand.
    std::unique_ptr<nimbrel::QDHintTables> hints;

    nimbrel::PageTable pageTable;
    /// What the count of the tree's changes was when the table was last in step with it.
    std::atomic<uint64_t> pageTreeChangesKnown = 0;
    /// How many operations are changing the tree, and will bring the table in step.
    std::atomic<int32_t> pageTreeEdits = 0;
    nimbrel::PageCache pageCache;
    nimbrel::SecurityState security;
    nimbrel::SaveSettings saveSettings;

    /// The state of upper layers: optional content, metadata, word finders, the colour context, display lists.
    nimbrel::Attachments attachments{objects};
};

namespace nimbrel {

/// Holds one reference of a document.
using DocPtr = Owned<QDDoc, QDDocClose>;

/// For a call during which a procedure of the host may close the document.
inline DocPtr keepOpen(QDDoc doc) {
    QDDocAcquire(doc);
    return DocPtr(doc);
}

inline QabObj catalogOf(QDDoc doc) { return QabDocGetRoot(QDDocGetQabDoc(doc)); }

inline bool QDDocIsRUruFile(QDDoc doc) { return doc->security.rightsManaged; }
inline bool QDDocIsOptimized(QDDoc doc) { return QabDocIsLinearized(doc->objects); }

/// The file's device-independent path; empty when its file system has none.
std::string diPathOf(QUFile file);

/// A new file identifier, from the time and the file's path and length.
std::array<uint8_t, 16> QDDocMakeFileID(QDDoc doc);

/// Whether the catalog has an output intent of PDF/A or PDF/E.
bool QDDocHasPDFAOutputIntent(QDDoc doc);

inline bool QDDocHasOwnerAccess(QDDoc doc) { return doc->security.permissions & QDPermOwner; }
inline void QDDocSetOwnerAccess(QDDoc doc) { doc->security.permissions |= QDPermOwner; }

/// The Encrypt dictionary's /R; 2 when it has none.
int32_t encryptionRevision(QDDoc doc);

/// Whether the key that the file is encrypted with has been installed.
bool hasFileKey(QDDoc doc);

/// Frees a handler's data through that handler, or else with QUfree.
void QDDocRecFreeSecurityData(QDDoc doc, const QDCryptHandler* handler, void* data);

/// Whether the document's security lets pages be inserted, deleted and moved.
bool QDDocCanModifyPages(QDDoc doc);

/// Whether the form has signatures that any save but an incremental one would break.
bool QDDocTestSigFlags(QDDoc doc);

/// Given to QDDocSetFlags, this sets SecurityState::pageEditAllowed and nothing else.
inline constexpr uint32_t allowOnePageEdit = 0x8A110CF0;

}  // namespace nimbrel
