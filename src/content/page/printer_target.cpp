// Printing pages: first as shapes, as far as the printer can draw them, and then the rest as pictures.
#include <nimbrel/pages.h>

#include "content/page/annotations.h"
#include "content/page/page_draw.h"
#include "content/page/transparency_scan.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "fonts/print/print_job.h"
#include "raster/surfaces/context_units.h"
#include "raster/surfaces/surface.h"
#include "render/postscript/device.h"
#include "render/printer/printer_device.h"
#include "support/call_bounds.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

constexpr int32_t printed = 0, stopped = -1;

/// The pixels to print as a picture: those that are left over, as far as the host's rectangle and the sheet reach.
YRipIRect areaOfPicture(const YRipRect& remainder, const YRipRect& wanted, const DeviceContext& printer) {
    const YRipIRect area{std::max(clampToPixel(std::floor(remainder.left)), clampToPixel(std::floor(wanted.left))),
                         std::min(clampToPixel(std::ceil(remainder.top)), clampToPixel(std::floor(wanted.top))),
                         std::min(clampToPixel(std::ceil(remainder.right)), clampToPixel(std::floor(wanted.right))),
                         std::max(clampToPixel(std::floor(remainder.bottom)), clampToPixel(std::floor(wanted.bottom)))};
    return YRipIRectIntersect(area, YRipIRect::at(0, 0, printer.width, printer.height));
}

/// A surface for a band of the picture. It gets fewer rows when memory is short.
SurfacePtr surfaceForBands(const YRipIRect& area) {
    constexpr int32_t pixelsPerStep = 262144, mostSteps = 10;
    for (int32_t steps = mostSteps; steps > 0; steps -= 2) {
        const int32_t rows = std::clamp(steps * pixelsPerStep / area.width(), 1, area.height());
        if (SurfacePtr surface = YRipSurfaceCreateRGB24Owned(area.width(), rows)) return surface;
    }
    return nullptr;
}

/// What a band shows of the page, and a little around it, since thin lines are drawn wider than they are.
YRipRect shownIn(const YRipIRect& band, const FloatMatrix& matrix) {
    constexpr float margin = 4;
    return YRipMatrixTransformRect(widenRect(YRipIRectToFloat(band), margin, margin), YRipMatrixInvert(matrix));
}

/// Draws a band into the first rows of a surface that has more of them, and sends it.
bool printBand(QDPage page, DrawingRequest request, const YRipIRect& band, PixelSurface& pixels,
               DeviceContext& printer) {
    // What lies elsewhere would cost every band time.
    for (YRipRect& rect : request.rects) rect = common(rect, shownIn(band, request.matrix));
    request.matrix = offsetMatrix(request.matrix, -float(band.left), -float(band.bottom));
    pixels.height = band.height();
    pixels.fillRect(pixels.bounds(), pixels.colorToPixel(DeviceColor{fullComponent, fullComponent, fullComponent}));
    if (!QDPageDrawCore(page, pixels, std::move(request))) return false;
    printer.drawImage(toContext(band), {.rows = rowsOver(band, band, pixels.rowsAt(0, 0))});
    return true;
}

int32_t printPicture(QDPage page, DrawingRequest request, const YRipIRect& area, DeviceContext& printer) {
    if (YRipIRectIsEmpty(area)) return printed;
    const SurfacePtr pixels = surfaceForBands(area);
    if (!pixels) return stopped;
    request.options = {.textAntialias = true, .antialias = true, .smoothImages = true};
    const int32_t rows = pixels->height;
    for (int32_t bottom = area.bottom; bottom < area.top; bottom += rows) {
        const YRipIRect band{area.left, std::min(bottom + rows, area.top), area.right, bottom};
        // Nothing is sent of a band that fails, and the host must hear of it.
        if (!valueOr(false, [&] { return printBand(page, request, band, *pixels, printer); })) return stopped;
    }
    return printed;
}

constexpr bool isPostScriptLevel(uint32_t level) { return level == 2 || level == 3; }

/// Draws the shapes. False when the host has stopped it.
bool printShapes(QDPage page, const DrawingRequest& request, uint32_t psLevel) {
    DeviceContext& printer = *request.printer->context;
    if (!isPostScriptLevel(psLevel)) return QDPageDrawCore(page, *YRipPrinterDeviceCreate(printer), request);
    if (request.flags & QDDrawStartsJob) QDPSFontCacheAdd(QDPageGetDoc(page), printer);
    QDPSSendProcSet(printer);
    YRipPSDevice device(printer, int32_t(psLevel));
    return QDPageDrawCore(page, device, request);
}

/// `request` has all but what the printer adds.
int32_t QDPageDrawToPrinterCore(QDPage page, DeviceContext& printer, DrawingRequest request, uint32_t psLevel) {
    const LossWatch losses;
    const OCContextPtr layers = QDPageDrawOCContext(QDPageGetDoc(page), request.flags);
    request.ocContext = layers.get();
    PrinterDraw draw{.context = &printer, .largeImages = QDPageHasLargeImage(page, request.matrix)};
    if (mayDrawAnnotations(request.flags)) announceAnnotationPrinting(page);

    // Layers follow their rules for printing only if the host asks for it, but annotations always do.
    request.flags |= QDDrawForPrinting;
    request.printer = &draw;
    if (!printShapes(page, request, psLevel)) return stopped;

    request.printer = nullptr;
    if (request.rects.empty()) request.rects = {toRect(geometryOf(page).cropBox)};
    const YRipRect wanted = YRipMatrixTransformRect(request.rects.front(), request.matrix);
    const int32_t result = printPicture(page, request, areaOfPicture(draw.remainder, wanted, printer), printer);
    losses.check();
    return result;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

int32_t QDPageDrawContentsToPrinterEx(QDPage page, void*, QUDeviceContext context, QUBool, const QURealMatrix* matrix,
                                      uint32_t flags, const QUFixedRect* updateRect, uint32_t psLevel,
                                      QDCancelProc abortProc, void* abortData) {
    return guarded([&] {
        require(page && matrix);
        require(context, error::PageRasterPort);
        require(!isPostScriptLevel(psLevel) || context->takesPostScript());
        return QDPageDrawToPrinterCore(page, *context,
                                       {.matrix = toMatrix(*matrix),
                                        .flags = flags,
                                        .rects = toRects(updateRect),
                                        .abortProc = abortProc,
                                        .abortData = abortData},
                                       psLevel);
    });
}

int32_t QDPageDrawContentsToPrinterExV2(QDPage page, void* window, QUDeviceContext context, QUBool reserved,
                                        const QURealMatrix* matrix, uint32_t flags, const QUFixedRect* updateRect,
                                        uint32_t psLevel, QDCancelProc abortProc, void* abortData) {
    return QDPageDrawContentsToPrinterEx(page, window, context, reserved, matrix, flags, updateRect, psLevel, abortProc,
                                         abortData);
}

int32_t QDPageDrawContentsToPrinter(QDPage page, void* window, QUDeviceContext context, QUBool reserved,
                                    const QURealMatrix* matrix, const QUFixedRect* updateRect, QDCancelProc abortProc,
                                    void* abortData) {
    constexpr uint32_t noPostScript = UINT32_MAX;
    return QDPageDrawContentsToPrinterEx(page, window, context, reserved, matrix, QDDrawAnnots, updateRect,
                                         noPostScript, abortProc, abortData);
}
