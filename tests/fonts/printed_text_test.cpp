/*
 * Checks what becomes of text on its way to a printer: it should go out as characters where the
 * printer can draw them, as filled shapes elsewhere, and look as it does on the screen. Pages are
 * sent through print() to a context that counts its calls, to a bitmap or to a PostScript job.
 * What comes out is counted, reduced to Ink and compared with the screen with a little tolerance,
 * or read back as text. The first page of a job is announced with QDDrawStartsJob, and later pages
 * can go without it. The last test builds a TrueType file from outlines and has another program
 * read it.
 */
#include <nimbrel/pages.h>
#include <nimbrel/platform.h>

#include "common/print_fixture.h"
#include "common/sample_data.h"
#include "fonts/font_fixture.h"
#include "fonts/ink.h"
#include "fonts/print/truetype_outline.h"
#include "support/ownership.h"

namespace nimbrel::test {
namespace {

const std::string times = "<</Type/Font/Subtype/Type1/BaseFont/Times-Roman/Encoding/WinAnsiEncoding>>";

// The descriptor is given by its object number. The font is object 5 on the pages here, so the
// object after it is 6.
std::string embedded(std::string_view type, int descriptor) {
    return "<</Type/Font/Subtype/" + std::string(type) + "/BaseFont/Embedded/Encoding/WinAnsiEncoding/FontDescriptor " +
           std::to_string(descriptor) + " 0 R>>";
}

/// Counts what a page asks of a printer.
class CountingPrinter final : public DeviceContext {
public:
    // At 72 dots per inch a pixel is a unit of the page, and the device is exactly as large as the
    // page.
    CountingPrinter() { width = height = side, resolution = 72; }

    QUDeviceRect clipBox() const override { return {0, 0, side, side}; }
    void save() override {}
    void restore() override {}
    void clipPath(const DevicePath&, DeviceFillRule) override {}
    void fillRect(const QUDeviceRect&, Color) override {}
    void fillPath(const DevicePath&, DeviceFillRule, Color) override { ++shapes; }
    void strokePath(const DevicePath&, const DevicePen&, Color) override {}
    void drawImage(const QUDeviceRect&, const DeviceImage&, const DeviceMask*) override {}
    void drawStencil(const QUDeviceRect&, const DeviceMask&, Color) override {}
    void drawGlyphs(const DeviceFont& font, const std::array<double, 4>&, std::span<const DeviceGlyph> run,
                    Color) override {
        // Glyphs without an outline, such as spaces, do not count.
        for (const DeviceGlyph& glyph : run) glyphs += !font.outline(glyph.index).verbs.empty();
    }
    void readPixels(const QUDeviceRect&, uint8_t*, ptrdiff_t) const override {}

    int shapes = 0, glyphs = 0;
};

void print(QDPage page, DeviceContext& printer, uint32_t psLevel = 0, uint32_t flags = QDDrawStartsJob) {
    // Pages have y going up and devices have it going down: y = 0 lands on row 200 and y = 200 on
    // row 0.
    const QURealMatrix flipped{1, 0, 0, -1, 0, side};
    EXPECT_EQ(QDPageDrawContentsToPrinterEx(page, nullptr, &printer, false, &flipped, flags | QDDrawForPrinting,
                                            nullptr, psLevel, nullptr, nullptr),
              0);
}

/// The pixels of a page on a printer that is a bitmap.
Bytes sheetOf(QDPage page) {
    // Starts as white paper, since a page paints only its own marks. The context below draws
    // straight into this memory, so it must keep its size while the context exists.
    Bytes sheet(3 * side * side, 0xFF);
    const Owned<QUDeviceContext, QUDeviceContextDelete> bitmap(
        QUBitmapContextCreate(sheet.data(), side, side, 3 * side, 72, nullptr));
    print(page, *bitmap);
    return sheet;
}

/// The job of a page, with PostScript fonts for its text.
std::string jobOf(const Objects& objects) {
    // The document is declared before the job and so is still open when the job is finished.
    const TestDoc doc(objects);
    PrintJob job(72, side, side);
    print(doc.page().get(), *job.context, 3);
    return job.finish();
}

TEST(PrintedText, GoesOutAsTextWhereThePrinterCanDrawIt) {
    const std::string upright = "BT/F 20 Tf 20 20 Td(Hole)Tj ET";
    // All four letters of Hole go the same way. Text that is upright or turned by 90 degrees stays
    // text, while at 45 degrees it becomes shapes. Narrowing to 90 percent is still accepted, to
    // 80 percent no longer. Outlined text counts as neither, because the printer does not count
    // strokes.
    const struct {
        std::string contents;
        std::string font;
        int glyphs, shapes;
    } cases[] = {
        {upright, times, 4, 0},
        {"0 1 -1 0 100 20 cm " + upright, times, 4, 0},
        {"1 1 -1 1 100 20 cm " + upright, times, 0, 4},
        {"90 Tz " + upright, times, 4, 0},
        {"80 Tz " + upright, times, 0, 4},
        {"BT 1 Tr/F 20 Tf 20 20 Td(Hole)Tj ET", times, 0, 0},
        {upright, "<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>", 0, 4},
    };
    for (const auto& [contents, font, glyphs, shapes] : cases) {
        const TestDoc doc(textPage(contents, {font}));
        CountingPrinter printer;
        print(doc.page().get(), printer);
        EXPECT_EQ(printer.glyphs, glyphs) << contents << font;
        EXPECT_EQ(printer.shapes, shapes) << contents << font;
    }
}

TEST(PrintedText, LooksLikeTheScreen) {
    const std::string sans = readFile(resourceFont("LiberationSans-Regular.ttf"));
    // The same three letters as glyph numbers of Liberation Sans, which are 29 below the ASCII
    // codes: H is 48 - 1D = 2B in hexadecimal.
    const std::string latin = "(Hjk)", glyphNumbers = "<002B004D004E>";
    // One case for each way a font can reach the printer: standard, replaced, embedded as Type 1,
    // TrueType or CID font, and Type 3. The last has a glyph for H only, a mask of 64 x 64 bits,
    // thus 512 bytes or 1024 hexadecimal digits. Zero bits paint, so it is a solid square of half
    // the font size, 40 x 40 = 1600 pixels.
    const std::pair<std::string, Objects> cases[] = {
        {latin, {times}},
        {latin, {"<</Type/Font/Subtype/Type1/BaseFont/Unknown,Italic/FontDescriptor<</Flags 98/ItalicAngle -12>>>>"}},
        {latin, {embedded("Type1", 6), "<</Flags 32/FontFile 7 0 R>>", stream("", readFile(urwType1))}},
        {latin, {embedded("TrueType", 6), "<</Flags 32/FontFile2 7 0 R>>", stream("", sans)}},
        {glyphNumbers,
         {type0("/Encoding/Identity-H", "Identity", "/CIDToGIDMap/Identity/FontDescriptor 6 0 R"),
          "<</Flags 4/FontFile2 7 0 R>>", stream("", sans)}},
        {latin,
         {"<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 72/LastChar 72/Widths[1]"
          "/Encoding<</Differences[72/H]>>/CharProcs<</H 6 0 R>>>>",
          stream("", "1 0 0 0 1 1 d1 .5 0 0 .5 0 0 cm BI/W 64/H 64/IM true/F/AHx ID " + repeated("0", 1024) + ">EI")}},
    };
    for (const auto& [text, font] : cases) {
        const TestDoc doc(textPage("BT/F 80 Tf 10 80 Td" + text + "Tj ET", font));
        const PagePtr page = doc.page();
        const Ink screen(doc.get());
        const auto expectLikeScreen = [&](const Ink& paper, const char* printer) {
            // Two blank pages would agree, so there has to be enough ink to compare.
            EXPECT_GT(screen.count(), 500);
            // Counted both ways, because one direction finds ink that was added and the other ink
            // that is missing. A pixel of displacement is free, and strays may make up 2 percent:
            // 32 for 1600 pixels.
            EXPECT_LE(paper.strayFrom(screen, 1) + screen.strayFrom(paper, 1), screen.count() / 50)
                << printer << font[0];
        };

        expectLikeScreen(Ink(sheetOf(page.get())), "bitmap");
        for (const auto& [level, flags] :
             std::initializer_list<std::pair<int, uint32_t>>{{2, QDDrawStartsJob}, {3, 0}, {3, QDDrawSystemFonts}}) {
            // Every combination gets a job of its own, so no fonts from an earlier round can help.
            PrintJob job(72, side, side);
            print(page.get(), *job.context, level, flags);
            expectLikeScreen(Ink(asBytes(printed(job.finish(), level, side, side))), "PostScript");
        }
    }
}

/// The corner is translucent, so the page is taken apart for the printer.
Objects transparentPage(std::string_view contents) {
    // After the corner the state goes back to opaque black, so the contents start as on any other
    // page.
    return onePage("/H gs 1 0 0 rg 150 0 50 50 re f /N gs 0 g " + std::string(contents),
                   "/Font<</F 5 0 R>>/ExtGState<</H<</ca .3>>/N<</ca 1>>>>", {times}, "/MediaBox[0 0 200 200]");
}

TEST(PrintedText, StaysTextOnPagesWithTransparencyElsewhere) {
    const std::string line = "BT/F 20 Tf 20 120 Td(Hole)Tj ET";
    // The line stands clear of all transparency, then under a translucent area, and then is
    // translucent itself. It stays four glyphs in each case.
    for (const std::string& contents : {line, line + "/H gs 0 100 200 100 re f", "/H gs " + line}) {
        const TestDoc doc(transparentPage(contents));
        CountingPrinter printer;
        print(doc.page().get(), printer);
        EXPECT_EQ(printer.glyphs, 4) << contents;
    }

    // A line of text that runs into the translucent corner, and one that is too long for the page.
    const Objects page = transparentPage(
        "BT/F 60 Tf 80 10 Td(Hjk)Tj ET /H gs 1 0 0 rg 100 0 50 100 re f /N gs 0 g "
        "BT/F 60 Tf -20 120 Td(Hjkl Hjkl)Tj ET");
    // Ink looks at the red component only. The red areas are therefore not ink, while black
    // letters under them still are: 0.3 x 255 is about 77, below the limit of 128.
    const Ink screen(page);
    const auto expectLikeScreen = [&](const Ink& paper) {
        EXPECT_LE(paper.strayFrom(screen, 1) + screen.strayFrom(paper, 1), screen.count() / 50);
    };
    expectLikeScreen(Ink(asBytes(printed(jobOf(page), 3, side, side))));
    expectLikeScreen(Ink(sheetOf(TestDoc(page).page().get())));
}

TEST(PrintedText, ReachesAPostScriptPrinterAsCharacters) {
    // The codes of the second font are neither characters nor the glyph numbers of its program.
    std::string map(256, '\0');
    // Two bytes for each CID, high byte first. The CID of a character is its code less 1 and its
    // glyph number the code less 29: W is 57 in hexadecimal, so its CID is 56 and its glyph 3A.
    // The last entry written is at 251, within the 256 bytes.
    for (int code = ' '; code <= '~'; ++code) map[size_t(2 * (code - 1)) + 1] = char(code - 29);
    // The objects are numbered from 5 in this order, and the references between them depend on it:
    // 7 is the descriptor, 8 the ToUnicode CMap, 9 the map above and 10 the font program.
    const Objects fonts = {
        times,
        type0("/Encoding/Identity-H/ToUnicode 8 0 R", "Identity", "/FontDescriptor 7 0 R/CIDToGIDMap 9 0 R"),
        "<</Type/FontDescriptor/FontName/F/Flags 4/FontFile2 10 0 R>>",
        stream("",
               "1 begincodespacerange<0000><FFFF>endcodespacerange "
               "1 beginbfrange<001F><007D><0020>endbfrange"),
        stream("", map),
        stream("", readFile(resourceFont("LiberationSans-Regular.ttf")))};
    const TempFolder folder;
    for (const char* shown : {"/F 20 Tf 20 20 Td(Whole)", "/G 20 Tf 20 20 Td<00560067006E006B0064>"}) {
        const std::string job = jobOf(
            onePage("BT" + std::string(shown) + "Tj ET", "/Font<</F 5 0 R/G 6 0 R>>", fonts, "/MediaBox[0 0 200 200]"));
        // This device writes out the characters that a job shows. Text sent as shapes or as an
        // image would leave nothing to find.
        const std::string read =
            run("gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=txtwrite -o - " + folder.write("job.ps", job)).output;
        EXPECT_NE(read.find("Whole"), read.npos) << read;
    }
}

TEST(PrintedText, KeepsTheFontsOfDocumentsApartThatShareAJob) {
    const TestDoc first(textPage("BT/F 80 Tf 20 80 Td(H)Tj ET", {times}));
    // The font has the same dictionary and the same object number as in the first document, but
    // another letter is used. A job that told fonts apart by number alone would mix them up.
    const TestDoc second(textPage("BT/F 80 Tf 20 80 Td(i)Tj ET", {times}));
    PrintJob job(72, side, side);
    print(first.page().get(), *job.context, 3);
    job.turnPage();
    print(second.page().get(), *job.context, 3);
    job.turnPage();
    // Continues the job without announcing a new one, so the first document's font must still be
    // usable after the second one's page.
    print(first.page().get(), *job.context, 3, /*flags=*/0);
    const std::vector<std::string> sheets = printedPages(job.finish(), 3, 3, side, side);
    EXPECT_NE(sheets[0], sheets[1]);
    EXPECT_EQ(sheets[0], sheets[2]);
}

TEST(PrintedText, KeepsItsFontsInJobsThatPrintOneDocumentAtTheSameTime) {
    const TestDoc doc(textPage("BT/F 20 Tf 20 80 Td(Hole)Tj ET", {times}));
    PrintJob first(72, side, side), second(72, side, side);
    // The pages alternate: first page of both jobs, then second page of both. What the document's
    // fonts have already sent has to be kept for each job separately, or one would rely on glyphs
    // that only the other received.
    for (const uint32_t flags : {uint32_t(QDDrawStartsJob), 0U})
        for (PrintJob* job : {&first, &second}) {
            if (!flags) job->turnPage();
            print(doc.page().get(), *job->context, 3, flags);
        }
    const std::string text = first.finish();
    EXPECT_EQ(text, second.finish());
    // Equal jobs could still both have fallen back to pictures of the text, so that is ruled out
    // as well.
    EXPECT_EQ(text.find("image"), std::string::npos);
}

TEST(PrintedText, IsShownInPatternsThatAreTheFirstToUseAGlyph) {
    const std::string cell = stream(
        "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 100 100]/XStep 100/YStep 100"
        "/Resources<</Font<</F 5 0 R>>>>",
        "BT/F 80 Tf 20 20 Td(H)Tj ET");
    // The pattern fills the page before the line of text is shown, so its cell is the first to
    // need the H. The glyph must be there for the cell and for the line after it.
    const Objects page = onePage("/Pattern cs/P scn 0 0 200 200 re f BT/F 20 Tf 20 5 Td(H)Tj ET",
                                 "/Font<</F 5 0 R>>/Pattern<</P 6 0 R>>", {times, cell}, "/MediaBox[0 0 200 200]");
    const Ink screen(page), paper(asBytes(printed(jobOf(page), 3, side, side)));
    EXPECT_LE(paper.strayFrom(screen, 1) + screen.strayFrom(paper, 1), screen.count() / 50);
}

TEST(PrinterFonts, AreTrueTypeFilesThatOtherProgramsRead) {
    // The factor 0.5523 is the usual length of the handles, relative to the radius, with which a
    // cubic curve comes close to a quarter circle.
    constexpr double radius = 0.4, handle = radius * 0.5523;  // A circle of four curves.
    DevicePath circle;
    circle.moveTo({radius, 0});
    circle.curveTo({radius, handle}, {handle, radius}, {0, radius});
    circle.curveTo({-handle, radius}, {-radius, handle}, {-radius, 0});
    circle.curveTo({-radius, -handle}, {-handle, -radius}, {0, -radius});
    circle.curveTo({handle, -radius}, {radius, -handle}, {radius, 0});
    circle.close();

    QDTrueTypeBuilder builder(2);
    // The codes are added out of order, and both have to turn up in the finished character map.
    for (const uint16_t code : {u'O', u'A'}) {
        QDTrueTypeGlyph glyph = QDPathToTrueTypeGlyph(circle);
        glyph.code = code;
        glyph.advance = 900;
        EXPECT_NE(builder.add(glyph), 0);
    }
    const TempFolder folder;
    const std::string font = folder.write("circle.ttf", asText(builder.save(u"Circles")));
    // The library reads tables only on demand, so the loop asks for each one to find damage
    // anywhere, and wrong checksums raise an error. The area has a sign that depends on the
    // direction of the contour, hence abs. Dividing by 5000 and rounding hides the small error of
    // turning cubic curves into quadratic ones.
    const std::string script = folder.write("read.py", R"(
import sys
from fontTools.pens.areaPen import AreaPen
from fontTools.ttLib import TTFont
font = TTFont(sys.argv[1], checkChecksums=2)
for tag in font.keys(): font[tag]
pen = AreaPen()
font.getGlyphSet()[font.getBestCmap()[ord('A')]].draw(pen)
print(font['name'].getDebugName(4), font['maxp'].numGlyphs, sorted(font.getBestCmap()), round(abs(pen.value) / 5000))
)");
    // The last number is pi / 4 x 800 x 800 / 5000.
    EXPECT_EQ(run("/usr/bin/python3 " + script + " " + font + " 2>/dev/null").output, "Circles 6 [65, 79] 101\n");

    DevicePath dots;  // One more than a glyph can have contours.
    // Each move starts a contour, so this makes 32768. The glyph header stores their number as a
    // signed 16-bit value, which ends at 32767 and would turn negative.
    for (int i = 0; i <= INT16_MAX; ++i) dots.moveTo({0, 0});
    EXPECT_RAISES(error::NumberOutOfRange, QDPathToTrueTypeGlyph(dots));
}

}  // namespace
}  // namespace nimbrel::test
