// The back ends, driven through the front end.
#include <algorithm>
#include <vector>

#include "colour/colour_context.h"
#include "common/testing.h"
#include "raster/surfaces/surface.h"
#include "render/backends/renderer_factory.h"
#include "render/frontend/front.h"

namespace nimbrel::test {
namespace {

constexpr int32_t side = 120;
constexpr uint8_t paper = 200;
using Rgb = std::array<int, 3>;

// Canvas turns these values into flags. Direct is a memory surface with directDraw, Window has
// directDraw without memory, Band is memory without directDraw, and Surface is like Band with
// params.backdrop forced on. A new value has to be added to everyBackEnd as well, or the loops
// over it will miss it.
enum class BackEnd { Direct, Window, Band, Surface };
constexpr std::array everyBackEnd{BackEnd::Direct, BackEnd::Window, BackEnd::Band, BackEnd::Surface};

/// A renderer over a square of light gray paper.
struct Canvas {
    // A rectangle lists left, top, right and bottom, so the default clip is the whole square. The
    // caller's directDraw and antialias are overwritten here, while its backdrop and knockout get
    // through.
    explicit Canvas(BackEnd backEnd, std::vector<YRipRect> clips = {{0, side, side, 0}}, QDDrawParams params = {}) {
        surface->isMemory = backEnd != BackEnd::Window;
        params.directDraw = backEnd == BackEnd::Direct || backEnd == BackEnd::Window;
        params.backdrop = params.backdrop || backEnd == BackEnd::Surface;
        params.antialias = true;
        renderer = YRipRendererCreate(*surface, params, &colors, clips);
    }

    Rgb at(int32_t x, int32_t y) const {
        const uint8_t* pixel = surface->row(y) + 3 * x;
        return {pixel[0], pixel[1], pixel[2]};
    }

    // The order of these members matters. The surface is built on bytes.data(), so bytes has to
    // come first, and the renderer comes last so that it is destroyed while the surface, colours
    // and bytes still exist.
    std::vector<uint8_t> bytes = std::vector<uint8_t>(side * side * 3, paper);
    SurfacePtr surface = YRipSurfaceCreateRGB24(bytes.data(), side, side, side * 3);
    QCColorContext colors;
    std::unique_ptr<YRipRenderer> renderer;
};

void setColor(YRipRenderer& renderer, const QCColorValue& rgb) {
    YRipSetColor(renderer, QCColorContextGetRGBSpace(renderer.colorContext), rgb, PaintSide::Fill);
}

void fillRect(YRipRenderer& renderer, float x, float y, float width, float height) {
    includeRect(renderer, x, y, width, height);
    YRipFill(renderer, FillRule::NonZero);
}

void paintGlyph(YRipRenderer& renderer, int32_t x, int32_t y) {
    // Three of the four pixels are set: both in the first row and the left one in the second. A
    // glyph at (80, 80) therefore leaves (81, 81) unpainted, which the soft mask test relies on.
    static constexpr std::array<uint8_t, 2> bits{0xC0, 0x80};
    YRipFillMonoBitmap(renderer, {bits.data(), 2, 2, x, y, 1});
}

void setPattern(YRipRenderer& renderer, const YRipPatternCellDesc& desc, const FormRunner& content) {
    const auto* rgb = QCColorContextGetRGBSpace(renderer.colorContext);
    // The green is handed over for both paint types, but it shows for Uncolored cells, whereas
    // Colored cells show the red that drawRedDot sets itself. Tests tell the two apart by looking
    // at a single channel.
    const QCColorValue green{0, 65535, 0};
    YRipSetPatternPaint(renderer, {}, desc, content, rgb, green, PaintSide::Fill);
}

bool drawRedDot(YRipRenderer& cell) {
    setColor(cell, {65535, 0, 0});
    fillRect(cell, 2.5, 2.5, 4, 4);
    return true;
}

void drawScene(YRipRenderer& renderer) {
    // An opaque white page comes first because the back ends start differently: Direct draws on
    // the gray paper, while Band without a backdrop begins with white. Without this fill they
    // could not agree.
    setColor(renderer, {65535, 65535, 65535});
    fillRect(renderer, 0, 0, side, side);
    YRipMoveTo(renderer, 5, 5);
    YRipCurveTo(renderer, 200, 0, 120, 140, 10, 110);
    // The rule stays pending until the path has been painted by YRipFillStroke below. From then on
    // the curve clips the rest of the scene.
    YRipSetClipRule(renderer, FillRule::EvenOdd);
    setColor(renderer, {10000, 30000, 60000});
    YRipFillStroke(renderer, FillRule::NonZero);

    for (PaintType type : {PaintType::Colored, PaintType::Uncolored}) {
        setPattern(renderer, {type, 1, {0, 10, 10, 0}, 12, 12, {}}, drawRedDot);
        fillRect(renderer, 0, type == PaintType::Colored ? 10 : 60, side, 40);
    }
    std::array<uint8_t, 256> ramp;
    std::ranges::generate(ramp, [value = 0]() mutable { return uint8_t(value++); });
    // Bitmaps are placed in device coordinates, unlike paths, which go through the matrix. Adding
    // the matrix's offset keeps them on the same spot of the page when a band has moved the origin
    // to the corner of its clip.
    const auto x = int32_t(YRipGetCTM(renderer).e);
    const auto y = int32_t(YRipGetCTM(renderer).f);
    YRipFillGrayBitmap(renderer, {ramp.data(), 16, 16, x + 40, y + 60, 16}, false);
    setColor(renderer, {0, 0, 0});
    // This ramp runs from -4 to 12 across and from 8 to 24 upwards, so the clip at 7.5 and 9.5
    // cuts into it on two sides. It checks that the first columns and rows of a bitmap are skipped
    // correctly.
    YRipFillGrayBitmap(renderer, {ramp.data(), 16, 16, x - 4, y + 8, 16}, false);
    paintGlyph(renderer, x + 70, y + 55);
    YRipRendererFinish(renderer);
}

int largestDifference(const Canvas& a, const Canvas& b) {
    int largest = 0;
    // The bytes are promoted to int before the subtraction, so 3 - 200 gives -197 and counts as
    // 197 instead of wrapping. Pixels outside the clip are compared too, which catches stray
    // writes.
    for (size_t i = 0; i < a.bytes.size(); ++i) largest = std::max(largest, std::abs(a.bytes[i] - b.bytes[i]));
    return largest;
}

TEST(BackEnds, AgreeOnAnOpaqueScene) {
    // The clip's corner is not the device's, so the back ends with a band work in shifted coordinates.
    const std::vector<YRipRect> clips{{7.5, side, side, 9.5}};
    Canvas direct(BackEnd::Direct, clips);
    drawScene(*direct.renderer);
    // Cells repeat every 12 units and the dot covers 2.5 to 6.5 of a cell. Since 28 is 24 + 4 and
    // 76 is 72 + 4, both points lie in a dot: a red one in the Colored strip from 10 to 50, a
    // green one in the Uncolored strip from 60 to 100.
    EXPECT_NEAR(direct.at(28, 28)[0], 255, 1);
    EXPECT_NEAR(direct.at(28, 76)[1], 255, 1);
    for (BackEnd backEnd : everyBackEnd) {
        Canvas other(backEnd, clips);
        drawScene(*other.renderer);
        // Window has to match Direct byte for byte. The others may differ by up to 3 levels, which
        // leaves room for rounding when paint is composited.
        EXPECT_LE(largestDifference(direct, other), backEnd == BackEnd::Window ? 0 : 3) << int(backEnd);
    }
}

TEST(BackEnds, WithABandWriteOnlyTheClipRectangles) {
    for (BackEnd backEnd : {BackEnd::Window, BackEnd::Band})
        for (bool backdrop : {false, true}) {
            // The second rectangle reaches to 500 on a device 120 wide, so it has to be cut to the
            // device before anything is written.
            Canvas canvas(backEnd, {{10, 30, 30, 10}, {60, 90, 500, 70}}, {.backdrop = backdrop});
            fillRect(*canvas.renderer, 0, 0, 20, side);
            YRipRendererFinish(*canvas.renderer);
            EXPECT_EQ(canvas.at(15, 15), (Rgb{0, 0, 0}));
            // This point is inside the black fill but between the two clip rectangles, so the
            // paper has to survive even if the band spans both.
            EXPECT_EQ(canvas.at(15, 50)[0], paper);
            // Nothing is painted here, although the point lies in the second clip rectangle. With
            // a backdrop the band starts from the device's 200 and writes it back; without one it
            // starts from white and writes 255.
            EXPECT_EQ(canvas.at(side - 1, 80)[0], backdrop ? paper : 255);
            // A clip from -50 to -10 lies wholly to the left of the device. The factory then gives
            // no renderer at all, so callers have to expect null.
            EXPECT_EQ(Canvas(backEnd, {{-50, 30, -10, 10}}).renderer, nullptr);
        }
}

TEST(BandRenderer, FlushesOnlyWhatHasChanged) {
    Canvas canvas(BackEnd::Band);
    YRipRendererFlush(*canvas.renderer);
    // Repainting the bytes behind the renderer's back makes a needless write visible. If the
    // second flush sent the whole band again, the white in it would replace the paper at (100,
    // 100).
    std::ranges::fill(canvas.bytes, paper);
    fillRect(*canvas.renderer, 10, 10, 5, 5);
    YRipRendererFlush(*canvas.renderer);
    EXPECT_EQ(canvas.at(12, 12)[0], 0);
    EXPECT_EQ(canvas.at(100, 100)[0], paper);
}

TEST(Compositors, KnockOutAgainstTheDevicesPixels) {
    Canvas canvas(BackEnd::Surface, {}, {.knockout = true});
    YRipSetAlpha(*canvas.renderer, 0.5, PaintSide::Fill);
    // With knockout each fill replaces the one before, so black at half opacity leaves 200 / 2 =
    // 100. Ordinary compositing would go 200, 100, 50, 25.
    for (int i = 0; i < 3; ++i) fillRect(*canvas.renderer, 10, 10, 50, 50);
    YRipRendererFinish(*canvas.renderer);
    EXPECT_NEAR(canvas.at(20, 20)[0], paper / 2, 2);
}

TEST(MaskDevices, ReceiveCoverageWhateverTheColour) {
    for (bool directDraw : {true, false}) {
        std::vector<uint8_t> bytes(side * side);
        const SurfacePtr mask = YRipSurfaceCreateMask8(bytes.data(), side, side, side);
        QCColorContext colors;
        const auto renderer = YRipRendererCreate(*mask, {.directDraw = directDraw}, &colors, {});
        YRipSetAlpha(*renderer, 0.5, PaintSide::Fill);
        setPattern(*renderer, {PaintType::Colored, 1, {0, 10, 10, 0}, 10, 10, {}}, drawRedDot);
        fillRect(*renderer, 0, 0, 50, 50);
        YRipRendererFinish(*renderer);
        // Pixel 14 is 4 units into the second cell and so inside the dot, while pixel 19 is 9
        // units in and outside it. The opacity of 0.5 shows up as 127 without directDraw; with
        // directDraw the mask receives the full 255.
        EXPECT_NEAR(mask->row(14)[14], directDraw ? 255 : 127, 1);
        EXPECT_EQ(mask->row(19)[19], 0);
    }
}

TEST(SoftMasks, ServeManyGlyphsInAFewRunsAndReachBeyondTheirBox) {
    Canvas canvas(BackEnd::Band);
    YRipRenderer& renderer = *canvas.renderer;
    int runs = 0;
    // The mask's content is half gray inside the box, and the white backdrop makes the mask fully
    // open outside it. Black glyphs on white hence come out as 127 within 60 units and as 0
    // beyond.
    const SoftMaskDesc desc{.colorSpace = QCColorContextGetGraySpace(&canvas.colors),
                            .bbox = {0, 60, 60, 0},
                            .luminosity = true,
                            .backdrop = QCColorValue{65535}};
    YRipSetSoftMaskDict(renderer, desc, [&](YRipRenderer& mask) {
        ++runs;
        setColor(mask, {32768, 32768, 32768});
        fillRect(mask, 0, 0, side, side);
        return true;
    });

    // The first glyphs are drawn under a clip that ends while the mask stays.
    YRipGSave(renderer);
    clipToBox(renderer, {0, 20, 20, 0});
    // These glyphs need the mask just within 20 by 20 units. What was rendered for them cannot
    // serve the wider area that is used after the restore, so a second run is legitimate.
    for (int32_t x : {0, 4, 8}) paintGlyph(renderer, x, 0);
    YRipGRestore(renderer);
    // The glyphs form a grid two pixels apart, 60 to a row, from height 20 up to 118. The one at
    // (80, 80), for example, is number 30 * 60 + 40 = 1840.
    for (int32_t i = 0; i < 3000; ++i) paintGlyph(renderer, i % 60 * 2, 20 + i / 60 * 2);
    YRipRendererFinish(renderer);

    EXPECT_LE(runs, 3);
    EXPECT_NEAR(canvas.at(4, 0)[0], 127, 2);
    EXPECT_NEAR(canvas.at(40, 40)[0], 127, 2);
    EXPECT_EQ(canvas.at(80, 80)[0], 0);
    EXPECT_EQ(canvas.at(81, 81)[0], 255);
}

TEST(Patterns, ServeManyGlyphsInAFewRuns) {
    Canvas canvas(BackEnd::Band);
    int runs = 0;
    setPattern(*canvas.renderer, {PaintType::Colored, 1, {0, 10, 10, 0}, 10, 10, {}}, [&](YRipRenderer& cell) {
        ++runs;
        return drawRedDot(cell);
    });
    for (int32_t i = 0; i < 3600; ++i) paintGlyph(*canvas.renderer, i % 60 * 2, i / 60 * 2);
    YRipRendererFinish(*canvas.renderer);
    EXPECT_LE(runs, 10);
    // The glyph at 104 falls 4 units into its cell, on the dot. The one at 108 falls 8 units in,
    // where the cell is empty, so the white band shows through.
    EXPECT_EQ(canvas.at(104, 104), (Rgb{255, 0, 0}));
    EXPECT_EQ(canvas.at(108, 108), (Rgb{255, 255, 255}));
}

TEST(Patterns, WithCellsBeyondTheTargetStayInPlace) {
    // Only a part of the first cell is rendered; the second is too large to be repeated.
    for (const YRipRect box : {YRipRect{-200, 20, 300, -5}, YRipRect{-2000, 2000, 2000, -2000}})
        for (BackEnd backEnd : everyBackEnd) {
            SCOPED_TRACE(testing::Message() << box.left << " on " << int(backEnd));
            Canvas canvas(backEnd, {{20, side, side, 30}});
            const FloatMatrix placed{1, 0, 0, 1, 50, 60};
            setPattern(*canvas.renderer, {PaintType::Uncolored, 1, box, box.width(), box.height(), placed}, drawRedDot);
            // A group that begins elsewhere inherits the pattern.
            YRipRenderer* group =
                YRipBeginGroup(*canvas.renderer, {true, true, false, nullptr, {}, {{40, 110, 110, 45}}});
            fillRect(*group, 0, 0, side, side);
            YRipEndGroup(*canvas.renderer, group);
            YRipRendererFinish(*canvas.renderer);
            // The matrix puts the cell's origin at (50, 60), and the dot from 2.5 to 6.5 fills the
            // pixels it touches, 2 to 6. Offsets 1 and 7 lie just outside, so a shift by one pixel
            // is noticed. Green has no red in it, hence the test for 0.
            for (int32_t offset : {1, 2, 6, 7})
                EXPECT_EQ(canvas.at(50 + offset, 60 + offset)[0] == 0, offset == 2 || offset == 6) << offset;
        }
}

TEST(Patterns, WithDegenerateCellsEnd) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // Each cell upsets the tiling in its own way. Steps of 1e-6 would need 120 million repeats
    // along one side, a zero step does not advance, an empty box has nothing to show, huge boxes
    // cannot be held as bitmaps, a zero matrix has no inverse, and comparisons with NaN fail.
    const std::array<YRipPatternCellDesc, 7> cells{{
        {.box = {0, 10, 10, 0}, .xStep = 1e-6F, .yStep = 1e-6F},
        {.box = {0, 10, 10, 0}, .xStep = 0, .yStep = 0},
        {.box = {0, 0, 0, 0}, .xStep = 5, .yStep = 5},
        {.box = {-1e30F, 1e30F, 1e30F, -1e30F}, .xStep = 1, .yStep = 1},
        {.box = {0, 1e-4F, 1e9F, 0}, .xStep = 3, .yStep = 3},
        {.box = {0, 10, 10, 0}, .xStep = 10, .yStep = 10, .matrix = {0, 0, 0, 0, 0, 0}},
        {.box = {0, 10, 10, 0}, .xStep = 10, .yStep = 10, .matrix = {nan, 0, 0, 1, 1e30F, nan}},
    }};
    for (BackEnd backEnd : {BackEnd::Window, BackEnd::Band})
        for (const YRipPatternCellDesc& desc : cells) {
            Canvas canvas(backEnd);
            EXPECT_RAISES(0, setPattern(*canvas.renderer, desc, drawRedDot);
                          fillRect(*canvas.renderer, 0, 0, side, side));
        }
}

TEST(Nesting, EndsForAMaskThatSetsItself) {
    Canvas canvas(BackEnd::Band);
    int depth = 0;
    // The lambda refers to the variable that holds it, which is how the mask's content can set
    // itself as a mask again. It has no limit of its own, so the renderer has to end the
    // recursion, for instance by refusing a group.
    FormRunner content = [&](YRipRenderer& target) {
        ++depth;
        if (YRipRenderer* group = YRipBeginGroup(target, {.transparency = true, .isolated = true})) {
            YRipSetSoftMaskDict(*group, {.bbox = {0, 10, 10, 0}}, content);
            fillRect(*group, 0, 0, 10, 10);
            YRipEndGroup(target, group);
        }
        return true;
    };
    content(*canvas.renderer);
    EXPECT_LT(depth, 100);
}

}  // namespace
}  // namespace nimbrel::test
