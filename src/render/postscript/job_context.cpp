// The device context that writes a PostScript job to a file or to a host's procedure.
#include <nimbrel/files.h>

#include <memory>

#include "render/postscript/device.h"
#include "support/error.h"

namespace nimbrel {
namespace {

constexpr double pointsPerInch = 72;

/// What is drawn on the context itself keeps to what every printer knows.
constexpr int32_t level = 2;

// Drawing belongs between beginPage and endPage, and end comes last. A width above zero is what
// marks a page as open. Calls become text in out_, which passes it to send and so to output_. The
// first error stays in error_, and both endPage and end report it.
class PostScriptJob final : public DeviceContext {
public:
    /// Takes the text and returns an error code.
    using Output = std::function<QUErrorCode(std::string_view)>;

    // Printing the header may already reach send, so nothing that send uses may be set up later
    // than out_.
    PostScriptJob(Output output, int32_t dotsPerInch)
        : output_(std::move(output)), out_([this](std::string_view text) { send(text); }) {
        resolution = dotsPerInch;
        out_.print("%!PS\n");
    }

    void beginPage(int32_t columns, int32_t rows) {
        require(!isPageOpen() && columns > 0 && rows > 0);
        width = columns;
        height = rows;
        const double scale = pointsPerInch / resolution;
        out_.print("<< /PageSize [", width * scale, ' ', height * scale, "] >> setpagedevice\n");
        // Puts row 0 at the top, as PostScript's y axis points upwards. At 600 dots per inch, a
        // page of 5100 by 6600 pixels has a scale of 0.12 and measures 612 by 792 points, and row
        // y lies at 792 - 0.12 y.
        out_.print("gsave [", scale, " 0 0 ", -scale, " 0 ", height * scale, "] concat\n");
    }

    // Closes the saves that the caller left open, so that the grestore below meets the gsave of
    // beginPage.
    QUErrorCode endPage() {
        require(isPageOpen());
        while (saves_ > 0) restore();
        out_.print("grestore showpage\n");
        // A failure in text that is still held back would otherwise be missing from the result.
        out_.flush();
        width = height = 0;
        return error_;
    }

    QUErrorCode end() {
        // The result can be ignored, because error_ keeps it for the return below.
        if (isPageOpen()) endPage();
        out_.print("%%EOF\n");
        out_.flush();
        return error_;
    }

    // The whole page, whatever clipPath has cut away, and empty while no page is open.
    QUDeviceRect clipBox() const override { return {0, 0, width, height}; }

    void save() override {
        YRipPSGSave(out_);
        ++saves_;
    }

    void restore() override {
        // The gsave of beginPage isn't counted, so a surplus restore cannot take away the page's
        // matrix.
        if (saves_ == 0) return;
        YRipPSGRestore(out_);
        --saves_;
    }

    void clipPath(const DevicePath& path, DeviceFillRule rule) override { nimbrel::clipPath(out_, path, rule); }

    void fillRect(const QUDeviceRect& rect, Color color) override { nimbrel::fillRect(out_, rect, color); }
    void fillPath(const DevicePath& path, DeviceFillRule rule, Color color) override {
        nimbrel::fillPath(out_, path, rule, color);
    }
    void strokePath(const DevicePath& path, const DevicePen& pen, Color color) override {
        nimbrel::strokePath(out_, path, pen, color);
    }

    void drawImage(const QUDeviceRect& target, const DeviceImage& image, const DeviceMask* mask) override {
        nimbrel::drawImage(out_, level, target, image, mask);
    }
    void drawStencil(const QUDeviceRect& target, const DeviceMask& mask, Color color) override {
        nimbrel::drawStencil(out_, target, mask, color);
    }

    void drawGlyphs(const DeviceFont& font, const std::array<double, 4>& matrix, std::span<const DeviceGlyph> glyphs,
                    Color color) override {
        const auto [a, b, c, d] = matrix;
        // Glyphs are filled as outlines, so the job needs no fonts. The matrix is concatenated
        // anew for each one, hence the save around it.
        for (const DeviceGlyph& glyph : glyphs) {
            YRipPSGSave(out_);
            out_.print('[', a, ' ', b, ' ', c, ' ', d, ' ', glyph.x, ' ', glyph.y, "] concat\n");
            nimbrel::fillPath(out_, font.outline(glyph.index), DeviceFillRule::NonZero, color);
            YRipPSGRestore(out_);
        }
    }

    // Leaves the caller's rows untouched, as a job is text and holds no pixels.
    void readPixels(const QUDeviceRect& /*rect*/, uint8_t* /*rows*/, ptrdiff_t /*stride*/) const override {}

    bool takesPostScript() const override { return true; }
    // Shares the writer with the drawing calls, which keeps the text in the order of the calls.
    void passThrough(std::string_view text) override { out_.print(text); }

private:
    bool isPageOpen() const { return width > 0; }

    /// After a failure the rest of the job is dropped.
    void send(std::string_view text) {
        if (error_ == 0) error_ = output_(text);
    }

    // Must stay ahead of out_, as must error_: members are built in the order of declaration and
    // destroyed in the reverse one.
    Output output_;
    QUErrorCode error_ = 0;
    PostScriptWriter out_;
    int32_t saves_ = 0;
};

// Fails for null and for a context of another kind, as the cast gives null for both.
PostScriptJob& jobOf(QUDeviceContext context) {
    auto* job = dynamic_cast<PostScriptJob*>(context);
    require(job);
    return *job;
}

PostScriptJob::Output outputTo(QUFile file) {
    return [file](std::string_view text) {
        return attempt([&] {
            const auto size = static_cast<int32_t>(text.size());
            // A short write counts as a failure too. The exception becomes the code that send
            // stores.
            require(QUFileWrite(file, text.data(), size) == size, error::FileIO);
        });
    };
}

PostScriptJob::Output outputTo(QUJobOutputProc procedure, void* clientData) {
    return [=](std::string_view text) {
        return attempt([&] { raiseIf(procedure(text.data(), static_cast<int32_t>(text.size()), clientData)); });
    };
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUDeviceContext QUPostScriptJobCreate(QUFile file, QUJobOutputProc procedure, void* clientData, int32_t resolution) {
    return guarded([&]() -> QUDeviceContext {
        // One target is enough, and the file wins when both are given.
        require((file || procedure) && resolution > 0);
        return new PostScriptJob(file ? outputTo(file) : outputTo(procedure, clientData), resolution);
    });
}

void QUPostScriptJobBeginPage(QUDeviceContext job, int32_t width, int32_t height) {
    guarded([&] { jobOf(job).beginPage(width, height); });
}

void QUPostScriptJobEndPage(QUDeviceContext job) {
    guarded([&] { raiseIf(jobOf(job).endPage()); });
}

void QUPostScriptJobEnd(QUDeviceContext job) {
    guarded([&] {
        // Takes ownership once the handle has proved to be a job. The job is deleted even if end
        // reports an error, so the handle is invalid afterwards.
        const std::unique_ptr<PostScriptJob> owned(&jobOf(job));
        raiseIf(owned->end());
    });
}
