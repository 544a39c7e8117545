/*
 * Turns the drawing calls of a device into PostScript text. The free functions write to whichever
 * writer they are given, in the coordinates of the device context; the methods of YRipPSDevice
 * convert pixels to colours and raster rectangles to context ones, then call them with the
 * device's own writer. The constructor opens a save that the destructor undoes, so all page output
 * has to fall between the two.
 */
#include "render/postscript/device.h"

#include <utility>

#include "colour/shadings/shading.h"
#include "raster/surfaces/context_units.h"

namespace nimbrel {
namespace {

PostScriptMask stencilOf(const DeviceMask& mask) { return {{mask.rows, overUnitSquare(mask.rows)}, mask.paintedBit}; }

// Inverted rectangles count as empty too, so no negative width or height reaches the program.
bool isEmpty(const QUDeviceRect& rect) { return rect.right <= rect.left || rect.bottom <= rect.top; }

}  // namespace

void fillRect(PostScriptWriter& out, const QUDeviceRect& rect, DeviceContext::Color color) {
    if (isEmpty(rect)) return;
    YRipPSSetRGB(out, color);
    // Takes a corner and a size: left 10, top 20, right 110 and bottom 50 print 10 20 100 30.
    out.print(rect.left, ' ', rect.top, ' ', rect.right - rect.left, ' ', rect.bottom - rect.top, " rectfill\n");
}

void fillPath(PostScriptWriter& out, const DevicePath& path, DeviceFillRule rule, DeviceContext::Color color) {
    YRipPSWritePath(out, path);
    YRipPSSetRGB(out, color);
    // The cast carries the number over unchanged, so both enumerations must give their rules the
    // same values.
    YRipPSFill(out, static_cast<FillRule>(rule));
}

void strokePath(PostScriptWriter& out, const DevicePath& path, const DevicePen& pen, DeviceContext::Color color) {
    YRipPSWritePath(out, path);
    YRipPSSetRGB(out, color);
    strokeWith(out, {.width = double(pen.width),
                     .cap = pen.cap,
                     .join = pen.join,
                     .miterLimit = pen.miterLimit,
                     .dashes = {pen.dashes.begin(), pen.dashes.end()}});
}

void clipPath(PostScriptWriter& out, const DevicePath& path, DeviceFillRule rule) {
    YRipPSWritePath(out, path);
    // The clip operators leave the current path in place, and without newpath the next path would
    // be added to it.
    out.print(rule == DeviceFillRule::NonZero ? "clip newpath\n" : "eoclip newpath\n");
}

void drawImage(PostScriptWriter& out, int32_t level, const QUDeviceRect& target, const DeviceImage& image,
               const DeviceMask* mask) {
    if (isEmpty(target)) return;
    PostScriptImage picture{{image.rows, overUnitSquare(image.rows)}, image.bitsPerPixel, image.palette};
    // The save confines the unit square's matrix, and any pattern a masked picture sets, to this
    // one picture.
    YRipPSGSave(out);
    placeUnitSquare(out, toRaster(target));
    if (mask)
        writeMaskedImage(out, level, picture, stencilOf(*mask));
    else
        YRipPSWriteImage(out, picture);
    YRipPSGRestore(out);
}

void drawStencil(PostScriptWriter& out, const QUDeviceRect& target, const DeviceMask& mask,
                 DeviceContext::Color color) {
    if (isEmpty(target)) return;
    // Set before the save, so the restore does not take the colour back.
    YRipPSSetRGB(out, color);
    YRipPSGSave(out);
    placeUnitSquare(out, toRaster(target));
    YRipPSWriteImageMask(out, stencilOf(mask));
    YRipPSGRestore(out);
}

YRipPSDevice::YRipPSDevice(DeviceContext& context, int32_t languageLevel)
    : out([&context](std::string_view text) { context.passThrough(text); }), level(languageLevel) {
    isPostScript = true;
    width = context.width;
    height = context.height;
    xResolution = yResolution = context.resolution;
    out.print("save\ngsave\n");
}

YRipPSDevice::~YRipPSDevice() {
    // An exception must not leave a destructor, so the closing text is written inside attempt. The
    // loop stops with the save object on top of the stack, where restore expects it.
    attempt([&] {
        // A draw that fails may leave operands above the saved state.
        out.print("grestore\n{dup type/savetype eq{exit}if pop}loop restore\n");
        out.flush();
    });
}

const NativeShading* YRipPSDevice::nativeShading(const std::shared_ptr<YRipShading>& shading, const YRipState& state,
                                                 const FloatMatrix& matrix) {
    if (state.transfer) return nullptr;
    // Printers take forever over a shading that is squeezed more than this.
    constexpr double mostSqueezed = 10'000;
    const auto [least, most] = std::minmax({matrix.xScale(), matrix.yScale()});
    // Written as a negation so that NaN scales are refused too. Scales of 0.01 and 50 pass, as
    // 0.01 * 10,000 is 100; 0.001 gives 10 and fails.
    if (!(least * mostSqueezed >= most)) return nullptr;
    if (level < 3 || !shading || !YRipShadingInit(*shading)) return nullptr;
    // Translates only when the shading changes, and remembers a failed translation as well.
    // Holding the shared pointer keeps the old shading alive, so a new one can't turn up at the
    // same address and be mistaken for it.
    if (std::exchange(lastShading_, shading) != shading) lastNative_ = YRipPSWriteShading(*shading);
    // Tested at each call, outside the cached result, because the same shading may be asked for
    // both inside and outside a procedure.
    if (!lastNative_ || (lastNative_->holdsProgramData && out.isInProcedure())) return nullptr;
    return &*lastNative_;
}

void YRipPSDevice::fillPath(const DevicePath& path, DeviceFillRule rule, PackedPixel pixel) {
    // The qualification is needed, since the method hides the free function of the same name.
    nimbrel::fillPath(out, path, rule, contextColor(pixel));
}

void YRipPSDevice::strokePath(const DevicePath& path, const DevicePen& pen, PackedPixel pixel) {
    nimbrel::strokePath(out, path, pen, contextColor(pixel));
}

void YRipPSDevice::drawImage(const YRipIRect& target, const DeviceImage& image, const DeviceMask* mask) {
    nimbrel::drawImage(out, level, toContext(target), image, mask);
}

void YRipPSDevice::drawStencil(const YRipIRect& target, const DeviceMask& mask, PackedPixel pixel) {
    nimbrel::drawStencil(out, toContext(target), mask, contextColor(pixel));
}

void YRipPSDevice::fillArea(const YRipIRect& area, PackedPixel pixel) {
    nimbrel::fillRect(out, toContext(area), contextColor(pixel));
}

}  // namespace nimbrel
