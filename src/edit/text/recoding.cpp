// The codes that the text of a run has in another font.
#include <algorithm>

#include "edit/text/text_part.h"
#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "fonts/font_text.h"
#include "platform/code_page_conversion.h"
#include "support/memory.h"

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

/// The text of a string. Symbol fonts have their characters in a block of their own, and others have them at their
/// codes.
std::u16string plainText(const QDFontRec& font, ByteView codes) {
    std::u16string text = shownText(&font, codes);
    for (char16_t& unit : text)
        if ((unit & 0xFF00) == symbolCodeBase) unit &= 0xFF;
    return text;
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

/// Whether only its map tells what the codes of a simple font are. Subsets often number their glyphs, whatever encoding
/// they name. A character that WinAnsi lacks says nothing of that, and is better kept by its code.
bool isReadByMap(const QDEFontRec& font, ByteView codes) {
    if (!hasOwnMap(font)) return false;
    const QDFontRec& record = *QDFontFromQabObj(font.object);
    const Bytes encoded = recodeBetween(record.encoding, atom::WinAnsiEncoding, codes);
    for (size_t i = 0; i < codes.size(); ++i) {
        const std::u16string text = plainText(record, codes.subspan(i, 1));
        if (isInWinAnsi(text) && toCodePage(codePage::Western, text) != asText(encoded).substr(i, 1)) return true;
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
    const bool readsMap = !hasOwnMap(target) && isReadByMap(*run.font, run.codes);
    if (!readsMap && sharesEncoding(*run.font, target)) return Recoded{run.codes};
    const QDFontRec &from = *QDFontFromQabObj(run.font->object), &to = *QDFontFromQabObj(target.object);
    const bool fromComposite = run.font->isComposite();
    if (!target.isComposite())
        return fromComposite || readsMap ? encodeSimple(to.encoding, plainText(from, run.codes))
                                         : Recoded{recodeBetween(from.encoding, to.encoding, run.codes)};
    if (!to.cmap || (fromComposite && !from.cmap)) return fromComposite ? std::nullopt : std::optional(Recoded());
    if (fromComposite && sharesCollection(from, to)) return recodeByCID(from, to, run.codes);

    const std::u16string text = plainText(from, run.codes);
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
