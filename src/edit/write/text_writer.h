// Writes texts as text objects.
#pragma once

#include "edit/fonts/font.h"
#include "edit/text/text.h"
#include "edit/write/state_writer.h"

namespace nimbrel {

class TextWriter {
public:
    TextWriter(OperatorWriter& out, ResourceNamer& resources, StateWriter& state, QabDoc target)
        : out_(out), resources_(resources), state_(state), target_(target) {}

    /// Paints a text. It takes one text object, unless a run needs what cannot be set within one.
    void QDEWriteText(const QDETextRec& text);

    /// Clips to a text, in the space of the content.
    void writeClippingText(const QDETextRec& text);

    void setFont(const Ref<QDEFontRec>& font, QUFixed size);

private:
    void begin();
    void end();
    void writeRun(const QDETextItemRec& run);
    void moveTo(FloatPoint position);
    void adjustTo(const QDETextItemRec& run, FloatPoint position);
    void finishStrings();

    OperatorWriter& out_;
    ResourceNamer& resources_;
    StateWriter& state_;
    const QabDoc target_;

    /// The font of the last run, and the name that it has among the resources.
    Ref<QDEFontRec> font_;
    FontCodes codes_;
    QUAtom fontName_ = 0;

    bool isOpen_ = false;
    /// From the space of the text element to the one that is in force.
    Affine space_;
    Affine textMatrix_;
    /// In text space: where the line move operators have led, and where the next glyph goes.
    FloatPoint lineStart_, pen_;
    /// The line offset of the last run, and whether none has been shown on the line yet.
    FloatPoint lineOffset_;
    bool lineIsEmpty_ = true;

    /// The strings and adjustments that the next operator shows.
    OperatorWriter strings_;
    int stringCount_ = 0;
    bool hasAdjustments_ = false;
};

}  // namespace nimbrel
