/*
 * Checks text selections made from rectangles, from counts of bytes or words, from ranges and from
 * given words, and what is left of them when their document closes. Most tests share one page,
 * whose Courier text at 10 points advances 6 points per character, so the expected edges can be
 * worked out by hand. Each selection is read back through its enumeration, its ranges or its
 * bounds.
 */
#include <nimbrel/selections.h>

#include "text/text_fixture.h"

namespace nimbrel::test {
namespace {

using Selection = Owned<QDTextSelect, QDTextSelectDestroy>;

/// Each piece that the enumeration gives, followed by a space.
std::string selectedText(const Selection& selection) {
    // The bytes arrive as two-byte units, and count is their number in bytes. Returning true keeps
    // the enumeration going.
    const QDTextSelectTextProc append = [](void* text, QDFont, QUFixed, const QDStyleColor*, const char* bytes,
                                           int32_t count) -> QUBool {
        *static_cast<std::string*>(text) += toUtf8(unitsFromBytes({bytes, size_t(count)})) + " ";
        return true;
    };
    std::string text;
    QDTextSelectEnumText(selection.get(), append, &text);
    return text;
}

class Selections : public testing::Test {
protected:
    // Takes whole points in page space, where y grows upwards, so top is the larger number.
    Selection byRect(int left, int top, int right, int bottom) const {
        const QUFixedRect rect = {left * QUFixedOne, top * QUFixedOne, right * QUFixedOne, bottom * QUFixedOne};
        return Selection(QDDocCreateTextSelect(words.doc, 0, &rect));
    }
    Selection byBytes(std::vector<QDHiliteEntry> entries) const {
        return Selection(QDTextSelectCreatePageHilite(page.get(), entries.data(), int32_t(entries.size())));
    }
    Selection byWords(std::vector<QDHiliteEntry> entries) const {
        return Selection(QDTextSelectCreateWordHilite(page.get(), entries.data(), int32_t(entries.size())));
    }

    // The words are numbered one 0, two 1, three 2, four 3, five 4 and slanting 5. The change of
    // gray splits "five", which is why its text comes in two pieces.
    const TextPage words{
        {show("(one two three)Tj 0 -20 Td(four fi)Tj 0.5 g(ve)Tj 0.7 0.7 -0.7 0.7 150 20 Tm(slanting)Tj")}};
    const PagePtr page = words.doc.page();
};

TEST_F(Selections, TakeTheWordsThatARectangleTouches) {
    const Selection column = byRect(25, 102, 26, 82);
    EXPECT_EQ(selectedText(column), "one four ");
    // The words two and three lie between one and four in reading order but outside the rectangle,
    // so two ranges are needed.
    EXPECT_EQ(QDTextSelectGetRangeCount(column.get()), 2);
    EXPECT_EQ(QDTextSelectGetPage(column.get()), 0);
    QUFixedRect bounds;
    QDTextSelectGetBoundingRect(column.get(), &bounds);
    // Whole words are taken, so the right edge is the end of "four": 20 + 4 * 6 = 44.
    EXPECT_NEAR(QUFixedToFloat(bounds.right), 44, 0.01);

    EXPECT_EQ(selectedText(byRect(160, 40, 170, 35)), "slanting ");
    EXPECT_EQ(byRect(178, 24, 182, 20), nullptr) << "inside the bounds of the slanting word, but beside it";
}

TEST_F(Selections, CountCodeBytesAndWords) {
    EXPECT_EQ(selectedText(byBytes({{4, 3}})), "two ");
    // Byte 3 is the space after "one". It counts as a byte but belongs to no word.
    EXPECT_EQ(selectedText(byBytes({{3, 1}})), "");
    EXPECT_EQ(selectedText(byBytes({{19, 500}})), "fi ve slanting ");
    // The entries cover bytes 6 to 9 and 5 to 6, out of order and overlapping, and become one
    // range over 5 to 9. Word 1 starts at byte 4, so the first offset is 1. Word 2 starts at byte
    // 8, so two of its bytes are taken.
    const Selection merged = byBytes({{6, 4}, {5, 2}});
    QDTextSelectRange range{};
    QDTextSelectGetRange(merged.get(), 0, &range);
    EXPECT_EQ(std::tuple(range.first, range.last, range.firstOffset, range.lastCount), std::tuple(1, 2, 1, 2));
    EXPECT_EQ(QDTextSelectGetRangeCount(merged.get()), 1);

    // Entries are sorted into page order. The nine words asked for from word 5 end with the page,
    // and word 40 does not exist and is dropped.
    EXPECT_EQ(selectedText(byWords({{5, 9}, {0, 2}, {40, 1}})), "one two slanting ");
    EXPECT_EQ(byWords({}), nullptr);

    const TextPage hebrew(
        {show("/D 10 Tf(a b c)Tj"), font("D", "Courier", "/Encoding<</Differences[97/uni05D0/uni05D1/uni05D2]>>")});
    // Three bytes cover a, the space and b, shown as alef and bet from left to right. The text
    // comes in reading order, from right to left, so bet is first.
    const QDHiliteEntry firstTwo = {0, 3};
    const PagePtr hebrewPage = hebrew.doc.page();
    EXPECT_EQ(selectedText(Selection(QDTextSelectCreatePageHilite(hebrewPage.get(), &firstTwo, 1))), "\u05D1 \u05D0 ");
}

TEST_F(Selections, AreMadeOfRangesAndOfWords) {
    // A last count of 0 takes nothing of the last word, so {2, 3, 0, 0} ends with "three".
    // Together the three unsorted ranges cover words 0 to 2, and the right edge is 20 + 13 * 6 =
    // 98.
    const QDTextSelectRange ranges[] = {{2, 3, 0, 0}, {0, 2, 0, 1}, {1, 1, 0, 1}};
    const Selection ranged(QDTextSelectCreateRanges(page.get(), ranges, 3));
    EXPECT_EQ(selectedText(ranged), "one two three ");
    QUFixedRect bounds;
    QDTextSelectGetBoundingRect(ranged.get(), &bounds);
    EXPECT_NEAR(QUFixedToFloat(bounds.right), 98, 0.01);

    // Words 1, 2 and 3 follow one another once sorted, so they make one range, even across the
    // line break. There is still one quad for each word.
    const QDWord given[] = {words[3], words[1], words[2]};
    const QDTextSelect matched = QDWordCreateTextSelect(page.get(), given, 3);
    QDTextSelectSetNext(ranged.get(), matched);
    EXPECT_EQ(QDTextSelectGetRangeCount(matched), 1);
    int quads = 0;
    QDTextSelectEnumQuads(
        matched, [](void* count, int32_t, const QUFixedQuad*) -> QUBool { return ++*static_cast<int*>(count); },
        &quads);
    EXPECT_EQ(quads, 3);
}

/// A viewer may paint once more when a tab has closed, and another document may have its place by then.
TEST(ClosedDocuments, LeaveSelectionsWithNothingInThem) {
    auto closing = std::make_unique<TextPage>(PageSpec{show("(one two)Tj")});
    const QUFixedRect everything = {0, 500 * QUFixedOne, 500 * QUFixedOne, 0};
    const Selection selection(QDDocCreateTextSelect(closing->doc, 0, &everything));
    ASSERT_EQ(selectedText(selection), "one two ");
    closing.reset();
    // Opened after the first document has closed, so that a selection which merely remembered an
    // address or a number could pick up these words instead.
    const TextPage next({show("(three four)Tj")});
    EXPECT_EQ(selectedText(selection), "");
    EXPECT_EQ(QDTextSelectGetDoc(selection.get()), nullptr);
    QUFixedRect bounds;
    QDTextSelectGetBoundingRect(selection.get(), &bounds);
    // Empty bounds are given inside out, with left beyond right, so that they can't be taken for a
    // real rectangle.
    EXPECT_GT(bounds.left, bounds.right);
}

}  // namespace
}  // namespace nimbrel::test
