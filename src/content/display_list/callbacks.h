// What the player of a display list reports to: page drawing, text extraction, the colour probe.
#pragma once

#include "content/display_list/elements.h"
#include "render/frontend/text_mode.h"

/// An element that is being played, with the graphics state that it is played in.
struct QDPlayStep {
    nimbrel::QDContentGState& state;
    const nimbrel::DisplayElement& element;
};

namespace nimbrel {

/// How a callback, an element or a whole execution has ended.
enum class PlayResult {
    Continue,    ///< Go on with the next element.
    Unfinished,  ///< The time is used up. Play the same element, or execute, again.
    Aborted,     ///< The host has asked to stop.
    Finished,    ///< The content is at its end.
    Failed,      ///< The content has ended early, on an error.
};

enum class PassMode {
    Normal,
    Washed,    ///< The end of the content is reported through `washPage`.
    TextOnly,  ///< Only clips and text are played, and only the text that is otherwise invisible shows.
};

/// What holds for all elements of one playing of a stream.
struct QDContentPlayState {
    QabObj resources{};
    /// Elements that lie far from all of these are not played. With none, nothing is culled.
    std::span<const YRipRect> cullRects;
    /// The caller's draw flags.
    uint32_t playFlags = 0;
    PassMode passMode = PassMode::Normal;
    /// Milliseconds, as last given to `execute`.
    uint32_t timeBudget = 0;
};

/// The text rendering mode that a pass draws with.
inline TextMode QDContentEffectiveTextMode(PassMode pass, TextMode renderMode) {
    if (pass != PassMode::TextOnly) return renderMode;
    return renderMode == TextMode::Invisible ? TextMode::Fill : TextMode::Invisible;
}

/// Every callback does nothing unless it is overridden. Saves, text objects and marked content arrive balanced,
/// whatever the stream says and however it ends.
class QDDrawCallbacks {
public:
    using Play = const QDContentPlayState&;

    virtual ~QDDrawCallbacks() = default;

    virtual PlayResult showText(const QDPlayStep&, Play) { return PlayResult::Continue; }
    virtual PlayResult paintPath(const QDPlayStep&, Play) { return PlayResult::Continue; }
    virtual PlayResult drawInlineImage(const QDPlayStep&, Play) { return PlayResult::Continue; }
    virtual PlayResult shadingFill(const QDPlayStep&, Play) { return PlayResult::Continue; }
    /// `drawnBox` arrives as the element's box; whoever runs a form may narrow it to what the form has drawn.
    virtual PlayResult drawXObject(const QDPlayStep&, Play, YRipRect& /*drawnBox*/) { return PlayResult::Continue; }
    /// Gives up an XObject that was left unfinished.
    virtual void abandonXObject() {}

    /// Comes before each save.
    virtual void syncState(const QDPlayStep&, Play) {}
    virtual void save() {}
    virtual void restore() {}

    virtual void beginText() {}
    virtual void endText() {}

    virtual void beginMarkedContent(QDContentGState&, QUAtom /*tag*/, QabObj /*properties*/) {}
    virtual void endMarkedContent(QDContentGState&) {}

    virtual void washPage() {}
    /// Comes now and then during a long execution.
    virtual void yield() {}
};

}  // namespace nimbrel
