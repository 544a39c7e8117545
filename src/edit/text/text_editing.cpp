// Adding, removing, replacing and splitting the runs and characters of texts.
#include <algorithm>

#include "edit/text/run_geometry.h"

namespace nimbrel {
namespace {

// Cuts the range down to the runs that exist: with 10 runs, index -2 and count 5 remove runs 0 to
// 2. A negative count removes nothing, which removeCharacters relies on.
void removeRuns(QDETextRec& text, int32_t index, int32_t count) {
    const int64_t size = text.runs.size();
    const int64_t first = std::clamp<int64_t>(index, 0, size);
    // Added in 64 bits, as a large index and count would overflow 32.
    const int64_t end = std::clamp<int64_t>(int64_t(index) + count, first, size);
    text.runs.erase(first, end - first);
    text.runsChanged(first);
}

// The range is in bytes and excludes `end`. Callers that reach the run through a text must call
// its runsChanged as well.
void cut(QDETextItemRec& run, size_t first, size_t end) {
    run.codes.erase(run.codes.begin() + first, run.codes.begin() + end);
    run.codesChanged();
}

void removeCharacters(QDETextRec& text, int32_t index, int32_t count) {
    if (count < 1) return;
    // Makes sure that the number of the last character, computed below, does not overflow.
    require(index <= INT32_MAX - (count - 1));
    // Both ends are looked up before anything is cut, since cutting would shift the numbers of the
    // characters behind.
    const TextPart first = QDETextLookup(&text, QDETextChar, index);
    const TextPart last = QDETextLookup(&text, QDETextChar, index + count - 1);
    const size_t end = last.offset + last.length;
    const bool inOneRun = first.runIndex == last.runIndex;
    Ref<QDETextItemRec>& lastRun = text.runs[last.runIndex];
    if (!inOneRun) {
        // Otherwise cutting the front of the last run would also shorten the first, and its offset
        // would no longer fit.
        if (&first.run == &last.run) unshare(lastRun);  // A host may have put one string there twice.
        cut(*lastRun, 0, end);
    }
    cut(first.run, first.offset, inOneRun ? end : first.run.codes.size());

    // What lies between is gone, and so is an end that has become empty.
    const int32_t firstGone = first.runIndex + !first.run.codes.empty();
    // For one-byte codes in runs abc, de and fgh, removing 6 characters from character 1 leaves a
    // and h, so only run 1 goes. Within a single run that keeps some codes, the count becomes -1
    // and no run is removed.
    const int32_t endGone = last.runIndex + lastRun->codes.empty();
    removeRuns(text, firstGone, endGone - firstGone);
    // removeRuns may have started one run later, but the first run has become shorter too, so the
    // sums behind it are outdated.
    text.runsChanged(first.runIndex);
}

/// Writes over the bytes at `offset`, and beyond the end if need be.
void overwrite(QDETextItemRec& run, size_t offset, ByteView codes) {
    // The string grows but is never shortened: 3 bytes at offset 2 of a string of 4 make it 5
    // long.
    run.codes.resize(std::max(run.codes.size(), offset + codes.size()));
    std::ranges::copy(codes, run.codes.begin() + offset);
    run.codesChanged();
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDETextAddItem(QDEText text, int32_t run, QDETextItem item) {
    guarded([&] {
        require(text != nullptr, error::WrongContentObject);
        auto& record = checked<QDETextRec>(text);
        // A negative position inserts at the front, and one that is too large appends.
        const size_t place = std::clamp<int64_t>(run, 0, record.runs.size());
        // The text takes the item itself and no copy, so later changes to the item show in the
        // text, and one item can be in several places.
        record.runs.insert(place, Ref(&stringOf(item)));
        record.runsChanged(place);
    });
}

void QDETextRemove(QDEText text, uint32_t flags, int32_t index, int32_t count) {
    guarded([&] {
        auto& record = checked<QDETextRec>(text);
        // If the flags name both or neither, nothing is removed and no error is raised.
        const uint32_t chosen = flags & (QDETextRun | QDETextChar);
        if (chosen == QDETextRun) removeRuns(record, index, count);
        if (chosen == QDETextChar) removeCharacters(record, index, count);
    });
}

void QDETextRemoveItems(QDEText text, int32_t run, int32_t count) { QDETextRemove(text, QDETextRun, run, count); }

void QDETextReplaceChars(QDEText text, uint32_t flags, int32_t index, const uint8_t* codes, uint32_t length) {
    guarded([&] {
        auto& record = checked<QDETextRec>(text);
        const uint32_t chosen = flags & (QDETextRun | QDETextChar);
        const ByteView bytes(codes, codes ? length : 0);
        // QDETextGetItem makes the string a handle, so replacing its codes raises the common
        // counter and needs no runsChanged. Empty bytes empty the run.
        if (chosen == QDETextRun) QDETextItemReplaceText(QDETextGetItem(text, index), bytes.data(), bytes.size());
        // For a character, empty bytes change nothing.
        if (chosen != QDETextChar || bytes.empty()) return;
        const TextPart part = QDETextLookup(text, QDETextChar, index);
        // The bytes are laid over the string and do not push it apart: two bytes written at a
        // one-byte code also cover the code behind it.
        overwrite(part.run, part.offset, bytes);
        record.runsChanged(part.runIndex);
    });
}

void QDETextSplitRunAt(QDEText text, int32_t character) {
    guarded([&] {
        auto& record = checked<QDETextRec>(text);
        const TextPart part = QDETextLookup(text, QDETextChar, character);
        // The character already starts a run, and splitting there would leave an empty one.
        if (part.offset == 0) return;
        Ref<QDETextItemRec>& first = record.runs[part.runIndex];
        // Other holders of the string keep it whole.
        unshare(first);
        // Duplicated before the cuts, so both halves start with the same matrix, font and states.
        const auto second = QDEObjNew<QDETextItemRec>(*first);
        cut(*first, part.offset, first->codes.size());
        cut(*second, 0, part.offset);
        const RunGeometry geometry(*first);
        // The second half starts where the first now ends. The advance is for size 1, so it is
        // scaled to the font size before it is added, and it has to be measured after the first
        // half was cut.
        second->stringOffset = second->stringOffset + geometry.sizing().mapVector(geometry.advance(first->codes));
        record.runs.insert(part.runIndex + 1, second);
        record.runsChanged(part.runIndex);
    });
}

void QDETextItemRemoveChars(QDETextItem item, int32_t character, int32_t count) {
    guarded([&] {
        QDETextItemRec& run = stringOf(item);
        // Compared by subtraction, since the sum of character and count could overflow. With 5
        // characters, removing 3 from character 3 exceeds the 2 that are left, and nothing is
        // removed.
        if (character < 0 || count < 1 || count > charactersOf(run) - character) return;
        cut(run, offsetOfCharacter(run, character), offsetOfCharacter(run, character + count));
    });
}

void QDETextItemReplaceChars(QDETextItem item, int32_t character, const uint8_t* codes, uint32_t length) {
    guarded([&] {
        QDETextItemRec& run = stringOf(item);
        const size_t offset = character < charactersOf(run) ? offsetOfCharacter(run, character) : 0;
        const ByteView bytes(codes, codes ? length : 0);
        // Unlike QDETextReplaceChars, this never makes the string longer: of 3 bytes for offset 3
        // in a string of 4, only the first is written.
        overwrite(run, offset, bytes.first(std::min(bytes.size(), run.codes.size() - offset)));
    });
}
