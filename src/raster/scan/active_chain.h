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
        x_ = stepping_ ? static_cast<int32_t>(int64_t{x_} + step_) : exactXAt(yNext);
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
    static int64_t YRipFixedMul(int64_t a, int64_t b) { return (a * b + fixedOne / 2) >> fixedShift; }

    int64_t segmentWidth() const { return int64_t{segment_[1].x} - segment_->x; }
    int64_t segmentHeight() const { return int64_t{segment_[1].y} - segment_->y; }

    /// A segment taller than a pixel is followed by adding its slope. The slope of a lower one may not fit 16.16.
    void enterSegmentAt(int64_t y) {
        stepping_ = segmentHeight() > fixedOne;
        if (!stepping_) {
            x_ = exactXAt(y);
            return;
        }
        const double exactSlope = static_cast<double>(segmentWidth() * fixedOne) / static_cast<double>(segmentHeight());
        const auto slope = static_cast<int64_t>(exactSlope + std::copysign(0.5, exactSlope));
        x_ = static_cast<int32_t>(segment_->x + YRipFixedMul(y - segment_->y, slope));
        // This wraps for the flattest segments, and so does the sum that it goes into.
        step_ = static_cast<int32_t>((slope * BandHeight) >> fixedShift);
    }

    /// For segments no taller than a pixel.
    int32_t exactXAt(int64_t y) const {
        const auto height = static_cast<uint32_t>(segmentHeight());
        const uint32_t fraction = ((static_cast<uint32_t>(y - segment_->y) << fixedShift) + height / 2) / height;
        return static_cast<int32_t>(segment_->x + YRipFixedMul(segmentWidth(), fraction));
    }

    const FixedPoint* segment_;  ///< the lower end of the present segment
    const FixedPoint* last_;
    int32_t x_;
    int32_t step_ = 0;  ///< the change of x in one band
    int8_t direction_;
    bool closingEdge_;
    bool stepping_ = false;
};

}  // namespace nimbrel
