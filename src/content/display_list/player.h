#pragma once

#include "content/display_list/callbacks.h"

namespace nimbrel {

/// Plays elements one by one: keeps the graphics state, leaves out what cannot be seen, and calls the callbacks.
class DisplayListPlayer {
public:
    /// `baseState` is that of the invoking stream, or null.
    DisplayListPlayer(QDDrawCallbacks& callbacks, const QDContentGState* baseState)
        : callbacks_(callbacks), gstates_(baseState) {}
    /// Closes whatever is still open.
    ~DisplayListPlayer();
    DisplayListPlayer(const DisplayListPlayer&) = delete;
    DisplayListPlayer& operator=(const DisplayListPlayer&) = delete;

    /// The element to play after `element`, past the groups that lie outside the culling rectangles.
    const DisplayElement* successorOf(const DisplayElement& element) const {
        const DisplayElement* next = element.next;
        while (next && next->kind == QD_DL_SAVE && isCulled(next->as<SaveElement>()))
            next = next->as<SaveElement>().restore->next;
        return next;
    }

    PlayResult play(const DisplayElement& element);

    QDContentGState& state() { return gstates_.current(); }
    /// What the XObject that was played last has drawn.
    const YRipRect& xobjectBox() const { return xobjectBox_; }

    QDContentPlayState playState;

private:
    bool isVisible(const BoxedElement& element) const { return QDRegionTouchesBox(playState.cullRects, element.box); }
    bool isCulled(const SaveElement& group) const;
    bool drawsGraphics() const { return playState.passMode != PassMode::TextOnly; }
    bool needsPlaying(const PathElement& path) const;
    bool needsPlaying(const TextElement& text) const;

    PlayResult save(const QDPlayStep& step);
    void restore();
    void beginText();
    void endText();
    void beginMarkedContent(const MarkedDisplayElement& element);
    void endMarkedContent();
    PlayResult playXObject(const QDPlayStep& step);
    void closeAll();

    QDDrawCallbacks& callbacks_;
    QDContentGStateStack gstates_;
    bool inText_ = false;
    /// The state's `ocMarks` outside each open marked-content sequence.
    std::vector<OCMarks> marksAround_;
    YRipRect xobjectBox_;
};

}  // namespace nimbrel
