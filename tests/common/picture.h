// Pages drawn the way a host draws them, and the colours of the result.
//
//     const Picture picture = drawPage(onePage("1 0 0 rg 0 0 50 50 re f"));
//     EXPECT_EQ(picture.at(10, 10), red);
#pragma once

#include <nimbrel/drawing.h>

#include <cmath>

#include "common/document_fixture.h"
#include "geometry/public_types.h"

namespace nimbrel::test {

/// 0xRRGGBB. Two colours are equal when no channel differs by more than rounding does.
struct Color {
    uint32_t rgb;

    friend bool operator==(Color a, Color b) {
        const auto near = [&](int shift) {
            return std::abs(int(a.rgb >> shift & 0xFF) - int(b.rgb >> shift & 0xFF)) <= 3;
        };
        return near(16) && near(8) && near(0);
    }
    friend void PrintTo(Color color, std::ostream* out) { *out << formatted("#%06X", color.rgb); }
};

inline constexpr Color white{0xFFFFFF}, black{0}, red{0xFF0000}, green{0x00FF00}, blue{0x0000FF};

/// A white RGB bitmap of one pixel per unit of a page.
class Picture {
public:
    explicit Picture(QDPage page) {
        QUFixedMatrix fixed;
        QDPageGetDefaultMatrix(page, &fixed);
        matrix = QUFixedMatrixToReal(fixed);
        QUFixedRect box = geometryOf(page).cropBox;
        QUFixedMatrixTransformRect(&box, &fixed, &box);
        desc.width = box.right / QUFixedOne;
        desc.height = box.top / QUFixedOne;
        desc.stride = 3 * desc.width;
        pixels.assign(desc.stride * desc.height, 0xFF);
    }

    int32_t draw(QDPage page, uint32_t flags = QDDrawAnnots, const QUFixedRect* rect = nullptr,
                 QDCancelProc abortProc = nullptr, void* abortData = nullptr) {
        return QDPageDrawContentsToMemoryExV4(page, &matrix, flags, rect, 1, &desc, pixels.data(), QUFixedOne,
                                              abortProc, abortData);
    }

    /// Counted from the left bottom corner, like the page.
    Color at(int x, int y) const {
        const uint8_t* pixel = &pixels.at((desc.height - 1 - y) * desc.stride + 3 * x);
        return {uint32_t(pixel[0] << 16 | pixel[1] << 8 | pixel[2])};
    }

    /// How many channel values differ from those of other pixels of the same layout by more than `tolerance`.
    size_t differences(ByteView other, int tolerance = 0) const {
        if (other.size() != pixels.size()) return SIZE_MAX;
        size_t count = 0;
        for (size_t i = 0; i < pixels.size(); ++i) count += std::abs(pixels[i] - other[i]) > tolerance;
        return count;
    }

    QURealMatrix matrix;
    QDBitmapDesc desc{.size = sizeof desc,
                      .pixelFormat = QDPixelsRGB24,
                      .textAntialias = true,
                      .antialias = true,
                      .exactAntialias = true};
    Bytes pixels;
};

inline Picture drawPage(QDDoc doc, uint32_t flags = QDDrawAnnots) {
    const PagePtr page = acquirePage(doc, 0);
    Picture picture(page.get());
    EXPECT_EQ(picture.draw(page.get(), flags), 0);
    return picture;
}

inline Picture drawPage(const Objects& objects, uint32_t flags = QDDrawAnnots) {
    return drawPage(TestDoc(objects), flags);
}

/// A form XObject that covers the fixtures' page unless `entries` say otherwise.
inline std::string form(std::string_view content, std::string_view entries = "/BBox[0 0 100 100]") {
    return stream("/Subtype/Form" + std::string(entries), content);
}

}  // namespace nimbrel::test
