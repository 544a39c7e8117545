// What a printer gets of a page that uses transparency. tests/content/printing_test.cpp compares the results.
#include <algorithm>

#include "colour/colour_context.h"
#include "common/pdf_fixture.h"
#include "render/flatten/vector_renderers.h"
#include "render/frontend/front.h"
#include "support/format.h"

namespace nimbrel::test {
namespace {

/// Keeps a line for each thing that is drawn: its colour, and the box that it lies in.
class LoggingPrinter final : public VectorDevice {
public:
    explicit LoggingPrinter(double dotsPerInch) {
        width = height = 1000;
        xResolution = yResolution = dotsPerInch;
    }

    void save() override { ++depth; }
    void restore() override { --depth; }
    // A clip can be undone just by restoring, so it has to come after a save. The depth also lets
    // printed() check that the calls balance.
    void clipPath(const DevicePath&, DeviceFillRule) override { EXPECT_GT(depth, 0); }

    void fillPath(const DevicePath& path, DeviceFillRule, PackedPixel pixel) override {
        // The projections return whole points, of which one coordinate is used. Control points of
        // curves count towards the box as well, and the path must have at least one point.
        const auto [left, right] = std::ranges::minmax(path.points, {}, &DevicePoint::x);
        const auto [bottom, top] = std::ranges::minmax(path.points, {}, &DevicePoint::y);
        draw("fill", pixel, {int32_t(left.x), int32_t(top.y), int32_t(right.x), int32_t(bottom.y)});
    }
    void strokePath(const DevicePath&, const DevicePen&, PackedPixel) override { log += "stroke\n"; }
    void drawImage(const YRipIRect& target, const DeviceImage&, const DeviceMask*) override {
        // An image has no single colour, so 0 is passed and just the box in its line carries
        // meaning.
        draw("image", 0, target);
    }
    void drawStencil(const YRipIRect& target, const DeviceMask&, PackedPixel pixel) override {
        draw("stencil", pixel, target);
    }

    std::string log;
    int depth = 0;

private:
    void fillArea(const YRipIRect& area, PackedPixel pixel) override { draw("area", pixel, area); }

    void draw(const char* what, PackedPixel pixel, const YRipIRect& box) {
        const DeviceColor color = pixelToColor(pixel);
        // The log names the lower left corner and then the upper right one, whereas YRipIRect
        // lists left, top, right, bottom. Colours are cut to their high bytes.
        log += formatted("%s %02X%02X%02X %d,%d-%d,%d\n", what, highByte(color[0]), highByte(color[1]),
                         highByte(color[2]), box.left, box.bottom, box.right, box.top);
    }
};

struct Flattening : testing::Test {
    // Members are initialised in the order of their declaration, not of this list. create() uses
    // colors, printer, draw and isCancelled, so renderer has to stay declared after them.
    explicit Flattening(double dotsPerInch = 300, bool largeImages = false)
        : printer(dotsPerInch), draw{.largeImages = largeImages}, renderer(create()) {}

    // The callback captures nothing, so it can serve as a plain function pointer, and reads the
    // flag through cancelData. The renderer keeps the flag's address, so a test can cancel at a
    // later moment.
    std::unique_ptr<YRipRenderer> create() {
        return YRipVectorRendererCreate(printer,
                                        {.colorSpace = QCColorContextGetRGBSpace(&colors),
                                         .cancelProc = [](void* data) -> QUBool { return *static_cast<bool*>(data); },
                                         .cancelData = &isCancelled,
                                         .printerDraw = &draw},
                                        &colors, {});
    }

    void fill(float x, float y, float side, QCColorValue color, float opacity = 1) {
        renderer->state.fillPaint = {.color = color};
        renderer->state.fillAlpha = opacity;
        includeRect(*renderer, x, y, side, side);
        YRipFill(*renderer, FillRule::NonZero);
    }

    void showGlyph(int32_t x, int32_t y, QCColorValue color) {
        static constexpr uint8_t bits[] = {0xF0, 0x0F};
        renderer->state.fillPaint = {.color = color};
        renderer->state.fillAlpha = 1;
        YRipFillMonoBitmap(*renderer, {.bits = bits, .width = 8, .height = 2, .x = x, .y = y, .pitch = 1});
    }

    std::string printed() {
        // Finishing has to come before the log is read, because a renderer that flattens may hold
        // objects back until it knows what is painted over them.
        YRipRendererFinish(*renderer);
        EXPECT_EQ(printer.depth, 0);
        return printer.log;
    }

    QCColorContext colors;
    LoggingPrinter printer;
    PrinterDraw draw;
    bool isCancelled = false;
    std::unique_ptr<YRipRenderer> renderer;

    const QCColorValue red{fullComponent, 0, 0}, blue{0, 0, fullComponent}, black{0, 0, 0};
};

// The printer takes opaque pixels, so half-opaque blue is mixed beforehand: 800080 over the red
// square and 8080FF over white paper. The log shows bounding boxes, which is why the piece outside
// the overlap still reads as 40 to 100. The black square touches nothing and goes out unchanged.
TEST_F(Flattening, SendsFlatColoursAsShapes) {
    fill(0, 0, 60, red);
    fill(40, 40, 60, blue, 0.5F);
    fill(500, 0, 10, black);
    EXPECT_EQ(printed(),
              "fill FF0000 0,0-61,61\n"
              "fill 800080 40,40-60,60\n"
              "fill 8080FF 40,40-100,100\n"
              "fill 000000 500,0-511,11\n");
}

// The glyph at 10 is clear of the blue square and is sent in its own black. The one at 30 lies
// beneath it, so its pixels go out as 000080 and the rest of its box as 8080FF. The red glyph is
// painted later and keeps its colour.
TEST_F(Flattening, SendsGlyphsAsStencils) {
    showGlyph(10, 10, black);
    showGlyph(30, 10, black);
    fill(28, 0, 20, blue, 0.5F);
    showGlyph(30, 10, red);
    EXPECT_EQ(printed(),
              "stencil 000000 10,10-18,12\n"
              "fill 8080FF 28,0-48,20\n"
              "fill 8080FF 30,10-38,12\n"
              "stencil 000080 30,10-38,12\n"
              "stencil FF0000 30,10-38,12\n");
}

struct FlatteningAtHighResolution : Flattening {
    FlatteningAtHighResolution() : Flattening(600, /*largeImages=*/true) {}
};

// At 600 dots a scale of 2 gives 300. The odd positions 41 and 61 are not multiples of that scale,
// yet the shapes must keep them, so reduced resolution may not move the edges of flat colours.
TEST_F(FlatteningAtHighResolution, WorksAtAboutThreeHundredDots) {
    fill(0, 0, 61, red);
    fill(41, 41, 60, blue, 0.5F);
    EXPECT_EQ(YRipVectorRendererGetScaleDown(*renderer).x, 2);
    EXPECT_EQ(printed(),
              "fill FF0000 0,0-62,62\n"
              "fill 800080 41,41-61,61\n"
              "fill 8080FF 41,41-101,101\n");
}

TEST_F(Flattening, StopsWhenItIsCancelled) {
    fill(0, 0, 60, red);
    fill(100, 0, 60, red);
    // The flag is raised after both fills but before the renderer is finished, and the second
    // square no longer reaches the printer. Saves and restores must balance even then, as
    // printed() checks.
    isCancelled = true;
    EXPECT_EQ(printed(), "fill FF0000 0,0-61,61\n");
}

}  // namespace
}  // namespace nimbrel::test
