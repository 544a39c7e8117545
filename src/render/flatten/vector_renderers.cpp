/*
 * Chooses the renderer for a printer and holds the one for pages that need compositing. Direct
 * draws go to a PostScript or a direct vector renderer, and other draws to a recording renderer
 * that passes its list and its leftover to YRipDLOutput in finish(). The scale-down factors are
 * settled before that renderer is built, since its base class takes the reduced parameters and
 * area. The same factors later bring the leftover's box back to printer pixels.
 */
#include "render/flatten/vector_renderers.h"

#include "colour/colour_context.h"
#include "render/flatten/region_output.h"
#include "render/frontend/front.h"
#include "render/postscript/device.h"
#include "render/postscript/renderer.h"
#include "render/printer/printer_renderer.h"

namespace nimbrel {
namespace {

/// The parameters of a draw at reduced resolution.
struct ReducedDraw {
    ReducedDraw(const VectorDevice& printer, const QDDrawParams& drawParams) : params(drawParams) {
        if (params.printerDraw && params.printerDraw->largeImages)
            factors = YRipLimitResolution(params.baseMatrix, printer);
        // Rounds up, so that a partly used last pixel stays inside: a width of 1001 with a factor
        // of 2 gives (1001 + 1) / 2 = 501.
        area = YRipIRect::at(0, 0, (printer.width + factors.x - 1) / factors.x,
                             (printer.height + factors.y - 1) / factors.y);
    }

    QDDrawParams params;
    ResolutionFactors factors;
    YRipIRect area;
};

class FlatteningRenderer final : public RecordingRenderer {
public:
    // The factors are copied because `draw` is a temporary in YRipVectorRendererCreate, while the
    // printer is only referred to and must outlive the renderer.
    FlatteningRenderer(VectorDevice& printer, const ReducedDraw& draw, QCColorContext* context)
        : RecordingRenderer(printer, draw.params, context, draw.area), printer_(printer), factors_(draw.factors) {}

    void finish() override {
        YRipDLOutput(list(), leftover(), {scope(), printer_, factors_});
        // With an empty box, `remainder` keeps whatever the caller put there.
        if (!params.printerDraw || isEmptyBox(leftover().box())) return;
        // The box is in reduced pixels: with factors of 2, one from (10, 20) to (30, 40) becomes
        // (20, 40) to (60, 80).
        const FloatMatrix toPrinter{float(factors_.x), 0, 0, float(factors_.y)};
        params.printerDraw->remainder = toPrinter.map(leftover().box());
    }

    ResolutionFactors factors() const { return factors_; }

private:
    VectorDevice& printer_;
    const ResolutionFactors factors_;
};

}  // namespace

std::unique_ptr<YRipRenderer> createPrinterRenderer(VectorDevice& printer, const QDDrawParams& params,
                                                    QCColorContext* colorContext, std::span<const YRipRect> clipRects) {
    if (!params.directDraw) return YRipVectorRendererCreate(printer, params, colorContext, clipRects);
    auto* page = dynamic_cast<YRipPSDevice*>(&printer);
    return page ? YRipPSRendererCreate(*page, params, colorContext, clipRects)
                : YRipDirectVectorRendererCreate(printer, params, colorContext, clipRects);
}

std::unique_ptr<YRipRenderer> YRipVectorRendererCreate(VectorDevice& printer, const QDDrawParams& params,
                                                       QCColorContext* colorContext,
                                                       std::span<const YRipRect> clipRects) {
    auto renderer = std::make_unique<FlatteningRenderer>(printer, ReducedDraw(printer, params), colorContext);
    YRipSetInitialClip(*renderer, clipRects);
    return renderer;
}

ResolutionFactors YRipVectorRendererGetScaleDown(const YRipRenderer& renderer) {
    const auto* flattening = dynamic_cast<const FlatteningRenderer*>(&renderer);
    return flattening ? flattening->factors() : ResolutionFactors{};
}

}  // namespace nimbrel
