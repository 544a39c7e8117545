/*
 * Turns a page's, form's or glyph's content into a list of elements that can be edited. The parser
 * stacks operands until a keyword comes and then runs its handler, which changes the top graphics
 * state or adds an element. Elements take their state, clip and matrix from the top state at that
 * moment. Runs of text and segments of a path are gathered first and become elements when
 * something ends them. At the end, elements, resource names and inline objects move into the
 * result, so a parser serves for one parse.
 */
#include "edit/parse/parser.h"

#include <nimbrel/preferences.h>

#include "edit/parse/operators.h"
#include "edit/text/run_geometry.h"
#include "objects/access.h"
#include "objects/change_count.h"
#include "objects/document.h"
#include "render/frontend/text_mode.h"
#include "support/call_bounds.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

// Joining needs both the preference switched on and a document that does not carry the flag
// against it.
bool wantsJoinedTexts(QabDoc doc) {
    return QDGetPreference(QDPrefMergeText) != 0 && !(QabDocGetFlags(doc) & QDDocFlagKeepTextRuns);
}

Ref<QDEColorSpaceRec> defaultSpace(QabObj resources, QUAtom name) {
    const QabObj space = get(get(resources, atom::ColorSpace), name);
    return isNull(space) ? nullptr : colorSpaceOf(space);
}

/// Where fixed-point numbers cannot hold the font size of a run or its spacing, because these are huge or tiny, the
/// matrix takes over the size. Returns the new unit of text space, in old ones.
double takeSizeIntoMatrix(QDETextItemRec& run, const QDEParseGState& state) {
    constexpr double tolerance = 1e-4, largest = 32767;
    QDETextState& text = *run.textState;
    const double size = state.fontSize;
    const bool fits =
        std::max({std::abs(state.charSpacing), std::abs(state.wordSpacing), std::abs(state.rise)}) <= largest;
    // With a size of 0 nothing could be divided by it, so such a run stays as it is.
    if (size == 0 || (fits && std::abs(toFloat(text.fontSize) / size - 1) <= tolerance)) return 1;
    text.fontSize = QUFixedOne;
    text.charSpacing = QUDoubleToFixedClamped(state.charSpacing / size);
    text.wordSpacing = QUDoubleToFixedClamped(state.wordSpacing / size);
    text.rise = QUDoubleToFixedClamped(state.rise / size);
    // Offsets shrink by the factor by which the matrix grows, so nothing moves. With size 20 and a
    // character spacing of 40000, which is above the limit, the size becomes 1, the spacing 2000,
    // the matrix grows 20 times and 20 is returned.
    for (FloatPoint* offset : {&run.lineOffset, &run.stringOffset, &run.adjustment}) *offset = 1 / size * *offset;
    run.textMatrix = Affine{size, 0, 0, size, 0, 0}.then(run.textMatrix);
    return size;
}

// Two paths are the same only with equal operation, segments and matrix. Other elements, such as
// clipping text, count as different even from their like.
bool isSamePath(QDEElementRec& a, QDEElementRec& b) {
    const auto *first = as<QDEPathRec>(&a), *second = as<QDEPathRec>(&b);
    return first && second && first->paintOp == second->paintOp && first->segments == second->segments &&
           toMatrix(first->realMatrix) == toMatrix(second->realMatrix);
}

}  // namespace

QDEParser::QDEParser(QabObj contents, QabObj resources, bool keepEmptyTexts, const InheritedText& inherited)
    : doc(QabObjGetDoc(contents)),
      content(contents),
      operands(resources),
      resources(doc, resources),
      isForm_(isName(get(contents, atom::Subtype), atom::Form)),
      keepEmptyTexts_(keepEmptyTexts),
      joinsTexts_(wantsJoinedTexts(doc)) {
    // This bottom state stays for the whole parse, so there is a state at any time. `this->` is
    // needed because the parameter hides the member.
    states_.emplace_back(this->resources.deviceSpace(atom::DeviceGray));
    state().leading = inherited.leading;
    // Without a font the size is not taken over either, only the leading.
    if (!inherited.font) return;
    state().font = this->resources.font(inherited.font->object);
    state().setFontSize(toFloat(inherited.state.fontSize));
}

Ref<QDEContentRec> QDEParser::parse() {
    for (ContentToken token; (token = content.next()).kind != ContentToken::Kind::End;) {
        if (token.kind == ContentToken::Kind::Keyword)
            runOperator(token.text);
        else
            operands.push(token);
    }
    // Content may end without its ET. The text is then finished as if there were one, with its
    // clipping.
    if (inText_) endText();
    finishRuns();

    auto parsed = QDEObjNew<QDEContentRec>();
    parsed->elements = {std::make_move_iterator(elements_.begin()), std::make_move_iterator(elements_.end())};
    parsed->inlineObjects = std::move(inlineObjects_);
    parsed->attributes = attributes;
    parsed->usedResources = std::move(resources.used);
    parsed->missingResources = std::move(resources.missing);
    return parsed;
}

Ref<QDEContentRec> QDEContentParse(QabObj contents, QabObj resources, bool keepEmptyTexts,
                                   const InheritedText& inherited) {
    Ref<QDEContentRec> parsed;
    if (isNull(contents)) {
        requireComplete();
        parsed = QDEObjNew<QDEContentRec>();
    } else {
        const LossWatch losses;
        const QUErrorCode code =
            attempt([&] { parsed = QDEParser(contents, resources, keepEmptyTexts, inherited).parse(); });
        // Stands before raiseIf, so that a loss found here comes ahead of the error that the parse
        // ended with.
        losses.check();
        raiseIf(code == error::ExpectedNumber ? error::WrongOperandType : code);
    }
    parsed->defaultGray = defaultSpace(resources, atom::DefaultGray);
    parsed->defaultRGB = defaultSpace(resources, atom::DefaultRGB);
    parsed->defaultCMYK = defaultSpace(resources, "DefaultCMYK"_atom);
    return parsed;
}

void QDEParser::runOperator(std::string_view keyword) {
    // Most operators take less time than a look at the clock.
    if (operatorCount_++ % 16 == 0) checkTime();
    if (const ParserHandler handler = findParserHandler(keyword))
        handler(*this);
    else
        add(QDEObjNew<UnknownOperator>(atomOf(keyword)));
}

void QDEParser::save() {
    // The bottom state counts too, so as many q can be open at once as the limit says. The copy
    // shares its clip with the state below, which is why narrowClip must not change a shared one.
    require(states_.size() <= limit::contentNesting, error::TooComplex);
    states_.push_back(state());
}

void QDEParser::restore() {
    // A Q without its q is ignored.
    if (states_.size() == 1) return;
    states_.pop_back();
    // Texts on either side of a Q are not joined, even if the matrix is the same again.
    lastTextMatrix_.reset();
}

// Elements

void QDEParser::append(Ref<QDEElementRec> element) {
    // Does not finish pending runs itself, so callers have to do that first, or the order of
    // painting would change.
    element->readFrom = serialOf(doc);
    elements_.push_back(std::move(element));
}

// The list goes over to the parsed content, which so keeps the objects that its elements refer to.
Ref<Bundle> QDEParser::keep(QabObj object) { return inlineObjects_.emplace_back(ownBundle(object)); }

void QDEParser::add(Ref<QDEElementRec> element) {
    finishRuns();
    append(std::move(element));
}

void QDEParser::addPainted(Ref<PaintedElement> element) {
    element->gstate = state().forElement();
    element->clip = state().clip;
    element->setMatrix(toReal(state().ctm));
    add(std::move(element));
}

void QDEParser::finishPath(uint32_t paintOp) {
    // Rule and path are reset even if nothing was drawn, so that a W without a path does not clip
    // with a later one.
    const uint32_t rule = std::exchange(clipRule, QDEPathInvisible);
    const auto finished = std::exchange(path, QDEObjNew<QDEPathRec>());
    if (finished->segments.empty()) return;

    Ref<QDEPathRec> clipping = finished;
    if (paintOp != QDEPathInvisible) {
        // One element cannot be both painted and part of a clip, as each use sets its own
        // operation. With "W n" no copy is needed.
        if (rule != QDEPathInvisible) clipping = copyOf(*finished, QDECopyBarePath);
        finished->paintOp = paintOp;
        addPainted(finished);
    }
    if (rule == QDEPathInvisible) return;
    clipping->paintOp = rule;
    clipping->setMatrix(toReal(state().ctm));
    // Comes after painting, since the path itself is still drawn with the old clip.
    narrowClip(std::move(clipping));
}

void QDEParser::narrowClip(Ref<QDEElementRec> element) {
    Ref<QDEClipRec>& clip = state().clip;
    if (!clip) clip = QDEObjNew<QDEClipRec>();
    checkTime();
    // Each state between may keep a copy of its own.
    takeMemory(int64_t(clip->elements.size() * sizeof(element)));
    // Some pages set the same clip again and again without a Q between.
    if (std::ranges::any_of(clip->elements, [&](const auto& other) { return isSamePath(*other, *element); })) return;
    // Saved states and elements already painted may hold the same clip. They must not be narrowed
    // along with this one, so it is copied first.
    if (clip->references() > 1) clip = QDEObjNew<QDEClipRec>(*clip);
    clip->elements.push_back(std::move(element));
}

void QDEParser::beginMarkedContent(Ref<BeginContainer> begin) {
    require(openMarks_.size() < limit::contentNesting, error::TooComplex);
    add(std::move(begin));
    // The index is right only after `add`, which may put a pending text before the mark. Being an
    // index, it stays valid while the list grows.
    openMarks_.push_back(elements_.size() - 1);
}

void QDEParser::endMarkedContent() {
    // Text shown before the EMC belongs inside the container, so it has to be in the list before
    // the elements are moved.
    finishRuns();
    if (openMarks_.empty()) return;
    const auto begin = elements_.begin() + openMarks_.back();
    openMarks_.pop_back();

    const auto& mark = static_cast<const BeginContainer&>(**begin);
    auto container = QDEObjNew<QDEContainerRec>(mark.tag, mark.properties);
    auto inner = QDEObjNew<QDEContentRec>();
    inner->elements = {std::make_move_iterator(begin + 1), std::make_move_iterator(elements_.end())};
    container->setContent(std::move(inner));
    // Of A, mark, B, C there remain A and a container with B and C. Marks that are still open
    // stand further ahead, so their indices hold.
    elements_.erase(begin, elements_.end());
    append(std::move(container));
}

// Text

void QDEParser::beginText() {
    finishRuns();
    inText_ = true;
    state().textMatrix = {};
    state().lineOffset = {};
    lineAdvance = {};
    // Only a text that begins with the matrix with which the last one ended may join it.
    mayJoin_ = joinsTexts_ && lastTextMatrix_ == state().ctm;
}

void QDEParser::endText() {
    inText_ = false;
    if (keepEmptyTexts_ && !text_ && !clippingText_) text_ = QDEObjNew<QDETextRec>();
    finishRuns();
    // Clipping text takes effect only after ET, so the clip is narrowed when the painted runs are
    // finished.
    if (clippingText_) narrowClip(std::exchange(clippingText_, nullptr));
    lastTextMatrix_ = state().ctm;
}

bool QDEParser::joinsLastText(const QDETextRec& text) {
    // The text must also be the last element and have the same clip. Anything painted between
    // keeps the two apart.
    if (!mayJoin_ || elements_.empty()) return false;
    auto* last = as<QDETextRec>(elements_.back().get());
    if (!last || last->clip != text.clip) return false;
    std::ranges::copy(text.runs, std::back_inserter(last->runs));
    return true;
}

void QDEParser::finishRuns() {
    if (const auto text = std::exchange(text_, nullptr); text && !joinsLastText(*text)) append(text);
}

void QDEParser::QDEParserTextRun(std::string_view string, std::optional<FloatPoint> adjustment) {
    QDEParseGState& now = state();
    auto run = QDEObjNew<QDETextItemRec>();
    run->codes.assign(string.begin(), string.end());
    // Codes of such a font take two bytes each, so a string of 3 bytes gets a fourth, which is 0.
    if (now.font->twoByte && string.size() % 2 != 0) run->codes.push_back(0);
    run->font = now.font->font;
    run->textState = now.textForElement();
    run->textMatrix = Affine::from(now.textMatrix).then(Affine::from(now.ctm));
    run->lineOffset = now.lineOffset;
    run->stringOffset = lineAdvance;
    run->adjustment = adjustment.value_or(FloatPoint{});
    run->inArray = adjustment.has_value();

    // The adjustment comes before the string, so it counts before the string's own advance.
    lineAdvance = lineAdvance + run->adjustment;
    // Has to come before measuring. The geometry is then in the run's new unit, and the factor
    // brings its advance back to the unit of `lineAdvance`.
    const double unit = takeSizeIntoMatrix(*run, now);
    const RunGeometry geometry(*run, now.font->codes);
    lineAdvance = lineAdvance + unit * geometry.sizing().mapVector(geometry.advance(run->codes));
    run->gstate = now.forText();
    if (inheritsLines() && run->gstate != now.forElement()) {
        // What is inherited cannot be scaled here.
        run->gstate = now.forElement();
        run->strokeMatrix = toReal(now.ctm);
    }
    addRun(std::move(run));
}

/// Whether the text is outlined with a pen or dashes that a form takes from whoever draws it.
bool QDEParser::inheritsLines() {
    constexpr uint32_t lines = QDELineWidthSet | QDEDashSet;
    const TextMode painting = paintingOf(TextMode{state().text.renderMode});
    // Both have to be set in the form: one that sets a width but no dashes still depends on its
    // surroundings.
    return isForm_ && (painting == TextMode::Stroke || painting == TextMode::FillAndStroke) &&
           (state().paint().setFlags & lines) != lines;
}

void QDEParser::addRun(Ref<QDETextItemRec> run) {
    const TextMode mode{run->textState->renderMode};
    if (clips(mode)) {
        if (!clippingText_) clippingText_ = QDEObjNew<QDETextRec>();
        // A mode that clips gives a second run, which is invisible and waits for ET. The first is
        // painted with what remains of the mode, such as a fill, or dropped if it only clips.
        clippingText_->runs.push_back(QDEObjNew<QDETextItemRec>(*run));
        clippingText_->runs.back()->textState->renderMode = int32_t(TextMode::Invisible);
        if (mode == TextMode::ClipOnly) return;
        run->textState->renderMode = int32_t(paintingOf(mode));
    }

    const Ref<QDEClipRec>& clip = state().clip;
    // A text has one clip for all its runs, so a new clip starts a new text.
    if (text_ && text_->clip != clip) finishRuns();
    if (!text_) {
        text_ = QDEObjNew<QDETextRec>();
        text_->clip = clip;
    }
    text_->runs.push_back(std::move(run));
}

}  // namespace nimbrel

using namespace nimbrel;

QDEContent QDEContentCreateFromQabObj(const QabObj* contents, const QabObj* resources) {
    // Either pointer may be null, which stands for a null object. Null contents give a content
    // without elements.
    return guarded([&] { return QDEContentParse(contents ? *contents : nullObj, resources ? *resources : nullObj); });
}
