/*
 * Fills the shared FontDetails part of a font record from a font dictionary. A build empties the
 * record, settles subtype, names and flags, then the encoding, and only then branches to the
 * reader for Type 3, composite or simple fonts. That order carries data: the ordering of a
 * composite font can come from its encoding, and built-in widths are looked up through the
 * encoding. Glyph names and the italic flag come last, since they rest on what the branch has left
 * behind.
 */
#include "fonts/font_builder.h"

#include "document/number_arrays.h"
#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "fonts/standard_fonts.h"
#include "objects/access.h"
#include "platform/code_page_conversion.h"
#include "support/ascii.h"
#include "support/atoms.h"
#include "support/format.h"
#include "support/format_tokens.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

// ---- Names and encoding ----

QUAtom readSubtype(QabObj dict) {
    // A missing Subtype is judged by structure: DescendantFonts marks a composite font, and
    // anything else goes on as a simple font.
    const QUAtom subtype = getName(dict, atom::Subtype).value_or(0);
    if (subtype == atom::CC) return atom::TrueType;
    if (subtype) return subtype;
    return has(dict, atom::DescendantFonts) ? atom::Type0 : atom::MMType1;
}

QUAtom readType3Name(QDFontRec& font, QabObj dict) {
    if (const auto name = getName(dict, atom::Name)) return *name;
    // Clearing the record leaves `number` alone, so a nameless font keeps one name, such as
    // T3Font_7, each time it is read again.
    if (!font.number) font.number = std::make_unique<NameNumber>(NameNumber::Type3Font);
    return atomOf(formatted("T3Font_%u", font.number->value()));
}

/// The encoding of a font that names none; 0 leaves it to the font program.
QUAtom defaultEncoding(QUAtom baseFont, bool standard, uint32_t descriptorFlags) {
    // Flags other than zero outrank the font's name: without the nonsymbolic bit there is no
    // default. Zero flags say nothing, and then only a standard font gets a default.
    if (descriptorFlags ? !(descriptorFlags & QDFontNonsymbolic) : !standard) return 0;
    return standard && isStandardSymbolFont(baseFont) ? baseFont : atom::StandardEncoding;
}

// Without Differences the result is just a name. With them a new encoding is made, in which the
// listed glyphs lie over the base, and `ownEncoding` holds it.
QUAtom QDFontBuildEncodingFromDict(FontDetails& font, QabObj dict, QUAtom fallback) {
    const auto base = getName(dict, atom::BaseEncoding);
    font.namesBaseEncoding = base.has_value();
    if (!has(dict, atom::Differences)) return base.value_or(fallback);

    const CodeNames glyphs = readDifferences(get(dict, atom::Differences));
    for (size_t code = 0; code < glyphs.size(); ++code) font.differences[code] = glyphs[code] != 0;
    // Codes that Differences leaves out need a base too. This relies on the flags having been read
    // before the encoding.
    if (!fallback && (font.flags & QDFontNonsymbolic)) fallback = atom::StandardEncoding;
    font.ownEncoding = std::make_shared<CustomEncoding>(glyphs, base.value_or(fallback));
    return font.ownEncoding->name();
}

bool isLatinEncoding(QUAtom name) {
    return name == atom::StandardEncoding || name == atom::MacRomanEncoding || name == atom::WinAnsiEncoding;
}

// A name that a simple font cannot use gives 0, not the fallback, which serves a dictionary
// without a base and entries of other kinds.
void readEncoding(FontDetails& font, QUAtom fallback) {
    const QabObj entry = font.encodingObj = get(font.fontDict, atom::Encoding);
    if (const auto name = asName(entry)) {
        const bool usable = font.subtype == atom::Type0 || isLatinEncoding(*name) || name == atom::MacExpertEncoding;
        font.encoding = usable ? *name : 0;
        font.namesBaseEncoding = usable;
    } else if (isDict(entry)) {
        font.encoding = QDFontBuildEncodingFromDict(font, entry, fallback);
    } else if (isStream(entry) && font.subtype == atom::Type0) {
        // Only a composite font can use a CMap; a simple one would be left without any glyph.
        font.cmap = QDCMapParseStream(entry);
        font.encoding = font.cmap->name;
    } else {
        font.encoding = fallback;
    }
    // A stream has already brought its CMap. Otherwise the name decides, and the two fields below
    // follow from whether one was found.
    if (!font.cmap) font.cmap = QDCMapGetByName(font.encoding);
    font.isCMapEncoding = font.cmap != nullptr;
    font.wMode = font.cmap && font.cmap->wMode == 1;
}

// ---- The descriptor ----

QUFixedRect readFontBBox(QabObj descriptor) {
    // All numbers here are given.
    constexpr int64_t smallestCredibleSide = 300 * QUFixedOne;
    constexpr QUFixedRect usual = {-300 * QUFixedOne, 1000 * QUFixedOne, 1500 * QUFixedOne, -300 * QUFixedOne};
    // Starts as zero, so a box that is never filled in fails both tests below.
    QUFixedRect box{};
    QDArrayToFixedRect(get(descriptor, atom::FontBBox), &box);
    // Width and height are judged apart, so a good one survives: 0 0 200 900 keeps its height, but
    // its width of 200 is replaced by -300 to 1500. A reversed side is negative and replaced as
    // well. Subtracting in 64 bits keeps extreme corners from overflowing.
    if (int64_t(box.right) - box.left < smallestCredibleSide) {
        box.left = usual.left;
        box.right = usual.right;
    }
    if (int64_t(box.top) - box.bottom < smallestCredibleSide) {
        box.top = usual.top;
        box.bottom = usual.bottom;
    }
    return box;
}

// Overwrites the whole of `metrics`, so whatever is added to it, such as the missing width in
// readSimpleWidths, must come afterwards.
void readDescriptor(FontDetails& font, QabObj descriptor) {
    if (!isDict(descriptor)) {
        QDFontGetStdMetrics(atom::Helvetica, font.metrics);
        return;
    }
    const auto number = [&](QUAtom key) { return int16_t(getInt(descriptor, key).value_or(0)); };
    font.flags = getInt(descriptor, atom::Flags).value_or(0);
    font.metrics = {
        .flags = font.flags,
        .fontBBox = readFontBBox(descriptor),
        .stemV = number(atom::StemV),
        .stemH = number(atom::StemH),
        .capHeight = number(atom::CapHeight),
        .xHeight = number(atom::XHeight),
        .ascent = number(atom::Ascent),
        .descent = number(atom::Descent),
        .leading = number(atom::Leading),
        .maxWidth = number(atom::MaxWidth),
        .avgWidth = number(atom::AvgWidth),
        .italicAngle = number(atom::ItalicAngle),
    };
    font.embedded =
        has(descriptor, atom::FontFile) || has(descriptor, atom::FontFile2) || has(descriptor, atom::FontFile3);
}

// One sign is enough. In the name, the style counts only after a comma: "Arial,Italic" passes,
// "Arial-Italic" needs the flag or the angle.
bool isItalic(const FontDetails& font) {
    const std::string_view name = atomName(font.baseFont);
    return (font.metrics.flags & QDFontItalic) || font.metrics.italicAngle != 0 || contains(name, ",Italic") ||
           contains(name, ",BoldItalic");
}

// ---- Composite fonts ----

void readCIDSystemInfo(FontDetails& font, QabObj info) {
    const auto registry = getString(info, atom::Registry);
    const auto ordering = getString(info, atom::Ordering);
    font.supplement = getInt(info, atom::Supplement).value_or(0);
    // Registry and Ordering count only as a pair. If either is missing both are replaced, the
    // ordering by way of the encoding, which must be known by now.
    font.registry = atomOf(registry && ordering ? *registry : token::cidRegistry);
    font.ordering = registry && ordering ? atomOf(*ordering) : QDCMapGetOrderingAtom(font.encoding);
    font.cidSystemInfo = atomOf(std::string(atomName(font.registry)) + "-" + std::string(atomName(font.ordering)));
}

// The descriptor and CID tables belong to the descendant, so `descendantFonts` has to be stored
// before descendantDictOf looks there.
void readType0Font(FontDetails& font) {
    font.descendantFonts = get(font.fontDict, atom::DescendantFonts);
    const QabObj cidFont = descendantDictOf(font);
    readCIDSystemInfo(font, get(cidFont, atom::CIDSystemInfo));
    readCIDFontTables(font, cidFont);
    readDescriptor(font, get(cidFont, atom::FontDescriptor));

    const auto codePage = standardCodePageOf(font.ordering);
    font.codePage = codePage.value_or(0);
    font.identityCID = !codePage && font.cmap && !font.cmap->unicodeKeyed;
}

// ---- Simple fonts ----

void applyWidths(FontDetails& font, const WidthRange& range) {
    const bool oneForAll = isNumber(range.widths);
    const size_t count = lengthOf(range.widths);
    // The table has room for one-byte codes only, so the range is clipped, but the index still
    // counts from the unclipped start: with FirstChar -2, code 0 takes element 2.
    for (int32_t code = std::max(range.first, 0); code <= std::min(range.last, 255); ++code) {
        const auto index = size_t(int64_t(code) - range.first);
        // A single number serves the whole range. In an array, an element that does not read as an
        // integer gives 0, while a code past the end gives the missing width.
        const int32_t width = oneForAll       ? *asInt(range.widths)
                              : index < count ? asInt(at(range.widths, index)).value_or(0)
                                              : font.metrics.missingWidth;
        // The upper limit is that of int16_t, the type in which QDFontGetWidths hands widths out.
        font.widths[code] = uint16_t(std::clamp(width, 0, INT16_MAX));
    }
}

void readSimpleWidths(FontDetails& font, QabObj descriptor, bool standard) {
    const WidthRange range = QDFontReadWidthRange(font.fontDict);
    const bool hasWidths = isArray(range.widths) || isNumber(range.widths);
    font.firstChar = range.first;
    // MissingWidth counts only beside Widths. It must be stored before applyWidths, which needs it
    // for arrays that are too short.
    if (hasWidths && isInteger(get(descriptor, atom::MissingWidth))) {
        font.hasDefaultWidth = true;
        font.defaultWidth = font.metrics.missingWidth = int16_t(*getInt(descriptor, atom::MissingWidth));
    }
    // Built-in widths go in first, so that the font's own Widths can then replace them code by
    // code.
    if (!hasWidths || standard) {
        if (!font.encoding && (font.flags & QDFontNonsymbolic)) font.encoding = atom::StandardEncoding;
        fillStandardWidths(font.baseFont, font.encoding, font.widths);
    }
    if (hasWidths) applyWidths(font, range);
    // A standard font keeps its built-in widths outside the range unless MissingWidth was given.
    // Without FirstChar and LastChar the range is 0 to 255, and the loop changes nothing.
    if (standard && !font.hasDefaultWidth) return;
    for (int32_t code = 0; code < 256; ++code)
        if (code < range.first || code > range.last) font.widths[code] = font.defaultWidth;
}

bool hasLatinCharacterSet(QUAtom encoding) {
    if (isLatinEncoding(encoding)) return true;
    const auto table = encodingTable(encoding, atom::WinAnsiEncoding);
    // Code 0 is exempt; a single gap among the others is enough to refuse.
    return table && std::count(table->begin() + 1, table->end(), noSuchCode) == 0;
}

void readSimpleFont(FontDetails& font, bool standard) {
    font.codePage = codePage::Western;
    const QabObj descriptor = get(font.fontDict, atom::FontDescriptor);
    const bool builtInMetrics = standard && !isDict(descriptor);
    if (builtInMetrics)
        QDFontGetStdMetrics(font.baseFont, font.metrics);
    else
        readDescriptor(font, descriptor);
    // Needs the metrics in place, and may itself set the encoding by which the character set is
    // judged next.
    readSimpleWidths(font, descriptor, standard);
    font.charSet = builtInMetrics || (font.metrics.flags & QDFontNonsymbolic) ||
                   (font.embedded && hasLatinCharacterSet(font.encoding));
}

}  // namespace

void QDFontRecClear(QDFontRec& font) {
    // QDFontRecBuild calls this with the lock already held, which works because the mutex is
    // recursive.
    const std::lock_guard lock(font.lock);
    font.renderFont.reset();
    font.widthsByCode.reread();
    font.rankedCodePage.reread();
    font.toUnicode.reread();
    font.programEncoding.reset();
    font.glyphProcs.clear();
    // Assigns the FontDetails part alone, so the descendant, the number of a nameless font and
    // what callers have given all stay.
    static_cast<FontDetails&>(font) = {};
}

QUAtom readBaseFont(QabObj fontDict) {
    if (const auto text = getString(fontDict, atom::BaseFont)) return atomOf(*text);
    return getName(fontDict, atom::BaseFont).value_or(0);
}

// A number sets the code, and each name takes the current code and moves on: 65 /A /B 200 /C fills
// 65, 66 and 200. Names outside 0 to 255 are dropped but still counted, and a later name for the
// same code wins.
CodeNames readDifferences(QabObj differences) {
    CodeNames glyphs{};
    int64_t code = 0;
    for (const QabObj element : elementsOf(differences)) {
        if (isInteger(element)) {
            code = *asInt(element);
        } else if (const auto name = asName(element)) {
            if (code >= 0 && code < 256) glyphs[code] = *name;
            ++code;
        }
    }
    return glyphs;
}

// Accepts a bare dictionary as well as an array, of which the first element counts.
QabObj descendantDictOf(const FontDetails& font) {
    return isDict(font.descendantFonts) ? font.descendantFonts : at(font.descendantFonts, 0);
}

WidthRange QDFontReadWidthRange(QabObj fontDict) {
    return {getInt(fontDict, atom::FirstChar).value_or(0), getInt(fontDict, atom::LastChar).value_or(255),
            get(fontDict, atom::Widths)};
}

// The dictionary comes by value, so reread can pass the record's own `fontDict` although clearing
// wipes that field.
void QDFontRecBuild(QDFontRec& font, QabObj fontDict) {
    const std::lock_guard lock(font.lock);
    QDFontRecClear(font);
    font.fontDict = fontDict;
    font.subtype = readSubtype(fontDict);
    const bool type3 = font.subtype == atom::Type3;
    font.baseFont = type3 ? 0 : readBaseFont(fontDict);
    font.name = type3 ? readType3Name(font, fontDict) : font.baseFont;
    font.cidSystemInfo = "Unknown"_atom;
    font.toUnicodeObj = get(fontDict, atom::ToUnicode);

    const bool standard = isStandardFont(font.baseFont, font.subtype);
    font.flags = getInt(get(fontDict, atom::FontDescriptor), atom::Flags).value_or(0);
    // Must see the flags as the descriptor states them. Once the next step has marked a standard
    // symbol font as symbolic, defaultEncoding would return 0 instead of the font's own encoding.
    const QUAtom fallbackEncoding = defaultEncoding(font.baseFont, standard, font.flags);
    if (standard && font.flags == 0)
        font.flags = isStandardSymbolFont(font.baseFont) ? QDFontSymbolic : QDFontNonsymbolic;
    readEncoding(font, fallbackEncoding);

    if (type3)
        readType3Font(font);
    else if (font.subtype == atom::Type0)
        readType0Font(font);
    else
        readSimpleFont(font, standard);
    // The readers above can still change the encoding, and they set the flags in `metrics`.
    font.glyphNames = encodingNames(font.encoding, font.metrics.flags);
    font.italic = !type3 && isItalic(font);
}

}  // namespace nimbrel
