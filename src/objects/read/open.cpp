// Opening, creating and closing documents.
#include "objects/read/open.h"
#include "objects/copy.h"

#include <charconv>

#include "objects/characters.h"
#include "objects/idle_tick.h"
#include "objects/read/xref.h"
#include "support/files/protected_files.h"

namespace nimbrel {
namespace {

QabDoc scratch = nullptr;

/// The number that `text` starts with, after any whitespace; 0 if there is none.
uint32_t leadingNumber(std::string_view text) {
    while (!text.empty() && isWhitespace(text[0])) text.remove_prefix(1);
    uint32_t number = 0;
    // Without digits, or with more than 32 bits can hold, from_chars leaves the zero in place.
    std::from_chars(text.begin(), text.end(), number);
    return number;
}

// The first "/L" may be the beginning of /Linearized itself, and then the search goes on one
// character later. In "<< /Linearized 1 /L 5000" the second hit is the key, and its 5000 must
// equal the length of the file.
bool declaresLength(std::string_view start, uint32_t fileLength) {
    const size_t keyword = start.find("/Linearized");
    if (keyword == start.npos) return false;
    size_t key = start.find("/L");
    if (key == keyword) key = start.find("/L", keyword + 1);
    return key != start.npos && leadingNumber(start.substr(key + 2)) == fileLength;
}

// At most one flag is given: 2.0 is a new major version, 1.8 a new minor one, 1.4 an old one, and
// 1.7 gets none.
uint32_t versionFlag(PdfVersion version) {
    if (version.major >= 2) return docFlag::NewMajorVersion;
    if (version.minor >= 8) return docFlag::NewMinorVersion;
    return version < PdfVersion{1, 7} ? docFlag::OldVersion : 0;
}

enum class CatalogCheck { Skip, Validate };

/// Tells offsets that lead astray from a sound file. It cannot be done where the catalog may be encrypted or
/// compressed, and a repair would not help there.
void validateCatalog(QabDocRec& doc) {
    if (doc.trailer.encrypt.bits != 0 || (doc.file.newestSectionIsStream && doc.file.hasCompressedEntries)) return;
    require(has(doc.trailer.root, atom::Pages), error::BadRoot);
    require(getDict(doc.trailer.root, atom::Pages).has_value(), error::BadPagesRoot);
}

/// Reads the cross-reference data as the file gives them, and returns what is wrong with them.
QUErrorCode readCrossReferences(QabDocRec& doc, uint32_t searchEnd, const KnownSections* known = nullptr) {
    std::optional<uint32_t> start;
    if (const QUErrorCode code = attempt([&] { start = QabFindStartxref(doc.reader, searchEnd); })) return code;
    if (!start) return error::NeedsRepair;

    const QUErrorCode code = attempt([&] { QabTrailerRead(doc, *start, Sections::All, known); });
    // The kind of the newest section decides what a failure is called. For a table, each error
    // becomes NeedsRepair and the root is not looked at here. For a stream, BadRoot is kept, other
    // errors become RepairFailed, and an invalid root is damage even if reading succeeded.
    if (!doc.file.newestSectionIsStream) return code ? error::NeedsRepair : 0;
    if (code) return code == error::BadRoot ? code : error::RepairFailed;
    return QabObjIsValid(doc.trailer.root) ? 0 : error::BadRoot;
}

QabDoc QabDocOpenCore(const QabDocOpenParams& params, QUFile file, CatalogCheck check, uint32_t searchEnd) {
    ObjectsPtr doc = QabDocRecordNew();
    // Declared after the record that contains the lock, so that a throw releases the lock before
    // the record is destroyed.
    const DocLock lock(doc->lock);
    if (file) {
        setSourceFile(*doc, file);
    } else {
        require(QUFileSysOpenFile(params.fileSys, params.path, fileMode::Read, &file) == 0, error::FileOpenFailed);
        setSourceFile(*doc, FilePtr(file));
    }
    const auto header = QabDocProbeHeader(file, params.header);
    require(header.has_value(), error::NoHeader);
    // Must come before the cross-references are read: it records the file length, where the search
    // for startxref starts if `searchEnd` is 0.
    adoptHeader(*doc, *header);

    QUErrorCode damage = readCrossReferences(*doc, searchEnd ? searchEnd : doc->file.length);
    // A catalog that fails the check is a reason to repair but not to refuse the file, so without
    // leave to repair it is not checked.
    if (!damage && params.repairAllowed && check == CatalogCheck::Validate)
        damage = attempt([&] { validateCatalog(*doc); });
    if (damage) {
        require(params.repairAllowed, damage);
        QabXrefRepairScan(*doc);
        doc->flags = (doc->flags | docFlag::Repaired) & ~docFlag::Linearized;
    }
    doc->repairAllowed = params.repairAllowed;
    return doc.release();
}

}  // namespace

std::optional<FileHeader> QabDocProbeHeader(QUFile file, const char* marker) {
    constexpr size_t maxJunk = 1024;  // given
    constexpr size_t linearizationWindow = 200;
    const std::string_view wanted = marker ? marker : "%PDF-";
    // For the five bytes of "%PDF-" this is 1024 + 10 + 200 = 1234. The last offset accepted is
    // 1028, and the 200 bytes examined from there end at 1228, still inside.
    Bytes bytes(maxJunk + 2 * wanted.size() + linearizationWindow);
    bytes.resize(readFileAt(file, 0, bytes));
    const size_t offset = asText(bytes).find(wanted);
    if (offset >= maxJunk + wanted.size()) return std::nullopt;

    FileHeader header{.offset = uint32_t(offset)};
    const std::string_view version = asText(bytes).substr(offset + wanted.size());
    header.version.major = uint16_t(leadingNumber(version));
    if (const size_t point = version.substr(0, 5).find('.'); point != version.npos)
        header.version.minor = uint16_t(leadingNumber(version.substr(point + 1)));
    // The window starts at the header, not at the start of the file. A file that has grown since
    // it was linearized no longer has the declared length and counts as ordinary.
    header.linearized = declaresLength(asText(bytes).substr(offset, linearizationWindow), QUFileGetEOF(file));
    return header;
}

// The source must already be set, since its length is taken here. Flags of an earlier header are
// cleared before the new ones are added; the others stay.
void adoptHeader(QabDocRec& doc, const FileHeader& header) {
    doc.file.length = QUFileGetEOF(doc.source);
    doc.file.headerOffset = header.offset;
    doc.file.linearized = header.linearized;
    doc.version = header.version;
    doc.flags &= ~headerFlags;
    doc.flags |= versionFlag(header.version) | (header.linearized ? docFlag::Linearized : 0);
}

// Unlike opening, this does not fall back on a repair scan: damage is raised as an error.
void readSavedFile(QabDocRec& doc, const FileHeader& header, const KnownSections* known) {
    adoptHeader(doc, header);
    raiseIf(readCrossReferences(doc, doc.file.length, known));
}

QabDoc QabDocOpenFromFile(const QabDocOpenParams& params, QUFile file, uint32_t searchEnd) {
    return QabDocOpenCore(params, file, CatalogCheck::Validate, searchEnd);
}

// Opens a temporary document just to learn the offset. A protected file system gives 0, and so
// does a failure to open.
uint32_t QabFileGetWrapperOffset(QUFile file) {
    return valueOr(0u, [&] {
        if (isProtectedFileSystem(QUFileGetFileSys(file))) return 0u;
        const ObjectsPtr doc(QabDocOpenCore({sizeof(QabDocOpenParams)}, file, CatalogCheck::Skip, 0));
        return doc->file.wrapperOffset;
    });
}

int32_t QabInit() {
    setStreamIdleProcedure(QabIdleTick);
    return attempt([] { scratch = QabDocCreate(0); }) == 0 ? 0 : -1;
}

void QabFin() {
    setStreamIdleProcedure(nullptr);
    scratch = nullptr;
    for (const QabDoc doc : documentTable) QabDocClose(doc);
}

QabDoc scratchDocument() { return scratch; }

}  // namespace nimbrel

using namespace nimbrel;

static_assert(sizeof(QabDocOpenParams) == 32);

// Opens the path in the parameters without validating the catalog. Damaged cross-references are
// still repaired if the parameters allow it.
QabDoc QabDocOpenWithParams(const QabDocOpenParams* params) {
    return guarded([&] {
        require(params != nullptr);
        ObjectsPtr doc(QabDocOpenCore(*params, nullptr, CatalogCheck::Skip, 0));
        doc->openedWithParams = true;
        return doc;
    });
}

QabDoc QabDocCreate(uint32_t flags) {
    return guarded([&] {
        ObjectsPtr doc = QabDocRecordNew();
        doc->openedWithParams = true;
        doc->trailer.root = makeIndirectDict(doc.get());
        if (flags & QabDocCreateInfo) {
            const QabObj info = makeIndirectDict(doc.get());
            // The trailer refers to the dictionary only if this is the sole flag; with others
            // beside it, the object exists but is not entered there.
            if (flags == QabDocCreateInfo) doc->trailer.info = info;
        }
        return doc;
    });
}

void QabDocClose(QabDoc doc) { DocCloser()(doc); }
