// Texts and strings as hosts read and change them. Their geometry is in text_geometry.cpp.
#include "edit/text/text.h"

#include <algorithm>

#include "edit/text/text_part.h"
#include "support/host_record.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// Copies a record that may be missing, which then reads as zeros.
template <class Record>
void copyRecord(const Record* record, Record* out, int32_t size) {
    // A static record of zeros takes the place of a missing one, so both cases go through the same
    // copy, bounded by the host's size.
    static constexpr Record none{};
    copyAtMost(record ? record : &none, sizeof none, out, size);
}

// Takes the record by the size that the host states; a null state is an error here, not a request
// for defaults.
QDETextState textStateFromHost(const QDETextState* state, int32_t size) {
    require(state != nullptr);
    return recordFromHost(*state, size);
}

void setFont(QDETextItemRec& run, QDEFont font) {
    // The handle is checked and the new font is held before the run lets go of its old one.
    const Ref<QDEFontRec> taken(&checked<QDEFontRec>(font));
    // Setting the same font again keeps the glyph texts and the counted characters.
    if (run.font == taken) return;
    run.font = taken;
    run.glyphTexts.clear();  // In the new font, the same numbers are those of other glyphs.
    // The bytes stay, but how they divide into characters depends on the font, so the count is
    // taken anew.
    run.codesChanged();
}

void setState(QDETextItemRec& run, const QDEGraphicState* state, int32_t size) {
    require(state != nullptr);
    takeStateFromHost(run.gstate, *state, size);
}

// The run keeps its state as it was set, and only the copy for the host is normalized. A run
// without a state gives zeros.
void copyNormalized(const QDETextItemRec& run, QDETextState* state, int32_t size) {
    const auto record = run.textState ? std::optional(normalized(*run.textState)) : std::nullopt;
    copyRecord(record ? &*record : nullptr, state, size);
}

void setCodes(QDETextItemRec& run, const uint8_t* codes, uint32_t length) {
    // Null is allowed with a length of 0, which empties the string.
    require(codes != nullptr || length == 0);
    run.codes.assign(codes, codes + length);
    run.codesChanged();
}

/// Whether a host asks for either a run or a character, and not for both.
bool choosesOne(uint32_t flags) {
    // Other flags are masked out. With both bits set, the value equals neither constant, so the
    // answer is false, as it is with none.
    const uint32_t chosen = flags & (QDETextRun | QDETextChar);
    return chosen == QDETextRun || chosen == QDETextChar;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// Keeps running sums and extends them only as far as needed. For runs of 3, 4 and 2 characters,
// asking for character 4 gives 0, 3, 7 and stops, as 7 exceeds 4; asking without an argument gives
// 0, 3, 7, 9.
const std::vector<int32_t>& QDETextRec::firstCharacters(int32_t character) const {
    const uint64_t changes = QDETextItemRec::changes;
    // The counter covers shared strings of all texts, so any change to it discards these sums,
    // even if it came from elsewhere. The exchange notes the new value at the same time. The test
    // for empty is needed for the first call, when both numbers may be 0 and back() would have
    // nothing to read.
    if (std::exchange(countedAt_, changes) != changes || firstCharacters_.empty()) firstCharacters_.assign(1, 0);
    // There is one entry more than there are runs, so the first condition also keeps the index of
    // the next run in range.
    while (firstCharacters_.size() <= runs.size() && firstCharacters_.back() <= character)
        firstCharacters_.push_back(firstCharacters_.back() + charactersOf(*runs[firstCharacters_.size() - 1]));
    return firstCharacters_;
}

// Each run is replaced by a duplicate, so that editing a string of the copy leaves this text as it
// is.
Ref<QDEElementRec> QDETextRec::copy(uint32_t flags) const {
    auto copy = copyOf(*this, flags);
    for (auto& run : copy->runs) {
        run = QDEObjNew<QDETextItemRec>(*run);
        // Without QDECopyState the duplicates have no graphics state; their text state stays.
        if (!(flags & QDECopyState)) run->gstate = nullptr;
    }
    return copy;
}

QDEText QDETextCreate() {
    return guarded([] { return QDEObjNew<QDETextRec>(); });
}

int32_t QDETextGetNumRuns(QDEText text) {
    return guarded([&] { return int32_t(checked<QDETextRec>(text).runs.size()); });
}

int32_t QDETextGetNumChars(QDEText text) {
    // Without an argument the sums go on to the end, so the last entry is the total. An empty text
    // still has the leading 0.
    return guarded([&] { return checked<QDETextRec>(text).firstCharacters().back(); });
}

int32_t QDETextRunGetNumChars(QDEText text, int32_t run) {
    return guarded([&] { return charactersOf(runOf(text, run)); });
}

int32_t QDETextRunGetCharOffset(QDEText text, int32_t run) {
    return guarded([&] {
        const auto& record = checked<QDETextRec>(text);
        // An empty text is an error, while in any other text a run number out of range gives 0,
        // the same as the first run.
        require(!record.runs.empty());
        return run > 0 && size_t(run) < record.runs.size() ? record.firstCharacters()[run] : 0;
    });
}

int32_t QDETextGetRunForChar(QDEText text, int32_t character) {
    return guarded([&] { return QDETextLookup(text, QDETextChar, character).runIndex; });
}

QDETextItem QDETextGetItem(QDEText text, int32_t run) {
    return guarded([&] {
        QDETextItemRec& item = runOf(text, run);
        // From here on the host can change the string without going through the text. codesChanged
        // looks at isHandle for this reason, and raises the common counter.
        item.QDEObjRegister();
        return &item;
    });
}

QDEFont QDETextGetFont(QDEText text, uint32_t flags, int32_t index) {
    return guarded([&] { return QDETextLookup(text, flags, index).run.font.get(); });
}

void QDETextGetGState(QDEText text, uint32_t flags, int32_t index, QDEGraphicState* state, int32_t size) {
    guarded([&] {
        require(state != nullptr);
        // The host gets a record made from the run's state, not the state that the run holds.
        const QDEGraphicState record = recordForHost(QDETextLookup(text, flags, index).run.gstate);
        copyRecord(&record, state, size);
    });
}

// Gives the state as it was set, or zeros if the run has none. QDETextGetTextState gives the
// normalized form.
void QDETextGetState(QDEText text, uint32_t flags, int32_t index, QDETextState* state, int32_t size) {
    guarded([&] {
        require(state != nullptr);
        const auto& record = QDETextLookup(text, flags, index).run.textState;
        copyRecord(record ? &*record : nullptr, state, size);
    });
}

void QDETextGetTextState(QDEText text, uint32_t flags, int32_t index, QDETextState* state, int32_t size) {
    guarded([&] {
        require(state != nullptr);
        copyNormalized(QDETextLookup(text, flags, index).run, state, size);
    });
}

void QDETextGetStrokeMatrix(QDEText text, uint32_t flags, int32_t index, QUFixedMatrix* matrix) {
    guarded([&] {
        require(matrix != nullptr);
        const auto& strokeMatrix = QDETextLookup(text, flags, index).run.strokeMatrix;
        *matrix = strokeMatrix ? QURealMatrixToFixed(*strokeMatrix) : fixedIdentity;
    });
}

uint32_t QDETextGetNumBytes(QDEText text, uint32_t flags, int32_t index) {
    return guarded([&] {
        const TextPart part = QDETextLookup(text, flags, index);
        // Flags that name both or neither are an error here, whereas QDETextGetText returns 0 for
        // them.
        require(choosesOne(flags));
        return uint32_t(part.length);
    });
}

// Without a buffer it only returns the length in bytes. No size is passed, so a host must provide
// at least that much room.
uint32_t QDETextGetText(QDEText text, uint32_t flags, int32_t index, uint8_t* buffer) {
    return guarded([&]() -> uint32_t {
        const TextPart part = QDETextLookup(text, flags, index);
        if (!choosesOne(flags)) return 0;
        if (buffer) std::ranges::copy(part.codes(), buffer);
        return part.length;
    });
}

void QDETextRunSetFont(QDEText text, int32_t run, QDEFont font) {
    guarded([&] {
        setFont(runOf(text, run), font);
        // The characters of this run may now be counted differently, which shifts the start of the
        // runs behind it. The common counter does not cover this if the string is neither a handle
        // nor shared.
        checked<QDETextRec>(text).runsChanged(run);
    });
}

void QDETextRunSetGState(QDEText text, int32_t run, const QDEGraphicState* state, int32_t size) {
    guarded([&] { setState(runOf(text, run), state, size); });
}

void QDETextRunSetTextState(QDEText text, int32_t run, const QDETextState* state, int32_t size) {
    guarded([&] { runOf(text, run).textState = textStateFromHost(state, size); });
}

// Does the same as QDETextRunSetTextState. The getters with these two endings do differ.
void QDETextRunSetState(QDEText text, int32_t run, const QDETextState* state, int32_t size) {
    QDETextRunSetTextState(text, run, state, size);
}

QDETextItem QDETextItemCreate(const uint8_t* codes, uint32_t length, QDEFont font, const QDEGraphicState* state,
                              int32_t stateSize, const QDETextState* textState, int32_t textStateSize,
                              const QUFixedMatrix* matrix) {
    return guarded([&] {
        auto item = QDEObjNew<QDETextItemRec>();
        // Registered before the rest, because the matrix is set below through the host function,
        // which takes a handle.
        item->QDEObjRegister();
        setCodes(*item, codes, length);
        setFont(*item, font);
        setState(*item, state, stateSize);
        item->textState = textStateFromHost(textState, textStateSize);
        QDETextItemSetTextMatrix(item.get(), matrix);
        return item;
    });
}

uint32_t QDETextItemCopyText(QDETextItem item, uint8_t* buffer, uint32_t size) {
    // A null item gives 0 before anything is checked, so it raises no error.
    if (!item) return 0;
    return guarded([&] {
        const Bytes& codes = stringOf(item).codes;
        // Without a buffer the size is ignored and the full length returned.
        if (!buffer) return uint32_t(codes.size());
        // A buffer that is too small gets the beginning: with 10 codes and a size of 4, 4 bytes
        // are copied and 4 is returned.
        const uint32_t count = std::min<size_t>(codes.size(), size);
        std::copy_n(codes.begin(), count, buffer);
        return count;
    });
}

uint32_t QDETextItemGetTextLen(QDETextItem item) {
    return guarded([&] { return uint32_t(stringOf(item).codes.size()); });
}

QDEFont QDETextItemGetFont(QDETextItem item) {
    return guarded([&] { return stringOf(item).font.get(); });
}

void QDETextItemGetGState(QDETextItem item, QDEGraphicState* state, int32_t size) {
    guarded([&] {
        const QDEGraphicState record = recordForHost(stringOf(item).gstate);
        copyRecord(&record, state, size);
    });
}

void QDETextItemGetTextState(QDETextItem item, QDETextState* state, int32_t size) {
    guarded([&] { copyNormalized(stringOf(item), state, size); });
}

void QDETextItemSetFont(QDETextItem item, QDEFont font) {
    guarded([&] {
        // An item that is no longer live is passed over without an error.
        if (QDEObjIsLive(item)) setFont(stringOf(item), font);
    });
}

void QDETextItemSetGState(QDETextItem item, const QDEGraphicState* state, int32_t size) {
    guarded([&] { setState(stringOf(item), state, size); });
}

void QDETextItemSetTextState(QDETextItem item, const QDETextState* state, int32_t size) {
    guarded([&] { stringOf(item).textState = textStateFromHost(state, size); });
}

// An item does not know which texts it is in, so no runsChanged is called here. For a handle,
// codesChanged raises the common counter, and each text drops its sums when next asked for them.
void QDETextItemReplaceText(QDETextItem item, const uint8_t* codes, uint32_t length) {
    guarded([&] { setCodes(stringOf(item), codes, length); });
}
