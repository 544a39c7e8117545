// Soft masks (ISO 32000-1, 11.6.5.2). A mask is either rendered when it is set, or deferred: kept as its content
// and rendered only over the area that is about to be painted.
#include "colour/colour_context.h"
#include "render/backends/band.h"
#include "render/backends/compositing_renderer.h"

namespace nimbrel {

namespace {

struct YRipSoftMaskRecord : SoftMask {
    std::optional<MaskPlane> mask;

    // Of a deferred mask only.
    FormRunner run;
    SoftMaskDesc desc;
    FloatMatrix ctm;         ///< from when the mask was set
    YRipIRect renderedArea;  ///< where `mask` is valid
    int32_t timesRendered = 0;
};

/// Receives the content of a mask group, in gray.
class SoftMaskRenderer final : public CompositingRenderer {
public:
    /// Covers what the group's box, under `ctm`, has in common with `limit`.
    static std::unique_ptr<SoftMaskRenderer> create(const PixelScope& parent, const SoftMaskDesc& desc,
                                                    const FloatMatrix& ctm, const YRipIRect& limit) {
        const FloatMatrix matrix = desc.matrix ? desc.matrix->then(ctm) : ctm;
        YRipIRect area = YRipIRectIntersect(roundRectOut(YRipMatrixTransformRect(desc.bbox, matrix)), limit);
        if (YRipIRectIsEmpty(area)) area = {};
        QDDrawParams maskParams = paramsOutsideText(parent.renderer(), shiftedTo(matrix, area));
        maskParams.colorSpace = QCColorContextGetGraySpace(parent.renderer().colorContext);
        return std::make_unique<SoftMaskRenderer>(parent, maskParams, desc, area);
    }

    SoftMaskRenderer(const PixelScope& parent, const QDDrawParams& maskParams, const SoftMaskDesc& desc,
                     const YRipIRect& area)
        : CompositingRenderer(parent, maskParams,
                              Layer(layerFormat(parent.format().storage, maskParams.colorSpace, desc.luminosity),
                                    area.width(), area.height(), desc.knockout)),
          area_(area),
          rule_{desc.luminosity, backdropGray(desc), YRipTransferTableBuild(desc.transfer)} {
        state.transfer = nullptr;
        clipToSlantedBox(desc.bbox);
    }

    /// Turns what has been drawn into the mask.
    MaskPlane finishedMask() const { return YRipSoftMaskFinish(layer_, area_.left, area_.bottom, rule_); }

private:
    uint8_t backdropGray(const SoftMaskDesc& desc) const {
        if (!desc.backdrop || !desc.colorSpace) return 0;
        return QCColorConvert(colorContext, desc.colorSpace, *desc.backdrop, params.colorSpace).byte(0);
    }

    YRipIRect area_;
    MaskRule rule_;
};

}  // namespace

void CompositingRenderer::setSoftMask(const SoftMaskDesc& desc, FormRunner run) {
    auto record = std::make_shared<YRipSoftMaskRecord>();
    if (defersSoftMasks_) {
        record->run = std::move(run);
        record->desc = desc;
        record->ctm = state.ctm;
    } else if (scope().canNest()) {
        // The clip can only shrink while the mask is in force. It is applied to what is painted, not to the mask too.
        const auto renderer = SoftMaskRenderer::create(scope(), desc, state.ctm, clipBounds());
        run(*renderer);
        record->mask = renderer->finishedMask();
    } else {
        record = nullptr;
    }
    state.softMask = std::move(record);
}

const MaskPlane* CompositingRenderer::YRipSoftMaskRender(const YRipIRect& area) {
    auto* record = dynamic_cast<YRipSoftMaskRecord*>(state.softMask.get());
    if (!record) return nullptr;
    const bool isValid = record->mask && YRipBoxContains(record->renderedArea, area);
    if (record->run && !isValid && scope().canNest()) {
        // Most masks serve one object. One that is asked for again is likely to serve many, such as the glyphs of
        // a text, so it is rendered over the whole clip, and at last over the whole layer.
        const std::array choices{area, YRipIRectUnion(area, clipBounds()), bounds()};
        const YRipIRect limit = choices[std::min<size_t>(record->timesRendered++, choices.size() - 1)];
        record->mask.reset();
        const auto renderer = SoftMaskRenderer::create(scope(), record->desc, record->ctm, limit);
        if (YRipIRectIsEmpty(renderer->bounds()) || record->run(*renderer)) record->mask = renderer->finishedMask();
        record->renderedArea = limit;
    }
    return record->mask ? &*record->mask : nullptr;
}

}  // namespace nimbrel
