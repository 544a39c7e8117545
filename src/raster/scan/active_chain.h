// A chain of edges while the sweep passes over it.
#pragma once

#include "raster/scan/edge_set.h"

namespace nimbrel {

/// The x range, in 16.16, that something touches within a band.
struct ScanExtent {
    int32_t xMin;
    int32_t xMax;

    void include(int32_t x) {
        xMin = std::min(xMin, x);
        xMax = std::max(xMax, x);
    }
};

/// A rising or falling chain that the scan has reached. It is followed upwards in bands of BandHeight.
template <int32_t BandHeight>
class ActiveChain {
public:
    /// Starts at the chain's lowest point, from where only sweepFromStart or skipTo can go on.
    ActiveChain(const YRipEdgeChain& chain, const FixedPoint* points)
        : segment_(points + chain.firstPoint),
          last_(segment_ + chain.pointCount - 1),
          x_(segment_->x),
          direction_(chain.direction),
          closingEdge_(chain.closingEdge) {}

    int32_t x() const { return x_; }
    int direction() const { return direction_; }
    bool isClosingEdge() const { return closingEdge_; }
    bool finished() const { return segment_ == last_; }

    /// Moves to any y at or above the present one.
    void skipTo(int64_t y) {
        while (!finished() && segment_[1].y <= y) ++segment_;
        if (!finished()) enterSegmentAt(y);
    }

    /// Moves up by one whole band, to `yNext`, and returns what the chain touched on the way.
    ScanExtent sweep(int64_t yNext) {
        if (yNext >= segment_[1].y) return sweepFromStart(yNext);
        ScanExtent extent{x_, x_};
        x_ = rounded(exactX_ += step_);
        extent.include(x_);
        return extent;
    }

    /// The same from anywhere within the band.
    ScanExtent sweepFromStart(int64_t yNext) {
        ScanExtent extent{x_, x_};
        while (segment_[1].y <= yNext) {
            extent.include((++segment_)->x);
            if (finished()) return extent;
        }
        enterSegmentAt(yNext);
        extent.include(x_);
        return extent;
    }

private:
    /// Positions along x are followed in 64 bits, so that the sums are exact: a chain is at the same x in a row
    /// wherever the scan has reached it.
    static constexpr int extraBits = 30;

    static int32_t rounded(int64_t x) {
        return static_cast<int32_t>((x + (int64_t{1} << (extraBits - 1))) >> extraBits);
    }

    void enterSegmentAt(int64_t y) {
        const int64_t height = int64_t{segment_[1].y} - segment_->y;
        const int64_t width = int64_t{segment_[1].x} - segment_->x;
        const auto slope = static_cast<int64_t>(static_cast<double>(width << extraBits) / static_cast<double>(height));
        exactX_ = (int64_t{segment_->x} << extraBits) + slope * (y - segment_->y);
        // The slope of a segment that is lower than a band may be too large for this, but is not used for a whole one.
        step_ = height < BandHeight ? 0 : slope * BandHeight;
        x_ = rounded(exactX_);
    }

    const FixedPoint* segment_;  ///< the lower end of the present segment
    const FixedPoint* last_;
    int64_t exactX_ = 0;
    int64_t step_ = 0;  ///< the change of exactX_ in one band
    int32_t x_;
    int8_t direction_;
    bool closingEdge_;
};

}  // namespace nimbrel
