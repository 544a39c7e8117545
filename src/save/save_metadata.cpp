/*
 * Writes the dates, the revision label and the XMP packet of a save into its draft. The
 * constructor of MetadataUpdate decides whether anything is due, and apply prepares the packet
 * with the draft laid aside before it changes the draft's Info and Metadata. After the document
 * has moved to the new file, documentHasMoved hands that same packet to its DocumentXmp, provided
 * the edit count is still the one noted in apply.
 */
#include "save/save_metadata.h"

#include "ciphers/md5.h"
#include "document/info.h"
#include "features/metadata/document_xmp.h"
#include "features/metadata/packet_text.h"
#include "objects/document_record.h"
#include "save/recompression.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

void makeStringsDirect(QabDoc objects, QabObj dict) {
    // Only strings are replaced; other indirect values stay references.
    for (const auto& [key, value] : pairsOf(dict))
        if (QabObjIsIndirect(value) && isString(value)) QabDictPut(dict, key, makeString(objects, *asString(value)));
}

void recordDates(QDDoc doc, std::string_view now, bool isNewDocument) {
    const QabDoc objects = doc->objects;
    const QabObj info = obtainInfoDict(doc);
    QabDictPut(info, atom::ModDate, makeString(objects, now));
    if (isNewDocument && !has(info, atom::CreationDate)) QabDictPut(info, atom::CreationDate, makeString(objects, now));

    // The digest ties the label to this revision's date, so that a later revision does not inherit it.
    if (const auto& label = doc->saveSettings.revisionLabel) {
        const std::string tied = std::string(asText(MD5Digest(asBytes(now)))) + *label;
        QabDictPut(info, "RevInfo"_atom, makeDict(objects, {{"Label"_atom, makeString(objects, tied)}}));
    }
}

void storePacket(QDDoc doc, std::string_view text) {
    const std::string packet = QabXMPWrapPacket(text, PacketAccess::Writable);
    const QabObj catalog = catalogOf(doc);
    if (const QabObj stream = get(catalog, atom::Metadata); QabStreamIsXMLMetadata(stream)) {
        MemoryStream data(asBytes(packet));
        QabStreamReplaceData(stream, &data, 0, nullObj, nullObj, /*encode=*/false, -1);
        // The packet is stored unencoded, so a filter left here would make readers decode plain
        // XML, and F would send them to an external file instead.
        for (const QUAtom key : {atom::Filter, atom::DecodeParms, atom::F}) QabDictRemove(stream, key);
        return;
    }
    const QabObj dict =
        makeDict(doc->objects, {{atom::Type, makeName(atom::Metadata)}, {atom::Subtype, makeName("XML"_atom)}});
    QabDictPut(catalog, atom::Metadata, makeStream(doc->objects, asBytes(packet), dict));
}

}  // namespace

void storeXmpPacket(QDDoc doc) {
    DocumentXmp& xmp = xmpOf(doc);
    if (const auto packet = QabDocPrepareXMPForSave(doc)) storePacket(doc, *packet);
    // Reached also when there was no packet to store, but not when storing one throws.
    xmp.wasStored();
}

void noteMetadataNumber(QabDoc objects) {
    const auto stream = QabDocGetMetadataStream(objects);
    // Number 0 heads the free list in a PDF file and is no usable object, so it can stand for no
    // metadata.
    setMetadataNumber(objects, stream ? QabObjGetID(*stream) : 0);
}

MetadataUpdate::MetadataUpdate(const SaveJob& job) : job_(job), doc_(job.doc), documentFlags_(QDDocGetFlags(doc_)) {
    const QabObj info = job.objects->trailer.info;
    const bool staysWithoutInfo = documentFlags_ & QDDocFlagNoNewInfo && pairsOf(info).empty();
    const bool writesRevision =
        documentFlags_ & QDDocFlagChanged || job.has(QDSaveFull) || doc_->saveSettings.revisionLabel;
    // A changed document with QDDocFlagNoNewInfo and an empty Info records nothing, even in a full
    // save or with a revision label.
    wanted_ = writesRevision && !staysWithoutInfo;
}

void MetadataUpdate::apply() {
    // An update leaves Info to a repair, and new dates alone are not worth a packet that lacks what Info says.
    const bool leavesInfo = isInfoLost(doc_);
    if (wanted_ && !(leavesInfo && !xmpOf(doc_).isEdited())) {
        // Without a date, as for part 4, the packet is prepared undated and recordDates is
        // skipped, so Info gets no revision label either.
        const std::optional<std::string> now =
            job_.standards.pdfaPart != 4 ? std::optional(QUFormatPDFDate()) : std::nullopt;
        {
            const Draft::Aside aside(job_.draft.get());
            packet_ = QabDocPrepareXMPForSave(doc_, now);
            // Read together with the packet, so that the count describes the edits that the packet
            // contains.
            packetEdits_ = xmpOf(doc_).edits();
        }
        makeStringsDirect(job_.objects, job_.objects->trailer.info);
        if (now && !leavesInfo) recordDates(doc_, *now, documentFlags_ & QDDocFlagCreatedNew);
        if (packet_) storePacket(doc_, *packet_);
    }
    // Needed on every path, since the number must fit the catalog even when nothing was recorded.
    noteMetadataNumber(doc_->objects);
}

void MetadataUpdate::documentHasMoved() const {
    auto* xmp = doc_->attachments.find<DocumentXmp>();
    if (!xmp) return;
    // If apply noted 3 edits and the host has made a fourth, the counts differ and the document
    // keeps its newer packet. A failure here does not stop agreesWithObjects.
    if (packet_ && xmp->edits() == packetEdits_) attempt([&] { takeSavedXmp(doc_, *xmp, *packet_); });
    attempt([&] { xmp->agreesWithObjects(); });
}

}  // namespace nimbrel
