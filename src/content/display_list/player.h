#pragma once

#include "content/display_list/callbacks.h"

namespace nimbrel {

/// Plays elements one by one: keeps the graphics state, leaves out what cannot be seen, and calls the callbacks.
class QDDisplayListPlayer {
public:
    /// `baseState` is that of the invoking stream, or null.
    QDDisplayListPlayer(QDDrawCallbacks& callbacks, const QDContentGState* baseState)
        : callbacks_(callbacks), gstates_(baseState) {}
    /// Closes whatever is still open.
    ~QDDisplayListPlayer();
    QDDisplayListPlayer(const QDDisplayListPlayer&) = delete;
    QDDisplayListPlayer& operator=(const QDDisplayListPlayer&) = delete;

    /// The element to play after `element`, past the groups that lie outside the culling rectangles.
    const QDElement* successorOf(const QDElement& element) const {
        const QDElement* next = element.next;
        while (next && next->kind == QD_DL_SAVE && isCulled(next->as<QDSaveElement>()))
            next = next->as<QDSaveElement>().restore->next;
        return next;
    }

    QDPlayResult play(const QDElement& element);

    QDContentGState& state() { return gstates_.current(); }
    /// What the XObject that was played last has drawn.
    const YRipRect& xobjectBox() const { return xobjectBox_; }

    QDContentPlayState playState;

private:
    bool isVisible(const QDBoxedElement& element) const { return QDRegionTouchesBox(playState.cullRects, element.box); }
    bool isCulled(const QDSaveElement& group) const;
    bool drawsGraphics() const { return playState.passMode != QDPassMode::TextOnly; }
    bool needsPlaying(const QDPathElement& path) const;
    bool needsPlaying(const QDTextElement& text) const;

    QDPlayResult save(const QDPlayStep& step);
    void restore();
    void beginText();
    void endText();
    void beginMarkedContent(const QDMarkedElement& element);
    void endMarkedContent();
    QDPlayResult playXObject(const QDPlayStep& step);
    void closeAll();

    QDDrawCallbacks& callbacks_;
    QDContentGStateStack gstates_;
    bool inText_ = false;
    /// For each open marked-content sequence, whether it has an entry in the state's `ocMarks`.
    std::vector<bool> openMarks_;
    YRipRect xobjectBox_;
};

}  // namespace nimbrel
