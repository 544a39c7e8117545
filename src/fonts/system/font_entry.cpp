/*
 * Turns one face of a font file into an entry of names and metrics. YTFSysFontReadEntry opens the
 * face, refuses it if needed tables or names are missing, lets setNames fill the strings and then
 * has EntryReader derive the numbers from the tables. The names must come first, because the
 * family and flags depend on the language and display name. Within EntryReader, later steps read
 * what earlier ones stored in the shared entry, so their order matters as well.
 */
#include "fonts/system/font_entry.h"

#include <cmath>

#include "fonts/encodings.h"
#include "fonts/system/character_map.h"
#include "fonts/system/languages.h"
#include "fonts/system/name_table.h"
#include "fonts/system/style_names.h"
#include "geometry/public_types.h"
#include "support/ascii.h"
#include "support/checked.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

/// Offsets in the OS/2 table.
namespace os2 {
constexpr size_t averageWidth = 2, weight = 4, selection = 62, winAscent = 74, winDescent = 76, xHeight = 86,
                 capHeight = 88, version2Size = 96;
constexpr size_t panoseFamily = 32, panoseSerif = 33, panoseWeight = 34, panoseProportion = 35;
constexpr size_t version = 0;
constexpr uint16_t italicSelection = 1;  ///< A bit of `selection`.
}  // namespace os2

/// Offsets in other tables, and in the header of a glyph.
constexpr size_t headXMin = 36, headYMin = 38, headXMax = 40, headYMax = 42;
// A glyph header is five 16-bit numbers: the contour count, xMin, yMin, xMax and yMax. So yMax
// starts at byte 8.
constexpr size_t postItalicAngle = 4, hheaLineGap = 8, glyphYMax = 8;

/// A Windows subtable that is not for symbols, else one that is, else the last of any platform with encoding 0.
std::optional<CmapSubtable> subtableForMeasuring(FontTable cmap) {
    constexpr size_t mostSubtables = 128;
    const std::vector<CmapSubtable> subtables = subtablesOf(cmap);
    // With more subtables than this the face is measured as if it had no cmap, and glyphOf then
    // takes character codes for glyph numbers.
    if (subtables.size() > mostSubtables) return std::nullopt;
    std::optional<CmapSubtable> chosen;
    for (const CmapSubtable& subtable : subtables) {
        if (subtable.platform == windowsPlatform && subtable.encoding != 0) return subtable;
        // A later subtable with encoding 0 replaces an earlier one until a Windows one is held.
        // Given platforms 1, 3 and 0 in that order, all with encoding 0, the one of platform 3
        // stays chosen.
        if (subtable.encoding == 0 && !(chosen && chosen->platform == windowsPlatform)) chosen = subtable;
    }
    return chosen;
}

class EntryReader {
public:
    // Keeps references to the face and the entry, so both must outlive the reader. The entry must
    // already have its language and display name.
    EntryReader(const SfntFace& face, YTFSysFontEntry& entry)
        : face_(face), entry_(entry), os2_(face.table("OS/2")), cmap_(subtableForMeasuring(face.table("cmap"))) {}

    // The order counts: the flags and the fallback for fixedPitch read pitchAndFamily, and the
    // line metrics are judged against the bounding box.
    void readNumbers(bool symbol) {
        entry_.charset = symbol ? symbolCharset : 0;
        entry_.hasCFF = face_.has("CFF ");
        entry_.embeddingAllowed = face_.isEmbeddable();
        entry_.weight = os2_.empty() ? fontWeight::Regular : os2_.u16(os2::weight);
        entry_.averageWidth = scaledUp(os2_.s16(os2::averageWidth));
        entry_.stemWidth = stemWidth();
        entry_.italicAngle = italicAngle();
        entry_.glyphCount = usableGlyphCount();
        entry_.pitchAndFamily = YTFFamilyFromInfo();
        entry_.flags = YTFFontFlagsFromInfo(symbol);
        entry_.fixedPitch = measuredFixedPitch().value_or(entry_.pitchAndFamily & fontPitch::Fixed);
        readBoundingBox();
        readLineMetrics();
        readLetterHeights();
    }

private:
    /// From font units to 1/1000 em.
    double scaled(int32_t units) const {
        // Stands in when the face states 0 units per em, which would otherwise be a division by
        // zero. At 2048 units per em, 1024 units become 500.
        constexpr uint16_t usualUnitsPerEm = 2048;
        return units * 1000.0 / (face_.unitsPerEm() ? face_.unitsPerEm() : usualUnitsPerEm);
    }
    // Rounds up, as scaledDown rounds down, so that a box built from both never gets smaller than
    // the outlines. At 2048 units per em, 1229 units are 600.1 and become 601, while -434 are
    // -211.9 and become -212.
    int32_t scaledUp(int32_t units) const { return int32_t(std::ceil(scaled(units))); }
    int32_t scaledDown(int32_t units) const { return int32_t(std::floor(scaled(units))); }

    uint16_t glyphOf(char letter) const {
        // Without a subtable the character code itself serves as the glyph number, so 'H' gives
        // glyph 72.
        if (!cmap_) return letter;
        const uint16_t glyph = cmap_->lookUp(letter);
        // Glyph 0 means that the plain code is not mapped; symbol fonts keep their letters from
        // symbolCodeBase on, hence the second try.
        return glyph ? glyph : cmap_->lookUp(symbolCodeBase + letter);
    }

    /// No table gives it, so it is estimated from the PANOSE weight.
    uint32_t stemWidth() const { return os2_.u8(os2::panoseWeight) * 20 + 9; }  // given

    int32_t italicAngle() const {
        constexpr int32_t steepestCredible = 45;  // given
        // The angle is a signed 16.16 number, and the division drops its fraction towards zero:
        // -12.5 degrees become -12. An angle beyond 45 either way counts as upright.
        const int32_t angle = int32_t(face_.table("post").u32(postItalicAngle)) / QUFixedOne;
        return std::abs(angle) <= steepestCredible ? angle : 0;
    }

    /// A subset that keeps the glyph numbers of a CJK font must not pass for one.
    uint32_t usableGlyphCount() const {
        constexpr uint16_t mostGlyphsOfLatinFont = 6000;  // given
        // The codes are counted only for a face of more than 6000 glyphs with a subtable of format
        // 4 or 12. A face of 20000 glyphs whose ranges span 95 codes is entered with 95 glyphs,
        // which keeps it out of the search by character collection.
        const auto codes = face_.glyphCount() > mostGlyphsOfLatinFont && cmap_ ? cmap_->spannedCodes() : std::nullopt;
        return codes && *codes < 256 ? uint32_t(*codes) : face_.glyphCount();
    }

    uint32_t YTFFamilyFromInfo() const {
        constexpr uint8_t handWritten = 3, normalSans = 11, monospaced = 9;
        // The handwritten test comes first, so a face that PANOSE calls both handwritten and sans
        // serif becomes Script. Whatever matches neither test is Roman.
        uint32_t family = os2_.u8(os2::panoseFamily) == handWritten ? fontFamily::Script
                          : os2_.u8(os2::panoseSerif) == normalSans ? fontFamily::Swiss
                                                                    : fontFamily::Roman;
        // For CJK fonts the name overrides PANOSE: "MS PMincho" contains "Min" and becomes Roman
        // whatever its table says.
        if (cjkCodePageOf(entry_.language)) {
            if (entry_.displayName == "SimHei") family = fontFamily::Swiss;
            if (contains(entry_.displayName, "Min")) family = fontFamily::Roman;
        }
        return family | (os2_.u8(os2::panoseProportion) == monospaced ? fontPitch::Fixed : fontPitch::Variable);
    }

    uint32_t YTFFontFlagsFromInfo(bool symbol) const {
        const uint32_t family = entry_.pitchAndFamily & fontFamily::Mask;
        // Exactly one of the two flags is set. A font of any language but English counts as
        // symbolic, even when it has no symbol encoding.
        uint32_t flags = entry_.language == language::English && !symbol ? QDFontNonsymbolic : QDFontSymbolic;
        if (entry_.pitchAndFamily & fontPitch::Fixed) flags |= QDFontFixedPitch;
        if (os2_.u16(os2::selection) & os2::italicSelection) flags |= QDFontItalic;
        if (family == fontFamily::Script) flags |= QDFontScript;
        if (family == fontFamily::Roman) flags |= QDFontSerif;
        return flags;
    }

    std::optional<bool> measuredFixedPitch() const {
        const auto advanceOf = [&](uint16_t glyph) {
            // A glyph number past the end of the face has no advance of its own and takes the
            // average width from the OS/2 table.
            return glyph < face_.glyphCount() ? face_.advanceWidths().of(glyph) : os2_.u16(os2::averageWidth);
        };
        const uint16_t narrow = glyphOf('I'), wide = glyphOf('W');
        return narrow && wide ? std::optional(advanceOf(narrow) == advanceOf(wide)) : std::nullopt;
    }

    void readBoundingBox() {
        constexpr int32_t shallowestCredibleDescent = -100;  // given
        const FontTable head = face_.head();
        entry_.ascent = scaledUp(head.s16(headYMax));
        entry_.descent = scaledDown(head.s16(headYMin));
        // A descent above -100, including zero and positive values, is replaced by a quarter of
        // the ascent below the baseline: an ascent of 900 gives -225. The box below takes the
        // replaced value too.
        if (entry_.descent > shallowestCredibleDescent) entry_.descent = -(entry_.ascent / 4);
        const auto fixed = [](int32_t value) { return QURealToFixedClamped(float(value)); };
        entry_.boundingBox = {fixed(scaledDown(head.s16(headXMin))), fixed(entry_.ascent),
                              fixed(scaledUp(head.s16(headXMax))), fixed(entry_.descent)};
    }

    /// The font's own line metrics count only where they are credible beside its bounding box. The numbers are given.
    void readLineMetrics() {
        QUFixed ascent = saturate(scaled(os2_.u16(os2::winAscent)) * QUFixedOne);
        // winDescent counts downwards as a positive number, so it is negated to match the sign of
        // the box's bottom.
        QUFixed descent = saturate(-scaled(os2_.u16(os2::winDescent)) * QUFixedOne);
        if (entry_.displayName == "Cambria Math" && ascent >= 1601 * QUFixedOne) {
            // Its own values make room for the tallest formula; these are those of its text sibling.
            constexpr QUFixed textAscent = 62271980, textDescent = -14560002;  // 950.2 and -222.2
            ascent = textAscent;
            descent = textDescent;
        }
        const QUFixed top = entry_.boundingBox.top, bottom = entry_.boundingBox.bottom;
        // The ascent must lie strictly between a quarter of the box's top and the top itself. With
        // a top of 1000, 905 is kept, while 200 or 1100 gives 1000.
        entry_.lineAscent = ascent > 0 && ascent < top && ascent > top / 4 ? ascent : top;
        // Likewise below the baseline, with a twelfth as the lower limit. With a bottom of -240,
        // -212 is kept, while -10 or -300 gives -240.
        entry_.lineDescent = descent < 0 && descent > bottom && descent < bottom / 12 ? descent : bottom;
        constexpr int16_t widestCredibleGap = 200;
        const int16_t gap = face_.table("hhea").s16(hheaLineGap);
        // The limit of 200 applies to raw font units, before scaling. A gap of 67 units at 2048
        // per em passes and becomes about 32.7.
        entry_.lineGap = gap <= widestCredibleGap && !os2_.empty() ? saturate(scaled(gap) * QUFixedOne) : 0;
    }

    void readLetterHeights() {
        // The two heights belong to the OS/2 table only from version 2 on, so both the version and
        // the size are tested before reading them.
        if (os2_.size() >= os2::version2Size && os2_.u16(os2::version) >= 2) {
            entry_.xHeight = scaledUp(os2_.s16(os2::xHeight));
            entry_.capHeight = scaledUp(os2_.s16(os2::capHeight));
        }
        // Without TrueType outlines there is nothing to measure: the heights stay as read above,
        // or 0, and spaceHasOutline stays 0.
        if (!face_.has("glyf") || !face_.has("loca")) return;
        const GlyphLocations locations = face_.locations();
        const auto topOf = [&](char letter) {
            const uint16_t glyph = glyphOf(letter);
            // A glyph without an outline has no header to read a height from, so it counts as 0.
            return locations.hasOutline(glyph) ? scaledUp(face_.table("glyf").s16(locations.offset(glyph) + glyphYMax))
                                               : 0;
        };
        // If either height is missing, both are measured, so that the pair comes from one source.
        if (entry_.xHeight == 0 || entry_.capHeight == 0) {
            entry_.capHeight = topOf('H');
            entry_.xHeight = topOf('x');
        }
        entry_.spaceHasOutline = locations.hasOutline(glyphOf(' '));
    }

    const SfntFace& face_;
    YTFSysFontEntry& entry_;
    FontTable os2_;
    std::optional<CmapSubtable> cmap_;
};

// Derives the names from one another: baseName from displayName, keyName from baseName, and
// styledName from baseName or fullName, so those must be set before it.
void setNames(YTFSysFontEntry& entry, std::string_view displayName, const FaceNames& names) {
    const auto inHostCodePage = [](std::u16string_view name) { return toCodePage(QUGetACP(), name); };
    entry.language = names.language;
    // A "?" marks a character that a code page conversion lost. Such a name is useless for
    // display, so the English full name takes its place, as it does for an empty one.
    entry.displayName = displayName.empty() || contains(displayName, "?")
                            ? std::string(names.englishFull.begin(), names.englishFull.end())
                            : displayName;
    entry.baseName = withoutRegular(entry.displayName);
    entry.keyName = withoutSpaces(entry.baseName);
    entry.fullName = withoutSpaces(inHostCodePage(names.englishFull));
    // A display name outside ASCII cannot serve for the PDF spelling here, so the English name is
    // used then.
    entry.styledName = YTFToPDFStyleName(isAscii(entry.displayName) ? entry.baseName : entry.fullName);
    entry.familyKey = withoutSpaces(inHostCodePage(names.englishFamily));
    entry.postScriptName = inHostCodePage(names.postScript);
    entry.unicodeFullName = unitsToBytes(names.nativeFull);
}

}  // namespace

std::optional<YTFSysFontEntry> YTFSysFontReadEntry(std::string_view displayName, uint32_t faceIndex,
                                                   const std::string& path) {
    const auto face = SfntFace::from(MappedFile::open(path), faceIndex);
    if (!face || face->table("maxp").empty()) return std::nullopt;
    // Either table may be absent, but one that the face lists and that still comes out empty makes
    // the whole face unreadable.
    for (const std::string_view optional : {"OS/2", "post"})
        if (face->has(optional) && face->table(optional).empty()) return std::nullopt;
    const auto names = readFaceNames(face->table("name"));
    if (!names) return std::nullopt;

    YTFSysFontEntry entry;
    entry.path = path;
    entry.faceIndex = faceIndex;
    setNames(entry, displayName, *names);
    EntryReader(*face, entry).readNumbers(names->symbol);
    return entry;
}

}  // namespace nimbrel
