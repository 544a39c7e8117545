// Colours, patterns and transfer functions.
#include <numeric>

#include "colour/colour_context.h"
#include "colour/shadings/shading.h"
#include "objects/access.h"
#include "render/frontend/front.h"
#include "render/frontend/transfer_table.h"

namespace nimbrel {
namespace {

QCColorValue inRendererSpace(const YRipRenderer& renderer, const QCColorSpaceRec* space, const QCColorValue& color) {
    return space ? QCColorConvert(renderer.colorContext, space, color, renderer.params.colorSpace) : QCColorValue{};
}

/// The pattern's `desc` must be set.
void YRipInstallTilePaint(YRipRenderer& renderer, PaintPattern pattern, const QCColorSpaceRec* space,
                          const QCColorValue& color, PaintSide side) {
    // Pattern space hangs on the base matrix, not on the CTM, so changes of the CTM do not move
    // the tiles.
    pattern.matrix = pattern.desc.matrix.then(renderer.params.baseMatrix);
    // This has to come before the next line, which moves `pattern` away. Assigning the whole paint
    // there also replaces a None flag left by an earlier colour.
    QCColorValue shown = pattern.isColored() ? QCColorValue{} : inRendererSpace(renderer, space, color);
    renderer.state.paint(side) = {std::move(shown), std::make_shared<const PaintPattern>(std::move(pattern))};
}

/// The identity for a name, and for a function that cannot be used.
TransferTable sampleTransfer(QabObj object) {
    // Entry i holds i, so a byte looked up here comes out unchanged.
    TransferTable identity;
    std::iota(identity.begin(), identity.end(), uint8_t{0});
    return YRipTransferTableBuild(object).value_or(identity);
}

}  // namespace

void YRipSetColor(YRipRenderer& renderer, const QCColorSpaceRec* space, const QCColorValue& color, PaintSide side) {
    // The null pattern ends any earlier one. The last value is sepNone, which makes fills and
    // strokes on this side paint nothing until another paint is set.
    renderer.state.paint(side) = {inRendererSpace(renderer, space, color), nullptr,
                                  space && QCColorSpaceIsSeparationNone(space)};
}

std::array<float, 4> YRipColorToRGBA(const YRipRenderer& renderer, const QCColorSpaceRec* space,
                                     const QCColorValue& color) {
    const QCColorValue converted = inRendererSpace(renderer, space, color);
    std::array<float, 4> components;
    // Reads four components however many the renderer's space has. A component equal to
    // fullComponent becomes 1, and half of it 0.5.
    for (size_t index = 0; index < components.size(); ++index)
        components[index] = static_cast<float>(converted[index]) / fullComponent;
    return components;
}

void YRipSetShadingPattern(YRipRenderer& renderer, QabObj shading, const FloatMatrix& patternMatrix, PaintSide side) {
    PaintPattern pattern{.kind = PatternKind::Shading,
                         .matrix = patternMatrix.then(renderer.params.baseMatrix),
                         .shading = YRipShadingFromDict(renderer.colorContext, shading, /*withBackground=*/true)};
    // Colour and None flag fall back to their defaults, so a shading set after the colourant None
    // shows again.
    renderer.state.paint(side) = {.pattern = std::make_shared<const PaintPattern>(std::move(pattern))};
}

void YRipSetPatternPaint(YRipRenderer& renderer, QabObj content, const YRipPatternCellDesc& desc, FormRunner run,
                         const QCColorSpaceRec* space, const QCColorValue& color, PaintSide side) {
    // When no pattern comes back, just the flag changes: the old colour or pattern stays in the
    // paint, but painting skips this side until the next setter replaces the paint.
    if (auto pattern = renderer.tilingPattern(desc, content, std::move(run)))
        YRipInstallTilePaint(renderer, std::move(*pattern), space, color, side);
    else
        renderer.state.paint(side).sepNone = true;
}

void YRipSetTransfer(YRipRenderer& renderer, QabObj transfer) {
    TransferTables tables;
    if (isDictOrStream(transfer)) {
        // A single function is sampled once and serves all the tables.
        tables.fill(sampleTransfer(transfer));
    } else if (isArray(transfer)) {
        // Each element is sampled on its own, so one that cannot be used gives the identity for
        // its table and leaves the others alone.
        for (size_t index = 0; index < tables.size(); ++index) tables[index] = sampleTransfer(at(transfer, index));
    } else {
        // A name, or any other kind of object, removes the tables, and YRipApplyTransfer then
        // leaves colours as they are.
        return renderer.state.transfer.reset();
    }
    renderer.state.transfer = std::make_shared<const TransferTables>(tables);
}

void YRipApplyTransfer(const YRipRenderer& renderer, const QCColorSpaceRec* space, QCColorValue& color) {
    if (renderer.state.transfer) applyTransfer(*renderer.state.transfer, QCColorSpaceGetNumComps(space), color);
}

}  // namespace nimbrel
