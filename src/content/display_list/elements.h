// The elements of a display list: one for each operator that draws or changes the graphics state. They live in their
// list's arena, and their boxes are in the default user space of the stream.
#pragma once

#include <nimbrel/graphics.h>

#include "content/graphics_state.h"
#include "geometry/path.h"
#include "support/bytes.h"

namespace nimbrel {

enum ElementKind : uint8_t {
    // DisplayElement
    QD_DL_HEAD,
    QD_DL_END,
    QD_DL_RESTORE,
    QD_DL_BEGIN_TEXT,
    QD_DL_END_TEXT,
    QD_DL_NEXT_LINE,
    QD_DL_END_MARKED,
    QD_DL_GLYPH_WIDTH,
    QD_DL_GLYPH_WIDTH_BBOX,

    QD_DL_SAVE,          ///< SaveElement
    QD_DL_BEGIN_MARKED,  ///< MarkedDisplayElement
    QD_DL_PATH,          ///< PathElement
    QD_DL_SHOW_TEXT,     ///< TextElement
    QD_DL_XOBJECT,       ///< XObjectElement
    QD_DL_INLINE_IMAGE,  ///< InlineImageElement
    QD_DL_SHADING,       ///< ShadingElement

    // ValueElement of the type named
    QD_DL_CONCAT_MATRIX,     ///< FloatMatrix
    QD_DL_TEXT_MATRIX,       ///< FloatMatrix
    QD_DL_TEXT_MOVE,         ///< QURealPoint
    QD_DL_FILL_COLOR,        ///< RecordedColor
    QD_DL_STROKE_COLOR,      ///< RecordedColor
    QD_DL_DASH,              ///< DashPattern
    QD_DL_FONT,              ///< RecordedFont
    QD_DL_EXTGSTATE,         ///< QabObj
    QD_DL_RENDERING_INTENT,  ///< QUAtom

    // ValueElement of a number, as the field of the state has it
    QD_DL_LINE_CAP,
    QD_DL_LINE_JOIN,
    QD_DL_MITER_LIMIT,
    QD_DL_FLATNESS,
    QD_DL_LINE_WIDTH,
    QD_DL_CHAR_SPACING,
    QD_DL_WORD_SPACING,
    QD_DL_HORIZ_SCALING,
    QD_DL_LEADING,
    QD_DL_TEXT_RISE,
    QD_DL_TEXT_RENDER_MODE,
};

template <class Value>
struct ValueElement;

struct DisplayElement {
    DisplayElement* next = nullptr;
    ElementKind kind = QD_DL_HEAD;

    template <class Element>
    const Element& as() const {
        return static_cast<const Element&>(*this);
    }
    template <class Value>
    const Value& valueAs() const {
        return as<ValueElement<Value>>().value;
    }
};

template <class Value>
struct ValueElement : DisplayElement {
    Value value{};
};

struct RecordedColor {
    QUAtom family = atom::DeviceGray;
    QabObj space{};
    QabObj pattern{};
    std::span<const QUFixed> components;
};

struct RecordedFont {
    QDFont font = nullptr;
    float size = 0;
};

struct MarkedDisplayElement : DisplayElement {
    QUAtom tag = 0;
    /// The name of the properties when the tag is OC; else 0.
    QUAtom ocName = 0;
    QabObj properties{};
};

struct BoxedElement : DisplayElement {
    YRipRect box;
};

/// Once the list is analysed, the box holds all that is drawn up to the matching Q.
struct SaveElement : BoxedElement {
    /// Null while the group is not known to be one that can be skipped.
    const DisplayElement* restore = nullptr;
};

/// What a path element does, in the flags of QDPathGetPaintOp.
struct PaintOp {
    uint8_t flags = 0;

    bool strokes() const { return flags & QDPathStroke; }
    bool fills() const { return flags & (QDPathFill | QDPathEvenOddFill); }
    bool paints() const { return strokes() || fills(); }
    FillRule fillRule() const { return flags & QDPathEvenOddFill ? FillRule::EvenOdd : FillRule::NonZero; }
};

struct PathElement : BoxedElement {
    PaintOp paint;
    /// W or W* came before the painting operator.
    bool clip = false;
    bool evenOddClip = false;
    /// The clip is a rectangle that covers exactly its box.
    bool clipIsBox = false;
    /// The analysis found that the clip cuts nothing.
    bool redundantClip = false;
    /// Codes and coordinates, as PathOp says.
    std::span<const float> ops;
};

/// One string of a text element.
struct GlyphRun {
    QUFixed advanceBefore = 0;  ///< The last adjustment of a TJ array before the string, in em.
    int32_t first = 0;          ///< Where its entries start in the element's arrays.
    int32_t count = 0;
    int32_t ligatures = 0;  ///< How many of its glyphs are fi or fl.
    QUFixed end = 0;        ///< The position behind its last glyph.
};

/// The strings of one text-showing operator. The arrays have an entry for each byte of the strings; a code of several
/// bytes has its width in its first entry.
struct TextElement : BoxedElement {
    bool vertical = false;
    /// The glyphs may lie outside the box, or the text clips: it is never culled.
    bool alwaysPlayed = false;
    /// Where the text starts on its line; see QDTextRenderMatrix.
    QURealPoint textPos{};
    int32_t count = 0;
    std::span<const GlyphRun> runs;
    const uint8_t* codes = nullptr;
    const QUFixed* positions = nullptr;  ///< In em from `textPos`; one more entry holds the end.
    const int16_t* widths = nullptr;     ///< In thousandths of an em.
    const QUAtom* glyphs = nullptr;      ///< Glyph names; 0 for codes of several bytes.
};

struct XObjectElement : BoxedElement {
    QUAtom name = 0;
    QDXObject xobject = nullptr;
    bool isForm = false;
};

struct InlineImageElement : BoxedElement {
    QDImageAttrs attrs{};
    ByteView data;
    ByteView lookup;  ///< Of an Indexed image.
};

struct ShadingElement : BoxedElement {
    QabObj shading{};
};

/// Changes the state as the element says. Elements that draw, save or restore change nothing.
void QDDisplayListApplyState(QDContentGState& state, const DisplayElement& element);

}  // namespace nimbrel
