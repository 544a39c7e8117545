// Texts: their runs, characters and states, and where they are.
#include <nimbrel/content_colour.h>

#include "edit/text_fixture.h"

namespace nimbrel::test {
namespace {

TEST_F(Texts, CountCharactersAcrossRuns) {
    // With no runs at all, even index 0 is out of range and raises.
    EXPECT_RAISES(QUErrBadParameter, QDETextRunGetCharOffset(text.get(), 0));
    EXPECT_RAISES(QUErrBadParameter, QDETextGetRunForChar(text.get(), 0));
    addRun("A A", font(2), sizeTen);
    // The explicit length keeps the zero bytes, at which a plain literal would end. The font takes
    // two bytes a code, so these four bytes are two characters.
    addRun(std::string_view("\0A\0B", 4), font(4), sizeTen);
    EXPECT_EQ(QDETextGetNumChars(text.get()), 5);
    EXPECT_EQ(QDETextRunGetCharOffset(text.get(), 1), 3);
    // Once the text has runs, an index past the last one gives 0 and no longer raises.
    EXPECT_EQ(QDETextRunGetCharOffset(text.get(), 2), 0);
    EXPECT_EQ(QDETextGetRunForChar(text.get(), 2), 0);
    EXPECT_EQ(QDETextGetRunForChar(text.get(), 3), 1);

    uint8_t bytes[2];
    EXPECT_EQ(QDETextGetText(text.get(), QDETextChar, 4, bytes), 2U);
    EXPECT_EQ(bytes[1], 'B');
    EXPECT_EQ(QDETextGetNumBytes(text.get(), QDETextRun, 1), 4U);
    // Run and character flags exclude each other: the copying call answers 0 to both together,
    // while the counting call raises.
    EXPECT_EQ(QDETextGetText(text.get(), QDETextRun | QDETextChar, 0, bytes), 0U);
    EXPECT_RAISES(QUErrBadParameter, QDETextGetNumBytes(text.get(), QDETextRun | QDETextChar, 0));
    // The five characters are 0 to 4, so 5 is the first index out of range.
    EXPECT_RAISES(QUErrBadParameter, QDETextGetFont(text.get(), QDETextChar, 5));
    EXPECT_RAISES(QUErrBadParameter, QDETextGetFont(text.get(), 0, 0));
}

TEST_F(Texts, AdvanceByWidthsAndSpacing) {
    addRun("A A", font(2), sizeTen);
    QUFixedPoint points[3];
    // At size ten "A" is 5 wide and the space 2.5. Character spacing adds 1 after each glyph and
    // word spacing 3 at the space: 6 + 6.5 + 6 = 18.5.
    QDETextGetAdvance(text.get(), QDETextRun, 0, points);
    expectPoint(points[0], 18.5, 0);
    // This fills one point per character with the running sum at size one, spacings divided by the
    // size too: 0.5 + 0.1 = 0.6, then 0.25 + 0.1 + 0.3 more makes 1.25, and another 0.6 makes
    // 1.85.
    QDETextGetAdvanceWidth(text.get(), QDETextRun | QDETextGlyphWidths, 0, points);
    expectPoint(points[0], 0.6, 0);
    expectPoint(points[1], 1.25, 0);
    expectPoint(points[2], 1.85, 0);
}

TEST_F(Texts, AreWhereTheirOffsetsAndMatrixPutThem) {
    QDETextItemRec& run = addRun("A A", font(2), sizeTen);
    run.textMatrix = {2, 0, 0, 2, 100, 700};
    run.lineOffset = {5, 0};
    run.stringOffset = {1, 0};
    QUFixedMatrix matrix;
    // The line and string offsets add up to 6 and are scaled by the matrix: 100 + 2 * 6 = 112.
    QDETextGetMatrix(text.get(), QDETextRun, 0, &matrix);
    expectMatrix(matrix, {2, 0, 0, 2, 112, 700});
    // Character 1 starts one advance of 6 further on, at 112 + 2 * 6 = 124. This matrix also takes
    // in the font size, 2 * 10 = 20, and the rise, 700 + 2 * 2 = 704.
    QDETextGetTextMatrix(text.get(), QDETextChar, 1, &matrix);
    expectMatrix(matrix, {20, 0, 0, 20, 124, 704});
    EXPECT_EQ(QDETextRunGetFontSize(text.get(), 0), 20);

    QUFixedQuad quad;
    // The height follows the font box of -200 to 800: from 704 - 4 = 700 to 704 + 16 = 720. The
    // width is the glyph's own, 5 * 2 = 10, without spacing.
    QDETextGetCharQuad(text.get(), 0, &quad);
    expectPoint(quad.points[0], 112, 720);
    expectPoint(quad.points[3], 122, 700);
    QUFixedRect box;
    // The box of a run does include the spacing after its last glyph: 112 + 2 * 18.5 = 149.
    QDETextGetBBox(text.get(), QDETextRun, 0, &box);
    expectPoint({box.left, box.bottom}, 112, 700);
    expectPoint({box.right, box.top}, 149, 720);
    // Edges belong to the box; adding 1 moves the point by a single fixed-point step, not by a
    // whole unit.
    EXPECT_TRUE(QDETextIsAtPoint(text.get(), QDETextRun, 0, {box.right, box.top}));
    EXPECT_FALSE(QDETextIsAtPoint(text.get(), QDETextRun, 0, {box.right + 1, box.top}));
    QUFixedRect ofElement;
    QDEElementGetBBox(text.get(), &ofElement);
    EXPECT_EQ(ofElement.right, box.right);
}

TEST_F(Texts, TakeTheMatrixOfASizeOneFont) {
    addRun("A", font(2), sizeTen);
    const QUFixedMatrix given = {fixed(12), 0, 0, fixed(12), fixed(100), fixed(700)};
    // The size moves into the matrix: the font becomes size one, character spacing shrinks from 1
    // to 1 / 10, and the rise is cleared. Otherwise size ten would scale the given matrix a second
    // time.
    QDETextRunSetTextMatrix(text.get(), 0, &given);
    QUFixedMatrix matrix;
    QDETextGetTextMatrix(text.get(), QDETextRun, 0, &matrix);
    expectMatrix(matrix, {12, 0, 0, 12, 100, 700});
    QDETextState state;
    QDETextGetState(text.get(), QDETextRun, 0, &state, sizeof state);
    EXPECT_EQ(state.fontSize, QUFixedOne);
    EXPECT_NEAR(state.charSpacing, fixed(0.1), 1);
    EXPECT_EQ(state.rise, 0);
}

TEST_F(Texts, RunDownwardsInVerticalWriting) {
    addRun(std::string_view("\0A\0B", 4), font(4), sizeTen);
    QUFixedPoint start, end;
    // Each glyph goes down by 10 and back up by the character spacing of 1, so two of them cover
    // 18. The baseline starts at the rise, 2.
    QDETextGetBaseline(text.get(), QDETextRun, 0, &start, &end);
    expectPoint(start, 0, 2);
    // Positive spacing moves glyphs upwards, and so closer together.
    expectPoint(end, 0, 2 - 18);
}

TEST_F(Texts, ShareStringsThatHostsMake) {
    const Object some = font(2);
    const QDEGraphicState state{};
    const Object item(QDETextItemCreate(reinterpret_cast<const uint8_t*>("AAA"), 3, some.get(), &state, sizeof state,
                                        &sizeTen, sizeof sizeTen, &fixedIdentity));
    uint8_t copy[8];
    EXPECT_EQ(QDETextItemCopyText(item.get(), copy, 2), 2U);
    // Without a buffer the call gives the full length, here 3, so that a host can size its copy.
    EXPECT_EQ(QDETextItemCopyText(item.get(), nullptr, 0), 3U);
    EXPECT_EQ(QDETextItemGetFont(item.get()), some.get());
    QDETextItemReplaceText(item.get(), copy, 1);
    EXPECT_EQ(QDETextItemGetTextLen(item.get()), 1U);

    addRun("A", some, sizeTen);
    // Index 0 puts the item before the run that is there.
    QDETextAddItem(text.get(), 0, item.get());
    EXPECT_EQ(QDETextGetRunForChar(text.get(), 1), 1);
    // The text holds the item itself, not a copy: once the item has two codes, character 1 falls
    // into run 0.
    QDETextItemReplaceText(item.get(), copy, 2);
    EXPECT_EQ(QDETextGetRunForChar(text.get(), 1), 0);
    // Removal only drops the text's hold on the item; `item` keeps it alive to be added again, now
    // at the end.
    QDETextRemoveItems(text.get(), 0, 1);
    QDETextAddItem(text.get(), 1, item.get());
    EXPECT_EQ(QDETextGetRunForChar(text.get(), 1), 1);
    EXPECT_RAISES(QUErrBadParameter, QDETextItemSetGState(item.get(), nullptr, 0));
    EXPECT_RAISES(QUErrWrongContentObject, QDETextItemGetTextLen(text.get()));
}

TEST(TextColors, BecomeRedGreenAndBlue) {
    const TestPdf pdf;
    // Components other than the first are zero. The colour is checked even where the conversion
    // reports failure.
    const auto convert = [&](const char* space, QUFixed first, std::array<double, 3> expected) {
        const QabObj object = pdf.parse(space);
        const Object made(QDEColorSpaceCreateFromQabObj(&object));
        const QDEColorSpec color = {.space = made.get(), .value = {.components = {first}}};
        QUFixed rgb[3];
        const bool converted = QDETextColorToDeviceRGBColor(&color, rgb);
        for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(QUFixedToFloat(rgb[i]), expected[i], 0.002) << space;
        return converted;
    };
    EXPECT_TRUE(convert("/DeviceRGB", QUFixedOne, {1, 0, 0}));
    // The component is an index into the table, so 1 picks the second entry, green.
    EXPECT_TRUE(convert("[/Indexed/DeviceRGB 1<000000 00FF00>]", QUFixedOne, {0, 1, 0}));
    // A pattern has no single colour: the call returns false but still fills in a middle grey.
    EXPECT_FALSE(convert("/Pattern", QUFixedOne, {0.5, 0.5, 0.5}));
}

}  // namespace
}  // namespace nimbrel::test
