// Pages on a printer that is a bitmap, with the memory draw as the witness.
#include <cmath>
#include <numbers>

#include "common/picture.h"
#include "common/print_fixture.h"
#include "common/racing_clock.h"
#include "common/small_bounds.h"
#include "support/ownership.h"

namespace nimbrel::test {
namespace {

// Runs one page through the printing call and hands back its result code unchanged, so a caller
// can test for 0, for an error or for -1. The context stays with the caller. A psLevel of 0 is
// what the bitmap sheets use, while the PostScript jobs pass 2 or 3.
int32_t print(QDPage page, QUDeviceContext printer, int scale, uint32_t flags, uint32_t psLevel,
              QDCancelProc abortProc = nullptr) {
    // Page space has y going up and the device has it going down, so y is negated and then moved
    // by the height of the page, which must be 100 units. At a scale of 20 the point (10, 90)
    // lands on x = 200 and y = -1800 + 2000 = 200.
    const QURealMatrix matrix{float(scale), 0, 0, -float(scale), 0, float(100 * scale)};
    return QDPageDrawContentsToPrinterEx(page, nullptr, printer, false, &matrix, flags, nullptr, psLevel, abortProc,
                                         nullptr);
}

// The paper of the bitmap printer: rows from the top without padding, three bytes a dot in the
// order blue, green, red. It also takes in pages that were rendered elsewhere, so that PostScript
// output and direct output go through the same comparison.
struct Sheet {
    // Paper starts white. The cast comes before the second multiplication so that the size is
    // worked out as size_t: at 20 dots per unit the side is 2000 and the buffer has 12,000,000
    // bytes.
    explicit Sheet(int dotsPerUnit = 1)
        : scale(dotsPerUnit), side(100 * dotsPerUnit), pixels(size_t(3 * side) * side, 0xFF) {}

    /// From the red, green and blue bytes of a sheet with one dot per unit.
    explicit Sheet(std::string_view picture) : Sheet() {
        // Swaps red and blue within each dot: bytes 0, 1, 2 are read from 2, 1, 0 and byte 3 from
        // 5. The picture must hold at least 100 x 100 x 3 = 30,000 bytes, because indexing a
        // string_view is not checked.
        for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = uint8_t(picture[i / 3 * 3 + 2 - i % 3]);
    }

    // Prints over whatever the sheet already holds, so a test may colour the paper first or print
    // twice.
    int32_t print(QDPage page, uint32_t flags = QDDrawForPrinting | QDDrawAnnots, uint32_t psLevel = 0,
                  QDCancelProc abortProc = nullptr) {
        // The context draws straight into the vector, so pixels must not be resized while it
        // lives. With 72 * scale dots per inch, a unit of 1/72 inch is as many dots as the matrix
        // makes it.
        const Owned<QUDeviceContext, QUDeviceContextDelete> printer(
            QUBitmapContextCreate(pixels.data(), side, side, 3 * side, 72 * scale, nullptr));
        // The qualification is needed: inside the struct the plain name would find the member and
        // not the free function.
        return test::print(page, printer.get(), scale, flags, psLevel, abortProc);
    }

    /// In the units of the page, from its left bottom corner.
    Color at(double x, double y) const {
        // Both casts round down, so callers add 0.5 to hit the middle of a dot: y = 5.5 at scale 1
        // gives 94.5 and thus row 94. A whole y picks the dot just below that height, and y = 0
        // would give row 100, one past the last. An x of 100 would run on into the next row.
        const auto column = size_t(x * scale), row = size_t((100 - y) * scale);
        // A row or column that leads past the end of the buffer throws here. Checking the first
        // byte covers the other two, since the size is a multiple of three.
        const uint8_t* pixel = &pixels.at((row * size_t(side) + column) * 3);
        // Puts the bytes into the order 0xRRGGBB, the one in which the screen's colours are taken
        // apart for comparison.
        return {uint32_t(pixel[2] << 16 | pixel[1] << 8 | pixel[0])};
    }

    // The order of declaration matters: the constructor computes the size of pixels from side,
    // which must be set by then.
    int scale, side;
    Bytes pixels;
};

// A failed print is reported without ending the test, and the sheet comes back as far as it was
// painted. The document is declared first because it has to outlive the page taken from it.
Sheet print(const Objects& objects, int dotsPerUnit = 1) {
    const TestDoc doc(objects);
    Sheet sheet(dotsPerUnit);
    EXPECT_EQ(sheet.print(doc.page().get()), 0);
    return sheet;
}

/// The contents keep their edges off the points that are compared.
void expectLikeScreen(const Objects& page, const Sheet& sheet, int tolerance = 3) {
    // The page is drawn a second time, into memory, and 100 points in a grid are compared, at 5,
    // 15 and so on up to 95 in both directions.
    const Picture screen = drawPage(page);
    for (int y = 5; y < 100; y += 10)
        for (int x = 5; x < 100; x += 10) {
            // Half a unit is added for the sheet to reach the middle of the unit that the screen
            // shows as one pixel. At 20 dots per unit, x = 5 becomes 5.5 * 20 = column 110.
            const Color printed = sheet.at(x + 0.5, y + 0.5), shown = screen.at(x, y);
            for (const int shift : {0, 8, 16})
                EXPECT_NEAR(int(printed.rgb >> shift & 0xFF), int(shown.rgb >> shift & 0xFF), tolerance)
                    << "at " << x << "," << y << " of " << page[3];
        }
}

// Prints on a bitmap and compares with the default tolerance; tests with a sheet of their own call
// the overload above.
void expectLikeScreen(const Objects& page, int dotsPerUnit = 1) { expectLikeScreen(page, print(page, dotsPerUnit)); }

/// Samples for an image of 80 x 80 pixels, each quarter of which has one colour.
std::string quarters(std::string_view first, std::string_view second, std::string_view third, std::string_view fourth) {
    // Each argument is one sample in hexadecimal, six digits for RGB or two for grey. PDF images
    // start with the top row, so the order is top left, top right, bottom left, bottom right.
    // Sample 3239 is in row 40 at column 39 and gets the third value, while 3240 gets the fourth.
    std::string samples;
    for (int i = 0; i < 80 * 80; ++i)
        samples += i < 3200 ? (i % 80 < 40 ? first : second) : (i % 80 < 40 ? third : fourth);
    // The bracket marks the end of data for the ASCIIHexDecode filter.
    return samples + ">";
}

// The resources refer to the extra objects by number, and the first of these is object 5, so the
// order of the list is fixed: a new one belongs at the end. /K masks samples from 0 to 9, which
// makes its two quarters of "00" transparent; /E has a box without width; /D has a name where the
// type of a shading should be a number; /Z has a matrix that cannot be inverted.
Objects pageOf(std::string_view content) {
    return onePage(
        content,
        "/Font<</F<</Subtype/Type1/BaseFont/Helvetica-Bold>>>>/ColorSpace<</Cs[/Pattern/DeviceRGB]>>"
        "/Pattern<</P 5 0 R/U 6 0 R/S<</PatternType 2/Shading 7 0 R>>/E 12 0 R"
        "/Z<</PatternType 2/Matrix[1 1 1 1 0 0]/Shading 7 0 R>>>>/Shading<</S 7 0 R/D<</ShadingType/None>>>>"
        "/XObject<</I 8 0 R/M 9 0 R/X 10 0 R/K 11 0 R/C 13 0 R>>",
        {stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20/Resources<<>>",
                "1 0 0 rg 0 0 10 20 re f 0 0 1 rg 10 0 10 10 re f"),
         stream("/PatternType 1/PaintType 2/TilingType 0/BBox[0 0 20 20]/XStep 20/YStep 20/Resources<<>>",
                "0 0 10 20 re f"),
         "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 100 0]/Function<</FunctionType 2/Domain[0 1]/N 1"
         "/C0[1 0 0]/C1[0 0 1]>>>>",
         stream("/Subtype/Image/Width 80/Height 80/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode",
                quarters("FF0000", "00FF00", "0000FF", "000000")),
         stream("/Subtype/Image/Width 2/Height 2/BitsPerComponent 1/ImageMask true/Filter/ASCIIHexDecode", "40 80>"),
         form("0 0 1 rg 0 0 40 40 re f", "/BBox[0 0 30 100]/Matrix[1 0 0 1 20 20]"),
         stream("/Subtype/Image/Width 80/Height 80/BitsPerComponent 8/ColorSpace/DeviceGray/Mask[0 9]"
                "/Filter/ASCIIHexDecode",
                quarters("00", "FF", "80", "00")),
         stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 0 20]/XStep 20/YStep 20/Resources<<>>",
                "1 0 0 rg 0 0 10 20 re f"),
         stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Mask 14 0 R", "100"),
         stream("/Subtype/Image/Width 1/Height 9/BitsPerComponent 1/ImageMask true/Filter/ASCIIHexDecode",
                "00 80 00 80 00 80 00 80 00>")});
}

/// A page for each thing that a printer must know how to draw.
std::vector<Objects> opaquePages() {
    // The spaces at both ends let it be joined to operators on either side.
    const std::string cover = " 0 0 100 100 re f ";
    std::vector<Objects> pages;
    // The label follows the content after a percent sign, as a PDF comment: it paints nothing but
    // turns up in the message of a failed comparison. Cases that may paint nothing are followed by
    // a red square, which shows that the rest of the page still comes out. In the non-zero case
    // the inner square runs clockwise against the outer one, so the winding is 1 - 1 = 0 and a
    // hole remains.
    for (const auto& [label, content] : std::initializer_list<std::pair<const char*, std::string>>{
             {"an inline image", "q 80 0 0 80 0 0 cm BI/W 2/H 1/BPC 8/CS/RGB/F/AHx ID FF00000000FF>EI Q"},
             {"clips in each other", "q 10 10 50 50 re W n q 0 0 30 100 re W* n 1 0 0 rg" + cover + "Q 0 0 1 rg" +
                                         cover + "Q 80 80 20 20 re f"},
             {"an even-odd fill, and a stroke with round joins",
              "0 0 80 80 re 20 20 40 40 re f* 1 0 0 RG 18 w 1 j 50 50 30 30 re S"},
             {"a hole by the non-zero rule", "0 0 80 80 re 20 60 m 60 60 l 60 20 l 20 20 l h f"},
             {"a dashed line", "20 w [40 20] 0 d 0 50 m 100 50 l S"},
             {"a tiling pattern", "/Pattern cs/P scn" + cover},
             {"an uncoloured tiling pattern", "/Cs cs 0 1 0/U scn" + cover},
             {"a line with a tiling pattern", "/Pattern CS/P SCN 40 w 0 50 m 100 50 l S"},
             {"a pattern with an empty cell", "/Pattern cs/E scn 0 0 50 50 re f 1 0 0 rg 0 0 30 30 re f"},
             {"a broken shading", "/D sh 1 0 0 rg 0 0 30 30 re f"},
             {"a shading pattern whose matrix is flat",
              "/Pattern cs/Z scn 0 0 50 50 re f BT/F 100 Tf 10 10 Td(I)Tj ET 1 0 0 rg 0 0 30 30 re f"},
             {"a shading pattern", "/Pattern cs/S scn 20 20 60 60 re f"},
             {"a shading in a clip", "20 20 60 60 re W n /S sh"},
             {"a form", "/X Do 1 0 0 rg 80 0 20 20 re f"},
             {"text", "BT/F 100 Tf 10 10 Td(I)Tj ET"},
             {"text that clips", "BT/F 100 Tf 10 10 Td 7 Tr(I)Tj ET 1 0 0 rg" + cover},
             {"a slanted image", "q 70 70 -70 70 95 -40 cm/I Do Q"},
             {"a slanted stencil", "q 1 0 0 rg 70 70 -70 70 97 -40 cm/M Do Q"},
             {"a stencil with a tiling pattern", "/Pattern cs/P scn q 80 0 0 80 0 0 cm/M Do Q"},
             {"an image whose mask has more samples, both cut by a clip", "0 50 99 50 re W n 90 0 0 90 3 3 cm/C Do"},
             {"an image with a colour key", "q 80 0 0 80 0 0 cm/K Do Q"},
             {"such images that are huge and nearly flat",
              "q 9e6 0 0 9e6 -6e6 -2e6 cm/K Do Q q 99 50 99 50.001 0 20 cm/K Do Q 1 0 0 rg 0 0 30 30 re f"}})
        pages.push_back(pageOf(content + " % " + label));
    return pages;
}

// Numbering works as in pageOf, from object 5 up to the tiling pattern 17, and the groups and
// masks also name each other by number. The mask of /S is white for x below 50, half grey up to 70
// and black beyond. In that of /A two half-opaque shapes overlap for x from 30 to 50 and y below
// 50, where the alpha is 1 - 0.5 * 0.5 = 0.75.
Objects transparentPage(std::string_view content) {
    return onePage(
        content,
        "/ExtGState<</H<</ca .5/CA .5>>/M<</BM/Multiply>>/D<</BM/Difference/ca .7>>/N<</ca 1/BM/Normal/SMask/None>>"
        "/S<</SMask<</S/Luminosity/G 5 0 R>>>>/A<</SMask<</S/Alpha/G 6 0 R>>>>/L<</SMask<</S/Luminosity/G 12 0 R>>>>"
        "/B<</SMask<</S/Luminosity/G 15 0 R>>>>>>"
        "/XObject<</G 7 0 R/K 8 0 R/I 9 0 R/T 10 0 R/J 13 0 R/W 16 0 R>>/Shading<</X 11 0 "
        "R>>/Font<</F<</Subtype/Type1/BaseFont/Helvetica-Bold>>>>"
        "/Pattern<</P<</PatternType 2/Shading 11 0 R>>/Q 17 0 R>>",
        {form("1 g 0 0 50 100 re f .5 g 50 0 20 100 re f", "/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>"),
         form("/H gs 0 0 50 100 re f 30 0 70 50 re f",
              "/BBox[0 0 100 100]/Group<</S/Transparency>>/Resources<</ExtGState<</H<</ca .5>>>>>>"),
         form("1 0 0 rg 0 0 50 50 re f 0 1 0 rg 30 30 50 50 re f",
              "/BBox[0 0 100 100]/Group<</S/Transparency/I true>>"),
         form("/H gs 1 0 0 rg 0 0 50 50 re f /M gs 0 1 1 rg 30 30 50 50 re f",
              "/BBox[0 0 100 100]/Group<</S/Transparency/K true>>"
              "/Resources<</ExtGState<</H<</ca .5>>/M<</BM/Multiply>>>>>>"),
         stream("/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode/SMask "
                "14 0 R",
                "FF0000 00FF00 0000FF 000000>"),
         stream("/Subtype/Image/Width 80/Height 80/BitsPerComponent 8/ColorSpace/DeviceGray/Mask[0 "
                "9]/Filter/ASCIIHexDecode",
                quarters("00", "FF", "80", "00")),
         "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 100 0]/Function<</FunctionType 2/Domain[0 1]/N 1/C0[1 0 "
         "0]/C1[0 0 1]>>>>",
         form("/X sh", "/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>/Resources<</Shading<</X 11 0 R>>>>"),
         stream("/Subtype/Image/Width 2/Height 2/BitsPerComponent 1/ImageMask true/Filter/ASCIIHexDecode", "40 80>"),
         stream("/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray/Filter/ASCIIHexDecode",
                "00 80 FF 40>"),
         form(".5 g 0 0 100 100 re f 1 g BT/F 100 Tf 10 10 Td(L)Tj ET",
              "/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>"),
         form("BT/F 100 Tf 10 10 Td(L)Tj ET /H gs 0 0 1 rg 0 0 100 100 re f",
              "/BBox[0 0 100 100]/Group<</S/Transparency/I true>>"),
         stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20/Resources<<>>",
                "1 0 0 rg 0 0 10 20 re f")});
}

// Pages whose colours depend on what lies beneath, so that a printer without transparency needs
// them worked out beforehand.
std::vector<Objects> transparentPages() {
    // The squares overlap from 40 to 60, which the grid samples at 45 and 55. With /H the blue one
    // gives about (127, 0, 127) over red and (127, 127, 255) over white, so losing either the
    // backdrop or the alpha shows up.
    const std::string cover = " 0 0 100 100 re f ", red = "1 0 0 rg 0 0 60 60 re f ",
                      blue = " 0 0 1 rg 40 40 60 60 re f ";
    std::vector<Objects> pages;
    for (const auto& [label, content] : std::initializer_list<std::pair<const char*, std::string>>{
             {"a translucent shape", red + "/H gs" + blue},
             {"a shape with a blend mode", red + "/M gs 1 1 0 rg 40 40 60 60 re f"},
             {"a translucent shape with a blend mode", red + "/D gs" + blue},
             {"a translucent group", red + "/H gs /G Do"},
             {"a translucent group over a small shape", "1 0 0 rg 34 34 12 12 re f /H gs /G Do"},
             {"a group with a blend mode", red + "/M gs /G Do"},
             {"a translucent knockout group", red + "/H gs /K Do"},
             {"a knockout group alone", "/K Do"},
             {"a knockout group over a shape", red + "/K Do"},
             {"a soft mask of luminosity", red + "/S gs" + blue},
             {"a soft mask of alpha", red + "/A gs 0 1 0 rg" + cover},
             {"a soft mask with a shading", red + "/L gs 0 1 0 rg" + cover},
             {"a group with a soft mask", red + "/S gs /G Do"},
             {"an image with a soft mask", red + "q 80 0 0 80 10 10 cm/I Do Q"},
             {"a translucent image with a soft mask", red + "/H gs q 80 0 0 80 10 10 cm/I Do Q"},
             {"an image with a colour key under a translucent shape", red + "q 80 0 0 80 10 10 cm/T Do Q /H gs" + blue},
             {"a translucent image with a colour key", red + "/H gs q 80 0 0 80 10 10 cm/T Do Q" + blue},
             {"a stencil under a translucent shape", red + "0 1 0 rg q 80 0 0 80 10 10 cm/J Do Q /H gs" + blue},
             {"a translucent shading", red + "/H gs /X sh" + blue},
             {"a translucent shading pattern", red + "/H gs/Pattern cs/P scn 20 20 60 60 re f"},
             {"a shading under a translucent shape", "/X sh /H gs" + blue},
             {"a translucent fill and stroke", red + "/H gs 20 w 0 0 1 RG 0 1 0 rg 30 30 40 40 re B"},
             {"a clip that ends before", "q 50 50 50 50 re W n " + red + "Q /H gs" + blue},
             {"text under a translucent shape", red + "BT/F 100 Tf 10 10 Td(I)Tj ET /H gs" + blue},
             {"translucent text", red + "/H gs BT/F 100 Tf 10 10 Td(I)Tj ET" + blue},
             {"a group with text under a translucent shape", red + "/W Do"},
             {"a soft mask with text", red + "/B gs" + blue},
             {"a fill, and a stroke with a tiling pattern", "0 1 0 rg/Pattern CS/Q SCN 24 w 30 30 40 40 re B"},
             {"a filled line under its stroke", "20 w 30 50 m 70 50 l B"}})
        pages.push_back(transparentPage(content + " % " + label));
    return pages;
}

/// So many that they are printed as a picture.
Objects pageOfManyShadings() {
    // The red ground and the translucent green square make the result depend on the order of
    // painting, too.
    std::string content = "1 0 0 rg 0 0 100 100 re f /Pattern cs/P scn ";
    // The cells fill a grid of ten by ten, each from 1 to 9 within its ten units, so the compared
    // points fall inside them. From i = 100 on they repeat: 120 gives x = 1 and y = 21, the same
    // cell as 20.
    for (int i = 0; i < 121; ++i) content += formatted("%d %d 8 8 re f ", i % 10 * 10 + 1, i / 10 % 10 * 10 + 1);
    return transparentPage(content + "/H gs 0 1 0 rg 31 31 42 42 re f");
}

// The eight placements are the four mirrorings, with and without the axes exchanged. Their offsets
// keep the image in the square from 0 to 80, so a wrong flip swaps quarters of different colours
// instead of moving them off the page.
TEST(Printing, ShowsWhatTheScreenShows) {
    for (const Objects& page : opaquePages()) expectLikeScreen(page);

    // Every way to place an image along the axes.
    for (const char* placed : {"80 0 0 80 0 0", "-80 0 0 80 80 0", "80 0 0 -80 0 80", "-80 0 0 -80 80 80",
                               "0 80 80 0 0 0", "0 80 -80 0 80 0", "0 -80 80 0 0 80", "0 -80 -80 0 80 80"})
        for (const char* image : {"/I", "/M"}) expectLikeScreen(pageOf(formatted("%s cm%s Do", placed, image)));
}

// All pages go out in a single job per language level, so state that one page leaves behind would
// also spoil those after it.
TEST(Printing, ShowsInPostScriptWhatTheScreenShows) {
    std::vector<Objects> pages = opaquePages();
    for (Objects& page : transparentPages()) pages.push_back(std::move(page));
    pages.push_back(pageOfManyShadings());
    for (const uint32_t level : {2, 3}) {
        PrintJob job(72, 100, 100);
        for (const Objects& page : pages) {
            // Pages are turned between prints, not before the first, or the sheets would be one
            // off from the pages they are compared with.
            if (&page != &pages.front()) job.turnPage();
            const TestDoc doc(page);
            EXPECT_EQ(print(doc.page().get(), job.context, 1, QDDrawForPrinting | QDDrawAnnots, level), 0);
        }
        // The job has to be finished before its output can be rendered. The result is indexed in
        // step with pages, one picture of 100 x 100 dots for each.
        const std::vector<std::string> sheets = printedPages(job.finish(), int32_t(level), pages.size(), 100, 100);
        // Wider than the default of 3, to make room for what lossy compression does to image
        // samples.
        constexpr int lossOfJpeg = 6;
        for (size_t i = 0; i < pages.size(); ++i) expectLikeScreen(pages[i], Sheet(sheets[i]), lossOfJpeg);
    }
}

// The shapes are thinner than a dot or have no width at all, and each lies in a column of its own:
// the first spans 10.3 to 10.4 and must blacken column 10. The filled lines further down enclose
// no area; from x = 10 to 90 they should leave about one dot per column, hence 80.
TEST(Printing, LosesNoThinShape) {
    const std::string lines =
        "10.3 0 .1 100 re 20.3 0 .1 100 re f 30.4 0 m 30.4 100 l 0 w S "
        "[3] 0 d 40.4 0 m 40.4 100 l S [3] 1 d 50.4 0 m 50.4 100 l S[]0 d "
        "60 0 0 100 re f 70 0 0 100 re 75 0 m f q 80 0 0 100 re W n 0 0 100 100 re f Q 90.3 -9.7 60 120 re S";
    // The same content with two sets of resources, one of which offers transparency, so that both
    // ways of printing a page are tried.
    for (const Objects& page : {onePage(lines), transparentPage(lines)}) {
        const TestDoc doc(page);
        PrintJob job(72, 100, 100);
        EXPECT_EQ(print(doc.page().get(), job.context, 1, QDDrawForPrinting, 2), 0);
        // The page is checked twice, from the bitmap and from the PostScript job.
        for (const Sheet& sheet : {print(page), Sheet(printed(job.finish(), 2, 100, 100))})
            for (const int line : {10, 20, 30, 40, 50, 60, 70, 80, 90}) {
                int dots = 0;
                for (int y = 0; y < 100; ++y) dots += sheet.at(line, y + 0.5) == black;
                // Columns 40 and 50 are dashed, three units on and three off, so about half of the
                // 100 dots are black and 40 are enough. The others may miss one dot at an end.
                EXPECT_GE(dots, line == 40 || line == 50 ? 40 : 99) << line << " of " << page[3];
            }
    }
    // Lines that are filled.
    for (const std::string_view line : {"10 10 m 90 50 l f", "10 10 m 90 50 l 10 10 l h f"})
        for (const Objects& page : {onePage(line), transparentPage(line)})
            EXPECT_NEAR(double(std::ranges::count(print(page).pixels, 0)) / 3, 80, 5) << page[3];
    // The edges lie at 20.3 and 80.3, so they belong to the dots 20 and 80 in both directions. The
    // middle of each side is looked at.
    const Sheet frame = print(transparentPage("0 w 20.3 20.3 60 60 re S"));
    for (const auto& [x, y] : {std::pair{20, 50}, {80, 50}, {50, 20}, {50, 80}})
        EXPECT_EQ(frame.at(x + 0.5, y + 0.5), black) << x << "," << y;
}

// Hairlines are widened to at least a dot, which could close the gaps between short dashes.
TEST(Printing, LetsTheGapsOfDashedHairlinesShow) {
    for (const int dash : {1, 3, 8})
        for (const double slope : {0.0, 0.5, 1.0}) {
            // The single number in the array serves for both dash and gap. The line ends at x = 90
            // and, for a slope of 0.5, at y = 10 + 40 = 50.
            const Sheet sheet = print(onePage(formatted("0 w [%d] 0 d 10 10 m 90 %g l S", dash, 10 + 80 * slope)));
            int gaps = 0;
            for (int x = 10; x < 90; ++x) {
                int dots = 0;
                for (int y = 0; y < 100; ++y) dots += sheet.at(x + 0.5, y + 0.5) != white;
                // A column counts as a gap when nothing at all was painted in it.
                gaps += dots == 0;
            }
            // Half of the 80 columns would be 40. The range from 15 to 45 leaves room for dashes
            // that spread into neighbouring columns, but fails a line that is solid or nearly
            // gone.
            EXPECT_NEAR(gaps, 30, 15) << "dashes of " << dash << " at a slope of " << slope;
        }
}

/// Moved to whole pixels, the way back would leave at an angle, whose miter reaches far beyond the end.
TEST(Printing, GivesCurvesThatTurnBackNoSpikes) {
    const Sheet sheet =
        print(onePage("4 w 78.4 68.4 m 79.1 65.3 78.88 61.83 80 60 c 79.21 61.3 75.7 63.2 73.3 65.3 c S"));
    // First a point near the tip, to show that the curve is there; then the area below it, where a
    // spike would lie.
    EXPECT_EQ(sheet.at(79.5, 61.5), black);
    for (int y = 40; y < 56; ++y)
        for (int x = 75; x < 95; ++x) EXPECT_EQ(sheet.at(x + 0.5, y + 0.5), white) << x << ',' << y;
}

// Rounding the ends of a slanted line to dots, or widening it, would change how dark a hatched
// area looks, so the ink is counted.
TEST(Printing, KeepsTheWeightOfSlantedHatches) {
    const std::string cell =
        stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20/Resources<<>>",
               "2 w 0 5 m 20 15 l S");
    const Sheet sheet = print(onePage("/Pattern cs/P scn 0 0 100 100 re f", "/Pattern<</P 5 0 R>>", {cell}));
    const double inked = 25 * 2 * std::hypot(20, 10);
    // A black dot has three bytes of zero, hence the division.
    EXPECT_NEAR(double(std::ranges::count(sheet.pixels, 0)) / 3, inked, inked / 8);
}

// The image ends at 25.4 in both directions and so covers less than half of the dots in column 25
// and in the row at that height. None of its quarters is white, so a white dot there means that
// the edge was rounded inwards.
TEST(Printing, CoversEveryPixelThatAnImageTouches) {
    const Sheet sheet = print(pageOf("q 15.4 0 0 15.4 10 10 cm/I Do Q"));
    EXPECT_NE(sheet.at(25.5, 15.5), white);
    EXPECT_NE(sheet.at(15.5, 25.5), white);
}

// Resolving transparency before printing must give the colours that the screen gets by blending.
TEST(Printing, FlattensTransparency) {
    for (const Objects& page : transparentPages()) expectLikeScreen(page);
    // So large that it goes out in several strips, of which the last is a shorter one.
    expectLikeScreen(transparentPage("/X sh /H gs 0 0 1 rg 40 40 60 60 re f"), 20);
    // The mask is set where nothing shows.
    expectLikeScreen(
        onePage("/M gs /OC /L BDC q Q EMC 0 0 100 100 re f",
                "/ExtGState<</M<</SMask<</S/Alpha/G 6 0 R>>>>>>/Properties<</L 5 0 R>>",
                {"<</Type/OCG/Name(Layer)>>", form("0 0 50 100 re f", "/BBox[0 0 100 100]/Group<</S/Transparency>>")},
                "/MediaBox[0 0 100 100]", "/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>"));
}

/// Regions that are made of pixels meet along slanted edges.
TEST(Printing, LeavesNoGapsBetweenRegions) {
    // None of the colours used has any red, the ground included, while bare paper has a red of
    // 255.
    const TestDoc doc(
        transparentPage("0 0 .4 rg 0 0 100 100 re f /L gs 1 .3 -.3 1 10 0 cm 0 1 0 rg 20 10 50 50 re f "
                        "0 0 1 rg 40 0 40 40 re f 0 .5 0 rg 30 20 45 20 re f"));
    PrintJob job(72, 100, 100);
    EXPECT_EQ(print(doc.page().get(), job.context, 1, QDDrawForPrinting, 3), 0);
    const std::string page = printed(job.finish(), 3, 100, 100);
    // Looks at the red byte of each pixel, not at the coarse grid, as a gap may be a single dot
    // wide. The first one found ends the test.
    for (size_t red = 0; red < page.size(); red += 3) ASSERT_LT(uint8_t(page[red]), 64) << "at pixel " << red / 3;
}

// The comparison reads one dot out of each block of 20 x 20 that it visits, over the full height,
// so a band that is missing or misplaced is noticed.
TEST(Printing, SendsAPictureInBands) {
    // At 2000 x 2000 dots the last band is a shorter one.
    expectLikeScreen(pageOfManyShadings(), 20);
}

TEST(Printing, ReportsThatThereIsNoMemoryForAPicture) {
    const TestDoc doc(pageOfManyShadings());
    // Made after the document, so that building the document does not fall under the limit.
    const SmallBounds bounds({.bytes = 3'000'000});
    EXPECT_RAISES(QUErrOutOfMemory, Sheet(20).print(doc.page().get(), QDDrawForPrinting));
}

/// Whatever a page has sent when it fails, the printer must not take the next one for the rest of it.
TEST(Printing, GoesOnAfterAPageThatIsTooComplex) {
    // An image with a colour key, a plain image and text, so that memory can run out in the middle
    // of different kinds of output.
    const TestDoc costly(pageOf("q 80 0 0 80 0 0 cm/K Do Q q 80 0 0 80 0 0 cm/I Do Q BT/F 100 Tf 10 10 Td(I)Tj ET"));
    const TestDoc next(onePage("0 0 100 100 re f"));
    // Both pages are loaded before any limit is set; what fails below is the printing and not the
    // loading.
    const PagePtr costlyPage = costly.page(), nextPage = next.page();
    for (const uint32_t level : {2, 3}) {
        PrintJob job(72, 100, 100);
        // The count starts at 1 for the page that follows the loop.
        size_t failures = 0, pages = 1;
        // The limit grows by a quarter each time, 2000, 2500, 3125 and so on, about twenty steps,
        // to make the failure strike at different places.
        for (int64_t bytes = 2000; bytes < 200'000; bytes += bytes / 4) {
            const SmallBounds bounds({.bytes = bytes});
            failures += attempt([&] { print(costlyPage.get(), job.context, 1, QDDrawForPrinting, level); }) != 0;
            // The page is turned whether or not the print succeeded, as a host would do, and
            // counted so that the number of sheets is known.
            job.turnPage();
            ++pages;
        }
        // Without enough failures the test would prove nothing about recovery.
        EXPECT_GT(failures, 5U);
        EXPECT_EQ(print(nextPage.get(), job.context, 1, QDDrawForPrinting, level), 0);
        // The last sheet has to be the plain black page. Had a broken page left an image or a
        // string open, this one would be swallowed as its data.
        EXPECT_EQ(Sheet(printedPages(job.finish(), int32_t(level), pages, 100, 100).back()).at(50, 50), black);
    }
}

/// A host may print several pages side by side.
TEST(Printing, LeavesTheHostItsClip) {
    for (const Objects& objects :
         {pageOf("0 0 100 100 re f"), transparentPage("0 0 100 100 re f /H gs 0 0 1 1 re f")}) {
        const TestDoc doc(objects);
        Sheet sheet;
        // One context for both prints: Sheet::print makes a new one per call, and a clip left
        // behind would vanish with it.
        const Owned<QUDeviceContext, QUDeviceContextDelete> printer(
            QUBitmapContextCreate(sheet.pixels.data(), sheet.side, sheet.side, 3 * sheet.side, 72, nullptr));
        for (const float left : {0, 50}) {
            // Half size, in the upper half of the sheet: y = 100 goes to row 0 and y = 0 to row
            // 50. The second page starts at column 50, where a clip left over from the first would
            // hide it.
            const QURealMatrix matrix{0.5F, 0, 0, -0.5F, left, 50};
            EXPECT_EQ(QDPageDrawContentsToPrinterEx(doc.page().get(), nullptr, printer.get(), false, &matrix,
                                                    QDDrawForPrinting, nullptr, 0, nullptr, nullptr),
                      0);
            // Row 25 and column 25 or 75, the middle of the page just printed.
            EXPECT_EQ(sheet.at(left + 25, 75), black);
        }
    }
}

TEST(Printing, SendsAPictureOfWhatIsTooCostlyToTakeApart) {
    // Sanitizers take five times as long.
    const SmallBounds ample({});
    // Grey, so that dots nobody painted can be told from those painted white.
    const Color paper{0xC0C0C0};
    const auto printStars = [&](int stars) {
        // They lie over each other and have many points, so that each crosses itself thousands of times.
        constexpr int points = 61;
        std::string content = "/H gs ";
        for (int star = 0; star < stars; ++star) {
            for (int i = 0; i < points; ++i) {
                // Each edge skips 30 of the 61 points and so runs nearly through the centre. As 61
                // is prime, the path visits all points before it closes, with 61 * 29 = 1769
                // crossings. The small turn per star, at most 0.99 of a step for 100 stars, keeps
                // any two from coinciding.
                const double angle = 2 * std::numbers::pi * (i * (points / 2) + 0.01 * star) / points;
                content +=
                    formatted("%.3f %.3f %c ", 50 + 45 * std::cos(angle), 50 + 45 * std::sin(angle), i ? 'l' : 'm');
            }
            // Each star is filled on its own, so the translucent layers add up instead of forming
            // one shape.
            content += "h f ";
        }
        const TestDoc doc(transparentPage(content));
        Sheet sheet;
        // The low byte is enough because the three components of the grey are equal.
        std::ranges::fill(sheet.pixels, uint8_t(paper.rgb));
        EXPECT_EQ(sheet.print(doc.page().get()), 0);
        return sheet;
    };
    // A hundred layers at half opacity leave nothing visible of the ground in the middle, hence
    // black.
    const Sheet sheet = printStars(100);
    EXPECT_EQ(sheet.at(50, 50), black);
    // Only a picture paints where the page is empty.
    EXPECT_EQ(sheet.at(2, 2), white);
    // A single star is still taken apart into regions, and the corner outside its radius of 45
    // keeps the colour of the paper.
    EXPECT_EQ(printStars(1).at(2, 2), paper);
}

// The first annotation has no flags and the second has 4, the print flag, so just the second may
// appear. QDDrawForPrinting is left out on purpose of the check: a page sent to a printer follows
// the rules of print without it.
TEST(Printing, FollowsTheAnnotationsRules) {
    const TestDoc doc(onePage("", "", {form("0 0 9 9 re f", "/BBox[0 0 9 9]")},
                              "/MediaBox[0 0 100 100]/Annots[<</Subtype/Square/Rect[0 0 9 9]/AP<</N 5 0 R>>>>"
                              "<</Subtype/Square/F 4/Rect[20 0 29 9]/AP<</N 5 0 R>>>>]"));
    Sheet sheet;
    EXPECT_EQ(sheet.print(doc.page().get(), QDDrawAnnots), 0);
    EXPECT_EQ(sheet.at(5, 5), white);
    EXPECT_EQ(sheet.at(25, 5), black);
}

TEST(Printing, RefusesWhatIsMissingAndStopsWhenAsked) {
    const TestDoc doc(onePage("0 0 9 9 re f 0 0 9 9 re f 0 0 9 9 re f 0 0 9 9 re f 0 0 9 9 re f"));
    const PagePtr page = doc.page();
    const QURealMatrix matrix{1, 0, 0, 1, 0, 0};
    Sheet sheet;
    EXPECT_RAISES(QUErrBadParameter, sheet.print(nullptr));
    // PostScript level 3 is asked of a context that is a bitmap.
    EXPECT_RAISES(QUErrBadParameter, sheet.print(page.get(), 0, 3));
    EXPECT_RAISES(error::PageRasterPort,
                  QDPageDrawContentsToPrinter(page.get(), nullptr, nullptr, false, &matrix, nullptr, nullptr, nullptr));
    // Asks to stop at the first opportunity; the print then returns -1, which is distinct from
    // success and from the errors above.
    const QDCancelProc stop = [](void*) -> QUBool { return true; };
    // This page is drawn before the host is asked, and then its regions go out.
    EXPECT_EQ(sheet.print(TestDoc(transparentPage("0 0 9 9 re f")).page().get(), 0, 0, stop), -1);
    // Stays in force to the end of the test, so it affects the last print and not the one before.
    const RacingClock clock;
    EXPECT_EQ(sheet.print(page.get(), 0, 0, stop), -1);
}

}  // namespace
}  // namespace nimbrel::test
