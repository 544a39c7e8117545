/*
 * Turns elements, in list order, into callback calls or changes of the current graphics state.
 * Drawing elements are first tested against the pass mode, the culling rectangles or both. The
 * others move three records that must stay in step with the callbacks: the state stack, the text
 * flag and the marks around open sequences. What the list leaves open is closed at its end
 * element, or by the destructor if playing stops earlier.
 */
#include "content/display_list/player.h"

#include <nimbrel/drawing.h>

namespace nimbrel {

using enum PlayResult;

DisplayListPlayer::~DisplayListPlayer() {
    // Two attempts, so that a failure in the first does not keep the second from closing what is
    // open. After a finished list closeAll finds nothing to do.
    attempt([&] { callbacks_.abandonXObject(); });
    attempt([&] { closeAll(); });
}

PlayResult DisplayListPlayer::play(const DisplayElement& element) {
    const QDPlayStep step{state(), element};
    switch (element.kind) {
        case QD_DL_PATH:
            return needsPlaying(element.as<PathElement>()) ? callbacks_.paintPath(step, playState) : Continue;
        case QD_DL_SHOW_TEXT:
            return needsPlaying(element.as<TextElement>()) ? callbacks_.showText(step, playState) : Continue;
        case QD_DL_INLINE_IMAGE:
            return drawsGraphics() && isVisible(element.as<BoxedElement>())
                       ? callbacks_.drawInlineImage(step, playState)
                       : Continue;
        case QD_DL_SHADING: return drawsGraphics() ? callbacks_.shadingFill(step, playState) : Continue;
        case QD_DL_XOBJECT: return playXObject(step);

        case QD_DL_SAVE: return save(step);
        case QD_DL_RESTORE: restore(); break;
        // A begin inside an open text object still resets the text matrix, though beginText then
        // makes no call.
        case QD_DL_BEGIN_TEXT:
            QDDisplayListApplyState(step.state, element);
            beginText();
            break;
        case QD_DL_END_TEXT: endText(); break;
        case QD_DL_BEGIN_MARKED: beginMarkedContent(element.as<MarkedDisplayElement>()); break;
        case QD_DL_END_MARKED: endMarkedContent(); break;

        case QD_DL_END:
            closeAll();
            if (playState.passMode == PassMode::Washed) callbacks_.washPage();
            return Finished;
        default: QDDisplayListApplyState(step.state, element);
    }
    return Continue;
}

// successorOf jumps from a culled group to the element behind its restore, so both ends are
// skipped together and a null restore must count as not culled.
bool DisplayListPlayer::isCulled(const SaveElement& group) const {
    return group.restore && !(playState.playFlags & QDDrawAllText) && !isVisible(group);
}

bool DisplayListPlayer::needsPlaying(const PathElement& path) const {
    // A path that paints nothing is played for its clip, unless that cuts nothing.
    if (!path.paint.paints()) return !path.redundantClip;
    // A clipping path outside the view is still played, or what follows would lack its clip.
    return drawsGraphics() && (path.clip || isVisible(path));
}

bool DisplayListPlayer::needsPlaying(const TextElement& text) const {
    return text.alwaysPlayed || playState.playFlags & QDDrawAllText || isVisible(text);
}

PlayResult DisplayListPlayer::playXObject(const QDPlayStep& step) {
    const auto& element = step.element.as<XObjectElement>();
    // Set before the test, so that xobjectBox() speaks of this element even when it is left out.
    xobjectBox_ = element.box;
    if (!drawsGraphics() || (!element.isForm && !isVisible(element))) return Continue;
    return callbacks_.drawXObject(step, playState, xobjectBox_);
}

PlayResult DisplayListPlayer::save(const QDPlayStep& step) {
    callbacks_.syncState(step, playState);
    gstates_.push();
    callbacks_.save();
    return Continue;
}

void DisplayListPlayer::restore() {
    gstates_.pop();
    callbacks_.restore();
}

void DisplayListPlayer::beginText() {
    // The flag is set before the call, so that closeAll still ends the text if the call throws.
    if (!std::exchange(inText_, true)) callbacks_.beginText();
}

void DisplayListPlayer::endText() {
    if (std::exchange(inText_, false)) callbacks_.endText();
}

void DisplayListPlayer::beginMarkedContent(const MarkedDisplayElement& element) {
    constexpr size_t mostOCMarks = 128;
    OCMarks marks = state().ocMarks;
    if (element.tag == atom::OC && (!marks || marks->size() < mostOCMarks)) {
        // The list is copied, not extended, because saved states and marksAround_ may share it.
        // With marks {5} and ocName 7 the new list is {5, 7}; from 128 marks on, the old list
        // stays.
        auto longer = marks ? *marks : std::vector<QUAtom>();
        longer.push_back(element.ocName);
        marks = std::make_shared<const std::vector<QUAtom>>(std::move(longer));
    }
    marksAround_.push_back(state().ocMarks);
    // If the callback throws, the entry is removed again, so that no end is reported for a
    // sequence whose begin failed.
    ScopeExit forget([&] { marksAround_.pop_back(); });
    callbacks_.beginMarkedContent(state(), element.tag, element.properties);
    forget.dismiss();
    state().ocMarks = std::move(marks);
}

void DisplayListPlayer::endMarkedContent() {
    // An end without a begin is ignored.
    if (marksAround_.empty()) return;
    state().ocMarks = std::move(marksAround_.back());
    marksAround_.pop_back();
    callbacks_.endMarkedContent(state());
}

void DisplayListPlayer::closeAll() {
    endText();
    while (gstates_.depth() > 0) restore();
    while (!marksAround_.empty()) endMarkedContent();
}

}  // namespace nimbrel
