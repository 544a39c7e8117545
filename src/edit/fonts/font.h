// The fonts of texts.
#pragma once

#include <atomic>
#include <bitset>
#include <map>

#include "edit/fonts/encoding.h"
#include "edit/fonts/system_font.h"
#include "edit/text/text.h"
#include "edit/wrapper.h"
#include "fonts/font_widths.h"
#include "objects/sources.h"

struct QDEFontRec;

namespace nimbrel {

/// Reads strings in one font. Use it while the font's document is open. Without a font, each byte is a code that takes
/// no room.
class FontCodes {
public:
    explicit FontCodes(QDFont font = nullptr) : font_(font) {}

    /// The first code of a string that is not empty. Its length may reach beyond the end of the string.
    ShownCode next(ByteView codes) const {
        return font_ ? nextShownCode(font_, codes) : ShownCode{.length = 1, .firstByte = codes.front()};
    }

    /// Whether lines run downwards.
    bool isVertical() const { return font_ && font_->wMode == 1 && font_->cid; }

    /// Around all glyphs of size 1, seen from the start of their line.
    QURealRect glyphBox() const;

private:
    QDFont font_;
};

/// A font that a host has made, as a document has it that its text was written into.
struct FontInDocument {
    const QabDoc doc;
    Ref<QDEFontRec> font;
    QabObj dict() const;

    std::bitset<codeCount16> used;           ///< Glyph numbers, CIDs or bytes.
    std::map<uint16_t, GlyphMeaning> texts;  ///< What hosts have said that glyphs stand for.
    bool textsAreStale = false;              ///< Codes were used since ToUnicode was written.

    std::unique_ptr<FontInDocument> next;  ///< Of those that go with a document.
};

}  // namespace nimbrel

/// Stands for a font dictionary.
struct QDEFontRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeFont;
    explicit QDEFontRec(QabObj dictionary) : Wrapper(kind, dictionary) {}
    ~QDEFontRec() override;

    nimbrel::FontCodes codes() const { return nimbrel::FontCodes(QDFontFromQabObj(object)); }
    /// Null for a Type0 font without a CMap that can be read.
    nimbrel::Ref<QDSysEncodingRec> encoding();
    void setEncoding(nimbrel::Ref<QDSysEncodingRec> encoding) { givenEncoding_ = std::move(encoding); }

    void objectReplaced() override { encoding_.reread(); }

    // A font made from an installed one has its dictionary in the scratch document, and a copy in each document that
    // uses it.
    nimbrel::Ref<QDSysFontRec> sysFont;
    uint32_t flags = 0;  ///< QDEFontEmbed and its fellows; 0 for a font that a document has.
    std::vector<std::unique_ptr<nimbrel::FontInDocument>> copies;
    /// Leads from such a font and its copies to the font itself, and to null once that has gone. Null for other fonts.
    std::shared_ptr<QDEFontRec*> original;

    bool isComposite() const;
    /// Whether the codes are glyph numbers.
    bool hasGlyphCodes() const;

private:
    nimbrel::Ref<QDSysEncodingRec> givenEncoding_;
    nimbrel::UpToDate<nimbrel::Ref<QDSysEncodingRec>> encoding_;
};

inline QabObj nimbrel::FontInDocument::dict() const { return font->object; }

namespace nimbrel {

/// The bits of a font's flags that tell what still has to be completed: QDEFontNeedsWidths and its fellows. Hosts set
/// the others.
inline constexpr uint32_t fontNeeds = 0xFFFF0000;

/// The CID font of a Type0 font; the null object for any other.
QabObj descendantOf(QabObj fontDict);
QabObj descriptorOf(QabObj fontDict);

QDEFontAttrs attrsOf(QDEFontRec& font);

/// The font dictionary that the text of a document refers to. A font made from an installed one gets a copy there.
QabObj QDEFontGetDictForDoc(QDEFontRec& font, QabDoc doc);

/// The font of a host that still has to be embedded where text in this copy of it goes; null when there is none.
Ref<QDEFontRec> unembeddedOriginal(const QDEFontRec& copy);

/// Notes the copy that a document has got of a font that a host has made.
void noteCopy(QDEFontRec& font, QabObj dict);

/// The font's dictionary and its copies.
std::vector<QabObj> dictsOf(const QDEFontRec& font);

/// Forgets the copies of fonts that leave a document.
void QDEFontsDropDoc(QabDoc doc, const std::function<bool(QabObj)>& leaves);

/// Notes what a document shows in its copy of a font, so that the copy can be completed.
void QDEFontMarkCodesUsed(QDEFontRec& font, QabDoc doc, ByteView codes, std::span<const GlyphMeaning> texts);

/// The system font that a font was made from, or else the one of its name; null when there is none.
Ref<QDSysFontRec> findSystemFontFor(QDEFontRec& font, uint32_t flags);

struct GlyphCodes {
    Bytes codes;  ///< Glyph numbers of two bytes each.
    std::vector<GlyphMeaning> meanings;
    bool substituted = false;  ///< Some character is shown as a full stop.
};
/// Turns a text into the glyph numbers of a font that was made from an installed one. Characters that the font lacks
/// are left out, or become full stops.
GlyphCodes glyphCodesOf(const QDEFontRec& font, std::u16string_view text, bool substitute);
/// The same for a string, whose characters are in the font's encoding. Those that the font lacks are left out.
GlyphCodes QDEFontStringToGlyphCodes(QDEFontRec& font, ByteView string);

}  // namespace nimbrel
