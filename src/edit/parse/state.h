// What the operators of a content have set so far.
#pragma once

#include <nimbrel/content_text.h>

#include "document/number_arrays.h"
#include "edit/clip.h"
#include "edit/graphics_state.h"
#include "edit/text/text.h"
#include "geometry/public_types.h"

struct QDEColorSpaceRec;

namespace nimbrel {

struct ParsedFont;

/// One level of the graphics state.
class QDEParseGState {
public:
    explicit QDEParseGState(QDEColorSpaceRec* gray);

    FloatMatrix ctm;
    /// Elements share it, so it is replaced rather than changed.
    Ref<QDEClipRec> clip;

    /// But for the size and the lengths, which are the next four.
    QDETextState text = defaultTextState;
    double fontSize = 1, charSpacing = 0, wordSpacing = 0, rise = 0;
    const ParsedFont* font = nullptr;
    double leading = 0;
    FloatMatrix textMatrix;
    /// Where the current line starts, in text space.
    FloatPoint lineOffset{};

    void setFontSize(float size) {
        fontSize = size;
        text.setFlags |= QDEFontSizeSet;
    }
    /// All of it, in fixed point.
    QDETextState textForElement() const;

    /// The colours, the line parameters and the extended state. The objects in it are the parser's.
    const GState& paint() const { return paint_; }
    GState& changePaint() {
        forElements_ = nullptr;
        return paint_;
    }

    /// The shared record of all that paint() holds.
    const GStatePtr& forElement();
    /// The same for text, whose matrix takes in the CTM: its lines are wider or thinner by as much.
    const GStatePtr& forText();

private:
    GState paint_;
    // Null while it is out of date.
    GStatePtr forElements_;
    GStatePtr forText_;
    /// What forText_ was made from.
    GStatePtr unscaled_;
    double lineScale_ = 1;
};

}  // namespace nimbrel
