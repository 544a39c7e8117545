#include "content/display_list/player.h"

#include <nimbrel/drawing.h>

namespace nimbrel {

using enum QDPlayResult;

QDDisplayListPlayer::~QDDisplayListPlayer() {
    attempt([&] { callbacks_.abandonXObject(); });
    attempt([&] { closeAll(); });
}

QDPlayResult QDDisplayListPlayer::play(const QDElement& element) {
    const QDPlayStep step{state(), element};
    switch (element.kind) {
        case QD_DL_PATH:
            return needsPlaying(element.as<QDPathElement>()) ? callbacks_.paintPath(step, playState) : Continue;
        case QD_DL_SHOW_TEXT:
            return needsPlaying(element.as<QDTextElement>()) ? callbacks_.showText(step, playState) : Continue;
        case QD_DL_INLINE_IMAGE:
            return drawsGraphics() && isVisible(element.as<QDBoxedElement>())
                       ? callbacks_.drawInlineImage(step, playState)
                       : Continue;
        case QD_DL_SHADING: return drawsGraphics() ? callbacks_.shadingFill(step, playState) : Continue;
        case QD_DL_XOBJECT: return playXObject(step);

        case QD_DL_SAVE: return save(step);
        case QD_DL_RESTORE: restore(); break;
        case QD_DL_BEGIN_TEXT:
            QDDisplayListApplyState(step.state, element);
            beginText();
            break;
        case QD_DL_END_TEXT: endText(); break;
        case QD_DL_BEGIN_MARKED: beginMarkedContent(element.as<QDMarkedElement>()); break;
        case QD_DL_END_MARKED: endMarkedContent(); break;

        case QD_DL_END:
            closeAll();
            if (playState.passMode == QDPassMode::Washed) callbacks_.washPage();
            return Finished;
        default: QDDisplayListApplyState(step.state, element);
    }
    return Continue;
}

bool QDDisplayListPlayer::isCulled(const QDSaveElement& group) const {
    return group.restore && !(playState.playFlags & QDDrawAllText) && !isVisible(group);
}

bool QDDisplayListPlayer::needsPlaying(const QDPathElement& path) const {
    if (!path.paint.paints()) return !path.redundantClip;
    return drawsGraphics() && (path.clip || isVisible(path));
}

bool QDDisplayListPlayer::needsPlaying(const QDTextElement& text) const {
    return text.alwaysPlayed || playState.playFlags & QDDrawAllText || isVisible(text);
}

QDPlayResult QDDisplayListPlayer::playXObject(const QDPlayStep& step) {
    const auto& element = step.element.as<QDXObjectElement>();
    xobjectBox_ = element.box;
    if (!drawsGraphics() || (!element.isForm && !isVisible(element))) return Continue;
    return callbacks_.drawXObject(step, playState, xobjectBox_);
}

QDPlayResult QDDisplayListPlayer::save(const QDPlayStep& step) {
    callbacks_.syncState(step, playState);
    gstates_.push();
    callbacks_.save();
    return Continue;
}

void QDDisplayListPlayer::restore() {
    gstates_.pop();
    callbacks_.restore();
}

void QDDisplayListPlayer::beginText() {
    if (!std::exchange(inText_, true)) callbacks_.beginText();
}

void QDDisplayListPlayer::endText() {
    if (std::exchange(inText_, false)) callbacks_.endText();
}

void QDDisplayListPlayer::beginMarkedContent(const QDMarkedElement& element) {
    constexpr size_t mostOCMarks = 128;
    callbacks_.beginMarkedContent(state(), element.tag, element.properties);

    auto& marks = state().ocMarks;
    const bool isOCMark = element.tag == atom::OC && (!marks || marks->size() < mostOCMarks);
    openMarks_.push_back(isOCMark);
    if (!isOCMark) return;
    auto longer = marks ? *marks : std::vector<QUAtom>();
    longer.push_back(element.ocName);
    marks = std::make_shared<const std::vector<QUAtom>>(std::move(longer));
}

void QDDisplayListPlayer::endMarkedContent() {
    if (openMarks_.empty()) return;
    if (auto& marks = state().ocMarks; openMarks_.back())
        marks = std::make_shared<const std::vector<QUAtom>>(marks->begin(), marks->end() - 1);
    openMarks_.pop_back();
    callbacks_.endMarkedContent(state());
}

void QDDisplayListPlayer::closeAll() {
    endText();
    while (gstates_.depth() > 0) restore();
    while (!openMarks_.empty()) endMarkedContent();
}

}  // namespace nimbrel
