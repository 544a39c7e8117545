#include "features/metadata/info_mirror.h"

#include "document/document.h"
#include "document/info.h"
#include "support/atoms.h"
#include "support/format.h"
#include "support/format_tokens.h"

namespace nimbrel {
namespace {

using Value = MirroredProperty::Value;

/// Writes what may not stand in an XML name as U+2182 and four hexadecimal digits.
std::string escapedXmlName(std::string_view key) {
    std::string name;
    for (const char c : key) {
        const bool mayStart = c == '_' || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || uint8_t(c) >= 0x80;
        const bool mayFollow = (c >= '0' && c <= '9') || c == '.' || c == '-';
        if (mayStart || (mayFollow && !name.empty()))
            name += c;
        else
            name += formatted("\u2182%04X", c);
    }
    return name;
}

MirroredProperty dublinCore(const char* name) { return {token::dcNamespace, "dc", name}; }
MirroredProperty pdfSchema(const char* name, Value value = Value::Text) {
    return {token::pdfNamespace, "pdf", name, value};
}
MirroredProperty xmpBasic(const char* name, Value value = Value::Text) {
    return {token::xmpNamespace, "xmp", name, value};
}

}  // namespace

std::vector<MirroredProperty> propertiesMirroring(QDDoc doc, QUAtom infoKey) {
    const std::string_view key = atomName(infoKey);
    if (key == "Title") return {dublinCore("title")};
    if (key == "Author") return {dublinCore("creator")};
    if (key == "Subject") return {dublinCore("description")};
    if (key == "Keywords") return {dublinCore("subject"), pdfSchema("Keywords")};
    if (key == "Producer") return {pdfSchema("Producer")};
    if (key == "Creator") return {xmpBasic("CreatorTool")};
    if (key == "CreationDate") return {xmpBasic("CreateDate", Value::Date)};
    if (key == "ModDate") return {xmpBasic("ModifyDate", Value::Date)};
    if (key == "Trapped") return {pdfSchema("Trapped", Value::Unknown)};
    if (QDDocHasPDFAOutputIntent(doc) && QabDocGetVersion(doc->objects).major < 2) return {};
    return {{token::pdfxNamespace, "pdfx", escapedXmlName(key)}};
}

}  // namespace nimbrel

using namespace nimbrel;

void QDDocSetInfo(QDDoc doc, const char* key, const char* value, int32_t length) {
    guarded([&] {
        require(key && (!value || length >= 0));
        const std::string_view text = value ? std::string_view(value, length) : "";
        const QabObj info = obtainInfoDict(doc);
        if (getString(info, atomOf(key)) == text) return;
        QabDictPut(info, atomOf(key), makeString(doc->objects, text));
    });
}
