// The choices of a draw that targets other than bitmaps and windows make.
#include "common/picture.h"
#include "content/page/memory_target.h"
#include "content/page/page_draw.h"
#include "content/page/transparency_scan.h"

namespace nimbrel::test {
namespace {

Picture drawRequested(const Objects& objects, DrawingRequest request) {
    const TestDoc doc(objects);
    const PagePtr page = doc.page();
    Picture picture(page.get());
    request.matrix = toMatrix(picture.matrix);
    request.options = picture.desc;
    EXPECT_TRUE(QDPageDrawCore(page.get(), *QDSurfaceFromBitmapDesc(picture.desc, picture.pixels.data()), request));
    return picture;
}

TEST(DrawRequest, PaintsOneSideOfANamedForm) {
    const Objects page = onePage("0 0 9 9 re f /X Do 20 0 9 9 re f", "/XObject<</X 5 0 R>>",
                                 {form("10 0 9 9 re f"), form("0 0 100 100 re f")},
                                 "/MediaBox[0 0 100 100]/Annots[<</Subtype/Square/Rect[30 0 39 9]/AP<</N 6 0 R>>>>]");
    const auto painted = [&](PassFilter::Kind kind) {
        const Picture picture = drawRequested(page, {.flags = QDDrawAnnots, .passFilter = {kind, atomOf("X")}});
        std::string marks;
        for (int x = 5; x < 40; x += 10) marks += picture.at(x, 5) == black ? 'x' : '-';
        return marks;
    };
    EXPECT_EQ(painted(PassFilter::Everything), "x-xx");
    EXPECT_EQ(painted(PassFilter::BeforeTarget), "x--x");
    EXPECT_EQ(painted(PassFilter::AfterTarget), "--xx");
}

TEST(DrawRequest, ApproximatesBlendingByHalfOpacity) {
    const Objects page = onePage("/M gs 1 0 0 rg 0 0 9 9 re f", "/ExtGState<</M<</BM/Multiply>>>>");
    EXPECT_EQ(drawRequested(page, {}).at(5, 5), red);
    EXPECT_EQ(drawRequested(page, {.approximateBlending = true}).at(5, 5), Color{0xFF8080});
}

TEST(DrawRequest, IgnoresTheOptionsForPrinters) {
    const Objects page =
        onePage("0 0 9.5 9 re f /Pattern cs/P scn 0 50 100 50 re f", "/Pattern<</P 5 0 R>>",
                {stream("/PatternType 1/PaintType 1/BBox[0 0 40 40]/XStep 40/YStep 40", "1 0 0 rg 0 0 20 40 re f")});
    const auto hasSharpEdge = [](const Picture& picture) {
        return picture.at(9, 5) == black || picture.at(9, 5) == white;
    };
    EXPECT_FALSE(hasSharpEdge(drawRequested(page, {})));
    PrinterDraw draw;
    const Picture printed = drawRequested(page, {.printer = &draw});
    EXPECT_TRUE(hasSharpEdge(printed));
    EXPECT_EQ(printed.at(50, 70), red);
}

TEST(DrawRequest, ShowsTheMoviesPosterUpright) {
    const auto page = [](int rotation) {
        return onePage("", "",
                       {stream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB"
                               "/Filter/ASCIIHexDecode",
                               "FF00000000FF>")},
                       formatted("/MediaBox[0 0 100 100]/Rotate %d", rotation) +
                           "/Annots[<</Subtype/Movie/Rect[0 0 100 100]/Movie<</Poster 5 0 R>>>>]");
    };
    EXPECT_EQ(drawRequested(page(0), {.flags = QDDrawAnnots}).at(10, 50), white);
    for (const int rotation : {0, 90, 180, 270}) {
        const Picture picture = drawRequested(page(rotation), {.flags = QDDrawAnnots, .moviePosters = true});
        EXPECT_EQ((std::vector{picture.at(10, 50), picture.at(90, 50)}), (std::vector{red, blue})) << rotation;
    }
}

TEST(ResourceScans, FindLargeImagesAndColourKeysInsideForms) {
    const TestDoc doc(onePage("", "/XObject<</X 5 0 R>>",
                              {form("", "/Resources<</XObject<</Self 5 0 R/I 6 0 R>>>>"),
                               stream("/Subtype/Image/Width 5000/Height 5000/Mask[0 0]", "")}));
    const PagePtr page = doc.page();
    EXPECT_FALSE(QDPageHasLargeImage(page.get(), {}));
    EXPECT_TRUE(QDPageHasLargeImage(page.get(), {0, 1.2f, -1, 0, 0, 0}));
    EXPECT_FALSE(QDPageUsesTransparency(page.get(), false, {}));
    EXPECT_TRUE(QDPageUsesTransparency(page.get(), false, {.colorKeyMasks = true}));
}

}  // namespace
}  // namespace nimbrel::test
