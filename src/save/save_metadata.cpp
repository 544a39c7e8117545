#include "save/save_metadata.h"

#include "ciphers/md5.h"
#include "document/info.h"
#include "features/metadata/document_xmp.h"
#include "objects/document_record.h"
#include "save/recompression.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

void makeStringsDirect(QabDoc objects, QabObj dict) {
    for (const auto& [key, value] : pairsOf(dict))
        if (QabObjIsIndirect(value) && isString(value)) QabDictPut(dict, key, makeString(objects, *asString(value)));
}

void recordDates(QDDoc doc, bool isNewDocument) {
    const QabDoc objects = doc->objects;
    const QabObj info = obtainInfoDict(doc);
    const std::string now = QUFormatPDFDate();
    QabDictPut(info, atom::ModDate, makeString(objects, now));
    QDDocSetXMPModifyDate(doc, now);
    if (isNewDocument && !has(info, atom::CreationDate)) QabDictPut(info, atom::CreationDate, makeString(objects, now));

    // The digest ties the label to this revision's date, so that a later revision does not inherit it.
    if (const auto& label = doc->saveSettings.revisionLabel) {
        const std::string tied = std::string(asText(MD5Digest(asBytes(now)))) + *label;
        QabDictPut(info, "RevInfo"_atom, makeDict(objects, {{"Label"_atom, makeString(objects, tied)}}));
    }
}

void storePacket(QDDoc doc, std::string_view packet) {
    const QabObj catalog = catalogOf(doc);
    if (const QabObj stream = get(catalog, atom::Metadata); QabStreamIsXMLMetadata(stream)) {
        MemoryStream data(asBytes(packet));
        QabStreamReplaceData(stream, &data, 0, nullObj, nullObj, /*encode=*/false, -1);
        for (const QUAtom key : {atom::Filter, atom::DecodeParms, atom::F}) QabDictRemove(stream, key);
        return;
    }
    const QabObj dict =
        makeDict(doc->objects, {{atom::Type, makeName(atom::Metadata)}, {atom::Subtype, makeName("XML"_atom)}});
    QabDictPut(catalog, atom::Metadata, makeStream(doc->objects, asBytes(packet), dict));
}

}  // namespace

void storeXmpPacket(QDDoc doc) {
    if (const auto packet = QabDocPrepareXMPForSave(doc)) storePacket(doc, *packet);
    xmpOf(doc).wasStored();
}

void noteMetadataNumber(QabDoc objects) {
    const auto stream = QabDocGetMetadataStream(objects);
    setMetadataNumber(objects, stream ? QabObjGetID(*stream) : 0);
}

MetadataUpdate::MetadataUpdate(const SaveJob& job) : doc_(job.doc), documentFlags_(QDDocGetFlags(doc_)) {
    const QabObj info = job.objects->trailer.info;
    const bool staysWithoutInfo = documentFlags_ & QDDocFlagNoNewInfo && pairsOf(info).empty();
    const bool writesRevision =
        documentFlags_ & QDDocFlagChanged || job.has(QDSaveFull) || doc_->saveSettings.revisionLabel;
    wanted_ = writesRevision && !staysWithoutInfo;
    if (wanted_) makeStringsDirect(job.objects, info);
}

void MetadataUpdate::apply() const {
    if (wanted_) {
        if (doc_->saveSettings.pdfaPart != 4) recordDates(doc_, documentFlags_ & QDDocFlagCreatedNew);
        storeXmpPacket(doc_);
    }
    noteMetadataNumber(doc_->objects);
}

}  // namespace nimbrel
