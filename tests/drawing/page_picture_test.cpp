// What a host's draw shows of the page, and how long the page's picture is kept.
#include <nimbrel/annotations.h>
#include <nimbrel/optional_content.h>
#include <nimbrel/pages.h>
#include <nimbrel/preferences.h>

#include "common/racing_clock.h"
#include "drawing/canvas.h"

namespace nimbrel::test {
namespace {

const std::string font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

/// A page in blue, with an I that is only there to be selected, as on a scanned page.
Objects scannedPage() { return onePage("0 0 1 rg 0 0 100 100 re f BT 3 Tr/F 100 Tf 36 10 Td(I)Tj ET", font); }

void highlight(Canvas& canvas) {
    // Clears blue, fills red and leaves green, so a blue page turns red. Stepping by 3 needs rows
    // without padding.
    for (size_t i = 0; i < canvas.pixels.size(); i += 3) canvas.pixels[i] = 0, canvas.pixels[i + 2] = 0xFF;
}

TEST(PagePicture, IsTheMemoryDrawOfThePage) {
    const TestDoc doc(onePage("1 0 0 rg 10 10 m 90 30 l 20 80 l f BT/F 30 Tf 10 50 Td(Text)Tj ET", font, {},
                              "/MediaBox[0 0 100 100]/Annots[<</Subtype/Square/Rect[60 60 90 90]/AP<</N 5 0 R>>>>]"));
    // The page lies somewhere on the device, magnified, and only a part of it is shown.
    Canvas canvas(doc, {rectOf(20, 20, 80, 100)});
    // The scale of 2 doubles the 60 by 80 units shown to 120 by 160 pixels. The offset does not
    // appear in the expected matrix below: page point 20, 20 lands on pixel 2 * 20 - 40 = 0.
    canvas.pageMatrix = {2, 0, 0, 2, -30, 70};
    canvas.resize(120, 160);
    canvas.draw();

    const QURealMatrix matrix{2, 0, 0, 2, -40, -40};
    Bytes drawn(canvas.pixels.size(), 0xFF);
    QDPageDrawContentsToMemoryExV3(canvas.page.get(), &matrix, QDDrawAnnots, nullptr, 0, &canvas.desc, drawn.data(),
                                   nullptr, nullptr);
    EXPECT_EQ(canvas.pixels, drawn);
    // Pixel 60, 20 is page point 50, 30 inside the triangle, so two blank bitmaps would not pass.
    EXPECT_NE(canvas.at(60, 20), white);
}

TEST(PagePicture, CoversTheHostsDrawingWithInvisibleText) {
    const TestDoc doc(scannedPage());
    Canvas canvas(doc);
    canvas.draw([&](VyrDrawContext) {
        EXPECT_EQ(canvas.at(50, 50), blue);
        highlight(canvas);
    });
    EXPECT_EQ(canvas.at(50, 50), blue);
    EXPECT_EQ(canvas.at(20, 50), red);
}

TEST(PagePicture, CoversTheHostsDrawingWithWhatFollowsAForm) {
    // What another form calls by the same name is not meant.
    const TestDoc doc(
        onePage("0 0 1 rg 0 0 50 50 re f /X Do /Y Do", "/XObject<</X 5 0 R/Y 6 0 R>>",
                {form("0 0 100 100 re f"), form("/X Do", "/BBox[0 0 100 100]/Resources<</XObject<</X 7 0 R>>>>"),
                 form("0 1 0 rg 50 0 50 50 re f")}));
    Canvas canvas(doc);
    // Picks the form at which the page is split. What precedes X is there when the body runs, and
    // what follows it comes at the end. X itself would fill the whole square, so white at 10, 70
    // shows that it is left out.
    canvas.form = atomOf("X");
    canvas.draw([&](VyrDrawContext) {
        EXPECT_EQ(canvas.at(10, 10), blue);
        EXPECT_EQ(canvas.at(10, 70), white);
        highlight(canvas);
    });
    EXPECT_EQ(canvas.at(10, 10), red);
    // Green comes from Y, whose own resources use the name X for object 7. Taking that for the
    // chosen form would split the page in the wrong place.
    EXPECT_EQ(canvas.at(60, 10), green);
}

TEST(PagePicture, ShowsThePostersOfMovies) {
    const TestDoc doc(
        onePage("", "", {stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB", "abc")},
                "/MediaBox[0 0 100 100]"
                "/Annots[<</Subtype/Movie/Rect[0 0 100 100]/Movie<</Poster 5 0 R>>>>]"));
    Canvas canvas(doc);
    canvas.draw();
    // The poster's single pixel holds the letters abc, 61 62 63, and fills the annotation.
    EXPECT_EQ(canvas.at(50, 50), Color{0x616263});
}

TEST(PagePicture, IsCutToThePageAndToTheBitmap) {
    const TestDoc doc(scannedPage());
    struct Case {
        std::vector<QUFixedRect> rects;
        uint32_t width, height;
    };
    // No pixels are compared here: a case passes when its draw comes to an end. The sizes do not
    // fit the rectangles, which are far outside the page, at the ends of the number range, or
    // inverted.
    for (const Case& c : std::vector<Case>{
             {{rectOf(0, 0, 10, 10), rectOf(50, 50, 300, 20000)}, 40, 40},
             {{rectOf(0, 0, 10, 10), rectOf(-300, -20000, 50, 50)}, 40, 40},
             {{rectOf(90, 90, 100, 100), rectOf(-32768, -32768, 32767, 32767)}, 7, 3},
             {{rectOf(10, 10, 0, 0)}, 100, 100},
             {{rectOf(0, 0, 100, 100)}, 3, 300},
         }) {
        Canvas canvas(doc, c.rects);
        canvas.resize(c.width, c.height);
        canvas.draw([&](VyrDrawContext) { highlight(canvas); });
    }

    Canvas beyond(doc, {rectOf(50, 0, 150, 100)});
    beyond.draw();
    // Pixel 10 is page position 60, which would be blue if the page were shown.
    EXPECT_EQ(beyond.at(10, 50), white) << "a draw that reaches beyond the page has no background";
    Canvas narrow(doc);
    narrow.desc.pixelFormat = QDPixelsGray8;
    narrow.desc.stride = 100;
    narrow.pixels.assign(100 * 100, 7);
    narrow.draw();
    EXPECT_EQ(narrow.pixels, Bytes(100 * 100, 7)) << "a bitmap with narrower pixels is left alone";
}

/// Draws, and tells whether that has taken a new picture.
bool takesPicture(Canvas& canvas) {
    // Must start out empty, because a draw that reuses a kept picture is recognised by an image
    // that is still null.
    VyrPageImageInfo info{};
    VyrPageDrawEnd(canvas.begin(nullptr, &info));
    return info.image != nullptr;
}

TEST(PagePicture, IsKeptUntilThePageChanges) {
    const TestDoc doc(numberedPages(2));
    Canvas canvas(doc), other(doc);
    other.page = doc.page(1);
    const QUFixedRect box = rectOf(0, 0, 10, 10);
    QabObj annot = QDPageAddNewAnnot(canvas.page.get(), -1, atom::Square, &box);
    EXPECT_TRUE(takesPicture(canvas));
    EXPECT_TRUE(takesPicture(other));
    EXPECT_FALSE(takesPicture(canvas));

    // The order matters: the annotation is changed before it is removed, and the preference, which
    // belongs to no page, comes last, after the final look at the other canvas.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"annotation changed", [&] { QDAnnotSetRect(annot, &box); }},
        {"annotation removed", [&] { QDPageRemoveAnnot(canvas.page.get(), 0); }},
        {"contents changed", [&] { QDPageNotifyContentsDidChange(canvas.page.get()); }},
        {"contents replaced", [&] { QDPageAddQabContents(canvas.page.get(), doc.obj(6)); }},
        {"crop box changed", [&] { QDPageSetCropBox(canvas.page.get(), &box); }},
        {"released", [&] { VyrPageReleaseCache(canvas.page.get(), &canvas.pageMatrix, &canvas.pageRect); }},
        {"form chosen", [&] { canvas.form = atomOf("X"); }},
        {"colours replaced", [&] { QDSetPreference(QDPrefReplaceColors, 1); }},
    };
    for (const auto& [name, change] : changes) {
        // The other page must keep its picture through the changes made to the first one.
        EXPECT_FALSE(takesPicture(other)) << name;
        change();
        EXPECT_TRUE(takesPicture(canvas)) << name;
        EXPECT_FALSE(takesPicture(canvas)) << name;
    }
    // The preference would outlast this document, so it is set back.
    QDSetPreference(QDPrefReplaceColors, 0);
}

TEST(PagePicture, FollowsTheLayers) {
    const TestDoc doc(onePage("/OC/L BDC 0 0 1 rg 0 0 100 100 re f EMC", "/Properties<</L 5 0 R>>",
                              {"<</Type/OCG/Name(Layer)>>"}, "/MediaBox[0 0 100 100]",
                              "/OCProperties<</OCGs[5 0 R]/D<<>>>>"));
    Canvas canvas(doc);
    const auto shown = [&] {
        // Without the fill, blue from the previous draw would remain where nothing is drawn now.
        std::ranges::fill(canvas.pixels, 0xFF);
        canvas.draw();
        return canvas.at(50, 50);
    };
    EXPECT_EQ(shown(), blue);

    // The list of groups ends with a null, and the states stand beside it in the same order.
    const QDOCG groups[] = {QDOCGGetFromQabObj(doc.obj(5)), nullptr};
    const QUBool off = false;
    QDOCContextSetOCGStates(QDDocGetOCContext(doc), groups, &off);
    EXPECT_EQ(shown(), white);
    QDOCGDestroy(groups[0]);
    // Once the group is destroyed, its content is shown again in spite of the state set before.
    EXPECT_EQ(shown(), blue);
}

TEST(PagePicture, IsNotKeptWhenTheHostStopsIt) {
    const TestDoc doc(scannedPage());
    Canvas canvas(doc);
    VyrPageImageInfo info{};
    // Static, because the callback may not capture anything and so cannot reach a local variable.
    static void* asked;
    const auto stop = [](void* data) -> QUBool {
        asked = data;
        return true;
    };
    {
        const RacingClock clock;
        VyrPageDrawEnd(canvas.begin(stop, &info));
    }
    // The callback receives the address of the info structure as its data.
    EXPECT_EQ(asked, &info);
    // A new picture is needed, so the stopped one was not kept.
    EXPECT_TRUE(takesPicture(canvas));
}

TEST(PagePicture, OutlivesWhateverHappensDuringADraw) {
    auto doc = std::make_unique<TestDoc>(scannedPage());
    Canvas canvas(*doc);
    const std::function<void()> events[] = {
        [&] { QDPageNotifyContentsDidChange(canvas.page.get()); },
        [&] { VyrPageReleaseCache(canvas.page.get(), &canvas.pageMatrix, &canvas.pageRect); },
        [&] { VyrEditingFin(*doc); },
        [&] {
            // The page is let go before its document. This event has to be the last, because the
            // others use both.
            canvas.page.reset();
            doc.reset();
        },
    };
    for (const auto& event : events) {
        canvas.draw([&](VyrDrawContext) {
            highlight(canvas);
            event();
        });
        // The end of the draw still covers the highlight, though the kept picture, the bracket or
        // the document itself is gone. The pixels belong to the canvas and stay readable.
        EXPECT_EQ(canvas.at(50, 50), blue);
        // Opens the bracket again for the next round, as one of the events closes it.
        if (doc) VyrEditingBegin(*doc);
    }
}

TEST(PagePicture, NeedsAnEditingBracketAndUpdateRectangles) {
    const TestDoc doc;
    Canvas canvas(doc);
    VyrEditingFin(doc);
    EXPECT_RAISES(error::Internal, canvas.begin());
    canvas.page.reset();
    // Without a page nothing is raised, even though the bracket is closed. Missing rectangles are
    // refused even without a page, and without a document the result is null whatever else is
    // missing.
    canvas.draw();
    canvas.rects.clear();
    EXPECT_RAISES(error::BadParameter, canvas.begin());
    EXPECT_EQ(VyrPageDrawBegin(nullptr, nullptr, 0, nullptr, nullptr, nullptr, nullptr, 0, nullptr, nullptr, nullptr,
                               nullptr),
              nullptr);
}

}  // namespace
}  // namespace nimbrel::test
