/*
 * Exercises article threads and page transitions through the library's calls. addThread links
 * beads into a ring and hangs them on pages; the tests then remove beads, pages or threads and
 * check both sides, the ring through the bead calls and a page's own list through beadsOnPage. One
 * damaged ring is written as raw objects.
 */
#include <nimbrel/articles.h>
#include <nimbrel/transitions.h>

#include "common/document_fixture.h"

namespace nimbrel::test {
namespace {

/// Adds a thread with one bead on each of those pages, and returns the beads.
std::vector<QDBead> addThread(const TestDoc& doc, std::initializer_list<int32_t> pages) {
    const QUFixedRect rect = {0, QUFixedOne, QUFixedOne, 0};
    std::vector<QDBead> beads;
    // The list of pages must not be empty, because beads.front() is read below. Each bead goes in
    // behind the one before it, so its place in the vector is also its index in the thread.
    for (const int32_t number : pages) {
        const QDBead bead = QDBeadNew(doc.page(number).get(), &rect);
        if (!beads.empty()) QDBeadInsert(beads.back(), bead);
        beads.push_back(bead);
    }
    const QDThread thread = QDThreadNew(doc);
    QDThreadSetFirstBead(thread, beads.front());
    QDDocAddThread(doc, QDDocGetNumThreads(doc), thread);
    return beads;
}

size_t beadsOnPage(const TestDoc& doc, int32_t number) { return lengthOf(get(doc.page(number)->object, atom::B)); }

TEST(Articles, TheRingClosesOverADestroyedBead) {
    const TestDoc doc(numberedPages(2));
    const std::vector<QDBead> beads = addThread(doc, {0, 1, 1});
    EXPECT_EQ(QDBeadGetIndex(beads[2]), 2);
    EXPECT_EQ(PagePtr(QDBeadAcquirePage(beads[2], doc))->number, 1);
    QDBeadSetPage(beads[2], doc.page(1).get());
    EXPECT_EQ(beadsOnPage(doc, 1), 2u);

    QDBeadDestroy(beads[0]);
    EXPECT_FALSE(has(doc.page(0)->object, atom::B));
    EXPECT_EQ(QDBeadGetIndex(beads[2]), 1);
    EXPECT_TRUE(QDBeadEqual(QDBeadGetNext(beads[2]), beads[1]) && QDBeadEqual(QDBeadGetPrev(beads[1]), beads[2]));
    EXPECT_RAISES(error::BadBead, QDBeadDestroy(beads[0]));
}

TEST(Articles, BeadsGoWithTheirPageOrTheirThread) {
    const TestDoc doc(numberedPages(3));
    addThread(doc, {0, 0});
    const std::vector<QDBead> beads = addThread(doc, {0, 1, 0, 2});
    // Page 0 holds the whole first thread, which vanishes with it, and beads 0 and 2 of the
    // second. Bead 3 therefore moves to index 1, and the former pages 1 and 2 become 0 and 1.
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    ASSERT_EQ(QDDocGetNumThreads(doc), 1);
    EXPECT_TRUE(QDBeadEqual(QDThreadGetFirstBead(QDDocGetThread(doc, 0)), beads[1]));
    EXPECT_EQ(QDBeadGetIndex(beads[3]), 1);

    QDDocRemoveThread(doc, 0);
    EXPECT_EQ(beadsOnPage(doc, 0) + beadsOnPage(doc, 1), 0u);
    EXPECT_FALSE(QDBeadIsValid(beads[3]));
}

TEST(Articles, ARingThatNeverReturnsToItsStartEndsEveryWalk) {
    const TestDoc doc(onePage(
        "", "",
        {"<</F 6 0 R>>", "<</T 5 0 R/N 7 0 R/V 7 0 R>>", "<</N 7 0 R/V 7 0 R>>", "<</V 6 0 R>>", "<</V 7 0 R>>"},
        "/MediaBox[0 0 9 9]", "/Threads[5 0 R]"));
    // Bead 6 leads to 7, whose N is itself, so no walk returns to 6. Object 8 finds the thread
    // through 6 but is not in the ring; from 9 only 7 is met, and neither has a T.
    EXPECT_EQ(QDBeadGetIndex(doc.obj(8)), -1);
    EXPECT_RAISES(error::BadThread, QDBeadGetIndex(doc.obj(9)));
    QDDocRemoveThread(doc, 0);
    EXPECT_EQ(QDDocGetNumThreads(doc), 0);
}

TEST(Articles, ThreadsKeepTextsAboutThemselves) {
    const TestDoc doc;
    const QDThread thread = QDThreadNew(doc);
    EXPECT_EQ(QDThreadGetInfo(thread, "Title", nullptr, 0), 0);
    QDThreadSetInfo(thread, "Title", "News", 4);
    QDThreadSetInfo(thread, "Author", nullptr, 9);
    char title[] = "---";
    // Two of the four bytes fit, and the dash behind them shows that no terminator is added to a
    // full buffer.
    EXPECT_EQ(QDThreadGetInfo(thread, "Title", title, 2), 2);
    EXPECT_STREQ(title, "Ne-");
    EXPECT_EQ(getString(get(thread, atom::I), atom::Author), "");
}

TEST(Transitions, LastASecondUnlessTheySayOtherwise) {
    const TestDoc doc;
    const QDTrans dissolve = QDTransNew(doc, atomOf("Dissolve"), QUFixedOne / 2);
    EXPECT_EQ(QDTransGetSubtype(dissolve), atomOf("Dissolve"));
    EXPECT_EQ(QDTransGetDuration(dissolve), QUFixedOne / 2);
    EXPECT_EQ(QDTransGetDuration(doc.parse("<<>>")), QUFixedOne);
}

}  // namespace
}  // namespace nimbrel::test
