#include "render/postscript/paints.h"

#include "render/frontend/front.h"
#include "render/postscript/shading_raster.h"

namespace nimbrel {
namespace {

double fractionOf(uint16_t component) { return component / double{fullComponent}; }

}  // namespace

void YRipPSSetSolidPaint(PostScriptWriter& out, const YRipRenderer& renderer, const QCColorValue& color) {
    QCColorValue shown = color;
    YRipApplyTransfer(renderer, renderer.params.colorSpace, shown);
    out.print(fractionOf(shown[0]), ' ', fractionOf(shown[1]), ' ', fractionOf(shown[2]), " setrgbcolor\n");
}

bool YRipPSUseTilingPattern(PostScriptWriter& out, const YRipPaint& paint) {
    const PaintPattern& pattern = *paint.pattern;
    const auto* resource = dynamic_cast<const PatternResource*>(pattern.tile.get());
    if (!resource) return false;
    if (!pattern.isColored()) {
        out.print("/DeviceRGB setcolorspace\n");
        for (const size_t component : {0, 1, 2}) out.print(fractionOf(paint.color[component]), ' ');
    }
    out.print("/P", resource->number, " /Pattern findresource\n");
    YRipPSGSave(out);
    YRipPSConcat(out, pattern.matrix);
    out.print("matrix makepattern\n");
    YRipPSGRestore(out);
    out.print("setpattern\n");
    return true;
}

bool setPaint(YRipPSDevice& device, const PixelScope& scope, const YRipPaint& paint, const YRipIRect& box) {
    if (!paint.pattern) {
        YRipPSSetSolidPaint(device.out, scope.renderer(), paint.color);
        return true;
    }
    const PaintPattern& pattern = *paint.pattern;
    if (!isInvertible(pattern.matrix)) return false;
    if (pattern.kind == PatternKind::Tile) return YRipPSUseTilingPattern(device.out, paint);
    if (pattern.kind != PatternKind::Shading || !pattern.shading || YRipIRectIsEmpty(box)) return false;
    if (const NativeShading* native = device.nativeShading(pattern.shading, pattern.matrix))
        YRipPSSetShadingPattern(device.out, *native, pattern.matrix);
    else
        YRipPSRasterTilePattern(device, scope, {*pattern.shading, pattern.matrix}, box);
    return true;
}

}  // namespace nimbrel
