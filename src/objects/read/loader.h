// Reads indirect objects from where their entries point. The document's lock must be held.
#pragma once

#include "objects/document_record.h"
#include "objects/read/parser.h"
#include "support/bytes.h"

namespace nimbrel {

/// For what is read from the file. It belongs to the document, even while a save has its own objects in place.
class ReadingForDocument {
public:
    explicit ReadingForDocument(QabDocRec& doc)
        : doc_(doc),
          entries_(std::exchange(doc.entries.drafts, nullptr)),
          directs_(std::exchange(doc.directs.drafts, nullptr)) {}
    ~ReadingForDocument() {
        doc_.entries.drafts = entries_;
        doc_.directs.drafts = directs_;
    }
    ReadingForDocument(const ReadingForDocument&) = delete;
    ReadingForDocument& operator=(const ReadingForDocument&) = delete;

private:
    QabDocRec& doc_;
    Drafts<QabObjEntry>* entries_;
    Drafts<DirectSlot>* directs_;
};

/// Gives the entry of `number` its body, unless the object cannot be placed. A bad header and errors
/// of reading throw and leave it unloaded, so that a later access tries again.
void QabLoadIndirect(QabDocRec& doc, uint32_t number);

/// Reads "number generation obj", passing over up to two tokens of junk before it.
std::optional<ObjectId> readObjectHeader(QabLexer& lexer);

/// Reads what follows an object's header from `reader`, which is on `file`. For a stream that is its
/// dictionary and the position of its data.
QabObjBody readObjectValue(QabDocRec& doc, QUFile file, QUFileRangeReader& reader, ObjectId id,
                           const ParseOptions& options);

/// Replaces a stream's Length by the distance to the keyword endstream if the two disagree.
void checkStreamLength(QabDocRec& doc, QabObj stream);

/// The decoded data of an object stream (ISO 32000-1, 7.5.7).
struct ObjectStream {
    struct Member {
        uint32_t number;
        /// Of its text in `data`. Damaged data may end before it, which makes it their length.
        uint32_t offset;
    };

    std::vector<Member> members;
    Bytes data;
};

/// Decodes an object stream; throws if it is none or cannot be read.
ObjectStream readObjectStream(QabDocRec& doc, uint32_t number);

/// Decodes an object stream, keeps its data and points the entries of its members at them.
void QabObjStmExpand(QabDocRec& doc, uint32_t number);

}  // namespace nimbrel
