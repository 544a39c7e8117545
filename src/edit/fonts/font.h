// The fonts of texts.
#pragma once

#include "edit/wrapper.h"
#include "fonts/font_widths.h"

namespace nimbrel {

/// Reads strings in one font. Use it while the font's document is open. Without a font, each byte is a code that takes
/// no room.
class FontCodes {
public:
    explicit FontCodes(QDFont font = nullptr) : font_(font) {}

    /// The first code of a string that is not empty. Its length may reach beyond the end of the string.
    QDShownCode next(ByteView codes) const {
        return font_ ? QDFontNextShownCode(font_, codes) : QDShownCode{.length = 1, .firstByte = codes.front()};
    }

    /// Whether lines run downwards.
    bool isVertical() const { return font_ && font_->wMode == 1 && font_->cid; }

    /// Around all glyphs of size 1, seen from the start of their line.
    QURealRect glyphBox() const;

private:
    QDFont font_;
};

}  // namespace nimbrel

/// Stands for a font dictionary.
struct QDEFontRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeFont;
    explicit QDEFontRec(QabObj dictionary) : Wrapper(kind, dictionary) {}

    nimbrel::FontCodes codes() const { return nimbrel::FontCodes(QDFontFromQabObj(object)); }
};
