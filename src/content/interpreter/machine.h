// The interpreter of one content stream, or of the array of them that a page has: it reads tokens, and has the
// operators record display-list elements.
#pragma once

#include "content/context.h"
#include "content/display_list/path_ops.h"
#include "content/interpreter/content_reader.h"
#include "content/interpreter/operands.h"

namespace nimbrel {

class QDContentMachine {
public:
    QDContentMachine(const ContentSource& source, QDDisplayList& list);

    /// Interprets until at least one element has been appended. At the end of the content, and at the first error,
    /// it closes the open saves and appends the end element.
    void QDContentParseLoop();

    // The rest is for the operators.

    QDContentGState& state() { return gstates.current(); }
    bool recordsGraphics() const { return interpretMode == InterpretMode::Full; }
    /// The null object when the resources have none of that name.
    QabObj resource(QUAtom category, QUAtom name) const;

    /// Records a change of the graphics state, and makes it.
    template <class Value>
    void recordState(ElementKind kind, const Value& value) {
        auto& element = displayList.append<ValueElement<Value>>(kind);
        element.value = value;
        QDDisplayListApplyState(state(), element);
    }
    void recordState(ElementKind kind) { QDDisplayListApplyState(state(), displayList.append(kind)); }

    /// Ignores what follows, up to the Q that ends the present level: nothing shows under a singular CTM.
    void skipToRestore() { skippedSaves_ = 0; }
    bool isSkipping() const { return skippedSaves_.has_value(); }

    const QabDoc doc;
    const QabObj resources;
    const InterpretMode interpretMode;
    /// Do ignores its failures.
    const bool lenientXObjects;
    QDDisplayList& displayList;

    ContentReader content;
    OperandStack operands;
    QDContentGStateStack gstates;
    /// Those that Tf has named so far. Finding one in the resources takes the document's lock.
    std::unordered_map<QUAtom, QDFont> fonts;

    QDPathOpBuffer path;
    bool haveCurrentPoint = false;
    /// No f has been met yet.
    bool firstFill = true;

    bool inTextObject = false;
    /// Where the next glyph goes, from the start of the line.
    QURealPoint textPos{};

    /// For each open marked-content sequence, whether its beginning was recorded.
    std::vector<bool> openMarks;
    /// How many BX are open.
    int compatibilityDepth = 0;

private:
    bool interpretNextToken();
    void runKeyword(std::string_view keyword);
    void runWhileSkipping(std::string_view keyword);
    void ignoreUnknownOperator(std::string_view keyword);

    /// Present while skipping: how many of the skipped q are open.
    std::optional<int> skippedSaves_;
    int unknownOpCount_ = 0;
};

}  // namespace nimbrel
