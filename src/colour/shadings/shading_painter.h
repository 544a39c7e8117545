#pragma once

#include "colour/shadings/shading_canvas.h"

namespace nimbrel {

/// Draws one type of shading. It belongs to the shading's record, which it may refer to.
class ShadingPainter {
public:
    virtual ~ShadingPainter() = default;

    /// Where the shading paints after `matrix`, leaving BBox and Background aside; none when it has no bound.
    virtual std::optional<Extent> extent(const Affine& matrix) const = 0;

    virtual void render(ShadingCanvas& canvas, const Affine& matrix, const ShadingColors& colors) = 0;

    /// False for a mesh with damaged, missing or spare data, at which printers stop.
    bool isSound = true;
};

// Each of these gives null when the shading has nothing to draw.

std::unique_ptr<ShadingPainter> functionPainter(const YRipShading& shading);
std::unique_ptr<ShadingPainter> axialPainter(const YRipShading& shading);
std::unique_ptr<ShadingPainter> radialPainter(const YRipShading& shading);
std::unique_ptr<ShadingPainter> YRipShadingMeshFreeFormInit(const YRipShading& shading);
std::unique_ptr<ShadingPainter> YRipShadingMeshLatticeInit(const YRipShading& shading);
std::unique_ptr<ShadingPainter> YRipShadingPatchInit(const YRipShading& shading);

}  // namespace nimbrel
