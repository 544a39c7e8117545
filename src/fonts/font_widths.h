// The widths of a font's codes, and the steps by which a shown string advances.
#pragma once

#include "fonts/font_record.h"

namespace nimbrel {

struct CodeWidth {
    QUFixed em;  ///< As a fraction of the text size.
    int16_t thousandths;
};
CodeWidth QDFontGetCodeWidthCore(const QDFontRec* font, CharCode code);

/// The entry of W2 for a CID, if there is one.
std::optional<VerticalMetrics> QDFontGetCIDVerticalMetrics(const QDFontRec* font, uint32_t cid);

/// The first code of a string that is not empty.
inline CharCode nextFontCode(const QDFontRec* font, ByteView bytes) {
    return font->cmap && font->cid ? font->cmap->nextCode(bytes) : CharCode{bytes.front(), 1};
}

/// All that text layout needs to know of one code.
struct ShownCode {
    uint8_t length;     ///< In bytes, at least 1.
    uint8_t firstByte;  ///< To record in place of the code's first byte: a soft hyphen shows as a hyphen.
    bool isWordSpace;   ///< Word spacing applies.
    int16_t width;      ///< Horizontal, in thousandths.
    QUFixed advance;    ///< In em along the line: rightwards, or downwards in vertical writing.
    QUAtom glyphName;   ///< 0 for a code of several bytes.
};

/// Describes the first code of a string that is not empty. It takes no lock and allocates nothing.
ShownCode nextShownCode(const QDFontRec* font, ByteView bytes);

/// Whether the digits and letters of a CID font have (nearly) one width; nullopt when too few are known to tell.
std::optional<bool> QDFontIsFixedPitch(const QDFontRec* font);

/// The widths of the one-byte codes, as QDFontGetWidths gives them.
std::array<uint16_t, 256> widthsByCode(const QDFontRec* font);

}  // namespace nimbrel
