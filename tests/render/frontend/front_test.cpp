/*
 * Drives the drawing operations of the front end with a renderer that records instead of painting.
 * The operations update the graphics state and path and then call the renderer's virtual methods,
 * which turn the path into spans on a device of 40 by 40 pixels, note a letter and apply a pending
 * clip. The tests then read the spans, the letters and the state. Spans are kept for the last
 * paint, so they have to be read before the next one.
 */
#include "render/frontend/front.h"

#include <random>

#include "common/path_fixture.h"
#include "common/pdf_fixture.h"
#include "common/testing.h"
#include "raster/surfaces/surface.h"
#include "render/frontend/path_spans.h"
#include "render/frontend/shared_operations.h"

namespace nimbrel::test {
namespace {

constexpr int32_t size = 40;
constexpr FillRule nonZero = FillRule::NonZero;

/// Keeps the spans of the last paint, and a letter for each operation.
class RecordingRenderer : public YRipRenderer {
public:
    explicit RecordingRenderer(YRipDevice& target) : YRipRenderer(target, {}, nullptr) {}

    bool fill(FillRule rule) override {
        YRipFillToSpans(*this, rule, size, size, params.antialias, filled);
        return finishWith('f');
    }
    bool stroke() override {
        YRipStrokeToSpans(*this, size, size, params.antialias, stroked);
        return finishWith('S');
    }
    bool fillStroke(FillRule rule) override {
        YRipFillStrokeToSpans(*this, rule, size, size, params.antialias, filled, stroked);
        return finishWith('B');
    }
    // No spans are kept for a path that just clips; finishWith builds them from the pending rule.
    bool clip() override { return finishWith('n'); }

    bool shFill(QabObj) override { return true; }
    ImageHandle imageBegin(QabObj) override { return nullptr; }
    bool drawInlineImage(const QDImageAttrs&, ByteView, ByteView) override { return true; }
    void fillMonoBitmap(const GlyphBitmap&) override {}
    void fillGrayBitmap(const GlyphBitmap&, bool) override {}
    std::optional<PaintPattern> tilingPattern(const YRipPatternCellDesc&, QabObj, FormRunner) override { return {}; }
    YRipRenderer* beginGroup(const GroupDesc& desc) override { return YRipBeginFormInPlace(*this, desc); }
    void endGroup(YRipRenderer&) override { YRipEndFormInPlace(*this); }
    void setSoftMask(const SoftMaskDesc&, FormRunner) override {}

    YRipSpanList filled;
    YRipSpanList stroked;
    std::string calls;

private:
    bool finishWith(char call) {
        calls += call;
        // The clip is applied after the paint, so a path is not clipped by itself. Taking the rule
        // out by exchange makes it work once and leaves nothing for the next path.
        if (const auto clipRule = std::exchange(pendingClip, std::nullopt)) {
            YRipSpanList spans;
            YRipFillToSpans(*this, *clipRule, size, size, params.antialias, spans);
            YRipSetClipSpans(*this, std::move(spans));
        }
        return true;
    }
};

struct Front : testing::Test {
    // Without a clip the whole device can be painted, so its bounds stand in for the box.
    YRipIRect clipBox() const { return renderer.state.clip ? renderer.state.clip->bbox : device->bounds(); }

    // The reference is to the renderer's own list, which the next stroke replaces.
    const YRipSpanList& stroke(const char* path) {
        renderer.path = pathOf(path);
        YRipStroke(renderer);
        return renderer.stroked;
    }

    SurfacePtr device = YRipSurfaceCreateRGB24Owned(size, size);
    RecordingRenderer renderer{*device};
};

TEST_F(Front, AnInPlaceGroupIsUndoneByItsEnd) {
    // There is no matching save here, so this restore must leave the state usable.
    YRipGRestore(renderer);
    YRipBeginFormInPlace(renderer, {.matrix = FloatMatrix{2, 0, 0, 2, 3, 3}, .bbox = YRipRect{0, 10, 10, 0}});
    YRipSetCTM(renderer, {});
    // A matrix is set relative to the base matrix, which the group has replaced by its own.
    // Setting the identity therefore gives the group's matrix. The box from 0 to 10 lands on 3 to
    // 23, and with the last touched pixel it is 21 wide.
    EXPECT_EQ(YRipGetCTM(renderer), (FloatMatrix{2, 0, 0, 2, 3, 3}));
    EXPECT_EQ(clipBox(), YRipIRect::at(3, 3, 21, 21));
    YRipEndFormInPlace(renderer);
    EXPECT_FALSE(renderer.state.clip);
    EXPECT_EQ(YRipGetCTM(renderer), FloatMatrix{});
    EXPECT_EQ(YRipGetBaseMatrix(renderer), FloatMatrix{});
}

TEST_F(Front, SmallBoxesGrowByHalfAUnitOrHalfAPixel) {
    const YRipRect unitSquare{0, 1, 1, 0};
    YRipSetCTM(renderer, {10, 0, 0, 10, 10, 10});
    YRipSetInitialClip(renderer, {&unitSquare, 1});
    // The square covers 10 to 20 on the device. Half a unit is 5 pixels here, so the initial clip
    // runs from 5 to 25 and touches 21 pixels. The box clip below grows by half a pixel, to 9.5
    // and 20.5, and touches 12.
    EXPECT_EQ(clipBox(), YRipIRect::at(5, 5, 21, 21));
    clipToBox(renderer, unitSquare);
    EXPECT_EQ(clipBox(), YRipIRect::at(9, 9, 12, 12));
}

TEST_F(Front, APendingClipNeverReachesTheNextPath) {
    YRipSetClipRule(renderer, nonZero);
    // The path is empty, so no clip results, but the pending rule has to be dropped as well.
    // Otherwise the fill that follows would clip.
    YRipClip(renderer);
    includeRect(renderer, 0, 0, 9, 9);
    YRipFill(renderer, nonZero);
    EXPECT_FALSE(renderer.state.clip);

    // A fill paint without any visible separation leaves nothing to fill. The path still has to do
    // its clipping, so the fill is recorded as n, and the later fill and stroke as S alone.
    renderer.state.fillPaint.sepNone = true;
    includeRect(renderer, 0, 0, 9, 9);
    YRipSetClipRule(renderer, nonZero);
    YRipFill(renderer, nonZero);
    EXPECT_EQ(clipBox(), YRipIRect::at(0, 0, 10, 10));
    includeRect(renderer, 0, 0, 5, 5);
    YRipFillStroke(renderer, nonZero);
    EXPECT_EQ(renderer.calls, "fnS");
}

TEST_F(Front, ClippingTextCollectsItsGlyphs) {
    const auto showText = [this](TextMode mode, std::initializer_list<float> glyphs) {
        YRipTextBegin(renderer, mode);
        // With the identity the glyph positions are device pixels: a box from 1 to 4 gives the
        // span 1-5. Ending the text has to bring back the scale of 3.
        renderer.state.ctm = {};
        for (const float x : glyphs) {
            includeRect(renderer, x, 0.5F, 3, 0.2F);
            YRipPaintGlyphPath(renderer, nonZero);
            // The procedure of a glyph may show text in turn.
            YRipTextBegin(renderer, TextMode::Fill);
            YRipTextEnd(renderer);
        }
        YRipTextEnd(renderer);
    };
    YRipSetCTM(renderer, {3, 0, 0, 3});
    showText(TextMode::Invisible, {1});
    EXPECT_FALSE(renderer.state.clip);
    // The glyphs gather into one clip that takes effect when the text ends. If the first one
    // clipped at once, the second would vanish. The nested text inside the loop must not end the
    // gathering either.
    showText(TextMode::FillAndClip, {1, 11});
    EXPECT_EQ(textOf(*renderer.state.clip), "0:1-5 0:11-15");
    EXPECT_EQ(YRipGetCTM(renderer).a, 3);

    // After text that clips, an empty path still leaves the clip alone.
    YRipSetClipRule(renderer, nonZero);
    YRipClip(renderer);
    EXPECT_FALSE(renderer.state.clip->empty());
    // Text that clips but has no glyphs leaves an empty clip, so nothing more can be painted. That
    // differs from clipping with an empty path, which changes nothing.
    showText(TextMode::ClipOnly, {});
    EXPECT_TRUE(renderer.state.clip->empty());
    EXPECT_EQ(renderer.calls, "nffnn");
}

TEST_F(Front, OpBuffersBuildPathsAndThinLongOnes) {
    // The expected path shows that a curve given by four numbers starts with the current point as
    // its first control point, here 5 5. The last two numbers, 3 and 1, add nothing to the path.
    const float operations[] = {6, 0, 0, 2, 3, 42, 9, 1, 5, 5, 4, 1, 2, 3, 4, 7, 3, 1};
    YRipAppendOpBuffer(renderer, operations);
    EXPECT_EQ(textOf(renderer.path), "0 0 m 2 0 l 2 3 l 0 3 l h 5 5 m 5 5 1 2 3 4 c h");
    EXPECT_EQ(renderer.pendingClip, FillRule::EvenOdd);

    std::vector<float> polyline;
    for (int point = 0; point < 99; ++point) polyline.insert(polyline.end(), {2, point / 4.0F, 0});
    // The 99 points are a quarter of a unit apart. With a miter limit of 10 they are thinned to
    // 26, which fits the whole units 0 to 24 and the end at 24.5; with 11 they all stay. The end
    // point must survive in both cases.
    for (const auto& [miterLimit, points] : {std::pair(10.0F, 26U), std::pair(11.0F, 99U)}) {
        YRipPathFree(renderer.path);
        YRipSetMiterLimit(renderer, miterLimit);
        YRipAppendOpBuffer(renderer, polyline);
        EXPECT_EQ(renderer.path.elements.size(), points);
        EXPECT_EQ(renderer.path.elements.back().end.x, 24.5);
    }
}

TEST_F(Front, ThinRectanglesSnapToPixels) {
    struct Case {
        float x, width;
        int32_t left, right;
    };
    renderer.params.antialias = true;
    // A width of 0.4 becomes one full pixel, although 9.8 to 10.2 touches two. A width of 2 is
    // rounded to the nearer edge: 9.3 goes to 9 and 9.7 to 10. A width of 3 is no longer thin and
    // covers the pixels it touches, 9 to 12.
    for (const Case c : {Case{9.8F, 0.4F, 9, 10}, {9.3F, 2, 9, 11}, {9.7F, 2, 10, 12}, {9, 3, 9, 13}}) {
        includeRect(renderer, c.x, 0.5F, c.width, 9);
        YRipFill(renderer, nonZero);
        EXPECT_EQ(textOf(renderer.filled), textOf(spansOfRect({c.left, 10, c.right, 0})));
    }
    renderer.params.exactAntialias = true;
    includeRect(renderer, 9.8F, 0.5F, 0.4F, 9);
    YRipFill(renderer, nonZero);
    // Exact smoothing does not snap, so pixel 10 gets partial coverage where the same box above
    // filled pixel 9 completely.
    EXPECT_EQ(coverageAt(renderer.filled, 10, 5), 64);
}

TEST_F(Front, ThinLinesFollowTheSmoothingOptions) {
    const char* upright = "5.4 0 m 5.4 30 l";
    const char* slanted = "5.4 0 m 5.41 30 l";
    YRipSetLineWidth(renderer, 1.4F);
    EXPECT_EQ(stroke(slanted).bbox.width(), 1);

    YRipSetLineWidth(renderer, 0.1F);
    renderer.params.antialias = true;
    // A thin upright line fills its pixel completely, whereas a slight slant leaves it at 191.
    // Exact smoothing turns the same upright line down to 64.
    EXPECT_EQ(coverageAt(stroke(upright), 5, 9), 255);
    EXPECT_EQ(coverageAt(stroke(slanted), 5, 9), 191);
    renderer.params.exactAntialias = true;
    EXPECT_EQ(coverageAt(stroke(upright), 5, 9), 64);
    // The renderer may widen a thin line while stroking it, but the width in the state must stay
    // as it was set.
    EXPECT_EQ(renderer.state.lineWidth, 0.1F);
}

TEST_F(Front, AMiterTipShowsWhenItsPathIsOutside) {
    YRipSetLineWidth(renderer, 6);
    // The path ends at -5, but the miter reaches on. Half the width divided by the sine of half
    // the angle is 3 / 0.217, about 13.8, so the tip lies near 8.8 and covers x = 2. Skipping a
    // path by its points alone would lose it.
    EXPECT_GT(coverageAt(stroke("-50 10 m -5 20 l -50 30 l"), 2, 20), 0);
}

TEST_F(Front, TransferFunctionsComeSinglyOrInFours) {
    // The function runs from 1 down to 0 and so inverts. A single one applies to the other
    // components too, while in the array of four the second component keeps its value and the
    // third is inverted. The name /Default removes the table.
    const TestPdf pdf{"<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>", "[1 0 R /Identity 1 0 R 1 0 R]", "/Default"};
    YRipSetTransfer(renderer, pdf.obj(1));
    EXPECT_EQ((*renderer.state.transfer)[1][0], 255);
    YRipSetTransfer(renderer, pdf.obj(2));
    EXPECT_EQ((*renderer.state.transfer)[1][7], 7);
    EXPECT_EQ((*renderer.state.transfer)[2][255], 0);
    YRipSetTransfer(renderer, pdf.obj(3));
    EXPECT_FALSE(renderer.state.transfer);
}

TEST_F(Front, LimitingTheResolutionKeepsARotatedPageInShape) {
    device->xResolution = 600;
    device->yResolution = 1200;
    FloatMatrix matrix{0, 8, -8, 0, 8, 8};
    YRipLimitResolution(matrix, *device);
    // The horizontal resolution is halved and the vertical one quartered, both to 300. On a
    // rotated page the factors must follow the device's axes: c and e go from 8 to 4 in size, b
    // and f from 8 to 2.
    EXPECT_EQ(matrix, (FloatMatrix{0, 2, -4, 0, 4, 2}));
}

TEST_F(Front, HostileNumbersEndPromptlyAndStayOnTheDevice) {
    const float extremes[] = {0, 1e-30F, 1e-6F, -7, 32767, -4e4F, 1e9F, -1e9F, 1e20F, 3e38F, -3e38F, INFINITY, NAN};
    std::mt19937 random(5);
    const auto number = [&] {
        // One number in five is extreme, and the others lie between 0 and 39.9, on or near the
        // device. The fixed seed repeats a run, though compilers may evaluate arguments in a
        // different order and so draw different shapes.
        return random() % 5 == 0 ? extremes[random() % std::size(extremes)] : static_cast<float>(random() % 400) / 10;
    };
    for (int round = 0; round < 1500; ++round) {
        renderer.params.antialias = random() % 2;
        YRipSetCTM(renderer,
                   random() % 4 ? FloatMatrix{} : FloatMatrix{number(), number(), number(), number(), number()});
        YRipSetLineWidth(renderer, number());
        YRipSetMiterLimit(renderer, number());
        YRipSetLineCap(renderer, LineCap{round % 3});
        // Dividing by 3 first makes caps and joins run through their nine combinations; round 5,
        // for example, has cap 2 and join 1.
        YRipSetLineJoin(renderer, LineJoin{round / 3 % 3});
        const float dash[] = {number(), number(), number()};
        YRipSetDash(renderer, std::span(dash).first(random() % 4), number());
        YRipMoveTo(renderer, number(), number());
        YRipCurveTo(renderer, number(), number(), number(), number(), number(), number());
        YRipLineTo(renderer, number(), number());
        if (round % 2) YRipClosePath(renderer);
        YRipFillStroke(renderer, nonZero);
        // Spans that left the device would make a back end write outside its memory, so this has
        // to hold whatever the numbers were. The assertion stops at the first round that fails.
        ASSERT_TRUE(YRipBoxContains(device->bounds(), YRipIRectUnion(renderer.filled.bbox, renderer.stroked.bbox)));
    }
}

}  // namespace
}  // namespace nimbrel::test
