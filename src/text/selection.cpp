// Reading and chaining selections.
#include "text/selection.h"

#include <nimbrel/pages.h>

#include "objects/access.h"

namespace nimbrel {
namespace {

/// The index behind the last word of a range.
int64_t endOf(const QDTextSelectRange& range) { return int64_t(range.last) + (range.lastCount != 0); }

/// Calls `visit` with each selected word and the number of its page, until it answers false.
template <class Visit>
void forEachSelectedWord(QDTextSelect selection, Visit visit) {
    if (!selection) return;
    guarded([&] {
        const int32_t page = QDTextSelectGetPage(selection);
        if (page < 0) return;
        const SelectableWords words(selection->doc, page);
        // How many ranges hold each word. The visits go in word order, not range by range: ranges
        // 0 to 2 and 1 to 3 visit 0, 1, 1, 2.
        std::vector<int32_t> times(words.count());
        for (const QDTextSelectRange& range : selection->ranges)
            for (int32_t i = std::max(range.first, 0); i < words.count() && i < endOf(range); ++i) ++times[i];
        for (int32_t i = 0; i < words.count(); ++i)
            for (; times[i] > 0; --times[i])
                if (!visit(words[i], page)) return;
    });
}

bool reportText(QDWordRec& word, QDTextSelectTextProc proc, void* clientData) {
    // Room for the longest word at two bytes a character, and a two-byte terminator.
    std::array<char, 2 * mostWordCharacters + 2> text{};
    QDWordGetString(&word, text.data(), text.size());
    const StyleTransition whole = {0, word.style()};
    const std::span<const StyleTransition> styles = word.transitions.empty() ? std::span(&whole, 1) : word.transitions;
    // Each style reaches to the start of the next, the last to the end of the word. In a word of
    // 10 bytes, transitions at 0 and 6 report 6 bytes and then 4.
    for (size_t i = 0; i < styles.size(); ++i) {
        const auto [start, style] = styles[i];
        const int32_t end = i + 1 < styles.size() ? styles[i + 1].byteIndex : word.length();
        if (!proc(clientData, style->font, style->size, &style->color, &text[start], end - start)) return false;
    }
    return true;
}

}  // namespace

// Counts whole words, even where a range takes only some of their bytes. If no word is held, the
// result is noBox.
QUFixedRect SelectableWords::boundsOf(std::span<const QDTextSelectRange> ranges) const {
    QUFixedRect bounds = noBox;
    for (const QDTextSelectRange& range : ranges)
        for (int32_t i = std::max(range.first, 0); i < count() && i < endOf(range); ++i)
            bounds = united(bounds, nimbrel::boundsOf((*this)[i].quads));
    return bounds;
}

}  // namespace nimbrel

using namespace nimbrel;

void QDTextSelectDestroy(QDTextSelect selection) {
    // Frees the whole chain, so only its head may be passed. `next` is read before reset deletes
    // its record, and the loop needs no recursion for a long chain.
    for (std::unique_ptr<QDTextSelectRec> doomed(selection); doomed;) doomed.reset(doomed->next);
}

QDDoc QDTextSelectGetDoc(QDTextSelect selection) {
    // Once the document is closed its pointer must not be handed out; the page handle, set to null
    // by then, tells.
    return selection && !isNull(*selection->page) ? selection->doc : nullptr;
}

// Looked up at each call, because the page's number can change while the selection lives.
int32_t QDTextSelectGetPage(QDTextSelect selection) { return selection ? QDPageNumFromQabObj(*selection->page) : -1; }

QDTextSelect QDTextSelectGetNext(QDTextSelect selection) { return selection ? selection->next : nullptr; }

void QDTextSelectSetNext(QDTextSelect selection, QDTextSelect next) {
    // The chain that hung here before is not freed.
    if (selection) selection->next = next;
}

int32_t QDTextSelectGetRangeCount(QDTextSelect selection) { return selection ? int32_t(selection->ranges.size()) : 0; }

void QDTextSelectGetRange(QDTextSelect selection, int32_t index, QDTextSelectRange* range) {
    // The cast turns a negative index into a huge one, so one comparison covers both ends. For an
    // index out of range `*range` keeps its value.
    if (selection && range && size_t(index) < selection->ranges.size()) *range = selection->ranges[index];
}

// `rect` must not be null. It holds noBox if there is no selection or no page number.
void QDTextSelectGetBoundingRect(QDTextSelect selection, QUFixedRect* rect) {
    *rect = noBox;
    if (!selection) return;
    guarded([&] {
        const int32_t page = QDTextSelectGetPage(selection);
        if (page < 0) return;
        // Kept in the selection, so the word list is made for this only once.
        if (!selection->bounds) selection->bounds = SelectableWords(selection->doc, page).boundsOf(selection->ranges);
        *rect = *selection->bounds;
    });
}

void QDTextSelectEnumText(QDTextSelect selection, QDTextSelectTextProc proc, void* clientData) {
    if (proc)
        forEachSelectedWord(selection, [&](QDWordRec& word, int32_t) { return reportText(word, proc, clientData); });
}

void QDTextSelectEnumTextUCS(QDTextSelect selection, QDTextSelectTextProc proc, void* clientData) {
    QDTextSelectEnumText(selection, proc, clientData);
}

void QDTextSelectEnumQuads(QDTextSelect selection, QDTextSelectQuadProc proc, void* clientData) {
    if (!proc) return;
    forEachSelectedWord(selection, [&](QDWordRec& word, int32_t page) {
        QUFixedQuad quad;
        // A false answer from `proc` ends the whole enumeration, not just this word's quads.
        for (int32_t i = 0; QDWordGetNthQuad(&word, i, &quad); ++i)
            if (!proc(clientData, page, &quad)) return false;
        return true;
    });
}
