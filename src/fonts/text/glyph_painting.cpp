/*
 * Paints glyphs that already have device positions, as bitmaps, as paths or with the help of a
 * printer. QDTextDrawGlyphs picks the printer's part first; what is left goes to drawShapes, which
 * settles on one glyph mode for all its glyphs, fetches them in batches and paints each. On a
 * recording renderer the bitmaps are not painted one by one but gathered in a list, which is
 * flushed once at the end together with the recorded text.
 */
#include "fonts/text/glyph_painting.h"

#include "fonts/print/mono_glyph_list.h"
#include "fonts/print/native_text.h"
#include "render/frontend/front.h"

namespace nimbrel {
namespace {

constexpr int32_t largestBitmapPixels = 375;  // given
constexpr int32_t largestBitmapAspect = 16;   // given
constexpr int32_t lcdSamples = 3;

/// How many glyphs are fetched under one lock, and kept from eviction together.
constexpr size_t batchSize = 64;

GlyphMode chooseMode(const YRipRenderer& renderer, const QDGlyphScaler& scaler, TextMode renderMode) {
    // The ratio is a whole-number division: 169 by 10 pixels gives 16 and may still be a bitmap,
    // 170 by 10 gives 17 and becomes an outline. Raising the smaller side to 1 avoids a division
    // by zero.
    const auto [smaller, larger] = std::minmax(scaler.xPixels, scaler.yPixels);
    if (renderMode != TextMode::Fill || YRipGetTextFlag(renderer) || larger > largestBitmapPixels ||
        larger / std::max(smaller, 1) > largestBitmapAspect)
        return GlyphMode::Outline;

    const DrawClient* client = YRipGetClientData(renderer);
    // This has to come before the test for a printer draw, because drawShapes gathers a recording
    // renderer's bitmaps in a mono list.
    if (renderer.printerText() == PrinterText::Recorded) return GlyphMode::Mono;
    if (renderer.params.printerDraw) return GlyphMode::Outline;
    if (!YRipGetDrawOption(renderer)) return GlyphMode::Mono;
    return client && client->lcd ? GlyphMode::Lcd : GlyphMode::Gray;
}

// ---- Bitmaps ----

/// An offset out of all proportion to the bitmap comes from a damaged font.
int32_t credibleOffset(int32_t offset, int32_t extent, int32_t em) {
    // With an extent of 10 and an em of 20 the limit is 160, so an offset of 500 becomes 10 and
    // one of -500 becomes 0.
    const int32_t limit = std::max(16 * extent, 2 * em);
    return offset > limit ? extent : offset < -limit ? 0 : offset;
}

// The freed samples at the left of each row are zero and the last ones of the row are lost.
// `samples` must be less than the glyph's width.
void shiftRowsRight(const FontGlyph& glyph, int32_t samples, Bytes& shifted) {
    shifted.assign(glyph.pixels.size(), 0);
    for (size_t row = 0; row < glyph.pixels.size(); row += glyph.pitch)
        std::copy_n(&glyph.pixels[row], glyph.width - samples, &shifted[row + samples]);
}

void fillBitmap(YRipRenderer& renderer, const GlyphBitmap& bitmap, GlyphMode mode) {
    if (mode == GlyphMode::Mono)
        YRipFillMonoBitmap(renderer, bitmap);
    else
        YRipFillGrayBitmap(renderer, bitmap, mode == GlyphMode::Lcd);
}

/// Imitates a bold face by painting the glyph again.
void overpaint(YRipRenderer& renderer, GlyphBitmap bitmap, GlyphMode mode) {
    // The caller has painted the glyph once already. Mono adds one copy a pixel along x; the other
    // modes add one in the same place and one a pixel along y.
    if (mode == GlyphMode::Mono) {
        ++bitmap.x;
    } else {
        fillBitmap(renderer, bitmap, mode);
        ++bitmap.y;
    }
    fillBitmap(renderer, bitmap, mode);
}

// ---- Outlines ----

/// The renderer takes paths in user space, where the stroke's width and dashes apply.
void paintOutline(YRipRenderer& renderer, std::span<const float> path, float x, float y) {
    // The path is in device units from the glyph's origin, so it is moved to its place first and
    // then taken back through the inverse of the current matrix.
    const FloatMatrix toUserSpace = FloatMatrix{.e = x, .f = y}.then(YRipMatrixInvert(YRipGetCTM(renderer)));
    forEachPathOp(path, [&](PathOp operation, std::span<const float> coordinates) {
        std::array<float, 6> v{};
        std::ranges::copy(coordinates, v.begin());
        // Coordinates come in pairs, at most three points for a curve.
        for (size_t i = 0; i < coordinates.size(); i += 2) YRipMatrixTransformPoint(toUserSpace, v[i], v[i + 1]);
        switch (operation) {
            case PathOp::MoveTo: YRipMoveTo(renderer, v[0], v[1]); break;
            case PathOp::LineTo: YRipLineTo(renderer, v[0], v[1]); break;
            case PathOp::CurveTo: YRipCurveTo(renderer, v[0], v[1], v[2], v[3], v[4], v[5]); break;
            default: YRipClosePath(renderer);
        }
        return true;
    });
    YRipPaintGlyphPath(renderer, FillRule::NonZero);
}

/// `text` lets the printer of a recording renderer draw the same glyphs.
void drawShapes(YRipRenderer& renderer, DrawnFonts& fonts, const QDGlyphScaler& scaler, CodeKind kind,
                std::span<const ShownGlyph> glyphs, TextMode renderMode,
                const std::shared_ptr<const RecordedText>& text = nullptr) {
    const GlyphMode mode = chooseMode(renderer, scaler, renderMode);
    const DrawClient* client = YRipGetClientData(renderer);
    const bool bold = scaler.face->embolden && !(client && client->transparency);
    const int32_t em = std::max(scaler.xPixels, scaler.yPixels);
    const bool merges = renderer.printerText() == PrinterText::Recorded;
    QDMonoGlyphList merged(renderer.device->bounds());
    // Kept outside the lambda because a placed LCD bitmap may point into it until it has been
    // painted. Each glyph that needs shifting overwrites it.
    Bytes shifted;

    const auto paint = [&](const FontGlyph& glyph, const ShownGlyph& shown) {
        // A path and pixels do not exclude each other; a glyph that has both gets both painted.
        if (!glyph.path.empty()) paintOutline(renderer, glyph.path, shown.x, shown.y);
        if (glyph.pixels.empty()) return;
        const float left = shown.x + float(credibleOffset(glyph.left, glyph.width, em));
        const float top = shown.y - float(credibleOffset(glyph.top, glyph.rows, em));
        const GlyphBitmap bitmap = QDGlyphBitmapPlace(glyph, mode, left, top, shifted);
        if (merges) return merged.add(bitmap);
        fillBitmap(renderer, bitmap, mode);
        if (bold) overpaint(renderer, bitmap, mode);
    };
    for (size_t start = 0; start < glyphs.size(); start += batchSize) {
        const auto batch = glyphs.subspan(start, std::min(batchSize, glyphs.size() - start));
        std::array<const FontGlyph*, batchSize> found;
        // Holding the strike keeps the pointers in `found` alive while the batch is painted.
        // Entries left null are skipped.
        const auto strike = fonts.lookUp(scaler, mode, kind, batch, found.data());
        for (size_t i = 0; i < batch.size(); ++i)
            if (found[i]) paint(*found[i], batch[i]);
    }
    merged.flush(renderer, text);
}

}  // namespace

GlyphBitmap QDGlyphBitmapPlace(const FontGlyph& glyph, GlyphMode mode, float x, float y, Bytes& shifted) {
    // Many glyphs lie just half way between two pixels. They all go up, whatever has rounded their positions.
    constexpr float roundingNoise = 1 / 128.0F;
    // At 10.495 the added 1/128 gives about 10.503, which goes to 11 just as 10.5 does.
    GlyphBitmap bitmap{
        glyph.pixels.data(), glyph.width, glyph.rows, roundToPixel(x + roundingNoise), roundToPixel(y + roundingNoise),
        glyph.pitch};
    if (mode != GlyphMode::Lcd) return bitmap;

    // An LCD bitmap's width counts samples, three to a pixel. At x = 10.7 the bitmap starts at
    // pixel 10 and the remainder, 0.7 * 3 = 2.1, shifts its rows by two samples.
    bitmap.width /= lcdSamples;
    bitmap.x = clampToPixel(std::floor(x));
    const int32_t phase = clampToPixel((x - std::floor(x)) * lcdSamples);
    // A shift as wide as the glyph would leave nothing to copy, so the bitmap is then used
    // unshifted.
    if (phase > 0 && phase < glyph.width) {
        shiftRowsRight(glyph, phase, shifted);
        bitmap.bits = shifted.data();
    }
    return bitmap;
}

void QDTextDrawGlyphs(YRipRenderer& renderer, DrawnFonts& fonts, const QDGlyphScaler& scaler, CodeKind kind,
                      std::span<const ShownGlyph> glyphs, TextMode renderMode) {
    // Only filled text can go to a printer as text; other modes are always drawn as shapes.
    const PrinterText printerText = renderMode == TextMode::Fill ? renderer.printerText() : PrinterText::Shapes;
    if (printerText == PrinterText::Shapes) return drawShapes(renderer, fonts, scaler, kind, glyphs, renderMode);
    // The glyphs that drawNativeText returns are the ones still to be painted here.
    if (printerText == PrinterText::Direct)
        return drawShapes(renderer, fonts, scaler, kind, drawNativeText(renderer, scaler, kind, glyphs), renderMode);
    const RecordableRun run = recordNativeText(renderer, scaler, kind, glyphs);
    // Only the first group is tied to the recorded text; the others are drawn in a pass of their
    // own without it.
    drawShapes(renderer, fonts, scaler, kind, run.glyphs, renderMode, run.text);
    drawShapes(renderer, fonts, scaler, kind, run.others, renderMode);
}

}  // namespace nimbrel
