#include "render/postscript/shading_raster.h"

#include "colour/shadings/shading.h"
#include "raster/surfaces/bit_mask.h"
#include "raster/surfaces/pixel_buffer.h"
#include "render/postscript/mask_outline.h"

namespace nimbrel {
namespace {

constexpr double mostDotsPerInch = 150;

/// Several pages' worth: only the cell of a pattern can be larger, and most of that could not show.
constexpr int64_t mostPixels = 1 << 26;

YRipIRect dividedBy(double scale, const YRipIRect& box) {
    const auto down = [&](int32_t value) { return static_cast<int32_t>(std::floor(value / scale)); };
    const auto up = [&](int32_t value) { return static_cast<int32_t>(std::ceil(value / scale)); };
    return {down(box.left), up(box.top), up(box.right), down(box.bottom)};
}

YRipMatrix dividedBy(double scale, const YRipMatrix& matrix) {
    const auto factor = static_cast<float>(1 / scale);
    return YRipMatrixConcat(matrix, {factor, 0, 0, factor, 0, 0});
}

}  // namespace

void YRipPSRasterShading(YRipPSDevice& device, const PixelScope& scope, const PlacedShading& placed,
                         const YRipIRect& box) {
    if (!YRipShadingInit(placed.shading)) return;
    const double scale = std::max(device.xResolution / mostDotsPerInch, 1.0);
    const YRipMatrix matrix = dividedBy(scale, placed.matrix);
    YRipIRect area = dividedBy(scale, box);
    if (const auto bounds = YRipShadingGetDeviceBounds(placed.shading, matrix))
        area = YRipIRectIntersect(area, *bounds);
    if (YRipIRectIsEmpty(area) || int64_t{area.width()} * area.height() > mostPixels) return;

    YRipPixelBuffer pixels;
    YRipPixelBufferInit(pixels, scope.format().colorSpace, scope.format().components, area.width(), area.height());
    YRipBitMask painted;
    YRipBitMaskInit(painted, area.width(), area.height());
    scope.renderShading(placed.shading, matrix, area, &pixels, &painted);

    // The printer paints every pixel that a clip touches, so the outline keeps half a pixel away from the others.
    const YRipPath outline = YRipPSTraceMask(painted, 0.5 / scale);
    if (YRipPathIsEmpty(outline)) return;

    PostScriptWriter& out = device.out;
    YRipPSGSave(out);
    out.print('[', scale, " 0 0 ", scale, " 0 0] concat\n[1 0 0 1 ", area.left, ' ', area.bottom, "] concat\n");
    YRipPSWritePath(out, outline);
    out.print("clip\nnewpath\n[", area.width(), " 0 0 ", -area.height(), " 0 ", area.height(), "] concat\n");
    const DeviceRows rows{pixels.bytes.get(), pixels.stride, area.width(), area.height()};
    YRipPSWriteImage(out, {{rows, overUnitSquare(rows)}});
    YRipPSGRestore(out);
}

void YRipPSRasterTilePattern(YRipPSDevice& device, const PixelScope& scope, const PlacedShading& placed,
                             const YRipIRect& box) {
    device.out.beginProcedure();
    ScopeExit onFailure([&] { device.out.endProcedure(); });
    YRipPSRasterShading(device, scope, placed, box);
    onFailure.dismiss();
    const std::string procedure = device.out.endProcedure();
    // The steps keep repetitions outside the box.
    device.out.print("<< /PatternType 1 /TilingType 1 /PaintType 1 \n/BBox [", box.left, ' ', box.bottom, ' ',
                     box.right, ' ', box.top, "] /XStep ", 2 * box.width(), " /YStep ", 2 * box.height(),
                     " /PaintProc {pop \n", procedure, "} bind >> [1 0 0 1 0 0] makepattern setpattern\n");
}

}  // namespace nimbrel
