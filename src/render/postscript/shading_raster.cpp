#include "render/postscript/shading_raster.h"

#include "render/postscript/mask_outline.h"
#include "render/printer/shading_output.h"

namespace nimbrel {
namespace {

/// Several pages' worth: only the cell of a pattern can be larger, and most of that could not show.
constexpr int64_t mostPixels = 1 << 26;

}  // namespace

void YRipPSRasterShading(YRipPSDevice& device, const PixelScope& scope, const PlacedShading& placed,
                         const YRipIRect& box) {
    if (!YRipShadingInit(placed.shading)) return;
    const ReducedShading reduced(placed.shading, placed.matrix, device, box);
    const YRipIRect& area = reduced.area();
    if (YRipIRectIsEmpty(area) || int64_t{area.width()} * area.height() > mostPixels) return;
    const auto [colors, painted] = reduced.render(scope, area);
    const double scale = reduced.scale();

    // The printer paints every pixel that a clip touches, so the outline keeps half a pixel away from the others.
    const YRipPath outline = YRipPSTraceMask(painted, 0.5 / scale);
    if (YRipPathIsEmpty(outline)) return;

    PostScriptWriter& out = device.out;
    YRipPSGSave(out);
    out.print('[', scale, " 0 0 ", scale, " 0 0] concat\n[1 0 0 1 ", area.left, ' ', area.bottom, "] concat\n");
    YRipPSWritePath(out, outline);
    out.print("clip\nnewpath\n[", area.width(), " 0 0 ", -area.height(), " 0 ", area.height(), "] concat\n");
    const DeviceRows rows{colors.bytes.get(), colors.stride, area.width(), area.height()};
    YRipPSWriteImage(out, {{rows, overUnitSquare(rows)}});
    YRipPSGRestore(out);
}

void YRipPSRasterTilePattern(YRipPSDevice& device, const PixelScope& scope, const PlacedShading& placed,
                             const YRipIRect& box) {
    const std::string procedure = device.out.procedure([&] { YRipPSRasterShading(device, scope, placed, box); });
    // The steps keep repetitions outside the box.
    device.out.print("<< /PatternType 1 /TilingType 1 /PaintType 1 \n/BBox [", box.left, ' ', box.bottom, ' ',
                     box.right, ' ', box.top, "] /XStep ", 2 * box.width(), " /YStep ", 2 * box.height(),
                     " /PaintProc {pop \n", procedure, "} bind >> [1 0 0 1 0 0] makepattern setpattern\n");
}

}  // namespace nimbrel
