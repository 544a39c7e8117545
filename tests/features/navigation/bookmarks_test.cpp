/*
 * Checks that an outline's links and counts stay right through repairs, edits, opening and
 * closing, saving and reopening. Two helpers look at the same tree from different sides: shapeOf
 * walks it with the bookmark calls, while expectSound reads the raw dictionaries and so does not
 * depend on those calls. Outlines are either built with the calls or written as damaged or very
 * deep objects through withOutline.
 */
#include <nimbrel/bookmarks.h>

#include <random>

#include "common/notification_log.h"
#include "common/saved_copy.h"
#include "features/navigation/outline.h"

namespace nimbrel::test {
namespace {

/// The outline's root is object 5, and the other items follow it.
Objects withOutline(const Objects& items) { return onePage("", "", items, "/MediaBox[0 0 9 9]", "/Outlines 5 0 R"); }

/// Titles, each followed by its count and children if it has any: "a b-2(c d)".
std::string shapeOf(QDBookmark parent) {
    std::string shape;
    for (QDBookmark item = QDBookmarkGetFirstChild(parent); !isNull(item); item = QDBookmarkGetNext(item)) {
        shape += (shape.empty() ? "" : " ") + std::string(*getString(item, atom::Title));
        // The hyphen in a shape such as "a-2(d e)" is the sign of the count itself, so a closed
        // item shows one and an open item does not.
        if (QDBookmarkHasChildren(item)) shape += std::to_string(countOf(item)) + "(" + shapeOf(item) + ")";
    }
    return shape;
}

/// Judges links and counts by the objects alone. Returns the lines that the item's descendants take while it is open.
int32_t expectSound(QabObj item) {
    int32_t lines = 0;
    QabObj previous = nullObj;
    for (QabObj child = get(item, atom::First); !isNull(child);
         previous = std::exchange(child, get(child, atom::Next))) {
        EXPECT_TRUE(QabObjEqual(get(child, atom::Parent), item));
        EXPECT_TRUE(QabObjEqual(get(child, atom::Prev), previous));
        const int32_t below = expectSound(child);
        // A child takes one line, and its descendants add theirs only if its count is positive,
        // which means open. A closed child still has its own total checked in the recursive call,
        // by absolute value.
        lines += 1 + (getInt(child, atom::Count) > 0 ? below : 0);
    }
    EXPECT_TRUE(QabObjEqual(get(item, atom::Last), previous));
    EXPECT_EQ(std::abs(getInt(item, atom::Count).value_or(0)), lines);
    return lines;
}

TEST(Bookmarks, ADamagedOutlineIsMendedWithoutChangingTheDocument) {
    const TestDoc doc(
        withOutline({"<</First 6 0 R/Count 99>>", "<</Title(a)/First 9 0 R/Next 7 0 R/Count -7>>",
                     "<</Title(b)/First 5 0 R/Next 8 0 R/Count 1>>", "<</Title(c)/Next 7 0 R/Prev 6 0 R>>",
                     "<</Title(d)/Next 10 0 R/Parent 5 0 R>>", "<</Title(e)/Next 10 0 R>>"}));
    // This walk comes first because expectSound reads the objects as they are. The file's loops
    // are cut: b names the root as its child, c leads back to b, and e follows itself. The root
    // then counts a, b and c, which makes 3 rather than 99, and d and e stay hidden in the closed
    // a.
    EXPECT_EQ(shapeOf(doc.obj(5)), "a-2(d e) b c");
    EXPECT_EQ(expectSound(doc.obj(5)), 3);
    EXPECT_EQ(QDBookmarkGetIndent(doc.obj(10)), 1);

    QDBookmarkSetOpen(doc.obj(6), true);
    EXPECT_EQ(QDBookmarkGetCount(doc.obj(5)), 5);
    EXPECT_FALSE(QabDocGetDirty(doc.objects()));

    // What a host changes when it hears of that counts.
    const auto listener = QUProc(+[](QDBookmark item, QUBool, void*) { QDBookmarkSetTitle(item, "z", 1); });
    // Retitling from inside the notification must mark the document dirty, although opening an
    // item alone did not. The listener has to be taken off again, or it would go on retitling
    // items in later tests.
    __QVAppRegisterNotification(QUNotifyPDBookmarkDidChangeOpenState, nullptr, listener, nullptr);
    QDBookmarkSetOpen(doc.obj(6), false);
    __QVAppUnregisterNotification(QUNotifyPDBookmarkDidChangeOpenState, nullptr, listener, nullptr);
    EXPECT_TRUE(QabDocGetDirty(doc.objects()));
}

TEST(Bookmarks, OpeningStopsAtAClosedAncestorAndInsertingOpensIt) {
    const TestDoc doc;
    const QDBookmark root = QDDocGetBookmarkRoot(doc);
    const QDBookmark a = QDBookmarkAddNewChild(root, "a"), b = QDBookmarkAddNewChild(a, "b");
    const QDBookmark c = QDBookmarkAddNewChild(b, "c");
    QDBookmarkSetOpen(a, false);

    NotificationLog log;
    WATCH(log, PDBookmarkDidChangeOpenState);
    QDBookmarkSetOpen(b, false);
    // Closing an item that is closed already sends no second notification, so the log holds one
    // line. With b closed, a hides just b and has -1; the root shows a alone.
    QDBookmarkSetOpen(b, false);
    EXPECT_EQ(log.take(), "PDBookmarkDidChangeOpenState 0");
    EXPECT_EQ(shapeOf(root), "a-1(b-1(c))");
    EXPECT_EQ(countOf(root), 1);

    QDBookmarkAddNewSibling(b, "d");
    EXPECT_EQ(shapeOf(root), "a2(b-1(c) d)");
    // The last argument limits the depth: a is at 1, b at 2 and c at 3, so 2 misses c and 3 finds
    // it. Afterwards b is open, and a counts b, c and d.
    EXPECT_TRUE(isNull(QDBookmarkGetByTitle(root, "c", 1, 2)));
    EXPECT_TRUE(QDBookmarkEqual(QDBookmarkGetByTitle(root, "c", 1, 3), c));
    EXPECT_EQ(shapeOf(root), "a3(b1(c) d)");

    // Has no effect, as c is still linked below b. The attempt to put b below its own child c is
    // refused as well, so the subtree reaches the root intact, in front of a.
    QDBookmarkAddChild(root, c);
    QDBookmarkUnlink(b);
    QDBookmarkAddChild(c, b);
    QDBookmarkAddSubtree(root, b, "moved");
    EXPECT_EQ(shapeOf(root), "moved1(c) a1(d)");
    EXPECT_EQ(lengthOf(get(b, atom::Dest)), 4u);
}

TEST(Bookmarks, EveryCountStaysRightThroughAnySeriesOfEdits) {
    const TestDoc doc;
    const QDBookmark root = QDDocGetBookmarkRoot(doc);
    std::vector<QDBookmark> items = {QDBookmarkAddNewChild(root, "first")};
    std::mt19937 random(1);
    const auto anyItem = [&] { return items[random() % items.size()]; };
    const auto move = [&](auto add) {
        const QDBookmark item = anyItem();
        // The item takes its descendants along, and the target picked next may be one of them or
        // the item itself. The closing call to the root does nothing if the item has found a
        // place, so no item is ever left out of the tree.
        QDBookmarkUnlink(item);
        add(anyItem(), item);
        // It is still free when the place that was chosen lies below itself.
        QDBookmarkAddChild(root, item);
    };
    for (int step = 0; step < 600 && !HasFailure(); ++step) {
        switch (random() % 8) {
            case 0: items.push_back(QDBookmarkAddNewChild(anyItem(), "child")); break;
            case 1: items.push_back(QDBookmarkAddNewSibling(anyItem(), "sibling")); break;
            case 2: move(QDBookmarkAddChild); break;
            case 3: move(QDBookmarkAddNext); break;
            case 4: move(QDBookmarkAddPrev); break;
            default: QDBookmarkSetOpen(anyItem(), random() % 3 == 0);
        }
        expectSound(root);
    }
    const int32_t shown = QDBookmarkGetCount(root);
    const SavedCopy saved(doc);
    EXPECT_TRUE(passesQpdfCheck(saved.path()));
    const OpenedPdf reopened(readFile(saved.path()));
    EXPECT_EQ(expectSound(get(QabDocGetRoot(reopened.doc()), atom::Outlines)), shown);
    // Recounting yields all items, hidden ones included, whereas the count compared above covers
    // just the visible lines.
    EXPECT_EQ(QDBookmarkRecount(root), std::ssize(items));
}

TEST(Bookmarks, AVeryDeepOutlineNeedsNoStack) {
    constexpr int depth = 100000;
    Objects items;
    for (int i = 0; i < depth; ++i) items.push_back(formatted("<</First %d 0 R/Count -1>>", 6 + i));
    items.push_back("<</Title(bottom)>>");
    const TestDoc doc(withOutline(items));
    // Items directly below the root have indent 0, so the bottom one, 100000 levels down, has
    // 99999. Finding it opens the way to it, which is why the root then counts every level.
    // shapeOf and expectSound recurse per level and do not suit this outline.
    EXPECT_EQ(QDBookmarkGetIndent(QDBookmarkGetByTitle(doc.obj(5), "bottom", 6, -1)), depth - 1);
    EXPECT_EQ(QDBookmarkGetCount(doc.obj(5)), depth);
    EXPECT_EQ(QDBookmarkRecount(doc.obj(5)), depth);
}

TEST(Bookmarks, TitlesAreStoredBigEndianAndCutToTheBuffer) {
    const TestDoc doc;
    // The title comes in as little-endian UTF-16 with its byte order mark. The literal's own
    // closing zero is the second half of the two-byte terminator.
    const QDBookmark item = QDBookmarkAddNewChild(QDDocGetBookmarkRoot(doc), "\xFF\xFEX\0Y\0\0");
    std::string title(8, '-');
    EXPECT_EQ(QDBookmarkGetTitle(item, title.data(), 4), 4);
    EXPECT_EQ(title, std::string("\xFE\xFF\0X----", 8));
    // All six bytes fit this time, and one zero byte follows them; the last dash is untouched.
    EXPECT_EQ(QDBookmarkGetTitle(item, title.data(), 8), 6);
    EXPECT_EQ(title, std::string("\xFE\xFF\0X\0Y\0-", 8));

    const QDColorRec notRgb = {};
    EXPECT_RAISES(error::BadParameter, QDBookmarkSetColor(item, &notRgb));
    QDBookmarkDestroy(item);
    EXPECT_FALSE(QDBookmarkHasChildren(QDDocGetBookmarkRoot(doc)));
    EXPECT_RAISES(error::BadBookmark, QDBookmarkSetTitle(item, "", 0));
}

}  // namespace
}  // namespace nimbrel::test
