/*
 * Draws small shadings, written as PDF text, into a 100 by 100 gray buffer and compares the pixels
 * with formulas. In the fixture, render() parses the objects, initialises the shading, records its
 * bounds and then draws; shows() and grayAt() afterwards read buffer and mask together, which
 * tells black from unpainted. The last test draws nothing and takes bounding boxes straight from
 * dictionaries.
 */
#include "colour/shadings/shading.h"
#include "common/small_bounds.h"

#include <functional>

#include "colour/shadings/shading_area.h"
#include "colour_fixture.h"
#include "raster/surfaces/bit_mask.h"
#include "raster/surfaces/pixel_buffer.h"

namespace nimbrel::test {
namespace {

constexpr int side = 100;
// Lies outside the grays from 0 to 1, so no tolerance used here confuses it with a painted pixel.
constexpr double unpainted = -1;
const std::string ramp = "/Function<</FunctionType 2/Domain[0 1]/N 1>>";

/// A mesh of bytes whose coordinates are pixels.
std::string mesh(int type, std::string_view data, std::string_view entries = "") {
    return stream(formatted("/ShadingType %d/ColorSpace/G/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8", type) +
                      "/Decode[0 255 0 255 0 1]" + std::string(entries),
                  data);
}

class Shading : public testing::Test {
protected:
    QCColorContext context;
    YRipPixelBuffer buffer;
    YRipBitMask mask;
    std::optional<YRipIRect> bounds;

    // The shading must be object 1, and a function given as 2 0 R the second object. When
    // initialisation fails, bounds keeps the value of the previous call.
    bool render(const Objects& objects, const FloatMatrix& matrix = {}) {
        const TestPdf pdf(objects);
        YRipPixelBufferInit(buffer, &context.grayRec, 1, side, side);
        YRipBitMaskInit(mask, side, side);
        const auto shading = YRipShadingFromDict(&context, pdf.obj(1), true);
        if (!YRipShadingInit(*shading)) return false;
        bounds = YRipShadingGetDeviceBounds(*shading, matrix);
        YRipShadingRender({&context}, &buffer, &mask, matrix, *shading);
        return true;
    }

    double grayAt(int x, int y) const {
        return mask.row(y)[x / 8] & 0x80 >> x % 8 ? buffer.row(y)[x] / 255.0 : unpainted;
    }

    /// Compares every pixel but those next to an edge with a formula.
    testing::AssertionResult shows(const std::function<double(double, double)>& formula,
                                   double tolerance = 0.015) const {
        for (int y = 0; y < side; ++y) {
            for (int x = 0; x < side; ++x) {
                const double expected = formula(x + 0.5, y + 0.5);
                bool isAtEdge = false;
                // Samples 1.1 pixels to either side of the centre. With an edge at x = 10, pixel 9
                // is skipped because 10.6 is painted and 9.5 is not, while pixel 8 is still
                // checked.
                for (const double dx : {-0.6, 0.5, 1.6})
                    for (const double dy : {-0.6, 0.5, 1.6})
                        isAtEdge |= std::abs(formula(x + dx, y + dy) - expected) > 0.2;
                if (!isAtEdge && std::abs(grayAt(x, y) - expected) > tolerance)
                    return testing::AssertionFailure() << x << "," << y << ": " << grayAt(x, y) << " for " << expected;
            }
        }
        return testing::AssertionSuccess();
    }
};

double within(double value, double low, double high) { return value >= low && value <= high ? value : unpainted; }

TEST_F(Shading, Axial) {
    const std::string axial = "<</ShadingType 2/ColorSpace/G" + ramp;
    // Projection on the axis gives ((x - 20) * 60 + (y - 20) * 60) / 7200, which is (x + y - 40) /
    // 120. The extended start holds this at 0; points past 1 stay unpainted.
    render({axial + "/Coords[20 20 80 80]/Extend[true false]>>"});
    EXPECT_TRUE(shows([](double x, double y) { return within(std::max((x + y - 40) / 120, 0.0), 0, 1); }));
    EXPECT_FALSE(bounds);

    // The matrix stretches an axis of 0.001 to 100 pixels, and the reversed Domain turns s into 1
    // - s.
    render({axial + "/Coords[0 0 0 0.001]/Domain[1 0]>>"}, {1e5, 0, 0, 1e5, 0, 0});
    EXPECT_TRUE(shows([](double, double y) { return 1 - y / side; }));

    render({axial + "/Coords[50 0 100 0]/Background[1]/BBox[10 10 90 60]>>"});
    EXPECT_TRUE(shows([](double x, double y) {
        return within(x, 10, 90) < 0 || within(y, 10, 60) < 0 ? unpainted : x < 50 ? 1 : x / 50 - 1;
    }));
    EXPECT_EQ(bounds, (YRipIRect{10, 60, 90, 10}));

    render({axial + "/Coords[5 5 5 5]/Extend[true true]>>"});
    EXPECT_TRUE(shows([](double, double) { return unpainted; }));
}

TEST_F(Shading, RadialShowsTheLastCircleThroughEachPoint) {
    // An extension towards a shrinking circle ends at radius 0 and stays bounded, as in the first
    // and third cases; towards a growing one it does not. In the last case the circles nearly
    // touch at x = 10, since 50 - 40 is almost 10.0001.
    const struct {
        double x0, r0, x1, r1;
        bool extendStart, extendEnd, isBounded;
    } cases[] = {
        {50, 0, 50, 40, true, false, true},       {45, 10, 55, 40, false, true, false},
        {50, 45, 40, 10, false, true, true},      {25, 15, 75, 15, false, false, true},
        {30, 8, 70, 20, true, true, false},       {30, 10, 60, 40, false, false, true},
        {10.0001, 0, 50, 40, false, true, false},
    };
    for (const auto& c : cases) {
        const std::string entries = formatted("/Coords[%g 50 %g %g 50 %g]/Extend[%s %s]", c.x0, c.r0, c.x1, c.r1,
                                              c.extendStart ? "true" : "false", c.extendEnd ? "true" : "false");
        render({"<</ShadingType 3/ColorSpace/G" + ramp + entries + ">>"});
        EXPECT_EQ(bounds.has_value(), c.isBounded) << entries;

        // Walks down from the largest s until the point changes sides.
        const auto walk = [&](double x, double y) {
            const auto isInside = [&](double s) {
                return std::hypot(x - c.x0 - s * (c.x1 - c.x0), y - 50) < c.r0 + s * (c.r1 - c.r0);
            };
            const double top = c.extendEnd ? 4 : 1;
            const bool atTop = isInside(top);
            // Steps are coarse above 1.05, where the result is clamped to 1 anyway. In the first
            // case the point (70, 50) is 20 from the centre and the radius is 40s, so the walk
            // stops near 0.5.
            for (double s = top; s > (c.extendStart ? -1 : 0); s -= s > 1.05 ? 0.05 : 0.005)
                if (isInside(s - 0.005) != atTop) return std::clamp(s, 0.0, 1.0);
            return unpainted;
        };
        // Of the 25 by 25 sampled points, up to 11 may disagree with the walk.
        int wrong = 0;
        for (int y = 1; y < side; y += 4)
            for (int x = 1; x < side; x += 4) wrong += std::abs(grayAt(x, y) - walk(x + 0.5, y + 0.5)) > 0.06;
        EXPECT_LT(wrong, 12) << entries;
    }
}

TEST_F(Shading, FunctionBased) {
    const std::string shading = "<</ShadingType 1/ColorSpace/G/Matrix[80 0 0 80 10 10]/Function 2 0 R>>";
    const std::string function = "/Domain[0 1 0 1]/Range[0 1]/FunctionType ";
    const std::string sampled = function + "0/Size[2 2]/BitsPerSample 8";
    const auto product = [](double x, double y) {
        return within(x, 10, 90) < 0 || within(y, 10, 90) < 0 ? unpainted : (x - 10) * (y - 10) / 6400;
    };
    // Three forms of x * y. The first input varies fastest in the samples, so the fourth byte is
    // the corner (1, 1); the Encode that reverses x moves this corner to the third byte.
    for (const std::string& object : {stream(function + "4", "{mul}"), stream(sampled, bytes({0, 0, 0, 255})),
                                      stream(sampled + "/Encode[1 0 0 1]", bytes({0, 0, 255, 0}))}) {
        render({shading, object});
        EXPECT_TRUE(shows(product, 0.025)) << object;
        EXPECT_EQ(bounds, (YRipIRect{10, 90, 90, 10}));
    }
}

TEST_F(Shading, MeshesOfEveryTypeDrawTheSameRectangle) {
    // From (10, 10) to (70, 40), black on the left and white on the right; patches come in two halves.
    const std::string left =
        bytes({0, 10, 10, 10, 20, 10, 30, 10, 40, 20, 40, 30, 40, 40, 40, 40, 30, 40, 20, 40, 10, 30, 10, 20, 10});
    // The low two bits of 0xFE are 2, so this patch takes the edge from (40, 40) to (40, 10), with
    // its two grays, from the left patch and lists only 8 points.
    const std::string right = bytes({0xFE, 50, 10, 60, 10, 70, 10, 70, 20, 70, 30, 70, 40, 60, 40, 50, 40});
    const std::string leftColors = bytes({0, 0, 128, 128});
    const std::string rightColors = bytes({255, 255});
    // Trailing bytes too few for another vertex, row or patch must change neither pixels nor
    // bounds. In the first mesh the leading flag 1 has no triangle to continue and is skipped, and
    // flag 5 counts as 1, joining (70, 40) to the edge from (10, 40) to (70, 10).
    const std::string meshes[] = {
        mesh(4, bytes({1, 0, 0, 0, 0, 10, 10, 0, 3, 10, 40, 0, 3, 70, 10, 255, 5, 70, 40, 255, 0, 99})),
        mesh(4, bytes({0, 10, 40, 0, 0, 10, 10, 0, 0, 70, 10, 255, 2, 70, 40, 255}), ramp),
        mesh(5, bytes({10, 10, 0, 40, 10, 128, 70, 10, 255, 10, 40, 0, 40, 40, 128, 70, 40, 255, 9, 9, 9, 9}),
             "/VerticesPerRow 3"),
        mesh(6, left + leftColors + right + rightColors + bytes({0, 1, 2})),
        mesh(7, left + bytes({20, 20, 20, 30, 30, 30, 30, 20}) + leftColors + right +
                    bytes({50, 30, 50, 20, 60, 20, 60, 30}) + rightColors),
    };
    for (const std::string& object : meshes) {
        ASSERT_TRUE(render({object})) << object;
        EXPECT_TRUE(shows([](double x, double y) {
            return within(y, 10, 40) < 0 ? unpainted : within((x - 10) / 60, 0, 1);
        })) << object;
        EXPECT_EQ(bounds, (YRipIRect{10, 40, 70, 10}));
    }
}

TEST_F(Shading, MeshesApplyTheirFunctionToEachPixel) {
    // Blending the colours of the vertices would give half gray in the middle, instead of a quarter.
    const std::string square = "/Function<</FunctionType 2/Domain[0 1]/N 2>>";
    for (const std::string& object :
         {mesh(4, bytes({0, 10, 40, 0, 0, 10, 10, 0, 0, 70, 10, 255, 2, 70, 40, 255}), square),
          mesh(6, bytes({0,  10, 10, 10, 20, 10, 30, 10, 40, 30, 40, 50, 40,  70, 40,
                         70, 30, 70, 20, 70, 10, 50, 10, 30, 10, 0,  0,  255, 255}),
               square)}) {
        ASSERT_TRUE(render({object})) << object;
        EXPECT_TRUE(shows([](double x, double y) {
            const double t = within((x - 10) / 60, 0, 1);
            // t is tested before it is squared, because unpainted squared would be 1, a valid
            // white.
            return within(y, 10, 40) < 0 || t < 0 ? unpainted : t * t;
        })) << object;
    }
}

TEST_F(Shading, ACurvedCoonsPatchIsBilinearInItsParameters) {
    // Both long edges bulge by 3/4 of 40 pixels; only one corner is white.
    render({mesh(6, bytes({0,  5,  5,  5,  25, 5, 45, 5,  65, 35, 105, 65, 105, 95, 65,
                           95, 45, 95, 25, 95, 5, 65, 45, 35, 45, 0,   0,  255, 0}))});
    EXPECT_TRUE(shows(
        [](double x, double y) {
            // Control points with y 5, 45, 45, 5 give an edge at y = 5 + 120u(1 - u). At (50, 65),
            // u is 0.5 and v is (60 - 30) / 60 = 0.5, so the gray is 0.25.
            const double u = (x - 5) / 90;
            const double v = (y - 5 - 120 * u * (1 - u)) / 60;
            return within(u, 0, 1) < 0 || within(v, 0, 1) < 0 ? unpainted : u * v;
        },
        0.03));
}

TEST_F(Shading, MeshesThatWorkWithoutPaintingMeetTheBound) {
    // Only their boxes reach the canvas. The last triangle or patch lies on it.
    const auto repeated = [](const std::string& unit, int times) {
        std::string data;
        while (times-- > 0) data += unit;
        return data;
    };
    const std::string sliver = bytes({0, 99, 255, 0, 0, 255, 0, 0, 0, 255, 1, 0});
    const std::string triangle = bytes({0, 0, 0, 0, 0, 50, 0, 0, 0, 0, 50, 0});
    const std::string bentPatch = bytes({0,   99,  255, 255, 255, 255, 99,  255, 255, 255, 99, 255, 255, 255, 99,
                                         255, 255, 255, 99,  255, 255, 255, 99,  255, 255, 0,  255, 0,   255});
    const std::string patch =
        bytes({0, 0, 0, 0, 10, 0, 20, 0, 30, 10, 30, 20, 30, 30, 30, 30, 20, 30, 10, 30, 0, 20, 0, 10, 0, 0, 0, 0, 0});
    for (const auto& [type, idle, last] : {std::tuple(4, sliver, triangle), std::tuple(6, bentPatch, patch)}) {
        render({mesh(type, repeated(idle, 10) + last)});
        // Black, as opposed to unpainted, shows that the last shape was drawn after the ten idle
        // ones.
        EXPECT_EQ(grayAt(5, 5), 0) << type;
        const std::string hostile = mesh(type, repeated(idle, 1'000'000) + last);
        const SmallBounds bounds({.milliseconds = 20});
        EXPECT_RAISES(error::TooComplex, boundThisCall(); render({hostile}));
    }
}

TEST_F(Shading, AnEnormousProgramIsRunAtFewerPoints) {
    std::string program = "{";
    for (int step = 0; step < 20000; ++step) program += "1 pop ";
    render({"<</ShadingType 1/ColorSpace/G/Matrix[100 0 0 100 0 0]/Function 2 0 R>>",
            stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1]", program + "pop}")});
    EXPECT_TRUE(shows([](double x, double) { return x / side; }, 0.1));
    // The exact grays would be 0.015 and 0.145, so equality shows that one evaluation serves a
    // block of pixels; hence the wide tolerance above.
    EXPECT_EQ(grayAt(1, 1), grayAt(14, 14));
}

TEST_F(Shading, FaultyOnesHaveNothingToDraw) {
    // Type 3 gets four Coords instead of six. Two type 5 rows of two vertices need 12 bytes and
    // get 11, and a first type 7 patch needs 1 + 32 + 4 = 37 and gets 36. The 19 bytes of type 6
    // make a whole patch with flag 1, but no patch precedes it.
    for (const std::string& object :
         {"<</ShadingType 8/ColorSpace/G" + ramp + ">>", "<</ShadingType 3/ColorSpace/G/Coords[0 0 1 1]" + ramp + ">>",
          std::string("<</ShadingType 1/ColorSpace/G>>"), mesh(4, bytes({3, 0, 0, 0})), mesh(4, bytes({0, 0, 0, 0})),
          mesh(5, std::string(11, 0), "/VerticesPerRow 2"), mesh(5, std::string(12, 0), "/VerticesPerRow 0"),
          mesh(6, std::string(19, 1)), mesh(7, std::string(36, 0))})
        EXPECT_FALSE(render({object})) << object;
}

TEST(ShadingArea, FollowsFromTheDictionary) {
    constexpr int far = 16384;
    // Boxes are left, top, right, bottom, with top the larger y. In the sixth case the radius 10 +
    // 10s reaches 0 at s = -1, where the centre is at x = -100, and the end circle reaches 100 +
    // 20 = 120.
    const std::pair<std::string, Levels> cases[] = {
        {"1/Domain[0 2 0 1]/Matrix[10 0 0 10 5 5]", {5, 15, 25, 5}},
        {"2/Coords[100 7 200 7]/Extend[true false]", {-far, far, 200, -far}},
        {"2/Coords[0 0 9 9]/BBox[1 2 3 4]", {1, 4, 3, 2}},
        {"3/Coords[0 0 10 0 0 50]/Extend[true false]", {-50, 50, 50, -50}},
        {"3/Coords[0 0 10 0 0 50]/Extend[false true]", {-far, far, far, -far}},
        {"3/Coords[0 0 10 100 0 20]/Extend[true false]", {-100, 20, 120, -20}},
        {"5/Decode[0 612 0 792 0 1]", {0, 792, 612, 0}},
        {"8", {0, 0, 0, 0}},
    };
    const TestPdf pdf;
    for (const auto& [entries, expected] : cases) {
        QUFixedRect rect{};
        EXPECT_EQ(QDShadingGetBBox(pdf.parse("<</ShadingType " + entries + ">>"), nullptr, &rect), 0u);
        EXPECT_EQ((Levels{rect.left >> 16, rect.top >> 16, rect.right >> 16, rect.bottom >> 16}), expected) << entries;
    }
    EXPECT_NE(QDShadingGetBBox(pdf.parse("<</ShadingType 2>>"), nullptr, nullptr), 0u);

    // With both extensions the box would have no limit; Ignore leaves the two circles, the larger
    // of which reaches x = 50.
    QUFixedRect circles{};
    QDShadingGetBBox(pdf.parse("<</ShadingType 3/Coords[0 0 10 0 0 50]/Extend[true true]>>"), nullptr, &circles,
                     RadialExtend::Ignore);
    EXPECT_EQ(circles.right >> 16, 50);
}

}  // namespace
}  // namespace nimbrel::test
