/*
 * Pins down the exact results of the public fixed-point numbers, their decimal text and the matrix
 * functions, including what comes back for values out of range. The numbers count units of
 * 1/65536.
 */
#include "geometry/public_types.h"

#include <cmath>

#include "common/testing.h"

namespace nimbrel {
namespace {

constexpr QUFixed one = QUFixedOne;

TEST(Fixed, ArithmeticCutsRoundsAndOverflowsAsPromised) {
    // Half a unit is cut to 0 in a product, but becomes a whole unit when a float is converted, as
    // -0.5 / 65536 shows below.
    EXPECT_EQ(QUFixedMul(-0x8000, 1), 0);
    EXPECT_EQ(QUFixedMul(-0x18000, 0x20000), -0x30000);
    EXPECT_EQ(QUFixedDiv(one, 3 * one), 0x5555);
    EXPECT_EQ(QUFixedDiv(one, 0), INT32_MIN);
    EXPECT_EQ(FloatToQUFixed(-0.5 / 65536), -1);
    EXPECT_EQ(FloatToQUFixed(40000), INT32_MIN);
    EXPECT_EQ(FloatToQUFixed(NAN), INT32_MIN);
    // Clamping stops at 32767 exactly, where the plain conversion gives INT32_MIN.
    EXPECT_EQ(QUDoubleToFixedClamped(40000), 0x7FFF0000);
    EXPECT_EQ(QURealRectToFixed({-40000, 40000, 0, 0}).left, -INT32_MAX);
    EXPECT_EQ(QUCStringToFixed(" +1.5x"), 0x18000);
}

TEST(Fixed, DecimalText) {
    // The size includes the final null, so 4 leaves room for "3.1". Zeros at the end are dropped,
    // but the sign stays even on "-0".
    const struct {
        double value;
        int decimals, size;
        const char* text;
    } cases[] = {
        {1.25, 1, 32, "1.2"},       {2.5, 0, 32, "3"},      {0.001, 2, 32, "0"}, {-0.00001, 2, 32, "-0"},
        {3.14159, 4, 32, "3.1416"}, {3.14159, 4, 4, "3.1"}, {100, 2, 32, "100"}, {-0.0625, 9, 32, "-0.062507629"}};
    for (const auto& c : cases) {
        char text[32];
        QUFixedToCString(FloatToQUFixed(c.value), text, c.size, c.decimals);
        EXPECT_STREQ(text, c.text);
    }
}

TEST(Matrices, ConcatenateInvertAndBound) {
    QUFixedMatrix matrix = {2 * one, 0, 0, 2 * one, 0, 0};
    const QUFixedMatrix shift = {one, 0, 0, one, 10 * one, 0};
    // The result may be one of the operands. The shift is applied first and then doubled, hence
    // 20; the other order would give 10.
    QUFixedMatrixConcat(&matrix, &matrix, &shift);
    EXPECT_EQ(matrix.h, 20 * one);
    QUFixedMatrixInvert(&matrix, &matrix);
    EXPECT_EQ(matrix.a, one / 2);
    EXPECT_EQ(matrix.h, -10 * one);

    const QURealMatrix turn = {0, 1, -1, 0, 0, 0};
    QURealRect rect = {0, 2, 1, 0};
    QURealMatrixTransformRect(&rect, &turn, &rect);
    EXPECT_EQ(std::tuple(rect.left, rect.top, rect.right, rect.bottom), std::tuple(-2, 1, 0, 0));
    // This matrix takes x y to -y x, a quarter turn counterclockwise with y upwards, so the angle
    // is counted clockwise.
    EXPECT_EQ(QURealMatrixGetRotation(turn), 270);
    EXPECT_EQ(QURealMatrixGetRotation({-1, 0, 0, -1, 0, 0}), 180);
}

}  // namespace
}  // namespace nimbrel
