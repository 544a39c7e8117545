// Building and measuring the flat arrays of path operations that a display list keeps.
#pragma once

#include <vector>

#include "document/number_arrays.h"
#include "geometry/public_types.h"
#include "render/frontend/front.h"
#include "support/counted_memory.h"

namespace nimbrel {

/// The bounds of all points and control points.
YRipRect QDOpBufferBounds(std::span<const float> ops);

/// Whether the path is one closed rectangle along the axes.
bool QDPathOpBufferIsRect(std::span<const float> ops);

/// The path that the interpreter is building.
class QDPathOpBuffer {
public:
    void add(PathOp op, std::span<const float> coordinates) {
        values_.push_back(float(op));
        for (const float value : coordinates) values_.push_back(value);
    }

    /// Does nothing on an empty path.
    void close() {
        if (!values_.empty()) add(PathOp::Close, {});
    }

    void clip(PathOp rule) {
        add(rule, {});
        clipOp_ = rule;
    }

    void reset() {
        values_.clear();
        clipOp_.reset();
    }

    std::span<const float> values() const { return values_; }
    std::optional<PathOp> clipOp() const { return clipOp_; }

private:
    CountedVector<float> values_;
    std::optional<PathOp> clipOp_;
};

}  // namespace nimbrel
