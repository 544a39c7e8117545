#include "edit/text/text_part.h"

#include <algorithm>
#include <cstring>

namespace nimbrel {
namespace {

size_t lengthOfCode(const FontCodes& font, ByteView rest) {
    return std::min<size_t>(font.next(rest).length, rest.size());
}

TextPart characterOf(const QDETextRec& text, int32_t index) {
    require(index >= 0);
    for (size_t i = 0; i < text.runs.size(); ++i) {
        QDETextItemRec& run = *text.runs[i];
        const int32_t count = charactersOf(run);
        if (index >= count) {
            index -= count;
            continue;
        }
        const size_t offset = offsetOfCharacter(run, index);
        return {run, int32_t(i), /*isCharacter=*/true, offset,
                lengthOfCode(codesOf(run), ByteView(run.codes).subspan(offset))};
    }
    fail(error::BadParameter);
}

}  // namespace

int32_t charactersOf(const QDETextItemRec& run) {
    if (run.characterCount < 0) {
        const FontCodes font = codesOf(run);
        int32_t count = 0;
        for (ByteView rest = run.codes; !rest.empty(); rest = rest.subspan(lengthOfCode(font, rest))) ++count;
        run.characterCount = count;
    }
    return run.characterCount;
}

QDETextItemRec& runOf(QDEText text, int32_t index) {
    const auto& runs = checked<QDETextRec>(text).runs;
    require(index >= 0 && size_t(index) < runs.size());
    return *runs[index];
}

QDETextItemRec& stringOf(QDETextItem item) {
    require(item != nullptr, error::WrongContentObject);
    return checked<QDETextItemRec>(item);
}

bool looksTheSame(const QDETextItemRec& a, const QDETextItemRec& b) {
    const auto sameMatrix = [](const std::optional<QURealMatrix>& x, const std::optional<QURealMatrix>& y) {
        return x.has_value() == y.has_value() && (!x || std::memcmp(&*x, &*y, sizeof *x) == 0);
    };
    const QDETextState first = a.textState.value_or(defaultTextState), second = b.textState.value_or(defaultTextState);
    return a.gstate == b.gstate && a.font == b.font && sameMatrix(a.strokeMatrix, b.strokeMatrix) &&
           std::memcmp(&first, &second, sizeof first) == 0;
}

size_t offsetOfCharacter(const QDETextItemRec& run, int32_t character) {
    const FontCodes font = codesOf(run);
    ByteView rest = run.codes;
    for (; character > 0 && !rest.empty(); --character) rest = rest.subspan(lengthOfCode(font, rest));
    return run.codes.size() - rest.size();
}

TextPart QDETextLookup(QDEText text, uint32_t flags, int32_t index) {
    if (flags & QDETextChar) return characterOf(checked<QDETextRec>(text), index);
    QDETextItemRec& run = runOf(text, index);
    require(flags & QDETextRun);
    return {run, index, /*isCharacter=*/false, 0, run.codes.size()};
}

QDETextState normalized(QDETextState state) {
    state.charSpacing = QUFixedDiv(state.charSpacing, state.fontSize);
    state.wordSpacing = QUFixedDiv(state.wordSpacing, state.fontSize);
    state.fontSize = QUFixedOne;
    state.horizontalScale = 100 * QUFixedOne;
    return state;
}

}  // namespace nimbrel
