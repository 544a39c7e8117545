/*
 * Writes the operators that make a solid colour, a tiling pattern or a shading the current colour.
 * setPaint chooses between them, and its answer tells the caller whether there is anything to
 * paint with. Colours pass through the renderer's transfer functions on the way.
 */
#include "render/postscript/paints.h"

#include "render/frontend/front.h"
#include "render/postscript/shading_raster.h"

namespace nimbrel {
namespace {

void writeComponents(PostScriptWriter& out, const YRipRenderer& renderer, QCColorValue color) {
    YRipApplyTransfer(renderer, renderer.params.colorSpace, color);
    for (const size_t component : {0, 1, 2}) out.print(color[component] / double{fullComponent}, ' ');
}

}  // namespace

void YRipPSSetSolidPaint(PostScriptWriter& out, const YRipRenderer& renderer, const QCColorValue& color) {
    writeComponents(out, renderer, color);
    out.print("setrgbcolor\n");
}

bool YRipPSUseTilingPattern(PostScriptWriter& out, const YRipRenderer& renderer, const YRipPaint& paint) {
    const PaintPattern& pattern = *paint.pattern;
    const auto* resource = dynamic_cast<const PatternResource*>(pattern.tile.get());
    if (!resource) return false;
    if (!pattern.isColored()) {
        // An uncoloured cell needs an underlying colour space. The three components stay on the
        // operand stack below the pattern until setpattern takes them together.
        out.print("/DeviceRGB setcolorspace\n");
        writeComponents(out, renderer, paint.color);
    }
    out.print("/P", resource->number, " /Pattern findresource\n");
    // The matrix matters to makepattern alone. setpattern must follow the restore, which would
    // undo it.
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
    if (pattern.kind == PatternKind::Tile) return YRipPSUseTilingPattern(device.out, scope.renderer(), paint);
    if (pattern.kind != PatternKind::Shading || !pattern.shading || YRipIRectIsEmpty(box)) return false;
    // Without a native form the shading becomes pixels that cover just the box, so the box must
    // enclose what is painted next.
    if (const NativeShading* native = device.nativeShading(pattern.shading, scope.renderer().state, pattern.matrix))
        YRipPSSetShadingPattern(device.out, *native, pattern.matrix);
    else
        YRipPSRasterTilePattern(device, scope, {*pattern.shading, pattern.matrix}, box);
    return true;
}

}  // namespace nimbrel
