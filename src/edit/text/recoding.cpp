// The codes that the text of a run has in another font.
#include <algorithm>

#include "edit/text/text_part.h"
#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "fonts/font_text.h"
#include "fonts/glyph_names.h"
#include "platform/code_page_conversion.h"
#include "support/memory.h"
#include "text/glyph_reader.h"

namespace nimbrel {
namespace {

struct Recoded {
    Bytes codes;
    bool lossy = false;  ///< A full stop stands in for some character.
};

/// Writes text in the codes of a Type0 font.
class CMapEncoder {
public:
    explicit CMapEncoder(const QDFontRec& font)
        : cmap_(*font.cmap),
          ordering_(font.ordering),
          native_(standardCodePageOf(ordering_) ? QDCMapGetByName(QDCMapGetDefaultForOrdering(cmap_.name, ordering_))
                                                : nullptr) {}

    void add(char16_t unit) {
        if (addCode(codeOf(unit))) return;
        result.lossy = true;
        addCode(codeOf(u'.'));
    }

    /// False when there is no code for it.
    bool addCID(uint16_t cid) { return cid != noCID && addCode(cmap_.codeOf(cid)); }

    Recoded result;

private:
    bool addCode(uint32_t code) {
        if (code == noCode) return false;
        appendBigEndian(result.codes, code, code > 0xFF || cmap_.twoByte ? 2 : 1);
        return true;
    }

    uint32_t codeOf(char16_t unit) const {
        if (cmap_.unicodeKeyed) return unit;
        if (!native_) return encodeCharacter(QDCMapOrderingToCodePage(ordering_), unit).value_or(noCode);
        const uint16_t cid = cidOfCharacter(*native_, ordering_, unit);
        return cid == noCID ? noCode : cmap_.codeOf(cid);
    }

    const QDCMapRec& cmap_;
    const QUAtom ordering_;
    /// The CMap from the code page of the collection to its CIDs.
    const CMapPtr native_;
};

Recoded recodeByCID(const QDFontRec& source, const QDFontRec& target, ByteView codes) {
    const CIDToUnicode collection(source.ordering);
    CMapEncoder encoder(target);
    while (!codes.empty()) {
        const CharCode code = source.cmap->nextCode(codes);
        codes = codes.subspan(std::min<size_t>(code.length, codes.size()));
        const uint16_t cid = source.cmap->cidOf(code);
        if (encoder.addCID(cid)) continue;
        const std::u16string text = collection.textOf(cid);
        encoder.add(text.empty() ? replacementCharacter : text.front());
    }
    return std::move(encoder.result);
}

/// The text of a code in a simple font. Codes whose text nobody tells may stand for themselves, and two of the
/// ligatures are letters.
std::u16string readCode(GlyphReader& reader, QDFont font, ByteView code) {
    const GlyphText& glyph = reader.read(code, /*inCJK=*/false);
    if (glyph.charClass == CharClass::Alone) return shownText(font, code);
    const QUAtom name = glyph.charClass == CharClass::Ligature ? glyphNameOf(*font, code.front()) : 0;
    if (name == atom::OE || name == atom::oe) return {QDGlyphNameToUnicode(atomName(name))};
    std::u16string text;
    for (const auto [value, type] : glyph.characters()) text += value;
    return text;
}

/// The text of each code of a simple font, as the word finder reads it, or of all codes of a composite one. Symbol
/// fonts have their characters in a block of their own, and others have them at their codes.
std::vector<std::u16string> textsOf(QDFont font, ByteView codes) {
    std::vector<std::u16string> texts;
    if (font->cid) {
        texts.push_back(shownText(font, codes));
    } else {
        const Alphabet alphabet = Alphabet::unicode();
        GlyphReader reader(alphabet, *font);
        for (size_t i = 0; i < codes.size(); ++i) texts.push_back(readCode(reader, font, codes.subspan(i, 1)));
    }
    for (std::u16string& text : texts)
        for (char16_t& unit : text)
            if ((unit & 0xFF00) == symbolCodeBase) unit &= 0xFF;
    return texts;
}

bool isInWinAnsi(std::u16string_view text) {
    return std::ranges::all_of(text,
                               [](char16_t unit) { return encodeCharacter(codePage::Western, unit).has_value(); });
}

Recoded encodeSimple(QUAtom encoding, std::u16string_view text) {
    const std::string codes = toCodePage(codePage::Western, text, '.');
    return {recodeBetween(atom::WinAnsiEncoding, encoding, asBytes(codes)), !isInWinAnsi(text)};
}

/// Whether both fonts name the same encoding, and not one where each font numbers its own glyphs.
bool sharesEncoding(const QDEFontRec& source, const QDEFontRec& target) {
    const auto name = getName(source.object, atom::Encoding);
    return name && name == getName(target.object, atom::Encoding) && !target.hasGlyphCodes();
}

bool hasOwnMap(const QDEFontRec& font) { return !font.isComposite() && has(font.object, atom::ToUnicode); }

/// Whether the encoding of a simple font misleads. Subsets often number their glyphs, whatever encoding they name, and
/// old fonts leave theirs to their programs. A character that WinAnsi lacks says nothing of that, and is better kept by
/// its code. So is a ligature that the target has.
bool isMisread(const QDFontRec& font, ByteView codes, std::span<const std::u16string> texts, QUAtom target) {
    const Bytes encoded = recodeBetween(font.encoding, atom::WinAnsiEncoding, codes);
    const auto glyphOf = [](uint8_t code) { return QDEncodingGetGlyphName(atom::WinAnsiEncoding, code); };
    for (size_t i = 0; i < codes.size(); ++i) {
        // A ligature is named after the letters in it.
        const auto spelled = atomName(QDEncodingGetGlyphName(font.encoding, codes[i]));
        const bool isKept = texts[i].size() > 1 && std::ranges::equal(spelled, texts[i]) &&
                            QDEncodingTranslateCode(font.encoding, target, codes[i]) > 0;
        if (!isInWinAnsi(texts[i]) || isKept) continue;
        const std::string read = toCodePage(codePage::Western, texts[i]);
        if (read.size() != 1 || glyphOf(uint8_t(read.front())) != glyphOf(encoded[i])) return true;
    }
    return false;
}

bool sharesCollection(const QDFontRec& source, const QDFontRec& target) {
    const auto page = standardCodePageOf(source.ordering);
    return page && page == standardCodePageOf(target.ordering);
}

/// Nothing when a CMap is missing.
std::optional<Recoded> recode(const QDETextItemRec& run, const QDEFontRec& target) {
    require(run.font != nullptr);
    const bool fromComposite = run.font->isComposite();
    const QDFont source = QDFontFromQabObj(run.font->object);
    const QDFontRec &from = *source, &to = *QDFontFromQabObj(target.object);
    const std::vector<std::u16string> texts = textsOf(source, run.codes);
    const bool isByText = !fromComposite && !hasOwnMap(target) && isMisread(from, run.codes, texts, to.encoding);
    if (!isByText && sharesEncoding(*run.font, target)) return Recoded{run.codes};
    std::u16string text;
    for (const std::u16string& part : texts) text += part;
    if (!target.isComposite())
        return fromComposite || isByText ? encodeSimple(to.encoding, text)
                                         : Recoded{recodeBetween(from.encoding, to.encoding, run.codes)};
    if (!to.cmap || (fromComposite && !from.cmap)) return fromComposite ? std::nullopt : std::optional(Recoded());
    if (fromComposite && sharesCollection(from, to)) return recodeByCID(from, to, run.codes);

    if (target.flags & QDEFontUnicodeText) {
        GlyphCodes glyphs = glyphCodesOf(target, text, /*substitute=*/true);
        return Recoded{std::move(glyphs.codes), glyphs.substituted};
    }
    // Whoever makes a font for glyph numbers sees to them.
    if (target.hasGlyphCodes())
        return fromComposite && target.flags & QDEFontGlyphCodes ? Recoded{run.codes} : Recoded();
    CMapEncoder encoder(to);
    for (const char16_t unit : text) encoder.add(unit);
    return std::move(encoder.result);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

int32_t QDETextGetNewTextEx(QDEText text, int32_t run, QDEFont font, uint8_t* buffer, int32_t size, QabDoc,
                            QUBool* lossy) {
    return guarded([&] {
        setIfGiven(lossy, false);
        const QDEFontRec& target = checked<QDEFontRec>(font);
        const auto recoded = recode(runOf(text, run), target);
        if (!recoded) return -1;
        setIfGiven(lossy, recoded->lossy);
        const Bytes& codes = recoded->codes;
        if (!buffer) return int32_t(codes.size());
        size_t count = std::min<size_t>(codes.size(), std::max(size, 0));
        if (target.isComposite() && QDFontFromQabObj(target.object)->cmap->twoByte) count &= ~size_t(1);
        std::copy_n(codes.begin(), count, buffer);
        return int32_t(count);
    });
}

int32_t QDETextGetNewText(QDEText text, int32_t run, QDEFont font, uint8_t* buffer, int32_t size, QabDoc doc) {
    return QDETextGetNewTextEx(text, run, font, buffer, size, doc, nullptr);
}
