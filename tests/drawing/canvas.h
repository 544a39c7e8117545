// A host's bitmap, and the draws on it.
//
//     Canvas canvas(doc);
//     canvas.draw([&](VyrDrawContext context) { VyrFillRect(context, ...); });
//     EXPECT_EQ(canvas.at(10, 10), red);
#pragma once

#include <nimbrel/direct_drawing.h>

#include "common/picture.h"

namespace nimbrel::test {

// The sides are not sorted, so rectOf(10, 10, 0, 0) stays inverted.
constexpr QUFixedRect rectOf(int left, int bottom, int right, int top) {
    return {left * QUFixedOne, top * QUFixedOne, right * QUFixedOne, bottom * QUFixedOne};
}

/// White, of one pixel per unit, and as large as its update rectangles unless it is changed.
class Canvas {
public:
    // Opens an editing bracket that no destructor closes; a test that needs it closed calls
    // VyrEditingFin. The list must not be empty, because front() is read.
    explicit Canvas(const TestDoc& doc, std::vector<QUFixedRect> updateRects = {rectOf(0, 0, 100, 100)})
        : doc(doc), page(doc.page()), rects(std::move(updateRects)) {
        VyrEditingBegin(doc);
        QUFixedRect all = rects.front();
        for (const QUFixedRect& rect : rects) all = united(all, rect);
        // Moves the left bottom corner of the joined rectangles to the bitmap's origin. For (20,
        // 20, 80, 100) the shift is -20, -20 and the size 60 by 80.
        drawMatrix.h = -toFloat(all.left);
        drawMatrix.v = -toFloat(all.bottom);
        // The difference is taken in 64 bits, since that of far corners does not fit in 32. An
        // inverted rectangle gives 0.
        const auto pixelsBetween = [](int64_t low, int64_t high) {
            constexpr int64_t largest = 1000;
            return uint32_t(std::clamp<int64_t>((high - low) / QUFixedOne, 0, largest));
        };
        resize(pixelsBetween(all.left, all.right), pixelsBetween(all.bottom, all.top));
    }

    // Rows have no padding, and earlier drawing is lost. The rectangles and the matrix stay as
    // they are.
    void resize(uint32_t width, uint32_t height) {
        desc.width = width;
        desc.height = height;
        desc.stride = int32_t(3 * width);
        pixels.assign(size_t(desc.stride) * height, 0xFF);
    }

    VyrDrawContext begin(QDCancelProc cancelProc = nullptr, VyrPageImageInfo* info = nullptr) {
        return VyrPageDrawBegin(doc, page.get(), form, &pageMatrix, &pageRect, &drawMatrix, rects.data(),
                                int32_t(rects.size()), &desc, pixels.data(), cancelProc, info);
    }

    // The body runs between begin and end, so it sees the page's picture and can paint on it
    // before the end adds what belongs on top.
    template <class Body>
    void draw(Body body) {
        const VyrDrawContext context = begin();
        body(context);
        VyrPageDrawEnd(context);
    }
    void draw() {
        draw([](VyrDrawContext) {});
    }

    /// Counted from the left bottom corner.
    Color at(int x, int y) const {
        // Rows are stored from the top, pixels as blue, green, red. In a bitmap of 100 by 100,
        // at(10, 10) reads from byte 89 * 300 + 30 = 26730.
        const uint8_t* pixel = &pixels.at((desc.height - 1 - y) * desc.stride + 3 * x);
        return {uint32_t(pixel[2] << 16 | pixel[1] << 8 | pixel[0])};
    }

    QDDoc doc;
    PagePtr page;
    QUAtom form = 0;
    QURealMatrix pageMatrix = realIdentity;
    QURealMatrix drawMatrix = realIdentity;
    QUFixedRect pageRect = rectOf(0, 0, 100, 100);
    std::vector<QUFixedRect> rects;
    QDBitmapDesc desc{.size = sizeof desc,
                      .pixelFormat = QDPixelsBGR24,
                      .textAntialias = true,
                      .antialias = true,
                      .exactAntialias = true};
    Bytes pixels;
};

}  // namespace nimbrel::test
