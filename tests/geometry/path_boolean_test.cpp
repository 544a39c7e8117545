/*
 * Checks the boolean operations and clipping of paths against a slow but simple judge: winding
 * numbers counted at sample points. Seeded random polygons are combined, and at each sample the
 * result must agree with the same logic applied to the operands. Further tests fix the exact
 * outlines for small shapes, the effect of the matrix and of flattening, and how empty, infinite
 * or very tangled input ends.
 */
#include "geometry/path_boolean.h"

#include <gtest/gtest.h>

#include <random>

#include "common/path_fixture.h"
#include "common/testing.h"

namespace nimbrel {
namespace {

using test::pathOf;
using test::textOf;
using enum PathOperation;

/// How often the lines of a path wind around a point.
int windingsAt(const YRipPath& path, FloatPoint point) {
    int windings = 0;
    for (const YRipSubpath& subpath : path.subpaths) {
        // Starting from the last point adds the closing edge, whether or not the path was closed.
        // Only end points are read, so a curve would count as its chord, and a subpath must have
        // at least one element.
        FloatPoint from = path.elementsOf(subpath).back().end;
        for (const YRipPathElem& element : path.elementsOf(subpath)) {
            const FloatPoint to = element.end;
            const bool isLeft = cross(to - from, point - from) > 0;
            // Each edge includes its lower end but not its upper one, so a corner level with the
            // point is not counted twice and level edges never count. For the square from 0 0 to
            // 10 10 and the point 5 5, the right edge rises with the point on its left and adds 1;
            // the left edge falls with the point on its left and adds nothing, which gives 1.
            if (from.y <= point.y && to.y > point.y && isLeft) ++windings;
            if (to.y <= point.y && from.y > point.y && !isLeft) --windings;
            from = to;
        }
    }
    return windings;
}

bool covers(const YRipPath& path, FloatPoint point, FillRule rule = FillRule::EvenOdd) {
    const int windings = windingsAt(path, point);
    // The remainder of a negative odd number is -1, so the test is for not zero rather than for 1.
    return rule == FillRule::EvenOdd ? windings % 2 != 0 : windings != 0;
}

bool combined(bool first, bool second, PathOperation operation) {
    switch (operation) {
        case Intersection: return first && second;
        case Union: return first || second;
        case Difference: return first && !second;
        // Stands for ReverseDifference, the one remaining operation that the test passes.
        default: return second && !first;
    }
}

/// Counts the pixels at which `isWrong`. An edge that rounding has moved over one point is right at the next.
template <class Test>
int countWrong(int size, Test isWrong) {
    int wrong = 0;
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
            wrong += isWrong(FloatPoint{x + 0.5013, y + 0.4971}) && isWrong(FloatPoint{x + 0.5033, y + 0.4962});
    return wrong;
}

class RandomPolygons {
public:
    // The generator moves on with every polygon, so what next() returns depends on the calls
    // before it as well as on the seed.
    explicit RandomPolygons(int seed) : random_(seed) {}

    /// With few places for the corners, many edges are shared, level or lie on each other.
    YRipPath next(int size, int spacing) {
        // The corners lie on a grid: size 36 and spacing 12 leave only 0, 12, 24 and 36 on each
        // axis, while spacing 1 leaves 37 places. Whole coordinates also keep the samples of
        // countWrong off every level or upright edge.
        std::uniform_int_distribution<int> place(0, size / spacing), count(1, 3), corners(2, 8);
        YRipPath path;
        for (int subpaths = count(random_); subpaths > 0; --subpaths) {
            YRipPathMoveTo(path, float(place(random_) * spacing), float(place(random_) * spacing));
            for (int more = corners(random_); more > 0; --more)
                YRipPathLineTo(path, float(place(random_) * spacing), float(place(random_) * spacing));
            YRipPathClose(path);
        }
        return path;
    }

private:
    std::mt19937 random_;
};

TEST(PathBoolean, AgreesWithTheOperandsPointByPoint) {
    constexpr int size = 36;
    for (int seed = 0; seed < 150; ++seed) {
        // A fresh generator for each seed lets a failing seed be run again without those before
        // it.
        RandomPolygons polygons(seed);
        const int spacing = std::array{1, 4, 12}[seed % 3];
        const YRipPath first = polygons.next(size, spacing), second = polygons.next(size, spacing);
        for (const PathOperation operation : {Intersection, Union, Difference, ReverseDifference}) {
            const YRipPath result = YRipPathBoolean(first, second, operation);
            const int wrong = countWrong(size, [&](FloatPoint point) {
                return covers(result, point) != combined(covers(first, point), covers(second, point), operation);
            });
            EXPECT_EQ(wrong, 0) << "seed " << seed << " operation " << int(operation) << "\n"
                                << textOf(first) << "\n"
                                << textOf(second) << "\n"
                                << textOf(result);
        }
        // The two rules differ on purpose: the subject is filled by NonZero, the clip path by
        // EvenOdd. A winding of 2 in the result would be filled by one rule and empty by the
        // other, hence the limit of 1 in either direction.
        const YRipPath clipped = YRipPathClipToPath(first, {}, FillRule::NonZero, second);
        const int wrong = countWrong(size, [&](FloatPoint point) {
            const bool isInside = covers(first, point, FillRule::NonZero) && covers(second, point);
            // The result is fit for either rule.
            return covers(clipped, point) != isInside || std::abs(windingsAt(clipped, point)) > 1;
        });
        EXPECT_EQ(wrong, 0) << "clip, seed " << seed;
    }
}

TEST(PathBoolean, WritesSimpleOutlines) {
    const YRipPath low = pathOf("0 0 m 10 0 l 10 10 l 0 10 l h"), high = pathOf("5 5 m 15 5 l 15 15 l 5 15 l h");
    const YRipPath wide = pathOf("0 0 m 14 0 l 14 10 l 0 10 l 0 5 l h"),
                   right = pathOf("10 0 m 20 0 l 20 10 l 10 10 l h"), far = pathOf("30 0 m 40 0 l 40 9 l h");
    const YRipPath triangle = pathOf("2 2 m 8 2 l 5 8 l h");
    // The texts also fix where an outline starts and which way it runs. In the union of wide and
    // right, the corners at x = 10 and 14 vanish from the level edges, but 0 5 stays on the
    // upright one. The hole left by the triangle runs against the outer outline, so its winding is
    // 1 - 1 = 0. A result that is simply an operand keeps its closing h; outlines built anew have
    // none.
    const struct {
        YRipPath first, second;
        PathOperation operation;
        std::string expected;
    } cases[] = {
        {low, high, Intersection, "5 5 m 10 5 l 10 10 l 5 10 l"},
        {low, high, Union, "0 0 m 10 0 l 10 5 l 15 5 l 15 15 l 5 15 l 5 10 l 0 10 l"},
        {low, high, Difference, "0 0 m 10 0 l 10 5 l 5 5 l 5 10 l 0 10 l"},
        {wide, right, Union, "0 0 m 20 0 l 20 10 l 0 10 l 0 5 l"},
        {low, far, Union, textOf(low) + " " + textOf(far)},
        {low, far, Intersection, ""},
        {low, far, Difference, textOf(low)},
        {low, triangle, Intersection, textOf(triangle)},
        {triangle, low, Difference, ""},
        {low, triangle, Difference, "0 0 m 10 0 l 10 10 l 0 10 l 2 2 m 5 8 l 8 2 l"},
        {high, high, Difference, ""},
    };
    for (const auto& [first, second, operation, expected] : cases)
        EXPECT_EQ(textOf(YRipPathBoolean(first, second, operation)), expected);
}

TEST(PathBoolean, ClipsThroughTheMatrixAndFlattensCurves) {
    const YRipPath clip = pathOf("0 0 m 100 0 l 100 100 l 0 100 l h"), box = pathOf("1 1 m 3 1 l 3 3 l 1 3 l h");
    const FloatMatrix tenfold{10, 0, 0, 10, 0, 0};
    EXPECT_EQ(textOf(YRipPathClipToPath(box, tenfold, FillRule::NonZero, clip)), "10 10 m 30 10 l 30 30 l 10 30 l h");
    // The subject grows to 1000 by 1000, so the clip path alone shapes the result.
    EXPECT_EQ(textOf(YRipPathClipToPath(clip, tenfold, FillRule::NonZero, clip)), textOf(clip));
    EXPECT_EQ(textOf(YRipPathClipToPath(box, {.e = 200}, FillRule::NonZero, clip)), "");

    const YRipPath drop = pathOf("50 10 m 90 50 90 90 50 90 c 10 90 10 50 50 10 c h");
    const YRipPath flat = YRipPathClipToPath(drop, {}, FillRule::NonZero, clip);
    ASSERT_EQ(flat.subpaths.size(), 1U);
    // Sixteen elements, eight for each of the two curves.
    EXPECT_EQ(flat.elements.size(), 2 * 8U);
    // The right-hand curve crosses y = 70 near x = 79.6. The second point is outside the curve but
    // still within its control points, so using those as corners would fail here.
    EXPECT_TRUE(covers(flat, {78, 70}));
    EXPECT_FALSE(covers(flat, {83, 70}));
}

TEST(PathBoolean, DegenerateAndHugePolygonsEndPromptly) {
    const YRipPath clip = pathOf("0 0 m 100 0 l 100 100 l 50 120 l 0 100 l h");
    for (const char* path : {"", "5 5 m", "5 5 m 5 5 l h", "5 5 m 60 5 l h", "5 5 m 60 70 l 5 5 l 60 70 l h",
                             "5 5 m nan 5 l 70 70 l h", "5 5 m inf 5 l 70 70 l h"})
        EXPECT_EQ(textOf(YRipPathBoolean(pathOf(path), clip, Intersection)), "") << path;
    // The control point at 3e38 is close to the largest float, so sums or products of such
    // coordinates overflow in single precision.
    const YRipPath vast = pathOf("-1e38 -1e38 m 1e38 -1e38 l 1e38 1e38 3e38 1e38 -1e38 1e38 c h");
    EXPECT_TRUE(covers(YRipPathBoolean(vast, clip, Intersection), {50, 110}));

    // These edges cross each other many millions of times.
    const SweepLimit limit(10'000'000);
    // The default seed gives the same tangle on every run. The limit above is not named again, but
    // it must stay in scope until the call that is expected to raise TooComplex.
    std::mt19937 random;
    YRipPath tangle;
    for (int i = 0; i < 20'000; ++i)
        YRipPathLineTo(tangle, float(random() % 100'000) / 1000, float(random() % 100'000) / 1000);
    EXPECT_RAISES(error::TooComplex, YRipPathBoolean(tangle, clip, Intersection));
}

}  // namespace
}  // namespace nimbrel
