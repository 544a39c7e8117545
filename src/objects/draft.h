// What a save does to a document's objects while it prepares them for the file.
#pragma once

#include "objects/document_record.h"

namespace nimbrel {

/// A copy of a document's objects, in whose place it stands. A save prepares and writes the copy, and the document's
/// own objects stay as they are. The handles of indirect objects are good for both.
class Draft {
public:
    enum class Purpose {
        WholeFile,
        Update  ///< Nothing will be written but what the file lacks.
    };

    Draft(QabDocRec& doc, Purpose purpose);
    /// Puts the document's own objects back, if they are not there yet.
    ~Draft();
    Draft(const Draft&) = delete;
    Draft& operator=(const Draft&) = delete;

    /// Puts the document's own objects back for as long as this lives, as a host expects to find them.
    class Aside {
    public:
        /// Without a draft in place there is nothing to put aside.
        explicit Aside(Draft* draft) : draft_(draft && draft->isInPlace_ ? draft : nullptr) {
            if (draft_) draft_->exchange();
        }
        ~Aside() {
            if (draft_) draft_->exchange();
        }
        Aside(const Aside&) = delete;
        Aside& operator=(const Aside&) = delete;

    private:
        Draft* draft_;
    };

    /// The document's own object that a marked direct object was copied from; any other object itself.
    QabObj originalOf(QabObj object) const;

    /// Puts the document's own objects back for good. The key and the lists of the save stay.
    void finish();

    /// Once the document has moved to the file of the draft: changes what it has loaded as the save has. Handles to all
    /// that is the same stay valid.
    void adoptChanges();

private:
    /// What the copy has of its own.
    struct State {
        EntryTable entries;
        Trailer trailer;
        FileState file;
        std::vector<TemporaryFile> temporaryFiles;
        CryptState saveCrypt;
        std::unordered_set<uint32_t> saveObjList;
        uint32_t metadataNumber = 0;
        uint32_t flags = 0;
        uint32_t touchedLocks = 1;
        bool dirty = false;
    };

    explicit Draft(QabDocRec& doc) : doc_(doc) {}
    void exchange() noexcept;
    void copyEntries(Purpose purpose);
    QabObjBody copyOf(const QabObjBody& body);
    QabObj copyIfDirect(QabObj object);
    void takeOver(QabObj own, DictBody& saved);

    QabDocRec& doc_;
    /// The copy, or the document's own state while the copy stands in its place.
    State other_;
    bool isInPlace_ = false;
    int depth_ = 0;
    std::unordered_map<ObjKey, QabObj> marked_;
};

}  // namespace nimbrel
