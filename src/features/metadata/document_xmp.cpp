/*
 * Holds a document's XMP packet and keeps it in line with the metadata stream and the Info
 * dictionary. Access goes through xmpOf, which first has followObjects compare both objects with
 * their state when last noted. The stream's bytes are kept unparsed until packet() is needed, so
 * that simple text searches can do without it. Edits change the packet in memory and are counted
 * and announced; QabDocPrepareXMPForSave gives the text for a save, and takeSavedXmp adopts what
 * was stored. QabDictSetXAPMetadata stands apart and writes a stream straight into a dictionary.
 */
#include "features/metadata/document_xmp.h"

#include <nimbrel/notifications.h>

#include <cstdlib>

#include "document/document.h"
#include "document/info.h"
#include "features/metadata/dates.h"
#include "features/metadata/info_mirror.h"
#include "features/metadata/packet_text.h"
#include "features/metadata/schemas.h"
#include "objects/change_count.h"
#include "support/ascii.h"
#include "support/files/read_watch.h"
#include "support/files/waiting.h"
#include "support/limits.h"
#include "support/text/text.h"

namespace nimbrel {
namespace {

TextPtr textOf(std::string_view utf8) { return makeText(fromUtf8(utf8)); }

/// Returns what `read` finds in the metadata. Threads may ask for it at once.
template <class Read>
auto fromXmpOf(QDDoc doc, Read read) {
    // The result is returned by value, so that using it does not depend on a reference into the
    // record once the lock is gone.
    require(doc != nullptr);
    return waitingUnlocked([&] {
        const std::lock_guard lock(lockOf(doc->objects));
        return read(xmpOf(doc));
    });
}

/// The value as a new text, which is empty on any failure.
TextPtr readProperty(QDDoc doc, std::string_view namespaceUri, std::string_view name) {
    return textOf(valueOr(std::string(), [&] {
        return fromXmpOf(doc, [&](DocumentXmp& xmp) { return xmp.packet().QDXMPGetProperty(namespaceUri, name); });
    }));
}

std::string withDates(std::string_view packet, std::string_view date) {
    XmpPacket dated = XmpPacket::parse(packet).value();
    for (const char* name : {"ModifyDate", "MetadataDate"})
        dated.QDXMPSetProperty(schema::xmp, name, date, ListItems::Split);
    return dated.text();
}

}  // namespace

DocumentXmp::DocumentXmp(QDDoc doc) : doc_(doc) {
    agreesWithObjects();
    const auto stream = QabDocGetMetadataStream(doc->objects);
    const auto data = stream ? readStream(*stream, limit::xmpBytes) : std::nullopt;
    // Stands before the tests below, so that an incomplete read is not taken for a stream that is
    // missing or unreadable.
    requireComplete();
    if (!stream) return;
    if (data) streamData_ = asText(*data);
    // Until it has been parsed. Only a blank stream is known to hold nothing worth keeping.
    standsInForStream_ = !data || streamData_.find_first_not_of(" \t\r\n") != std::string::npos;
}

DocumentXmp::ObjectState DocumentXmp::streamNow() const {
    const QabObj stream = get(catalogOf(doc_), atom::Metadata);
    return {ObjKey(stream), lastChangeOf(stream)};
}

DocumentXmp::ObjectState DocumentXmp::infoNow() const {
    const QabObj info = existingInfoDict(doc_);
    return {ObjKey(info), lastChangeOf(info)};
}

void DocumentXmp::followObjects() {
    // Another or altered stream replaces everything held here, unsaved edits included. The new
    // record notes Info as well, so nothing is mirrored then.
    if (streamNow() != stream_) {
        *this = DocumentXmp(doc_);
    } else if (infoNow() != info_) {
        // Compares with the entries noted last, so it must run before agreesWithObjects overwrites
        // them.
        edits_ += mirrorChangedInfo(doc_, *this, infoEntries_);
        agreesWithObjects();
    }
}

void DocumentXmp::agreesWithObjects() {
    stream_ = streamNow();
    info_ = infoNow();
    infoEntries_ = pairsOf(existingInfoDict(doc_));
    standards_.reset();
}

void DocumentXmp::wasStored() {
    edits_ = 0;
    agreesWithObjects();
}

// Once there is a packet the bytes are gone, so this says yes to anything; only a no is certain.
bool DocumentXmp::mayContain(std::string_view text) const { return packet_ || streamContains(text); }
bool DocumentXmp::streamContains(std::string_view text) const { return contains(streamData_, text); }

XmpPacket& DocumentXmp::packet() {
    if (packet_) return *packet_;
    if (auto own = XmpPacket::parse(findPacket(streamData_).value_or(""))) {
        own->QDXMPRepairRights();
        replacePacket(std::move(*own));
        supersedeStream();
    } else {
        // The stream is not superseded on this path: if it holds something that could not be
        // parsed, standsInForStream_ stays set and a save gets no packet to put in its place.
        auto built = XmpPacket::parse(QabDocBuildXMPPacket(doc_, streamData_));
        require(built.has_value(), error::XmpCannotCreate);
        replacePacket(std::move(*built));
    }
    return *packet_;
}

void DocumentXmp::replacePacket(XmpPacket packet) {
    requireComplete();
    packet_ = std::move(packet);
    // Swapping frees the memory, which clear() need not do.
    std::string().swap(streamData_);
    standards_.reset();
}

const ClaimedStandards& DocumentXmp::standards() {
    if (standards_) return *standards_;
    constexpr std::string_view pdfXKey = "GTS_PDFXVersion";
    ClaimedStandards claimed;
    // The packet is parsed only if the raw bytes or Info give reason to, and the answer is kept
    // until standards_ is reset.
    if (mayContain(pdfXKey) || has(existingInfoDict(doc_), atomOf(pdfXKey))) {
        const std::string& text = packet().text();
        claimed.pdfX =
            contains(text, pdfXKey) && (contains(text, schema::pdfx.uri) || contains(text, schema::pdfxid.uri));
    }
    if (mayContain(schema::pdfaid.uri)) {
        const auto number = [&](std::string_view name) {
            return int32_t(std::strtol(packet().QDXMPGetProperty(schema::pdfaid.uri, name).c_str(), nullptr, 10));
        };
        claimed.pdfaPart = number("part");
        claimed.pdfaRevision = number("rev");
    }
    return standards_.emplace(claimed);
}

ListItems DocumentXmp::listItems() const {
    return QabDocGetFlags(doc_->objects) & QDDocFlagWholeXMPItems ? ListItems::Whole : ListItems::Split;
}

// Neither counts the edit nor gives notice of it; the caller has to see to both.
void DocumentXmp::setProperty(XmlNamespace space, std::string_view name, std::string_view value) {
    standards_.reset();
    packet().QDXMPSetProperty(space, name, value, listItems());
}

bool DocumentXmp::mergeKeywords() { return packet().QDXMPMergeKeywords(listItems()); }

TextPtr DocumentXmp::noteChange() {
    ++edits_;
    return textOf(packet().text());
}

void DocumentXmp::announceChange() {
    const TextPtr text = noteChange();
    QabDocSetDirty(doc_->objects, true);
    Notify_PDDocXAPMetadataDidChange(doc_, text.get());
}

DocumentXmp& xmpOf(QDDoc doc) {
    require(doc != nullptr);
    DocumentXmp& xmp = doc->attachments.obtain<DocumentXmp>(doc);
    // May drop or replace the packet, so a reference from packet() must not be kept across a call
    // of xmpOf.
    xmp.followObjects();
    return xmp;
}

bool claimsPdfX(QDDoc doc) {
    return doc && valueOr(false, [&] { return fromXmpOf(doc, [](DocumentXmp& xmp) { return xmp.standards().pdfX; }); });
}

// Saving

std::optional<std::string> QabDocPrepareXMPForSave(QDDoc doc, const std::optional<std::string>& pdfDate) {
    DocumentXmp& xmp = xmpOf(doc);
    // Makes the packet now, so that a failure can be sorted: a passing one or a missing library is
    // thrown, while others yield no packet and let the save go on.
    const QUErrorCode failure = attempt([&] { xmp.packet(); });
    require(!isPassing(failure) && failure != error::LibraryMissing, failure);
    // A document is worth saving even when no packet can be made for it.
    if (failure != 0 || xmp.standsInForStream()) return std::nullopt;
    std::string text = xmp.packet().text();
    // The text is assigned only when dating succeeds; otherwise the undated packet is returned.
    if (pdfDate) attempt([&] { text = withDates(text, QabPDFDateToXMPDate(*pdfDate)); });
    return text;
}

void takeSavedXmp(QDDoc doc, DocumentXmp& xmp, std::string_view packet) {
    xmp.replacePacket(XmpPacket::parse(packet).value());
    // Notes the objects as they are after the save, or followObjects would take the stored stream
    // for an outside change and read it again.
    xmp.wasStored();
    Notify_PDDocXAPMetadataDidChange(doc, textOf(xmp.packet().text()).get());
}

}  // namespace nimbrel

using namespace nimbrel;

QUText QDDocGetXAPMetadata(QDDoc doc) {
    return guarded([&] { return fromXmpOf(doc, [](DocumentXmp& xmp) { return textOf(xmp.packet().text()); }); });
}

void QDDocSetXAPMetadata(QDDoc doc, QUText packet) {
    if (!doc || !packet) return;
    guarded([&] {
        // Parsed first, so that a bad packet leaves the metadata as it was.
        auto parsed = XmpPacket::parse(utf8Of(packet));
        require(parsed.has_value(), error::NotXmp);
        DocumentXmp& xmp = xmpOf(doc);
        xmp.replacePacket(std::move(*parsed));
        xmp.supersedeStream();
        xmp.announceChange();
    });
}

QUText QDDocGetXAPMetadataProperty(QDDoc doc, QUText namespaceUri, QUText name) {
    return guarded(
        [&] { return namespaceUri && name ? readProperty(doc, utf8Of(namespaceUri), utf8Of(name)) : textOf(""); });
}

void QDDocSetXAPMetadataProperty(QDDoc doc, QUText namespaceUri, QUText prefix, QUText name, QUText value) {
    guarded([&] {
        DocumentXmp& xmp = xmpOf(doc);
        if (!namespaceUri || !prefix || !name) return;
        xmp.setProperty({utf8Of(namespaceUri), utf8Of(prefix)}, utf8Of(name), value ? utf8Of(value) : "");
        xmp.supersedeStream();
        xmp.announceChange();
    });
}

void QDDocMergeXAPKeywords(QDDoc doc) {
    attempt([&] {
        // Announced only when the merge returns true. The error code from attempt is dropped, so
        // callers do not learn of a failure.
        if (xmpOf(doc).mergeKeywords()) xmpOf(doc).announceChange();
    });
}

QUText QDDocGetMergedXAPKeywords(QDDoc doc) {
    QDDocMergeXAPKeywords(doc);
    return guarded([&] { return readProperty(doc, schema::pdf.uri, "Keywords"); });
}

void QabDictSetXAPMetadata(QabObj dict, QUText packet) {
    guarded([&] {
        const QabDoc objects = QabObjGetDocOrNull(dict);
        const QDDoc owner = QabDocGetClientDoc(objects);
        // An object that belongs to no QDDoc has no permissions to ask for and is let through.
        require(!owner || QDDocCanModifyPages(owner), error::NotPermitted);
        const std::string text = packet ? utf8Of(packet) : "";
        if (!isDictOrStream(dict) || !QDXMPValidate(text)) return;

        const std::string wrapped = QabXMPWrapPacket(text, PacketAccess::ReadOnly);
        const QabObj entries =
            makeDict(objects, {{atom::Type, makeName(atom::Metadata)}, {atom::Subtype, makeName("XML"_atom)}});
        // On the catalog this puts in a new stream, which the next xmpOf notices and reads.
        QabDictPut(dict, atom::Metadata, makeStream(objects, asBytes(wrapped), entries));
    });
}
