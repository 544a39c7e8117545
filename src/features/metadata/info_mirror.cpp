#include "features/metadata/info_mirror.h"

#include <nimbrel/notifications.h>

#include "document/document.h"
#include "document/info.h"
#include "features/metadata/dates.h"
#include "features/metadata/schemas.h"
#include "objects/marks.h"
#include "support/ascii.h"
#include "support/files/read_watch.h"
#include "support/format.h"
#include "support/limits.h"
#include "support/text/text.h"

namespace nimbrel {
namespace {

struct Property {
    XmlNamespace space;
    std::string name;
    std::string value;
};

/// Writes what may not stand in an XML name as U+2182 and four hexadecimal digits.
std::string escapedXmlName(std::string_view key) {
    std::string name;
    for (const char c : key) {
        const bool mayStart = c == '_' || isAsciiLetter(c) || uint8_t(c) >= 0x80;
        const bool mayFollow = isDigit(c) || c == '.' || c == '-';
        if (mayStart || (mayFollow && !name.empty()))
            name += c;
        else
            name += formatted("\u2182%04X", c);
    }
    return name;
}

/// A PDF/A document before PDF 2.0 may hold no properties of a schema that it does not declare.
bool allowsCustomProperties(QDDoc doc) {
    return !QDDocHasPDFAOutputIntent(doc) || QabDocGetVersion(doc->objects).major >= 2;
}

/// An empty value removes them.
std::vector<Property> propertiesMirroring(DocumentXmp& xmp, QUAtom infoKey, std::string_view value, bool mayAddCustom) {
    const std::string_view key = atomName(infoKey);
    if (key == "CreationDate" || key == "ModDate") {
        const std::string date = QabPDFDateToXMPDate(value);
        if (date.empty() && !value.empty()) return {};
        return {{schema::xmp, key == "ModDate" ? "ModifyDate" : "CreateDate", date}};
    }
    const std::string text = toUtf8(decodePdfText(value).unicode);
    if (key == "Title") return {{schema::dc, "title", text}};
    if (key == "Author") return {{schema::dc, "creator", text}};
    if (key == "Subject") return {{schema::dc, "description", text}};
    if (key == "Keywords") return {{schema::dc, "subject", text}, {schema::pdf, "Keywords", text}};
    if (key == "Producer") return {{schema::pdf, "Producer", text}};
    if (key == "Creator") return {{schema::xmp, "CreatorTool", text}};
    if (key == "Trapped") return {{schema::pdf, "Trapped", "Unknown"}};
    const std::string name = escapedXmlName(key);
    if (!mayAddCustom && !xmp.packet().hasProperty(schema::pdfx.uri, name)) return {};
    return {{schema::pdfx, name, text}};
}

bool isOlderThan(DocumentXmp& xmp, std::string_view infoDate) {
    // The two dates nearly always agree, and seeing that takes no parser.
    const std::string sameDate = QabPDFDateToXMPDate(infoDate);
    if (sameDate.empty() || !xmp.mayContain("ModifyDate")) return false;
    if (xmp.streamContains(":ModifyDate>" + sameDate) || xmp.streamContains(":ModifyDate=\"" + sameDate)) return false;
    return isEarlier(xmp.packet().QDXMPGetProperty(schema::xmp.uri, "ModifyDate"), infoDate);
}

/// Writes one entry, given as a PDF text string, into the properties that repeat it. Returns the changed packet, which
/// the listeners have yet to hear of, or null. Never throws.
TextPtr QDDocSyncInfoKeyToXMP(QDDoc doc, QUAtom key, std::string_view value) {
    TextPtr packet;
    attempt([&] {
        DocumentXmp& xmp = xmpOf(doc);
        // A stream that nobody can parse may still say what the host has just removed.
        xmp.supersedeStream();
        for (const Property& property : propertiesMirroring(xmp, key, value, allowsCustomProperties(doc))) {
            xmp.setProperty(property.space, property.name, property.value);
            packet = xmp.noteChange();
        }
    });
    return packet;
}

/// Writes all strings among `entries` into the properties that repeat them.
void mirror(QDDoc doc, DocumentXmp& xmp, std::span<const DictPair> entries) {
    const bool mayAddCustom = allowsCustomProperties(doc);
    size_t budget = limit::xmpBytes;
    for (const DictPair& entry : entries) {
        // Any number of keys may share one long string.
        const auto value = asString(entry.value);
        if (!value || value->size() > budget) continue;
        budget -= value->size();
        for (const Property& property : propertiesMirroring(xmp, entry.key, *value, mayAddCustom)) {
            const QUErrorCode failure =
                attempt([&] { xmp.setProperty(property.space, property.name, property.value); });
            require(!isPassing(failure), failure);
        }
    }
}

}  // namespace

bool mirrorChangedInfo(QDDoc doc, DocumentXmp& xmp, std::span<const DictPair> before) {
    const TemporaryObj removed(makeString(doc->objects, ""));
    std::unordered_map<QUAtom, QabObj> old;
    for (const DictPair& entry : before) old.emplace(entry.key, entry.value);
    std::vector<DictPair> changed;
    for (const DictPair& entry : pairsOf(existingInfoDict(doc))) {
        const auto known = old.extract(entry.key);
        if (!known || ObjKey(known.mapped()) != ObjKey(entry.value)) changed.push_back(entry);
    }
    for (const auto& [key, value] : old) changed.push_back({key, removed});
    if (changed.empty()) return false;
    xmp.supersedeStream();
    mirror(doc, xmp, changed);
    return true;
}

void QDDocSyncXMPFromInfo(QDDoc doc) {
    attempt([&] {
        DocumentXmp& xmp = xmpOf(doc);
        const QabObj info = existingInfoDict(doc);
        if (!isOlderThan(xmp, getString(info, atom::ModDate).value_or(""))) return;

        const KeepDirtyState unchanged(doc->objects);
        mirror(doc, xmp, pairsOf(info));
        xmp.announceChange();
    });
}

}  // namespace nimbrel

using namespace nimbrel;

void QDDocSetInfo(QDDoc doc, const char* key, const char* value, int32_t length) {
    guarded([&] {
        require(key && (!value || length >= 0));
        const std::string_view text = value ? std::string_view(value, length) : "";
        const QabObj info = obtainInfoDict(doc);
        if (getString(info, atomOf(key)) == text) return;
        const TextPtr packet = QDDocSyncInfoKeyToXMP(doc, atomOf(key), text);
        QabDictPut(info, atomOf(key), makeString(doc->objects, text));
        // An Info dictionary that stands in the trailer itself marks nothing.
        QabDocSetDirty(doc->objects, true);
        if (auto* xmp = doc->attachments.find<DocumentXmp>()) attempt([&] { xmp->agreesWithObjects(); });
        // Now that listeners find the entry changed too.
        if (packet) Notify_PDDocXAPMetadataDidChange(doc, packet.get());
    });
}
