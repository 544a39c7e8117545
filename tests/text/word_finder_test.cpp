// The finder's list, what hosts read of its words, and their optional content.
#include <nimbrel/drawing.h>
#include <nimbrel/notifications.h>
#include <nimbrel/save.h>

#include <sstream>

#include "text/text_fixture.h"

namespace nimbrel::test {
namespace {

// Fails the test if the word has no quad, and then returns one of zeros.
QUFixedQuad quadOf(QDWord word) {
    QUFixedQuad quad{};
    EXPECT_TRUE(QDWordGetNthQuad(word, 0, &quad));
    return quad;
}

// Two finders watch the same page: the one of the fixture, and one obtained from the document.
// Both have to notice changes that are made behind their backs.
TEST(WordFinder, KeepsItsListUntilThePageChanges) {
    TextPage page({show("(old)Tj 100 0 Td(far)Tj")});
    const QDWordFinder own = QDDocGetWordFinder(page.doc, 0);
    const auto ownCount = [&] {
        int32_t count = 0;
        QDWordFinderAcquireWordList(own, 0, nullptr, nullptr, nullptr, &count);
        return count;
    };
    EXPECT_EQ(ownCount(), 2);
    const PagePtr record = page.doc.page();
    // Replaces the contents directly in the page's dictionary, without telling either finder.
    QabDictPut(record->object, atom::Contents, makeStream(page.doc.objects(), asBytes(show("(new)Tj"))));

    page.acquire();
    EXPECT_EQ(page.words(), "new\n");
    QDWordFinderReleaseWordList(page.finder, 1);
    // The finder from QDDocGetWordFinder can still be used after this call, as the count below
    // shows.
    QDWordFinderDestroy(own);
    EXPECT_EQ(ownCount(), 1);

    // The text starts at (20, 100), outside this box of 9 by 9 points, so cropping alone empties
    // the list.
    const QUFixedRect corner = {0, 9 * QUFixedOne, 9 * QUFixedOne, 0};
    QDPageSetCropBox(record.get(), &corner);
    EXPECT_EQ(ownCount(), 0);

    // Releasing the list of page 0 takes its words away, so handles from page[...] must not be
    // kept beyond this call.
    QDWordFinderReleaseWordList(page.finder, 0);
    EXPECT_EQ(page[0], nullptr);
}

TEST(WordFinder, NoticesThatAnotherPageHasTakenTheNumber) {
    const TestDoc doc(numberedPages(3));
    const QDWordFinder finder = QDDocCreateWordFinderUCS(doc, 0, 0, nullptr);
    // The page is asked for by index 1 each time. After the first page is deleted, that index
    // means the former third page, so a list kept by number alone would still say 2.
    const auto numberOnSecondPage = [&] {
        QDWordFinderAcquireWordList(finder, 1, nullptr, nullptr, nullptr, nullptr);
        return textOf(QDWordFinderGetNthWord(finder, 1));
    };
    EXPECT_EQ(numberOnSecondPage(), "2");
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    EXPECT_EQ(numberOnSecondPage(), "3");
}

TEST(WordFinder, KeepsItsWordsButNotTheirFontsThroughALinearizedSave) {
    TextPage page({show("(word)Tj")});
    // Looks up the word afresh on each call, because acquiring the list again may replace its
    // words and styles.
    const auto fontOfWord = [&] { return QDStyleGetFont(QDWordGetNthCharStyle(page.finder, page[0], 0)); };
    const TestFile saved("");
    QDDocSave(page.doc, QDSaveFull | QDSaveLinearized, saved.pathName(), nullptr, nullptr, nullptr);
    EXPECT_EQ(page.words(), "word\n");
    // After the save the words can still be read, but their styles have no font until the list is
    // acquired again. A host has to be ready for null here.
    EXPECT_EQ(fontOfWord(), nullptr);
    page.acquire();
    EXPECT_NE(fontOfWord(), nullptr);
}

TEST(WordFinder, EnumeratesUntilStopped) {
    const TextPage page({show("(a b c)Tj")});
    // Adds the word first and then tests its last letter, so the word that stops the enumeration
    // is seen too.
    const QDWordProc untilB = [](QDWordFinder, QDWord word, int32_t, void* seen) -> QUBool {
        return (*static_cast<std::string*>(seen) += textOf(word)).back() != 'b';
    };
    std::string seen;
    EXPECT_FALSE(QDWordFinderEnumWords(page.finder, 0, untilB, &seen));
    // The document has one page, so page 1 gives false without a call, and the text stays "ab".
    EXPECT_FALSE(QDWordFinderEnumWords(page.finder, 1, untilB, &seen));
    EXPECT_EQ(seen, "ab");
    // Without a procedure there is nothing that could stop the enumeration, and it counts as
    // complete.
    EXPECT_TRUE(QDWordFinderEnumVisibleWords(page.finder, 0, nullptr, nullptr, nullptr));
}

TEST(WordFinder, SpellsInAHostsEncoding) {
    // The codes 1 and 2 mean é and the fi ligature in both fonts, by glyph name in D and by the
    // ToUnicode map in M. Code 3 of M is a Cyrillic letter, which has no place in a Western
    // encoding.
    const TextPage page(
        {.contents = show("/D 10 Tf(caf\\001 \\002x a-b)Tj/M 10 Tf 0 -20 Td<01 02 03>Tj"),
         .fonts =
             font("D", "Courier", "/Encoding<</Differences[1/eacute/fi]>>") +
             font("M", "X", "/Encoding/WinAnsiEncoding/ToUnicode 5 0 R/FirstChar 1/LastChar 3/Widths[500 500 500]"),
         .extra = {stream("", "3 beginbfchar <01><00E9> <02><FB01> <03><0416> endbfchar")}});
    const auto wordsBy = [](QDWordFinder finder) {
        std::string words;
        // Enumerating without a procedure fills the finder's list, which the loop then reads up to
        // the first null.
        QDWordFinderEnumWords(finder, 0, nullptr, nullptr);
        for (int32_t i = 0; const QDWord word = QDWordFinderGetNthWord(finder, i); ++i) words += bytesOf(word) + "|";
        return words;
    };
    const QDWordFinder own = QDDocGetWordFinder(page.doc, 0);
    // The é becomes one byte and the ligature two letters, and the hyphen ends a word. The
    // Cyrillic letter can't be spelled, so its code 3 is passed on. The literal is split because
    // the f would continue the hex escape.
    EXPECT_EQ(wordsBy(own),
              "caf\xE9|fix|a-|b|\xE9"
              "fi\3|");
    // The word "fix" is drawn with two codes but has three letters, and 2 - 3 = -1.
    EXPECT_EQ(QDWordGetCharDelta(QDWordFinderGetNthWord(own, 1)), -1);
    QUFixedQuad quad;
    EXPECT_FALSE(QDWordGetCharQuad(QDWordFinderGetNthWord(own, 0), 0, &quad));

    // The host's own tables make each byte but the space a letter, so the hyphen no longer ends a
    // word, and they spell eacute as E. Characters without a name in the table, such as the
    // ligature, come out as their codes.
    std::array<uint16_t, 256> types;
    types.fill(QDCharLetter);
    types[' '] = QDCharSeparator;
    std::array<const char*, 256> names{};
    names['E'] = "eacute";
    names[' '] = "space";
    const char* const noLigatures[] = {""};
    EXPECT_EQ(wordsBy(QDDocCreateWordFinder(page.doc, types.data(), names.data(), noLigatures, 0, 0, nullptr)),
              "cafE|\2x|a-b|E\2\3|");
}

TEST(Words, TellTheirTypesAndStyles) {
    const TextPage page({show("(go A)Tj 1 0 0 rg 50 Tz(b1,)Tj")});
    const QDWord word = page[1];
    // Counts from the start of the page: g, o and the space take 0 to 2.
    EXPECT_EQ(QDWordGetCharOffset(word), 3);
    constexpr int ofCharacters = QDCharLetter | QDCharUpperCase | QDCharDigit | QDCharPunctuation;
    EXPECT_EQ(QDWordGetAttr(word), ofCharacters | QDWordHasPunctuation | QDWordEndsWithPunctuation | QDWordEndsLine);
    uint16_t types[5];
    // The word "Ab1," has two bytes per character here, so there is one type per byte. Entry 4 is
    // the first byte of the third character, the digit.
    EXPECT_EQ(QDWordGetCharacterTypes(word, types, 5), 5);
    EXPECT_EQ(types[4], QDCharDigit);
    char cut[] = "....";
    // Three bytes are copied and no terminator is added, so the fourth byte keeps its dot even
    // though a character is cut in half.
    QDWordGetString(word, cut, 3);
    EXPECT_EQ(std::string(cut, 4), std::string("\0A\0.", 4));

    int16_t starts[4];
    ASSERT_EQ(QDWordGetStyleTransition(word, starts, 4), 2);
    // Style positions count bytes as well: the red starts with b, at byte 2.
    EXPECT_EQ(starts[1], 2);
    EXPECT_EQ(QDWordGetNthCharStyle(page.finder, word, 0), QDWordGetNthCharStyle(page.finder, page[0], 2));
    EXPECT_EQ(QDWordGetNthCharStyle(page.finder, word, 4), nullptr);
    const QDStyle red = QDWordGetNthCharStyle(page.finder, word, 2);
    QDStyleColor color;
    QDStyleGetColor(red, &color);
    EXPECT_EQ(color.kind, QDStyleRGB);
    EXPECT_EQ(color.components[0], QUFixedOne);
    EXPECT_EQ(QDStyleGetFontSize(red), 10 * QUFixedOne);
    // The width takes in the horizontal scaling: 50 percent of 10 points.
    EXPECT_EQ(QDStyleGetFontWidth(red), 5 * QUFixedOne);

    QUFixedQuad quad;
    // Byte 2 is b. The characters before it end at 20 + 4 * 6 = 44, and half of 6 points makes it
    // end at 47.
    ASSERT_TRUE(QDWordGetCharQuad(word, 2, &quad));
    EXPECT_NEAR(QUFixedToFloat(quad.points[BottomStart].h), 44, 0.01);
    EXPECT_NEAR(QUFixedToFloat(quad.points[BottomEnd].h), 47, 0.01);
    // Byte 3 is the second half of b, where no character starts.
    EXPECT_FALSE(QDWordGetCharQuad(word, 3, &quad));
    EXPECT_EQ(QDWordGetNumQuads(word), 1);
}

TEST(Words, LieWherePdftotextFindsThem) {
    // Turned, the matrix moves a point (x, y) to (200 - y, x), and /Rotate turns the page back for
    // the viewer. The reader sees the same picture both times, so the expected boxes hardly differ
    // while the page coordinates do.
    for (const bool turned : {false, true}) {
        const TextPage page({.contents = (turned ? "0 1 -1 0 200 0 cm" : "") + show("/H 12 Tf[(Wa)40(ter falls)]TJ"),
                             .pageEntries = turned ? "/Rotate 90" : ""});
        std::istringstream lines(run("pdftotext -bbox " + page.doc.file().path() + " - | grep '<word'").output);
        int32_t index = 0;
        for (std::string line; std::getline(lines, line); ++index) {
            float left, top, right, bottom;
            ASSERT_EQ(
                sscanf(line.c_str(), R"( <word xMin="%f" yMin="%f" xMax="%f" yMax="%f")", &left, &top, &right, &bottom),
                4);
            const QUFixedQuad quad = quadOf(page[index]);
            // Converts a corner to the tool's coordinates, with y going down from the top left.
            // The start of the text is (20, 100) on the plain page and (100, 20) on the turned
            // one, and both give (20, 100).
            const auto viewed = [&](QuadCorner corner) {
                const float x = QUFixedToFloat(quad.points[corner].h), y = QUFixedToFloat(quad.points[corner].v);
                return turned ? QURealPoint{y, x} : QURealPoint{x, 200 - y};
            };
            // Its boxes go by the ascent and the descent, ours by the box of all glyphs.
            EXPECT_NEAR(viewed(TopStart).x, left, 0.01);
            EXPECT_NEAR(viewed(BottomEnd).x, right, 0.01);
            EXPECT_NEAR(viewed(TopStart).y, top, 3);
            EXPECT_NEAR(viewed(BottomEnd).y, bottom, 3);
            EXPECT_EQ(QDWordGetAttrEx(page[index], QDWordAttrsAngle), turned ? 90 : 0);
        }
        // "Water" is split between two strings of the array but counts as one word, so with
        // "falls" there are two.
        EXPECT_EQ(index, 2);
    }
}

TEST(Words, OfType3FontsAreAsHighAsTheirGlyphs) {
    // The third box gives the expected edges: 100 + 90 * 0.2 = 118 and 100 - 20 * 0.2 = 96. The
    // others are empty, upside down or have nothing above the baseline, and must lead to the same
    // height. CharProcs is empty, so no drawing can supply it.
    for (const std::string box : {"0 0 0 0", "0 0 1 -1", "0 -20 50 90", "0 -99 50 0"}) {
        const TextPage page({.contents = show("/T 0.2 Tf(ab)Tj"),
                             .fonts = "/T<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/CharProcs<<>>/FontBBox[" +
                                      box +
                                      "]/Encoding<</Differences[97/a/b]>>/FirstChar 97/LastChar 98"
                                      "/Widths[50 50]>>"});
        const QUFixedRect quad = boundsOf(quadOf(page[0]));
        EXPECT_NEAR(QUFixedToFloat(quad.top), 118, 0.1) << box;
        EXPECT_NEAR(QUFixedToFloat(quad.bottom), 96, 0.5) << box;
        QUFixedRect content;
        QDPageGetBBox(page.doc.page().get(), &content);
        // The bounds of the page's content have to agree with the word's quad, to within a point.
        EXPECT_NEAR(content.top, quad.top, QUFixedOne) << box;
        EXPECT_NEAR(content.bottom, quad.bottom, QUFixedOne) << box;
    }
}

TEST(Words, PageQuadsCloseSmallGaps) {
    // The gap after a is one space wide and the gap after b is four. The words d and e stand on a
    // slanting line.
    const TextPage page({show("(a b    c)Tj 0.7 0.7 -0.7 0.7 20 20 Tm(d e)Tj")});
    int32_t count = 0;
    const Owned<QDPageQuad*, QDPageQuadRelease> owner(QDWordFinderGetPageQuads(page.finder, 0, &count));
    const QDPageQuad* entries = owner.get();
    ASSERT_EQ(count, 5);
    // The quad of a is stretched to where b starts, while that of b ends at its own edge because
    // the next gap is too wide.
    EXPECT_EQ(entries[0].quads->points[TopEnd], quadOf(page[1]).points[TopStart]);
    EXPECT_EQ(entries[1].quads->points[TopEnd], quadOf(page[1]).points[TopEnd]);
    EXPECT_TRUE(entries[3].rotated);
    // The slanting d keeps its own edge, although e follows after one space.
    EXPECT_EQ(entries[3].quads->points[TopEnd], quadOf(page[3]).points[TopEnd]);
    // One more entry follows the five counted, with null quads to mark the end.
    EXPECT_EQ(entries[5].quads, nullptr);
}

TEST(Words, FollowTheirLayers) {
    // Both forms name form 7 in their resources, so form 7 contains itself. Anything that walks
    // through nested resources must not follow that loop forever.
    const std::string loopingResources =
        "/Resources<</XObject<</Self 7 0 R>>/Font<<" + font("C", "Courier", "") + ">>>>";
    // The extra objects start at number 5: the two layers are 5 and 6, the form on the page is 7
    // and the annotation's appearance is 8. Both layers start switched off. Layer 5 holds
    // "marked", and layer 6 holds the form and the annotation.
    TextPage page({.contents = "/OC/Off BDC" + show("(marked)Tj") + "EMC/F Do" + show("0 -40 Td(plain)Tj"),
                   .resources = "/Properties<</Off 5 0 R>>/XObject<</F 7 0 R>>",
                   .extra = {"<</Type/OCG/Name(a)>>", "<</Type/OCG/Name(b)>>",
                             form("/OC 6 0 R" + loopingResources, show("0 -20 Td(form)Tj")),
                             form(loopingResources, show("0 -60 Td(note)Tj"))},
                   .pageEntries = "/Annots[<</Rect[0 0 300 200]/OC 6 0 R/AP<</N 8 0 R>>>>]",
                   .catalogEntries = "/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[5 0 R 6 0 R]>>>>"});
    const QDOCContext context = QDDocGetOCContext(page.doc);
    const auto visibleWords = [&] {
        // The visible words replace the list of the same finder, so page.words() and page[...]
        // read this shorter list until the next acquire.
        QDWordFinderAcquireVisibleWordList(page.finder, 0, nullptr, nullptr, nullptr, nullptr, nullptr);
        return page.words();
    };
    EXPECT_EQ(visibleWords(), "plain\n");

    // Brings back the full list, hidden words included, so that the indexes below refer to all
    // four.
    page.acquire();
    ASSERT_EQ(page.words(), "marked\nform\nplain\nnote\n");
    EXPECT_FALSE(QDWordIsCurrentlyVisible(page[0], 0, context));
    EXPECT_FALSE(QDWordIsCurrentlyVisible(page[1], 0, context));
    EXPECT_TRUE(QDWordIsCurrentlyVisible(page[2], 0, context));
    EXPECT_FALSE(QDWordIsCurrentlyVisible(page[3], 0, context));
    // The word is on page 0, so asking about it with page 1 is refused.
    EXPECT_RAISES(error::BadParameter, QDWordIsCurrentlyVisible(page[0], 1, context));

    EXPECT_TRUE(QDWordMakeVisible(page[0], 0, context));
    // Making the first word visible switches on its own layer. The other layer stays off, so
    // "form" and "note" are still missing.
    EXPECT_EQ(visibleWords(), "marked\nplain\n");
}

}  // namespace
}  // namespace nimbrel::test
