// The connected shapes of a page, which are what symbols are made of.
#pragma once

#include "jbig2/bitmap.h"

namespace nimbrel::jbig2 {

/// Black pixels that touch, also at corners.
struct JB2_Component {
    int32_t left, top;
    int32_t pixels;
    Bitmap bitmap;
    mutable int32_t cachedHoles = 0;

    int32_t width() const { return bitmap.width(); }
    int32_t height() const { return bitmap.height(); }
    /// Counted once, on first use.
    int32_t holes() const;
};

struct PageComponents {
    /// Those of a size that suits a symbol, by height and then width.
    Vector<JB2_Component> components;
    /// Whether they are all that the page holds.
    bool complete;
};

PageComponents extractComponents(const Bitmap& page);

/// A byte for each pixel, for finding the regions of equal cells that touch at their sides.
class JB2_Flood_Fill {
public:
    JB2_Flood_Fill(int32_t width, int32_t height, uint8_t value, Memory memory)
        : width_(width), height_(height), cells_(size_t(width) * height, value, memory), region_(memory) {}

    struct Point {
        int32_t x, y;
    };

    uint8_t& at(Point point) { return cells_[size_t(point.y) * width_ + point.x]; }

    /// Gives the region around `start` a new value, and returns its cells until the next call.
    std::span<const Point> fill(Point start, uint8_t value);

private:
    int32_t width_, height_;
    Vector<uint8_t> cells_;
    Vector<Point> region_;
};

/// The white regions when white surrounds the bitmap: the background and the holes.
int32_t JB2_Component_Count_Holes(const Bitmap& bitmap);
/// The white regions when black surrounds it.
int32_t JB2_Component_Count_White(const Bitmap& bitmap);
int32_t JB2_Component_Count_Black(const Bitmap& bitmap);

}  // namespace nimbrel::jbig2
