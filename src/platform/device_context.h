// The abstract device context: what pages are drawn on when the target belongs to the operating system or to a printer.
#pragma once

#include <nimbrel/platform.h>

#include <array>
#include <cstddef>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace nimbrel {

struct DevicePoint {
    double x = 0;
    double y = 0;

    bool operator==(const DevicePoint&) const = default;
};

/// Figures of lines and cubic curves. Those that are drawn on a context have whole pixels as coordinates, but for what
/// a wide pen strokes.
struct DevicePath {
    /// Each takes one point, but for Curve, which takes three, and Close, which takes none.
    enum class Verb : uint8_t { Move, Line, Curve, Close };

    std::vector<Verb> verbs;
    std::vector<DevicePoint> points;

    void moveTo(DevicePoint point) { add(Verb::Move, point); }
    void lineTo(DevicePoint point) { add(Verb::Line, point); }
    void curveTo(DevicePoint control1, DevicePoint control2, DevicePoint end) {
        add(Verb::Curve, control1);
        points.insert(points.end(), {control2, end});
    }
    void close() { verbs.push_back(Verb::Close); }

    bool operator==(const DevicePath&) const = default;

private:
    void add(Verb verb, DevicePoint point) {
        verbs.push_back(verb);
        points.push_back(point);
    }
};

enum class DeviceFillRule : uint8_t { EvenOdd = 0, NonZero = 1 };

/// Lengths are in pixels, caps and joins numbered as in PDF.
struct DevicePen {
    int32_t width = 1;
    int32_t cap = 0;
    int32_t join = 0;
    double miterLimit = 10;
    std::vector<int32_t> dashes{};  ///< lengths drawn and skipped in turn; empty for a solid line
};

/// Borrowed rows of samples, each padded to whole bytes, the high bits first.
struct DeviceRows {
    const uint8_t* data = nullptr;  ///< the row that lands at the top of the target
    ptrdiff_t stride = 0;           ///< from a row to the one below it; negative where rows are stored bottom first
    int32_t width = 0;
    int32_t height = 0;
    int32_t firstColumn = 0;  ///< samples to skip at the start of each row
};

struct DeviceImage {
    DeviceRows rows;
    int32_t bitsPerPixel = 24;              ///< 24 for red, green and blue bytes, or 1, 2, 4 or 8 for indices
    std::span<const uint8_t> palette = {};  ///< red, green and blue bytes of each colour
};

/// One bit for each pixel.
struct DeviceMask {
    DeviceRows rows;
    bool paintedBit = false;  ///< the value of the pixels that are painted; the others are left alone
};

/// A font whose glyphs a context can draw.
class DeviceFont {
public:
    virtual ~DeviceFont() = default;

    /// The outline in units of the em, with y upwards; empty for a blank or missing glyph.
    virtual DevicePath outline(uint16_t glyph) const = 0;

protected:
    DeviceFont() = default;
    DeviceFont(const DeviceFont&) = default;
    DeviceFont& operator=(const DeviceFont&) = default;
};

struct DeviceGlyph {
    uint16_t index = 0;
    int32_t x = 0;  ///< the pixel where the glyph's origin lies
    int32_t y = 0;
};

}  // namespace nimbrel

/// What a QUDeviceContext points to. Device space is whole pixels with y growing downwards. Everything drawn is cut to
/// the current clip. A shape that is filled covers the pixels of its left and top edge, but not those of its right and
/// bottom edge. Drawing never fails: a context that loses output reports it when the host ends the page or the job.
struct QUDeviceContextRec {
    struct alignas(4) Color {
        uint8_t red = 0;
        uint8_t green = 0;
        uint8_t blue = 0;
        uint8_t unused = 0;
    };

    virtual ~QUDeviceContextRec() = default;

    /// Around the current clip.
    virtual QUDeviceRect clipBox() const = 0;

    // The clip is all the state that a context has.
    virtual void save() = 0;
    /// Does nothing without a save.
    virtual void restore() = 0;
    /// Cuts the clip to the path.
    virtual void clipPath(const nimbrel::DevicePath& path, nimbrel::DeviceFillRule rule) = 0;

    virtual void fillRect(const QUDeviceRect& rect, Color color) = 0;
    virtual void fillPath(const nimbrel::DevicePath& path, nimbrel::DeviceFillRule rule, Color color) = 0;
    virtual void strokePath(const nimbrel::DevicePath& path, const nimbrel::DevicePen& pen, Color color) = 0;

    /// Stretches the image over `target`, and so the mask, which may have a size of its own.
    virtual void drawImage(const QUDeviceRect& target, const nimbrel::DeviceImage& image,
                           const nimbrel::DeviceMask* mask = nullptr) = 0;
    virtual void drawStencil(const QUDeviceRect& target, const nimbrel::DeviceMask& mask, Color color) = 0;

    /// Draws each glyph at its place. The matrix [a b c d] takes the em, with y upwards, to pixels.
    virtual void drawGlyphs(const nimbrel::DeviceFont& font, const std::array<double, 4>& matrix,
                            std::span<const nimbrel::DeviceGlyph> glyphs, Color color) = 0;

    /// Copies pixels to rows of red, green and blue bytes, the top row first. What lies outside the clip box, or was
    /// printed, cannot be read and leaves `rows` as it is.
    virtual void readPixels(const QUDeviceRect& rect, uint8_t* rows, ptrdiff_t stride) const = 0;

    /// Whether the context is a PostScript printer, which takes program text for its current page.
    virtual bool takesPostScript() const { return false; }
    virtual void passThrough(std::string_view /*text*/) {}

    /// Whoever keeps something for the context can tell by a weak pointer whether that still exists.
    const std::shared_ptr<const void> lifetime = std::make_shared<char>();

    int32_t width = 0;  ///< of the whole bitmap or sheet
    int32_t height = 0;
    int32_t resolution = 0;  ///< dots per inch
};

namespace nimbrel {

using DeviceContext = QUDeviceContextRec;

}  // namespace nimbrel
