/*
 * Checks how paths are cut into dashes, mostly by comparing the result as path text, so the order
 * and starting points of the pieces count as well as their shape. One helper builds the stroke
 * state, another does the cutting and expects success even when no dash comes out. The last two
 * tests go through YRipStrokeToOutline instead.
 */
#include "geometry/dash.h"

#include "common/path_fixture.h"
#include "common/testing.h"
#include "geometry/stroke.h"

namespace nimbrel::test {
namespace {

StrokeState dashed(const std::vector<float>& pattern, float phase = 0) {
    StrokeState state{.dashCount = pattern.size(), .dashPhase = phase};
    std::ranges::copy(pattern, state.dash.begin());
    return state;
}

YRipPath dashesOf(const char* path, const StrokeState& state, std::optional<YRipRect> visible = {}) {
    YRipPath dashes;
    EXPECT_TRUE(cutIntoDashes(pathOf(path), dashes, state, visible));
    return dashes;
}

TEST(Dash, FollowsPatternAndPhase) {
    struct Case {
        std::vector<float> pattern;
        float phase;
        const char* dashes;
    };
    // The period of {3, 2} is 5, so phase 4 lies in the gap with 1 left and the first dash runs
    // from 1 to 4; -1 and -10000001 are also 4 modulo 5. An odd pattern is gone through twice: {4}
    // is 4 on, 4 off.
    const Case cases[] = {
        {{3, 2}, 0, "0 0 m 3 0 l 5 0 m 8 0 l"},
        {{3, 2}, 4, "1 0 m 4 0 l 6 0 m 9 0 l"},
        {{3, 2}, -1, "1 0 m 4 0 l 6 0 m 9 0 l"},
        {{3, 2}, -10000001, "1 0 m 4 0 l 6 0 m 9 0 l"},
        {{4}, 5, "3 0 m 7 0 l"},
        {{4, 0, 0, 2}, 0, "0 0 m 4 0 l 6 0 m 9.5 0 l"},
        {{0, 4}, 0, "0 0 m 0.004 0 l 4 0 m 4.004 0 l 8 0 m 8.004 0 l"},
        {{-1, 3}, 0, ""},
    };
    for (const Case& c : cases) EXPECT_EQ(textOf(dashesOf("0 0 m 9.5 0 l", dashed(c.pattern, c.phase))), c.dashes);
}

TEST(Dash, OnlyDotsStartWhereALineEnds) {
    EXPECT_EQ(textOf(dashesOf("0 0 m 5 0 l", dashed({3, 2}))), "0 0 m 3 0 l");
    EXPECT_EQ(textOf(dashesOf("0 0 m 5 0 l", dashed({0, 5}))), "0 0 m 0.004 0 l 4.996 0 m 5 0 l");
    // The dash due exactly at the corner starts 0.004 before it, so that the corner lies inside
    // the dash.
    EXPECT_EQ(textOf(dashesOf("0 0 m 5 0 l 5 5 l", dashed({3, 2}))), "0 0 m 3 0 l 4.996 0 m 5 0 l 5 3 l");
}

TEST(Dash, RunsThroughTheStartOfAClosedSubpath) {
    const char* square = "0 0 m 4 0 l 4 4 l 0 4 l h";
    // The perimeter is 16. The dash that starts at 13, at 0 3, runs 3 to the starting point and
    // joins the 3 left over from the phase, so it comes last as one piece.
    EXPECT_EQ(textOf(dashesOf(square, dashed({6, 2}, 3))), "4 1 m 4 4 l 1 4 l 0 3 m 0 0 l 3 0 l");
    EXPECT_EQ(textOf(dashesOf(square, dashed({20, 2}))), "0 0 m 4 0 l 4 4 l 0 4 l 0 0 l h");
}

TEST(Dash, MeasuresAlongCurves) {
    const YRipPath dashes = dashesOf("100 0 m 100 55.2285 55.2285 100 0 100 c", dashed({10, 5}));
    ASSERT_EQ(dashes.subpaths.size(), 11U);
    for (size_t index = 0; index < 11; ++index) {
        const FloatPoint start = dashes.elementsOf(dashes.subpaths[index]).front().end;
        EXPECT_NEAR(100 * std::atan2(start.y, start.x), 15.0 * index, 0.05);
    }
}

TEST(Dash, KeepsItsPhaseOverWhatCannotBeSeen) {
    const YRipRect visible{0, 10, 20, -10};
    for (const char* line : {"-1000000000 0 m 1000000000 0 l", "-1000000 0 m -1000 0 5000 0 1000000 0 c"}) {
        const YRipPath dashes = dashesOf(line, dashed({3, 2}), visible);
        EXPECT_LT(dashes.subpaths.size(), 30U);
        // If no dash starts at 5 0, both searches give npos and the test fails; which one succeeds
        // depends on whether the dash before ends in a line or a curve.
        EXPECT_NE(textOf(dashes).find("l 5 0 m"), textOf(dashes).find("c 5 0 m")) << textOf(dashes);
    }
}

TEST(Dash, CutsEveryLineOfALargeGrid) {
    std::string grid;
    // Each line adds 15 characters, so there are 1000 lines, and 2999 / 3 gives each 1000 dashes,
    // the last from 2997 to 2998.
    for (const char* line = "0 0 m 2999 0 l "; grid.size() < 15000;) grid += line;
    EXPECT_EQ(dashesOf(grid.c_str(), dashed({1, 2}), YRipRect{0, 1000, 3000, 0}).subpaths.size(), 1'000'000);
}

TEST(Dash, GapsTooSmallToSeeOrTooManyToDrawGiveASolidLine) {
    const std::pair<const char*, std::vector<float>> cases[] = {
        {"0 0 m 9 0 l", {2, -1}}, {"0 0 m 9 0 l", {1e-9F, 1e-9F}}, {"0 0 m 9 0 l", {0}}, {"0 0 m 1e30 0 l", {1, 1}}};
    for (const auto& [line, pattern] : cases) {
        YRipPath outline;
        YRipStrokeToOutline(pathOf(line), outline, dashed(pattern), false, true);
        EXPECT_EQ(outline.subpaths.size(), 1U);
    }
}

TEST(Dash, ThinDashesBecomeFiguresOfNoArea) {
    YRipPath outline;
    YRipStrokeToOutline(pathOf("0 0 m 2 0 l 2 2 l"), outline, dashed({3, 2}), false, false);
    EXPECT_EQ(textOf(outline), "0 0 m 2 0 l 2 1 l 2 0 l 0 0 l");
}

}  // namespace
}  // namespace nimbrel::test
