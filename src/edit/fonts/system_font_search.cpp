/*
 * Finds the font record that answers a request, made by attributes, by a font of the editing
 * layer, by a PDF font, or by name and style for a document. The core search goes through the
 * installed fonts in passes, from the spellings of the name through full names to aliases, and
 * find tries once more with a related name. Requests that start from a font can also turn to the
 * search used for rendering, whose results are mapped back to records. Every search works on a
 * copy of the list, taken by systemFontsOf. The functions at the end hand out plain pointers,
 * which hold no reference to the record.
 */
#include "document/document.h"
#include "edit/fonts/encoding.h"
#include "edit/fonts/font.h"
#include "edit/fonts/system_font.h"
#include "fonts/font_engine.h"
#include "fonts/font_names.h"
#include "fonts/system/font_search.h"
#include "fonts/system/languages.h"
#include "fonts/system/style_names.h"
#include "platform/code_page_conversion.h"
#include "support/ascii.h"
#include "support/host_record.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// The core search compares this with a record's Courier mark, so these four names reach only the
// marked twin and other names only unmarked records.
bool isStandardCourier(QUAtom name) {
    return name == atom::Courier || name == atom::Courier_Bold || name == atom::Courier_Oblique ||
           name == atom::Courier_BoldOblique;
}

/// The spellings of one font name.
class WantedName {
public:
    // The "@" has to go before the subset tag, which is looked for at the start of the name. A
    // standard name is then replaced by its normalised form, unless the caller wants it kept. Any
    // other ASCII name gets a second spelling with blanks for hyphens. A code page counts only if
    // converting there and back gives the same bytes.
    explicit WantedName(QUAtom atom, bool standardNamesStay = false) {
        std::string_view text = atomName(atom);
        if (text.starts_with('@')) text.remove_prefix(1);
        name_ = withoutSubsetTag(text);
        const QUAtom standard = standardNamesStay ? 0 : QDFontNormalizeStdName(atomOf(name_));
        if (standard)
            name_ = atomName(standard);
        else if (isAscii(name_))
            std::ranges::replace_copy(name_, std::back_inserter(spaced_), '-', ' ');
        // Nobody has said which code page the name is in.
        for (const CodePage page : {codePage::Utf8, codePage::TraditionalChinese, codePage::Japanese,
                                    codePage::SimplifiedChinese, codePage::Korean})
            if (const std::u16string wide = fromCodePage(page, name_); toCodePage(page, wide) == name_)
                wide_.push_back(withoutSpaces(wide));
    }

    /// The installed fonts have them under other names: "ArialBold".
    std::string key() const { return YTFParseStyleName(name_).key; }
    std::string family() const { return YTFParseStyleName(name_).family; }

    // The wide spellings are compared with all spaces removed on both sides, and matchFamily has
    // no effect on them.
    bool fits(const QDSysFontRec& font, bool matchFamily) const {
        return fits(font, name_, matchFamily) || (!spaced_.empty() && fits(font, spaced_, matchFamily)) ||
               std::ranges::count(wide_, withoutSpaces(font.wideName));
    }

private:
    static bool fits(const QDSysFontRec& font, const std::string& name, bool matchFamily) {
        // A null atom never matches, so a record without an alias is not taken for one with an
        // empty name.
        const auto is = [&](QUAtom atom) { return atom != QUAtomNull && atomName(atom) == name; };
        if (is(font.spacedName) || is(font.postScriptName) || is(font.alias)) return true;
        const std::string plain = withoutSpaces(name);
        if (matchFamily && font.familyName != QUAtomNull &&
            plain == withoutSpaces(std::string(atomName(font.familyName))))
            return true;
        // A wanted "Foo-Bold" finds the styled name "Foo,Bold" by its second spelling: "Foo Bold"
        // without blanks is "FooBold", and so is the styled name without its comma.
        std::string unstyled(atomName(font.styledName));
        std::erase_if(unstyled, [](char c) { return c == ',' || c == '-'; });
        return plain == atomName(font.styledName) || plain == withoutSpaces(font.localName) || plain == unstyled;
    }

    std::string name_, spaced_;
    std::vector<std::u16string> wide_;
};

// Types other than these two accept every face.
bool typeFits(const QDSysFontRec& font, QUAtom type) {
    if (type == atom::TrueType) return !font.hasCFF();
    return type != atom::Type1 || font.hasCFF();
}

bool writingModeFits(const QDSysFontRec& font, const QDEFontAttrs& query) {
    return font.vertical == (query.writingMode != 0);
}

/// The name of the style that stands in for one which this family lacks; empty for any other family.
std::string otherMyriadName(std::string_view name) {
    // The last weight in the list that occurs wins. Bold is not among them, so a name ending in
    // "-BoldIt" leads to "-It", and one ending in "-Bold" gives an empty result.
    if (!name.starts_with("MyriadPro")) return {};
    std::string style;
    for (const char* weight : {"Semibold", "Light", "Black"})
        if (contains(name, weight)) style = weight;
    if (contains(name, "It")) style += "It";
    return style.empty() ? "" : "MyriadPro-" + style;
}

// The second try changes only the name; type, writing mode and flags stay. "Foo,Regular" is tried
// again as "Foo".
Ref<QDSysFontRec> find(const QDEFontAttrs& query, uint32_t flags) {
    if (Ref<QDSysFontRec> font = QDFindSysFontCore(query, flags)) return font;
    const std::string_view name = atomName(query.name);
    std::string other = otherMyriadName(name);
    if (const size_t regular = name.find(",Regular"); other.empty() && regular != name.npos)
        other = name.substr(0, regular);
    if (other.empty()) return nullptr;
    QDEFontAttrs otherQuery = query;
    otherQuery.name = atomOf(other);
    return QDFindSysFontCore(otherQuery, flags);
}

// A size of 0 stands for the whole record as it is declared here.
QDEFontAttrs queryOf(const QDEFontAttrs* query, uint32_t size) {
    require(query != nullptr);
    return recordFromHost(*query, size ? size : sizeof *query);
}

/// The family and style that a font's descriptor calls for.
QUAtom usualFontFor(uint32_t flags) {
    // Fixed pitch goes before serif. Serif, bold and italic flags together give
    // "TimesNewRoman,BoldItalic", and no flags give "Arial".
    std::string name = flags & QDFontFixedPitch ? "CourierNew" : flags & QDFontSerif ? "TimesNewRoman" : "Arial";
    const bool bold = flags & QDFontForceBold, italic = flags & QDFontItalic;
    if (bold || italic) name += std::string(",") + (bold ? "Bold" : "") + (italic ? "Italic" : "");
    return atomOf(name);
}

// Entries are compared by path and face index, as the rendering side may hold another object for
// the same face. A face precedes its twins in the list, so the plain record is the one found.
// Fonts of documents are not considered.
Ref<QDSysFontRec> recordOf(const SysFontPtr& entry) {
    for (const FontOwner owner : {FontOwner::System, FontOwner::Host})
        for (const auto& font : systemFontsOf(owner))
            if (font->entry && font->entry->path == entry->path && font->entry->faceIndex == entry->faceIndex)
                return font;
    return nullptr;
}

Ref<QDSysFontRec> findLike(const QDFontRec& font, int32_t& quality) {
    quality = QDSysFontOther;
    if (const auto found = QDFindSysFontForPDFFont(const_cast<QDFont>(&font)); found.entry) {
        // An alias counts as a different font even where the match itself is exact. The quality is
        // set from the match before the record is looked up, and a missing record does not lead to
        // the usual fonts below.
        quality = found.viaAlias                       ? QDSysFontOther
                  : found.match == SysFontMatch::Exact ? QDSysFontSameName
                                                       : QDSysFontSameFamily;
        return recordOf(found.entry);
    }
    const uint32_t flags = font.metrics.flags;
    // No text font can stand in for symbols. A font with both flags counts as nonsymbolic. For the
    // usual fonts the quality stays at QDSysFontOther.
    if ((flags & QDFontSymbolic) && !(flags & QDFontNonsymbolic)) return nullptr;
    return find({.name = usualFontFor(flags), .type = atom::TrueType}, QDSysFontMatchType);
}

void enumerateInstalled(QDSysFontEnumProc proc, void* clientData, bool withVertical) {
    // The host's function runs without the lock, and this copy keeps the records alive meanwhile.
    // The count that it gets includes vertical records even when these are skipped.
    const auto fonts = systemFontsOf(FontOwner::System);
    for (const auto& font : fonts)
        if (proc && (withVertical || !font->vertical) && !proc(font.get(), clientData, int32_t(fonts.size()))) return;
}

}  // namespace

Ref<QDSysFontRec> QDFindSysFontCore(const QDEFontAttrs& query, uint32_t flags) {
    // For vertical writing the direction always has to fit. For horizontal writing it matters only
    // if the caller asks, but a face stands before its vertical twin and so is met first.
    if (query.writingMode == 1) flags |= QDSysFontMatchWritingMode;
    const WantedName name(query.name);
    const std::vector<Ref<QDSysFontRec>> fonts = systemFontsOf(FontOwner::System);
    const auto isSuitable = [&](const QDSysFontRec& font) {
        return (!(flags & QDSysFontMatchType) || typeFits(font, query.type)) &&
               (!(flags & QDSysFontMatchWritingMode) || writingModeFits(font, query));
    };
    for (const auto& font : fonts)
        if (font->standardCourier == isStandardCourier(query.name) && name.fits(*font, /*matchFamily=*/false) &&
            isSuitable(*font))
            return font;
    // Full names are compared with the name just as the query has it, with its tag or "@", and
    // neither type nor writing mode is checked.
    for (const auto& font : fonts)
        if (std::ranges::count(font->fullNames, atomName(query.name))) return font;
    // The entry can be read without a check here, because the records of installed fonts come from
    // readFont, which sets it.
    const std::string alias = aliasOf(name.key());
    for (const auto& font : fonts)
        if (!alias.empty() && font->entry->keyName == alias && isSuitable(*font)) return font;
    return nullptr;
}

Ref<QDSysFontRec> findSystemFontFor(QDEFontRec& font, uint32_t flags) {
    // A system font that is already attached wins, whatever the flags ask for.
    if (font.sysFont) return font.sysFont;
    QDEFontAttrs query = attrsOf(font);
    // In a composite font the descendant describes the glyphs, so its name replaces that of the
    // outer dictionary.
    if (const auto name = getName(descendantOf(font.object), atom::BaseFont)) query.name = *name;
    if (const Ref<QDSysFontRec> found = find(query, flags)) return found;
    // The rendering search is the last resort, and only for a font without flags that has a
    // dictionary to search by.
    if (font.flags != 0 || !isDict(font.object)) return nullptr;
    const SysFontPtr drawn = QDFindSysFontForRenderFont(QDFontFromQabObj(font.object));
    return drawn ? recordOf(drawn) : nullptr;
}

}  // namespace nimbrel

using namespace nimbrel;

QDSysFont QDFindSysFont(const QDEFontAttrs* query, uint32_t size, uint32_t flags) {
    return guarded([&] { return find(queryOf(query, size), flags).get(); });
}

QDSysFont QDFindSysFontEx(const QDEFontAttrs* query, uint32_t size, uint32_t flags, uint32_t* reserved,
                          int32_t* count) {
    constexpr int32_t mostNumbers = 4;
    // This must come before the count is set to 0, since it reads from it how many numbers to
    // clear. A count above 4 leaves the array untouched.
    if (reserved && count && *count <= mostNumbers) std::ranges::fill(hostArray(reserved, *count), 0);
    setIfGiven(count, 0);
    return QDFindSysFont(query, size, flags);
}

QDSysFont QDFindSysFontForQDEFont(QDEFont font, uint32_t flags) {
    return guarded([&] { return findSystemFontFor(checked<QDEFontRec>(font), flags).get(); });
}

QDSysFont QDFindSysFontFromQDFont(QDFont font, int32_t* quality) {
    return guarded([&] {
        // Without a font the result is null, and the quality is still set, to this value.
        int32_t found = QDSysFontOther;
        const Ref<QDSysFontRec> record = font ? findLike(*font, found) : nullptr;
        setIfGiven(quality, found);
        return record.get();
    });
}

QDSysFont QDFindSysFontForDoc(QUAtom name, QUBool bold, QUBool italic, QDDoc doc, QUBool* fromDocument) {
    return guarded([&]() -> QDSysFont {
        // These three names are compared as they stand, so that a font which a document or host
        // has added under one of them can be found.
        const bool keepsName = name == atom::Courier || name == atom::Helvetica || name == atom::Times_Roman;
        const WantedName wanted(name, /*standardNamesStay=*/keepsName);
        // A semibold face that is not marked bold fits both requests, bold or not. Italic has to
        // agree exactly.
        const auto hasStyle = [&](const QDSysFontRec& font) {
            return font.italic == (italic != 0) && (font.bold == (bold != 0) || (font.semibold && bold));
        };
        setIfGiven(fromDocument, true);
        // The document's own fonts go before those of the host, and installed ones come last. The
        // flag is true for the first two and already false when the installed fonts are searched,
        // so it is false as well when nothing is found.
        for (const FontOwner owner : {FontOwner::Document, FontOwner::Host, FontOwner::System}) {
            if (owner == FontOwner::Document && !doc) continue;
            if (owner == FontOwner::System) setIfGiven(fromDocument, false);
            for (const auto& font : systemFontsOf(owner, owner == FontOwner::Document ? doc->objects : nullptr))
                if (wanted.fits(*font, /*matchFamily=*/true) && hasStyle(*font)) return font.get();
        }
        // Here the standard names are normalised after all, and the alias is sought by family
        // alone. The style is left to hasStyle.
        const std::string alias = aliasOf(WantedName(name).family());
        for (const auto& font : systemFontsOf(FontOwner::System))
            if (!alias.empty() && font->entry->familyKey == alias && hasStyle(*font)) return font.get();
        return nullptr;
    });
}

void QDEnumSysFonts(QDSysFontEnumProc proc, void* clientData) {
    guarded([&] { enumerateInstalled(proc, clientData, /*withVertical=*/false); });
}

void QDEnumSysFontsAll(QDSysFontEnumProc proc, void* clientData) {
    guarded([&] { enumerateInstalled(proc, clientData, /*withVertical=*/true); });
}

// Goes through the fonts added for this document, twins included, until the host's function
// returns false.
void QDEnumSysFontsForDoc(QDDocSysFontEnumProc proc, QDDoc doc, void* clientData) {
    guarded([&] {
        if (!proc || !doc) return;
        for (const auto& font : systemFontsOf(FontOwner::Document, doc->objects))
            if (!proc(font.get(), clientData)) return;
    });
}
