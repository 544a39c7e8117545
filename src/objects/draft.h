// What a save does to a document's objects while it prepares them for the file.
#pragma once

#include "objects/document_record.h"

namespace nimbrel {

/// While this is in place, a document's objects change for a save alone. All handles are good for both the save and the
/// document, which share whatever the save leaves as it is.
class Draft {
public:
    explicit Draft(QabDocRec& doc);
    /// Drops all that the save has changed and made, unless the document has adopted it.
    ~Draft();
    Draft(const Draft&) = delete;
    Draft& operator=(const Draft&) = delete;

    /// Has the document as it is without the save for as long as this lives, as a host expects to find it.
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

    /// Makes the changes those of the document, for good. Nothing here can fail.
    void adopt() noexcept;

private:
    /// What one of the two has, while the other is in place.
    struct State {
        Trailer trailer;
        std::unordered_map<uint32_t, CachedStreamData> streamCache;
        std::list<TemporaryFile> temporaryFiles;
        CryptState saveCrypt;
        std::unordered_set<uint32_t> saveObjList;
        uint32_t metadataNumber = 0;
        uint32_t flags = 0;
        uint32_t touchedLocks = 1;
        bool dirty = false;
    };

    void exchange() noexcept;

    QabDocRec& doc_;
    Drafts<QabObjEntry> entries_;
    Drafts<DirectSlot> directs_;
    State other_;
    uint32_t countBefore_;
    bool isInPlace_ = false;
};

}  // namespace nimbrel
