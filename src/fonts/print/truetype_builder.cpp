/*
 * Writes a TrueType file from glyphs whose outlines are already encoded. The constructor puts in
 * the blank glyphs, each successful add appends to the glyf, loca and hmtx tables and updates the
 * extremes and the sum of the advances, and save derives the remaining tables from these and joins
 * them. Glyph numbers follow the order of the add calls, and save leaves the builder as it was.
 */
#include "fonts/print/truetype_builder.h"

#include <algorithm>
#include <map>

#include "fonts/system/sfnt_face.h"
#include "fonts/system/sfnt_writer.h"
#include "platform/code_page_conversion.h"

namespace nimbrel {
namespace {

// The byte table of cmapTable holds glyph numbers in single bytes, so 255 must be the last one.
constexpr size_t mostGlyphs = 256;
constexpr uint32_t versionOne = 0x00010000;

// Negative values wrap to their two's complement form, as the tables want them: -333 is written as
// 0xFEB3.
void append16(Bytes& table, std::initializer_list<int> values) {
    for (const int value : values) appendBigEndian(table, uint16_t(value), 2);
}
void append32(Bytes& table, std::initializer_list<uint32_t> values) {
    for (const uint32_t value : values) appendBigEndian(table, value, 4);
}
void append(Bytes& table, std::string_view bytes) { table.insert(table.end(), bytes.begin(), bytes.end()); }

bool isSymbol(uint16_t code) { return code >= 0xF000 && code <= 0xF0FF; }

Bytes nameTable(std::u16string_view faceName, bool symbol) {
    constexpr int macintoshRoman = 0, americanEnglish = 0x0409;
    const std::u16string_view texts[] = {faceName, u"Regular", u"Unique ID", faceName, u"1.0"};
    Bytes table, strings;
    const int count = 2 * int(std::size(texts)), headerSize = 6, recordSize = 12;
    append16(table, {0, count, headerSize + count * recordSize});
    // The records must be sorted by platform and then by name number, so Macintosh goes first and
    // id restarts at 1 for Windows.
    for (const bool windows : {false, true}) {
        for (int id = 1; const std::u16string_view text : texts) {
            const size_t start = strings.size();
            if (windows)
                for (const char16_t unit : text) append16(strings, {unit});
            else
                append(strings, toCodePage(QUGetACP(), text));
            append16(table,
                     {windows ? windowsPlatform : macintoshPlatform, windows && !symbol,
                      windows ? americanEnglish : macintoshRoman, id++, int(strings.size() - start), int(start)});
        }
    }
    table.insert(table.end(), strings.begin(), strings.end());
    return table;
}

/// One table by the codes' low bytes, and one by the codes.
Bytes cmapTable(const std::map<uint16_t, uint16_t>& glyphOfCode, bool symbol) {
    constexpr int byteTableOffset = 20, byteTableSize = 262;
    Bytes table;
    append16(table, {0, 2, macintoshPlatform, 0, 0, byteTableOffset});
    // On Windows, encoding 0 stands for symbols and 1 for Unicode. The second table starts at 20 +
    // 262 = 282.
    append16(table, {windowsPlatform, !symbol, 0, byteTableOffset + byteTableSize});

    std::array<uint8_t, 256> glyphOfByte{};
    // Symbol code 0xF041 fills byte 0x41. The map goes in ascending order, so where two codes
    // share a low byte the higher one keeps it.
    for (const auto& [code, glyph] : glyphOfCode) glyphOfByte[code & 0xFF] = uint8_t(glyph);
    append16(table, {0, byteTableSize, 0});
    table.insert(table.end(), glyphOfByte.begin(), glyphOfByte.end());

    const Bytes segments = makeCmapSegments(glyphOfCode);
    table.insert(table.end(), segments.begin(), segments.end());
    return table;
}

}  // namespace

// From 252 expected glyphs on, a single blank one leaves room for up to 255 others.
QDTrueTypeBuilder::QDTrueTypeBuilder(size_t expectedGlyphs) : reservedGlyphs_(expectedGlyphs < 252 ? 4 : 1) {
    constexpr uint16_t blankAdvance = 277;  // given
    // loca holds one offset more than there are glyphs: glyph i lies between entries i and i + 1,
    // and add appends its end.
    append32(loca_, {0});
    for (size_t i = 0; i < reservedGlyphs_; ++i) add({.advance = blankAdvance});
}

uint16_t QDTrueTypeBuilder::add(const QDTrueTypeGlyph& glyph) {
    // The first blank glyph took number 0 in the constructor, so 0 is free to mean failure here.
    if (entries_.size() == mostGlyphs) return 0;
    const auto index = uint16_t(entries_.size());
    entries_.push_back({glyph.code, index});

    const auto raise = [&](auto field) { most_.*field = std::max(most_.*field, glyph.*field); };
    const auto lower = [&](auto field) { most_.*field = std::min(most_.*field, glyph.*field); };
    raise(&QDTrueTypeGlyph::xMax);
    raise(&QDTrueTypeGlyph::yMax);
    raise(&QDTrueTypeGlyph::contourCount);
    raise(&QDTrueTypeGlyph::pointCount);
    raise(&QDTrueTypeGlyph::advance);
    lower(&QDTrueTypeGlyph::xMin);
    lower(&QDTrueTypeGlyph::yMin);
    // Works as a minimum, since the upper bound is the value so far: an advance of 500 with an
    // xMax of 530 lowers 0 to -30, and an advance of 600 would then leave it there.
    minRightSideBearing_ = int16_t(std::clamp(glyph.advance - glyph.xMax, INT16_MIN, int(minRightSideBearing_)));
    advanceSum_ += glyph.advance;

    glyf_.insert(glyf_.end(), glyph.outline.begin(), glyph.outline.end());
    // Equal neighbours mark a glyph without an outline. headTable declares long locations, which
    // hold byte offsets as they are, so an outline may have an odd length.
    append32(loca_, {uint32_t(glyf_.size())});
    append16(hmtx_, {glyph.advance, glyph.xMin});
    return index;
}

// The measures in the tables below are given.

Bytes QDTrueTypeBuilder::headTable() const {
    constexpr uint32_t magicNumber = 0x5F0F3CF5;
    constexpr int leftSideBearingAtZero = 2, unitsPerEm = 1000, smallestSize = 1, leftToRight = 2, longLocations = 1;
    Bytes table;
    append32(table, {versionOne, /*revision=*/0, /*checkSumAdjustment=*/0, magicNumber});
    append16(table, {leftSideBearingAtZero, unitsPerEm});
    append32(table, {/*created=*/0, 0, /*modified=*/0, 0});
    append16(table,
             {most_.xMin, most_.yMin, most_.xMax, most_.yMax, /*macStyle=*/0, smallestSize, leftToRight, longLocations,
              /*glyphDataFormat=*/0});
    return table;
}

Bytes QDTrueTypeBuilder::hheaTable() const {
    constexpr int ascender = 667, descender = -333, lineGap = 32;
    Bytes table;
    append32(table, {versionOne});
    append16(table,
             {ascender, descender, lineGap, most_.advance, /*minLeftSideBearing=*/most_.xMin, minRightSideBearing_,
              /*xMaxExtent=*/most_.xMax, /*caretSlope=*/1, 0, /*caretOffset=*/0});
    append16(table, {0, 0, 0, 0, /*metricDataFormat=*/0, int(entries_.size())});
    return table;
}

Bytes QDTrueTypeBuilder::os2Table(bool symbol, uint16_t lastCode) const {
    constexpr int medium = 500, normalWidth = 5, previewOrEditable = 12, regular = 0x0040, symbolFamily = 5;
    Bytes table;
    // The constructor has added at least one glyph, so the divisor is not 0.
    append16(table, {/*version=*/0, int(advanceSum_ / entries_.size()), medium, normalWidth, previewOrEditable});
    append16(table, {/*subscript=*/700, 650, 0, 138, /*superscript=*/700, 650, 0, 477, /*strikeout=*/50, 259});
    append16(table, {/*sFamilyClass=*/0, /*panose=*/(symbol ? symbolFamily : 0) << 8, 0, 0, 0, 0});
    append32(table, {/*ulUnicodeRange=*/0, 0, 0, 0, /*achVendID=*/0});
    // The last value is a distance below the baseline, hence the changed sign: a yMin of -210
    // gives 210.
    append16(table,
             {regular, /*usFirstCharIndex=*/32, lastCode, /*sTypoAscender=*/728, -210, 150, most_.yMax, -most_.yMin});
    return table;
}

Bytes QDTrueTypeBuilder::maxpTable() const {
    Bytes table;
    append32(table, {versionOne});
    append16(table, {int(entries_.size()), most_.pointCount, most_.contourCount});
    append16(table, {/*composite points and contours=*/0, 0, /*maxZones=*/0, 0, 0, 0, 0, 0, 0});
    append16(table, {/*maxComponentElements=*/1, /*maxComponentDepth=*/1});
    return table;
}

Bytes QDTrueTypeBuilder::save(std::u16string_view faceName) const {
    // Of two glyphs with one code, the first has it.
    std::map<uint16_t, uint16_t> glyphOfCode;
    // The blank glyphs have code 0 and are left out, so they get no place in either character map.
    for (const Entry& entry : std::span(entries_).subspan(reservedGlyphs_))
        glyphOfCode.emplace(entry.code, entry.glyph);
    const auto symbols = std::ranges::count_if(entries_, isSymbol, &Entry::code);
    const auto coded = std::ranges::count_if(
        entries_, [](uint16_t code) { return code != 0; }, &Entry::code);
    // Integer division rounds down: of 5 coded glyphs 3 must be symbols, and without codes 0 > 0
    // makes it a text font.
    const bool symbol = symbols > coded / 2;

    Bytes post;
    constexpr uint32_t withoutGlyphNames = 0x00030000;
    append32(post, {withoutGlyphNames, /*italicAngle=*/0});
    append16(post, {/*underlinePosition=*/-100, /*underlineThickness=*/50});
    append32(post, {/*isFixedPitch=*/0, 0, 0, 0, 0});

    const Bytes os2 = os2Table(symbol, glyphOfCode.empty() ? 0 : glyphOfCode.rbegin()->first);
    const Bytes cmap = cmapTable(glyphOfCode, symbol), head = headTable(), hhea = hheaTable(), maxp = maxpTable(),
                name = nameTable(faceName, symbol);
    // The directory of such a file is sorted by tag in byte order, which puts OS/2 before the
    // lowercase tags.
    const SfntTable tables[] = {{"OS/2", os2},   {"cmap", cmap},  {"glyf", glyf_}, {"head", head}, {"hhea", hhea},
                                {"hmtx", hmtx_}, {"loca", loca_}, {"maxp", maxp},  {"name", name}, {"post", post}};
    return joinSfntTables(sfntVersion::TrueType, tables);
}

}  // namespace nimbrel
