#include "save/file_id.h"

#include "objects/document_record.h"

namespace nimbrel {

FileId::FileId(QDDoc doc)
    : objects_(doc->objects),
      permanent_(asString(at(objects_->trailer.id, 0)).value_or("")),
      revision_(asText(QDDocMakeFileID(doc))) {
    // The key of an encrypted file depends on its identifier even when that is empty.
    if (!permanent_.empty() || isDict(objects_->trailer.encrypt)) return;
    permanent_ = revision_;
    objects_->trailer.id = makeArray();
}

QabObj FileId::makeArray() const {
    const QabObj array =
        nimbrel::makeArray(objects_, {makeString(objects_, permanent_), makeString(objects_, revision_)});
    for (const QabObj part : elementsOf(array)) QabStringSetHexFlag(part, true);
    return array;
}

}  // namespace nimbrel
