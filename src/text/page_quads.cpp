// The quads of all words of a page, for hosts that highlight text without holes between the words.
#include <nimbrel/memory.h>

#include "support/memory.h"
#include "text/word_finder.h"

namespace nimbrel {
namespace {

// The quads are copied into a block of the entry's own, which QDPageQuadRelease later frees.
QDPageQuad entryOf(QDWordRec& word) {
    const QDPageQuad entry = {.quads = allocateForHost<QUFixedQuad>(word.quads.size()),
                              .charOffset = QDWordGetCharOffset(&word),
                              .quadCount = uint8_t(word.quads.size()),
                              .rotated = uint8_t(QDWordIsRotated(&word)),
                              .length = QDWordGetLength(&word),
                              .annotFlag = QDWordGetAnnotFlag(&word)};
    for (int32_t i = 0; i < entry.quadCount; ++i) QDWordGetNthQuad(&word, i, &entry.quads[i]);
    return entry;
}

/// Stretches a quad up to the next one, if that is as high and lies a little further on.
void closeGap(QUFixedQuad& quad, const QUFixedQuad& next, double em) {
    auto& own = quad.points;
    const auto& other = next.points;
    for (const auto [along, across] : {horizontalAxes, verticalAxes}) {
        // The across coordinates must match exactly at both bottom and top, or the quads do not
        // count as equally high along these axes.
        if (own[BottomEnd].*across != other[BottomStart].*across || own[TopEnd].*across != other[TopStart].*across)
            continue;
        const QUFixed start = own[BottomStart].*along, end = own[BottomEnd].*along;
        const QUFixed nextStart = other[BottomStart].*along, nextEnd = other[BottomEnd].*along;
        // True only if the next quad starts beyond this one's end, in either direction. With 0 to
        // 10 and 12 to 20, 10 + 8 < 20 holds; with 8 to 20, 10 + 12 < 20 does not, so overlapping
        // quads stay as they are.
        const bool apart = distance(start, end) + distance(nextStart, nextEnd) < distance(start, nextEnd);
        if (apart && distance(end, nextStart) < em * 3 / 2) {  // given
            own[BottomEnd].*along = nextStart;
            own[TopEnd].*along = other[TopStart].*along;
        }
        // The first axes that fit decide, even if the gap stays open.
        return;
    }
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDPageQuad* QDWordFinderGetPageQuads(QDWordFinder finder, int32_t page, int32_t* count) {
    return guarded([&] {
        QDWord words = nullptr;
        int32_t wordCount = 0;
        QDWordFinderAcquireWordList(finder, page, &words, nullptr, nullptr, &wordCount);

        // One entry more than there are words, since QDPageQuadRelease stops at the first entry
        // whose quads are null.
        Owned<QDPageQuad*, QDPageQuadRelease> owner(allocateForHost<QDPageQuad>(wordCount + 1));
        QDPageQuad* entries = owner.get();
        for (int32_t i = 0; i < wordCount; ++i) entries[i] = entryOf(words[i]);
        // A second pass, because closing a gap needs the next word's quads too. Only the earlier
        // word's last quad is changed.
        for (int32_t i = 0; i + 1 < wordCount; ++i)
            if (!entries[i].rotated && !entries[i + 1].rotated)
                closeGap(entries[i].quads[entries[i].quadCount - 1], entries[i + 1].quads[0],
                         words[i].firstRun().emOnPage());
        if (count) *count = wordCount;
        return owner;
    });
}

void QDPageQuadRelease(QDPageQuad* quads) {
    // The quads go first, as their pointers are in the array freed below.
    for (const QDPageQuad* entry = quads; entry && entry->quads; ++entry) QUfree(entry->quads);
    QUfree(quads);
}
