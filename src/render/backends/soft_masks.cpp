// Soft masks (ISO 32000-1, 11.6.5.2). A mask is either rendered when it is set, or deferred: kept as its content
// and rendered only over the area that is about to be painted.
#include "colour/colour_context.h"
#include "render/backends/band.h"
#include "render/backends/compositing_renderer.h"

namespace nimbrel {

struct YRipSoftMaskRecord {
    std::optional<MaskPlane> mask;

    // Of a deferred mask only.
    YRipFormRunner run;
    YRipSoftMaskDesc desc;
    YRipMatrix ctm;          ///< from when the mask was set
    YRipIRect renderedArea;  ///< where `mask` is valid
    int32_t timesRendered = 0;
};

namespace {

/// Receives the content of a mask group, in gray.
class SoftMaskRenderer final : public CompositingRenderer {
public:
    /// Covers what the group's box, under `ctm`, has in common with `limit`.
    static std::unique_ptr<SoftMaskRenderer> create(const RasterRenderer& parent, const YRipSoftMaskDesc& desc,
                                                    const YRipMatrix& ctm, const YRipIRect& limit) {
        const YRipMatrix matrix = desc.matrix ? YRipMatrixConcat(*desc.matrix, ctm) : ctm;
        YRipIRect area = YRipIRectIntersect(YRipRectRoundOut(YRipMatrixTransformRect(desc.bbox, matrix)), limit);
        if (YRipIRectIsEmpty(area)) area = {};
        QDDrawParams maskParams = paramsOutsideText(parent, shiftedTo(matrix, area));
        maskParams.colorSpace = QCColorContextGetGraySpace(parent.colorContext);
        return std::make_unique<SoftMaskRenderer>(parent, maskParams, desc, area);
    }

    SoftMaskRenderer(const RasterRenderer& parent, const QDDrawParams& maskParams, const YRipSoftMaskDesc& desc,
                     const YRipIRect& area)
        : CompositingRenderer(parent, maskParams,
                              Layer(layerFormat(parent.format().storage, maskParams.colorSpace, desc.luminosity),
                                    area.width(), area.height(), desc.knockout)),
          area_(area),
          rule_{desc.luminosity, backdropGray(desc), YRipTransferTableBuild(desc.transfer)} {
        clipToSlantedBox(desc.bbox);
    }

    void endSoftMask() override { mask = YRipSoftMaskFinish(layer_, area_.left, area_.bottom, rule_); }

    std::optional<MaskPlane> mask;

private:
    uint8_t backdropGray(const YRipSoftMaskDesc& desc) const {
        if (!desc.backdrop || !desc.colorSpace) return 0;
        return QCColorConvert(colorContext, desc.colorSpace, *desc.backdrop, params.colorSpace).byte(0);
    }

    YRipIRect area_;
    MaskRule rule_;
};

}  // namespace

std::unique_ptr<YRipRenderer> CompositingRenderer::beginSoftMask(const YRipSoftMaskDesc& desc) {
    // The clip can only shrink while the mask is in force. It is applied to what is painted, not to the mask as well.
    return canNest() ? SoftMaskRenderer::create(*this, desc, state.ctm, clipBounds()) : nullptr;
}

void CompositingRenderer::setSoftMask(YRipRenderer* mask) {
    state.softMask = nullptr;
    if (auto* finished = dynamic_cast<SoftMaskRenderer*>(mask))
        state.softMask = std::make_shared<YRipSoftMaskRecord>(YRipSoftMaskRecord{.mask = std::move(finished->mask)});
}

void CompositingRenderer::setSoftMaskDict(const YRipSoftMaskDesc& desc, const YRipFormRunner& run) {
    if (!defersSoftMasks_) return;
    state.softMask = nullptr;
    if (run)
        state.softMask =
            std::make_shared<YRipSoftMaskRecord>(YRipSoftMaskRecord{.run = run, .desc = desc, .ctm = state.ctm});
}

const MaskPlane* CompositingRenderer::YRipSoftMaskRender(const YRipIRect& area) {
    if (!state.softMask) return nullptr;
    YRipSoftMaskRecord& record = *state.softMask;
    const bool isValid = record.mask && YRipIRectContains(record.renderedArea, area);
    if (record.run && !isValid && canNest()) {
        // Most masks serve one object. One that is asked for again is likely to serve many, such as the glyphs of
        // a text, so it is rendered over the whole clip, and at last over the whole layer.
        const std::array choices{area, YRipIRectUnion(area, clipBounds()), bounds()};
        const YRipIRect limit = choices[std::min<size_t>(record.timesRendered++, choices.size() - 1)];
        record.mask.reset();
        const auto renderer = SoftMaskRenderer::create(*this, record.desc, record.ctm, limit);
        if (YRipIRectIsEmpty(renderer->bounds()) || record.run(*renderer)) renderer->endSoftMask();
        record.mask = std::move(renderer->mask);
        record.renderedArea = limit;
    }
    return record.mask ? &*record.mask : nullptr;
}

}  // namespace nimbrel
