#include "fonts/text/glyph_painting.h"

#include "render/frontend/front.h"

namespace nimbrel {
namespace {

constexpr int32_t largestBitmapPixels = 375;
constexpr int32_t largestBitmapAspect = 16;
constexpr int32_t lcdSamples = 3;

/// How many glyphs are fetched under one lock, and kept from eviction together.
constexpr size_t batchSize = 64;

GlyphMode chooseMode(const YRipRenderer& renderer, const QDGlyphScaler& scaler, TextMode renderMode) {
    const auto [smaller, larger] = std::minmax(scaler.xPixels, scaler.yPixels);
    if (renderMode != TextMode::Fill || YRipGetTextFlag(renderer) || larger > largestBitmapPixels ||
        larger / std::max(smaller, 1) > largestBitmapAspect)
        return GlyphMode::Outline;

    const QDDrawClient* client = YRipGetClientData(renderer);
    if (client && client->printerDC) return GlyphMode::Outline;
    if (!YRipGetDrawOption(renderer)) return GlyphMode::Mono;
    return client && client->lcd ? GlyphMode::Lcd : GlyphMode::Gray;
}

// ---- Bitmaps ----

/// Halves go away from zero.
int32_t nearestPixel(float value) { return YRipClampToPixel(value < 0 ? value - 0.5F : value + 0.5F); }

/// An offset out of all proportion to the bitmap comes from a damaged font.
int32_t credibleOffset(int32_t offset, int32_t extent, int32_t em) {
    const int32_t limit = std::max(16 * extent, 2 * em);
    return offset > limit ? extent : offset < -limit ? 0 : offset;
}

void shiftRowsRight(const QDGlyph& glyph, int32_t samples, Bytes& shifted) {
    shifted.assign(glyph.pixels.size(), 0);
    for (size_t row = 0; row < glyph.pixels.size(); row += glyph.pitch)
        std::copy_n(&glyph.pixels[row], glyph.width - samples, &shifted[row + samples]);
}

void fillBitmap(YRipRenderer& renderer, const YRipGlyphBitmap& bitmap, GlyphMode mode) {
    if (mode == GlyphMode::Mono)
        YRipFillMonoBitmap(renderer, bitmap, /*polarity=*/true);
    else
        YRipFillGrayBitmap(renderer, bitmap, mode == GlyphMode::Lcd);
}

/// Imitates a bold face by painting the glyph again.
void overpaint(YRipRenderer& renderer, YRipGlyphBitmap bitmap, GlyphMode mode) {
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
    const YRipMatrix toUserSpace = YRipMatrixConcat({.e = x, .f = y}, YRipMatrixInvert(YRipGetCTM(renderer)));
    const float* next = path.data();
    const auto point = [&] {
        QURealPoint p{next[0], next[1]};
        next += 2;
        YRipMatrixTransformPoint(toUserSpace, p.x, p.y);
        return p;
    };
    while (next != path.data() + path.size()) {
        const auto operation = YRipPathOp(int(*next++));
        if (operation == YRipPathOp::Close) {
            YRipClosePath(renderer);
        } else if (operation == YRipPathOp::CurveTo) {
            const QURealPoint first = point(), second = point(), end = point();
            YRipCurveTo(renderer, first.x, first.y, second.x, second.y, end.x, end.y);
        } else {
            const QURealPoint end = point();
            (operation == YRipPathOp::MoveTo ? YRipMoveTo : YRipLineTo)(renderer, end.x, end.y);
        }
    }
    YRipPaintGlyphPath(renderer, YRipFillRule::NonZero);
}

}  // namespace

YRipGlyphBitmap QDGlyphBitmapPlace(const QDGlyph& glyph, GlyphMode mode, float x, float y, Bytes& shifted) {
    YRipGlyphBitmap bitmap{glyph.pixels.data(), glyph.width, glyph.rows, nearestPixel(x), nearestPixel(y), glyph.pitch};
    if (mode != GlyphMode::Lcd) return bitmap;

    bitmap.width /= lcdSamples;
    bitmap.x = YRipClampToPixel(std::floor(x));
    const int32_t phase = YRipClampToPixel((x - std::floor(x)) * lcdSamples);
    if (phase > 0 && phase < glyph.width) {
        shiftRowsRight(glyph, phase, shifted);
        bitmap.bits = shifted.data();
    }
    return bitmap;
}

void QDTextDrawGlyphs(YRipRenderer& renderer, const QDGlyphScaler& scaler, CodeKind kind,
                      std::span<const ShownGlyph> glyphs, TextMode renderMode) {
    const GlyphMode mode = chooseMode(renderer, scaler, renderMode);
    const QDDrawClient* client = YRipGetClientData(renderer);
    const bool bold = scaler.face->embolden && !(client && client->transparency);
    const int32_t em = std::max(scaler.xPixels, scaler.yPixels);
    Bytes shifted;

    const auto paint = [&](const QDGlyph& glyph, const ShownGlyph& shown) {
        if (!glyph.path.empty()) paintOutline(renderer, glyph.path, shown.x, shown.y);
        if (glyph.pixels.empty()) return;
        const float left = shown.x + float(credibleOffset(glyph.left, glyph.width, em));
        const float top = shown.y - float(credibleOffset(glyph.top, glyph.rows, em));
        const YRipGlyphBitmap bitmap = QDGlyphBitmapPlace(glyph, mode, left, top, shifted);
        fillBitmap(renderer, bitmap, mode);
        if (bold) overpaint(renderer, bitmap, mode);
    };
    for (size_t start = 0; start < glyphs.size(); start += batchSize) {
        const auto batch = glyphs.subspan(start, std::min(batchSize, glyphs.size() - start));
        std::array<const QDGlyph*, batchSize> found;
        const auto strike = QDGlyphLookup(scaler, mode, kind, batch, found.data());
        for (size_t i = 0; i < batch.size(); ++i)
            if (found[i]) paint(*found[i], batch[i]);
    }
}

}  // namespace nimbrel
