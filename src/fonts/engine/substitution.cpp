/*
 * Picks the face for a font by trying sources in turn and falling through on failure.
 * QDRenderFaceOpen starts with the embedded program, then splits by subtype: simple fonts search
 * the installed fonts by name and end at a substitute, while Type0 fonts search by name and
 * character collection and may pair an installed face with a Latin substitute. Along the way the
 * steps write the chosen name, type and code page into the font record and the error into the
 * render font, where a later step may overwrite an earlier one. QDFindSysFontForPDFFont does a
 * similar search without opening a face.
 */
#include "fonts/engine/substitution.h"

#include "fonts/cmap/collections.h"
#include "fonts/engine/embedded_program.h"
#include "fonts/engine/face_manager.h"
#include "fonts/font_engine.h"
#include "fonts/font_names.h"
#include "fonts/font_text.h"
#include "fonts/font_widths.h"
#include "fonts/glyph_names.h"
#include "fonts/standard_fonts.h"
#include "fonts/system/character_map.h"
#include "fonts/system/languages.h"
#include "objects/access.h"
#include "support/ascii.h"
#include "support/atoms.h"
#include "support/brief_lock.h"
#include "support/complete.h"

namespace nimbrel {
namespace {

using RenderFacePtr = std::unique_ptr<QDRenderFace>;
using enum SysFontMatch;

constexpr uint32_t regularWeight = 200;  // given
// A stem of 120 reaches this, since weightOfStem doubles it.
constexpr uint32_t leastBoldWeight = 240;

RenderFacePtr makeFace(RenderFaceKind kind, FacePtr engineFace) {
    return std::make_unique<QDRenderFace>(kind, std::move(engineFace));
}

// ---- Embedded programs ----

RenderFacePtr QDRenderFaceOpenEmbedded(QDRenderFont& renderFont) {
    QDFontRec& font = *renderFont.font;
    // A program that fails to load and one that comes back null are treated alike.
    const auto program =
        complete([&] { return valueOr<FacePtr>(nullptr, [&] { return QDFontFaceOpenEmbedded(font); }); });
    if (!program) {
        renderFont.error = error::CannotExtractNamedFont;
        // Both flags are cleared so that the font counts as one without a program from here on,
        // and the search for an installed font can follow.
        renderFont.embedded = font.embedded = false;
        return nullptr;
    }
    QDFontSetSubstInfo(&font, atom::Embedded_Subset, font.subtype);
    // The program's own format outweighs the subtype: a Type 1 program in a TrueType font still
    // has its glyphs found by name.
    if (font.subtype != atom::TrueType || program->hasFormat("Type 1"))
        return makeFace(RenderFaceKind::Embedded, program);
    return makeFace(program->hasFormat("CFF") ? RenderFaceKind::EmbeddedCFF : RenderFaceKind::Installed, program);
}

// ---- Substitutes ----

/// A substitute's weight is twice the stem's width, within the limits of its design. The numbers are given.
uint32_t weightOfStem(int32_t stemV) {
    constexpr int32_t em = 1000, thinStem = 80, thickStem = 230;
    constexpr uint32_t lightestWeight = 125, heaviestWeight = 500;
    // A missing or absurd stem gives the regular 200. Otherwise 79 gives 125, 80 gives 160, 230
    // gives 460 and 231 gives 500.
    if (stemV <= 0 || stemV >= em) return regularWeight;
    if (stemV < thinStem) return lightestWeight;
    return stemV <= thickStem ? 2 * stemV : heaviestWeight;
}

// Not final: a step that finds a face afterwards records its own name over this one.
void recordNotAvailable(QDRenderFont& renderFont) {
    QDFontSetSubstInfo(renderFont.font, "Not Available"_atom, 0);
    renderFont.error = error::FontNotFound;
}

/// Without `force`, a symbolic font gets the face that draws middle dots.
RenderFacePtr QDRenderFaceOpenMMSubstitute(QDRenderFont& renderFont, bool force, uint32_t flags) {
    RenderFacePtr face = makeFace(RenderFaceKind::Substitute, nullptr);
    SubstituteStyle style;
    // The flags come as a parameter because a composite passes serif and symbolic bits that may
    // differ from the render font's, and forces a text face for its Latin part.
    if (force || (flags & QDFontNonsymbolic)) {
        face->weight = weightOfStem(renderFont.font->metrics.stemV);
        // Either sign of boldness is enough: a stem of 130 gives weight 260 and so a bold style,
        // even if neither the flags nor the name say bold.
        style = {.serif = (flags & QDFontSerif) != 0,
                 .fixedPitch = (flags & QDFontFixedPitch) != 0,
                 .bold = face->weight >= leastBoldWeight || renderFont.bold};
        QDFontSetSubstInfo(renderFont.font, style.serif ? atom::OrvoSerifMM : atom::OrvoSanMM, atom::MMType1);
    } else {
        face->notAvailable = true;
        face->weight = regularWeight;
        recordNotAvailable(renderFont);
    }
    // When the font is not available the style is still the default one, as the face then serves
    // mainly for its middle dot.
    face->engineFace = substituteFace(style);
    if (face->engineFace) return face;
    renderFont.error = error::NoMultipleMasters;
    return nullptr;
}

RenderFacePtr openSubstitute(QDRenderFont& renderFont) {
    return QDRenderFaceOpenMMSubstitute(renderFont, /*force=*/false, renderFont.flags);
}

// ---- Installed fonts ----

YTFSysFontRequest requestFor(const QDFontRec& font) { return {.owner = QabObjGetDocOrNull(font.fontDict)}; }

InstalledFontChoice search(YTFSysFontRequest request, std::string_view name) {
    request.name = name;
    return YTFFindSysFont(request);
}

struct LocalNameMatch {
    InstalledFontChoice found;
    uint32_t codePage = 0;
};

/// Searches for a font whose name is in UTF-8, the host's code page or a CJK one, and tells which it was.
LocalNameMatch QDFontNameToCodePage(YTFSysFontRequest request, std::string_view name) {
    // An ASCII name has nothing to decode. The empty result sends callers on to their ordinary
    // search.
    if (isAscii(name)) return {};
    LocalNameMatch closest;
    // The order matters, since the same bytes may decode to some name in several code pages and
    // the first exact match ends the search. The host's own page is tried first.
    for (const CodePage page : {QUGetACP(), codePage::Japanese, codePage::SimplifiedChinese,
                                codePage::TraditionalChinese, codePage::Korean, codePage::Utf8}) {
        request.wideName = fromCodePage(page, name);
        const InstalledFontChoice found = YTFFindSysFont(request);
        if (found.match == Exact) return {found, page};
        // An approximate match does not prove that the name was decoded rightly, so the code page
        // comes from the requested ordering instead, or is 0 without one. A later approximate
        // match replaces an earlier one.
        if (found.match == Approximate) closest = {found, standardCodePageOf(request.ordering).value_or(0)};
    }
    return closest;
}

/// The characters that the Differences of a simple font name.
std::u16string namedCharacters(const QDFontRec& font) {
    std::u16string characters;
    for (size_t code = 0; code < font.differences.size(); ++code) {
        // Codes that the Differences do not set are passed over, as are names below that have no
        // Unicode character.
        if (!font.differences[code]) continue;
        if (const char16_t character = QDGlyphNameToUnicode(atomName(font.glyphNames[code]))) characters += character;
    }
    return characters;
}

// Removes the characters that the face has and returns the rest. If the file cannot be opened, all
// of them count as missing.
std::u16string charactersMissingIn(const YTFSysFontEntry& entry, std::u16string characters) {
    const FacePtr face = characters.empty() ? nullptr : QDFontFaceOpen(entry.path, entry.faceIndex);
    if (!face) return characters;
    // FreeType does not allow one face to be used by two threads at once.
    const BriefLock lock(face->lock);
    std::erase_if(characters, [&](char16_t character) { return FT_Get_Char_Index(face->face, character) != 0; });
    return characters;
}

/// What stands in for an absent font has its widths. Where a font that has its shapes too is installed, text is drawn
/// in that one, unless that would lose letters: Hebrew ones, for instance.
void takeCloserLookAlike(InstalledFontChoice& found, const QDFontRec& font) {
    const std::string name = found.viaAlias ? closerLookAlikeOf(found.entry->keyName) : std::string();
    SysFontPtr entry = name.empty() ? nullptr : YTFFindSysFontByName(name, nullptr);
    if (!entry) return;
    const std::u16string missing = charactersMissingIn(*entry, namedCharacters(font));
    // The switch is made only if the font found first lacks the same characters. If the look-alike
    // lacks an alef that the first one has, the second call returns an empty string, which differs
    // from the missing alef, and the first font stays. If nothing is missing, both are empty and
    // the look-alike is taken.
    if (charactersMissingIn(*found.entry, missing) == missing) found.entry = std::move(entry);
}

InstalledFontChoice searchSimple(const QDFontRec& font, std::string_view name) {
    InstalledFontChoice found = search(requestFor(font), name);
    takeCloserLookAlike(found, font);
    return found;
}

/// Null when the file that was found cannot be opened.
RenderFacePtr QDRenderFaceOpenInstalled(const QDRenderFont& renderFont, const InstalledFontChoice& found,
                                        uint32_t codePage) {
    const YTFSysFontEntry& entry = *found.entry;
    // The normalized name is compared, so other spellings that normalize to Symbol count too. The
    // built-in face then replaces the file's, though the entry found is still what is recorded as
    // the installed font.
    const bool isSymbol = atomName(QDFontNormalizeStdName(renderFont.name)).starts_with("Symbol");
    const FacePtr symbol = isSymbol ? QDFontFaceGetBuiltinSymbol() : nullptr;
    RenderFacePtr face =
        makeFace(RenderFaceKind::Installed, symbol ? symbol : QDFontFaceOpen(entry.path, entry.faceIndex));
    // The callers decide what comes next: a substitute or no face at all.
    if (!face->engineFace) return nullptr;
    face->searchResult = found.match;
    face->installedFont = found.entry;
    face->viaAlias = found.viaAlias;
    face->codePage = codePage;
    face->builtinSymbol = symbol != nullptr;
    // An exact name includes the style, but CJK fonts seldom have a bold face at all.
    const bool styleMayLack = found.match != Exact || cjkCodePageOf(entry.language);
    // A face of SemiBold weight or more is left alone, or its strokes would be thickened twice.
    face->embolden =
        styleMayLack && renderFont.bold && entry.weight > fontWeight::Thin && entry.weight < fontWeight::SemiBold;
    return face;
}

void recordInstalled(QDRenderFont& renderFont, const YTFSysFontEntry& entry) {
    QDFontSetSubstInfo(renderFont.font, atomOf(entry.baseName), atom::TrueType);
}

// Only an exact match tells which language the font was meant for, so anything looser gives 0.
uint32_t codePageOfFound(const InstalledFontChoice& found) {
    return found.match == Exact ? cjkCodePageOf(found.entry->language).value_or(0) : 0;
}

// ---- Simple fonts ----

RenderFacePtr QDRenderFaceOpenStandard(QDRenderFont& renderFont) {
    const QUAtom name = QDFontNormalizeStdName(renderFont.name);
    // A name that is not a standard one gives an empty choice and so null, with no error recorded
    // here.
    const auto found = name ? searchSimple(*renderFont.font, atomName(name)) : InstalledFontChoice();
    if (!found.entry) return nullptr;
    RenderFacePtr face = QDRenderFaceOpenInstalled(renderFont, found, 0);
    if (!face) {
        recordNotAvailable(renderFont);
        return nullptr;
    }
    recordInstalled(renderFont, *found.entry);
    // An embedded program that failed has left its error here. It is withdrawn, since a proper
    // font was found after all.
    renderFont.error = 0;
    return face;
}

RenderFacePtr openType1ByName(QDRenderFont& renderFont) {
    const QUAtom standard = QDFontNormalizeStdName(renderFont.name);
    // The standard spelling is preferred, as the installed font is likelier to be known by it than
    // by a variant.
    const auto found = searchSimple(*renderFont.font, atomName(standard ? standard : renderFont.name));
    return found.entry ? QDRenderFaceOpenInstalled(renderFont, found, codePageOfFound(found)) : nullptr;
}

// Tries ever looser names: the name decoded from a code page if that matches exactly, the name as
// it stands, its standard form, and last the shorter Times form.
InstalledFontChoice searchTrueType(const QDFontRec& font, QUAtom name) {
    const LocalNameMatch local = QDFontNameToCodePage(requestFor(font), atomName(name));
    if (local.found.match == Exact) return local.found;
    InstalledFontChoice found = searchSimple(font, atomName(name));
    const QUAtom standardAtom = QDFontNormalizeStdName(name);
    if (found.entry || !standardAtom) return found;

    constexpr std::string_view longTimes = "TimesNewRoman";
    const std::string_view standard = atomName(standardAtom);
    found = searchSimple(font, standard);
    if (found.entry || !standard.starts_with(longTimes)) return found;
    // Whatever follows the family is kept, so a style suffix survives: "TimesNewRoman" plus a
    // suffix becomes "Times" plus that suffix.
    return searchSimple(font, "Times" + std::string(standard.substr(longTimes.size())));
}

RenderFacePtr openTrueTypeByName(QDRenderFont& renderFont) {
    const InstalledFontChoice found = searchTrueType(*renderFont.font, renderFont.name);
    if (!found.entry) return nullptr;
    const uint32_t codePage = codePageOfFound(found);
    RenderFacePtr face = QDRenderFaceOpenInstalled(renderFont, found, codePage);
    if (!face) return nullptr;
    // Recorded even when it is 0, and only after the face has opened, so a failed attempt leaves
    // no code page behind.
    QDFontSetSubstCodePage(renderFont.font, codePage);
    recordInstalled(renderFont, *found.entry);
    return face;
}

RenderFacePtr openSimpleFont(QDRenderFont& renderFont, bool programFailed) {
    const QUAtom subtype = renderFont.font->subtype;
    // After a failed program just the standard names are searched, except for TrueType, which is
    // searched by its own name either way.
    const bool asStandard = programFailed || (subtype == atom::Type1 && QDFontNormalizeStdName(renderFont.name));
    RenderFacePtr face = subtype == atom::TrueType ? openTrueTypeByName(renderFont)
                         : asStandard              ? QDRenderFaceOpenStandard(renderFont)
                                                   : openType1ByName(renderFont);
    // A simple font ends up with a substitute whenever nothing installed serves.
    return face ? std::move(face) : openSubstitute(renderFont);
}

// ---- CID fonts ----

/// CourierStd is hardly ever installed, and Courier New has its widths.
std::string_view installedNameOfCIDFont(std::string_view name) {
    if (!contains(name, "CourierStd")) return name;
    if (name.ends_with("-BoldOblique")) return "CourierNew Bold Italic";
    return name.ends_with("-Bold")      ? "CourierNew Bold"
           : name.ends_with("-Oblique") ? "CourierNew Italic"
                                        : "CourierNew";
}

InstalledFontChoice searchCIDFont(YTFSysFontRequest request, QDFontRec& font, std::string_view name) {
    if (!isAscii(name)) {
        const LocalNameMatch local = QDFontNameToCodePage(request, name);
        // The name was found by decoding it, so the code page is kept for those who show the name
        // later.
        if (local.found.entry) QDFontSetSubstCodePage(&font, local.codePage);
        return local.found;
    }
    const InstalledFontChoice found = search(request, installedNameOfCIDFont(name));
    // The first result stands if nothing was found, if it has CFF outlines or if it belongs to no
    // document. Otherwise the search is repeated without the document's own fonts.
    if (!found.entry || found.entry->hasCFF || !found.entry->owner) return found;
    // A TrueType font that the document brought along has its own glyph order.
    request.owner = nullptr;
    return search(request, installedNameOfCIDFont(name));
}

/// Whether the installed face gives most Latin letters the widths that the document expects.
bool QDFontWidthsMatchLatin(const YTFSysFontEntry& installed, const std::array<uint16_t, 256>& widths) {
    // The letters are ASCII, so each serves both as an index into the widths and as the character
    // to look up.
    constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    const auto face = SfntFace::open(installed.path, installed.faceIndex);
    const auto characters = face ? CharacterMap::of(*face) : std::nullopt;
    const auto sameWidth = [&](uint8_t letter) {
        return face->widthInThousandths(characters->glyphOf(letter)) == widths[letter];
    };
    // Of 52 letters at least 27 must agree. A file that cannot be read or has no character map
    // counts as no match, and the test of characters comes first because the count dereferences
    // it.
    return characters && size_t(std::ranges::count_if(letters, sameWidth)) > letters.size() / 2;
}

RenderFacePtr withLatinSubstitute(QDRenderFont& renderFont, RenderFacePtr installed) {
    const uint32_t family = installed->installedFont->pitchAndFamily;
    // The installed font's family decides whether the Latin letters have serifs, so that both
    // parts look alike. The document's flag is used only when the family is unknown, that is 0.
    const bool serif = family ? family & fontFamily::Roman : renderFont.flags & QDFontSerif;
    const uint32_t flags = (renderFont.flags & ~QDFontSerif) | (serif ? QDFontSerif : 0);
    RenderFacePtr latin = QDRenderFaceOpenMMSubstitute(renderFont, /*force=*/true, flags);
    // Without a substitute the installed face draws the Latin letters too.
    if (!latin) return installed;

    RenderFacePtr composite = makeFace(RenderFaceKind::Composite, nullptr);
    // A composite counts as approximate, so an italic font without a program gets its slant.
    composite->searchResult = Approximate;
    composite->viaAlias = installed->viaAlias;
    composite->subFace = std::move(latin);
    composite->installedFace = std::move(installed);
    return composite;
}

RenderFacePtr openInstalledCIDFont(QDRenderFont& renderFont) {
    QDFontRec& font = *renderFont.font;
    YTFSysFontRequest request = requestFor(font);
    request.ordering = font.ordering;
    request.pitchAndFamily =
        fontPitch::Fixed | (renderFont.flags & QDFontSerif ? fontFamily::Roman : fontFamily::Swiss);
    InstalledFontChoice found = searchCIDFont(request, font, atomName(renderFont.name));
    // For a Type0 font the render font's name is the descendant's, so this second try uses the
    // name of the font itself.
    if (!found.entry) found = searchCIDFont(request, font, atomName(font.baseFont));
    if (!found.entry) return nullptr;

    const bool foundFixedPitch = found.entry->fixedPitch;
    // An exact name with the wrong pitch is not the same font. An unknown pitch is taken to agree
    // with what was found.
    if (QDFontIsFixedPitch(&font).value_or(foundFixedPitch) != foundFixedPitch) found.match = Approximate;
    RenderFacePtr face = QDRenderFaceOpenInstalled(renderFont, found, QDCMapOrderingToCodePage(font.ordering));
    if (!face) return nullptr;
    // This relies on the match lowered above: an exact match is trusted for its Latin letters
    // without comparing widths.
    if (found.match == Approximate && !QDFontWidthsMatchLatin(*found.entry, widthsByCode(&font)))
        face = withLatinSubstitute(renderFont, std::move(face));
    recordInstalled(renderFont, *found.entry);
    return face;
}

RenderFacePtr QDRenderFaceOpenCID(QDRenderFont& renderFont, bool allowSubstitute) {
    RenderFacePtr face = openInstalledCIDFont(renderFont);
    // When the embedded program has failed, no substitute is allowed and the result is null.
    // Otherwise the substitute is marked below as not having the glyphs, even if the flags gave it
    // a text style.
    if (face || !allowSubstitute || !(face = openSubstitute(renderFont))) return face;
    face->searchResult = None;
    face->notAvailable = true;
    return face;
}

}  // namespace

std::unique_ptr<QDRenderFace> QDRenderFaceOpen(QDRenderFont& renderFont) {
    const QDFontRec& font = *renderFont.font;
    // A CID font is drawn through the Type0 font that refers to it, and has no codes of its own to
    // draw by.
    if (font.subtype == atom::CIDFontType0 || font.subtype == atom::CIDFontType2) {
        renderFont.error = error::FontNotFound;
        return nullptr;
    }
    // Read before the program is tried, because a failure clears the flag, and the steps below
    // must know that there was one.
    const bool hasProgram = renderFont.embedded;
    if (RenderFacePtr face = hasProgram ? QDRenderFaceOpenEmbedded(renderFont) : nullptr) return face;
    // Text is likelier than symbols in a simple font that has an encoding, or whose flags claim neither.
    const bool hasEncoding = font.encoding && !isStandardSymbolFont(renderFont.name);
    // This has to come before the substitute is chosen, which draws middle dots for a font not
    // marked as nonsymbolic.
    if (!font.cid && (hasEncoding || !(renderFont.flags & QDFontSymbolic))) renderFont.flags |= QDFontNonsymbolic;
    return font.subtype == atom::Type0 ? QDRenderFaceOpenCID(renderFont, !hasProgram)
                                       : openSimpleFont(renderFont, hasProgram);
}

InstalledFontChoice QDFindSysFontForPDFFont(QDFont font) {
    const bool composite = font->subtype == atom::Type0;
    if (!composite && font->subtype != atom::Type1 && font->subtype != atom::MMType1 && font->subtype != atom::TrueType)
        return {};
    std::string_view name = atomName(font->baseFont);
    // Drops a subset tag: "ABCDEF+Name" becomes "Name". Without a plus sign, npos + 1 wraps to 0
    // and nothing is removed.
    name.remove_prefix(name.find('+') + 1);

    YTFSysFontRequest request = requestFor(*font);
    if (composite) {
        request.ordering = font->ordering;
        request.pitchAndFamily =
            fontPitch::Fixed | (font->flags & QDFontSerif ? fontFamily::Roman : fontFamily::Modern);
    } else if (const QUAtom standard = QDFontNormalizeStdName(atomOf(name))) {
        name = atomName(standard);
    }
    InstalledFontChoice found = QDFontNameToCodePage(request, name).found;
    // An approximate match by decoded name is given up in favour of the ordinary search, even if
    // that finds nothing.
    if (found.match != Exact) found = composite ? search(request, name) : searchSimple(*font, name);
    // Last try for a composite font: the ordering is derived from the font's code page instead of
    // its stated collection.
    if (const auto page = composite && !found.entry ? QDFontGetCodePage(font) : std::nullopt) {
        request.ordering = QDCMapCodePageToOrdering(*page);
        found = search(request, name);
    }
    return found;
}

}  // namespace nimbrel
