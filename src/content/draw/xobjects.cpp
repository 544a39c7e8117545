// The painter's callbacks for forms and images. Both can take several calls, so that a progressive draw may pause.
#include "content/draw/bitmap_glyphs.h"
#include "content/draw/forms.h"
#include "content/draw/sync.h"
#include "document/resources/xobject.h"
#include "objects/read/content_lexer.h"
#include "platform/system.h"

namespace nimbrel {
namespace {

using enum PlayResult;

/// Spares a short form that paints nothing the cost of its group.
bool QDFormHasPaintOps(ByteView content) {
    // Answers false only when the whole content has been read without meeting a painting operator,
    // as with "q Q". Content over 128 bytes, or content that fails to parse, counts as painting,
    // since a wrong false would lose it.
    constexpr size_t longestExamined = 128;
    static constexpr std::string_view paintingOperators[] = {"S",  "s",  "f",  "F",  "f*", "B",  "B*", "b",
                                                             "b*", "Tj", "TJ", "sh", "BI", "Do", "'",  "\""};
    if (content.size() > longestExamined) return true;
    return valueOr(true, [&] {
        ContentLexer lexer(content);
        for (ContentToken token; (token = lexer.next()).kind != ContentToken::Kind::End;)
            if (token.kind == ContentToken::Kind::Keyword && std::ranges::count(paintingOperators, token.text))
                return true;
        return false;
    });
}

/// The state that a form starts from (ISO 32000-1, 8.10.1 and 11.6.6).
QDContentGState stateInsideForm(QDContentGState state, const GroupDesc& group) {
    // A pattern is anchored in the stream that selected it, but the form has a default space of
    // its own. The inverse of form matrix and CTM keeps the pattern in place: a form that doubles
    // its size gets a pattern space halved.
    if (state.fill.isPattern() || state.stroke.isPattern()) {
        const FloatMatrix intoForm = YRipMatrixInvert(group.matrix->then(state.ctmReal));
        state.fill.patternSpace = state.fill.patternSpace.then(intoForm);
        state.stroke.patternSpace = state.stroke.patternSpace.then(intoForm);
    }
    // The group as a whole is painted with the outer alpha and blend mode. Were they kept inside,
    // an alpha of 0.5 would count twice and give 0.25.
    if (group.transparency) {
        state.fillAlpha = state.strokeAlpha = 1;
        state.blendMode = atom::Normal;
    }
    return state;
}

// Starts a form without running it. The base state is a local, so the pointer to it holds only
// during begin.
std::unique_ptr<QDFormRun> QDDrawFormBegin(const Painter& painter, QabObj form, std::shared_ptr<const Bytes> content,
                                           const QDContentGState& state, const QDContentPlayState& play) {
    const GroupDesc group = QDFormGetGroupAttrs(form, painter.renderer.colorContext);
    const QDContentGState baseState = stateInsideForm(state, group);
    return QDFormRun::begin(painter, {.form = form,
                                      .content = std::move(content),
                                      .resources = resourcesOf(form, play.resources),
                                      .group = group,
                                      .baseState = &baseState,
                                      .playFlags = play.playFlags});
}

/// Only a stencil mask is painted with the fill colour.
SyncNeeds needsOf(const QDImageAttrs& image) { return {.patterns = image.imageMask ? dirty::FillColor : 0u}; }

}  // namespace

PlayResult Painter::drawXObject(const QDPlayStep& step, Play play, YRipRect& drawnBox) {
    return step.element.as<XObjectElement>().isForm ? drawForm(step, play, drawnBox) : drawImage(step, play);
}

// The first call checks and starts the form; while pendingForm_ is set, later calls skip all that
// and resume. The caller must therefore repeat the same step until the result is no longer
// Unfinished.
PlayResult Painter::drawForm(const QDPlayStep& step, Play play, YRipRect& drawnBox) {
    if (!pendingForm_) {
        const auto& element = step.element.as<XObjectElement>();
        // The target of the pass filter is noted and passed over, not painted.
        if (session.passFilter.isTarget(element.name, element.xobject->object)) {
            session.passFilter.targetFound = true;
            return Continue;
        }
        if (!session.objectShows(element.xobject->object)) return Continue;
        std::shared_ptr<const Bytes> content = session.nesting.contentOf(element.xobject->object);
        if (!QDFormHasPaintOps(*content)) {
            // Tells the caller that nothing was touched, where the exits above leave its box as it
            // was.
            drawnBox = emptyBox;
            return Continue;
        }
        // The group is begun with the renderer's state, so this has to come first.
        syncState(step, play);
        pendingForm_ = QDDrawFormBegin(*this, element.xobject->object, std::move(content), step.state, play);
        if (!pendingForm_) return Continue;
    }

    const PlayResult result = pendingForm_->resume(play.timeBudget);
    if (result == Unfinished) return result;
    drawnBox = pendingForm_->drawnBox();
    // An empty box has its sides swapped at plus and minus 1e12. Transforming it could turn it
    // into a huge box that looks real.
    if (!isEmptyBox(drawnBox)) drawnBox = YRipMatrixTransformRect(drawnBox, step.state.ctmReal);
    pendingForm_.reset();
    return result == Aborted ? Aborted : Continue;
}

// Works in two stages: the first call begins the image and returns Unfinished with nothing painted
// yet, and the following calls feed its data. The checks and the sync belong to the first stage
// only.
PlayResult Painter::drawImage(const QDPlayStep& step, Play play) {
    if (!pendingImage_) {
        const QDXObjectRec& image = *step.element.as<XObjectElement>().xobject;
        if (!session.objectShows(image.object) || hasExternalData(image.object)) return Continue;
        QDDrawSyncState(*this, step.state, play.resources, needsOf(image.attrs));
        // Such a bitmap is painted at once and never becomes pending.
        if (style.isGlyph && isReducedGlyphBitmap(renderer, image.attrs)) {
            paintGlyphBitmap(renderer, image.attrs, *session.nesting.contentOf(image.object, /*isImage=*/true));
            return Continue;
        }

        const Stopwatch stopwatch(session.timings, &DrawTimings::imageBegin);
        ++session.timings.imageCount;
        pendingImage_ = YRipFrontImageBegin(renderer, image.object);
        return pendingImage_ ? Unfinished : Continue;
    }

    constexpr uint32_t longestSlice = 128;  // milliseconds, given
    const Stopwatch stopwatch(session.timings, &DrawTimings::imageDraw);
    const uint32_t start = QUGetTickCount();
    // The clock is read after a piece of data, so each call makes some progress. The slice is
    // fixed and does not follow the time budget of the play. The unsigned difference stays right
    // when the tick count wraps.
    while (YRipFrontImageData(renderer, *pendingImage_))
        if (QUGetTickCount() - start > longestSlice) return Unfinished;
    pendingImage_.reset();
    return Continue;
}

// Needed when a draw stops between calls: a form or image left pending would be resumed by the
// next step in place of its own object.
void Painter::abandonXObject() {
    pendingForm_.reset();
    pendingImage_.reset();
}

// Unlike an image object, this is painted within one call and leaves nothing pending.
PlayResult Painter::drawInlineImage(const QDPlayStep& step, Play play) {
    if (!session.contentShows()) return Continue;
    const auto& image = step.element.as<InlineImageElement>();
    QDDrawSyncState(*this, step.state, play.resources, needsOf(image.attrs));
    if (style.isGlyph && isReducedGlyphBitmap(renderer, image.attrs)) {
        paintGlyphBitmap(renderer, image.attrs, image.data);
        return Continue;
    }

    const Stopwatch stopwatch(session.timings, &DrawTimings::inlineImageDraw);
    return continueIf(YRipInlineImage(renderer, image.attrs, image.data, image.lookup));
}

}  // namespace nimbrel
