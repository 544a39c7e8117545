// Object-level documents as the layers above use them. The record itself is in document_record.h.
#pragma once

#include <nimbrel/objects.h>

#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace nimbrel {

// Start-up and shut-down

/// Makes the scratch document. Returns 0, or -1 on failure.
int32_t QabInit();
/// Closes the scratch document and any other that is still open.
void QabFin();

/// Holds objects that belong to no file, such as the parameters of a filter.
QabDoc scratchDocument();

// Opening

/// Opens `file`, which stays the caller's, or else the path in `params`. With repair allowed, a broken
/// catalog counts as damage. A `searchEnd` other than 0 makes the file count as ending there.
QabDoc QabDocOpenFromFile(const QabDocOpenParams& params, QUFile file, uint32_t searchEnd = 0);

/// Opens a linearized file that is still arriving, reading only the first page's cross-references.
QabDoc QabDocOpenRemote(QUFile file, const QabDocOpenParams& params);

/// Where the wrapper of a rights-managed file ends; 0 for any other file.
uint32_t QabFileGetWrapperOffset(QUFile file);

struct DocCloser {
    void operator()(QabDoc doc) const noexcept;
};
using ObjectsPtr = std::unique_ptr<QabDocRec, DocCloser>;

/// The slot of an open document in the handles of its objects; nullopt for any other pointer.
std::optional<uint32_t> QabDocIndexOf(QabDoc doc);

/// The re-entrant lock that every object-layer call takes. It also guards the document's files.
std::recursive_mutex& lockOf(QabDoc doc);

// Properties

namespace docFlag {
constexpr uint32_t Repaired = 0x010;
constexpr uint32_t NewMajorVersion = 0x020;
constexpr uint32_t NewMinorVersion = 0x040;
constexpr uint32_t OldVersion = 0x080;
constexpr uint32_t Linearized = 0x400;
}  // namespace docFlag

struct PdfVersion {
    uint16_t major = 0;
    uint16_t minor = 0;

    auto operator<=>(const PdfVersion&) const = default;
};

QDDoc QabDocGetClientDoc(QabDoc doc);
void QabDocSetClientDoc(QabDoc doc, QDDoc owner);
QUFile QabDocGetFile(QabDoc doc);
uint32_t QabDocGetFlags(QabDoc doc);
void QabDocSetFlags(QabDoc doc, uint32_t flags);
PdfVersion QabDocGetVersion(QabDoc doc);
void QabDocSetVersion(QabDoc doc, PdfVersion version);
/// Takes the catalog's Version if it is later than the header's.
void QabDocApplyCatalogVersion(QabDoc doc);
bool QabDocIsLinearized(QabDoc doc);
bool QabDocHasObjStreams(QabDoc doc);
void QabDocSetInfoDict(QabDoc doc, QabObj info);
/// The catalog's Metadata, if that is a stream.
std::optional<QabObj> QabDocGetMetadataStream(QabDoc doc);
/// Names the metadata stream, which saves write unfiltered so that other programs can find it; 0 for none.
void setMetadataNumber(QabDoc doc, uint32_t number);
uint32_t metadataNumber(QabDoc doc);

/// The entries of the file's trailer.
struct Trailer {
    QabObj root{};
    QabObj info{};
    QabObj id{};
    QabObj encrypt{};
};
const Trailer& trailerOf(QabDoc doc);

/// Whether the key is known that decrypts the file.
bool hasFileKey(QabDoc doc);

// Objects by number

/// One more than the highest object number.
uint32_t QabDocGetObjCount(QabDoc doc);
/// Objects from this number on were made after the file was opened.
uint32_t fileObjectCount(QabDoc doc);
inline QabObj QabDocGetObjByNum(QabDoc doc, uint32_t number) { return QabDocGetObjByID(doc, number); }
/// A reference to an object that need not exist, with generation 0.
QabObj QabDocMakeRef(QabDoc doc, uint32_t number);
uint16_t QabDocGetObjGeneration(QabDoc doc, uint32_t number);
/// Whether the object was destroyed since the file was opened.
bool QabDocObjIsFree(QabDoc doc, uint32_t number);

// The dirty flag, and the touched flag that lets the first change be announced only once

void QabDocMarkDirty(QabDoc doc, bool dirty);
bool QabDocGetTWFlag(QabDoc doc);
void QabDocSetTWFlag(QabDoc doc);
void QabDocLockTWFlag(QabDoc doc);
void QabDocUnlockTWFlag(QabDoc doc);
bool QabDocSaveDirty(QabDoc doc);
void QabDocRestoreDirty(QabDoc doc, bool wasDirty);

/// Changes made while this lives (caches, repairs) leave a clean document clean and are not announced.
class KeepDirtyState {
public:
    explicit KeepDirtyState(QabDoc doc) : doc_(doc), wasDirty_(QabDocSaveDirty(doc)) {}
    ~KeepDirtyState() { QabDocRestoreDirty(doc_, wasDirty_); }
    KeepDirtyState(const KeepDirtyState&) = delete;
    KeepDirtyState& operator=(const KeepDirtyState&) = delete;

private:
    QabDoc doc_;
    bool wasDirty_;
};

// Autosave

/// Names the file that the next autosave creates.
void QabDocSetAutoSavePath(QabDoc doc, std::string_view path);
/// Appends the objects that changed since the last autosave.
void QabDocAutoSave(QabDoc doc);
/// Replays an autosave file into a freshly opened document; with `keep`, later autosaves continue it.
void QabDocAutoSaveRecover(QabDoc doc, std::string_view path, bool keep);

}  // namespace nimbrel
