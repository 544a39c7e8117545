/*
 * Treats XMP packets as plain text, so that even data that no XML parser accepts can be searched.
 * Finding walks from tag to tag and compares names. Building turns entries of the Info dictionary
 * into escaped strings, these into property lines, and the lines into one rdf:Description per
 * schema, all joined inside rdf:RDF; from the old stream it takes over just the PDF/A
 * identification. Wrapping adds the xpacket lines as a separate last step. The functions keep no
 * state between calls.
 */
#include "features/metadata/packet_text.h"

#include "document/document.h"
#include "document/info.h"
#include "features/metadata/dates.h"
#include "features/metadata/schemas.h"
#include "support/ascii.h"
#include "support/format.h"
#include "support/text/text.h"

namespace nimbrel {
namespace {

constexpr size_t notFound = std::string_view::npos;
constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
constexpr std::string_view beginLine = "<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\r\n";

/// The name of the tag that starts at `start`, with its prefix and with the slash of an end tag.
std::string_view tagNameAt(std::string_view text, size_t start) {
    // The position must be that of a '<'. The end tag of x:xmpmeta gives /x:xmpmeta, the form that
    // findPacket compares with.
    const std::string_view rest = text.substr(start + 1);
    return rest.substr(0, rest.find_first_of(" \t\r\n<>"));
}

/// The next tag from `start` on that is not inside a comment.
size_t findTag(std::string_view text, size_t start) {
    // The search goes on behind a comment's closing mark. If that is missing, the inner find gives
    // notFound, the outer one then finds nothing either, and the loop ends.
    start = text.find('<', start);
    while (start != notFound && text.substr(start).starts_with("<!--")) start = text.find('<', text.find("-->", start));
    return start;
}

bool startsPacket(std::string_view tagName) {
    const size_t colon = tagName.find(':');
    const std::string_view local = colon == notFound ? tagName : tagName.substr(colon + 1);
    return local == "xmpmeta" || local == "xapmeta" || local == "RDF";
}

// Forbidden characters go first, and each character is then escaped once, so the ampersand of an
// entity just written is not escaped again. The bytes of longer UTF-8 sequences match no case and
// pass through.
std::string QabXMLEscape(std::string_view text) {
    std::string escaped;
    for (const char c : withoutForbiddenCharacters(text)) {
        switch (c) {
            case '<': escaped += "&lt;"; break;
            case '>': escaped += "&gt;"; break;
            case '&': escaped += "&amp;"; break;
            case '"': escaped += "&quot;"; break;
            case '\'': escaped += "&apos;"; break;
            default: escaped += c;
        }
    }
    return escaped;
}

/// Empty for anything but a string.
std::string QabInfoStringToXMP(QabObj value) {
    return QabXMLEscape(toUtf8(decodePdfText(asString(value).value_or("")).unicode));
}

// An empty result makes property leave the line out.
std::string dateToXmp(QabObj value) { return QabXMLEscape(QabPDFDateToXMPDate(asString(value).value_or(""))); }

std::string QabDocMakeUUID(QUFile file) {
    std::string uuid = "uuid:";
    size_t written = 0;
    for (const uint8_t byte : makeFileID(file)) {
        // Hyphens precede the bytes with index 4, 6, 8 and 10, so sixteen bytes come out in groups
        // of 8, 4, 4, 4 and 12 digits.
        if (written == 4 || written == 6 || written == 8 || written == 10) uuid += '-';
        uuid += formatted("%02x", byte);
        ++written;
    }
    return uuid;
}

struct PdfAId {
    std::string part;
    std::string conformance;
};

/// The first of `choices` that stands soon after `tag`.
std::string letterAfter(std::string_view text, std::string_view tag, std::string_view choices) {
    constexpr size_t reach = 10;  // given
    // Only the first occurrence of the tag counts. The reach leaves room for white space: if a
    // space and a 2 follow the tag, the space is skipped and 2 returned. A missing tag leads to an
    // empty result.
    const size_t start = text.find(tag);
    const std::string_view near = start == notFound ? "" : text.substr(start + tag.size(), reach);
    const size_t found = near.find_first_of(choices);
    return found == notFound ? "" : std::string(1, near[found]);
}

/// Searches the text, since the packet may not be well-formed. The attribute form is not recognised.
std::optional<PdfAId> QabDocFindPDFAId(std::string_view streamData) {
    const PdfAId id{letterAfter(streamData, "<pdfaid:part>", "123456789"),
                    letterAfter(streamData, "<pdfaid:conformance>", "ABU")};
    // All three must be present, so pdfaBlock writes both properties or nothing.
    const bool complete = contains(streamData, schema::pdfaid.uri) && !id.part.empty() && !id.conformance.empty();
    return complete ? std::optional(id) : std::nullopt;
}

/// The line of a simple property; nothing for an empty value.
std::string property(const char* name, const std::string& value) {
    // The value goes in as it is, so it must be escaped already. It passes as a C string, which a
    // null character would cut short; QabXMLEscape has turned those into spaces.
    return value.empty() ? "" : formatted("    <%s>%s</%s>\r\n", name, value.c_str(), name);
}

/// The lines of an array with one item; nothing for an empty value.
std::string arrayProperty(const char* name, const char* container, const std::string& value, int indent) {
    if (value.empty()) return "";
    // The single item of an Alt is its default language. Other containers get no xml:lang.
    const char* language = std::string_view(container) == "Alt" ? " xml:lang=\"x-default\"" : "";
    const std::string margin(indent, ' ');
    return formatted("    <%s>\r\n", name) + margin + formatted("<rdf:%s>\r\n", container) + margin +
           formatted("    <rdf:li%s>%s</rdf:li>\r\n", language, value.c_str()) + margin +
           formatted("</rdf:%s>\r\n    </%s>\r\n", container, name);
}

// Declares the namespace on the description itself, so the names in the properties must use the
// prefix that the space carries.
std::string description(XmlNamespace space, const std::string& properties) {
    return "<rdf:Description rdf:about=\"\"\r\n    xmlns:" + std::string(space.prefix) + "=\"" +
           std::string(space.uri) + "\">\r\n" + properties + "</rdf:Description>\r\n";
}

std::string pdfaBlock(std::string_view streamData) {
    const auto id = QabDocFindPDFAId(streamData);
    if (!id) return "";
    return description(schema::pdfaid,
                       property("pdfaid:part", id->part) + property("pdfaid:conformance", id->conformance));
}

// Keywords go into pdf:Keywords alone; dublinCoreBlock writes no dc:subject.
std::string pdfBlock(QabObj info) {
    const std::string properties = property("pdf:Producer", QabInfoStringToXMP(get(info, "Producer"_atom))) +
                                   property("pdf:Keywords", QabInfoStringToXMP(get(info, "Keywords"_atom)));
    return properties.empty() ? "" : description(schema::pdf, properties);
}

std::string xmpBlock(QabObj info) {
    const std::string tool = property("xmp:CreatorTool", QabInfoStringToXMP(get(info, atom::Creator)));
    const QabObj created = get(info, atom::CreationDate), modified = get(info, atom::ModDate);
    // The tool counts by its text, the dates by their type. A date string that converts to nothing
    // still yields the description, without that line.
    if (tool.empty() && !isString(created) && !isString(modified)) return "";
    return description(schema::xmp, tool + property("xmp:CreateDate", dateToXmp(created)) +
                                        property("xmp:ModifyDate", dateToXmp(modified)));
}

std::string dublinCoreBlock(QabObj info) {
    const std::string properties =
        arrayProperty("dc:title", "Alt", QabInfoStringToXMP(get(info, atom::Title)), 8) +
        arrayProperty("dc:creator", "Seq", QabInfoStringToXMP(get(info, "Author"_atom)), 8) +
        arrayProperty("dc:description", "Alt", QabInfoStringToXMP(get(info, "Subject"_atom)), 4);
    // The format says nothing about Info, so it does not bring about a block on its own.
    return properties.empty() ? "" : description(schema::dc, property("dc:format", "application/pdf") + properties);
}

// Does not depend on Info, so a built packet has at least this description.
std::string mediaManagementBlock(QDDoc doc) {
    return description(schema::xmpMM, property("xmpMM:DocumentID", QabDocMakeUUID(doc->file)) +
                                          property("xmpMM:InstanceID", QabDocMakeUUID(nullptr)));
}

std::string pdfxBlocks(QabObj info) {
    const QabObj entry = get(info, "GTS_PDFXVersion"_atom);
    if (!isString(entry)) return "";
    const std::string version = QabInfoStringToXMP(entry);
    return description(schema::pdfx, property("pdfx:GTS_PDFXVersion", version)) +
           description(schema::pdfxid, property("pdfxid:GTS_PDFXVersion", version));
}

/// A byte-order mark and an XML declaration may only stand at the very start of a document.
std::string_view withoutDeclaration(std::string_view packet) {
    // The mark has to go first, or the declaration would not be seen at position 0. The test for
    // '<' also keeps tagNameAt from cutting past the end of an empty packet.
    if (packet.starts_with(byteOrderMark)) packet.remove_prefix(byteOrderMark.size());
    const size_t end = packet.starts_with('<') && tagNameAt(packet, 0) == "?xml" ? packet.find("?>") : notFound;
    return end == notFound ? packet : packet.substr(end + 2);
}

}  // namespace

std::optional<std::string_view> findPacket(std::string_view streamData) {
    size_t start = findTag(streamData, 0);
    while (start != notFound && !startsPacket(tagNameAt(streamData, start))) start = findTag(streamData, start + 1);
    if (start == notFound) return std::nullopt;

    // The end tag must repeat the start tag's prefix, and the first match ends the packet. Without
    // one, end stays notFound through the search for '>' as well, so a truncated packet gives
    // nothing.
    const std::string endName = '/' + std::string(tagNameAt(streamData, start));
    size_t end = start;
    while (end != notFound && tagNameAt(streamData, end) != endName) end = findTag(streamData, end + 1);
    end = streamData.find('>', end);
    return end == notFound ? std::nullopt : std::optional(streamData.substr(start, end + 1 - start));
}

std::string QabDocBuildXMPPacket(QDDoc doc, std::string_view streamData) {
    const QabObj info = existingInfoDict(doc);
    const std::string header =
        formatted("<x:xmpmeta xmlns:x=\"%s\" x:xmptk=\"Nimbrel Library\">\r\n", token::xmpMetaNamespace) +
        formatted("<rdf:RDF xmlns:rdf=\"%s\">\r\n", token::rdfNamespace);
    // Blocks with nothing to say are empty strings and vanish here.
    return header + pdfaBlock(streamData) + pdfBlock(info) + xmpBlock(info) + dublinCoreBlock(info) +
           mediaManagementBlock(doc) + pdfxBlocks(info) + "</rdf:RDF>\r\n</x:xmpmeta>\r\n";
}

std::string QabXMPWrapPacket(std::string_view packet, PacketAccess access) {
    // A packet that has its instructions is returned unchanged, and access then has no effect.
    if (contains(packet, "<?xpacket begin")) return std::string(packet);
    const char* endLine = access == PacketAccess::ReadOnly ? "<?xpacket end=\"r\"?>" : "<?xpacket end=\"w\"?>";
    return std::string(beginLine).append(withoutDeclaration(packet)).append("\r\n").append(endLine);
}

std::string withoutForbiddenCharacters(std::string_view text) {
    // Each unit is replaced by one space. Surrogates lie below 0xFFFE and pass through. U+0005
    // becomes a space too, so a list must be split at it before it comes here.
    std::u16string units = fromUtf8(text);
    for (char16_t& unit : units)
        if ((unit < ' ' && unit != '\t' && unit != '\n' && unit != '\r') || unit >= 0xFFFE) unit = ' ';
    return toUtf8(units);
}

}  // namespace nimbrel
