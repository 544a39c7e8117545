// Where the ink is on a drawn page of text, however its edges were smoothed.
#pragma once

#include "common/picture.h"
#include "geometry/rect.h"

namespace nimbrel::test {

/// Of the page that textPage makes, in pixels.
inline constexpr int side = 200;

/// The pixels of a page that are nearer to black than to white, with y up.
class Ink {
public:
    explicit Ink(ByteView rgb) : dark_(side * side) {
        for (size_t i = 0; i < dark_.size(); ++i) dark_[i] = rgb[3 * i] < 128;
    }
    explicit Ink(QDDoc doc) : Ink(drawPage(doc).pixels) {}
    explicit Ink(const Objects& objects) : Ink(TestDoc(objects)) {}

    static Ink ofPdftoppm(const TestDoc& doc) {
        return Ink(asBytes(pixelsFrom("pdftoppm -r 72 " + doc.file().path(), 3 * side * side)));
    }

    bool operator==(const Ink&) const = default;
    int count() const { return int(std::ranges::count(dark_, true)); }
    bool at(int x, int y) const { return x >= 0 && x < side && y >= 0 && y < side && dark_[(side - 1 - y) * side + x]; }

    /// The pixels that have no ink of the other within `reach`.
    int strayFrom(const Ink& other, int reach) const {
        int stray = 0;
        forEach([&](int x, int y) {
            bool near = false;
            for (int dy = -reach; dy <= reach; ++dy)
                for (int dx = -reach; dx <= reach; ++dx) near |= other.at(x + dx, y + dy);
            stray += !near;
        });
        return stray;
    }

    YRipIRect box() const {
        YRipIRect box{side, 0, 0, side};
        forEach([&](int x, int y) { box = YRipIRectUnion(box, YRipIRect::at(x, y, 1, 1)); });
        return box;
    }

private:
    template <class Visit>
    void forEach(Visit visit) const {
        for (int i = 0; i < side * side; ++i)
            if (at(i % side, i / side)) visit(i % side, i / side);
    }

    std::vector<bool> dark_;
};

}  // namespace nimbrel::test
