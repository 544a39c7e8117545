// Decides how a stream is written when the filters or the encryption change between reading and writing.
#pragma once

#include "objects/marks.h"
#include "objects/write/writer.h"

namespace nimbrel {

/// A stream's dictionary and data as they go into the output. The document's lock must be held.
class PreparedStream {
public:
    /// `id` is what the stream is called in the output.
    PreparedStream(QabObj stream, ObjectId id, const WriteOptions& options);

    /// The stream's own dictionary where that can stay, else an edited copy.
    QabObj dictionary() const;
    /// That copy, if there is one.
    TemporaryObj takeEditedDictionary() { return std::move(copy_); }

    void writeData(OutputSink& out);

private:
    void prepareMetadata(const CryptState* target);
    void prepareOrdinary(const CryptState* target);
    void recompress();
    void prependCryptFilter(QUAtom name);
    void encryptWith(CryptTarget target);
    void setLength();
    uint32_t clearLength() const;
    StreamPtr openClearData() const;
    QabObj editable();

    QabDoc doc_;
    QabObj stream_;
    ObjectId id_;
    const WriteOptions& options_;

    TemporaryObj copy_;
    QabOpenMode mode_;
    bool deflate_ = false;
    CryptContextPtr cipher_;
};

}  // namespace nimbrel
