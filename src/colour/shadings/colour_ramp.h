// A table of the colours along a shading's parameter.
#pragma once

#include "colour/shadings/shading_colours.h"

namespace nimbrel {

/// The colours that a shading's functions give from `firstT` (s = 0) to `lastT` (s = 1), in bands that each have the
/// colour of their start.
class ColorRamp {
public:
    ColorRamp() = default;

    ColorRamp(const ShadingColors& colors, double firstT, double lastT, size_t bandCount) : bands_(bandCount + 1) {
        const Splitter splitter{colors, firstT, (lastT - firstT) / double(bandCount), bands_};
        const TargetColor last = splitter.colorAt(bandCount);
        splitter.fill(0, bandCount, splitter.colorAt(0), last);
        bands_.back() = pixelOf(last);
    }

    /// A power of two: 256 bands unless they would be far narrower than a pixel, and more while they are wider than
    /// two.
    static size_t bandCountFor(double lengthInPixels) {
        size_t count = 1;
        while (count < maxBands && lengthInPixels / double(count) > (count < probedBands ? 0.25 : 2)) count *= 2;
        return count;
    }

    /// A function from s to its colour. Beyond either end it gives that end's.
    auto lookup() const {
        return [bands = bands_.data(), last = double(bands_.size() - 1)](double s) {
            return bands[int32_t(std::min(last, std::max(0.0, s * last)))];
        };
    }

private:
    static constexpr size_t probedBands = 256;
    static constexpr size_t maxBands = 16384;

    /// Evaluates the functions at the borders of 256 intervals, and within one only while its ends differ visibly.
    struct Splitter {
        const ShadingColors& colors;
        double firstT;
        double tPerBand;
        std::vector<TargetPixel>& bands;

        TargetColor colorAt(size_t band) const { return colors.at(firstT + double(band) * tPerBand); }

        void fill(size_t first, size_t count, const TargetColor& atStart, const TargetColor& atEnd) const {
            const bool isNarrow = count * probedBands < bands.size();
            if (count == 1 || (isNarrow && agreeWithin(std::array{atStart, atEnd}, colors.tolerance()))) {
                std::fill_n(&bands[first], count, pixelOf(atStart));
                return;
            }
            const TargetColor atMiddle = colorAt(first + count / 2);
            fill(first, count / 2, atStart, atMiddle);
            fill(first + count / 2, count / 2, atMiddle, atEnd);
        }
    };

    std::vector<TargetPixel> bands_;
};

}  // namespace nimbrel
