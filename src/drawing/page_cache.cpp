/*
 * Draws a page into a picture and copies parts of it to the host's bitmap. The page is rendered
 * twice, in colour and as a mask of what comes after the host's form. The background pass of the
 * blit copies the colours, and the foreground pass blends them in through the mask. Device
 * coordinates run upwards while rows are stored from the top, so each access turns y around.
 */
#include "drawing/page_cache.h"

#include <cmath>
#include <cstring>

#include "content/page/memory_target.h"
#include "geometry/public_types.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

constexpr int32_t bytesPerPixel = 3;

// For example, 5 becomes 8, and 8 stays 8.
constexpr int32_t roundedUpTo4(int32_t value) { return (value + 3) & ~3; }

/// Annotations that keep their size on screen are drawn at the inverse of the page's scale.
QUFixed inverseScale(const QURealMatrix& matrix) {
    // At a scale of 2 this gives half of QUFixedOne. A scale that is not positive has no usable
    // inverse and counts as 1.
    const double scale = toMatrix(matrix).xScale();
    return scale > 0 ? saturate(QUFixedOne / scale) : QUFixedOne;
}

void copyRow(const uint8_t* image, int32_t count, uint8_t* out) { std::memcpy(out, image, count * bytesPerPixel); }

void blendRow(const uint8_t* image, const uint8_t* mask, int32_t count, uint8_t* out) {
    constexpr int32_t opaque = 255;
    for (int32_t x = 0; x < count; ++x, image += bytesPerPixel, out += bytesPerPixel) {
        const int32_t cover = mask[x];
        if (cover == 0) continue;
        // Adding half of 255 rounds to the nearest value. With 200 in the bitmap, 100 in the image
        // and a cover of 128, the sum is 38327 and the result 150. Full cover gives exactly the
        // image.
        for (int32_t i = 0; i < bytesPerPixel; ++i)
            out[i] = uint8_t((out[i] * (opaque - cover) + image[i] * cover + opaque / 2) / opaque);
    }
}

}  // namespace

bool PictureSettings::operator==(const PictureSettings& other) const {
    // Padding bytes could differ between equal settings and make the comparison fail, so a new
    // member must not bring any in.
    static_assert(sizeof(PictureSettings) == 76, "without padding");
    return std::memcmp(this, &other, sizeof other) == 0;
}

// Each edge is rounded by itself, so rectangles that share an edge on the device also share it in
// pixels, without a gap or an overlap.
YRipIRect pixelRectOf(const QUFixedRect& rect, const QURealMatrix& matrix) {
    const YRipRect mapped = toMatrix(matrix).map(toRect(rect));
    return {roundToPixel(mapped.left), roundToPixel(mapped.top), roundToPixel(mapped.right),
            roundToPixel(mapped.bottom)};
}

// Later members are computed from earlier ones, so their order in the struct matters. The width is
// padded, but the bounds are not: bounds 5 pixels wide give rows of 8 pixels, with 24 bytes in the
// image and 8 in the mask.
VyrPageCache::VyrPageCache(QabObj pageObject, const PictureSettings& pictureSettings)
    : page(pageObject),
      settings(pictureSettings),
      bounds(pixelRectOf(settings.pageRect, settings.matrix)),
      width(roundedUpTo4(bounds.width())),
      height(bounds.height()),
      stride(int32_t(checkedSize(width, bytesPerPixel))),
      image(checkedSize(stride, height), 255),
      mask(checkedSize(width, height)),
      coveringRows(height) {}

bool renderPicture(VyrPageCache& picture, QDPage page, const QDBitmapDesc& options, QDCancelProc cancelProc,
                   void* cancelData) {
    const PictureSettings& settings = picture.settings;
    QURealMatrix matrix = settings.matrix;
    // Shifts the page so that the lower left corner of its bounds falls on the bitmap's origin.
    // With a left edge at 30, a point at 30 moves to 0.
    matrix.h -= float(picture.bounds.left);
    matrix.v -= float(picture.bounds.bottom);
    const auto draw = [&](PassFilter::Kind kind, const QDBitmapDesc& desc, Bytes& pixels) {
        return QDPageDrawVyrCore(page, {.kind = kind, .target = settings.form}, matrix, desc, pixels.data(),
                                 {.flags = QDDrawAnnots,
                                  .rects = toRects(&settings.pageRect),
                                  .abortProc = cancelProc,
                                  .abortData = cancelData,
                                  .zoom = inverseScale(matrix)}) == 0;
    };

    // Starts from the host's description, so that options not set below carry over to the picture.
    QDBitmapDesc desc = options;
    desc.size = sizeof desc;
    desc.width = uint32_t(picture.width);
    desc.height = uint32_t(picture.height);
    desc.pixelFormat = QDPixelsBGR24;
    desc.stride = picture.stride;
    desc.colorReplace = settings.replacesColors;
    if (!draw(PassFilter::Everything, desc, picture.image)) return false;

    // Size and matrix stay as they were, so a mask byte and the image pixel in the same row and
    // column belong together. Colours are not replaced, since the mask holds cover and not colour.
    desc.pixelFormat = QDPixelsMask8;
    desc.stride = picture.width;
    desc.textAntialias = false;
    desc.colorReplace = 0;
    if (!draw(PassFilter::AfterTarget, desc, picture.mask)) return false;

    // Lets the foreground pass skip rows where nothing covers the host's drawing. The padding at
    // the end of a row is looked at too.
    for (int32_t row = 0; row < picture.height; ++row) {
        const auto first = picture.mask.begin() + ptrdiff_t(row) * picture.width;
        picture.coveringRows[row] = std::any_of(first, first + picture.width, [](uint8_t cover) { return cover != 0; });
    }
    return true;
}

void VyrPageCacheBlit(const VyrPageCache& picture, std::span<const QUFixedRect> updateRects, const HostPixels& pixels,
                      BlitPass pass) {
    std::vector<YRipIRect> areas;
    for (const QUFixedRect& rect : updateRects) areas.push_back(pixelRectOf(rect, picture.settings.matrix));
    // The list of update rectangles must not be empty.
    YRipIRect all = areas.front();
    for (const YRipIRect& area : areas) all = united(all, area);

    // The host's bitmap is placed with its lower left corner on that of the union of all update
    // rectangles.
    const YRipIRect buffer = YRipIRect::at(all.left, all.bottom, pixels.width, pixels.height);
    for (const YRipIRect& updated : areas) {
        // Clipped to both the picture and the bitmap, so the pointers below stay within each. If
        // nothing is left, the loop does not run.
        const YRipIRect area = common(common(updated, picture.bounds), buffer);
        const int32_t count = area.width(), column = area.left - picture.bounds.left;
        for (int32_t y = area.bottom; y < area.top && count > 0; ++y) {
            // With bounds from 0 to 100, y = 99 is row 0 and y = 0 is row 99.
            const int32_t row = picture.bounds.top - 1 - y;
            const uint8_t* image = &picture.image[size_t(row) * picture.stride + size_t(column) * bytesPerPixel];
            // The host's rows also start at the top, but are counted from the bitmap's own upper
            // edge: placed at 20 with a height of 50, its first row is y = 69.
            uint8_t* out = pixels.bytes + ptrdiff_t(buffer.top - 1 - y) * pixels.stride +
                           ptrdiff_t(area.left - buffer.left) * bytesPerPixel;
            if (pass == BlitPass::Background)
                copyRow(image, count, out);
            else if (picture.coveringRows[row])
                blendRow(image, &picture.mask[size_t(row) * picture.width + column], count, out);
        }
    }
}

}  // namespace nimbrel
