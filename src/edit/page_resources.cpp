#include "edit/page_resources.h"

#include <set>

#include "content/interpreter/content_reader.h"
#include "content/interpreter/inline_image.h"
#include "document/document.h"
#include "document/entries.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "edit/resources/colour_space.h"
#include "fonts/font_record.h"
#include "objects/copy.h"
#include "objects/cross_copy.h"
#include "objects/marks.h"
#include "support/call_bounds.h"
#include "support/files/read_watch.h"

namespace nimbrel {
namespace {

/// The kind of resource that an operator names; 0 for one that names none.
QUAtom categoryOf(std::string_view keyword) {
    constexpr std::pair<std::string_view, QUAtom> categories[] = {
        {"Tf", atom::Font},       {"Do", atom::XObject},  {"gs", atom::ExtGState}, {"cs", atom::ColorSpace},
        {"CS", atom::ColorSpace}, {"scn", atom::Pattern}, {"SCN", atom::Pattern},  {"sh", atom::Shading}};
    if (keyword == "BDC" || keyword == "DP") return "Properties"_atom;
    const auto found = std::ranges::find(categories, keyword, &std::pair<std::string_view, QUAtom>::first);
    return found == std::end(categories) ? 0 : found->second;
}

/// By category.
using ResourceNames = std::set<std::pair<QUAtom, QUAtom>>;

/// What follows damage is not drawn, and so left out.
void addNamesIn(QabObj contents, ResourceNames& names) {
    const QUErrorCode failure = attempt([&] {
        std::string operand;  // The last name, with its solidus, if it comes before the present operator.
        ContentReader content(contents);
        const auto read = [&] {
            ContentToken token = content.next();
            if (token.kind == ContentToken::Kind::Name) operand = token.text;
            return token;
        };
        const auto add = [&](QUAtom category) {
            if (category == 0 || operand.empty()) return;
            // The resources that it stands for may be on a page that nobody has read yet.
            const QUAtom name = atomOf(operand.substr(1));
            const bool isSpace = category == atom::ColorSpace && (isDeviceFamily(name) || name == atom::Pattern);
            if (!isSpace) names.emplace(category, name);
        };
        for (ContentToken token; (token = read()).kind != ContentToken::Kind::End;) {
            if (token.kind != ContentToken::Kind::Keyword) continue;
            add(categoryOf(token.text));
            operand.clear();
            if (token.text != "BI") continue;
            // Only the colour space of an inline image can have a name among the resources.
            for (bool isSpace = false; (token = read()).kind != ContentToken::Kind::End && !token.isKeyword("ID");) {
                const bool isName = token.kind == ContentToken::Kind::Name;
                if (isName && isSpace && operand != "/G" && operand != "/RGB" && operand != "/CMYK")
                    add(atom::ColorSpace);
                isSpace = isName && !isSpace && (operand == "/CS" || operand == "/ColorSpace");
            }
            operand.clear();
            skipToEndOfImage(content);
        }
    });
    require(!isPassing(failure), failure);
}

/// Those that a form names, or the glyphs of a font.
ResourceNames namesIn(QabObj borrower) {
    ResourceNames names;
    if (isStream(borrower)) addNamesIn(borrower, names);
    for (const DictPair& glyph : pairsOf(get(borrower, atom::CharProcs))) addNamesIn(glyph.value, names);
    return names;
}

/// Most Type 3 fonts use no resources, and every page that shows one has to know.
bool usesResources(QabObj font) {
    return QDFontFromQabObj(font)->usesResources.get([&] { return !namesIn(font).empty(); });
}

class Lending {
public:
    explicit Lending(std::vector<QabObj> lenders, CopyTable* copies = nullptr)
        : lenders_(std::move(lenders)), copies_(copies) {}

    /// To a resource, or to an appearance.
    void lendTo(QabObj resource) { waiting_.push_back(resource); }
    void lendToAll(QabObj resources) {
        for (const QUAtom category : {atom::XObject, atom::Pattern, atom::Font, atom::ExtGState})
            for (const DictPair& entry : pairsOf(get(resources, category))) lendTo(entry.value);
    }

    void finish() {
        const LossWatch losses;
        std::vector<std::pair<QabObj, TemporaryObj>> heirs;
        while (!waiting_.empty()) {
            const QabObj heir = borrowerIn(waiting_.back());
            waiting_.pop_back();
            if (isNull(heir) || !met_.insert(heir)) continue;
            ResourceNames names = namesIn(heir);
            if (isStream(heir))
                for (const QUAtom space : {atom::DefaultGray, atom::DefaultRGB, "DefaultCMYK"_atom})
                    names.emplace(atom::ColorSpace, space);
            const QabDoc doc = QabObjGetDoc(heir);
            TemporaryObj own(makeDict(doc));
            for (const auto& [category, name] : names)
                if (const QabObj lent = find(heir, category, name); !isNull(lent))
                    QabDictPut(obtainDict(own, category), name, storable(lent, doc));
            lendToAll(own);
            heirs.emplace_back(heir, std::move(own));
        }
        losses.check();
        // Entries that are there are replaced without taking memory. So all get theirs, or go on to borrow.
        for (const auto& [heir, own] : heirs)
            if (!has(heir, atom::Resources)) QabDictPut(heir, atom::Resources, makeInt(0));
        for (auto& [heir, own] : heirs) QabDictPut(heir, atom::Resources, own.release());
    }

private:
    QabObj find(QabObj heir, QUAtom category, QUAtom name) const {
        for (size_t i = lenders_.size(); i-- > 0;)
            if (const QabObj found = get(get(lenders_[i], category), name); !isNull(found)) return found;
        return isStream(heir) ? nullObj : findOnPages(heir, category, name);
    }

    /// Pages that show a font may each have only what their own text draws.
    static QabObj findOnPages(QabObj font, QUAtom category, QUAtom name) {
        const QDDoc doc = QDDocFromQabDoc(QabObjGetDoc(font));
        for (int32_t number = 0; doc && number < QDDocGetNumPages(doc); ++number) {
            checkTime();
            const QabObj resources = QDDictGetInherited(QDDocGetPageObjByNum(doc, number), atom::Resources);
            const QabObj found = get(get(resources, category), name);
            const auto isFont = [&](const DictPair& entry) { return ObjKey(entry.value) == ObjKey(font); };
            if (!isNull(found) && std::ranges::any_of(pairsOf(get(resources, atom::Font)), isFont)) return found;
        }
        return nullObj;
    }

    QabObj storable(QabObj resource, QabDoc doc) {
        const QabDoc owner = QabObjGetDocOrNull(resource);
        const bool isThere = !owner || owner == doc;
        // What borrows as well gets resources too. For a copy it is copied, since other pages may draw the old one.
        const bool isShared = isThere && (!copies_ || isNull(borrowerIn(resource)));
        return isShared ? QabObjCopyDirect(doc, resource) : QabCopyTblLookup(*copies_, resource, doc);
    }

    const std::vector<QabObj> lenders_;
    CopyTable* const copies_;
    std::vector<QabObj> waiting_;
    VisitedSet met_;
};

}  // namespace

QabObj borrowerIn(QabObj resource) {
    const QabObj group = get(get(resource, atom::SMask), atom::G);
    const QabObj drawn = isNull(group) ? resource : group;
    if (getDict(drawn, atom::Resources)) return nullObj;
    const auto subtype = getName(drawn, atom::Subtype);
    const bool draws = isStream(drawn) ? subtype != atom::Image && subtype != atom::PS
                                       : subtype == atom::Type3 && usesResources(drawn);
    return draws ? drawn : nullObj;
}

void giveBorrowedResources(QabObj resource, const std::vector<QabObj>& lenders, CopyTable* copies) {
    Lending lending(lenders, copies);
    lending.lendTo(resource);
    lending.finish();
}

void handDownResources(QabObj owner, QabObj newResources) {
    const LossWatch losses;
    const QabObj resources = QDDictGetInherited(owner, atom::Resources);
    losses.check();
    Lending lending({resources});
    lending.lendToAll(newResources);
    for (const QabObj annot : elementsOf(get(owner, atom::Annots)))
        for (const auto& [name, appearance] : pairsOf(get(annot, atom::AP))) {
            lending.lendTo(appearance);
            if (isDict(appearance))
                for (const auto& [state, stream] : pairsOf(appearance)) lending.lendTo(stream);
        }
    lending.finish();
}

}  // namespace nimbrel
