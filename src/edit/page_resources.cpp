#include "edit/page_resources.h"

#include <unordered_map>

#include "content/interpreter/content_reader.h"
#include "content/interpreter/inline_image.h"
#include "document/document.h"
#include "document/entries.h"
#include "objects/copy.h"
#include "objects/document.h"
#include "objects/sources.h"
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

/// Completes the resources of `heir` with those that one of its contents names.
class Lender {
public:
    Lender(QabObj heir, QabObj resources) : heir_(heir), resources_(resources) {}

    /// Returns whether the content names any resources at all.
    bool lendTo(QabObj contents) {
        bool namesAny = false;
        std::string operand;
        ContentReader content(contents);
        for (ContentToken token; (token = content.next()).kind != ContentToken::Kind::End;) {
            if (token.kind == ContentToken::Kind::Name) operand = token.text.substr(1);
            if (token.kind != ContentToken::Kind::Keyword) continue;
            if (token.text == "BI") namesAny |= lendToImage(content);
            const QUAtom category = categoryOf(token.text);
            if (category == 0) continue;
            namesAny = true;
            lend(category, operand);
        }
        return namesAny;
    }

    void lend(QUAtom category, std::string_view name) {
        const std::optional<QabObj> entries = getDict(resources_, category);
        const std::optional<QUAtom> key = entries ? findAtom(name) : std::nullopt;
        const QabObj resource = key ? get(*entries, *key) : nullObj;
        if (isNull(resource) || has(get(get(heir_, atom::Resources), category), *key)) return;
        QabDictPut(obtainDict(obtainDict(heir_, atom::Resources), category), *key,
                   QabObjCopyDirect(QabObjGetDoc(heir_), resource));
    }

private:
    /// Only the colour space of an inline image can have a name among the resources.
    bool lendToImage(ContentReader& content) {
        bool namesAny = false;
        for (ContentToken token; (token = content.next()).kind != ContentToken::Kind::End && !token.isKeyword("ID");) {
            if (token.kind != ContentToken::Kind::Name) continue;
            namesAny = true;
            lend(atom::ColorSpace, token.text.substr(1));
        }
        skipToEndOfImage(content);
        return namesAny;
    }

    QabObj heir_, resources_;
};

class Heirs {
public:
    Heirs(QabObj resources, VisitedSet& finished) : resources_(resources), finished_(finished) {}
    /// After a failure, the next call has to lend them all.
    ~Heirs() {
        if (isComplete_) return;
        for (const QabObj heir : heirs_) attempt([&] { QabDictRemove(heir, atom::Resources); });
    }
    Heirs(const Heirs&) = delete;

    void visitAppearances(QabObj page) {
        for (const QabObj annot : elementsOf(get(page, atom::Annots)))
            for (const auto& [name, appearance] : pairsOf(get(annot, atom::AP))) {
                visit(appearance);
                if (isDict(appearance))
                    for (const auto& [state, stream] : pairsOf(appearance)) visit(stream);
            }
    }

    void visitResources(QabObj resources) {
        for (const auto& [name, xobject] : pairsOf(get(resources, atom::XObject)))
            if (isName(get(xobject, atom::Subtype), atom::Form)) visit(xobject);
        for (const auto& [name, pattern] : pairsOf(get(resources, atom::Pattern))) visit(pattern);
        for (const auto& [name, font] : pairsOf(get(resources, atom::Font)))
            if (!finished_.contains(font)) {
                QDEParserType3Resources(font, resources_);
                finished_.insert(font);
            }
        for (const auto& [name, state] : pairsOf(get(resources, atom::ExtGState)))
            visit(get(get(state, atom::SMask), atom::G));
    }

    void visit(QabObj stream) {
        if (!isStream(stream) || has(stream, atom::Resources)) return;
        heirs_.push_back(stream);
        Lender lender(stream, resources_);
        // What follows damage is not drawn either.
        const QUErrorCode failure = attempt([&] { lender.lendTo(stream); });
        for (const char* name : {"DefaultGray", "DefaultRGB", "DefaultCMYK"}) lender.lend(atom::ColorSpace, name);
        waiting_.push_back(obtainDict(stream, atom::Resources));
        require(!isPassing(failure), failure);
        require(!hasLost(), error::TooComplex);
    }

    void finish() {
        while (!waiting_.empty()) {
            const QabObj resources = waiting_.back();
            waiting_.pop_back();
            visitResources(resources);
        }
        isComplete_ = true;
    }

private:
    const QabObj resources_;
    VisitedSet& finished_;
    std::vector<QabObj> waiting_, heirs_;
    bool isComplete_ = false;
};

/// The Type 3 fonts of a document that pages have used. When the glyphs of one take resources from the page, each page
/// may have to add some.
struct BorrowingFonts {
    struct Font {
        bool hadResources;
        /// Of the glyphs, while these take none.
        Sources sources{};
    };
    std::unordered_map<ObjKey, Font> fonts;
};

}  // namespace

void inheritResources(QabObj stream, QabObj resources) {
    if (!isDict(resources)) return;
    VisitedSet finished;
    Heirs heirs(resources, finished);
    heirs.visit(stream);
    heirs.finish();
}

void QDEParserType3Resources(QabObj font, QabObj resources) {
    if (getName(font, atom::Subtype) != atom::Type3) return;
    const QDDoc doc = QDDocFromQabDoc(QabObjGetDoc(font));
    if (!doc) return;
    auto& fonts = doc->attachments.obtain<BorrowingFonts>().fonts;
    auto& [hadResources, sources] = fonts.try_emplace(ObjKey(font), has(font, atom::Resources)).first->second;
    if (hadResources || sources.areUnchanged()) return;

    const KeepDirtyState unchanged(doc->objects);
    bool borrowsAny = false;
    Lender lender(font, resources);
    const Sources read = Sources::of([&] {
        for (const DictPair& glyph : pairsOf(get(font, atom::CharProcs))) {
            const QUErrorCode failure = attempt([&] { borrowsAny |= lender.lendTo(glyph.value); });
            require(!isPassing(failure), failure);
        }
    });
    if (!borrowsAny) sources = read;
}

void handDownResources(QabObj owner, QabObj resources, VisitedSet& finished) {
    Heirs heirs(resources, finished);
    heirs.visitAppearances(owner);
    if (!finished.contains(resources)) heirs.visitResources(resources);
    heirs.finish();
    finished.insert(resources);
}

}  // namespace nimbrel
