// The device context over a host's bitmap, which serves as a window and as a printer.
#include <algorithm>
#include <memory>

#include "geometry/stroke.h"
#include "raster/scan/whole_pixels.h"
#include "raster/surfaces/context_units.h"
#include "support/call_bounds.h"
#include "support/error.h"

namespace nimbrel {
namespace {

// Eight bits each of blue, green and red, in that order in the bitmap.
constexpr int32_t bytesPerPixel = 3;

YRipPath toPath(const DevicePath& source) {
    YRipPath path;
    // Advances by as many points as each verb uses: none for Close, three for Curve and one for a
    // move or a line.
    const DevicePoint* point = source.points.data();
    for (const DevicePath::Verb verb : source.verbs) {
        if (verb == DevicePath::Verb::Close) {
            YRipPathClose(path);
        } else if (verb == DevicePath::Verb::Curve) {
            const auto at = [&](int index) { return FloatPoint{point[index].x, point[index].y}; };
            appendPathElement(path, YRipPathElem::curve(at(0), at(1), at(2)));
            point += 3;
        } else {
            const FloatPoint end{point->x, point->y};
            verb == DevicePath::Verb::Move ? startPathAt(path, end) : appendPathElement(path, {end});
            ++point;
        }
    }
    return path;
}

/// Takes the pixels of a target to the nearest samples of the rows that are stretched over it.
class Stretch {
public:
    Stretch(const DeviceRows& rows, const YRipIRect& target, const YRipIRect& clip) : rows_(rows), target_(target) {
        const YRipIRect visible = YRipIRectIntersect(target, clip);
        firstX_ = visible.left;
        columns_.reserve(static_cast<size_t>(visible.width()));
        // The subtraction is done in 64 bits, as a target may start far to the left of the bitmap.
        for (int32_t x = visible.left; x < visible.right; ++x)
            columns_.push_back(rows.firstColumn + nearest(int64_t{x} - target.left, target.width(), rows.width));
    }

    // The target's bottom is its smallest y, and the first row of the samples belongs there.
    const uint8_t* row(int32_t y) const {
        return rows_.data + nearest(int64_t{y} - target_.bottom, target_.height(), rows_.height) * rows_.stride;
    }
    // Valid only for an x within both the target and the clip's bounding box, which holds for the
    // spans that the drawing methods visit.
    ptrdiff_t column(int32_t x) const { return columns_[static_cast<size_t>(x - firstX_)]; }

private:
    // Scales the middle of the pixel, (pixel + 1/2) * samples / pixels, in whole numbers. Two
    // samples over four pixels give 0, 0, 1, 1, and six over two give 1 and 4. A pixel inside the
    // target always yields an index below samples.
    static ptrdiff_t nearest(int64_t pixel, int32_t pixels, int32_t samples) {
        return (2 * pixel + 1) * samples / (2 * int64_t{pixels});
    }

    const DeviceRows& rows_;
    const YRipIRect& target_;
    int32_t firstX_ = 0;
    // Sample columns for the visible pixels from firstX_ on, with the rows' firstColumn already
    // added.
    std::vector<ptrdiff_t> columns_;
};

// Samples are packed from the high bit down and must not straddle bytes, so bits is 1, 2, 4 or 8.
// With 4 bits, column 3 starts at bit 12, which is the low half of byte 1.
uint32_t sampleAt(const uint8_t* row, ptrdiff_t column, int32_t bits) {
    const ptrdiff_t firstBit = column * bits;
    return (row[firstBit / 8] >> (8 - bits - firstBit % 8)) & ((1U << bits) - 1);
}

bool paints(const DeviceMask& mask, const uint8_t* row, ptrdiff_t column) {
    return (sampleAt(row, column, 1) != 0) == mask.paintedBit;
}

/// An index beyond the palette is black.
DeviceContext::Color colorOf(const DeviceImage& image, const uint8_t* row, ptrdiff_t column) {
    constexpr size_t colorSize = 3;
    std::span color(row + column * bytesPerPixel, colorSize);
    if (image.bitsPerPixel <= 8) {
        // The palette holds three bytes per entry: index 5 takes bytes 15 to 17 and so needs at
        // least 18 in the palette.
        const size_t entry = sampleAt(row, column, image.bitsPerPixel) * colorSize;
        if (entry + colorSize > image.palette.size()) return {};
        color = image.palette.subspan(entry, colorSize);
    }
    return {color[0], color[1], color[2]};
}

// The bitmap has blue first while Color and image rows have red first, hence the swap here and the
// reversal in readPixels.
void store(uint8_t* pixel, DeviceContext::Color color) {
    pixel[0] = color.blue;
    pixel[1] = color.green;
    pixel[2] = color.red;
}

// Draws straight into the host's pixels, which it does not own. The clip starts within the bitmap
// and is only ever intersected or restored, and all writing goes through spans limited to it, so
// the drawing methods need no bounds checks of their own.
class BitmapContext final : public DeviceContext {
public:
    BitmapContext(void* pixels, ptrdiff_t stride, int32_t columns, int32_t rows, const QUDeviceRect* clip, int32_t dpi)
        : pixels_(static_cast<uint8_t*>(pixels)), stride_(stride) {
        width = columns;
        height = rows;
        resolution = dpi;
        YRipIRect area = YRipIRect::at(0, 0, columns, rows);
        // A clip box from the host may reach beyond the bitmap, so it is intersected and not taken
        // as it is.
        if (clip) area = YRipIRectIntersect(area, toRaster(*clip));
        clip_ = std::make_shared<const YRipSpanList>(spansOfRect(area));
    }

    QUDeviceRect clipBox() const override { return toContext(clip_->bbox); }

    // Shares the list instead of copying it. That works because a list is never changed once it is
    // the clip; clipPath puts a new one in its place.
    void save() override { saved_.push_back(clip_); }

    void restore() override {
        // A restore without a matching save leaves the clip alone.
        if (saved_.empty()) return;
        clip_ = std::move(saved_.back());
        saved_.pop_back();
    }

    void clipPath(const DevicePath& path, DeviceFillRule rule) override {
        // The new list is computed from the present clip before it replaces it, so clipping can
        // only narrow.
        clip_ = std::make_shared<const YRipSpanList>(pixelsWithin(toPath(path), rule, {}));
    }

    void fillRect(const QUDeviceRect& rect, Color color) override {
        forEachSpanWithin(*clip_, toRaster(rect), [&](const YRipSpan& span) { fillSpan(span, color); });
    }

    void fillPath(const DevicePath& path, DeviceFillRule rule, Color color) override {
        fill(toPath(path), rule, {}, color);
    }

    void strokePath(const DevicePath& path, const DevicePen& pen, Color color) override {
        StrokeState state{.ctm = {},
                          .lineWidth = static_cast<float>(pen.width),
                          .lineCap = LineCap{pen.cap},
                          .lineJoin = LineJoin{pen.join},
                          .miterLimit = static_cast<float>(pen.miterLimit),
                          .dashCount = std::min(pen.dashes.size(), StrokeState::maxDashCount)};
        // Copies as many as dashCount allows; dashes beyond maxDashCount are dropped.
        std::copy_n(pen.dashes.begin(), state.dashCount, state.dash.begin());
        // A pen of odd width runs over the middles of the pixels, and one of even width along their borders.
        if (pen.width % 2 != 0) state.ctm.e = state.ctm.f = 0.5F;
        YRipPath outline;
        YRipStrokeToOutline(toPath(path), outline, state, /*antialias=*/true, /*outlineThin=*/true);
        // Pieces of an outline may overlap, and an even-odd fill would leave holes there. With the
        // half-pixel shift the matrix is not the identity, so the outline of an odd pen skips the
        // rectangle shortcut of pixelsWithin.
        fill(outline, DeviceFillRule::NonZero, state.ctm, color);
    }

    void drawImage(const QUDeviceRect& target, const DeviceImage& image, const DeviceMask* mask) override {
        const YRipIRect area = toRaster(target);
        const Stretch colors(image.rows, area, clip_->bbox);
        // Without a mask this is built over the image's rows merely to have an object; what it
        // returns is then not used.
        const Stretch stencil(mask ? mask->rows : image.rows, area, clip_->bbox);
        forEachSpanWithin(*clip_, area, [&](const YRipSpan& span) {
            // A span lies in one row, so the source rows are looked up once for each span.
            const uint8_t* colorRow = colors.row(span.y);
            const uint8_t* maskRow = stencil.row(span.y);
            uint8_t* pixel = pixelAt(span.xStart, span.y);
            for (int32_t x = span.xStart; x < span.xEnd; ++x, pixel += bytesPerPixel)
                if (!mask || paints(*mask, maskRow, stencil.column(x)))
                    store(pixel, colorOf(image, colorRow, colors.column(x)));
        });
    }

    void drawStencil(const QUDeviceRect& target, const DeviceMask& mask, Color color) override {
        const YRipIRect area = toRaster(target);
        const Stretch stencil(mask.rows, area, clip_->bbox);
        forEachSpanWithin(*clip_, area, [&](const YRipSpan& span) {
            const uint8_t* row = stencil.row(span.y);
            uint8_t* pixel = pixelAt(span.xStart, span.y);
            for (int32_t x = span.xStart; x < span.xEnd; ++x, pixel += bytesPerPixel)
                if (paints(mask, row, stencil.column(x))) store(pixel, color);
        });
    }

    void drawGlyphs(const DeviceFont& font, const std::array<double, 4>& matrix, std::span<const DeviceGlyph> glyphs,
                    Color color) override {
        const auto [a, b, c, d] = matrix;
        for (const DeviceGlyph& glyph : glyphs) {
            // The four matrix values are shared by all glyphs, and each glyph's position becomes
            // the translation.
            const FloatMatrix place{static_cast<float>(a), static_cast<float>(b),       static_cast<float>(c),
                                    static_cast<float>(d), static_cast<float>(glyph.x), static_cast<float>(glyph.y)};
            fill(toPath(font.outline(glyph.index)), DeviceFillRule::NonZero, place, color);
        }
    }

    void readPixels(const QUDeviceRect& rect, uint8_t* rows, ptrdiff_t stride) const override {
        const YRipIRect area = toRaster(rect);
        // Only the clip's bounding box limits the reading, not its exact shape. Bytes of the
        // output for pixels outside that box are left untouched.
        const YRipIRect part = YRipIRectIntersect(area, clip_->bbox);
        for (int32_t y = part.bottom; y < part.top; ++y) {
            const uint8_t* pixel = pixelAt(part.left, y);
            // Skips the part of the output that was cut off: if the rectangle starts at x = 10 and
            // the box at 12, writing begins 6 bytes into the row.
            uint8_t* out = rows + (ptrdiff_t{y} - area.bottom) * stride + (part.left - area.left) * bytesPerPixel;
            for (int32_t x = part.left; x < part.right; ++x, pixel += bytesPerPixel, out += bytesPerPixel)
                std::reverse_copy(pixel, pixel + bytesPerPixel, out);
        }
    }

private:
    // stride_ is a ptrdiff_t, so the offset of a row does not overflow 32 bits in a large bitmap.
    uint8_t* pixelAt(int32_t x, int32_t y) const { return pixels_ + y * stride_ + ptrdiff_t{x} * bytesPerPixel; }

    void fillSpan(const YRipSpan& span, Color color) {
        uint8_t* pixel = pixelAt(span.xStart, span.y);
        for (int32_t x = span.xStart; x < span.xEnd; ++x, pixel += bytesPerPixel) store(pixel, color);
    }

    void fill(const YRipPath& path, DeviceFillRule rule, const FloatMatrix& matrix, Color color) {
        for (const YRipSpan& span : pixelsWithin(path, rule, matrix).spans) fillSpan(span, color);
    }

    /// The part of the clip that the path covers.
    YRipSpanList pixelsWithin(const YRipPath& path, DeviceFillRule rule, const FloatMatrix& matrix) const {
        // A rectangle on whole pixels needs no scan. Its box must survive rounding outwards
        // unchanged: 2 to 7 does, while 2.5 to 7 becomes 2 to 7 and is scanned.
        if (pathIsRectangle(path) && matrix == FloatMatrix{})
            if (const YRipIRect area = roundRectOut(path.bbox); YRipIRectToFloat(area) == path.bbox)
                return spansOfRect(YRipIRectIntersect(area, clip_->bbox), clip_.get());
        // The cast of the rule below goes by number, so DeviceFillRule and FillRule must give
        // their common rules the same values.
        YRipSpanList pixels;
        scanWholePixels({.width = width, .height = height, .clip = clip_.get()}, pixels, [&](const ScanTarget& target) {
            YRipPathFillToSpans(path, static_cast<FillRule>(rule), matrix, target, pixels);
        });
        return pixels;
    }

    uint8_t* pixels_;
    ptrdiff_t stride_;
    std::shared_ptr<const YRipSpanList> clip_;
    std::vector<std::shared_ptr<const YRipSpanList>> saved_;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUDeviceContext QUBitmapContextCreate(void* pixels, int32_t width, int32_t height, int32_t stride, int32_t resolution,
                                      const QUDeviceRect* clipBox) {
    // Width is known not to be negative when the row size is computed, in 64 bits, so a negative
    // stride is refused too. A width of 10 needs a stride of at least 30. Empty bitmaps are
    // allowed.
    if (!pixels || width < 0 || height < 0 || stride < width * ptrdiff_t{bytesPerPixel}) return nullptr;
    return valueOr<QUDeviceContext>(
        nullptr, [&] { return new BitmapContext(pixels, stride, width, height, clipBox, resolution); });
}

// Null is allowed, as for any delete. The pixels remain the host's to free.
void QUDeviceContextDelete(QUDeviceContext context) { delete context; }
