// Drawing thumbnails for a range of pages.
#include <nimbrel/drawing.h>
#include <nimbrel/notifications.h>
#include <nimbrel/thumbnails.h>

#include "document/pages/page.h"
#include "geometry/public_types.h"
#include "objects/access.h"
#include "support/atoms.h"
#include "support/bytes.h"
#include "support/call_bounds.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

// Scales are fixed-point numbers with 16 fraction bits, so an eighth is 0x2000.
constexpr QUFixed largestScale = QUFixedOne / 8;  // given
constexpr QUFixed scaleStep = 0x40;               // given
/// Both sides of a thumbnail are shorter than this.
constexpr int32_t sideLimit = 106;  // given
constexpr int32_t rgbBytes = 3;

struct ThumbSize {
    QUFixed scale;
    int32_t width, height;
};

/// At the largest scale, in steps down from an eighth, that keeps both sides below the limit.
ThumbSize thumbSizeOf(const PageGeometry& page) {
    const auto side = [](QUFixed low, QUFixed high, QUFixed scale) {
        // The product has 32 fraction bits, which the shift removes, rounding down: 612 points at
        // an eighth give 76. The difference is taken in 64 bits so that distant edges cannot
        // overflow.
        return int32_t(std::abs(int64_t(high) - low) * scale >> 32);
    };
    // A page of 612 by 792 points fits at once with 76 by 99. One 1000 points high gives 125 at an
    // eighth and comes down in steps of 1/1024 to 108/1024, where it is 105. The loop ends at
    // scale 0 at the latest, since both sides are 0 there.
    for (QUFixed scale = largestScale;; scale -= scaleStep) {
        const int32_t width = side(page.cropBox.left, page.cropBox.right, scale);
        const int32_t height = side(page.cropBox.bottom, page.cropBox.top, scale);
        if (width >= sideLimit || height >= sideLimit) continue;
        // The crop box is not rotated, so a quarter turn swaps the sides.
        return page.rotation % 180 == 90 ? ThumbSize{scale, height, width} : ThumbSize{scale, width, height};
    }
}

QUBool QDDocDefaultThumbRender(QDPage page, QUFixed scale, int32_t width, int32_t height, uint8_t* pixels, void*) {
    require(geometryOf(page).rotation % 90 == 0, error::Internal);
    QUFixedMatrix matrix;
    QDPageGetDefaultMatrix(page, &matrix);
    const QUFixedMatrix shrink = {scale, 0, 0, scale, 0, 0};
    // The shrinking comes after the page's matrix, so it scales the offset of that matrix too.
    QUFixedMatrixConcat(&matrix, &shrink, &matrix);
    const int32_t status = QDPageDrawContentsToMemory(page, &matrix, nullptr, QDDepthRGB24, pixels, width, height,
                                                      rgbBytes * width, nullptr, nullptr);
    // An aborted draw gives false as well, which ends the run in createThumb.
    return status == 0;
}

/// False when the server ends the run.
bool createThumb(QDPage page, const QDThumbCreationServer& server, void* serverData, QabObj colorSpace) {
    const auto [scale, width, height] = thumbSizeOf(geometryOf(page));
    // A page too thin for a single pixel gets no thumbnail, but the run goes on.
    if (width == 0 || height == 0) return true;
    // The bitmap starts out white, and the page is drawn over it.
    Bytes pixels(size_t(width) * height * rgbBytes, 0xFF);
    if (server.notifyPage) server.notifyPage(QDPageGetNumber(page), serverData);
    const auto draw = server.getThumbData ? server.getThumbData : QDDocDefaultThumbRender;
    // Nothing has been stored at this point, so a page that ends the run keeps its former state.
    if (!draw(page, scale, width, height, pixels.data(), serverData)) return false;

    QDThumbSet(page->doc, QDPageGetNumber(page), width, height, pixels.data(), colorSpace, 8);
    // The entry is read after QDThumbSet, so the listener gets the new thumbnail. The pixels live
    // only until this function returns.
    const QDThumbCreated thumb{page->object,          get(page->object, atom::Thumb),
                               QDPageGetNumber(page), int16_t(width),
                               int16_t(height),       pixels.data()};
    if (server.thumbCreated) server.thumbCreated(&thumb, serverData);
    return true;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDDocCreateThumbs(QDDoc doc, int32_t first, int32_t last, const QDThumbCreationServer* server, void* serverData,
                       QUAtom family, int32_t bitsPerComponent, int32_t hival, const uint8_t* table,
                       const QDProgressMonitor*, void*, QDCancelProc cancel, void* cancelData) {
    guarded([&] {
        // The marker for the last page must become a number before the range is tested.
        if (last == QDLastPage) last = QDDocGetNumPages(doc) - 1;
        require(first >= 0 && last >= 0 && last < QDDocGetNumPages(doc) && family == atom::DeviceRGB &&
                bitsPerComponent == 8);
        const QabObj colorSpace = QDThumbGetColorSpace(doc, family, hival, table);

        // Set up after the checks, so a refused call announces nothing, while a stopped or failed
        // run still does.
        const ScopeExit announce([&] { Notify_PDDocDidChangeThumbs(doc); });
        runUnlessStopped(cancel, cancelData, [&] {
            const LossWatch losses;
            for (int32_t number = first; number <= last; ++number) {
                if (QDThumbIsValid(doc, number)) continue;
                losses.check();  // It may be there, but out of reach.
                // Without a server all callbacks are empty, and the default renderer draws the
                // page.
                if (!createThumb(acquirePage(doc, number).get(), server ? *server : QDThumbCreationServer{}, serverData,
                                 colorSpace))
                    break;
                // Asked after each page that was drawn, so the thumbnails made so far remain.
                if (cancel && cancel(cancelData)) break;
            }
        });
    });
}
