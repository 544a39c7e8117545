/*
 * Composites runs of pixels into a layer, taking the cheapest way that suits each run. Opaque runs
 * are stored, solid colours over simple RGB go through a vector or a scalar loop, and the rest is
 * cut into chunks. A chunk gets its alpha, then its source colours, then blending if the mode asks
 * for it, and is last mixed into the layer. The steps share member arrays that compositing changes
 * in place, so their order matters. The layer's area must have been prepared by the caller.
 */
#include "render/compose/run_painter.h"

#include "render/compose/quad_compositor.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

using pixel::complement;
using pixel::mul;
using pixel::one;
using pixel::ratio;
using pixel::unite;

/// Below this many pixels, setting up the vector loops costs more than they save.
constexpr int32_t shortRunPixels = 12;

void widenRow(const uint8_t* __restrict bytes, int32_t count, uint16_t* __restrict out) {
    for (int32_t i = 0; i < count; ++i) out[i] = widen(bytes[i]);
}

/// Multiplies by a row of bytes; an absent row counts as 1.0.
void scaleByRow(uint16_t* __restrict values, const uint8_t* __restrict factors, int32_t count) {
    if (!factors) return;
    for (int32_t i = 0; i < count; ++i) values[i] = mul(values[i], widen(factors[i]));
}

void scaleBy(uint16_t* values, uint16_t factor, int32_t count) {
    for (int32_t i = 0; i < count; ++i) values[i] = mul(values[i], factor);
}

// The plane holds bytes, so the union is worked out in 16 bits and truncated again.
void uniteInto(uint8_t* __restrict plane, const uint16_t* __restrict values, int32_t count) {
    for (int32_t i = 0; i < count; ++i) plane[i] = highByte(unite(widen(plane[i]), values[i]));
}

bool isUniform(const uint16_t* values, int32_t count) {
    // Collects differing bits without leaving the loop early. A single pixel counts as uniform.
    uint16_t differences = 0;
    for (int32_t i = 0; i < count; ++i) differences |= values[i] ^ values[0];
    return differences == 0;
}

/// Repeats each pixel's value for each of its components.
const uint16_t* spread(const uint16_t* __restrict values, int32_t count, int32_t components, uint16_t* __restrict out) {
    // The result may thus be `values` itself, with `out` untouched; callers must use the returned
    // pointer.
    if (components == 1) return values;
    if (isUniform(values, count)) {
        std::fill_n(out, count * components, values[0]);
    } else if (components == 3) {
        for (int32_t i = 0; i < count; ++i) out[3 * i] = out[3 * i + 1] = out[3 * i + 2] = values[i];
    } else {
        for (int32_t i = 0; i < count; ++i) std::fill_n(out + i * components, components, values[i]);
    }
    return out;
}

// The two weights add up to 65535, so the sum stays in range. Old 100, source 65535 and weight
// 32768 give 12849 + 32768 = 45617, whose high byte is 178.
void mixRow(uint8_t* __restrict colors, const uint16_t* source, const uint16_t* weights, int32_t count) {
    for (int32_t i = 0; i < count; ++i)
        colors[i] = highByte(mul(widen(colors[i]), complement(weights[i])) + mul(source[i], weights[i]));
}

/// The share `replaced` of the old colour gives way: `weights` of it to the source, the rest to the backdrop.
void mixKnockoutRow(uint8_t* __restrict colors, const uint16_t* source, const uint8_t* backdrop,
                    const uint16_t* weights, const uint16_t* replaced, int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        // Needs `weights` to be no greater than `replaced`, or the difference would turn negative.
        // Without a backdrop this share becomes zero.
        const uint16_t restored = backdrop ? mul(widen(backdrop[i]), replaced[i] - weights[i]) : uint16_t{0};
        colors[i] = highByte(mul(widen(colors[i]), complement(replaced[i])) + mul(source[i], weights[i]) + restored);
    }
}

void unpremultiplyRow(uint16_t* colors, const uint16_t* alphas, int32_t count, int32_t components) {
    for (int32_t i = 0; i < count; ++i) {
        // An alpha of one leaves the colour as it is, and zero would be a division by zero.
        if (alphas[i] == one || alphas[i] == 0) continue;
        // 65535 squared still fits 32 bits. Capping the colour at its alpha keeps the later
        // product within that bound too. Colour 16448 at alpha 32896 gives 32767, about a half.
        const uint32_t factor = uint32_t{one} * one / alphas[i];
        for (int32_t k = i * components; k < (i + 1) * components; ++k)
            colors[k] = static_cast<uint16_t>(std::min(colors[k], alphas[i]) * factor / one);
    }
}

const uint8_t* rowOrNull(const ByteRaster& raster, const PaintRun& run) {
    return raster.empty() ? nullptr : raster.at(run.x, run.y);
}

PaintRun partOf(PaintRun run, int32_t first, int32_t count, int32_t components) {
    run.x += first;
    run.count = count;
    // Absent rows must stay null, since null is what tells later steps to leave them out. Pixels
    // advance by whole colours, the other rows by one byte per pixel.
    if (run.pixels) run.pixels += first * components;
    if (run.alpha) run.alpha += first;
    if (run.shape) run.shape += first;
    return run;
}

}  // namespace

// The fast paths for simple RGB touch only colours and alphas. They therefore need a layer without
// knockout or a shape plane, and premultiplied storage, where mixing takes no division by the new
// alpha.
RunPainter::RunPainter(Layer& layer, const PaintSettings& settings)
    : layer_(layer),
      settings_(settings),
      components_(layer.format().components),
      isNormal_(settings.blendMode == BlendMode::Normal),
      isSimpleRgb_(components_ == 3 && layer.isPremultiplied() && !layer.knockout && layer.shape.empty()) {}

void RunPainter::paint(const PaintRun& run) {
    const bool isPlain = isNormal_ && !settings_.softMask && !run.alpha;
    // With full coverage and opacity and no shape, the old pixels vanish entirely, so they need
    // not be read. That holds for knockout layers and both storages alike.
    if (isPlain && !run.shape && run.coverage == 255 && settings_.opacity == one) {
        storeOpaque(run);
        if (!layer_.shape.empty()) std::fill_n(layer_.shape.at(run.x, run.y), run.count, 255);
        return;
    }
    if (isPlain && !run.pixels && isSimpleRgb_) {
        // Fails for a run without a shape, one shorter than a quad, or a build without SSE2. Such
        // a run takes the scalar loop if short, else the chunks below.
        if (paintQuads(run)) return;
        if (run.count < shortRunPixels) return paintShortRun(run);
    }

    // A chunk must fit both the per-pixel and the per-component arrays. The max() avoids dividing
    // by zero in a layer that records only alpha.
    const int32_t step = std::min(chunkPixels, chunkComponents / std::max(components_, 1));
    for (int32_t first = 0; first < run.count; first += step) {
        const PaintRun chunk = partOf(run, first, std::min(step, run.count - first), components_);
        paintChunk(chunk);
        // Comes after paintChunk() because it refills shape_, which compositing uses. It also runs
        // when paintChunk() returned early, so a fully masked object still leaves its shape.
        if (!layer_.shape.empty()) uniteShape(chunk);
    }
}

void RunPainter::storeOpaque(const PaintRun& run) {
    std::fill_n(layer_.alpha.at(run.x, run.y), run.count, 255);
    if (components_ == 0) return;

    uint8_t* colors = layer_.buffer.at(run.x, run.y);
    if (run.pixels) {
        std::copy_n(run.pixels, run.count * components_, colors);
        return;
    }
    // Writes the first pixel, which then serves as the pattern for the other count - 1. The run
    // must therefore hold at least one pixel.
    std::transform(settings_.color, settings_.color + components_, colors, highByte);
    fillPixels(colors + components_, colors, components_, run.count - 1);
}

// Glyph rows: a solid colour through a shape, over premultiplied RGB.
bool RunPainter::paintQuads([[maybe_unused]] const PaintRun& run) {
#ifdef __SSE2__
    if (run.shape && run.count >= PixelQuad::pixels) {
        // Coverage and opacity are the same for the whole run, so they are multiplied once; the
        // shape is applied per pixel inside.
        QuadCompositor(settings_.color, mul(widen(run.coverage), settings_.opacity))
            .paintRun(layer_.buffer.at(run.x, run.y), layer_.alpha.at(run.x, run.y), run.shape, run.count);
        return true;
    }
#endif
    return false;
}

// The same for the edges of shapes, and for what is left of glyphs.
void RunPainter::paintShortRun(const PaintRun& run) {
    const uint32_t runAlpha = widen(run.coverage) * uint32_t{settings_.opacity} / one;
    // Writes through a byte pointer may alias anything, so local copies spare reloading the colour
    // after each one.
    const std::array<uint32_t, 3> color{settings_.color[0], settings_.color[1], settings_.color[2]};
    const uint8_t* shape = run.shape;
    uint8_t* colors = layer_.buffer.at(run.x, run.y);
    uint8_t* alphas = layer_.alpha.at(run.x, run.y);
    for (int32_t i = 0, count = run.count; i < count; ++i, colors += 3) {
        if (shape && shape[i] == 0) continue;
        // One at a time, a plain division is quicker than mul(); and a widened byte over 65535 is that byte over 255.
        const uint32_t alpha = shape ? shape[i] * runAlpha / 255 : runAlpha;
        const auto mixed = [alpha](uint32_t old, uint32_t source) {
            // Neither product exceeds 65535 squared, so 32 bits suffice. Old 100, source 65535 and
            // alpha 32896 give 12799 + 32896, whose high byte is 178.
            return highByte(old * (one - alpha) / 255 + source * alpha / one);
        };
        alphas[i] = highByte(widen(alphas[i]) + alpha - alphas[i] * alpha / 255);
        colors[0] = mixed(colors[0], color[0]);
        colors[1] = mixed(colors[1], color[1]);
        colors[2] = mixed(colors[2], color[2]);
    }
}

void RunPainter::paintChunk(const PaintRun& run) {
    // A knockout layer needs shape and alpha apart: shape says how much of the old pixel goes,
    // alpha how much of the source comes in.
    if (layer_.knockout)
        computeShapeAndAlpha(run);
    else
        computeAlpha(run);

    if (isUniform(alpha_.data(), run.count)) {
        // What a soft mask hides still knocks out. What has no opacity at all counts as absent.
        if (alpha_[0] == 0 && (!layer_.knockout || settings_.opacity == 0)) return;
        // In a knockout layer alpha_ has been capped by shape_, so a full alpha means a full
        // shape, and replacing the pixels is right there too.
        if (alpha_[0] == one && isNormal_) return storeOpaque(run);
    }

    // Null when the layer records only alpha; the compositing methods then stop after updating the
    // alphas.
    const uint16_t* source = components_ > 0 ? sourceColors(run) : nullptr;
    // Over a knockout layer without a backdrop, blending would be with nothing, which leaves the
    // source as it is.
    if (source && !isNormal_ && (!layer_.knockout || layer_.hasBackdrop())) source = blendWithBackdrop(run, source);
    if (layer_.knockout)
        compositeKnockout(run, source);
    else
        compositeOver(run, source);
}

void RunPainter::uniteShape(const PaintRun& run) {
    // Alpha and soft mask stay out of this shape, and opacity counts only where alpha is declared
    // to be shape.
    std::fill_n(shape_.data(), run.count, mul(widen(run.coverage), settings_.alphaIsShape ? settings_.opacity : one));
    scaleByRow(shape_.data(), run.shape, run.count);
    uniteInto(layer_.shape.at(run.x, run.y), shape_.data(), run.count);
}

void RunPainter::computeAlpha(const PaintRun& run) {
    std::fill_n(alpha_.data(), run.count, mul(widen(run.coverage), settings_.opacity));
    scaleByRow(alpha_.data(), run.alpha, run.count);
    // Applying the shape again would count it twice: an edge pixel half covered would end up a
    // quarter opaque.
    if (!settings_.alphaIncludesShape) scaleByRow(alpha_.data(), run.shape, run.count);
    scaleByRow(alpha_.data(), softMaskValues(run), run.count);
}

void RunPainter::computeShapeAndAlpha(const PaintRun& run) {
    computeAlpha(run);
    std::fill_n(shape_.data(), run.count, widen(run.coverage));
    scaleByRow(shape_.data(), run.shape, run.count);
    // The pixels of a pattern are mostly translucent because they lie on an edge.
    if (!settings_.alphaIncludesShape) scaleByRow(shape_.data(), run.alpha, run.count);
    // Decides whether translucency knocks out. At half opacity, shape stays full without this flag
    // and the old colour goes altogether; with it, shape is halved too and half the old colour
    // stays.
    if (settings_.alphaIsShape) {
        scaleBy(shape_.data(), settings_.opacity, run.count);
        // Over straight colour, the mask of a plain fill stays a part of its opacity.
        const bool isPlainFill = !run.pixels && !run.alpha && !run.shape;
        if (layer_.isPremultiplied() || !isPlainFill) scaleByRow(shape_.data(), softMaskValues(run), run.count);
    }

    // Rounding must not lift an alpha above its shape.
    for (size_t i = 0; i < static_cast<size_t>(run.count); ++i) alpha_[i] = std::min(alpha_[i], shape_[i]);
}

// The result may point into maskScratch_, so it holds only until the next call.
const uint8_t* RunPainter::softMaskValues(const PaintRun& run) {
    return settings_.softMask ? settings_.softMask->values(run.x, run.y, run.count, maskScratch_.data()) : nullptr;
}

const uint16_t* RunPainter::sourceColors(const PaintRun& run) {
    if (run.pixels) {
        widenRow(run.pixels, run.count * components_, source_.data());
        // Pixels have overwritten the solid colour in source_, so the next solid run must load it
        // afresh.
        solidPixelsLoaded_ = 0;
    } else {
        // The colour stays in source_ between chunks and only the missing pixels are added: after
        // 20 pixels, a run of 50 copies 30. Nothing else may write to source_ without resetting
        // the count.
        for (; solidPixelsLoaded_ < run.count; ++solidPixelsLoaded_)
            std::copy_n(settings_.color, components_, source_.data() + solidPixelsLoaded_ * components_);
    }
    return source_.data();
}

// What the source is blended with: the initial backdrop in a knockout layer, else all that has been painted.
void RunPainter::loadBackdrop(const PaintRun& run, uint16_t* colors, uint16_t* alphas) const {
    const bool knockout = layer_.knockout;
    widenRow((knockout ? layer_.backdrop : layer_.buffer).at(run.x, run.y), run.count * components_, colors);
    widenRow((knockout ? layer_.backdropAlpha : layer_.alpha).at(run.x, run.y), run.count, alphas);
    // The colours in `buffer` include the initial backdrop but `alpha` does not, so its alpha is
    // united here. The knockout planes already are the initial backdrop.
    if (knockout || !layer_.hasBackdrop()) return;
    const uint8_t* initial = layer_.backdropAlpha.at(run.x, run.y);
    for (int32_t i = 0; i < run.count; ++i) alphas[i] = unite(alphas[i], widen(initial[i]));
}

// (1 - ab) Cs + ab B(Cb, Cs), where ab is the backdrop's alpha.
const uint16_t* RunPainter::blendWithBackdrop(const PaintRun& run, const uint16_t* source) {
    PerComponent backdrop;
    PerPixel backdropAlpha;
    PerComponent unitScratch;
    loadBackdrop(run, backdrop.data(), backdropAlpha.data());
    const uint16_t* units = spread(backdropAlpha.data(), run.count, components_, unitScratch.data());
    const int32_t total = run.count * components_;
    uint16_t* result = blended_.data();

    // The stored backdrop is already multiplied by ab, so scaling the source alike yields ab B
    // directly. For Darken with ab 0.5, source 0.8 and stored 0.3, min(0.4, 0.3) is 0.3, or half
    // of the straight 0.6.
    if (layer_.isPremultiplied() && blendsScaled(settings_.blendMode)) {
        PerComponent scaled;
        std::transform(source, source + total, units, scaled.data(), [](uint16_t c, uint16_t u) { return mul(c, u); });
        YRipBlendRowScaled({result, scaled.data(), backdrop.data(), total}, units, settings_.blendMode);
    } else {
        // Other modes need the straight backdrop, so the division comes first and ab is multiplied
        // in afterwards.
        if (layer_.isPremultiplied()) unpremultiplyRow(backdrop.data(), backdropAlpha.data(), run.count, components_);
        YRipBlendRow({result, source, backdrop.data(), total}, settings_.blendMode, components_);
        for (int32_t i = 0; i < total; ++i) result[i] = mul(result[i], units[i]);
    }
    for (int32_t i = 0; i < total; ++i)
        result[i] = static_cast<uint16_t>(result[i] + mul(source[i], complement(units[i])));
    return result;
}

void RunPainter::compositeOver(const PaintRun& run, const uint16_t* source) {
    uint8_t* alphas = layer_.alpha.at(run.x, run.y);
    // From here alpha_ is turned into mixing weights in place, so it no longer holds the run's
    // alpha afterwards.
    uint16_t* weights = alpha_.data();
    if (layer_.isPremultiplied() || !source) {
        uniteInto(alphas, weights, run.count);
    } else {
        // In straight colour the source counts by its share of the pixel's new alpha.
        const uint8_t* initial = rowOrNull(layer_.backdropAlpha, run);
        for (int32_t i = 0; i < run.count; ++i) {
            const uint16_t own = unite(widen(alphas[i]), weights[i]);
            alphas[i] = highByte(own);
            // Source alpha 0.5 over own alpha 0.5 makes 0.75, so the source weighs two thirds. The
            // layer stores its own alpha only, but the weight is taken against the total with the
            // backdrop. If nothing is painted, ratio() gives 0 instead of dividing by 0.
            weights[i] = ratio(weights[i], initial ? unite(own, widen(initial[i])) : own);
        }
    }
    if (!source) return;

    PerComponent scratch;
    mixRow(layer_.buffer.at(run.x, run.y), source, spread(weights, run.count, components_, scratch.data()),
           run.count * components_);
}

void RunPainter::compositeKnockout(const PaintRun& run, const uint16_t* source) {
    uint8_t* alphas = layer_.alpha.at(run.x, run.y);
    const uint8_t* initial = rowOrNull(layer_.backdropAlpha, run);
    uint16_t* weights = alpha_.data();
    uint16_t* replaced = shape_.data();
    const bool isStraight = !layer_.isPremultiplied();
    for (int32_t i = 0; i < run.count; ++i) {
        // Cannot exceed 65535, because computeShapeAndAlpha() keeps the weight within the shape.
        // It must read `replaced` before the straight branch rewrites it.
        const auto own = static_cast<uint16_t>(mul(widen(alphas[i]), complement(replaced[i])) + weights[i]);
        alphas[i] = highByte(own);
        if (isStraight) {
            const uint16_t backdropAlpha = initial ? widen(initial[i]) : uint16_t{0};
            const uint16_t total = unite(own, backdropAlpha);
            // The part of the shape that the source leaves open shows the initial backdrop, as far
            // as that has alpha. Full shape and alpha 0.5 over an opaque backdrop give replaced 1
            // and weight 0.5, so source and backdrop share the pixel. Without a backdrop both
            // become 1 and the colour is the source's alone.
            const uint16_t restored = mul(replaced[i] - weights[i], backdropAlpha);
            replaced[i] = ratio(static_cast<uint16_t>(weights[i] + restored), total);
            // Must follow the two lines above, which still need the weight as a plain alpha.
            weights[i] = ratio(weights[i], total);
        }
    }
    if (!source) return;

    PerComponent weightScratch;
    PerComponent replacedScratch;
    mixKnockoutRow(layer_.buffer.at(run.x, run.y), source, rowOrNull(layer_.backdrop, run),
                   spread(weights, run.count, components_, weightScratch.data()),
                   spread(replaced, run.count, components_, replacedScratch.data()), run.count * components_);
}

}  // namespace nimbrel
