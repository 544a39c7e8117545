// Shadings that a level 3 printer paints itself.
#pragma once

#include <optional>
#include <string>

#include "render/postscript/writer.h"

namespace nimbrel {

struct YRipShading;

/// A shading dictionary in PostScript.
struct NativeShading {
    std::string text;
    bool isMesh = false;            ///< its data must be rewound before they are read
    bool holdsProgramData = false;  ///< data follow in the program text, which the procedure of a pattern cannot have
};

/// Translates a shading. None when PostScript would paint it differently or not at all.
std::optional<NativeShading> YRipPSWriteShading(const YRipShading& shading);

/// Paints the shading within the clip; `matrix` leads to the current user space.
void YRipPSShfill(PostScriptWriter& out, const NativeShading& shading, const FloatMatrix& matrix);

/// Makes the shading the current colour.
void YRipPSSetShadingPattern(PostScriptWriter& out, const NativeShading& shading, const FloatMatrix& matrix);

}  // namespace nimbrel
