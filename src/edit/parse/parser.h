// Turns the content of a page or a form into elements. Handlers of the operators change the state that the parser
// keeps, and add elements to the list.
#pragma once

#include "content/interpreter/content_reader.h"
#include "content/interpreter/operands.h"
#include "edit/content.h"
#include "edit/parse/resources.h"
#include "edit/parse/state.h"
#include "edit/paths/path.h"
#include "edit/text/text.h"

namespace nimbrel {

/// The elements of a content: a stream, or an array of streams that are read as one. With `keepEmptyTexts`, a text
/// object that shows nothing is an element too. Text may go on in the font that a form inherits. Fails where the
/// content or its resources are damaged.
Ref<QDEContentRec> QDEContentParse(QabObj contents, QabObj resources, bool keepEmptyTexts = false,
                                   const InheritedText& inherited = {});

class QDEParser {
public:
    QDEParser(QabObj contents, QabObj resources, bool keepEmptyTexts, const InheritedText& inherited);

    Ref<QDEContentRec> parse();

    // The rest is for the operators.

    QDEParseGState& state() { return states_.back(); }
    void save();
    void restore();

    /// Appends an element that is not painted.
    void add(Ref<QDEElementRec> element);
    /// Appends one that is, in the present state.
    void addPainted(Ref<PaintedElement> element);

    /// Ends the current path, which is painted unless `paintOp` is QDEPathInvisible. If it clips, it does so from then
    /// on.
    void finishPath(uint32_t paintOp);

    void beginMarkedContent(Ref<BeginContainer> begin);
    void endMarkedContent();

    void beginText();
    void endText();
    bool isInText() const { return inText_; }
    /// Shows a string. An element of an array lies further on by `adjustment`, in text space.
    void QDEParserTextRun(std::string_view string, std::optional<FloatPoint> adjustment = std::nullopt);

    /// Owns a direct object of the content, on behalf of all of its elements.
    Ref<Bundle> keep(QabObj object);

    const QabDoc doc;
    ContentReader content;
    OperandStack operands;
    ParsedResources resources;
    QDEContentAttrs attributes{};

    /// How far the current line of text has been filled, in text space. Some pages save and restore the graphics state
    /// between two strings, and the second still follows the first.
    FloatPoint lineAdvance{};
    Ref<QDEPathRec> path = QDEObjNew<QDEPathRec>();
    /// The rule by which the current path is to clip; QDEPathInvisible when it does not.
    uint32_t clipRule = QDEPathInvisible;

private:
    void runOperator(std::string_view keyword);
    void append(Ref<QDEElementRec> element);
    void narrowClip(Ref<QDEElementRec> element);
    bool inheritsLines();
    void addRun(Ref<QDETextItemRec> run);
    void finishRuns();
    bool joinsLastText(const QDETextRec& text);

    std::vector<QDEParseGState> states_;
    std::vector<Ref<QDEElementRec>> elements_;
    std::vector<Ref<Bundle>> inlineObjects_;
    /// Where the open marked-content sequences begin in the list.
    std::vector<size_t> openMarks_;

    bool inText_ = false;
    const bool isForm_;
    const bool keepEmptyTexts_;
    /// The runs since the last element; null when there are none.
    Ref<QDETextRec> text_;
    /// What the text object adds to the clip when it ends.
    Ref<QDETextRec> clippingText_;

    /// The host wants adjacent texts joined.
    const bool joinsTexts_;
    /// The CTM at the end of the last text object, if nothing has been restored since.
    std::optional<FloatMatrix> lastTextMatrix_;
    uint32_t operatorCount_ = 0;
    /// The present text object may go on in the last element.
    bool mayJoin_ = false;
};

}  // namespace nimbrel
