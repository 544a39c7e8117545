// Small pages whose pixels show whether an operator was drawn as ISO 32000-1 says.
#include <nimbrel/preferences.h>

#include "common/picture.h"
#include "filters/dct.h"

namespace nimbrel::test {
namespace {

// Draws one small page per case and reads single pixels to see how fills, strokes, patterns,
// masks, text and images combine. A case goes from a content string through onePage, with helpers
// for patterns and Type 3 fonts, into expectPixels, which draws it and compares the probes
// exactly. Objects passed to onePage are numbered from 5, so their order has to match the
// references in the resources. Probes count from the lower left corner, and the two constants here
// are red and blue at half opacity over white.
constexpr Color halfRed{0xFF8080}, halfBlue{0x8080FF};

struct Probe {
    int x, y;
    Color color;
};

// Draws once and reads all probes from that picture. A failure prints page[3], the object with the
// page's contents, which tells the cases of a loop apart.
void expectPixels(const Objects& page, std::initializer_list<Probe> probes, uint32_t flags = 0) {
    const Picture picture = drawPage(page, flags);
    for (const auto& [x, y, color] : probes)
        EXPECT_EQ(picture.at(x, y), color) << "at " << x << "," << y << " of " << page[3];
}

// The step serves as both cell size and spacing, so neighbouring cells meet without gap or
// overlap. Paint type 1 has colours of its own, and 2 takes the colour given with the pattern.
std::string tiling(int paintType, int step, std::string_view content, std::string_view resources = "") {
    return stream(formatted("/PatternType 1/PaintType %d/TilingType 1/BBox[0 0 %d %d]/XStep %d/YStep %d", paintType,
                            step, step, step, step) +
                      "/Resources<<" + std::string(resources) + ">>",
                  content);
}

// A glyph is 1000 units square but advances by 2000, so at size 20 letters are 20 wide and start
// 40 apart. The resources go inside the font's dictionary and must bring their own key, whereas
// what callers append lands beside the font.
std::string type3Font(std::string_view glyphs, std::string_view resources = "") {
    return "/Font<</T<</Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 0 1000 1000]/FirstChar 97/LastChar 98"
           "/Widths[2000 2000]/Encoding<</Differences[97/a/b]>>/CharProcs<<" +
           std::string(glyphs) + ">>" + std::string(resources) + ">>>>";
}

TEST(Painting, DoesNotShowAFillThroughItsOwnStroke) {
    // The stroke is 20 wide about the edge at 20, so it covers 10 to 30. At 25 it lies over the
    // fill and at 15 over bare paper, and both must give the same blue.
    expectPixels(onePage("/H gs 1 0 0 rg 0 0 1 RG 20 w 20 20 60 60 re B", "/ExtGState<</H<</ca .5/CA .5>>>>"),
                 {{50, 50, halfRed}, {25, 50, halfBlue}, {15, 50, halfBlue}});
    // A stroke of no opacity must not cut the fill back: at 25 the red is still there.
    expectPixels(onePage("/N gs 1 0 0 rg 20 w 20 20 60 60 re B", "/ExtGState<</N<</CA 0>>>>"),
                 {{50, 50, red}, {25, 50, red}, {15, 50, white}});
    expectPixels(onePage("/N gs 1 0 0 rg 20 w 20 20 60 60 re B", "/ExtGState<</N<</ca -1>>>>"),
                 {{50, 50, white}, {25, 50, black}});
    // So it is under a soft mask, with a tiling pattern, and in outlined text.
    const std::string resources =
        "/ExtGState<</H<</ca .5/CA .5>>/M<</SMask<</S/Luminosity/G 5 0 R>>>>>>/Pattern<</P 6 0 R>>"
        "/Font<</F<</Subtype/Type1/BaseFont/Helvetica-Bold>>>>";
    // The mask group is painted in gray .5, so its luminosity halves whatever is drawn under it.
    // This gives the same colours as the opacity of H.
    const Objects objects{form(".5 g 0 0 100 100 re f", "/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>"),
                          tiling(1, 50, "1 0 0 rg 0 0 50 50 re f")};
    const std::string colors = " 1 0 0 rg 0 0 1 RG 20 w ", square = "20 20 60 60 re B";
    for (const std::string& content : {"/M gs" + colors + square, "/H gs" + colors + "/Pattern cs /P scn " + square,
                                       "/M gs" + colors + "/Pattern cs /P scn " + square})
        expectPixels(onePage(content, resources, objects), {{50, 50, halfRed}, {25, 50, halfBlue}, {15, 50, halfBlue}});
    for (const std::string mode : {"2", "6"})
        expectPixels(onePage("/H gs" + colors + "6 w BT/F 130 Tf " + mode + " Tr(I)Tj ET", resources, objects),
                     {{18, 50, halfRed}, {10, 50, halfBlue}, {6, 50, halfBlue}, {50, 50, white}});
}

TEST(Painting, SmoothsThePatternOfTranslucentOutlinedText) {
    // The cell is painted up to 30.7, so row 30 is covered in part. Its shade has to lie between
    // the half red below and the white above.
    expectPixels(onePage("/H gs /Pattern cs /P scn BT/F 130 Tf 2 Tr(I)Tj ET",
                         "/ExtGState<</H<</ca .5/CA .5>>>>/Pattern<</P 5 0 R>>"
                         "/Font<</F<</Subtype/Type1/BaseFont/Helvetica-Bold>>>>",
                         {tiling(1, 50, "1 0 0 rg 0 0 50 30.7 re f")}),
                 {{18, 29, halfRed}, {18, 30, {0xFFA0A0}}, {18, 31, white}});
}

TEST(Painting, AppliesAGroupsOpacityOnce) {
    // If the opacity were applied to each object instead of the group, the overlap at (35, 35)
    // would be covered twice and come out as FF4040.
    expectPixels(
        onePage("/H gs /X Do", "/ExtGState<</H<</ca .5/CA .5>>>>/XObject<</X 5 0 R>>",
                {form("1 0 0 rg 0 0 40 40 re B 30 30 40 40 re f", "/BBox[0 0 100 100]/Group<</S/Transparency>>")}),
        {{10, 10, halfRed}, {35, 35, halfRed}, {60, 60, halfRed}});
}

TEST(Painting, PlacesASoftMaskWhereItWasLastSet) {
    // The mask is 20 wide. Setting it again after the move of 50 puts it at 50 to 70, although it
    // is the same object. Had the first placing been kept, the red would show at 10.
    expectPixels(onePage("/M gs 1 0 0 1 50 0 cm /M gs 1 0 0 rg -50 0 100 100 re f",
                         "/ExtGState<</M<</SMask<</S/Luminosity/G 5 0 R>>>>>>",
                         {form("1 g 0 0 20 100 re f", "/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>")}),
                 {{10, 50, white}, {60, 50, red}, {80, 50, white}});
}

// A step of 4 is copied from one rendered cell; one of 40 is drawn tile by tile.
class TilingPattern : public testing::TestWithParam<int> {
protected:
    /// The left half of each cell is painted.
    Objects page(std::string_view content, int paintType = 1, const std::string& extra = "") const {
        const int step = GetParam();
        // The uncoloured cell uses a stroke in place of a fill: a line step / 2 wide around x =
        // step / 4 covers 0 to step / 2. For a step of 40 that is 20 wide around 10, the same left
        // half.
        const std::string cell = paintType == 1
                                     ? formatted("1 0 0 rg 0 0 %d %d re f", step / 2, step)
                                     : formatted("q Q %d w %g 0 m %g %d l S", step / 2, step / 4., step / 4., step);
        return onePage(content, "/Pattern<</P 5 0 R>>/ColorSpace<</Cs[/Pattern/DeviceRGB]>>/XObject<</X 6 0 R>>",
                       {tiling(paintType, step, cell), extra});
    }
};
INSTANTIATE_TEST_SUITE_P(BothRoutes, TilingPattern, testing::Values(4, 40));

// The probes at 40 and 79 suit both steps: 40 starts a cell of either size, and 79 is the last
// column of one. The pattern is chosen before q and must still be in force after it, and the clip
// at 90 must hold for the green that follows.
TEST_P(TilingPattern, SurvivesASaveAndKeepsItsPathsClip) {
    expectPixels(page("/Pattern cs /P scn q 0 0 90 90 re W f 0 1 0 rg 0 80 100 20 re f Q"),
                 {{40, 50, red}, {79, 50, white}, {50, 85, green}, {50, 95, white}});
}

TEST_P(TilingPattern, StrokesBothSidesOfTheLine) {
    // The line covers 30 to 70 in height. A pattern applied to just one side of the path would
    // miss one of the probes at 35 and 65.
    expectPixels(page("/Pattern CS /P SCN 40 w 0 50 m 100 50 l S"),
                 {{40, 35, red}, {40, 65, red}, {79, 65, white}, {40, 80, white}});
}

TEST_P(TilingPattern, StrokesAnUncolouredCellInTheFillColour) {
    // The cell strokes with S, but its colour comes from scn, the operator for fills. An
    // uncoloured cell has a single colour for both.
    expectPixels(page("/Cs cs 0 0 1 /P scn 0 0 100 100 re f", 2), {{40, 50, blue}, {79, 50, white}});
}

TEST_P(TilingPattern, StaysPutWhenAFormInheritsIt) {
    // The pattern is chosen before the move of 10 and the form's own 12. If the cells moved along
    // by 22, (79, 50) would lie 17 into a cell of 40 and be red.
    expectPixels(page("/Pattern cs /P scn 1 0 0 1 10 0 cm /X Do", 1,
                      form("0 0 100 100 re f", "/BBox[0 0 100 100]/Matrix[1 0 0 1 12 0]")),
                 {{40, 50, red}, {79, 50, white}});
}

TEST(Painting, ARectangleInASmallCellIsNoDarkerThanAPolygon) {
    const auto drawn = [](std::string_view cell) {
        return drawPage(onePage("/Pattern cs /P scn 0 0 100 100 re f", "/Pattern<</P 5 0 R>>", {tiling(1, 2, cell)}));
    };
    // The extra point at .5 lies on the edge, so both paths have the same shape, but the second
    // cannot be taken for a rectangle. The two ways of filling must agree to the last bit.
    EXPECT_EQ(drawn("0 0 1 1 re f").differences(drawn("0 0 m 1 0 l 1 1 l .5 1 l 0 1 l f").pixels), 0u);
}

TEST(Painting, ARuleMadeOfAnImageKeepsItsThickness) {
    const std::string mask = "/Width 1/Height 1/ImageMask true/BitsPerComponent 1";
    for (const std::string image : {"/I Do", "BI/W 1/H 1/IM true/BPC 1 ID 0 EI"}) {
        // The rule hangs .48 below y. At 10.25 it spans 9.77 to 10.25 and touches two rows; at
        // 10.5 it stays within one. No position may make it vanish or grow to three.
        for (const float y : {10.0f, 10.25f, 10.5f, 10.75f}) {
            const Picture picture = drawPage(onePage(formatted("80 0 0 -.48 10 %g cm ", y) + image,
                                                     "/XObject<</I 5 0 R>>", {stream("/Subtype/Image" + mask, "0")}));
            int rows = 0;
            for (int row = 0; row < 100; ++row) rows += picture.at(50, row) != white;
            EXPECT_TRUE(rows == 1 || rows == 2) << image << " at " << y << ": " << rows;
        }
    }
}

TEST(Painting, AnImageFillsEveryPixelThatItTouches) {
    const std::string image = "BI/W 1/H 1/CS/G/BPC 8 ID 0 EI";
    // The image spans 10.4 to 49.9 and so touches pixels 10 to 49, which take its full shade 0x30,
    // the code of the character 0, without smoothing. The second matrix turns it by 90 degrees
    // onto the same square.
    for (const std::string_view matrix : {"39.5 0 0 39.5 10.4 10.4", "0 39.5 -39.5 0 49.9 10.4"})
        expectPixels(onePage(std::string(matrix) + " cm " + image), {{10, 30, {0x303030}},
                                                                     {49, 30, {0x303030}},
                                                                     {30, 10, {0x303030}},
                                                                     {30, 49, {0x303030}},
                                                                     {9, 30, white},
                                                                     {50, 30, white},
                                                                     {30, 9, white},
                                                                     {30, 50, white}});
}

TEST(Painting, ALineAtTheEdgeOfAnImageIsNotDoubled) {
    const std::string image = " cm BI/W 9/H 1/CS/G/BPC 8/F/AHx ID 00FFFFFFFFFFFFFF00> EI";
    // Nine samples are spread over 9.3 units. From 10.8 to 20.1 they touch eleven pixels, so a
    // black column at either end could easily be drawn two pixels wide.
    for (const std::string_view matrix : {"9.3 0 0 40 10.8 10", "9.3 0 0 40 10.1 10", "0 9.3 -40 0 60 10.8"}) {
        const Picture picture = drawPage(onePage(std::string(matrix) + image));
        int dark = 0;
        // Looks along a row and along a column at once. The image crosses just one of these lines
        // in each case, the column for the turned matrix, so the sum counts each black edge once.
        for (int i = 0; i < 30; ++i) dark += picture.at(i, 30).rgb < 0x808080 || picture.at(30, i).rgb < 0x808080;
        EXPECT_EQ(dark, 2) << matrix;
    }
}

TEST(Painting, LinesInOnePatternAreAllOfOneWeight) {
    // Between them, so much is painted that the pattern's tiles are no longer drawn one by one.
    std::string contents = "/Pattern cs /P scn 0 12.3 95 .8 re f 0 20.3 95 .8 re f";
    // The place is searched for anew each time because the text before it grows. The forty fills
    // end up between the two thin rectangles.
    for (int i = 0; i < 40; ++i) contents.insert(contents.find(" 0 20.3"), " 0 50 95 20 re f");
    const Picture picture = drawPage(onePage(contents, "/Pattern<</P 5 0 R>>", {tiling(1, 8, "0 0 8 8 re f")}));
    // Both rectangles start .3 into their row and so cover .7 of it. They must have the same shade
    // although one is painted before and the other after the change of method.
    EXPECT_EQ(picture.at(50, 12), Color{0x404040});
    EXPECT_EQ(picture.at(50, 20), Color{0x404040});
}

TEST(Painting, PaintsNothingWithoutAPattern) {
    // Choosing the pattern space without a pattern must neither fall back to the earlier red nor
    // keep the stroke from being drawn.
    expectPixels(onePage("1 0 0 rg /Pattern cs 0 0 1 RG 10 w 20 20 60 60 re B"), {{50, 50, white}, {20, 50, blue}});
}

TEST(Painting, ARepeatedClipFollowsTheMatrixTheRuleAndTheOuterClip) {
    const std::string frame = " 0 0 40 40 re 10 10 20 20 re ", cover = " n 1 0 0 rg 0 0 100 100 re f";
    // Sets the clip once and drops it again, so that a renderer that remembers clips has one to
    // reuse wrongly in the cases below.
    const std::string first = "q" + frame + "W n Q ";
    expectPixels(onePage(first + frame + "W" + cover), {{20, 20, red}, {60, 20, white}});
    // The same path moved by 50: (60, 20) now lies in the frame and (20, 20) outside.
    expectPixels(onePage(first + "1 0 0 1 50 0 cm" + frame + "W" + cover), {{20, 20, white}, {60, 20, red}});
    // The two rectangles run the same way round, so the inner one is filled under the nonzero rule
    // and becomes a hole under the even-odd rule.
    expectPixels(onePage(first + frame + "W*" + cover), {{20, 20, white}, {5, 5, red}});
    // The first use was cut down to 9 by 9 by an outer clip that has since been undone. That
    // smaller result must not come back.
    expectPixels(onePage("q 0 0 9 9 re W n" + frame + "W n Q" + frame + "W" + cover), {{20, 20, red}});
}

TEST(Painting, ClipsToTheGlyphsOfAnyClippingMode) {
    constexpr std::string_view font = "/Font<</F<</Subtype/Type1/BaseFont/Helvetica-Bold>>>>";
    const std::string cover = " ET 1 0 0 rg 0 0 100 100 re f";
    // The clip takes effect at ET, and changing the mode to 3 before that does not cancel it.
    expectPixels(onePage("BT/F 100 Tf 7 Tr(I)Tj 3 Tr" + cover, font), {{13, 30, red}, {60, 30, white}});
    // Without any glyph there is no clip at all, as opposed to an empty clip that would hide the
    // cover.
    expectPixels(onePage("BT/F 100 Tf 7 Tr" + cover, font), {{60, 30, red}});
    expectPixels(onePage("BT/F 100 Tf(I)Tj ET", font), {{13, 30, white}}, QDDrawNoText);
    // Where the letters themselves are not drawn, they clip nonetheless.
    expectPixels(onePage("BT/F 100 Tf 7 Tr(I)Tj" + cover, font), {{13, 30, white}, {60, 30, white}}, QDDrawNoText);
    // Mode 5 strokes and clips. In a layer that is off the stroke is not seen, but the clip still
    // applies to what follows the layer.
    expectPixels(
        onePage("/OC/L BDC BT/F 100 Tf 5 Tr(I)Tj ET EMC BT" + cover, std::string(font) + "/Properties<</L 5 0 R>>",
                {"<</Type/OCG/Name(L)>>"}, "/MediaBox[0 0 100 100]", "/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>"),
        {{13, 30, red}, {60, 30, white}});
}

TEST(Painting, DrawsAnInlineJpegAndWhatFollows) {
    const StreamPtr encoder = QUFilterOpenDCTEncode(openBytes(Bytes(64 * 64, 0x40)), {64, 64, 1, 90});
    const std::string jpeg(asText(encoder->readAll()));
    const auto expectCorner = [](const std::string& data, uint32_t colour) {
        expectPixels(onePage("q 50 0 0 50 0 0 cm BI/W 64/H 64/BPC 8/CS/G/F/DCT ID " + data + " EI Q 60 60 9 9 re f"),
                     {{3, 3, {colour}}, {55, 55, white}, {65, 65, black}});
    };
    std::string commented = jpeg, resembling = jpeg;
    // A comment segment whose length of 8 counts its own two bytes and the six letters. The zero
    // byte is added on its own because it would end the literal.
    const std::string comment = std::string("\xFF\xFE") + '\0' + "\x08 EI Q ";
    // Goes in after the two bytes that open a JPEG, where a segment may stand. A reader that looks
    // just for EI would stop there.
    commented.insert(2, comment);
    expectCorner(commented, 0x404040);
    // In place of codes, these letters stand for other shades. What is missing would be of a medium gray.
    resembling.replace(jpeg.find("\xFF\xDA") + 32, 6, " EI Q ");
    expectCorner(resembling, 0x404040);
}

TEST(Painting, RunsType3Glyphs) {
    // At size 20 the letters start at 0, 40 and 80. Glyph a begins with d1, so its own red is
    // ignored, and its stroke is painted in the text's blue. Glyph b begins with d0 and keeps its
    // green.
    expectPixels(onePage("0 0 1 rg BT/T 20 Tf 0 10 Td(aba)Tj ET", type3Font("/a 5 0 R/b 6 0 R"),
                         {stream("", "2000 0 0 0 1000 1000 d1 1 0 0 RG 1000 w 0 500 m 1000 500 l S"),
                          stream("", "2000 0 d0 0 1 0 rg 0 0 1000 1000 re f")}),
                 {{10, 20, blue}, {30, 20, white}, {50, 20, green}, {80, 20, blue}, {99, 20, blue}, {79, 20, white}});
    expectPixels(onePage("/H gs BT/T 50 Tf(a)Tj ET", type3Font("/a 5 0 R") + "/ExtGState<</H<</ca .5>>>>",
                         {stream("", "2000 0 d0 1 0 0 rg 0 0 1000 1000 re f")}),
                 {{20, 20, halfRed}, {70, 20, white}});
}

TEST(Painting, LaysThePatternOfAType3GlyphFromTheGlyphsOrigin) {
    const std::string cell = "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 500 999]/XStep 1000/YStep 999";
    // At size 20 a step is 20 wide with blue in its left half. Counted from the glyph's origin at
    // 30, the blue runs to 40. Counted from the page's origin, 35 would be white and 45 blue.
    expectPixels(onePage("BT/T 20 Tf 30 10 Td(a)Tj ET", type3Font("/a 5 0 R") + "/Pattern<</P 6 0 R>>",
                         {stream("", "2000 0 d0 /Pattern cs /P scn 0 0 1000 999 re f"),
                          stream(cell, "0 0 1 rg 0 0 500 999 re f")}),
                 {{35, 20, blue}, {45, 20, white}});
}

TEST(Painting, ReducesBitmapGlyphsOntoThePixelsThatTheyCover) {
    // Four units square in 16 x 16 samples, with ink in the top half of the last four columns.
    std::string rows;
    // In an image mask a 0 bit paints, so the ink is the last hex digit of the first eight rows: 3
    // to 4 across and 2 to 4 up, in units of the glyph.
    for (int row = 0; row < 16; ++row) rows += row < 8 ? "FFF0" : "FFFF";
    const Objects glyphs{
        stream("", "2000 0 0 0 1000 1000 d1 1000 0 0 1000 0 0 cm BI/IM true/W 16/H 16/F/AHx ID " + rows + "> EI"),
        stream("", "2000 0 0 0 1000 1000 d1 1000 0 0 1000 0 0 cm/I Do"),
        stream("/Subtype/Image/ImageMask true/Width 16/Height 16/Filter[/ASCIIHexDecode/CCITTFaxDecode]"
               "/DecodeParms[null<</K -1/Columns 16/Rows 16>>]",
               "243FFFC7F8>")};
    const std::string font = type3Font("/a 5 0 R/b 6 0 R", "/Resources<</XObject<</I 7 0 R>>>>");
    // Starting at 10.5, the ink covers 13.5 to 14.5, half of each of two columns, and rows 12 and
    // 13 whole. The second letter follows 8 units on. The turned one has its ink at 46 to 48
    // across and 53.5 to 54.5 up.
    expectPixels(onePage("0 0 1 rg BT/T 4 Tf 10.5 10 Td(ab)Tj 0 1 -1 0 50 50.5 Tm(a)Tj ET", font, glyphs),
                 {{13, 13, halfBlue},
                  {14, 12, halfBlue},
                  {13, 11, white},
                  {13, 14, white},
                  {21, 13, halfBlue},
                  {22, 12, halfBlue},
                  {46, 53, halfBlue},
                  {47, 54, halfBlue},
                  {48, 53, white}});
}

TEST(Painting, DrawsAFormInTheStateOfEachOfItsUses) {
    const std::string uses = "1 0 0 1 0 30 cm /X Do 1 0 0 1 0 30 cm /X Do ";
    // The form leaves line width and colour to its caller. It is drawn at heights 10, 40 and 70,
    // first with a thin red line and then, 50 to the right, with a thick blue one. The probes 8
    // above a line tell the widths apart.
    expectPixels(onePage("4 w 1 0 0 RG /X Do " + uses + "20 w 0 0 1 RG 1 0 0 1 50 -60 cm /X Do " + uses,
                         "/XObject<</X 5 0 R>>", {form("0 10 m 40 10 l S")}),
                 {{10, 10, red}, {10, 18, white}, {10, 70, red}, {60, 10, blue}, {60, 18, blue}, {60, 78, blue}});
}

TEST(Painting, SkipsContentThatRunsInsideItself) {
    const std::string square = " 1 0 0 rg 0 0 100 100 re f";
    const std::string mask = "/ExtGState<</M<</SMask<</S/Alpha/G 5 0 R>>>>>>", patterns = "/Pattern<</P 5 0 R>>";
    const std::string usePattern = "/Pattern cs/P scn 0 0 100 100 re f";
    // A form, a soft mask, a small and a large pattern cell, and a glyph each call themselves
    // before they paint. The inner call has to be skipped without losing the square after it.
    const Objects pages[] = {
        onePage("/X Do", "/XObject<</X 5 0 R>>", {form("/X Do /X Do" + square)}),
        onePage("/M gs" + square, mask, {form("/M gs" + square, "/BBox[0 0 100 100]/Group<</S/Transparency>>")}),
        onePage(usePattern, patterns, {tiling(1, 4, usePattern + square, patterns)}),
        onePage(usePattern, patterns, {tiling(1, 50, usePattern + square, patterns)}),
        onePage("BT/T 1000 Tf(a)Tj ET", type3Font("/a 5 0 R"), {stream("", "0 0 d0 BT/T 9 Tf(aa)Tj ET" + square)}),
    };
    // All five have to come to an end. The colour is then checked for four of them, leaving out
    // the mask that depends on itself.
    for (const Objects& page : pages) drawPage(page);
    for (const int drawn : {0, 2, 3, 4}) expectPixels(pages[drawn], {{50, 50, red}});
}

TEST(Painting, UnwindsAFormThatFails) {
    // The form ends with two q and a BT left open and a clip of 20 in force. What it painted
    // stays, but the page must go on with its own black and without that clip.
    expectPixels(onePage("/X Do 50 0 50 100 re f", "/XObject<</X 5 0 R>>",
                         {form("1 0 0 rg q 0 0 20 20 re W n q 0 0 100 100 re f BT 9 J")}),
                 {{10, 10, red}, {30, 30, white}, {70, 70, black}});
}

TEST(Painting, LosesNoMoreThanTheObjectWithAFaultyColourOrFunction) {
    const std::string resources =
        "/ColorSpace<</Loop 5 0 R/NoProfile[/ICCBased 99 0 R]/NoTint[/Separation/X/DeviceRGB null]"
        "/Undecodable[/ICCBased 8 0 R]>>"
        "/Shading<</S<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 99 0]/Function 6 0 R>>>>"
        "/ExtGState<</Transfer<</TR 6 0 R>>/Mask<</SMask<</S/Alpha/G 7 0 R/TR 6 0 R>>>>>>";
    // These become objects 5 to 8: a colour space that is its own alternate, a function without a
    // type, the group for the mask, and a profile that cannot be decoded.
    const Objects objects{"[/Separation/X 5 0 R null]", "<</Domain[0 1]>>",
                          form("0 0 50 50 re f", "/BBox[0 0 50 50]/Group<</S/Transparency>>"),
                          stream("/N 3/Filter/Unknown", "")};
    // Loop paints nothing, while NoTint falls back to black. The undecodable profile still says
    // that it has three components, so its numbers can be read as RGB. A faulty shading, transfer
    // function or mask leaves the blue fill after it intact.
    const std::pair<std::string, Color> cases[] = {
        {"/Loop cs 1 scn", white},           {"/NoProfile cs 1 1 1 scn", white},
        {"/NoTint cs 1 scn", black},         {"/S sh 0 0 1 rg", blue},
        {"/Transfer gs 0 0 1 rg", blue},     {"/Mask gs 0 0 1 rg", blue},
        {"/Undecodable cs 0 0 1 scn", blue},
    };
    // The red square after Q must appear in each case, which shows that the fault did not end the
    // page.
    for (const auto& [setting, color] : cases)
        expectPixels(onePage("q " + setting + " 0 0 50 50 re f Q 1 0 0 rg 60 60 20 20 re f", resources, objects),
                     {{10, 10, color}, {55, 10, white}, {70, 70, red}});
}

TEST(Painting, TakesPatternsThroughTransferFunctionsOnceAndMasksNever) {
    // Turns 0 into 1 and 1 into 0, so red becomes cyan. Applied twice it would give red again,
    // which is how a pattern treated twice would be noticed.
    const std::string invert = "<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>";
    const std::string resources =
        "/Pattern<</C 5 0 R/U 6 0 R>>/ColorSpace<</P[/Pattern/DeviceRGB]>>"
        "/ExtGState<</T<</TR " +
        invert + ">>/I<</TR/Identity>>/M<</SMask<</S/Luminosity/G 7 0 R>>>>>>";
    const Objects objects{tiling(1, 1, "1 0 0 rg 0 0 1 1 re f"), tiling(2, 1, "0 0 1 1 re f"),
                          form("1 g 0 0 100 100 re f", "/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>")};
    // The group of the mask is white, so it lets everything through. If its luminosity were
    // inverted too, nothing would be painted.
    constexpr Color cyan{0x00FFFF};
    for (const std::string mask : {"", " /M gs"}) {
        // The quarters are the coloured pattern, the uncoloured one given red, the coloured one
        // without inversion, and the same again with it. The last two keep the pattern and change
        // just the function, so a cell rendered for one must not serve the other.
        const std::string patterns = mask +
                                     " /T gs /P cs /C scn 0 0 50 50 re f 1 0 0 /U scn 50 0 50 50 re f"
                                     " /I gs /C scn 0 50 50 50 re f /T gs 50 50 50 50 re f";
        expectPixels(onePage(patterns, resources, objects),
                     {{25, 25, cyan}, {75, 25, cyan}, {25, 75, red}, {75, 75, cyan}});
    }
    expectPixels(onePage("/T gs /M gs 1 0 0 rg 0 0 50 50 re f", resources, objects), {{25, 25, cyan}});
}

TEST(Painting, ShapesItsStrokesAsAsked) {
    // The outer corner of the join lies at (10, 90). A bevel cuts it off between (10, 80) and (20,
    // 90), which leaves (12, 88) white.
    expectPixels(onePage("20 w 2 j 20 20 m 20 80 l 80 80 l S"), {{12, 78, black}, {12, 88, white}});
    // The dash pattern starts 10 units in, so the line is on to 10, off to 30 and on again to 50.
    expectPixels(onePage("20 w [20] 10 d 0 50 m 100 50 l S"), {{5, 50, black}, {15, 50, white}, {35, 50, black}});
    // At its full width the line would reach from 40.5 to 60.5 and cover the probe. The flag makes
    // it thin.
    expectPixels(onePage("20 w 0 50.5 m 100 50.5 l S"), {{50, 55, white}}, QDDrawThinLines);
}

TEST(Painting, FillsTheThinBarsOfALongPathWhole) {
    std::string bars = "1 0 0 rg ";
    // Each bar is .4 high and starts where the last one ended. Smoothed one by one they would
    // leave light seams, whereas one path must be filled as a solid area.
    for (double y = 40; y < 60; y += .4) bars += formatted("10 %g m 90 %g l 90 %g l 10 %g l h ", y, y, y + .4, y + .4);
    expectPixels(onePage(bars + "f"), {{20, 50, red}, {80, 50, red}});
}

TEST(Painting, ReplacesColours) {
    const TestDoc doc(
        onePage(".98 g 0 0 9 9 re f .02 g 10 0 9 9 re f .5 g q 20 0 9 9 re f BT/F 100 Tf 50 0 Td(I)Tj ET Q",
                "/Font<</F<</Subtype/Type1/BaseFont/Helvetica-Bold>>>>"));
    const auto colorsWith = [&](uint32_t flags) {
        // Blue takes the place of white and red that of black. The preference receives just an
        // address, and the draw takes place while the struct is still in scope.
        const QDColorReplacement colors{{0, 0, QUFixedOne}, {QUFixedOne, 0, 0}, flags};
        QDSetPreference(QDPrefColorReplacement, reinterpret_cast<int64_t>(&colors));
        const PagePtr page = doc.page();
        Picture picture(page.get());
        // The preference alone is not enough: the target has to ask for replacement as well.
        picture.desc.colorReplace = true;
        picture.draw(page.get());
        return std::vector{picture.at(5, 90), picture.at(5, 5), picture.at(15, 5), picture.at(25, 5),
                           picture.at(63, 30)};
    };
    constexpr Color gray{0x808080};
    // With a threshold, near white and near black snap to the new colours, and the middle gray
    // stays as it is for paths and text.
    EXPECT_EQ(colorsWith(QDReplaceByThreshold | QDReplacePathColors), (std::vector{blue, blue, red, gray, gray}));
    // Without one, paths are blended by their shade: .98 gives 250 parts of blue and 5 of red, and
    // .5 gives half of each. Text simply becomes red.
    EXPECT_EQ(colorsWith(QDReplacePathColors), (std::vector<Color>{blue, {0x0500FA}, {0xFA0005}, {0x800080}, red}));
    // With no flags the paths keep their own grays, while paper and text are still replaced.
    EXPECT_EQ(colorsWith(0), (std::vector<Color>{blue, {0xFAFAFA}, {0x050505}, gray, red}));
}

}  // namespace
}  // namespace nimbrel::test
