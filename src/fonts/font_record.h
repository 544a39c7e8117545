// The record behind a QDFont: what drawing and text extraction need of a font dictionary.
//
// A record is built once and then only read, until the font's objects change: then whoever looks it up next has it read
// again in place, since hosts have its address. What is costly and seldom needed (ToUnicode data, glyph procedures, the
// descendant, the render font) is added on first use, under the record's lock.
#pragma once

#include <nimbrel/fonts.h>

#include <bitset>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "fonts/cmap/cmap.h"
#include "fonts/encodings.h"
#include "geometry/rect.h"
#include "objects/sources.h"

namespace nimbrel {

class DocumentFonts;
struct QDRenderFont;
struct ToUnicodeMap;
struct ToUnicodeEntry;

struct CIDWidthRange {
    uint32_t low, high;
    uint16_t width;
    /// The range is an element of an array of widths that starts at this CID.
    std::optional<uint16_t> arrayStart;
};

/// The vertical advance of a glyph, and the vector from its horizontal to its vertical origin, in em.
struct VerticalMetrics {
    QUFixed advance;
    float x, y;
};

struct CIDVerticalRange {
    uint32_t low, high;
    VerticalMetrics metrics;
};

/// The large tables of a CID font, which a Type0 record shares with its descendant.
struct CIDFontTables {
    RangeTable<CIDWidthRange> widths;
    RangeTable<CIDVerticalRange> verticalMetrics;
    Bytes cidToGid;
};

/// The procedure of a Type 3 glyph.
struct GlyphProgram {
    QabObj stream{};
    Bytes bytes;                        ///< The decoded content.
    std::array<QUFixed, 6> operands{};  ///< Of the leading d0 or d1.
    bool uncoloured = false;            ///< It paints in the colour of the text.
    bool bad = false;                   ///< It is missing, empty or unreadable.
};

/// One entry of a Type 3 font's CharProcs.
struct GlyphProc {
    QUAtom name = 0;
    QabObj stream{};
    /// Read on first use.
    std::shared_ptr<const GlyphProgram> program{};
    Sources sources{};
};

/// The part of a record that is read from the dictionary. Names are atoms, 0 meaning none.
struct FontDetails {
    QabObj fontDict{};
    QabObj descendantFonts{};
    QabObj toUnicodeObj{};
    QUAtom subtype = 0;
    QUAtom baseFont = 0;
    QUAtom name = 0;  ///< BaseFont, or the Name of a Type 3 font.

    QabObj encodingObj{};
    QUAtom encoding = 0;  ///< The name of an encoding or of a CMap.
    std::shared_ptr<const CustomEncoding> ownEncoding;
    CMapPtr cmap;  ///< Set when `encoding` names a CMap.
    bool isCMapEncoding = false;
    uint16_t wMode = 0;
    CodeNames glyphNames{};          ///< Of the one-byte codes.
    std::bitset<256> differences;    ///< The codes that a Differences array names.
    bool namesBaseEncoding = false;  ///< The other codes do not merely have the names of a default.
    uint16_t charSet = 0;
    uint32_t codePage = 0;

    uint32_t flags = 0;
    QDFontMetrics metrics{};
    bool embedded = false;
    bool italic = false;

    int32_t firstChar = 0;
    std::array<uint16_t, 256> widths{};  ///< Of a simple font.
    uint16_t defaultWidth = 0;
    bool hasDefaultWidth = false;

    // Type0 fonts and their descendants
    QUAtom cidSystemInfo = 0;
    QUAtom registry = 0;
    QUAtom ordering = 0;
    int32_t supplement = 0;
    bool identityCID = false;  ///< The CIDs are the glyph numbers of one particular font program.
    std::shared_ptr<const CIDFontTables> cid;
    QUFixed dw2Position = 0;
    QUFixed dw2Advance = 0;

    // Type 3 fonts
    QabObj charProcs{};
    QUFixedRect type3BBox{};
    QUFixedMatrix fontMatrix{};
    QURealMatrix fontMatrixReal{};
    std::vector<QUFixed> type3Widths;  ///< By code, through the FontMatrix.
    int32_t type3WidthScale = 1;       ///< What turns them into thousandths.

    // What substitution decided: the face in use, its kind, and its code page when it is a CJK font.
    QUAtom substName = 0;
    QUAtom substType = 0;
    uint32_t substCodePage = 0;
};

}  // namespace nimbrel

struct QDFontRec : nimbrel::FontDetails {
    std::shared_ptr<nimbrel::DocumentFonts> documentFonts;
    std::unique_ptr<const nimbrel::NameNumber> number;  ///< Of a Type 3 font without a name.

    /// Guards the members below.
    mutable std::recursive_mutex lock;
    mutable std::vector<nimbrel::GlyphProc> glyphProcs;  ///< Sorted by name.
    mutable nimbrel::UpToDate<bool> usesResources;       ///< Whether any of these glyphs names one.
    mutable nimbrel::UpToDate<std::shared_ptr<const nimbrel::ToUnicodeMap>> toUnicode;
    mutable nimbrel::UpToDate<uint32_t> rankedCodePage;  ///< The best for the ToUnicode values; 0 for none.
    mutable nimbrel::UpToDate<std::array<uint16_t, 256>> widthsByCode;
    mutable std::unique_ptr<nimbrel::CodeNames> programEncoding;
    std::unique_ptr<QDFontRec> descendant;
    std::shared_ptr<nimbrel::QDRenderFont> renderFont;

    // What callers have put here, and no object says. It stays when the record is read again.
    std::optional<QDFontMetrics> givenMetrics;
    std::shared_ptr<const nimbrel::ToUnicodeMap> givenToUnicode;
    QabObj givenInsteadOf{};  ///< The ToUnicode entry that it has taken the place of.
};

namespace nimbrel {

// Life cycle. The document layer's resource cache owns the records.

std::unique_ptr<QDFontRec> QDFontRecNew(QabObj fontObject);
/// The cached record, built on first use; null for an object that is no dictionary.
QDFont QDResCacheAcquireFont(QabObj fontObject, bool* created = nullptr);

/// Has the record read codes in this way, until the dictionary gets another ToUnicode.
void QDFontSetToUnicodeRanges(QabObj fontObject, std::vector<ToUnicodeEntry> entries);

// Accessors

inline uint16_t QDFontGetWMode(const QDFontRec* font) { return font->wMode; }
inline bool QDFontHasCIDToGIDMap(const QDFontRec* font) { return font->cid && !font->cid->cidToGid.empty(); }
/// nullopt for a CID outside the CIDToGIDMap, and without one.
std::optional<uint16_t> QDFontMapCIDToGID(const QDFontRec* font, uint32_t cid);

inline void QDFontSetSubstCodePage(QDFont font, uint32_t codePage) { font->substCodePage = codePage; }
inline void QDFontSetSubstInfo(QDFont font, QUAtom name, QUAtom subtype) {
    font->substName = name;
    font->substType = subtype;
}

/// A box that the lines of the font fit in, for fonts whose FontBBox cannot be believed.
QUFixedRect QDFontGetLineMetrics(const QDFontRec* font);

// Type 3 fonts

/// How large the glyphs are in em, by their average width: 1 in an ordinary text font.
float type3GlyphScale(const QDFontRec& font);
/// The FontBBox in em, or a usual box at the scale of the glyphs where that is empty or a mere token, or lies below the
/// line. In text that is `mirrored` top to bottom, below is above.
YRipRect type3GlyphBox(const QDFontRec& font, bool mirrored);

/// The procedure of a glyph, decoded on first use; null when there is none.
std::shared_ptr<const GlyphProgram> glyphProgramOf(const QDFontRec* font, QUAtom glyphName);

}  // namespace nimbrel
