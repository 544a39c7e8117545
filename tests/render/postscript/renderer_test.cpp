// Pages as program text: run by Ghostscript, they look as on a raster device.
#include <functional>

#include "colour/colour_context.h"
#include "common/pdf_fixture.h"
#include "common/print_fixture.h"
#include "common/sample_data.h"
#include "raster/surfaces/surface.h"
#include "render/backends/renderer_factory.h"
#include "render/frontend/front.h"
#include "render/postscript/device.h"
#include "render/postscript/renderer.h"

namespace nimbrel::test {
namespace {

// Jobs are made at 72 dpi, so one unit is one pixel in both pictures and they can be compared by
// index.
constexpr int32_t side = 120;

/// Draws on any renderer, with a document for the objects that it needs.
using Scene = std::function<void(YRipRenderer&, const TestPdf&)>;

// Components run to 65535. The parameter named side hides the constant of that name within this
// function.
void setColor(YRipRenderer& renderer, const QCColorValue& rgb, PaintSide side = PaintSide::Fill) {
    YRipSetColor(renderer, QCColorContextGetRGBSpace(renderer.colorContext), rgb, side);
}

// The rectangle joins the current path, so whatever the path already holds is filled with it.
void fillRect(YRipRenderer& renderer, float x, float y, float width, float height) {
    includeRect(renderer, x, y, width, height);
    YRipFill(renderer, FillRule::NonZero);
}

/// The same scene as the cell of a pattern that fills the page.
Scene inCell(const Scene& scene) {
    return [scene](YRipRenderer& renderer, const TestPdf& pdf) {
        const auto draw = [&](YRipRenderer& cell) {
            scene(cell, pdf);
            return true;
        };
        // The steps equal the size of the cell, so a single cell covers the page and the result
        // should look the same as the scene drawn directly.
        YRipSetPatternPaint(renderer, {}, {PaintType::Colored, 1, {0, side, side, 0}, side, side, {}}, draw, nullptr,
                            {}, PaintSide::Fill);
        fillRect(renderer, 0, 0, side, side);
    };
}

// Both squares run the same way round, so only the even-odd rule leaves the middle, from 40 to 80,
// empty. The non-zero rule would fill it.
void ring(YRipRenderer& renderer) {
    includeRect(renderer, 10, 10, 100, 100);
    includeRect(renderer, 40, 40, 40, 40);
}

// The inner scope destroys the renderer, then the device, then the colours, all before finish()
// closes the job. The renderer is built on the other two, so the order of the declarations
// matters.
std::string jobOf(const Scene& scene, const TestPdf& pdf, int32_t level) {
    PrintJob job(72, side, side);
    {
        QCColorContext colors;
        YRipPSDevice device(*job.context, level);
        const auto renderer = YRipPSRendererCreate(device, {.directDraw = true}, &colors, {});
        scene(*renderer, pdf);
    }
    return job.finish();
}

std::string rasterOf(const Scene& scene, const TestPdf& pdf) {
    std::string pixels(side * side * 3, '\xFF');
    QCColorContext colors;
    const SurfacePtr surface = YRipSurfaceCreateRGB24(pixels.data(), side, side, side * 3);
    const auto renderer = YRipRendererCreate(*surface, {.directDraw = true}, &colors, {});
    scene(*renderer, pdf);
    YRipRendererFinish(*renderer);
    // Rows are fetched one by one through the surface and packed without padding, which is the
    // layout that sample() computes its index for.
    std::string rows;
    for (int32_t y = 0; y < side; ++y) rows.append(reinterpret_cast<const char*>(surface->row(y)), side * 3);
    return rows;
}

// The cast keeps bytes above 127 from turning negative where char is signed, which would spoil the
// differences.
int sample(const std::string& picture, int32_t x, int32_t y, int32_t k) {
    return uint8_t(picture[size_t(3 * (y * side + x) + k)]);
}

/// The share of the pixels that differ, in percent. One that equals a neighbour in the other picture counts as equal,
/// since the two decide differently on the pixels of an edge.
double difference(const std::string& page, const std::string& raster) {
    int32_t different = 0;
    const auto isLike = [&](int32_t x, int32_t y, int32_t otherX, int32_t otherY) {
        for (int32_t k = 0; k < 3; ++k)
            if (std::abs(sample(page, x, y, k) - sample(raster, otherX, otherY, k)) > 12) return false;
        return true;
    };
    // The outermost pixels are left out so that the neighbours at -1 and +1 stay inside the
    // picture. The share is still taken of all 14400 pixels.
    for (int32_t y = 1; y < side - 1; ++y)
        for (int32_t x = 1; x < side - 1; ++x) {
            bool found = false;
            for (int32_t dy = -1; dy <= 1; ++dy)
                for (int32_t dx = -1; dx <= 1; ++dx) found = found || isLike(x, y, x + dx, y + dy);
            different += !found;
        }
    return 100.0 * different / (side * side);
}

// The raster picture is made once and serves as the reference for both levels. With the limit of
// 0.5 percent, 71 differing pixels pass and 72 fail.
void expectPrinted(const char* name, const Scene& scene, const Objects& objects = onePage("")) {
    const TestPdf pdf(objects);
    const std::string raster = rasterOf(scene, pdf);
    // A scene that draws nothing would match an empty page, so the reference itself must not be
    // all white.
    EXPECT_NE(raster, std::string(raster.size(), '\xFF')) << name;
    for (const int32_t level : {2, 3})
        EXPECT_LT(difference(printed(jobOf(scene, pdf, level), level, side, side), raster), 0.5)
            << name << ", level " << level;
}

TEST(PostScriptPage, ClipsFillsAndStrokes) {
    expectPrinted("nested clips", [](YRipRenderer& renderer, const TestPdf&) {
        YRipGSave(renderer);
        ring(renderer);
        // The clip rule only marks the path; the clip takes effect once the next painting call is
        // done with it. The ring is thus filled first and then limits what follows.
        YRipSetClipRule(renderer, FillRule::EvenOdd);
        setColor(renderer, {60000, 40000, 10000});
        YRipFill(renderer, FillRule::EvenOdd);
        YRipGSave(renderer);
        YRipMoveTo(renderer, 0, 0);
        YRipLineTo(renderer, 120, 0);
        YRipLineTo(renderer, 0, 120);
        YRipSetClipRule(renderer, FillRule::NonZero);
        // Ends the path without painting, so the triangle only narrows the clip. The next fill
        // covers the page but shows just where ring and triangle overlap.
        YRipClip(renderer);
        setColor(renderer, {0, 30000, 60000});
        fillRect(renderer, 0, 0, side, side);
        YRipGRestore(renderer);
        setColor(renderer, {0, 50000, 0});
        // The triangle is gone after the restore but the ring still clips, so this band runs from
        // x = 10 to 110 and not across the page.
        fillRect(renderer, 0, 90, side, 10);
        YRipGRestore(renderer);
        setColor(renderer, {50000, 0, 0});
        // This square lies in the hole of the ring and appears only if the outer restore has
        // really removed the ring's clip.
        fillRect(renderer, 50, 50, 10, 10);
    });
    expectPrinted("strokes", [](YRipRenderer& renderer, const TestPdf&) {
        setColor(renderer, {60000, 60000, 0});
        setColor(renderer, {0, 0, 50000}, PaintSide::Stroke);
        YRipSetLineWidth(renderer, 12);
        YRipSetLineJoin(renderer, LineJoin::Round);
        YRipGSave(renderer);
        // Halving y also squeezes the pen: the line of width 12 is 12 wide on the vertical edges
        // and 6 on the horizontal ones.
        YRipConcatCTM(renderer, {1, 0, 0, 0.5F, 0, 0});
        includeRect(renderer, 20, 20, 80, 160);
        // The stroke keeps its outer half.
        YRipSetClipRule(renderer, FillRule::NonZero);
        YRipFillStroke(renderer, FillRule::NonZero);
        // On the page this band lies at y = 50 to 60. The clip cuts it to x = 20 to 100, where it
        // covers the inner half of the stroke.
        fillRect(renderer, 0, 100, 200, 20);
        YRipGRestore(renderer);
        // The phase of 5 shortens the first dash to 15, so ink runs from 0 to 15 and again from 25
        // to 45.
        YRipSetDash(renderer, std::array{20.0F, 10.0F}, 5);
        YRipMoveTo(renderer, 0, 110);
        YRipLineTo(renderer, 120, 110);
        YRipStroke(renderer);
        YRipSetDash(renderer, {}, 0);
        // The negative width is deliberate input: page and raster have to agree on what it draws.
        YRipSetLineWidth(renderer, -12);
        YRipMoveTo(renderer, 110, 0);
        YRipLineTo(renderer, 110, 90);
        YRipStroke(renderer);
    });
    expectPrinted("content that is drawn large and scaled down", [](YRipRenderer& renderer, const TestPdf&) {
        // The fill runs from 12.3 to 73.8 in x. If the scale were written with six decimals it
        // would become 0.000012, and the right edge would move to 72.
        YRipConcatCTM(renderer, {0.0000123F, 0, 0, 0.0000123F, 0, 0});
        fillRect(renderer, 1e6F, 1e6F, 5e6F, 7e6F);
    });
}

/// The two kinds of tiling pattern, one of them with the other in its cell.
TEST(PostScriptPage, TilingPatterns) {
    // The colour passed along matters to uncoloured patterns, whose cells set none of their own.
    // Coloured cells choose theirs while they are drawn.
    const auto setPattern = [](YRipRenderer& renderer, PaintType type, float size, const FloatMatrix& matrix,
                               PaintSide where, FormRunner content) {
        const auto* rgb = QCColorContextGetRGBSpace(renderer.colorContext);
        YRipSetPatternPaint(renderer, {}, {type, 1, {0, size, size, 0}, size, size, matrix}, std::move(content), rgb,
                            {0, 40000, 0}, where);
    };
    // The dot sits off centre in its cell, so a mirrored or turned cell would show in the
    // comparison.
    const auto drawDot = [](YRipRenderer& cell) {
        fillRect(cell, 2, 2, 4, 5);
        return true;
    };
    // In a cell of 30, a red bar leaves a gap of 5 at its right, and below it the other pattern
    // repeats its dot three times across and twice down.
    const auto drawDots = [&](YRipRenderer& cell) {
        setColor(cell, {60000, 0, 0});
        fillRect(cell, 0, 0, 25, 10);
        setPattern(cell, PaintType::Uncolored, 10, {}, PaintSide::Fill, drawDot);
        fillRect(cell, 0, 10, 30, 20);
        return true;
    };
    expectPrinted("tiles", [&](YRipRenderer& renderer, const TestPdf&) {
        YRipConcatCTM(renderer, {1, 0, 0, 1, 5, 5});
        setPattern(renderer, PaintType::Uncolored, 12, {}, PaintSide::Fill, drawDot);
        fillRect(renderer, 0, 0, 110, 48);
        setPattern(renderer, PaintType::Colored, 30, {1, 0, 0, 1, 4, 0}, PaintSide::Stroke, drawDots);
        // At this width the stroke is a band from y = 55 to 105, large enough to show several
        // cells and clear of the fill above, which ends at 48.
        YRipSetLineWidth(renderer, 50);
        YRipMoveTo(renderer, 0, 80);
        YRipLineTo(renderer, 110, 80);
        YRipStroke(renderer);
    });
}

/// A printer would stop at some of these, and be busy for hours with the others.
TEST(PostScriptPage, PatternsAndShadingsThatHoldPrintersUp) {
    // The content object identifies the pattern; a null one gives nothing to recognise it by when
    // it is used again.
    const auto drawWith = [](YRipRenderer& renderer, QabObj content, float step, const FloatMatrix& matrix) {
        const auto fillCell = [](YRipRenderer& cell) {
            fillRect(cell, 0, 0, 20, 20);
            return true;
        };
        YRipSetPatternPaint(renderer, content, {PaintType::Colored, 1, {0, 20, 20, 0}, step, step, matrix}, fillCell,
                            nullptr, {}, PaintSide::Fill);
        fillRect(renderer, 10, 10, 100, 100);
    };
    // A cell of 20 with a step of 0.0001 puts about 200000 cells over each point in each
    // direction. All paint the same colour, so the right result is still a plain area.
    const Scene denseCells = [&](YRipRenderer& renderer, const TestPdf&) { drawWith(renderer, {}, 0.0001F, {}); };
    expectPrinted("cells in many layers", denseCells);

    const TestPdf pdf(onePage(""));
    const std::string job = jobOf(
        [&](YRipRenderer& renderer, const TestPdf&) {
            // The determinant is only 0.00001, so this matrix is almost singular. The next one
            // shrinks a cell of 20 to 0.00000002 units.
            drawWith(renderer, {}, 20, {1, 1, 1, 1.00001F, 0, 0});
            drawWith(renderer, {}, 20, {1e-9F, 0, 0, 1e-9F, 0, 0});
            // Object, step and matrix are the same three times over, so one definition can serve
            // all three fills.
            for (int i = 0; i < 3; ++i) drawWith(renderer, pdf.obj(1), 20, {});
            // Almost flattens the page, so the shading that follows must not be left to the
            // printer's own operator, as the check for shfill below demands.
            YRipSetCTM(renderer, {1, 0, 0, 0.00001F, 0, 0});
            YRipShFill(renderer, pdf.parse("<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 9 9]/Extend[true true]"
                                           "/Function<</FunctionType 2/Domain[0 1]/N 1>>>>"));
        },
        pdf, 3);
    EXPECT_EQ(job.find("defineresource"), job.rfind("defineresource")) << "a pattern in use is defined once";
    EXPECT_EQ(job.find("shfill"), std::string::npos);
    // No picture is compared here; the job only has to run through to its end without messages.
    printed(job, 3, side, side);
}

const std::string ramp = "<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 .2 1]/N 1>>";

TEST(PostScriptPage, Shadings) {
    // The text stops at the key /Function, so each entry adds its function and the closing
    // brackets. Only the start is extended, so the area past the end point stays unpainted.
    const std::string axial = "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[20 0 100 40]/Extend[true false]/Function";
    const std::string shadings[] = {
        axial + ramp + ">>",
        axial + "<</FunctionType 3/Domain[0 1]/Bounds[.4]/Encode[0 1 1 0]/Functions[" + ramp + ramp + "]>>>>",
        // These have no counterpart in a level 3 shading: an array of functions, and a calculator function.
        axial +
            "[<</FunctionType 2/Domain[0 1]/N 1>><</FunctionType 2/Domain[0 1]/N 2>><</FunctionType 2/Domain[0 1]"
            "/C0[1]/C1[0]/N 1>>]>>",
        "<</ShadingType 1/ColorSpace/DeviceRGB/Domain[0 1 0 1]/Matrix[90 10 0 80 10 10]/Function 5 0 R>>",
        "<</ShadingType 3/ColorSpace/DeviceRGB/Coords[40 60 10 70 60 40]/Function" + ramp + ">>",
        "<</ShadingType 2/ColorSpace[/CalRGB<</WhitePoint[.9505 1 1.089]/Gamma[2.2 2.2 2.2]/Matrix[.4124 .2126 .0193 "
        ".3576 .7152 .1192 .1805 .0722 .9505]>>]/Coords[0 0 120 0]/Function" +
            ramp + ">>",
        "<</ShadingType 2/ColorSpace[/Separation/Spot#28s /DeviceRGB 8 0 R]/Coords[0 0 120 0]/Function<</FunctionType 2"
        "/Domain[0 1]/N 1>>>>",
        "6 0 R",
        "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 120 0]/Function 7 0 R>>",
    };
    // The length is given because the data holds zero bytes, at which a plain literal would end.
    // The 18 bytes are three vertices of one flag, two coordinates and three components.
    const std::string triangles = std::string("\0\x10\x10\xFF\0\0\0\xF0\x20\0\xFF\0\0\x80\xE0\0\0\xFF", 18);
    // These objects get the numbers 5 to 8, which the shadings refer to, so their order must stay.
    // For inputs x and y, object 5 returns y, x and their mean; object 8 turns 0.75 into 0.25, 0
    // and 0.75.
    const Objects objects =
        onePage("", "",
                {stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1]", "{ exch 2 copy add 2 div }"),
                 stream("/ShadingType 4/ColorSpace/DeviceRGB/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8"
                        "/Decode[0 120 0 120 0 1 0 1 0 1]",
                        triangles),
                 stream("/FunctionType 0/Domain[0 1]/Range[0 1 0 1 0 1]/Size[3]/BitsPerSample 8",
                        std::string("\xFF\0\0\0\xFF\0\0\0\xFF", 9)),
                 stream("/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]",
                        "{ dup 0.5 gt { 1 exch sub } if dup 0 exch 1 exch sub }")});
    /// Draws with each shading in a square of its own.
    const auto forEachShading = [&](YRipRenderer& renderer, const TestPdf& pdf, auto draw) {
        int32_t index = 0;
        for (const std::string& text : shadings) {
            YRipGSave(renderer);
            const auto x = static_cast<float>(index % 3 * 40);
            // The index moves on here, after x has used it. Index 4, for example, gives the square
            // at 40, 40.
            const auto y = static_cast<float>(index++ / 3 * 40);
            YRipSetCTM(renderer, {1 / 3.0F, 0, 0, 1 / 3.0F, x, y});
            // The array around the text lets a dictionary and a bare reference such as 6 0 R be
            // parsed alike, and at() takes out the one element.
            draw(at(pdf.parse("[" + text + "]"), 0), YRipGetCTM(renderer));
            YRipGRestore(renderer);
        }
    };
    expectPrinted(
        "sh",
        [&](YRipRenderer& renderer, const TestPdf& pdf) {
            forEachShading(renderer, pdf, [&](QabObj shading, const FloatMatrix&) {
                includeRect(renderer, 5, 5, 90, 110);
                YRipSetClipRule(renderer, FillRule::NonZero);
                YRipClip(renderer);
                YRipShFill(renderer, shading);
            });
        },
        objects);
    const auto drawPatterns = [&](YRipRenderer& renderer, const TestPdf& pdf) {
        forEachShading(renderer, pdf, [&](QabObj shading, const FloatMatrix& place) {
            // The matrix of the square is handed over as the pattern's own, so that the shading's
            // coordinates shrink with the square.
            YRipSetShadingPattern(renderer, shading, place, PaintSide::Fill);
            ring(renderer);
            YRipFill(renderer, FillRule::EvenOdd);
            const uint8_t bits[] = {0xFF, 0x81, 0xFF};
            // The bitmap is placed in device pixels, not in the scaled units, hence the offsets
            // from the square's corner. At 16 to 24 and 18 to 21 it falls into the ring's hole,
            // which spans about 13 to 27.
            YRipFillMonoBitmap(renderer, {bits, 8, 3, int32_t(place.e) + 16, int32_t(place.f) + 18, 1});
        });
    };
    expectPrinted("patterns", drawPatterns, objects);
    expectPrinted("patterns in a pattern's cell", inCell(drawPatterns), objects);
}

/// These would stop the job, so they are sent as images.
TEST(PostScriptPage, ShadingsThatPrintersRefuse) {
    const std::string axial = "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 120 0]", gray = "/FunctionType 2/N 1";
    const std::string spot = "<</ShadingType 2/Coords[0 0 120 0]/Function<<" + gray +
                             "/Domain[0 1]>>/ColorSpace[/Separation/Spot/DeviceRGB ";
    // Each entry departs from a plain shading in its own way, such as an input range below zero, a
    // negative exponent or radius, or a Range for the wrong number of outputs. References from 5
    // on lead to the objects built below.
    const std::string shadings[] = {
        axial + "/Domain[-1 2]/Function" + ramp + ">>",
        axial + "/Function<<" + gray + "/C0[1 0 0]/C1[0 0 1]/Domain[0 1]/Range[0 1]>>>>",
        axial + "/Domain[-1 1]/Function<</FunctionType 2/N 1.5/Domain[-1 1]/C0[1 0 0]/C1[0 0 1]>>>>",
        axial + "/Function<</FunctionType 2/N -1/Domain[0 1]/C0[1 0 0]/C1[0 0 1]>>>>",
        axial + "/Function<</FunctionType 3/Domain[0 1]/Bounds[.4]/Encode[0 2 1 0]/Functions[" + ramp + ramp + "]>>>>",
        axial + "/Function 5 0 R>>",
        axial + "/Function 6 0 R>>",
        "<</ShadingType 3/ColorSpace/DeviceRGB/Coords[40 60 -10 70 60 40]/Function" + ramp + ">>",
        "<</ShadingType 2/ColorSpace[/CalRGB<</WhitePoint[.95 .9 1.09]>>]/Coords[0 0 120 0]/Function" + ramp + ">>",
        "7 0 R",
        spot + "8 0 R]>>",
        spot + "9 0 R]>>",
        spot + "10 0 R]>>",
        axial + "/Function 21 0 R>>",
        spot + "11 0 R]>>",
        spot + "12 0 R]>>",
        axial + "/Function<<" + gray + "/C0[1 0 0]/C1[0 0 1]/Domain[0 1]/Range[1 0 0 1 0 1]>>>>",
        axial + "/Function<<" + gray + "/C0[99999999999999999999 0 0]/C1[0 0 1]/Domain[0 1]>>>>",
        "22 0 R",
        "23 0 R",
        "24 0 R",
    };
    const std::string sampled = "/FunctionType 0/Domain[0 1]/Range[0 1 0 1 0 1]/Size[3]/BitsPerSample ";
    const std::string calculator = "/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]";
    // The streams are objects 5 to 12. Object 5 has 5 of the 9 bytes that three samples of three
    // components need. Object 8 leaves one value too many between 0.3 and 0.4: an input of 0.35
    // yields four results, 0.5 yields three. Object 11 divides by zero.
    Objects objects =
        onePage("", "",
                {stream(sampled + "8", std::string("\xFF\0\0\0\xFF", 5)), stream(sampled + "3", "\xE0\x70\x07\xFF"),
                 stream("/ShadingType 4/ColorSpace/DeviceRGB/BitsPerCoordinate 8/BitsPerComponent 7/BitsPerFlag 3"
                        "/Decode[0 120 0 120 0 1 0 1 0 1]",
                        std::string("\x01\x01\xFF\x80\0\x1E\x02\0\xFF\x80\x10\x1C\0\x7F\x80", 15)),
                 stream(calculator, "{ dup 0.3 gt 1 index 0.4 lt and { dup } if dup dup }"),
                 stream(calculator, "{ 1e300 pop dup dup }"), stream(calculator, "{ dup dup 2 1 cvi copy pop }"),
                 stream(calculator, "{ dup 0.5 exch dup 0 mul div }"), stream(calculator, "{ dup dup 0.5 gt }")});
    // Written out in full, functions that share their parts would fill the disk.
    std::string part = ramp;
    // Object 13 holds the ramp ten times and each later one refers ten times to the one before, so
    // object 21 stands for a billion ramps. The numbers must go on from the eight streams above.
    for (int number = 13; number < 22; ++number) {
        objects.push_back("<</FunctionType 3/Domain[0 1]/Bounds[.1 .2 .3 .4 .5 .6 .7 .8 .9]/Encode[" +
                          repeated(".5 .5 ", 10) + "]/Functions[" + repeated(part, 10) + "]>>");
        part = formatted("%d 0 R ", number);
    }
    // Meshes with a byte too many, too few vertices at the end, and an edge that continues nothing.
    const std::string triangle = std::string("\0\x10\x10\xFF\0\0\0\xF0\x20\0\xFF\0\0\x80\xE0\0\0\xFF", 18);
    // The vertices take 6 bytes each, so these meshes have 19, 30 and 24 bytes: three vertices and
    // a spare byte, five vertices, and a lone one with flag 1 before a full triangle. They become
    // objects 22 to 24.
    for (const std::string& data :
         {triangle + "\n", triangle + triangle.substr(0, 12), "\x01" + triangle.substr(1, 5) + triangle})
        objects.push_back(
            stream("/ShadingType 4/ColorSpace/DeviceRGB/BitsPerCoordinate 8/BitsPerComponent 8"
                   "/BitsPerFlag 8/Decode[0 120 0 120 0 1 0 1 0 1]",
                   data));
    const auto drawAll = [&](YRipRenderer& renderer, const TestPdf& pdf) {
        int32_t index = 0;
        for (const std::string& text : shadings) {
            YRipGSave(renderer);
            YRipSetCTM(renderer, {0.25F, 0, 0, 0.25F, float(index % 4 * 30), float(index / 4 * 30)});
            ++index;
            includeRect(renderer, 5, 5, 90, 110);
            YRipSetClipRule(renderer, FillRule::NonZero);
            YRipClip(renderer);
            YRipShFill(renderer, at(pdf.parse("[" + text + "]"), 0));
            YRipGRestore(renderer);
        }
    };
    expectPrinted("refused shadings", drawAll, objects);
    // Looking like the raster is not enough: the operator itself must be absent. It belongs to
    // level 3, so that is the level to search.
    EXPECT_EQ(jobOf(drawAll, TestPdf(objects), 3).find("shfill"), std::string::npos);
}

TEST(PostScriptPage, Images) {
    const std::string pixels = "/Type/XObject/Subtype/Image/Width 4/Height 3/BitsPerComponent 8";
    const std::string gray = std::string("\0\x40\x80\xC0\xFF\xC0\x80\x40\0\x40\x80\xC0", 12);
    // The streams are objects 5 to 10. The mask range 0 to 70 of object 6 hides the samples 0 and
    // 0x40, five of its twelve pixels. The palette in object 8 has 256 equal entries, so only the
    // mask gives object 7 a shape.
    const Objects objects = onePage(
        "", "",
        {stream(pixels + "/ColorSpace/DeviceGray", gray), stream(pixels + "/ColorSpace/DeviceGray/Mask[0 70]", gray),
         stream(pixels + "/ColorSpace[/Indexed/DeviceRGB 255 8 0 R]/Mask 9 0 R", gray),
         stream("", std::string(768, '\x55')),
         stream("/Type/XObject/Subtype/Image/ImageMask true/Width 3/Height 2", std::string("\x40\xA0")),
         stream("/Type/XObject/Subtype/Image/Width 2/Height 2/BitsPerComponent 2/ColorSpace/DeviceGray",
                std::string("\x10\xB0"))});
    const auto draw = [](YRipRenderer& renderer, const TestPdf& pdf, uint32_t number, const FloatMatrix& place) {
        YRipGSave(renderer);
        YRipConcatCTM(renderer, place);
        // The work is done in the loop's condition, which hands on data until the call returns
        // false. A null handle skips it.
        if (const ImageHandle image = YRipFrontImageBegin(renderer, pdf.obj(number)))
            while (YRipFrontImageData(renderer, *image)) {
            }
        YRipGRestore(renderer);
    };
    const auto drawAll = [&](YRipRenderer& renderer, const TestPdf& pdf) {
        setColor(renderer, {50000, 60000, 65535});
        // The tinted ground tells a masked pixel, where it shows through, from one that was
        // painted white.
        fillRect(renderer, 0, 0, side, side);
        draw(renderer, pdf, 5, {40, 0, 0, 30, 0, 0});
        // A quarter turn: the image's width runs down the page from y = 4 to 40, and its height
        // across it from x = 110 back to 62.
        draw(renderer, pdf, 6, {0, 36, -48, 0, 110, 4});
        draw(renderer, pdf, 7, {32, 0, 0, 33, 4, 70});
        draw(renderer, pdf, 10, {20, 0, 0, -20, 44, 100});
        setColor(renderer, {50000, 0, 0});
        draw(renderer, pdf, 9, {30, 0, 0, 30, 80, 80});
        // The same stencil as before, now painted with a shading, since a stencil takes whatever
        // fill paint is set when it is drawn.
        YRipSetShadingPattern(
            renderer, pdf.parse("<</ShadingType 2/ColorSpace/DeviceRGB/Coords[70 0 110 0]/Function" + ramp + ">>"), {},
            PaintSide::Fill);
        draw(renderer, pdf, 9, {30, 0, 0, 24, 80, 48});
    };
    expectPrinted("images", drawAll, objects);
    expectPrinted("images in a pattern's cell", inCell(drawAll), objects);
}

TEST(PostScriptPage, HiddenColoursLeaveNoRim) {
    std::string disc;
    // Pixels within 8 of the centre get 0xC0, the rest 0, which the mask range hides. If hidden
    // black were blended into the edge, a dark rim would appear around the disc.
    for (int i = 0; i < 20 * 20; ++i) disc += std::hypot(i % 20 - 9.5, i / 20 - 9.5) < 8 ? '\xC0' : '\0';
    const TestPdf pdf(onePage(
        "", "",
        {stream("/Subtype/Image/Width 20/Height 20/BitsPerComponent 8/ColorSpace/DeviceGray/Mask[0 0]", disc)}));
    const auto draw = [&](YRipRenderer& renderer, const TestPdf& objects) {
        // The slight turn and the fractions in the offset make the edges of samples fall between
        // the page's pixels, where blending would show.
        YRipConcatCTM(renderer, {90, 20, -20, 90, 25.3F, 3.7F});
        YRipFrontImageBegin(renderer, objects.obj(5));
    };
    for (const int32_t level : {2, 3})
        EXPECT_GE(uint8_t(std::ranges::min(printed(jobOf(draw, pdf, level), level, side, side), {},
                                           [](char c) { return uint8_t(c); })),
                  0xB0)
            << "level " << level;
}

/// In the way of level 2, the picture would be sent uncompressed.
TEST(PostScriptPage, CutPicturesWithFinerMasksAreMaskedNatively) {
    std::string samples, bits;
    for (int i = 0; i < 80 * 80; ++i) samples += char(i % 80 * 3);
    // A mask row has 15 bytes, so the three-byte pattern starts afresh in each row. Bands of 20
    // rows alternate between all clear and a repeat of 12 set, 8 clear and 4 set bits.
    for (int i = 0; i < 120 * 15; ++i) bits += i / 15 / 20 % 2 ? "\xFF\xF0\x0F"[i % 3] : '\0';
    const std::string image = "/Subtype/Image/ColorSpace/DeviceGray/BitsPerComponent ";
    const Objects objects = onePage("", "",
                                    {stream(image + "8/Width 80/Height 80/Mask 6 0 R", samples),
                                     stream(image + "1/ImageMask true/Width 120/Height 120", bits)});
    for (const FloatMatrix& place : {FloatMatrix{0, 112, -110, 0, 118, 4}, {90, 20, -20, 90, 25.3F, 3.7F}}) {
        const auto draw = [&](YRipRenderer& renderer, const TestPdf& pdf) {
            // The clip is set before the picture's matrix, so the rectangle is in page units and
            // cuts the picture on all sides in both placements.
            includeRect(renderer, 31, 27, 50, 61);
            YRipSetClipRule(renderer, FillRule::NonZero);
            YRipClip(renderer);
            YRipConcatCTM(renderer, place);
            const ImageHandle image = YRipFrontImageBegin(renderer, pdf.obj(5));
            while (image && YRipFrontImageData(renderer, *image)) continue;
        };
        expectPrinted("a cut picture", draw, objects);
        // Image type 3 carries the mask along with the samples at their own resolutions, here 120
        // against 80, so neither has to be resampled.
        EXPECT_NE(jobOf(draw, TestPdf(objects), 3).find("/ImageType 3"), std::string::npos);
    }
}

/// Names and functions of a file reach the printer, which must not run what they hold.
TEST(PostScriptPage, RunsNoProgramThatAFileBringsAlong) {
    // Object 5 has more tokens after its closing brace, and object 6 is the same function without
    // them.
    const Objects objects =
        onePage("", "",
                {stream("/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]", "{ dup dup } (hacked) = {"),
                 stream("/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]", "{ dup dup }")});
    const TestPdf pdf(objects);
    // In PDF names #29, #20 and #28 stand for a closing parenthesis, a space and an opening one.
    // Copied raw into a PostScript string, the first name would end it and have the printer write
    // to its console.
    for (const char* space : {"/a#29#20#28hacked#29#20=#20#28 /DeviceRGB 6 0 R", "/Spot /DeviceRGB 5 0 R"}) {
        const std::string text = jobOf(
            [&](YRipRenderer& renderer, const TestPdf&) {
                YRipShFill(renderer, pdf.parse("<</ShadingType 2/ColorSpace[/Separation" + std::string(space) +
                                               "]/Coords[0 0 120 0]/Function<</FunctionType 2/Domain[0 1]/N 1>>>>"));
            },
            pdf, 3);
        // The odd name comes with a proper function, so that shading may go out natively. The
        // plain name comes with object 5, whose text must not be passed on, so no shfill may
        // appear.
        const bool isHarmless = space[1] == 'a';
        EXPECT_EQ(text.find("shfill") != std::string::npos, isHarmless);
        const std::string page = printed(text, 3, side, side);  // expects an empty console
        EXPECT_NE(page, std::string(page.size(), '\xFF'));
    }
}

}  // namespace
}  // namespace nimbrel::test
