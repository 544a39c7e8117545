// The calls by which content, text and direct drawing drive a renderer. Coordinates are in user space.
#pragma once

#include "render/frontend/path_ops.h"
#include "render/frontend/renderer.h"

namespace nimbrel {

// ---- The renderer ----

inline void YRipRendererFlush(YRipRenderer& renderer) { renderer.flush(); }
inline void YRipRendererFinish(YRipRenderer& renderer) { renderer.finish(); }

inline void YRipSetClientData(YRipRenderer& renderer, DrawClient* client) { renderer.clientData = client; }
inline DrawClient* YRipGetClientData(const YRipRenderer& renderer) { return renderer.clientData; }
inline const FloatMatrix& YRipGetBaseMatrix(const YRipRenderer& renderer) { return renderer.params.baseMatrix; }
inline const FloatMatrix& YRipGetCTM(const YRipRenderer& renderer) { return renderer.state.ctm; }
/// Whether text is anti-aliased.
inline bool YRipGetDrawOption(const YRipRenderer& renderer) { return renderer.params.textAntialias; }
/// Whether glyphs must be drawn as outlines.
inline bool YRipGetTextFlag(const YRipRenderer& renderer) { return renderer.glyphOutlines; }

// ---- The graphics state ----

void YRipGSave(YRipRenderer& renderer);
/// Does nothing when no state is saved.
void YRipGRestore(YRipRenderer& renderer);

/// Sets the CTM to `matrix` times the base matrix.
void YRipSetCTM(YRipRenderer& renderer, const FloatMatrix& matrix);
void YRipConcatCTM(YRipRenderer& renderer, const FloatMatrix& matrix);

inline void YRipSetLineWidth(YRipRenderer& renderer, float width) { renderer.state.lineWidth = width; }
inline void YRipSetLineCap(YRipRenderer& renderer, LineCap cap) { renderer.state.lineCap = cap; }
inline void YRipSetLineJoin(YRipRenderer& renderer, LineJoin join) { renderer.state.lineJoin = join; }
inline void YRipSetMiterLimit(YRipRenderer& renderer, float limit) { renderer.state.miterLimit = limit; }
/// Entries after the tenth are dropped.
void YRipSetDash(YRipRenderer& renderer, std::span<const float> dash, float phase);
/// Curves are always flattened to half a pixel, whatever the content asks for.
inline void YRipSetFlatness(YRipRenderer& renderer, float) { renderer.state.flatness = defaultFlatness; }
inline void YRipSetStrokeAdjust(YRipRenderer& renderer, bool adjust) { renderer.state.strokeAdjust = adjust; }
inline void YRipSetAlpha(YRipRenderer& renderer, float alpha, PaintSide side) {
    (side == PaintSide::Stroke ? renderer.state.strokeAlpha : renderer.state.fillAlpha) = alpha;
}
inline void YRipSetBlendMode(YRipRenderer& renderer, BlendMode mode) { renderer.state.blendMode = mode; }
inline void YRipSetAlphaIsShape(YRipRenderer& renderer, bool isShape) { renderer.state.alphaIsShape = isShape; }
inline void YRipSetSmoothness(YRipRenderer& renderer, float smoothness) { renderer.state.smoothness = smoothness; }
inline void YRipSetRenderingIntent(YRipRenderer& renderer, RenderingIntent intent) {
    renderer.state.renderingIntent = intent;
}

/// Takes the value of TR or TR2: a name, a function, or an array of four of these.
void YRipSetTransfer(YRipRenderer& renderer, QabObj transfer);
/// Sends a colour of `space` through the state's transfer tables, if it has any.
void YRipApplyTransfer(const YRipRenderer& renderer, const QCColorSpaceRec* space, QCColorValue& color);

// ---- Colours and patterns ----

/// A null space sets the colour zero.
void YRipSetColor(YRipRenderer& renderer, const QCColorSpaceRec* space, const QCColorValue& color, PaintSide side);
/// The first four components of the colour in the renderer's space, from 0 to 1.
std::array<float, 4> YRipColorToRGBA(const YRipRenderer& renderer, const QCColorSpaceRec* space,
                                     const QCColorValue& color);

void YRipSetShadingPattern(YRipRenderer& renderer, QabObj shading, const FloatMatrix& patternMatrix, PaintSide side);

/// Paints with a tiling pattern, or with nothing when its cell cannot be drawn. The colour counts for an uncoloured
/// pattern only.
void YRipSetPatternPaint(YRipRenderer& renderer, QabObj content, const YRipPatternCellDesc& desc, FormRunner run,
                         const QCColorSpaceRec* space, const QCColorValue& color, PaintSide side);

// ---- Paths ----

inline void YRipMoveTo(YRipRenderer& renderer, float x, float y) { YRipPathMoveTo(renderer.path, x, y); }
inline void YRipLineTo(YRipRenderer& renderer, float x, float y) { YRipPathLineTo(renderer.path, x, y); }
inline void YRipCurveTo(YRipRenderer& renderer, float x1, float y1, float x2, float y2, float x3, float y3) {
    YRipPathCurveTo(renderer.path, x1, y1, x2, y2, x3, y3);
}
inline void YRipClosePath(YRipRenderer& renderer) { YRipPathClose(renderer.path); }
void includeRect(YRipRenderer& renderer, float x, float y, float width, float height);

/// Makes the next painting or clipping call clip to its path.
inline void YRipSetClipRule(YRipRenderer& renderer, FillRule rule) { renderer.pendingClip = rule; }

/// Adds a whole buffer to the path. In a long one, points of thin lines within a pixel of each other are dropped.
void YRipAppendOpBuffer(YRipRenderer& renderer, std::span<const float> buffer);

// These use up the current path, and answer false to stop the draw.
bool YRipFill(YRipRenderer& renderer, FillRule rule);
bool YRipStroke(YRipRenderer& renderer);
bool YRipFillStroke(YRipRenderer& renderer, FillRule rule);
bool YRipClip(YRipRenderer& renderer);

/// Clips to the union of a host's rectangles, with hard edges. Small ones are widened by half a unit.
void YRipSetInitialClip(YRipRenderer& renderer, std::span<const YRipRect> rects);
/// The same for the box of a form, group, mask or cell, which is never widened by more than half a pixel.
void clipToBox(YRipRenderer& renderer, const YRipRect& box);

// ---- Shadings and images ----

inline bool YRipShFill(YRipRenderer& renderer, QabObj shading) { return renderer.shFill(shading); }

/// Null when there is nothing to draw. Otherwise call YRipFrontImageData until it answers false, then drop the handle.
ImageHandle YRipFrontImageBegin(YRipRenderer& renderer, QabObj image);
inline bool YRipFrontImageData(YRipRenderer& renderer, YRipImageState& image) { return renderer.imageData(image); }

bool YRipInlineImage(YRipRenderer& renderer, const QDImageAttrs& attrs, ByteView samples, ByteView lookup);

// ---- Text ----

/// Opens a text object in a text rendering mode. Its glyphs may change the CTM.
void YRipTextBegin(YRipRenderer& renderer, TextMode mode);
/// Paints the current path as the text rendering mode says.
bool YRipPaintGlyphPath(YRipRenderer& renderer, FillRule rule);
/// Clips to the glyphs that were shown in a clipping mode, and restores what was in force before the text object.
void YRipTextEnd(YRipRenderer& renderer);

/// Paints the pixels whose bit is set.
inline void YRipFillMonoBitmap(YRipRenderer& renderer, const GlyphBitmap& bitmap) {
    if (!renderer.state.fillPaint.sepNone) renderer.fillMonoBitmap(bitmap);
}
/// Paints through one byte of coverage per pixel, or one each for red, green and blue.
inline void YRipFillGrayBitmap(YRipRenderer& renderer, const GlyphBitmap& bitmap, bool threeSamples) {
    if (!renderer.state.fillPaint.sepNone) renderer.fillGrayBitmap(bitmap, threeSamples);
}
inline TextRunPlace YRipOfferTextRun(YRipRenderer& renderer, const YRipIRect& deviceBox) {
    return renderer.textRun(deviceBox);
}

// ---- Groups and soft masks ----

inline YRipRenderer* YRipBeginGroup(YRipRenderer& renderer, const GroupDesc& desc) { return renderer.beginGroup(desc); }
inline void YRipEndGroup(YRipRenderer& renderer, YRipRenderer* group) {
    if (group) renderer.endGroup(*group);
}

inline void YRipSetSoftMaskDict(YRipRenderer& renderer, const SoftMaskDesc& desc, FormRunner run) {
    renderer.setSoftMask(desc, std::move(run));
}

}  // namespace nimbrel
