/*
 * Checks the spans made from fills, hairlines and strokes as exact text, against a second route to
 * the same result, or against plain geometry. Fills go through fillOf, and strokes mostly through
 * strokeOf, which outlines the path and fills that outline. Polyline breaks a path into short
 * straight edges and answers winding and distance questions without the scan code, so it can judge
 * random shapes. Each random test seeds its own generator, so a failure repeats.
 */
#include "raster/scan/scan.h"

#include <random>

#include "common/path_fixture.h"
#include "common/testing.h"
#include "geometry/cubic.h"
#include "geometry/stroke.h"

namespace nimbrel::test {
namespace {

constexpr int32_t size = 48;

YRipSpanList fillOf(const YRipPath& path, const ScanTarget& target, FillRule rule = FillRule::NonZero) {
    YRipSpanList spans;
    YRipPathFillToSpans(path, rule, {}, target, spans);
    return spans;
}

/// The first subpath as a fine polygon, which serves as the witness for areas and distances.
struct Polyline {
    std::vector<FloatPoint> points;

    // A curve adds 47 inner points and its end, a straight element its end alone. With several
    // subpaths the jump between them would count as an edge, so windingAt and distanceTo suit a
    // single subpath.
    Polyline(const YRipPath& path, bool close) {
        for (const YRipPathElem& element : path.elements) {
            const CubicCurve curve = CubicCurve::of(points.empty() ? FloatPoint{} : points.back(), element);
            for (int step = 1; element.isCurve && step < 48; ++step) points.push_back(curve.at(step / 48.0));
            points.push_back(element.end);
        }
        if (close) points.push_back(points.front());
    }

    // Counts the edges that a ray from p towards larger x crosses, upward ones as 1 and downward
    // ones as -1. For p (2, 1) and the edge from (10, 0) to (10, 4) the cross product is 0 * 1 - 4
    // * -8 = 32, so it counts. The outline has to be closed.
    int windingAt(FloatPoint p) const {
        int winding = 0;
        for (size_t i = 1; i < points.size(); ++i) {
            const FloatPoint a = points[i - 1];
            const FloatPoint b = points[i];
            // The same strict comparison at both ends counts a crossing through a shared vertex
            // once and leaves out horizontal edges.
            const int direction = (b.y > p.y) - (a.y > p.y);
            if (direction * cross(b - a, p - a) > 0) winding += direction;
        }
        return winding;
    }

    double distanceTo(FloatPoint p) const {
        double nearest = INFINITY;
        for (size_t i = 1; i < points.size(); ++i) {
            const FloatPoint along = points[i] - points[i - 1];
            // The tiny addend keeps a segment of no length from dividing zero by zero; t is then
            // 0.
            const double t = std::clamp(dot(p - points[i - 1], along) / (dot(along, along) + 1e-30), 0.0, 1.0);
            nearest = std::min(nearest, YRipPointDistance(p, points[i - 1] + t * along));
        }
        return nearest;
    }
};

/// One subpath of lines and a curve, which leaves the device on all sides.
YRipPath randomPath(std::mt19937& random) {
    // Gives -24 to 71.99 in steps of 0.01. A plain remainder yields the same paths with every
    // standard library, which a std distribution does not promise.
    const auto coordinate = [&random] { return static_cast<float>(random() % 9600) / 100 - 24; };
    YRipPath path;
    for (int segment = 0; segment < 6; ++segment) {
        const FloatPoint end{coordinate(), coordinate()};
        appendPathElement(path, {end, {coordinate(), coordinate()}, {coordinate(), coordinate()}, segment == 3});
    }
    return path;
}

// The text reads row:first-end, the end being exclusive, with @coverage where it is not full.
// Without antialiasing a touched pixel counts whole, so an edge at exactly 20 still takes column
// 20. With it that edge touches one of four quarter columns, 64, and the corner one of 16 cells,
// 16. From 0.5 to 0.9 two of four quarter rows are touched, 128.
TEST(Scan, CoversEveryPixelThatAShapeTouches) {
    struct Case {
        const char* path;
        bool antialias;
        const char* spans;
    };
    // Open subpaths are filled as if closed. A line of no length marks its pixel but a lone move
    // marks nothing. NaN or infinity empties the result, while finite values up to 1e30 are cut to
    // the device.
    const Case cases[] = {
        {"10 2 m 20 2 l 20 4 l 10 4 l h", false, "2:10-21 3:10-21 4:10-21"},
        // What is lost in rounding moves no edge to another pixel.
        {"9.9998 1.9998 m 19.9998 1.9998 l 19.9998 3.9998 l 9.9998 3.9998 l h", false, "2:10-21 3:10-21 4:10-21"},
        {"10 2 m 20 2 l 20 4 l 10 4 l h", true, "2:10-20 2:20-21@64 3:10-20 3:20-21@64 4:10-20@64 4:20-21@16"},
        {"0 0.5 m 99 0.5 l 99 0.9 l 0 0.9 l", true, "0:0-48@128"},
        {"0 0.3 m 99 0.3 l 99 0.9 l 0 0.9 l", true, "0:0-48@191"},
        {"-5 46.5 m 99 46.5 l 5 999 l", false, "46:0-48 47:0-48"},
        {"3.5 3.5 m 3.5 3.5 l", false, "3:3-4"},
        {"3.5 3.5 m", false, ""},
        {"0 0 m 9 0 l nan 9 l", false, ""},
        {"0 0 m 9 0 l 5 5 inf 5 9 9 c", true, ""},
        {"-1e30 0.5 m 1e30 0.5 l 1e30 1.5 l -1e29 1.5 l", false, "0:0-48 1:0-48"},
    };
    for (const Case& c : cases) EXPECT_EQ(textOf(fillOf(pathOf(c.path), {size, size, c.antialias})), c.spans) << c.path;
}

TEST(Scan, FillsMatchTheirAnalyticArea) {
    std::mt19937 random(1);
    for (int round = 0; round < 16; ++round) {
        const YRipPath path = randomPath(random);
        const Polyline outline(path, true);
        // Bit 0 picks the rule and bit 1 antialiasing, so each combination comes up four times.
        const auto rule = static_cast<FillRule>(round & 1);
        const YRipSpanList spans = fillOf(path, {size, size, (round & 2) != 0}, rule);
        for (int32_t pixel = 0; pixel < size * size; ++pixel) {
            const FloatPoint centre{pixel % size + 0.5, pixel / size + 0.5};
            const int winding = outline.windingAt(centre);
            const int expected = (rule == FillRule::NonZero ? winding : winding & 1) != 0 ? fullCoverage : 0;
            if (coverageAt(spans, pixel % size, pixel / size) == expected) continue;
            // An edge that touches a pixel is at most 0.71 from its centre, half the diagonal; the
            // rest of 1.3 is leeway.
            ASSERT_LT(outline.distanceTo(centre), 1.3) << textOf(path) << " at " << centre.x << ' ' << centre.y;
        }
    }
}

TEST(Scan, ScanningThroughAClipEqualsIntersectingAfterwards) {
    // Four triangles: rows 22 to 25 hold two side by side, and rows 16 to 21 and 27 to 32 are
    // empty.
    const YRipSpanList clip =
        fillOf(pathOf("5 9 m 40 12 l 9 15 l 2 22 m 9 22 l 9 25 l 20 22 m 44 23 l 30 26 l 0 33 m 47 33 l 20 41 l"),
               {size, size});
    std::mt19937 random(2);
    for (int round = 0; round < 40; ++round) {
        const YRipPath path = randomPath(random);
        YRipSpanList clipped;
        YRipPathHairlineToSpans(path, {}, {size, size, false, &clip}, clipped);
        YRipSpanList unclipped;
        YRipPathHairlineToSpans(path, {}, {size, size}, unclipped);
        YRipSpanList expected;
        // The routes agree because nothing here is partly covered. Otherwise scanning through a
        // clip multiplies coverages, while the intersection takes the smaller one.
        YRipSpanListIntersect(unclipped, clip, expected);
        ASSERT_EQ(textOf(clipped), textOf(expected));
        EXPECT_EQ(clipped.bbox, expected.bbox);
    }

    YRipSpanList faint;
    YRipSpanListAdd(faint, 3, 0, size, 128);
    // Column 2 is half covered, and 128 of the clip's 128 leaves 64. Full columns take the clip's
    // 128 unchanged.
    EXPECT_EQ(textOf(fillOf(pathOf("2.5 0 m 9.9 0 l 9.9 9 l 2.5 9 l"), {size, size, true, &faint})),
              "3:2-3@64 3:3-10@128");
}

TEST(Scan, CoversThePixelsOfATileAsThoseOfTheWholeDevice) {
    constexpr int32_t tileSize = 12;
    std::mt19937 random(5);
    for (int round = 0; round < 20; ++round) {
        const YRipPath path = randomPath(random);
        const bool antialias = round % 2 != 0;
        const YRipSpanList whole = fillOf(path, {size, size, antialias});
        for (int32_t left = 0; left < size; left += tileSize) {
            for (int32_t bottom = 0; bottom < size; bottom += tileSize) {
                YRipSpanList tile;
                // The offset is a whole number of pixels, so edges keep their place within a pixel
                // and even partial coverage must match exactly.
                YRipPathFillToSpans(path, FillRule::NonZero, {.e = float(-left), .f = float(-bottom)},
                                    {tileSize, tileSize, antialias}, tile);
                for (int32_t pixel = 0; pixel < tileSize * tileSize; ++pixel) {
                    const int32_t x = pixel % tileSize, y = pixel / tileSize;
                    ASSERT_EQ(coverageAt(tile, x, y), coverageAt(whole, left + x, bottom + y))
                        << textOf(path) << " at " << left + x << ' ' << bottom + y;
                }
            }
        }
    }
}

TEST(Scan, CoversTheFarCornerOfALargeDeviceLikeTheNearOne) {
    constexpr int32_t side = 100'000, away = side - size;
    const YRipSpanList clip = fillOf(pathOf("0 9 m 48 12 l 9 44 l"), {size, size});
    YRipSpanList farClip;
    for (const YRipSpan& span : clip.spans)
        YRipSpanListAdd(farClip, span.y + away, span.xStart + away, span.xEnd + away, span.coverage);
    std::mt19937 random(6);
    for (int round = 0; round < 20; ++round) {
        const YRipPath path = randomPath(random);
        const bool antialias = round % 2 != 0, clipped = round % 4 > 1;
        const YRipSpanList near = fillOf(path, {size, size, antialias, clipped ? &clip : nullptr});
        YRipSpanList far;
        YRipPathFillToSpans(path, FillRule::NonZero, {.e = away, .f = away},
                            {side, side, antialias, clipped ? &farClip : nullptr}, far);
        for (int32_t pixel = 0; pixel < size * size; ++pixel) {
            const int32_t x = pixel % size, y = pixel / size;
            ASSERT_EQ(coverageAt(far, away + x, away + y), coverageAt(near, x, y)) << textOf(path);
        }
    }
    YRipSpanList line;
    strokeToSpans(pathOf("9 20 m 90000 21 l"), {.lineWidth = 4}, {side, size, true}, line);
    // The centre line rises from 20 to 21 with 2 on either side, so row 20 lies inside the stroke
    // all the way.
    for (int32_t x = 9; x < 90'000; ++x) ASSERT_EQ(coverageAt(line, x, 20), fullCoverage) << x;
}

TEST(Scan, RectanglesGiveTheSameWithAndWithoutTheShortcut) {
    const YRipSpanList clip = fillOf(pathOf("3 3 m 45 9 l 20 44 l"), {size, size, true});
    std::mt19937 random(3);
    const auto coordinate = [&random] { return static_cast<float>(random() % 120) / 2 - 6; };
    for (int round = 0; round < 200; ++round) {
        YRipPath path;
        addCorners(path, {coordinate(), coordinate(), coordinate(), coordinate()});
        const ScanTarget target{size, size, false, round % 2 ? &clip : nullptr};
        const std::string quick = textOf(fillOf(path, target));
        // A lone move covers nothing, but the path is no longer just a rectangle, so this fill
        // takes the general way.
        YRipPathMoveTo(path, 0, 0);
        ASSERT_EQ(quick, textOf(fillOf(path, target))) << textOf(path);
    }
}

TEST(Scan, HairlinesLeaveOutTheClosingEdgeAndTheBorders) {
    YRipSpanList fill;
    YRipSpanList hairline;
    // The shape closes at x = -900, off the device. That must leave no mark along the border, so
    // rows 1 and 2 show only the right edge.
    YRipPathFillHairlineToSpans(pathOf("-900 0.5 m 3.5 0.5 l 3.5 3.5 l -900 3.5 l"), FillRule::NonZero, {},
                                {size, size}, fill, hairline);
    EXPECT_EQ(textOf(fill), "0:0-4 1:0-4 2:0-4 3:0-4");
    EXPECT_EQ(textOf(hairline), "0:0-4 1:3-4 2:3-4 3:0-4");
    // The list is passed again and its old row 3 is gone afterwards, so the call replaces what the
    // list held.
    YRipPathHairlineToSpans(pathOf("0.5 0.5 m 3.5 0.5 l 3.5 2.5 l"), {}, {size, size}, hairline);
    EXPECT_EQ(textOf(hairline), "0:0-4 1:3-4 2:3-4");
}

TEST(SpanList, Intersects) {
    YRipSpanList a;
    for (const int32_t y : {1, 2, 4}) YRipSpanListAdd(a, y, 0, 10, 200);
    YRipSpanList b;
    YRipSpanListAdd(b, 0, 0, 10, 255);
    YRipSpanListAdd(b, 1, 3, 6, 255);
    YRipSpanListAdd(b, 1, 8, 20, 50);
    YRipSpanListAdd(b, 4, 0, 10, 250);
    YRipSpanList common;
    YRipSpanListIntersect(a, b, common);
    // The smaller coverage wins: 200 and 50 give 50, where a product would give 39.
    EXPECT_EQ(textOf(common), "1:3-6@200 1:8-10@50 4:0-10@200");
}

// Filling with the nonzero rule keeps overlapping parts of the outline covered; even-odd could cut
// holes there.
YRipSpanList strokeOf(const YRipPath& path, const StrokeState& state) {
    YRipPath outline;
    YRipStrokeToOutline(path, outline, state, true, true);
    return fillOf(outline, {size, size, true});
}

TEST(Stroke, ARoundPenCoversWhatIsWithinItsRadius) {
    std::vector<YRipPath> paths = {
        pathOf("8 8 m 48 40 0 40 40 8 c"),            // a cusp
        pathOf("8 8 m 60 40 -12 40 40 8 c"),          // a loop
        pathOf("8 24 m 40 24 l 20 24 l"),             // a reversal
        pathOf("20 20 m 23 20 l 23 23 l 21 24 l h"),  // smaller than the pen
        pathOf("24 24 m h"),
    };
    std::mt19937 random(4);
    for (int round = 0; round < 10; ++round) {
        paths.push_back(randomPath(random));
        if (round % 2) YRipPathClose(paths.back());
    }
    for (const YRipPath& path : paths) {
        const Polyline centreLine(path, path.subpaths[0].closed);
        const YRipSpanList spans =
            strokeOf(path, {.lineWidth = 11, .lineCap = LineCap::Round, .lineJoin = LineJoin::Round});
        for (int32_t pixel = 0; pixel < size * size; ++pixel) {
            const double beyondEdge = centreLine.distanceTo({pixel % size + 0.5, pixel / size + 0.5}) - 5.5;
            // Pixels near the rim may be partly covered. At distance 3 the value is -2.5 and the
            // pixel must be full, at distance 7 it is 1.5 and the pixel must be empty.
            if (std::abs(beyondEdge) < 1.3) continue;
            ASSERT_EQ(coverageAt(spans, pixel % size, pixel / size), beyondEdge < 0 ? fullCoverage : 0)
                << textOf(path) << " at " << pixel % size << ' ' << pixel / size;
        }
    }
}

// Where a curve bends more tightly than half the width, the inner edge folds over itself. The
// first probe is about 13.8 from the curve, within the half width of 14.5, so it must be full.
TEST(Stroke, ACurveThatTurnsBackUnderThePenHasNoHole) {
    const auto coverage = [](float width, const char* path, int32_t x, int32_t y) {
        return coverageAt(strokeOf(pathOf(path), {.lineWidth = width}), x, y);
    };
    EXPECT_EQ(coverage(29, "0 20 m 30 18.2 39.6 15.6 38.4 20.8 c", 32, 31), fullCoverage);
    EXPECT_EQ(coverage(39, "0 10 m 23.8 10.1 43 4.6 43.8 17 c", 31, 26), fullCoverage);
}

TEST(Stroke, ALongPathScannedInBatchesEqualsItsWholeOutline) {
    YRipPath spiral;
    for (int step = 0; step < 900; ++step) {
        const double radius = 10 + step / 2.0;
        appendPathElement(spiral, {{500 + radius * std::cos(step / 3.0), 500 + radius * std::sin(step / 3.0)}});
    }
    YRipPathClose(spiral);
    const StrokeState pen{.lineWidth = 3};
    const ScanTarget target{1000, 1000, true};
    YRipPath outline;
    strokeSolid(spiral, outline, pen);
    const YRipSpanList whole = fillOf(outline, target);
    YRipSpanList batched;
    strokeToSpans(spiral, pen, target, batched);

    // The cuts change which cells an inner corner touches, but nothing more.
    std::vector<int> difference(size_t(target.width) * target.height);
    // Adding one result and subtracting the other leaves 0 where they agree. The braced list needs
    // as_const to give both pairs one type.
    for (const auto& [spans, sign] : {std::pair(&whole, 1), std::pair(&std::as_const(batched), -1)})
        for (const YRipSpan& span : spans->spans)
            for (int32_t x = span.xStart; x < span.xEnd; ++x)
                difference[size_t(span.y) * target.width + x] += sign * span.coverage;
    for (const int cell : difference) ASSERT_LE(std::abs(cell), 32);
}

TEST(Stroke, ReachesNoFurtherThanItSays) {
    const FloatMatrix matrices[] = {{1, 0, 0, 3, 0, 0}, {1, .5F, 1, -.5F, 0, 0}, {.2F, 1, -.3F, .9F, 0, 0}};
    for (const FloatMatrix& ctm : matrices) {
        for (const LineCap cap : {LineCap::Round, LineCap::Square}) {
            const StrokeState pen{.ctm = ctm, .lineWidth = 10, .lineCap = cap, .lineJoin = LineJoin::Round};
            YRipPath outline;
            YRipStrokeToOutline(pathOf("-1 -1 m 0 0 l 1 -1 l"), outline, pen, true, true);
            YRipRect box = emptyBox;
            // The outline is in the path's own space, so the matrix is applied here. Binding the
            // loop to a member keeps the whole temporary alive.
            for (const FloatPoint corner : Polyline(outline, false).points) {
                const FloatPoint point = ctm.map(corner);
                includePoint(box, float(point.x), float(point.y));
            }
            const auto reach = float(strokeReach(pen)) + 0.1F;
            EXPECT_TRUE(YRipBoxContains(widenRect(ctm.map(YRipRect{-1, 0, 1, -1}), reach, reach), box)) << ctm.a;
        }
    }
}

// Half the width is 10, the corner is (36, 12) and one end (12, 12). Pixel (4, 12) lies 7.5 behind
// that end, within a square or round cap; (2, 2) is 13.4 away, which only the square cap reaches.
// Pixel (42, 5) is 9.2 from the corner, past the bevel but inside a round join, and (45, 2) is in
// the miter tip alone.
TEST(Stroke, CapsAndJoinsShapeTheCorners) {
    struct Case {
        StrokeState state;
        bool behindStart, capCorner, pastBevel, miterTip;
    };
    // A right angle has a miter ratio of 1.414, so the limit of 1.4 turns the miter into a bevel.
    const Case cases[] = {
        {{}, false, false, true, true},
        {{.miterLimit = 1.4F}, false, false, false, false},
        {{.lineCap = LineCap::Square, .lineJoin = LineJoin::Bevel}, true, true, false, false},
        {{.lineCap = LineCap::Round, .lineJoin = LineJoin::Round}, true, false, true, false},
    };
    for (Case c : cases) {
        c.state.lineWidth = 20;
        // The reversed path makes the same pixels test the end cap and a turn to the other side.
        for (const char* path : {"12 12 m 36 12 l 36 36 l", "36 36 m 36 12 l 12 12 l"}) {
            const YRipSpanList spans = strokeOf(pathOf(path), c.state);
            EXPECT_EQ(coverageAt(spans, 4, 12) > 0, c.behindStart);
            EXPECT_EQ(coverageAt(spans, 2, 2) > 0, c.capCorner);
            EXPECT_EQ(coverageAt(spans, 42, 5) > 0, c.pastBevel);
            EXPECT_EQ(coverageAt(spans, 45, 2) > 0, c.miterTip);
        }
    }
    EXPECT_TRUE(strokeOf(pathOf("5 5 m 5 5 l"), {.lineWidth = 4, .lineCap = LineCap::Square}).empty());
}

}  // namespace
}  // namespace nimbrel::test
