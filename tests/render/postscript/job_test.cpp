/*
 * Draws one scene through the device interface twice, into a memory bitmap and into a PostScript
 * job, then renders the job at levels 2 and 3 and compares the pixels. A second test compares a
 * whole job with its expected text and checks which calls raise errors. A page must be open before
 * it can be ended, and must be ended before the next one begins.
 */
#include "common/print_fixture.h"

namespace nimbrel::test {
namespace {

constexpr DeviceContext::Color red{200, 0, 0}, green{0, 150, 0}, blue{0, 0, 250};

constexpr int32_t width = 60;
constexpr int32_t height = 40;

DevicePath triangle() {
    DevicePath path;
    path.moveTo({5, 35});
    path.lineTo({30, 2});
    path.curveTo({40, 10}, {50, 20}, {55, 35});
    path.close();
    return path;
}

class WedgeFont final : public DeviceFont {
public:
    DevicePath outline(uint16_t) const override {
        DevicePath path;
        path.moveTo({0, 0});
        path.lineTo({1, 0});
        path.lineTo({0, 1});
        path.close();
        return path;
    }
};

void drawEverything(DeviceContext& context) {
    context.fillRect({1, 1, 59, 39}, {240, 240, 200});
    context.save();
    context.clipPath(triangle(), DeviceFillRule::NonZero);
    const uint8_t samples[] = {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 0};
    // The source starts at the second row and steps back 6 bytes, so the row with 0 0 255 and 255
    // 255 0 comes first.
    context.drawImage({0, 0, 60, 40}, {.rows = {samples + 6, -6, 2, 2}});
    context.restore();
    context.fillRect({2, 2, 10, 10}, red);
    context.strokePath(triangle(), {.width = 4, .cap = 1, .join = 1, .miterLimit = 0}, blue);

    // 0x1B packs the 2-bit indices 0, 1, 2 and 3, one pixel more than the image's width of 3.
    const uint8_t indices[] = {0x1B, 0x1B};
    const uint8_t palette[] = {0, 0, 0, 255, 0, 255, 0, 255, 255, 90, 90, 90};
    const uint8_t bits[] = {0x60};
    const DeviceMask mask{.rows = {bits, 1, 2, 1, 1}, .paintedBit = true};
    context.drawImage({40, 2, 58, 12}, {.rows = {indices, 1, 3, 2, 1}, .bitsPerPixel = 2, .palette = palette});
    context.drawImage({30, 14, 54, 22}, {.rows = {samples, 6, 2, 2}}, &mask);
    context.drawStencil({30, 24, 54, 30}, {.rows = {bits, 1, 4, 1}, .paintedBit = false}, green);
    const DeviceGlyph glyphs[] = {{1, 4, 30}, {1, 16, 30}};
    // The matrix turns the unit wedge into one 10 wide and 14 high; the minus sign is needed
    // because y grows downwards on the page.
    context.drawGlyphs(WedgeFont(), {10, 0, 0, -14}, glyphs, green);
}

TEST(PostScriptJob, PrintsWhatABitmapShows) {
    std::string bitmap(width * height * 3, '\xFF');
    const QUDeviceContext context = QUBitmapContextCreate(bitmap.data(), width, height, width * 3, 72, nullptr);
    drawEverything(*context);
    QUDeviceContextDelete(context);

    PrintJob job(72, width, height);
    drawEverything(*job.context);
    const std::string text = job.finish();
    for (const int32_t level : {2, 3}) {
        const std::string page = printed(text, level, width, height);
        // The two decide differently on the pixels of an edge.
        int32_t different = 0;
        for (size_t pixel = 0; pixel < bitmap.size() / 3; ++pixel) {
            const auto sample = [&](const std::string& picture, size_t k) { return uint8_t(picture[3 * pixel + k]); };
            // The bitmap stores its channels in the reverse order of the page, hence 0 against 2.
            // A pixel counts once however many channels differ.
            different += std::abs(sample(page, 0) - sample(bitmap, 2)) > 2 ||
                         std::abs(sample(page, 1) - sample(bitmap, 1)) > 2 ||
                         std::abs(sample(page, 2) - sample(bitmap, 0)) > 2;
        }
        // The limit is 150 of 2400 pixels, about 6 percent.
        EXPECT_LT(different, 150) << "level " << level;
    }
}

TEST(PostScriptJob, HasSheetsOfTheirOwnSizeAndReportsFailures) {
    PrintJob job(144, 200, 100);
    job.context->save();
    job.context->passThrough("gsave grestore\n");
    EXPECT_RAISES(error::BadParameter, QUPostScriptJobBeginPage(job.context, 1, 1));
    QUPostScriptJobEndPage(job.context);
    EXPECT_RAISES(error::BadParameter, QUPostScriptJobEndPage(job.context));
    QUPostScriptJobBeginPage(job.context, 50, 300);
    // At 144 dpi a unit is half a point, so 200 by 100 becomes 100 by 50. The save without a
    // restore is closed by the page's end, which explains the extra grestore.
    EXPECT_EQ(job.finish(),
              "%!PS\n"
              "<< /PageSize [100 50] >> setpagedevice\n"
              "gsave [0.5 0 0 -0.5 0 50] concat\n"
              "gsave\ngsave grestore\ngrestore\ngrestore showpage\n"
              "<< /PageSize [25 150] >> setpagedevice\n"
              "gsave [0.5 0 0 -0.5 0 150] concat\n"
              "grestore showpage\n%%EOF\n");

    // Every write fails here, and both the page's end and the job's end have to report it.
    const auto refuse = [](const void*, int32_t, void*) -> QUErrorCode { return error::FileIO; };
    const QUDeviceContext failing = QUPostScriptJobCreate(nullptr, refuse, nullptr, 72);
    QUPostScriptJobBeginPage(failing, 10, 10);
    EXPECT_RAISES(error::FileIO, QUPostScriptJobEndPage(failing));
    EXPECT_RAISES(error::FileIO, QUPostScriptJobEnd(failing));
    EXPECT_RAISES(error::BadParameter, QUPostScriptJobCreate(nullptr, nullptr, nullptr, 72));
}

}  // namespace
}  // namespace nimbrel::test
