/*
 * Answers questions about a font from its dictionary, its loaded font record or the system font
 * that it was made from: attributes, widths, glyph boxes, and the way from codes to text and back.
 * The encoding of a QDEFontRec, given or read from the dictionary, tells how strings split into
 * codes and which characters they mean. The functions that walk a string take one code at a time
 * from its front until nothing is left. Text for a system font goes the other way, from characters
 * to two-byte glyph codes.
 */
#include "edit/fonts/font.h"

#include <cstring>

#include "document/number_arrays.h"
#include "edit/errors.h"
#include "fonts/cmap/collections.h"
#include "fonts/embed/installed_characters.h"
#include "fonts/font_record.h"
#include "fonts/standard_fonts.h"
#include "fonts/system/sfnt_face.h"
#include "fonts/to_unicode.h"
#include "fonts/vertical_forms.h"
#include "geometry/public_types.h"
#include "support/memory.h"
#include "support/text/pdf_text.h"

using namespace nimbrel;

namespace {

void takeMetrics(QDEFontAttrs& attrs, const QDFontMetrics& metrics) {
    // The block from `flags` up to `reserved` is copied as raw bytes, so both structures must keep
    // these fields in the same order and with the same types. The assertion compares only the
    // distance to italicAngle; a swap of two fields of equal size between the ends would pass it.
    static_assert(offsetof(QDEFontAttrs, italicAngle) - offsetof(QDEFontAttrs, flags) ==
                  offsetof(QDFontMetrics, italicAngle));
    std::memcpy(&attrs.flags, &metrics, offsetof(QDFontMetrics, reserved));
}

void takeDescriptor(QDEFontAttrs& attrs, QabObj descriptor) {
    attrs.flags = uint32_t(getInt(descriptor, atom::Flags).value_or(0));
    const std::pair<QUAtom, int16_t QDEFontAttrs::*> metrics[] = {
        {atom::MissingWidth, &QDEFontAttrs::missingWidth},
        {atom::StemV, &QDEFontAttrs::stemV},
        {atom::StemH, &QDEFontAttrs::stemH},
        {atom::CapHeight, &QDEFontAttrs::capHeight},
        {atom::XHeight, &QDEFontAttrs::xHeight},
        {atom::Ascent, &QDEFontAttrs::ascent},
        {atom::Descent, &QDEFontAttrs::descent},
        {atom::Leading, &QDEFontAttrs::leading},
        {atom::MaxWidth, &QDEFontAttrs::maxWidth},
        {atom::AvgWidth, &QDEFontAttrs::avgWidth},
        {atom::ItalicAngle, &QDEFontAttrs::italicAngle},
    };
    // A missing key gives 0, so after this no metric in the table keeps an earlier value.
    for (const auto& [key, field] : metrics) attrs.*field = int16_t(getInt(descriptor, key).value_or(0));
}

QUAtom baseFontOf(QabObj fontDict) {
    // A Type 3 font has no BaseFont; the nearest thing is its optional Name.
    const bool type3 = getName(fontDict, atom::Subtype) == atom::Type3;
    return getName(fontDict, type3 ? atom::Name : atom::BaseFont).value_or(QUAtomNull);
}

/// Wide and high enough to be around the glyphs of a font, in em.
bool isPlausible(const QURealRect& box) {
    constexpr float smallest = 0.256F, highest = 2;  // given
    const float height = box.top - box.bottom;
    // The width has no upper limit, but the height has. A box 1 em wide from -0.2 to 0.9 passes
    // with a height of 1.1; an empty box fails on its width, and one 2.5 em high fails the last
    // test.
    return box.right - box.left >= smallest && height >= smallest && height <= highest;
}

// With a matrix of thousandths, an edge at 750 comes out as 0.75.
QURealRect inEm(const QUFixedRect& box, const QURealMatrix& toEm) {
    const QURealRect stated = QUFixedRectToReal(box);
    QURealRect result;
    QURealMatrixTransformRect(&result, &toEm, &stated);
    return result;
}

}  // namespace

Ref<QDSysEncodingRec> QDEFontRec::encoding() {
    // An encoding that was given wins over the dictionary. Otherwise the dictionary is read
    // through encoding_, and the result may be null for a composite font.
    if (givenEncoding_) return givenEncoding_;
    return encoding_.get([&] { return encodingOf(object); });
}

bool QDEFontRec::isComposite() const { return getName(object, atom::Subtype) == atom::Type0; }

// Goes by the name in the dictionary alone, so the font need not be loaded. An Encoding that is a
// stream does not count, whatever its CMap does.
bool QDEFontRec::hasGlyphCodes() const {
    const auto encoding = getName(object, atom::Encoding);
    return isComposite() && (encoding == atom::Identity_H || encoding == atom::Identity_V);
}

namespace nimbrel {

QURealRect FontCodes::glyphBox() const {
    constexpr QURealMatrix thousandths = {0.001F, 0, 0, 0.001F, 0, 0};
    // Without a font record, one em square above the baseline has to do.
    if (!font_) return {0, 1, 1, 0};
    if (font_->subtype == atom::Type3) {
        const QURealRect box = inEm(font_->type3BBox, font_->fontMatrixReal);
        // A box with no height is still returned when there are no widths, because
        // std::ranges::max must not be given an empty range.
        if (box.top != box.bottom || font_->type3Widths.empty()) return box;
        // Such fonts say nothing of the height of their glyphs, which will not be much more than the width of the
        // widest.
        const float widest = QUFixedToFloat(std::ranges::max(font_->type3Widths));
        // A widest glyph of 0.6 gives a box 0.6 wide that reaches from 0.6 above the baseline to
        // 0.6 below it.
        return {0, widest, widest, -widest};
    }
    const QURealRect box = inEm(QDFontGetLineMetrics(font_), thousandths);
    if (isPlausible(box)) return box;
    // The font's own metrics are not believable, so the box comes from the standard metrics found
    // by the font's name.
    QDFontMetrics standard;
    QDFontGetStdMetrics(font_->baseFont, standard);
    return inEm(standard.fontBBox, thousandths);
}

// Gives the null object for a simple font, which is how descriptorOf and attrsOf tell the two
// apart.
QabObj descendantOf(QabObj fontDict) { return at(get(fontDict, atom::DescendantFonts), 0); }

// In a composite font the descriptor belongs to the descendant, not to the Type0 dictionary.
QabObj descriptorOf(QabObj fontDict) {
    const QabObj cidFont = descendantOf(fontDict);
    return get(isNull(cidFont) ? fontDict : cidFont, atom::FontDescriptor);
}

QDEFontAttrs attrsOf(QDEFontRec& font) {
    const QabObj cidFont = descendantOf(font.object), descriptor = descriptorOf(font.object);
    const QUAtom subtype = getName(font.object, atom::Subtype).value_or(QUAtomNull);
    // For a simple font this is null, which leaves registry and ordering at QUAtomNull and
    // supplement at 0.
    const QabObj systemInfo = get(cidFont, atom::CIDSystemInfo);
    const auto nameIn = [&](QUAtom key) {
        const auto text = getString(systemInfo, key);
        return text ? atomOf(*text) : QUAtomNull;
    };
    QDEFontAttrs attrs{
        .name = baseFontOf(font.object),
        .type = subtype,
        .encoding = font.encoding() ? font.encoding()->name() : QUAtomNull,
        .cidFontType = getName(cidFont, atom::Subtype).value_or(QUAtomNull),
        .writingMode = font.encoding() && font.encoding()->isVertical(),
        .psName = QUAtomNull,
        .language = QUAtomNull,
        .registry = nameIn(atom::Registry),
        .ordering = nameIn(atom::Ordering),
        .supplement = getInt(systemInfo, atom::Supplement).value_or(0),
    };
    // The descriptor comes first, then the standard metrics for the font's name. A Type 3 font
    // without a descriptor gets neither, and its metrics stay 0 from the initializer above.
    if (isDict(descriptor)) {
        takeDescriptor(attrs, descriptor);
    } else if (subtype != atom::Type3) {
        QDFontMetrics standard;
        QDFontGetStdMetrics(attrs.name, standard);
        takeMetrics(attrs, standard);
    }
    // A Type 3 font keeps its box in the font dictionary, so that is read even if the font has a
    // descriptor.
    if (isDict(descriptor) || subtype == atom::Type3)
        QDArrayToFixedRect(get(subtype == atom::Type3 ? font.object : descriptor, atom::FontBBox), &attrs.fontBBox);
    // Must come after the metrics, since the flags are filled in by them.
    attrs.charSet = attrs.flags & QDFontNonsymbolic ? "Roman"_atom : QUAtomNull;
    return attrs;
}

GlyphCodes glyphCodesOf(const QDEFontRec& font, std::u16string_view text, bool substitute) {
    // Both the system font and its entry are needed, as glyphs are looked up in the installed font
    // and not in the dictionary.
    require(font.sysFont && font.sysFont->entry);
    const YTFSysFontEntry& entry = *font.sysFont->entry;
    const uint16_t fullStop = QDSysFontGetCodeWidth(entry, u'.', atom::Type0).code;
    // In vertical writing, brackets, dashes and full stops have forms of their own.
    const bool isVertical = getName(font.object, atom::Encoding) == atom::Identity_V;
    const auto face = isVertical ? SfntFace::open(entry.path, entry.faceIndex) : nullptr;
    GlyphCodes result;
    while (!text.empty()) {
        const char32_t character = firstCharacter(text);
        // A character beyond U+FFFF takes two units, so the step depends on the character.
        text.remove_prefix(unitCountOf(character));
        uint16_t glyph = QDSysFontGetCodeWidth(entry, character, atom::Type0).code;
        // The vertical form replaces the glyph, but the meaning recorded below stays the character
        // itself.
        if (face && glyph) glyph = QDOTVerticalGlyph(face->table("GSUB"), glyph);
        // Without substitution a missing character is dropped, so the result can have fewer codes
        // than the text has characters.
        if (!glyph && !substitute) continue;
        if (!glyph) result.substituted = true;
        // A substitute is recorded as a full stop and not as the character it replaces, so the
        // meaning agrees with what is shown.
        result.meanings.push_back({glyph ? glyph : fullStop, 1, {glyph ? character : U'.'}});
        // Two bytes, high byte first, as the Identity encodings read them: glyph 0x0124 becomes 01
        // 24.
        appendBigEndian(result.codes, result.meanings.back().code, 2);
    }
    return result;
}

GlyphCodes QDEFontStringToGlyphCodes(QDEFontRec& font, ByteView string) {
    require(font.sysFont != nullptr);
    const bool anyOrdering = font.flags & QDEFontAnyOrdering;
    const QDCMapRec* cmap = font.encoding() ? font.encoding()->cmap.get() : nullptr;
    // QDEFontAnyOrdering passes 0 in place of the font's own ordering. Characters without a glyph
    // are left out of the codes.
    return glyphCodesOf(font, QDSysFontStringToUnicode(cmap, anyOrdering ? 0 : font.sysFont->ordering(), string),
                        /*substitute=*/false);
}

}  // namespace nimbrel

QDEFont QDEFontCreateFromQabObj(const QabObj* dictionary) {
    return guarded([&] {
        require(dictionary && isDict(*dictionary));
        return QDEWrapperCacheLookup<QDEFontRec>(*dictionary);
    });
}

void QDEFontGetQabObj(QDEFont font, QabObj* dictionary) {
    guarded([&] { setIfGiven(dictionary, checked<QDEFontRec>(font).handOut()); });
}

QDSysFont QDEFontGetSysFont(QDEFont font) {
    return guarded([&] { return font ? checked<QDEFontRec>(font).sysFont.get() : nullptr; });
}

QUBool QDEFontIsMultiByte(QDEFont font) {
    return guarded([&]() -> QUBool { return checked<QDEFontRec>(font).isComposite(); });
}

QUBool QDEFontIsEmbedded(QDEFont font) {
    return guarded([&]() -> QUBool {
        const QDEFontRec& record = checked<QDEFontRec>(font);
        // A font that has a system font gives false without being loaded, and one that fails to
        // load counts as not embedded.
        return !record.sysFont && valueOr(false, [&] { return QDFontFromQabObj(record.object)->embedded; });
    });
}

void QDEFontGetAttrs(QDEFont font, QDEFontAttrs* attrs, uint32_t size) {
    guarded([&] {
        require(attrs && size > 0);
        const QDEFontAttrs found = attrsOf(checked<QDEFontRec>(font));
        copyAtMost(&found, sizeof found, attrs, int32_t(size));
    });
}

int32_t QDEFontGetNumCodeBytes(QDEFont font, const uint8_t* codes, int32_t length) {
    return guarded([&]() -> int32_t {
        QDEFontRec& record = checked<QDEFontRec>(font);
        require(codes && length > 0);
        if (!record.isComposite()) return 1;
        // The flags settle the length without the CMap. Other composite fonts must ask it, as its
        // codes may differ in length.
        if (record.flags & (QDEFontGlyphCodes | QDEFontUnicodeText)) return 2;
        // encodingOf gives null for a composite font whose CMap cannot be had.
        require(record.encoding() != nullptr, error::WrongContentObject);
        return record.encoding()->cmap->nextCode({codes, size_t(length)}).length;
    });
}

void QDEFontGetWidths(QDEFont font, int16_t* widths) {
    guarded([&] {
        const QDEFontRec& record = checked<QDEFontRec>(font);
        // A null array ends the call before the test for composite fonts, so it is no error for
        // them either. Otherwise the array must have room for 256 widths.
        if (!widths) return;
        require(!record.isComposite(), error::NoFontWidths);
        const QDFont font = QDFontFromQabObj(record.object);
        for (uint32_t code = 0; code < 256; ++code) widths[code] = QDFontGetCodeWidthCore(font, {code, 1}).thousandths;
    });
}

int32_t QDEFontSumWidths(QDEFont font, const uint8_t* codes, int32_t length) {
    return guarded([&] {
        const FontCodes reader = checked<QDEFontRec>(font).codes();
        int32_t sum = 0;
        for (ByteView rest = hostArray(codes, length); !rest.empty();) {
            const ShownCode code = reader.next(rest);
            sum += code.width;
            // A string may end in the middle of a code: if one byte is left and the code is two
            // long, the step is cut to 1, as subspan must not go past the end. The loop relies on
            // a length of at least 1.
            rest = rest.subspan(std::min<size_t>(code.length, rest.size()));
        }
        return sum;
    });
}

int32_t QDEFontGetOneByteEncoding(QDEFont font, QUAtom* glyphNames) {
    return guarded([&] {
        QDEFontRec& record = checked<QDEFontRec>(font);
        // A composite font has no table of single-byte names; 0 tells the host that the array was
        // left as it was.
        if (record.isComposite()) return 0;
        std::ranges::copy(record.encoding()->glyphNames(), glyphNames);
        return 1;
    });
}

int32_t QDEFontTranslateGlyphIdsToUnicode(QDEFont font, const uint8_t* codes, int32_t length, uint8_t* text,
                                          int32_t size) {
    return guarded([&] {
        QDEFontRec& record = checked<QDEFontRec>(font);
        const QabObj entry = get(record.object, atom::ToUnicode);
        require(!isNull(entry));
        const ToUnicodeMap toUnicode = parseToUnicode(entry);
        const FontCodes reader = record.codes();
        std::u16string units;
        for (ByteView rest = hostArray(codes, length); !rest.empty();) {
            const size_t codeLength = std::min<size_t>(reader.next(rest).length, rest.size());
            const uint32_t code = bigEndianValue(rest.first(codeLength));
            const ToUnicodeEntry* found = toUnicode.entries.find(code);
            // Codes that the map does not know add nothing to the text.
            if (found && !found->text.empty()) {
                units += found->text;
                // An entry can cover a range and holds the text of its lowest code, so the
                // distance from there is added to the last unit. If the range starts at 0x20 with
                // "A", code 0x23 gives U+0041 + 3, which is "D".
                units.back() = char16_t(units.back() + (code - found->low));
            }
            rest = rest.subspan(codeLength);
        }
        const std::string bytes = unitsToBytes(units);
        copyAtMost(bytes.data(), bytes.size(), text, size);
        // 0 means that the whole text fitted. Otherwise the result is the number of bytes needed,
        // so a host can ask with a null `text` first and call again with enough room.
        return text && size >= int32_t(bytes.size()) ? 0 : int32_t(bytes.size());
    });
}
