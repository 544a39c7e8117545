/*
 * Draws on a small bitmap in memory and compares the result with a picture in text. Each test
 * hands a drawing function to drawn, which creates the pixels and the context, runs the function
 * and turns the blue byte of each pixel into a character. Shapes, clips, images and masks are laid
 * on whole pixels where possible, so the expected pictures can be worked out by hand.
 */
#include <functional>

#include "common/testing.h"
#include "platform/device_context.h"
#include "support/ownership.h"

namespace nimbrel::test {
namespace {

// Blue is 3, so whatever is painted with it shows as the digit 3.
constexpr DeviceContext::Color ink{1, 2, 3};

DevicePath rectangle(double left, double top, double right, double bottom) {
    DevicePath path;
    path.moveTo({left, top});
    path.lineTo({right, top});
    path.lineTo({right, bottom});
    path.lineTo({left, bottom});
    path.close();
    return path;
}

DevicePath line(DevicePoint from, DevicePoint to) {
    DevicePath path;
    path.moveTo(from);
    path.lineTo(to);
    return path;
}

/// What is drawn on a bitmap of 8 x 5 pixels: a digit for the blue of each painted pixel, a dot for the others.
std::string drawn(const std::function<void(DeviceContext&)>& draw, const QUDeviceRect* clipBox = nullptr) {
    // Four spare bytes make a row 28 bytes long, so code that takes 3 * width for the stride would
    // shift the rows.
    constexpr int32_t width = 8, height = 5, stride = 3 * width + 4;
    std::vector<uint8_t> pixels(stride * height, 0);
    const Owned<QUDeviceContext, QUDeviceContextDelete> context(
        QUBitmapContextCreate(pixels.data(), width, height, stride, 300, clipBox));
    draw(*context);
    std::string picture;
    for (int32_t y = 0; y < height; ++y, picture += '\n')
        for (int32_t x = 0; x < width; ++x) {
            // Blue is the first byte of a pixel. Only values from 1 to 9 give a digit, and
            // painting with blue 0 looks the same as not painting.
            const uint8_t blue = pixels[y * stride + 3 * x];
            picture += blue ? static_cast<char>('0' + blue) : '.';
        }
    return picture;
}

class SquareFont final : public DeviceFont {
public:
    // Glyph 7 is half a unit wide and one high. Any other glyph has an empty outline and must
    // leave no mark.
    DevicePath outline(uint16_t glyph) const override { return glyph == 7 ? rectangle(0, 0, 0.5, 1) : DevicePath{}; }
};

TEST(BitmapContext, PaintsTheLeftAndTopEdgeOfAShapeButNotTheOthers) {
    struct Case {
        std::function<void(DeviceContext&)> draw;
        const char* picture;
    };
    DevicePath ring = rectangle(0, 0, 7, 5);
    const DevicePath hole = rectangle(2, 1, 5, 4);
    // Both rectangles run in the same direction, so only the even-odd rule leaves the middle open;
    // the nonzero rule would fill it.
    ring.verbs.insert(ring.verbs.end(), hole.verbs.begin(), hole.verbs.end());
    ring.points.insert(ring.points.end(), hole.points.begin(), hole.points.end());
    const Case cases[] = {
        {[](auto& context) {
             context.fillRect({-4, 1, 3, 3}, ink);
         },
         "........\n333.....\n333.....\n........\n........\n"},
        {[](auto& context) { context.fillPath(rectangle(1, 1, 3, 4), DeviceFillRule::NonZero, ink); },
         "........\n.33.....\n.33.....\n.33.....\n........\n"},
        {[&](auto& context) { context.fillPath(ring, DeviceFillRule::EvenOdd, ink); },
         "3333333.\n33...33.\n33...33.\n33...33.\n3333333.\n"},
        {[](auto& context) {
             // The cap adds half the width at both ends, giving 0.5 to 6.5 across and 1.5 to 2.5
             // down. Edges at half a pixel count as the next whole one, which leaves columns 1 to
             // 6 of row 2.
             context.strokePath(line({1, 2}, {6, 2}), {.width = 1, .cap = 2}, ink);
         },
         "........\n........\n.333333.\n........\n........\n"},
        {[](auto& context) {
             context.strokePath(line({1, 2}, {5, 2}), {.width = 2}, ink);
         },
         "........\n.3333...\n.3333...\n........\n........\n"},
        {[](auto& context) {
             context.strokePath(line({0, 2}, {8, 2}), {.width = 2, .dashes = {2, 2}}, ink);
         },
         "........\n33..33..\n33..33..\n........\n........\n"},
        {[](auto& context) {
             // The matrix makes glyph 7 two pixels wide and three high, growing upwards from its
             // origin. At (1, 4) it covers columns 1 and 2 of rows 1 to 3.
             const DeviceGlyph glyphs[] = {{7, 1, 4}, {8, 3, 4}, {7, 5, 3}};
             context.drawGlyphs(SquareFont(), {4, 0, 0, -3}, glyphs, ink);
         },
         ".....33.\n.33..33.\n.33..33.\n.33.....\n........\n"},
    };
    for (const Case& one : cases) EXPECT_EQ(drawn(one.draw), one.picture);
}

TEST(BitmapContext, CutsEverythingToAClipThatIsSavedAndRestored) {
    const QUDeviceRect clipBox{0, 0, 6, 4};
    const auto fillAll = [](DeviceContext& context, uint8_t blue) { context.fillRect({0, 0, 99, 99}, {0, 0, blue}); };
    const auto draw = [&](DeviceContext& context) {
        // Nothing has been saved yet, so this must change nothing; the clip box given at creation
        // still holds for the next fill.
        context.restore();
        fillAll(context, 1);
        context.save();
        context.clipPath(rectangle(1, 1, 5, 9), DeviceFillRule::NonZero);
        fillAll(context, 2);
        context.save();
        context.clipPath(rectangle(0, 0, 3, 3), DeviceFillRule::NonZero);
        // The new clip is cut with the one in force: 1 to 5 by 1 to 9 and 0 to 3 by 0 to 3 leave 1
        // to 3 both ways.
        const QUDeviceRect box = context.clipBox();
        EXPECT_EQ((std::array{box.left, box.top, box.right, box.bottom}), (std::array{1, 1, 3, 3}));
        fillAll(context, 3);
        context.restore();
        // Back under the first path, the bar from 0 to 9 is painted only in columns 1 to 4.
        context.fillRect({0, 3, 9, 4}, {0, 0, 5});
    };
    EXPECT_EQ(drawn(draw, &clipBox), "111111..\n133221..\n133221..\n155551..\n........\n");
}

TEST(BitmapContext, StretchesImagesAndMasksToTheNearestSamples) {
    const uint8_t samples[] = {0x1B, 0xE4};  // the indices 0 1 2 3 and 3 2 1 0
    // There are three colours, with blue 1, 2 and 3. Index 3 has no entry and shows as dots.
    const uint8_t palette[] = {0, 0, 1, 0, 0, 2, 0, 0, 3};
    const uint8_t bits[] = {0x20, 0x40};
    const DeviceImage image{.rows = {samples, 1, 4, 2}, .bitsPerPixel = 2, .palette = palette};
    // Starts at the second row and steps back, which turns the image upside down, and skips the
    // first column. The rows are then indices 2 1 and 1 2, or blue 3 2 and 2 3.
    const DeviceImage flipped{.rows = {samples + 1, -1, 2, 2, 1}, .bitsPerPixel = 2, .palette = palette};
    // Skipping one bit leaves 0 1 and 1 0. As 0 is the painted bit, the upper left and lower right
    // quarters are painted.
    const DeviceMask mask{.rows = {bits, 1, 2, 2, 1}, .paintedBit = false};

    EXPECT_EQ(drawn([&](auto& context) {
                  context.drawImage({0, 0, 8, 4}, image);
              }),
              "112233..\n112233..\n..332211\n..332211\n........\n");
    EXPECT_EQ(drawn([&](auto& context) {
                  // Each sample is two pixels wide. The target starts at -1, so the first pixel
                  // column falls off and 3322 shows as 322.
                  context.drawImage({-1, 1, 3, 3}, flipped);
              }),
              "........\n322.....\n233.....\n........\n........\n");
    EXPECT_EQ(drawn([&](auto& context) {
                  // The mask has two columns and the image four; each is stretched over the whole
                  // target by itself.
                  context.drawImage({0, 0, 8, 4}, image, &mask);
              }),
              "1122....\n1122....\n....2211\n....2211\n........\n");
    EXPECT_EQ(drawn([&](auto& context) {
                  context.drawStencil({4, 1, 8, 5}, mask, ink);
              }),
              "........\n....33..\n....33..\n......33\n......33\n");
}

}  // namespace
}  // namespace nimbrel::test
