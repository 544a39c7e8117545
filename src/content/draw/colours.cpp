/*
 * Turns a colour of the content's graphics state into the paint of one side, fill or stroke, of a
 * renderer. QDDrawSetColor parses the solid colour first, then asks whether the replacement
 * preference puts another in its place, and otherwise sets the solid colour and lays a pattern
 * over it. Tiling patterns reach the renderer as a cell description with a callback that runs
 * their content; shading patterns go as an object with a matrix. Background and wash share one
 * helper, which covers the page inside a saved state.
 */
#include "content/draw/colours.h"

#include "colour/colour_context.h"
#include "content/draw/forms.h"
#include "document/resources/color_components.h"
#include "support/preferences.h"

namespace nimbrel {
namespace {

constexpr int32_t tilingPatternType = 1, shadingPatternType = 2;

using FixedRGB = std::array<QUFixed, 3>;

// The pattern's own Matrix applies first and patternSpace after it. With a Matrix that moves by 10
// and a patternSpace that doubles, the origin lands at 20; the other order would give 10.
FloatMatrix patternMatrixOf(const ContentColor& color) {
    return readMatrix(get(color.pattern, atom::Matrix)).then(color.patternSpace);
}

// The same space must serve the conversion and the paint, since a colour value means nothing
// without its space.
void setRGB(YRipRenderer& renderer, std::span<const QUFixed, 3> rgb, PaintSide side) {
    const QCColorSpaceRec* space = QCColorContextGetRGBSpace(renderer.colorContext);
    YRipSetColor(renderer, space, QCColorFromFixed(rgb, space), side);
}

/// Fills more than any page with one colour.
void cover(YRipRenderer& renderer, std::span<const QUFixed, 3> rgb, float alpha) {
    constexpr float reach = 32768;
    // Everything set below is undone when the scope ends, so the content's own colour, alpha,
    // matrix and mask survive the cover.
    const SavedRenderState saved(renderer);
    // Without the content's matrix the rectangle below spans -32768 to 32768 on both axes, however
    // the page is scaled or turned.
    YRipSetCTM(renderer, {});
    setRGB(renderer, rgb, PaintSide::Fill);
    YRipSetAlpha(renderer, alpha, PaintSide::Fill);
    YRipSetBlendMode(renderer, BlendMode::Normal);
    // A mask left by the content would thin out the cover.
    renderer.state.softMask = nullptr;
    includeRect(renderer, -reach, -reach, 2 * reach, 2 * reach);
    YRipFill(renderer, FillRule::NonZero);
}

// Patterns

void setTilingPattern(const Painter& painter, const ContentColor& color, const ParsedColor& solid, PaintSide side) {
    // The callback refers to the painter, which must therefore live for as long as the renderer
    // may run the cell. No fallback resources are handed on. The solid colour goes along for cells
    // that bring no colours of their own.
    YRipSetPatternPaint(painter.renderer, color.pattern, QDPatternGetCellDesc(color),
                        formRunner(painter, color.pattern, nullObj), solid.space, solid.value, side);
}

// A missing pattern paints nothing on this side. A PatternType that is neither tiling nor shading
// changes nothing, so the solid colour that QDDrawSetColor has just set remains.
void setPattern(const Painter& painter, const ContentColor& color, const ParsedColor& solid, PaintSide side) {
    if (isNull(color.pattern))
        painter.renderer.state.paint(side).sepNone = true;
    else if (QDPatternIsTiling(color))
        setTilingPattern(painter, color, solid, side);
    else if (getInt(color.pattern, atom::PatternType) == shadingPatternType)
        YRipSetShadingPattern(painter.renderer, get(color.pattern, atom::Shading), patternMatrixOf(color), side);
}

// Colour replacement

bool QDColorNearRGB(std::span<const QUFixed, 3> reference, const std::array<float, 4>& color) {
    // Holds for each channel by itself: a difference of 1024 is still near, 1025 is not. The
    // subtraction is done in 64 bits so that it cannot overflow, and the fourth component of the
    // colour is not compared.
    constexpr int64_t tolerance = 1024;  // given
    for (size_t i = 0; i < reference.size(); ++i)
        if (std::abs(int64_t(FloatToQUFixed(color[i])) - reference[i]) > tolerance) return false;
    return true;
}

/// Nullopt when the colour stays as it is.
std::optional<FixedRGB> replacementFor(const YRipRenderer& renderer, const ContentColor& color,
                                       const ParsedColor& solid, ReplacementMode mode) {
    if (mode == ReplacementMode::None) return std::nullopt;
    const QDColorReplacement& preference = colorReplacementPreference();
    const FixedRGB paper = std::to_array(preference.paper), ink = std::to_array(preference.ink);
    const bool byThreshold = preference.flags & QDReplaceByThreshold;
    // Comes before the pattern test, so without the threshold flag even text in a pattern takes
    // the plain ink.
    if (mode == ReplacementMode::Text && !byThreshold) return ink;
    if (mode == ReplacementMode::Paths && !(preference.flags & QDReplacePathColors)) return std::nullopt;
    // A pattern has no single colour to measure, so it stays.
    if (color.isPattern()) return std::nullopt;

    const std::array<float, 4> rgb = YRipColorToRGBA(renderer, solid.space, solid.value);
    // The weights add up to 1: white gives 1, black 0 and pure red 0.3.
    const double lightness = 0.3 * rgb[0] + 0.59 * rgb[1] + 0.11 * rgb[2];
    if (byThreshold) {
        constexpr double nearlyWhite = 0.95, nearlyBlack = 0.05;  // given
        // White is tested first, so white on white paper stays paper instead of turning into ink.
        // After that, a colour too close to the paper to be seen on it becomes ink, as does one
        // that is nearly black. A mid grey of 0.5 stays, unless the paper is about the same grey.
        if (lightness > nearlyWhite) return paper;
        return lightness < nearlyBlack || QDColorNearRGB(paper, rgb) ? std::optional(ink) : std::nullopt;
    }
    FixedRGB blend;
    // Lightness 0 gives the ink, 1 the paper. The arithmetic is in double, so a paper darker than
    // the ink works too: ink 1000, paper 200 and lightness 0.5 give 600.
    for (size_t i = 0; i < blend.size(); ++i) blend[i] = QUFixed(ink[i] + lightness * (double(paper[i]) - ink[i]));
    return blend;
}

}  // namespace

// The underlying space is the second element of the Pattern space's array. An empty colour comes
// back when there is none, when it is itself a Pattern, or when no components were given; refusing
// a nested Pattern also keeps parseColor from being handed another one.
ContentColor solidColorOf(const ContentColor& color) {
    if (!color.isPattern()) return color;
    const QabObj base = at(color.space, 1);
    const QUAtom family = colorSpaceFamily(base);
    if (family == 0 || family == atom::Pattern || color.compCount == 0) return {};
    return {.family = family, .compCount = color.compCount, .space = base, .comps = color.comps};
}

ParsedColor parseColor(const ContentColor& color, QCColorContext* context) {
    if (color.isPattern()) return parseColor(solidColorOf(color), context);
    // A colour without a space object is a device colour, and the number of its components alone
    // decides which.
    const QCColorSpaceRec* space = color.space.bits == nullObj.bits
                                       ? deviceSpaceWithComponents(context, color.compCount)
                                       : QCColorSpaceFromObj(context, color.space);
    return {space, QCColorFromFixed(color.components(), space)};
}

bool QDPatternIsTiling(const ContentColor& color) {
    return color.isPattern() && getInt(color.pattern, atom::PatternType) == tilingPatternType;
}

YRipPatternCellDesc QDPatternGetCellDesc(const ContentColor& color) {
    const QabObj pattern = color.pattern;
    // A missing or unknown PaintType counts as coloured.
    const bool uncolored = getInt(pattern, atom::PaintType) == int32_t(PaintType::Uncolored);
    // Missing entries become zeros and an empty box rather than errors. Steps lose their sign: an
    // XStep of -20 is stored as 20.
    return {.paintType = uncolored ? PaintType::Uncolored : PaintType::Colored,
            .tilingType = getInt(pattern, atom::TilingType).value_or(0),
            .box = readRect(get(pattern, atom::BBox)).value_or(YRipRect{}),
            .xStep = std::abs(getNumber(pattern, atom::XStep).value_or(0)),
            .yStep = std::abs(getNumber(pattern, atom::YStep).value_or(0)),
            .matrix = patternMatrixOf(color)};
}

void QDDrawSetColor(const Painter& painter, const ContentColor& color, PaintSide side, ReplacementMode replacement) {
    YRipRenderer& renderer = painter.renderer;
    ParsedColor solid;
    // Here attempt answers true when the parsing failed. A pattern is parsed as well, because its
    // solid colour is needed for uncoloured cells and as the fallback.
    if (attempt([&] { solid = parseColor(color, renderer.colorContext); })) {
        // What is painted in a space that cannot be read is lost, but not the rest of the page.
        renderer.state.paint(side) = {.sepNone = true};
        return;
    }
    // Returning here skips the pattern step, so a replaced colour is always plain RGB.
    if (const auto replaced = replacementFor(renderer, color, solid, replacement))
        return setRGB(renderer, *replaced, side);

    YRipSetColor(renderer, solid.space, solid.value, side);
    // The solid colour stands in for a pattern that cannot be built.
    if (color.isPattern()) attempt([&] { setPattern(painter, color, solid, side); });
}

void QDDrawFillBackground(YRipRenderer& renderer) { cover(renderer, colorReplacementPreference().paper, 1); }

// White at 0.75 leaves a quarter of what was there: black turns into a light grey of 0.75, and
// white stays white.
void Painter::washPage() {
    constexpr float opacity = 0.75f;  // given
    cover(renderer, FixedRGB{QUFixedOne, QUFixedOne, QUFixedOne}, opacity);
}

}  // namespace nimbrel
