#include "content/page/render_context.h"

#include <nimbrel/preferences.h>

#include <cstring>

#include "colour/document_colour.h"
#include "content/draw/colours.h"
#include "objects/document.h"
#include "render/backends/renderer_factory.h"
#include "render/flatten/vector_renderers.h"

namespace nimbrel {
namespace {

/// The renderer asks through the session's poll too, so that an abort that only it has heard ends the whole draw.
QUBool askToAbort(void* poll) { return static_cast<AbortPoll*>(poll)->ask(); }

QDDrawParams drawParamsOf(const DrawingRequest& request, bool transparency, QCColorContext* colors, AbortPoll& poll) {
    QDDrawParams params = drawParamsOf(request.matrix, request.printer ? QDBitmapDesc{} : request.options, colors);
    params.directDraw = !transparency;
    params.cancelProc = poll.hasProcedure() ? askToAbort : nullptr;
    params.cancelData = &poll;
    params.printerDraw = request.printer;
    return params;
}

std::unique_ptr<YRipRenderer> createRenderer(YRipDevice& device, const QDDrawParams& params, QCColorContext* colors,
                                             std::span<const YRipRect> clipRects) {
    auto* printer = dynamic_cast<VectorDevice*>(&device);
    return printer ? createPrinterRenderer(*printer, params, colors, clipRects)
                   : YRipRendererCreate(device, params, colors, clipRects);
}

}  // namespace

QDDrawParams drawParamsOf(const FloatMatrix& matrix, const QDBitmapDesc& options, QCColorContext* colors) {
    return {.baseMatrix = matrix,
            .colorSpace = QCColorContextGetRGBSpace(colors),
            .textAntialias = options.textAntialias != 0,
            .antialias = options.antialias != 0,
            .smoothImages = options.smoothImages != 0,
            .exactAntialias = options.exactAntialias != 0,
            .isolated = true};
}

QDBitmapDesc optionsFromPreferences() {
    return {.size = sizeof(QDBitmapDesc),
            .textAntialias = QUBool(QDGetPreference(QDPrefAntialiasText)),
            .antialias = QUBool(QDGetPreference(QDPrefAntialias)),
            .smoothImages = QUBool(QDGetPreference(QDPrefSmoothImages)),
            .exactAntialias = uint32_t(QDGetPreference(QDPrefExactAntialias))};
}

QDBitmapDesc completeDesc(const QDBitmapDesc& desc) {
    constexpr size_t firstEdition = offsetof(QDBitmapDesc, exactAntialias);
    QDBitmapDesc complete{};
    std::memcpy(&complete, &desc, firstEdition);
    if (desc.size > firstEdition) complete.exactAntialias = desc.exactAntialias;
    if (desc.size >= sizeof desc) complete.colorReplace = desc.colorReplace;
    return complete;
}

std::vector<YRipRect> toRects(const QUFixedRect* rects, int32_t count) {
    std::vector<YRipRect> converted;
    for (QUFixedRect rect : std::span(rects, rects ? std::max(count, 1) : 0)) {
        QUFixedRectNormalize(rect);
        converted.push_back(toRect(rect));
    }
    return converted;
}

OCContextPtr QDPageDrawOCContext(QDDoc doc, uint32_t flags) {
    OCContextPtr context(QDOCContextMakeCopy(QDDocGetOCContext(doc)));
    if (flags & (QDDrawForPrinting | QDDrawForExport) && QDGetPreference(QDPrefAutoOCStates))
        QDOCContextApplyAutoStateChanges(context.get(), QDDocGetOCConfig(doc),
                                         flags & QDDrawForPrinting ? "Print"_atom : "Export"_atom);
    return context;
}

RenderContext::RenderContext(QabDoc doc, YRipDevice& device, const DrawingRequest& request,
                             std::span<const YRipRect> clipRects, bool transparency) {
    const bool lcd = QDGetPreference(QDPrefSmoothDrawing) && !transparency && !request.printer &&
                     request.options.pixelFormat != QDPixelsMask8;
    session_.doc = doc ? doc : scratchDocument();
    session_.approximateBlending = request.approximateBlending;
    session_.poll = AbortPoll(request.abortProc, request.abortData);
    session_.client = {.flags = request.flags, .lcd = lcd, .transparency = transparency, .device = &device};

    const QDDoc document = doc ? QDDocFromQabDoc(doc) : nullptr;
    if (request.ocContext || document)
        session_.ocContext.reset(
            QDOCContextMakeCopy(request.ocContext ? request.ocContext : QDDocGetOCContext(document)));

    QCColorContext* colors = colorContextOf(document);
    renderer_ = createRenderer(device, drawParamsOf(request, transparency, colors, session_.poll), colors, clipRects);
    if (!renderer_) return;
    YRipSetClientData(*renderer_, &session_.client);
    painter_.emplace(
        session_, *renderer_,
        PaintStyle{.tileRoute = request.printer ? TileRoute::ForLargeCells : TileRoute::ForLargeCellsAndFewTiles,
                   .colorReplace = request.options.colorReplace != 0,
                   .flushes = !(request.flags & QDDrawForPrinting)});
    if (painter_->style.colorReplace) QDDrawFillBackground(*renderer_);
}

RenderContext::~RenderContext() = default;

void RenderContext::end(PlayResult result) {
    if (!painter_) return;
    if (result == PlayResult::Aborted)
        painter_->yield();
    else
        YRipRendererFinish(*renderer_);
}

QCColorContext* RenderContext::colorContextOf(QDDoc doc) {
    if (doc) return documentColorContext(doc);
    ownColorContext_ = std::make_unique<QCColorContext>();
    return ownColorContext_.get();
}

}  // namespace nimbrel
