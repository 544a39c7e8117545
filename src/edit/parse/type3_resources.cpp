#include "edit/parse/type3_resources.h"

#include <unordered_map>

#include "content/interpreter/content_reader.h"
#include "content/interpreter/inline_image.h"
#include "document/document.h"
#include "document/entries.h"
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

/// The Type 3 fonts of a document that pages have used, and whether their glyphs take resources from the page. Each
/// page may then have to add some.
struct BorrowingFonts {
    std::unordered_map<ObjKey, bool> borrows;

    void objectsRenumbered(const ObjectRenumbering&) { borrows.clear(); }
};

/// Gives the font the resources that a glyph procedure names, as far as it lacks them. Returns whether there are any.
bool completeResources(QabObj font, QabObj procedure, QabObj pageResources) {
    const QabDoc doc = QabObjGetDoc(font);
    bool namesResources = false;
    std::string operand;
    ContentReader content(procedure);
    for (ContentToken token; (token = content.next()).kind != ContentToken::Kind::End;) {
        if (token.kind == ContentToken::Kind::Name) operand = token.text.substr(1);
        if (token.kind != ContentToken::Kind::Keyword) continue;
        if (token.text == "BI") skipToEndOfImage(content);
        const QUAtom category = categoryOf(token.text);
        if (category == 0) continue;
        namesResources = true;
        const QUAtom name = atomOf(operand);
        const QabObj resource = get(get(pageResources, category), name);
        if (isNull(resource) || has(get(get(font, atom::Resources), category), name)) continue;
        QabDictPut(obtainDict(obtainDict(font, atom::Resources), category), name, QabObjCopyDirect(doc, resource));
    }
    return namesResources;
}

}  // namespace

void QDEParserType3Resources(QabObj font, QabObj pageResources) {
    if (getName(font, atom::Subtype) != atom::Type3) return;
    const QDDoc doc = QDDocFromQabDoc(QabObjGetDoc(font));
    if (!doc) return;
    auto& fonts = doc->attachments.obtain<BorrowingFonts>().borrows;
    const auto [borrows, isNew] = fonts.try_emplace(ObjKey(font), !has(font, atom::Resources));
    if (!borrows->second) return;

    const KeepDirtyState unchanged(doc->objects);
    borrows->second = false;
    for (const DictPair& glyph : pairsOf(get(font, atom::CharProcs)))
        borrows->second |= valueOr(false, [&] { return completeResources(font, glyph.value, pageResources); });
}

}  // namespace nimbrel
