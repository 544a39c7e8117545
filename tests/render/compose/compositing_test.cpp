/*
 * Checks the integer compositing of layers against a model in doubles. An object is painted on a
 * Layer and on a model::Group in the same order, after which expectMatches compares alpha and
 * premultiplied colour. Nested groups are opened from the outside in and composited from the
 * inside out, because a child starts from what its parent holds at that moment. The remaining
 * tests do without the model: they compare short runs with a long one, and check blend rows, fast
 * arithmetic and an oversized layer directly.
 */
#include <random>

#include "common/testing.h"
#include "reference_model.h"
#include "render/compose/group_composite.h"

namespace nimbrel::test {
namespace {

using model::Object;

constexpr int32_t width = 300;  // more than one chunk
constexpr YRipIRect wholeRow{0, 1, width, 0};
constexpr std::array storages{ColorStorage::Straight, ColorStorage::Premultiplied};
constexpr model::Color orange{0.9, 0.55, 0.2};
constexpr model::Color teal{0.15, 0.6, 0.7};
constexpr model::Color plum{0.6, 0.25, 0.5};

void paint(Layer& layer, const Object& object) {
    std::array<uint16_t, 3> color;
    std::ranges::transform(object.color, color.begin(), [](double c) { return uint16_t(c * 65535); });
    layer.prepare(wholeRow);
    // Shape goes in as coverage and opacity as a separate 16-bit value. They must not be
    // multiplied beforehand, since a knockout group removes earlier paint according to shape
    // alone.
    RunPainter(layer, {color.data(), pixel::fromOpacity(float(object.opacity)), object.mode})
        .paint({.count = width, .coverage = uint8_t(std::lround(object.shape * 255))});
}

void expectMatches(const Layer& layer, const model::Group& expected) {
    constexpr double tolerance = 4;  // levels; every step truncates to a byte
    // The first and last pixels fall in different chunks, so a mistake in carrying on from one
    // chunk to the next shows up at the far end.
    for (int32_t x : {0, width - 1}) {
        const double alpha = *layer.alpha.at(x, 0);
        EXPECT_NEAR(alpha, expected.alpha() * 255, tolerance);
        for (size_t k = 0; k < 3; ++k) {
            // Straight colour is multiplied by alpha before the comparison: 200 at alpha 128
            // counts as about 100. This way both storages are held to the same expectation, and
            // errors weigh less where little is visible.
            const double premultiplied = layer.buffer.at(x, 0)[k] * (layer.isPremultiplied() ? 1 : alpha / 255);
            EXPECT_NEAR(premultiplied, expected.color[k] * expected.alpha() * 255, tolerance);
        }
    }
}

TEST(Compositing, EveryBlendModeFollowsTheStandard) {
    for (ColorStorage storage : storages)
        for (int mode = 0; mode < 16; ++mode)
            for (auto [under, over] : {std::pair{1.0, 1.0}, {1.0, 0.4}, {0.6, 1.0}, {0.5, 0.7}}) {
                SCOPED_TRACE(testing::Message() << int(storage) << " mode " << mode << ' ' << under << ' ' << over);
                Layer layer({storage, nullptr, 3}, width, 1);
                model::Group expected;
                for (const Object& object : {Object{orange, 1, under}, Object{teal, 1, over, BlendMode(mode)}}) {
                    paint(layer, object);
                    expected.paint(object);
                }
                expectMatches(layer, expected);
            }
}

TEST(Compositing, NestedGroupsFollowTheStandard) {
    const Object page{orange};
    const Object first{teal, 1, 0.6, BlendMode::Multiply};
    // A shape below 1 together with an opacity below 1 is what separates the two in the formulas.
    // With shape 1 throughout, confusing them could go unnoticed.
    const Object second{plum, 0.8, 0.5, BlendMode::Screen};
    for (ColorStorage storage : storages)
        for (int flags = 0; flags < 16; ++flags) {
            SCOPED_TRACE(testing::Message() << int(storage) << " flags " << flags);
            // The four bits run through the 16 combinations. Flags 6, for example, means a
            // knockout outer group that is not isolated, with an isolated inner group that does
            // not knock out.
            const bool outerIsolated = flags & 1, outerKnockout = flags & 2;
            const bool innerIsolated = flags & 4, innerKnockout = flags & 8;
            Layer top({storage, nullptr, 3}, width, 1);
            model::Group expectedTop;
            paint(top, page);
            expectedTop.paint(page);

            // The page has to be painted before this layer is made, and the second object before
            // the inner one, because a group that is not isolated takes its backdrop from its
            // parent at creation.
            Layer outer(top, wholeRow, outerIsolated, outerKnockout);
            model::Group expectedOuter = expectedTop.child(outerIsolated, outerKnockout);
            paint(outer, second);
            expectedOuter.paint(second);

            Layer inner(outer, wholeRow, innerIsolated, innerKnockout);
            model::Group expectedInner = expectedOuter.child(innerIsolated, innerKnockout);
            for (const Object& object : {first, second}) {
                paint(inner, object);
                expectedInner.paint(object);
            }

            compositeGroup(inner, outer, wholeRow, {.opacity = pixel::fromOpacity(0.8F)});
            expectedOuter.paint(expectedInner.result(0.8, BlendMode::Normal));
            compositeGroup(outer, top, wholeRow, {.blendMode = BlendMode::Darken});
            expectedTop.paint(expectedOuter.result(1, BlendMode::Darken));
            expectMatches(top, expectedTop);
        }
}

TEST(Compositing, ShortRunsPaintExactlyAsLongOnes) {
    std::mt19937 random(1);
    std::array<uint8_t, width> shape;
    // About a sixth of the values are clamped to 0 and nearly a fifth to 255, so empty, partial
    // and full coverage all occur within short stretches. The cast to int comes before the
    // subtraction, which would wrap in unsigned arithmetic.
    std::ranges::generate(shape, [&] { return uint8_t(std::clamp(int(random() % 400) - 70, 0, 255)); });
    const std::array<uint16_t, 3> color{1000, 40000, 65535};
    for (uint16_t opacity : {uint16_t{30000}, pixel::one})
        for (int32_t count : {3, 4, 5, 15}) {
            Layer whole({ColorStorage::Premultiplied, nullptr, 3}, width, 1);
            Layer pieces(whole.format(), width, 1);
            for (Layer* layer : {&whole, &pieces}) paint(*layer, {orange, 1, 0.7});
            // As an alpha the row has the same effect, but takes no shortcut.
            RunPainter(whole, {color.data(), opacity}).paint({.count = width, .alpha = shape.data()});
            // The lengths 3, 4, 5 and 15 all divide 300, so the last piece ends exactly at the end
            // of the row. A length that did not would read past shape.
            for (int32_t x = 0; x < width; x += count)
                RunPainter(pieces, {color.data(), opacity}).paint({.x = x, .count = count, .shape = shape.data() + x});
            EXPECT_TRUE(std::equal(whole.buffer.row(0), whole.buffer.row(1), pieces.buffer.row(0))) << count;
            EXPECT_TRUE(std::equal(whole.alpha.row(0), whole.alpha.row(1), pieces.alpha.row(0))) << count;
        }
}

TEST(Blend, NonSeparableModesPassOtherComponentsThrough) {
    const std::array<uint16_t, 4> source{100, 200, 300, 400}, backdrop{5000, 6000, 7000, 8000};
    std::array<uint16_t, 4> result{};
    const BlendOperands row{result.data(), source.data(), backdrop.data(), 4};
    // The same four values are read first as four pixels of one component, then as one pixel of
    // four. A single component has no hue, so Hue keeps the backdrop and Luminosity takes the
    // source.
    YRipBlendRow(row, BlendMode::Hue, 1);
    EXPECT_EQ(result, backdrop);
    YRipBlendRow(row, BlendMode::Luminosity, 1);
    EXPECT_EQ(result, source);
    YRipBlendRow(row, BlendMode::Color, 4);
    EXPECT_EQ(result[3], backdrop[3]);
}

TEST(PixelMath, ShortcutsDivideExactly) {
    // The divisor starts at 1 because the quotient by 0 has no exact value to compare with. The
    // result can exceed a byte: 255 over 1 gives 65025.
    for (uint32_t a = 0; a < 256; ++a)
        for (uint32_t b = 1; b < 256; ++b) ASSERT_EQ(pixel::quotient(uint8_t(a), uint8_t(b)), 255 * a / b);
    // Even 65535 * 65535 fits in 32 unsigned bits, so the expected value on the right cannot wrap.
    for (uint32_t a = 0; a <= 65535; ++a)
        for (uint32_t b : {0U, 1U, 257U, 32767U, 43690U, 65534U, 65535U}) ASSERT_EQ(pixel::mul(a, b), a * b / 65535);
}

TEST(Layer, RefusesASizeThatDoesNotFit) {
    // This asks for 2 to the power of 40 pixels, which a 32-bit size cannot express. The layer has
    // to report the failure instead of allocating a wrapped, smaller size.
    EXPECT_RAISES(error::OutOfMemory, Layer({ColorStorage::Straight, nullptr, 3}, 1 << 20, 1 << 20));
}

}  // namespace
}  // namespace nimbrel::test
