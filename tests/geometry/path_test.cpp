/*
 * Checks matrices, rectangles and the building of paths. The path tests write operators as text,
 * build a path from them and compare what was stored, which shows how missing current points,
 * empty segments and closed subpaths are settled.
 */
#include "common/path_fixture.h"
#include "common/testing.h"
#include "geometry/matrix.h"

namespace nimbrel::test {
namespace {

TEST(Matrix, ConcatenatesInvertsAndMapsRectangles) {
    const FloatMatrix scale{2, 0, 0, 4, 6, 8};
    const FloatMatrix turn{0, 1, -1, 0, 10, 0};
    // The matrix on the left is applied first: the origin goes to 6 8 by scale and then to 2 6 by
    // turn. The other way round it goes to 10 0 and then 26 8.
    EXPECT_EQ(scale.then(turn), (FloatMatrix{0, 2, -4, 0, 2, 6}));
    EXPECT_EQ(turn.then(scale), (FloatMatrix{0, 4, -2, 0, 26, 8}));
    for (const FloatMatrix& matrix : {scale, turn}) EXPECT_EQ(matrix.then(YRipMatrixInvert(matrix)), FloatMatrix{});
    // Both determinants are 0 (1 * 4 - 2 * 2 in the second), and the inverse is then the identity.
    for (const FloatMatrix& singular : {FloatMatrix{0, 0, 0, 5, 3, 4}, FloatMatrix{1, 2, 2, 4, 3, 4}})
        EXPECT_EQ(YRipMatrixInvert(singular), FloatMatrix{});
    EXPECT_EQ(YRipMatrixTransformRect({0, 0, 10, 5}, turn), (YRipRect{5, 10, 10, 0}));
}

TEST(Rect, TouchingAndDisjointRectangles) {
    YRipRect common;
    EXPECT_FALSE(YRipRectsOverlap({0, 10, 10, 0}, {10, 10, 20, 0}));
    // A shared edge counts as an intersection of no width, though not as an overlap.
    EXPECT_TRUE(YRipRectIntersect(common, {0, 10, 10, 0}, {10, 10, 20, 0}));
    // Disjoint boxes give a width of 0, never a negative one.
    EXPECT_EQ(YRipIRectIntersect({0, 10, 10, 0}, {20, 10, 30, 0}), (YRipIRect{20, 10, 20, 0}));
    EXPECT_GT(roundRectOut({-INFINITY, 1e30F, 1e30F, NAN}).width(), 0);
}

TEST(Path, SegmentsFindTheirCurrentPoint) {
    const std::pair<const char*, const char*> cases[] = {
        {"1 2 l 3 4 l", "1 2 m 3 4 l"},
        {"1 1 2 2 3 3 c", "3 3 m"},
        {"0 0 m 0 0 l 0 0 0 0 0 0 c", "0 0 m"},
        {"0 0 m 10 0 l h 5 5 l", "0 0 m 10 0 l h 0 0 m 5 5 l"},
        {"1 1 m 9 0 l h 2 3 4 5 v 6 7 8 9 y", "1 1 m 9 0 l h 1 1 m 1 1 2 3 4 5 c 6 7 8 9 8 9 c"},
    };
    for (const auto& [operators, stored] : cases) EXPECT_EQ(textOf(pathOf(operators)), stored);
}

TEST(Path, AppendingMovesSubpathsAndUnitesBoxes) {
    YRipPath path = pathOf("20 20 m 30 30 l");
    YRipPath more = pathOf("0 0 m 5 40 5 5 10 10 c h");
    YRipPathAppendPath(path, more);
    EXPECT_TRUE(YRipPathEqual(path, pathOf("20 20 m 30 30 l 0 0 m 5 40 5 5 10 10 c h")));
    // The top of 40 comes from a control point that the curve itself does not reach.
    EXPECT_EQ(path.bbox, (YRipRect{0, 40, 30, 0}));
    EXPECT_TRUE(YRipPathIsEmpty(more));
}

TEST(Path, RecognisesRectangles) {
    for (const char* rectangle : {"0 0 m 4 0 l 4 2 l 0 2 l", "0 0 m 0 2 l 4 2 l 4 0 l 0 0 l h"})
        EXPECT_TRUE(pathIsRectangle(pathOf(rectangle))) << rectangle;
    // The second path covers the same area as a rectangle but has a fifth corner, which is enough
    // to refuse it.
    for (const char* other : {"0 0 m 4 0 l 4 2 l 1 2 l", "0 0 m 4 0 l 4 2 l 0 2 l 0 1 l", "0 0 m 4 0 l 4 2 m 0 2 l"})
        EXPECT_FALSE(pathIsRectangle(pathOf(other))) << other;
}

}  // namespace
}  // namespace nimbrel::test
