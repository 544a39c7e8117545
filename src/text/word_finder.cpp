// Acquiring, releasing and walking the word list of a page.
#include "text/word_finder.h"

#include "document/document.h"
#include "document/pages/page.h"
#include "features/layers/visibility.h"
#include "objects/access.h"
#include "support/files/read_watch.h"

namespace nimbrel {
namespace {

/// The words to find: all of them, or those that a context shows. A null context stands for the document's.
using Visibility = std::optional<QDOCContext>;
constexpr Visibility allWords = std::nullopt;

WordList findWords(QDWordFinder finder, QDPage page, Visibility visibility) {
    raiseIf(page->passingFailure);
    OCContextPtr context;
    // The context stays null when all words are wanted. Otherwise it is a private copy, owned here
    // until the words are found.
    if (visibility) context.reset(QDOCContextMakeCopy(*visibility ? *visibility : QDDocGetOCContext(finder->doc)));

    const PageGeometry geometry = geometryOf(page);
    WordList list{.collector = QDPageCollectText(page, context.get())};
    // The order of these steps matters: words are assembled by walking the runs in sequence, so
    // the runs are ordered first, and the later steps work on the finished words.
    QDTextRunsOrder(*list.collector);
    // A failure here is swallowed, so it does not cost the page its words. The step precedes the
    // assembly because that compares the mcid of neighbouring runs to tell whether a gap follows a
    // word.
    attempt([&] { untagUnknownRuns(finder->doc, *list.collector); });
    QDWordFinderBuildWords(finder, list, geometry.cropBox);
    dropRepeatsAndSort(list, geometry.rotation);
    markGapsAndLineEnds(list.words);
    reorderRightToLeft(list);
    return list;
}

// Ends the life of the word pointers handed out earlier, as they point into this list.
void dropList(QDWordFinder finder) {
    finder->list = {};
    finder->page = QDWordFinderRec::noPage;
}

bool holdsAllWordsOf(QDWordFinder finder, QDPage page) {
    // The number alone is not enough, because after pages are inserted or removed it may belong to
    // another page object.
    return finder->page == page->number && ObjKey(finder->pageObject) == ObjKey(page->object) &&
           finder->sources.areUnchanged();
}

/// False for a bad page number, which leaves the finder as it is. A page that cannot be read leaves it empty; one that
/// asks for too much fails.
bool QDWordFinderAcquirePageWordList(QDWordFinder finder, int32_t number, Visibility visibility) {
    // A page count that cannot be had counts as 0, which makes every number a bad one.
    if (!finder || number < 0 || number >= valueOr(0, [&] { return QDDocGetNumPages(finder->doc); })) return false;
    const QUErrorCode failure = attempt([&] {
        const PagePtr page = acquirePage(finder->doc, number);
        // Only a request for all words can reuse the list; one with a context always builds it
        // anew.
        if (!visibility && holdsAllWordsOf(finder, page.get())) return;
        dropList(finder);
        Sources sources = Sources::of([&] { finder->list = findWords(finder, page.get(), visibility); });
        finder->sources = visibility ? Sources() : std::move(sources);
        // The page is noted only after the words are found, so a failure on the way cannot leave
        // the finder claiming a page.
        finder->page = number;
        finder->pageObject = page->object;
    });
    // With the page reset as well, the next request tries again instead of taking the empty list
    // for a page without words.
    if (failure) dropList(finder);
    require(!isPassing(failure), failure);
    return true;
}

void acquireAndHandOut(QDWordFinder finder, int32_t page, Visibility visibility, QDWord* words, QDWord** readingOrder,
                       int32_t* count) {
    // Cleared before anything can fail, so that the host finds nulls and a zero count after a bad
    // page or an error.
    if (words) *words = nullptr;
    if (readingOrder) *readingOrder = nullptr;
    if (count) *count = 0;
    guarded([&] {
        if (!QDWordFinderAcquirePageWordList(finder, page, visibility)) return;
        // The finder keeps ownership: the pointers hold until its list is released or replaced.
        if (words) *words = finder->list.words.data();
        if (readingOrder) *readingOrder = finder->list.readingOrder.data();
        if (count) *count = int32_t(finder->list.words.size());
    });
}

// False when the page number is bad or the procedure stops the walk. Without a procedure the list
// is still acquired and the answer is true.
QUBool enumerate(QDWordFinder finder, int32_t page, Visibility visibility, QDWordProc proc, void* clientData) {
    return guarded([&]() -> QUBool {
        if (!QDWordFinderAcquirePageWordList(finder, page, visibility)) return false;
        // The procedure may release the list.
        for (size_t i = 0; proc && i < finder->list.words.size(); ++i)
            if (!proc(finder, &finder->list.words[i], page, clientData)) return false;
        return true;
    });
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDWordFinderAcquireWordList(QDWordFinder finder, int32_t page, QDWord* words, QDWord** readingOrder, void*,
                                 int32_t* count) {
    acquireAndHandOut(finder, page, allWords, words, readingOrder, count);
}

void QDWordFinderAcquireVisibleWordList(QDWordFinder finder, int32_t page, QDOCContext context, QDWord* words,
                                        QDWord** readingOrder, void*, int32_t* count) {
    // A null context still makes a Visibility that holds a value, so it selects the document's
    // context and not all words.
    acquireAndHandOut(finder, page, context, words, readingOrder, count);
}

void QDWordFinderReleaseWordList(QDWordFinder finder, int32_t page) {
    if (!finder || page < 0) return;
    // Releasing some other page normally changes nothing. But if page 7 is held and the document
    // has shrunk to 5 pages, releasing page 2 drops the list too.
    if (page == finder->page || finder->page >= valueOr(0, [&] { return QDDocGetNumPages(finder->doc); }))
        dropList(finder);
}

QDWord QDWordFinderGetNthWord(QDWordFinder finder, int32_t index) {
    // A negative index wraps to a huge size_t and gives null, like one past the end.
    return finder && size_t(index) < finder->list.words.size() ? &finder->list.words[index] : nullptr;
}

QUBool QDWordFinderEnumWords(QDWordFinder finder, int32_t page, QDWordProc proc, void* clientData) {
    return enumerate(finder, page, allWords, proc, clientData);
}

QUBool QDWordFinderEnumVisibleWords(QDWordFinder finder, int32_t page, QDOCContext context, QDWordProc proc,
                                    void* clientData) {
    return enumerate(finder, page, context, proc, clientData);
}
