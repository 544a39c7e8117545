// What the library tells of a system font.
#include <cstring>

#include "edit/errors.h"
#include "edit/fonts/encoding.h"
#include "edit/fonts/system_font.h"
#include "edit/wrapper.h"
#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "fonts/embed/cid_widths.h"
#include "fonts/system/installed_fonts.h"
#include "fonts/system/languages.h"
#include "fonts/system/sfnt_face.h"
#include "geometry/public_types.h"
#include "platform/code_page_conversion.h"
#include "support/ascii.h"
#include "support/format_tokens.h"
#include "support/memory.h"
#include "support/text/code_pages.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

// What sets the fonts of one CJK language apart: the character collection their CIDs belong to,
// and the CMap that leads from the language's code page to it.
struct Collection {
    uint32_t language;
    QUAtom ordering;
    int32_t supplement;
    const char* cmap;  ///< Without the writing mode.
};

// A font counts as CJK exactly when its language is in this table. Its type, character set,
// encoding and system info all follow from that, so a new row changes all of them at once.
constexpr Collection collections[] = {
    {language::TraditionalChinese, atom::CNS1, 0, "ETenms-B5"},
    {language::Japanese, atom::Japan1, 2, "90ms-RKSJ"},
    {language::Korean, atom::Korea1, 1, "KSCms-UHC"},
    {language::SimplifiedChinese, atom::GB1, 2, "GBK-EUC"},
};

// Null means a simple font, be it Latin or symbol. The pointer is into the static table, so it
// stays good.
const Collection* collectionOf(const QDSysFontRec& font) {
    const auto found = std::ranges::find(collections, font.language, &Collection::language);
    return found == std::end(collections) ? nullptr : found;
}

QUAtom emptyName() { return atomOf(""); }

// CJK and symbol fonts both get the empty name, and the rest get Roman.
QUAtom charSetOf(const QDSysFontRec& font) {
    return collectionOf(font) || font.language == QDSysFontRec::symbolLanguage ? emptyName() : "Roman"_atom;
}

// The collection is asked first, so a CJK font is Type0 whether its outlines are CFF or TrueType.
// The outline format only decides between Type1 and TrueType for the others.
QUAtom typeOf(const QDSysFontRec& font) {
    return collectionOf(font) ? atom::Type0 : font.hasCFF() ? atom::Type1 : atom::TrueType;
}

uint16_t widthOf(const YTFSysFontEntry& entry, char16_t unit) {
    return QDSysFontGetCodeWidth(entry, unit, atom::Type0).width;
}

// Fills in the metrics of an installed font and leaves its names and collection to attrsOf. The
// line gap alone is scaled down from fixed point here, while the box is passed on as fixed point.
// The average width also stands in for the maximum.
void QDSysFontGetWinAttrsCore(QDEFontAttrs& attrs, const YTFSysFontEntry& entry) {
    attrs.flags = entry.flags;
    attrs.fontBBox = entry.boundingBox;
    attrs.stemV = int16_t(entry.stemWidth);
    attrs.capHeight = int16_t(entry.capHeight);
    attrs.xHeight = int16_t(entry.xHeight);
    attrs.ascent = int16_t(entry.ascent);
    attrs.descent = int16_t(entry.descent);
    attrs.italicAngle = int16_t(entry.italicAngle);
    attrs.leading = int16_t(entry.lineGap / QUFixedOne);
    attrs.maxWidth = attrs.avgWidth = int16_t(entry.averageWidth);
    attrs.cantEmbed = entry.embeddingAllowed ? 0 : 1;
}

// The counterpart of QDSysFontGetWinAttrsCore for a font known only from a document. A number
// missing from the descriptor becomes 0.
void takeDescriptor(QDEFontAttrs& attrs, QabObj descriptor) {
    constexpr uint32_t describedOnly = 256;
    const auto number = [&](QUAtom key) { return int16_t(getInt(descriptor, key).value_or(0)); };
    // PDF lists left, bottom, right, top, while the rectangle takes top second. Ascent and descent
    // are taken from the box, not from the entries of those names: a box of -100 -200 1000 900
    // gives 900 and -200. Without a proper box all of them stay as they were.
    if (const auto box = asNumbers<4>(get(descriptor, atom::FontBBox))) {
        const auto [left, bottom, right, top] = *box;
        attrs.fontBBox = QURealRectToFixed({left, top, right, bottom});
        attrs.ascent = int16_t(attrs.fontBBox.top / QUFixedOne);
        attrs.descent = int16_t(attrs.fontBBox.bottom / QUFixedOne);
    }
    attrs.flags = QDFontNonsymbolic;
    attrs.capHeight = number(atom::CapHeight);
    attrs.xHeight = number(atom::XHeight);
    attrs.stemV = number(atom::StemV);
    // A third value beside the 0 and 1 of installed fonts, which tells that there is no font file
    // at all.
    attrs.cantEmbed = describedOnly;
}

/// Whether the host would rather have the name in the font's own language.
bool prefersNativeName(const QDSysFontRec& font, uint32_t flags) {
    // The flag counts only for a CJK font whose code page is the one the system runs in, as only
    // then can the host be expected to show the name.
    const bool sameLanguage =
        (flags & QDSysFontPreferNativeName) && font.ordering() && standardCodePageOf(font.ordering()) == QUGetACP();
    const std::string_view name = atomName(font.styledName);
    // These cases hold even without the flag. A question mark is what conversions commonly put for
    // characters that a code page lacks, so such a name is treated as damaged.
    return sameLanguage || name.empty() || !isAscii(name) || contains(name, "?");
}

/// Gives the place of each character too.
template <class Take>
void forEachCharacter(std::span<const char16_t> units, Take take) {
    const std::u16string_view text(units.data(), units.size());
    // Steps by the units of each character, so a surrogate pair is visited once. For an A followed
    // by U+20000, `take` gets places 0 and 1, and the loop ends at 3.
    for (size_t i = 0; i < text.size();) {
        const char32_t character = firstCharacter(text.substr(i));
        take(i, character);
        i += unitCountOf(character);
    }
}

}  // namespace

QUAtom QDSysFontGetEncodingName(const QDSysFontRec& font) {
    if (font.language == QDSysFontRec::symbolLanguage) return emptyName();
    const Collection* collection = collectionOf(font);
    if (!collection) return atom::WinAnsiEncoding;
    const bool proportional =
        font.language == language::Japanese && widthOf(*font.entry, 'W') != widthOf(*font.entry, 'I');
    // The table leaves out the writing mode, so GBK-EUC becomes GBK-EUC-H, or GBK-EUC-V for a
    // vertical font.
    return atomOf(std::string(proportional ? "90msp-RKSJ" : collection->cmap) + (font.vertical ? "-V" : "-H"));
}

QDSysFontInfo infoOf(const QDSysFontRec& font) {
    return {font.styledName, typeOf(font), charSetOf(font), QDSysFontGetEncodingName(font), 0};
}

QDSysFontInfo infoWithNativeName(const QDSysFontRec& font, uint32_t flags) {
    QDSysFontInfo info = infoOf(font);
    if (prefersNativeName(font, flags)) {
        // Only the name differs from infoOf. Unless the host asks for UTF-8, the code page is
        // guessed from the characters of the name, so it need not be the system's own.
        const CodePage page = flags & QDSysFontNameInUtf8 ? codePage::Utf8 : QUGuessCodePageForUnicode(font.wideName);
        info.name = atomOf(page == codePage::Utf8 ? toUtf8(font.wideName) : toCodePage(page, font.wideName));
    }
    return info;
}

QDEFontAttrs attrsOf(const QDSysFontRec& font) {
    const Collection* collection = collectionOf(font);
    // Fonts outside the CJK collections get null atoms for registry, ordering and CID font type,
    // and a supplement of -1, since 0 is a real supplement.
    QDEFontAttrs attrs{
        .name = font.styledName,
        .type = typeOf(font),
        .charSet = charSetOf(font),
        .encoding = QDSysFontGetEncodingName(font),
        .cidFontType = !collection     ? QUAtomNull
                       : font.hasCFF() ? atom::CIDFontType0
                                       : atom::CIDFontType2,
        .writingMode = font.vertical,
        .psName = font.postScriptName,
        .platformName = atomOf(font.localName),
        .language = font.language,
        .registry = collection ? atomOf(token::cidRegistry) : QUAtomNull,
        .ordering = collection ? collection->ordering : QUAtomNull,
        .supplement = collection ? collection->supplement : -1,
    };
    // A record without an entry must have a fontDict, because its metrics can come from nowhere
    // else.
    if (font.entry)
        QDSysFontGetWinAttrsCore(attrs, *font.entry);
    else
        takeDescriptor(attrs, get(font.fontDict->object, atom::FontDescriptor));
    // Comes after the metrics are filled in, since it replaces those of the twin with the box of
    // the standard font. Flags, stem and widths remain those of the installed face.
    if (font.standardCourier) {
        constexpr int16_t left = -28, top = 805, right = 628, bottom = -250;
        attrs.fontBBox = {left * QUFixedOne, top * QUFixedOne, right * QUFixedOne, bottom * QUFixedOne};
        attrs.ascent = top;
        attrs.descent = bottom;
    }
    return attrs;
}

std::array<int16_t, 256> QDSysFontComputeWidths(const QDSysFontRec& font) {
    // For a font that is only described, the widths kept in its record are the answer. For an
    // installed one they are overwritten below.
    std::array<int16_t, 256> widths = font.widths;
    if (!font.entry) return widths;
    std::ranges::copy(charactersOf(*font.entry).widthsByWinAnsi, widths.begin());
    // The codes of a symbol font are its own.
    if (font.language == QDSysFontRec::symbolLanguage)
        for (size_t code = 0x80; code < 0xA0; ++code) widths[code] = int16_t(widthOf(*font.entry, char16_t(code)));
    return widths;
}

// Without a CMap nothing special is asked for. Identity codes say nothing about characters, so the
// font has to be embedded as a subset with a ToUnicode map. Any other CMap works only if its
// ordering is the font's, and -1 tells that the two do not go together. A simple font has no
// ordering and so gets -1 too.
int32_t createFlagsFor(const QDSysFontRec& font, const QDSysEncodingRec& encoding) {
    constexpr int32_t unsuitable = -1;
    if (!encoding.cmap) return 0;
    if (encoding.isIdentity()) return QDEFontEmbed | QDEFontSubset | QDEFontToUnicode;
    return font.ordering() && font.ordering() == encoding.cmap->ordering ? 0 : unsuitable;
}

std::u16string QDSysFontStringToUnicode(const QDCMapRec* cmap, QUAtom ordering, ByteView string) {
    // There are three ways to read the bytes, and the order of the tests matters. A CMap keyed by
    // Unicode, or Identity with an ordering that has no code page, means UTF-16 units. Every other
    // CMap but Identity, and no CMap at all, means text in the ordering's code page. What is left
    // are CIDs of a known collection.
    const bool identity = cmap && (cmap->name == atom::Identity_H || cmap->name == atom::Identity_V);
    if ((cmap && cmap->unicodeKeyed) || (identity && !standardCodePageOf(ordering)))
        return unitsFromBytes(asText(string));
    if (!identity) return fromCodePage(QDCMapOrderingToCodePage(ordering), asText(string));
    const CIDToUnicode collection(ordering);
    std::u16string text;
    // Each CID is two bytes, high byte first, so 0x03 0x4B is CID 843. An odd byte at the end is
    // ignored. One CID may add several units to the text, or none.
    for (size_t i = 0; i + 1 < string.size(); i += 2) text += collection.textOf(bigEndianValue(string.subspan(i, 2)));
    return text;
}

}  // namespace nimbrel

using namespace nimbrel;

QUAtom QDSysFontRec::ordering() const {
    const Collection* collection = collectionOf(*this);
    return collection ? collection->ordering : 0;
}

QUAtom QDSysFontGetName(QDSysFont font) {
    return guarded([&] { return checked<QDSysFontRec>(font).styledName; });
}

QUAtom QDSysFontGetNameEx1(QDSysFont font, QUBool utf8) {
    return guarded([&] {
        const std::u16string& name = checked<QDSysFontRec>(font).wideName;
        return atomOf(utf8 ? toUtf8(name) : toCodePage(QUGetACP(), name));
    });
}

int32_t QDSysFontGetInfo(QDSysFont font, QDSysFontInfo* info, uint32_t size) {
    return guarded([&] {
        const QDSysFontInfo found = infoOf(checked<QDSysFontRec>(font));
        // `size` is the room in the host's record, so a host with a shorter record gets only the
        // leading fields.
        copyAtMost(&found, sizeof found, info, int32_t(size));
        return 0;
    });
}

int32_t QDSysFontGetInfoDBCS(QDSysFont font, QDSysFontInfo* info, uint32_t size, uint32_t flags) {
    return guarded([&] {
        const QDSysFontInfo found = infoWithNativeName(checked<QDSysFontRec>(font), flags);
        copyAtMost(&found, sizeof found, info, int32_t(size));
        return 0;
    });
}

void QDSysFontGetAttrs(QDSysFont font, QDEFontAttrs* attrs, uint32_t size) {
    guarded([&] {
        const QDEFontAttrs found = attrsOf(checked<QDSysFontRec>(font));
        copyAtMost(&found, sizeof found, attrs, int32_t(size));
    });
}

int32_t QDSysFontGetEncoding(QDSysFont font, QUAtom* encoding) {
    return guarded([&] {
        const bool symbol = checked<QDSysFontRec>(font).language == QDSysFontRec::symbolLanguage;
        // Coarser than QDSysFontGetEncodingName: CJK fonts are given WinAnsiEncoding too, and a
        // symbol font the null atom rather than an empty name.
        setIfGiven(encoding, symbol ? QUAtomNull : QUAtom(atom::WinAnsiEncoding));
        return 0;
    });
}

QUAtom QDSysFontGetCIDSystemInfo(QDSysFont font, QUAtom* registry, QUAtom* ordering, int32_t* supplement) {
    return guarded([&] {
        const QDEFontAttrs attrs = attrsOf(checked<QDSysFontRec>(font));
        setIfGiven(registry, attrs.registry);
        setIfGiven(ordering, attrs.ordering);
        setIfGiven(supplement, attrs.supplement);
        // The ordering is also the result, so a null atom tells the host that the font has no
        // character collection.
        return attrs.ordering;
    });
}

int32_t QDSysFontGetCreateFlags(QDSysFont font, QDSysEncoding encoding) {
    return guarded([&] { return createFlagsFor(checked<QDSysFontRec>(font), checked<QDSysEncodingRec>(encoding)); });
}

int32_t QDSysFontGetWinAttrs(QDSysFont font, uint32_t* charSet, uint32_t* weight, uint32_t* pitchAndFamily) {
    return guarded([&] {
        const SysFontPtr& entry = checked<QDSysFontRec>(font).entry;
        // A font that is only described has none of these facts. The host's variables then stay
        // untouched, and the 0 says so.
        if (!entry) return 0;
        setIfGiven(charSet, entry->charset);
        setIfGiven(weight, entry->weight);
        setIfGiven(pitchAndFamily, entry->pitchAndFamily);
        return 1;
    });
}

QDSysFontPlatformData* QDSysFontAcquirePlatformData(QDSysFont font) {
    return guarded([&]() -> QDSysFontPlatformData* {
        const QDSysFontRec& record = checked<QDSysFontRec>(font);
        if (!record.entry) return nullptr;
        struct Description {
            QDSysFontPlatformData data;
            QDSysFontLogFont logFont;
        };
        // Both structures share one block, and `data` comes first in it. The pointer handed out is
        // therefore the start of the block, and the single QUfree in QDSysFontReleasePlatformData
        // frees both. `logFont` must not be freed on its own or used after that.
        auto* description = allocateForHost<Description>(1);
        description->data = {.size = sizeof(QDSysFontPlatformData), .logFont = &description->logFont};
        description->logFont = {
            .weight = int32_t(record.entry->weight),
            .italic = uint8_t(record.italic ? 0xFF : 0),
            .charSet = uint8_t(record.entry->charset),
            .pitchAndFamily = uint8_t(record.entry->pitchAndFamily),
        };
        copyToBuffer(atomName(record.familyName), description->logFont.faceName, sizeof description->logFont.faceName);
        return &description->data;
    });
}

void QDSysFontReleasePlatformData(QDSysFontPlatformData* data) { QUfree(data); }

void QDSysFontGetWidths(QDSysFont font, int16_t* widths) {
    // Always writes 256 widths, so the host's array must have room for that many.
    guarded([&] { std::ranges::copy(QDSysFontComputeWidths(checked<QDSysFontRec>(font)), widths); });
}

void QDSysFontGetWidthsEx(QDSysFont font, int16_t* widths) { QDSysFontGetWidths(font, widths); }

void QDSysFontGetType0Widths(QDSysFont font, QUBool* hasDefaultWidth, int32_t* defaultWidth, QabObj* widths) {
    guarded([&] {
        const QDSysFontRec& record = checked<QDSysFontRec>(font);
        // Only a CJK font has widths by CID. Others fail here instead of getting an empty array.
        require(record.ordering() != 0, error::NoFontWidths);
        const CMapPtr cmap = QDCMapGetByName(QDSysFontGetEncodingName(record));
        setIfGiven(hasDefaultWidth, true);
        setIfGiven(defaultWidth, SysFontCharacters::defaultWidth);
        // The array is made in the scratch document, not in one of the host's. Without the CMap
        // there are no CIDs to key it by, so the host gets the null object and only the default
        // width.
        setIfGiven(widths,
                   cmap ? QDFontBuildWArrayFromPairs(QDEScratchDocGet(), charactersOf(*record.entry).all, cmap.get())
                        : nullObj);
    });
}

void QDSysFontGetGlyphIndex(QDSysFont font, const char16_t* units, int32_t count, uint16_t* glyphs) {
    guarded([&] {
        const SysFontPtr& entry = checked<QDSysFontRec>(font).entry;
        forEachCharacter(hostArray(units, count), [&](size_t i, char32_t character) {
            glyphs[i] = entry ? QDSysFontGetCodeWidth(*entry, character, atom::Type0).code : 0;
            // There is one result for each UTF-16 unit, to keep the places in step with the text.
            // The second half of a surrogate pair gets 0, as the glyph stands at the first.
            if (unitCountOf(character) > 1) glyphs[i + 1] = 0;
        });
    });
}

int32_t QDSysFontUnicodeCheck(QDSysFont font, const char16_t* units, int32_t count, uint16_t* known) {
    return guarded([&] {
        const SysFontPtr& entry = checked<QDSysFontRec>(font).entry;
        forEachCharacter(hostArray(units, count), [&](size_t i, char32_t character) {
            // Both halves of a surrogate pair get the same answer, so a host that checks unit by
            // unit never sees half a character as known.
            if (unitCountOf(character) > 1)
                known[i] = known[i + 1] = entry && charactersOf(*entry).find(character);
            else
                known[i] = entry ? YTFSysFontHasUnicode(*entry, char16_t(character))
                                 : encodeCharacter(codePage::Western, char16_t(character)).value_or(0);
        });
        return 1;
    });
}

int32_t QDSysFontWidthFromUCodeStr(QDSysFont font, const char16_t* units, int32_t count, uint16_t* widths) {
    return guarded([&] {
        const QDSysFontRec& record = checked<QDSysFontRec>(font);
        const std::span text = hostArray(units, count);
        if (record.entry) {
            std::ranges::copy(QDSysFontWidthFromUCodeStrCore(*record.entry, {text.data(), text.size()}), widths);
        } else {
            // The widths in the record are by one-byte code, so each unit is converted first. One
            // that the Western code page lacks gets the width of code 0.
            for (const char16_t unit : text)
                *widths++ = uint16_t(record.widths[encodeCharacter(codePage::Western, unit).value_or(0)]);
        }
        return 1;
    });
}

int32_t QDSysfontCheckGlyphContour(QDSysFont font, char16_t unit) {
    return guarded([&]() -> int32_t {
        const SysFontPtr& entry = checked<QDSysFontRec>(font).entry;
        // Only a space can give 0, and only in an installed font whose entry says that its space
        // has no outline. Any other character gives 1 without being looked at.
        return unit != ' ' || !entry || (entry->spaceHasOutline & 1);
    });
}

int32_t QDSysFontGetVyrFont(QDSysFont font, uint8_t* buffer, QUBool* whole, QUBool partial) {
    return guarded([&] {
        const QDSysFontRec& record = checked<QDSysFontRec>(font);
        // The file is handed over unchanged only for a font outside the CJK collections, and only
        // if the host has not asked for the single face. Otherwise a font of just this face is
        // built.
        const bool wantsWhole = !partial && !record.ordering();
        setIfGiven(whole, wantsWhole);
        if (!record.entry) return 0;
        const auto file = wantsWhole ? MappedFile::open(record.entry->path) : std::nullopt;
        const Bytes face = wantsWhole ? Bytes() : YTFBuildFaceFont(record.entry->path, record.entry->faceIndex);
        // The view points into the mapped file or the built face, so both have to live until the
        // copy is done. If the file cannot be opened, the empty face makes the size 0.
        const ByteView bytes = file ? file->bytes() : ByteView(face);
        // A null buffer is how a host asks for the size. It then calls again with a buffer of at
        // least that many bytes, as no capacity is passed in to limit the copy.
        if (buffer) std::ranges::copy(bytes, buffer);
        return int32_t(bytes.size());
    });
}
