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

    QDETextState text = defaultTextState;
    /// What the font size in `text` is rounded from.
    double fontSize = 1;
    const ParsedFont* font = nullptr;
    QUFixed leading = 0;
    FloatMatrix textMatrix;
    /// Where the current line starts, in text space.
    FloatPoint lineOffset{};

    void setFontSize(float size);

    /// The colours, the line parameters and the extended state. The objects in it are the parser's.
    const QDEGraphicState& paint() const { return paint_; }
    QDEGraphicState& changePaint() {
        forElements_ = nullptr;
        return paint_;
    }

    /// The shared record of all that paint() holds.
    const GStatePtr& forElement();
    /// The same for text, whose matrix takes in the CTM: its lines are wider or thinner by as much.
    const GStatePtr& forText();

private:
    QDEGraphicState paint_;
    // Null while it is out of date.
    GStatePtr forElements_;
    GStatePtr forText_;
    /// What forText_ was made from.
    GStatePtr unscaled_;
    double lineScale_ = 1;
};

}  // namespace nimbrel
