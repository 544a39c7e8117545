// The shapes, clips and images that a host draws, beside the same content of a page as pdftoppm draws it.
#include <nimbrel/content_elements.h>
#include <nimbrel/content_images.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/content_paths.h>
#include <nimbrel/preferences.h>

#include "drawing/canvas.h"
#include "edit/content.h"
#include "edit/element.h"
#include "edit/resources/colour_space.h"

namespace nimbrel::test {
namespace {

/// The state of the first element in a content of these operators.
class State {
public:
    // The rectangle appended to the operators gives the content an element that carries the state
    // they set. The operators must not paint anything themselves, or element 0 would be theirs.
    explicit State(std::string_view operators, std::string_view resources = "")
        : doc_(onePage(std::string(operators) + " 0 0 1 1 re f", resources)),
          page_(doc_.page()),
          content_(QDPageAcquireQDEContent(page_.get())) {
        QDEElementGetGState(QDEContentGetElem(content_, 0), &record, sizeof record);
    }
    // The body of a destructor runs before the members are destroyed, so page_ is still held when
    // its content is released.
    ~State() { QDPageReleaseQDEContent(page_.get()); }

    QDEGraphicState record{};

private:
    // The order of these members matters: page_ is made from doc_ and content_ from page_, and
    // they are destroyed the other way round.
    TestDoc doc_;
    PagePtr page_;
    QDEContent content_;
};

/// How many pixels of the canvas differ clearly from what pdftoppm makes of the page.
int differencesFromPdftoppm(const Canvas& canvas, const TestDoc& doc) {
    // At 72 dots per inch a point of the page becomes one pixel.
    const std::string expected = pixelsFrom("pdftoppm -r 72 " + doc.file().path(), canvas.pixels.size());
    int differences = 0;
    // Three bytes make a pixel, and the two images hold the colour components in opposite order:
    // byte i + 0 of the canvas is set against i + 2 of the other, i + 1 against i + 1. A component
    // has to be off by more than 100 of 255, so small differences in the smoothing of edges do not
    // count.
    for (size_t i = 0; i < canvas.pixels.size(); i += 3)
        for (size_t k = 0; k < 3; ++k)
            if (std::abs(int(canvas.pixels[i + k]) - int(uint8_t(expected[i + 2 - k]))) > 100) {
                ++differences;
                // A pixel counts once, however many of its components differ.
                break;
            }
    return differences;
}

/// Draws all elements of a page on white, each within its clip.
void drawElements(VyrDrawContext context, QDEContent content) {
    for (int32_t i = 0; i < QDEContentGetNumElems(content); ++i) {
        const QDEElement element = QDEContentGetElem(content, i);
        const QDEClip clip = QDEElementGetClip(element);
        // The clip belongs to this element alone. Without the reset after drawing, it would still
        // be in force for the next one.
        VyrSetClip(context, clip);
        if (QDEObjectGetType(element) == QDETypePath) VyrDrawPath(context, element);
        if (QDEObjectGetType(element) == QDETypeImage) VyrDrawImage(context, element, nullptr);
        VyrResetClip(context);
    }
}

TEST(Shapes, LookLikeTheSameContentOnAPage) {
    // In order: a rectangle filled and stroked, a triangle, a dashed line with round caps and
    // joins, a curve within a rectangular clip, a square within an even-odd clip, and a slanted
    // image. The matrix of the dashed line halves its measures too, so width 10 comes out as 5
    // points, and dashes of 30 and 20 as 15 and 10.
    const TestDoc doc(
        onePage("1 0 0 rg 0 0 1 RG 4 w 10 10 30 30 re B 0 1 0 rg 60 10 m 90 10 l 75 40 l h f "
                "q 0.5 0 0 0.5 0 0 cm 10 w 1 J 1 j [30 20] 5 d 10 110 m 60 190 l 90 110 l S Q "
                "q 50 50 50 50 re W n 0 0 0 1 k 50 50 m 100 50 120 100 50 100 c f Q "
                "q 60 60 20 20 re 65 65 10 10 re W* n 0.5 g 0 0 100 100 re f Q "
                "q 20 5 -5 20 72 45 cm /I Do Q",
                "/XObject<</I 5 0 R>>",
                {stream("/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode",
                        "FF000000FF000000FFFFFF00>"),
                 stream("/Subtype/Image/Width 1/Height 2/ImageMask true/Filter/ASCIIHexDecode", "0080>")}));
    Canvas canvas(doc);
    const QDEContent content = QDPageAcquireQDEContent(canvas.page.get());
    // The content was acquired before this and is drawn after it, so the elements are drawn
    // without the canvas's own hold on the page.
    canvas.page.reset();
    canvas.draw([&](VyrDrawContext context) { drawElements(context, content); });
    EXPECT_LE(differencesFromPdftoppm(canvas, doc), 100);
}

TEST(Shapes, AreFilledAndStrokedAsTheyAsk) {
    const TestDoc doc;
    const State state("1 0 0 rg 0 0 1 RG 6 w");
    const QUFixedRect rect = rectOf(20, 20, 80, 80);
    // A fresh canvas for each drawing keeps earlier paint out of the samples. Of these, (20, 50)
    // lies on the left edge of the rectangle, (50, 50) in its middle and (5, 5) outside.
    const auto drawn = [&](const auto& draw) {
        Canvas canvas(doc);
        canvas.draw(draw);
        return std::vector{canvas.at(20, 50), canvas.at(50, 50), canvas.at(5, 5)};
    };
    const uint32_t size = sizeof state.record;
    EXPECT_EQ(drawn([&](auto context) { VyrFillRect(context, &rect, &state.record, size); }),
              (std::vector{red, red, white}));
    // The line is 6 wide and centred on the edge, so it covers 17 to 23 across and colours the
    // first sample. The middle stays white because nothing is filled.
    EXPECT_EQ(drawn([&](auto context) { VyrDrawRect(context, &rect, &state.record, size, true); }),
              (std::vector{blue, white, white}));
    const QUFixedPoint from{0, 50 * QUFixedOne}, to{100 * QUFixedOne, 50 * QUFixedOne};
    EXPECT_EQ(drawn([&](auto context) { VyrDrawLine(context, &from, &to, &state.record); }),
              (std::vector{blue, blue, white}));

    // Two squares, one in the other, that run the same way round.
    const Owned<QDEPath, QDERelease> path(QDEPathCreate());
    // The squares span 10 to 90 and 30 to 70. The sample at (20, 50) is therefore inside the outer
    // one alone, and (50, 50) is inside both, where the winding number is 2: filled by the nonzero
    // rule, a hole by the even-odd rule.
    for (const int inset : {10, 30})
        QDEPathAddSegment(path.get(), QDERect, inset * QUFixedOne, inset * QUFixedOne, (100 - 2 * inset) * QUFixedOne,
                          (100 - 2 * inset) * QUFixedOne, 0, 0);
    const auto painted = [&](uint32_t paintOp) {
        QDEPathSetPaintOp(path.get(), paintOp);
        return drawn([&](auto context) { VyrDrawPath(context, path.get()); });
    };
    // This has to come before the path gets its state below.
    EXPECT_EQ(painted(QDEPathFill)[0], white) << "a path without a graphics state";
    QDEElementSetGState(path.get(), &state.record, size);
    EXPECT_EQ(painted(QDEPathFill), (std::vector{red, red, white}));
    // The strokes reach 3 to each side of the edges, so 7 to 13 and 27 to 33 on the left. They
    // miss the sample at 20, whose red thus comes from the fill.
    EXPECT_EQ(painted(QDEPathEvenOddFill | QDEPathStroke), (std::vector{red, white, white}));
    // With both fill bits set, the nonzero rule wins and the middle is filled.
    EXPECT_EQ(painted(QDEPathEvenOddFill | QDEPathFill), (std::vector{red, red, white}));
    // The strokes miss all three samples, so white everywhere shows that bit 8 adds no fill.
    EXPECT_EQ(painted(QDEPathStroke | 8), (std::vector{white, white, white}));
}

TEST(Shapes, TakeTheColoursOfEverySpace) {
    const TestDoc doc;
    const QUFixedRect rect = rectOf(0, 0, 100, 100);
    struct Case {
        std::string operators, resources;
        Color color;
    };
    // The function runs in a straight line from C0 to C1, so a tint of 1 gives C1, which is 0 0 1
    // or blue.
    const std::string tint = "<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[0 0 1]/N 1>>";
    // The CalRGB case has the primaries, in the columns of its matrix, and the white point of
    // sRGB. Its pure red must therefore arrive as the red of the device.
    for (const auto& [operators, resources, color] : std::vector<Case>{
             {"/S cs 1 scn", "/ColorSpace<</S[/Separation/Spot/DeviceRGB" + tint + "]>>", blue},
             {"/S cs 1 0 0 scn",
              "/ColorSpace<</S[/CalRGB<</WhitePoint[0.9505 1 1.089]/Gamma[2.2 2.2 2.2]"
              "/Matrix[0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 0.0722 0.9505]>>]>>",
              red},
         }) {
        const State state(operators, resources);
        Canvas canvas(doc);
        canvas.draw([&](VyrDrawContext context) { VyrFillRect(context, &rect, &state.record, sizeof state.record); });
        EXPECT_EQ(canvas.at(50, 50), color) << operators;
    }
}

TEST(Shapes, TurnToTheReadersInkAndPaper) {
    const TestDoc doc;
    const QUFixedRect rect = rectOf(0, 0, 100, 100);
    struct Case {
        uint32_t flags;
        std::string_view operators;
        Color color;
    };
    QDSetPreference(QDPrefReplaceColors, 1);
    // Preferences outlast a test, so this turns the replacement off again however the test ends.
    const ScopeExit restore([] { QDSetPreference(QDPrefReplaceColors, 0); });
    // Without the flag for paths the white stays. By threshold, near white turns to paper (green),
    // near black to ink (blue), and the grey between is kept. Without the threshold colours are
    // blended by lightness: red counts as 0.3, so green gets 0.3 * 255 = 0x4D and blue 0.7 * 255 =
    // 0xB3.
    for (const auto& [flags, operators, color] : std::vector<Case>{
             {0, "1 g", white},
             {QDReplacePathColors | QDReplaceByThreshold, "0.98 g", green},
             {QDReplacePathColors | QDReplaceByThreshold, "0.5 g", {0x808080}},
             {QDReplacePathColors | QDReplaceByThreshold, "0 g", blue},
             {QDReplacePathColors, "1 0 0 rg", {0x004DB3}},
         }) {
        const QDColorReplacement colors{{0, QUFixedOne, 0}, {0, 0, QUFixedOne}, flags};
        // The preference takes the address of the record, so colors has to live until the drawing
        // of this round is done.
        QDSetPreference(QDPrefColorReplacement, reinterpret_cast<int64_t>(&colors));
        const State state(operators);
        Canvas canvas(doc);
        canvas.page.reset();
        canvas.draw([&](VyrDrawContext context) { VyrFillRect(context, &rect, &state.record, sizeof state.record); });
        EXPECT_EQ(canvas.at(50, 50), color) << operators;
    }
}

}  // namespace
}  // namespace nimbrel::test
