/*
 * Finds the run or character that a host numbers, and the bytes that it takes up. QDETextLookup
 * sends a run number through runOf, and a character number through the table of first characters
 * to a run and then to offsetOfCharacter. Counting the codes of a run also stores the count and
 * their common length in the run, so that later lookups can multiply instead of reading codes
 * again. A TextPart refers to its run and does not own it.
 */
#include "edit/text/text_part.h"

#include <algorithm>
#include <cstring>

namespace nimbrel {
namespace {

// A code that is cut off by the end of the run has only the bytes that are left.
size_t lengthOfCode(const FontCodes& font, ByteView rest) {
    return std::min<size_t>(font.next(rest).length, rest.size());
}

TextPart characterOf(const QDETextRec& text, int32_t index) {
    const std::vector<int32_t>& firsts = text.firstCharacters(index);
    require(index >= 0 && index < firsts.back());
    // Takes the last run that starts at or before the index, which passes over empty runs: with
    // firsts 0, 3, 3, 5, index 3 gives run 2.
    const int32_t i = std::ranges::upper_bound(firsts, index) - firsts.begin() - 1;
    QDETextItemRec& run = *text.runs[i];
    const size_t offset = offsetOfCharacter(run, index - firsts[i]);
    return {run, i, /*isCharacter=*/true, offset, lengthOfCode(codesOf(run), ByteView(run.codes).subspan(offset))};
}

}  // namespace

int32_t charactersOf(const QDETextItemRec& run) {
    // A negative count means not counted yet, so code that changes the codes has to make it
    // negative again.
    if (run.characterCount < 0) {
        const FontCodes font = codesOf(run);
        int32_t count = 0;
        for (ByteView rest = run.codes; !rest.empty(); ++count) {
            const uint32_t length = font.next(rest).length;
            if (count == 0) run.codeLength = length;
            // Zero stands for mixed lengths: codes of 2, 2 and 2 bytes leave 2, codes of 1, 2 and
            // 1 leave 0.
            if (run.codeLength != length) run.codeLength = 0;
            rest = rest.subspan(std::min<size_t>(length, rest.size()));
        }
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
    // A run without a text state looks the same as one that has the default values set.
    const QDETextState first = a.textState.value_or(defaultTextState), second = b.textState.value_or(defaultTextState);
    return a.gstate == b.gstate && a.font == b.font && sameMatrix(a.strokeMatrix, b.strokeMatrix) &&
           std::memcmp(&first, &second, sizeof first) == 0;
}

size_t offsetOfCharacter(const QDETextItemRec& run, int32_t character) {
    // This call has to come first, because it also fills in codeLength, which the next line reads.
    if (character >= charactersOf(run)) return run.codes.size();
    if (run.codeLength > 0) return size_t(character) * run.codeLength;
    const FontCodes font = codesOf(run);
    ByteView rest = run.codes;
    for (; character > 0 && !rest.empty(); --character) rest = rest.subspan(lengthOfCode(font, rest));
    return run.codes.size() - rest.size();
}

TextPart QDETextLookup(QDEText text, uint32_t flags, int32_t index) {
    // The character flag wins if both are set; with neither, the lookup fails below.
    if (flags & QDETextChar) return characterOf(checked<QDETextRec>(text), index);
    QDETextItemRec& run = runOf(text, index);
    require(flags & QDETextRun);
    return {run, index, /*isCharacter=*/false, 0, run.codes.size()};
}

QDETextState normalized(QDETextState state) {
    // Both spacings are divided by the old size before it is replaced: at size 12, a spacing of 3
    // becomes 0.25.
    state.charSpacing = QUFixedDiv(state.charSpacing, state.fontSize);
    state.wordSpacing = QUFixedDiv(state.wordSpacing, state.fontSize);
    state.fontSize = QUFixedOne;
    state.horizontalScale = 100 * QUFixedOne;
    return state;
}

}  // namespace nimbrel
