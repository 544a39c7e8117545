#include "edit/parse/type3_resources.h"

#include "content/interpreter/content_reader.h"
#include "content/interpreter/inline_image.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "objects/document.h"

namespace nimbrel {
namespace {

/// The kind of resource that an operator names; 0 for one that names none.
QUAtom categoryOf(std::string_view keyword) {
    constexpr std::pair<std::string_view, QUAtom> categories[] = {
        {"Tf", atom::Font},       {"Do", atom::XObject},  {"gs", atom::ExtGState}, {"cs", atom::ColorSpace},
        {"CS", atom::ColorSpace}, {"scn", atom::Pattern}, {"SCN", atom::Pattern},  {"sh", atom::Shading}};
    const auto found = std::ranges::find(categories, keyword, &std::pair<std::string_view, QUAtom>::first);
    return found == std::end(categories) ? 0 : found->second;
}

/// Takes over the resources that a glyph procedure names.
void collectResources(QabObj procedure, QabObj source, QabObj& collected) {
    ContentReader content(procedure);
    std::string operand;
    for (ContentToken token; (token = content.next()).kind != ContentToken::Kind::End;) {
        if (token.kind == ContentToken::Kind::Name) operand = token.text.substr(1);
        if (token.kind != ContentToken::Kind::Keyword) continue;
        if (token.text == "BI") skipToEndOfImage(content);
        const QUAtom category = categoryOf(token.text);
        const QUAtom name = category ? atomOf(operand) : 0;
        const QabObj resource = get(get(source, category), name);
        if (isNull(resource)) continue;

        const QabDoc doc = QabObjGetDoc(procedure);
        if (isNull(collected)) collected = makeDict(doc);
        if (!has(collected, category)) QabDictPut(collected, category, makeDict(doc));
        QabDictPut(get(collected, category), name, QabObjCopyDirect(doc, resource));
    }
}

}  // namespace

void QDEParserType3Resources(QabObj font, QabObj pageResources) {
    if (getName(font, atom::Subtype) != atom::Type3 || has(font, atom::Resources)) return;
    const KeepDirtyState unchanged(QabObjGetDoc(font));
    QabObj collected = nullObj;
    attempt([&] {
        for (const DictPair& glyph : pairsOf(get(font, atom::CharProcs)))
            collectResources(glyph.value, pageResources, collected);
    });
    if (!isNull(collected)) QabDictPut(font, atom::Resources, collected);
}

}  // namespace nimbrel
