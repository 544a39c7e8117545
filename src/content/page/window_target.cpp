// Drawing pages and forms onto a host's device context.
#include "content/page/page_draw.h"
#include "features/annotations/appearance.h"
#include "platform/device_context.h"
#include "raster/surfaces/window_device.h"

using namespace nimbrel;

namespace {

DrawingRequest windowRequest(const QUFixedMatrix* matrix, uint32_t flags, const QUFixedRect* rect,
                             QDCancelProc abortProc, void* abortData, QDOCContext ocContext = nullptr) {
    require(matrix);
    return {.matrix = toMatrix(*matrix),
            .flags = flags,
            .rects = toRects(rect),
            .options = optionsFromPreferences(),
            .abortProc = abortProc,
            .abortData = abortData,
            .ocContext = ocContext};
}

/// Nullopt when the update rectangle covers no area of the device.
std::optional<DrawingRequest> windowRequest(const QDDrawWindowParams* params, uint32_t flags) {
    require(params);
    QUFixedRect area;
    QUFixedMatrixTransformRect(&area, &params->matrix, &params->updateRect);
    if (area.left == area.right || area.top == area.bottom) return std::nullopt;
    return windowRequest(&params->matrix, flags, &params->updateRect, params->abortProc, params->abortData,
                         params->ocContext);
}

std::unique_ptr<YRipDevice> deviceOn(QUDeviceContext context) {
    require(context, error::PageRasterPort);
    return YRipWindowDeviceCreate(*context);
}

}  // namespace

void QDPageDrawContentsToWindowEx(QDPage page, void*, QUDeviceContext context, QUBool, const QUFixedMatrix* matrix,
                                  uint32_t flags, const QUFixedRect* updateRect, QDCancelProc abortProc,
                                  void* abortData) {
    if (!page) return;
    guarded([&] {
        const DrawingRequest request = windowRequest(matrix, flags, updateRect, abortProc, abortData);
        QDPageDrawCore(page, *deviceOn(context), request);
    });
}

void QDPageDrawContentsToWindow(QDPage page, void* window, QUDeviceContext context, QUBool reserved,
                                const QUFixedMatrix* matrix, const QUFixedRect* updateRect, QDCancelProc abortProc,
                                void* abortData) {
    QDPageDrawContentsToWindowEx(page, window, context, reserved, matrix, QDDrawAnnots, updateRect, abortProc,
                                 abortData);
}

void QDPageDrawContentsWithParams(QDPage page, const QDDrawWindowParams* params) {
    guarded([&] {
        const auto request = windowRequest(params, params ? params->flags : 0);
        if (page && request) QDPageDrawCore(page, *deviceOn(params->context), *request);
    });
}

void QDDrawQabObjToWindow(QabObj form, void*, QUDeviceContext context, QUBool, const QUFixedMatrix* matrix,
                          const QUFixedRect* clip, QDCancelProc abortProc, void* abortData) {
    guarded([&] {
        require(isStream(form));
        DrawingRequest request = windowRequest(matrix, 0, clip, abortProc, abortData);
        // Without a clip a draw turns the whole window white.
        if (const auto box = clip ? std::nullopt : appearanceBox(form)) request.rects = {*box};
        QDDrawFormObjectCore(form, *deviceOn(context), request);
    });
}

void QDDrawQabObjWithParams(QabObj form, const QDDrawWindowParams* params) {
    guarded([&] {
        const auto request = windowRequest(params, 0);
        if (isStream(form) && request) QDDrawFormObjectCore(form, *deviceOn(params->context), *request);
    });
}
