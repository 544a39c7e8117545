// The record behind a QabDoc, for the object layer and the savers. Hold its lock to touch it.
#pragma once

#include "objects/copy_table.h"
#include "objects/document.h"
#include "objects/handle.h"
#include "objects/keeper.h"
#include "objects/read/remote.h"
#include "objects/tables.h"
#include "support/brief_lock.h"
#include "support/bytes.h"
#include "support/limits.h"
#include "support/reentrant_mutex.h"

#include <atomic>
#include <list>

namespace nimbrel {

using DocLock = BriefLock<ReentrantMutex>;

/// Notices when another program has written to the file that a document reads. What is written through the file's own
/// handle does not count.
class SourceSeal {
public:
    SourceSeal() = default;
    explicit SourceSeal(QUFile file);

    /// The same for another handle of a file with the same bytes.
    SourceSeal on(QUFile file) const;

    /// Throws if the file is no longer as it was when it was sealed.
    void check(QUFile file) const;

private:
    /// The first and the last kilobyte.
    using Ends = std::array<uint8_t, 2048>;
    static Ends readEnds(QUFile file, uint32_t length);

    uint32_t length_ = 0;
    uint32_t ownChanges_ = 0;
    std::optional<Ends> ends_;
};

/// A run of rows in a cross-reference table.
struct XrefSubsection {
    uint32_t position;
    uint32_t first;
    uint32_t count;
};

/// Where one revision of the file defines its Info dictionary.
struct RevisionRecord {
    static constexpr size_t maxCount = 100;

    /// A file position, or the number of the object stream.
    uint32_t position;
    bool inObjectStream;
};

/// An object stream that the repair has met.
struct ScannedObjectStream {
    uint32_t number;
    uint32_t position;
};

/// What was read from the source file, and is forgotten when the document moves to another. Offsets are
/// file positions: the header offset is added when they are read and taken off when they are written.
struct FileState {
    uint32_t length = 0;
    uint32_t headerOffset = 0;
    uint32_t newestXrefOffset = 0;
    /// Objects from this number on were made since.
    uint32_t objectCount = 1;
    /// How many references to such numbers the file's objects held. They were made null.
    uint32_t lostReferences = 0;
    uint32_t wrapperOffset = 0;
    bool linearized = false;
    bool hasObjectStreams = false;
    bool hasCompressedEntries = false;
    bool hybrid = false;
    bool newestSectionIsStream = false;
    bool repaired = false;

    std::vector<XrefSubsection> subsections;
    std::optional<uint32_t> infoNumber;
    /// Newest first.
    std::vector<RevisionRecord> revisions;
    Linearization linearization;

    /// The decoded members of each object stream that was expanded; empty where that failed.
    std::unordered_map<uint32_t, Bytes> objectStreams;
    /// Those that cannot be read before the key is known.
    std::vector<ScannedObjectStream> unlistedObjectStreams;
    std::unordered_map<uint32_t, CachedStreamData> streamCache;

    /// Where each object is, once a cross-reference row was found to be wrong.
    std::optional<std::unordered_map<uint32_t, uint32_t>> scannedPositions;

    /// How much loading has read, and from where on it has looked for endstream in vain.
    uint64_t bytesLoaded = 0;
    uint32_t noEndstreamFrom = UINT32_MAX;
    /// The memory that parsed objects and decoded object streams have taken, whether they were kept or not.
    uint64_t memoryTaken = 0;

    uint64_t xrefBytes = 0;
    uint64_t objectStreamDecodedBytes = 0;

    /// A few compressed bytes can stand for millions of objects. From here on no composite object is loaded.
    bool hasTakenTooMuchMemory() const {
        // Asked for every object, and scaling never lowers a bound.
        const uint64_t bound = limit::loadedObjectBytes + length * limit::loadedObjectBytesPerFileByte;
        return memoryTaken > bound && memoryTaken > limit::scaled(bound);
    }

    /// Throws when that is too much.
    void takeMemory(uint64_t bytes) {
        memoryTaken += bytes;
        require(!hasTakenTooMuchMemory(), error::OutOfMemory);
    }
};

/// What a document has read of its file before an update was appended.
struct KnownSections {
    const EntryTable& entries;
    const FileState& file;
};

struct AutoSaveState {
    std::string path;
    /// What the file holds so far; 0 for one that has yet to be made.
    uint32_t length = 0;
    uint32_t previousSection = 0;
    /// How many destroyed objects it tells of.
    uint32_t destroyedCount = 0;
};

}  // namespace nimbrel

struct QabDocRec {
    nimbrel::ReentrantMutex lock;
    /// The document's place in the table of open documents.
    uint32_t slot = 0;
    /// See serialOf.
    const uint64_t serial = ++nimbrel::objectChangeCount;
    QDDoc owner = nullptr;

    nimbrel::EntryTable entries;
    nimbrel::QabObjTable directs;
    nimbrel::Trailer trailer;
    nimbrel::FileState file;

    /// The PDF file; null for a created document. Change it with setSourceFile.
    QUFile source = nullptr;
    nimbrel::FilePtr ownedSource;
    nimbrel::SourceSeal sourceSeal;
    /// Of the source file, and of the streams that were made since. The bounds of calls grow with it.
    int64_t dataLength = 0;
    /// Hold the data of streams made through the interface. Reach them with temporaryFileOf.
    std::list<nimbrel::TemporaryFile> temporaryFiles;
    /// At this size it is worth looking whether the first of them has much that no stream has any more.
    uint64_t sizeToTidy = 0;
    /// Holds the objects that a save found unreachable but was asked to keep.
    nimbrel::TemporaryFile sideFile;
    /// Reads objects from the source file, keeping its last block for the next one.
    nimbrel::QUFileRangeReader reader{readerBlockSize};
    /// How many loads are waiting for another.
    int loadDepth = 0;
    /// How many streams are being given their data. Hosts' procedures deliver these, and may make other streams
    /// meanwhile.
    size_t openStores = 0;
    /// Whether a save is under way, which calls a host now and then.
    bool isBeingSaved = false;

    nimbrel::PdfVersion version{1, 3};
    uint32_t flags = 0;
    uint32_t metadataNumber = 0;
    bool openedWithParams = false;
    bool repairAllowed = false;
    bool dirty = false;
    bool touched = false;
    /// Null for most.
    nimbrel::ObjectKeeper* keeper = nullptr;
    /// The first of the numbers that the keeper has freed. Each entry's index is the next one, and 0 ends the list.
    uint32_t firstFreeNumber = 0;
    /// Rises with every change of an indirect object, also one that leaves the document clean.
    uint64_t changeCount = 0;
    uint64_t linkChangeCount = 0;
    std::atomic<uint64_t> pageTreeChangeCount = 0;
    uint64_t repeatedAnnotsCount = 0;
    uint32_t touchedLocks = 0;
    /// How many calls, on whatever threads, are making changes that are to leave the document clean.
    uint32_t cleanChanges = 0;

    nimbrel::CryptState fileCrypt;
    nimbrel::CryptState saveCrypt;
    std::unordered_set<uint32_t> saveObjList;

    nimbrel::CopyTable copyTable;
    nimbrel::AutoSaveState autoSave;

    /// Throws when a procedure that was called amid other work asks to move the document to another file.
    void requireMovable() const { nimbrel::require(openStores == 0 && !isBeingSaved, nimbrel::error::CannotWrite); }

    static constexpr size_t readerBlockSize = 2048;
};

namespace nimbrel {

/// The open documents by the slot that their handles carry.
extern std::array<std::atomic<QabDoc>, handle::documentSlots> documentTable;

/// The document of a handle that is not a direct scalar; null once it has closed.
inline QabDoc documentOf(QabObj object) {
    return documentTable[handle::documentSlot(object)].load(std::memory_order_acquire);
}

/// A new document in a free slot; throws when the table is full.
ObjectsPtr QabDocRecordNew();

/// Drops the objects of a document from all copy tables, before its slot or its numbers change their meaning.
void forgetCopiesOf(const QabDocRec& doc);

/// Makes the document read from `file`, or from no file; it closes the file that it owned.
void setSourceFile(QabDocRec& doc, QUFile file);
void setSourceFile(QabDocRec& doc, FilePtr file);

/// A temporary file, which is made on first need. A stream that is made while the data of another arrive is `nested`,
/// and needs a file of its own.
QUFile temporaryFileOf(QabDocRec& doc, size_t nested = 0);

/// After a save the autosave file holds nothing that is still to be recovered.
void emptyAutoSave(QabDocRec& doc);

/// Drops every object and all that was read from the file's cross-reference data.
void forgetObjects(QabDocRec& doc);

// Bodies

/// The entry of a live indirect handle, or null.
QabObjEntry* entryOf(QabDocRec& doc, QabObj object);
/// The slot of a live direct composite, or null.
inline DirectSlot* slotOf(QabDocRec& doc, QabObj object) {
    if (!handle::isDirectComposite(object)) return nullptr;
    return doc.directs.find(handle::slot(object), handle::generation(object));
}

/// The body of a composite or indirect object, which is loaded if need be; null if that fails.
const QabObjBody* findBody(QabDocRec& doc, QabObj object) noexcept;

/// The same for a change. While a save prepares the document, they give what the save has of its own.
inline QabObjEntry* entryForChange(QabDocRec& doc, QabObj object) {
    QabObjEntry* entry = entryOf(doc, object);
    return entry && doc.entries.drafts ? &doc.entries.obtain(handle::number(object)) : entry;
}
inline DirectSlot* slotForChange(QabDocRec& doc, QabObj object) {
    DirectSlot* slot = slotOf(doc, object);
    return slot && doc.directs.drafts ? &doc.directs.obtain(handle::slot(object)) : slot;
}
QabObjBody* bodyForChange(QabDocRec& doc, QabObj object);

/// Gives `body` a new slot, or the next object number, and makes it the container of its direct members.
QabObj addDirectObject(QabDocRec& doc, QabObjBody&& body);
QabObj addIndirectObject(QabDocRec& doc, QabObjBody&& body);

/// Makes `body` that of an existing number, freeing the one that it had.
void replaceBody(QabDocRec& doc, uint32_t number, QabObjBody&& body);

/// Where an object stands in the source file; for a member of an object stream, where that stream does.
uint32_t filePositionOf(const QabDocRec& doc, const QabObjEntry& entry);

/// Frees a loaded body with its direct members.
void dropBody(QabObjEntry& entry);

/// Records the container of `member`, if that is a direct composite; null for none.
inline void QabDirectSetParent(QabDocRec& doc, QabObj member, QabObj container) {
    if (DirectSlot* slot = slotForChange(doc, member)) slot->parent = container;
    if (doc.keeper && container.bits != 0) doc.keeper->stored(member, container);
}

inline QabObj referenceTo(const QabDocRec& doc, uint32_t number, uint16_t generation) {
    return handle::indirect(doc.slot, handle::referenceKind, number, generation);
}

/// The body of one object, with its document locked for as long as this lives.
class LockedBody {
public:
    explicit LockedBody(QabObj object) noexcept : object_(object) {
        if (handle::isDirectScalar(object) || !(doc_ = documentOf(object))) return;
        lockBriefly(doc_->lock);
        growBoundsWithFile(doc_->dataLength);
        body_ = findBody(*doc_, object);
    }

    ~LockedBody() {
        if (doc_) doc_->lock.unlock();
    }

    LockedBody(const LockedBody&) = delete;
    LockedBody& operator=(const LockedBody&) = delete;

    /// Null for a direct scalar, a stale handle and an unreadable object.
    const QabObjBody* body() const { return body_; }
    template <class Body>
    const Body* as() const {
        return bodyAs<Body>(body_);
    }

    /// Only for an object with a body.
    QabDocRec& doc() const { return *doc_; }

    /// The dictionary that the object is or, for a stream, has.
    QabObj dictHandle() const {
        auto* stream = as<QabStreamSource>();
        return stream ? stream->dictionary : object_;
    }

    const DictBody* dict() const {
        auto* stream = as<QabStreamSource>();
        return std::get_if<DictBody>(stream ? findBody(*doc_, stream->dictionary) : body_);
    }

private:
    friend class LockedForChange;

    QabObj object_;
    QabDoc doc_ = nullptr;
    const QabObjBody* body_ = nullptr;
};

/// The same for a change, which while a save prepares the document is made to what the save has of its own.
class LockedForChange : public LockedBody {
public:
    explicit LockedForChange(QabObj object) : LockedBody(object) {
        if (!body_ || !doc_->entries.drafts) return;
        body_ = bodyForChange(*doc_, object);
        if (const auto* stream = as<QabStreamSource>()) bodyForChange(*doc_, stream->dictionary);
    }

    template <class Body>
    Body* as() const {
        return const_cast<Body*>(LockedBody::as<Body>());
    }
    DictBody* dict() const { return const_cast<DictBody*>(LockedBody::dict()); }
};

}  // namespace nimbrel
