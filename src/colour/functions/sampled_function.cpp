/*
 * Evaluates a function given as a table of samples, by linear interpolation between neighbouring
 * table points. For one set of inputs, locate finds the first table point and the directions in
 * which the inputs lie between two points; valueIn then interpolates there for one output and maps
 * the sample to its output interval. A two-input function can also be handed out as a whole grid,
 * which passes through the same valueIn with a cell that has no sides. Both ways check isUsable
 * first, because the rest indexes the sizes unchecked.
 */
#include "colour/functions/sampled_function.h"

#include "colour/packed_samples.h"
#include "objects/access.h"
#include "support/call_bounds.h"
#include "support/checked.h"
#include "support/files/bounded_read.h"

namespace nimbrel {
namespace {

constexpr size_t maxInputs = 10;

/// Beyond every stream, and small enough to be multiplied by a size, an output count and a sample width.
constexpr uint64_t pointOutsideData = uint64_t{1} << 32;

/// Maps x from one interval to another, in 24.8 numbers and steps of 1/1024. This precision is given.
int64_t mapInterval(int64_t x, int64_t x0, int64_t x1, int64_t y0, int64_t y1) {
    const int64_t length = (x1 >> 8) - (x0 >> 8);
    if (length == 0) return y0;
    const int64_t t = ((x >> 8) - (x0 >> 8)) * 1024 / length;
    return (((t * ((y1 >> 8) - (y0 >> 8)) + 512) >> 10) + (y0 >> 8)) * 256;
}

/// The cell of the sample table in which the inputs lie.
struct Cell {
    struct Side {
        // The distance in points between neighbours along this input. The first input varies
        // fastest, so its stride is 1.
        uint64_t stride;
        int32_t fraction;  ///< of 65536
    };

    uint64_t firstPoint = 0;
    std::array<Side, maxInputs> sides;  ///< only those along which the inputs lie between two points
    size_t sideCount = 0;
};

struct SampledFunction final : QDFunctionRec {
    std::vector<int32_t> size;
    int32_t bitsPerSample = 0;
    int32_t order = 1;  ///< cubic interpolation is done as linear
    std::vector<QUFixed> encode;
    std::vector<QUFixed> decode;
    Bytes samples;

    // The bound by maxInputs keeps locate within the array of sides, and the bound by size keeps
    // it within the sizes read.
    bool isUsable() const {
        return inputCount > 0 && size_t(inputCount) <= std::min(maxInputs, size.size()) && !samples.empty() &&
               (order == 1 || order == 3);
    }

    Outcome evaluate(std::span<const QUFixed> inputs, std::span<QUFixed> outputs) const override {
        if (!isUsable()) return Outcome::NothingWritten;
        const Cell cell = locate(inputs);
        checkTime();
        for (size_t output = 0; output < outputs.size(); ++output) outputs[output] = valueIn(cell, output);
        return Outcome::Written;
    }

    // The index of the input's last point in 16.16 numbers: 3.0 for a size of 4, and 0 for a size
    // of 1.
    int64_t lastPosition(size_t input) const { return int64_t{size[input] - 1} << 16; }

    // An input without a complete pair in encode falls back to the whole table, while the inputs
    // before it keep theirs.
    std::pair<int64_t, int64_t> encodeInterval(size_t input) const {
        if (2 * input + 1 < encode.size()) return {encode[2 * input], encode[2 * input + 1]};
        return {0, lastPosition(input)};
    }

    // With sizes 4 and 3 and positions 1.5 and 2.0, the first point is 1 + 2 * 4 = 9, and the only
    // side has stride 1 and fraction 32768.
    Cell locate(std::span<const QUFixed> inputs) const {
        const int32_t smallestFraction = bitsPerSample < 16 ? 7 : 1;  // given
        Cell cell;
        uint64_t stride = 1;
        for (size_t input = 0; input < size_t(inputCount); ++input) {
            const auto [from, to] = encodeInterval(input);
            const int64_t encoded =
                mapInterval(limitedInput(inputs, input), domain[2 * input], domain[2 * input + 1], from, to);
            // A position held at the last point has no fraction, so no side leads past the table's
            // edge.
            const int64_t position = std::clamp<int64_t>(encoded, 0, lastPosition(input));
            // Both caps keep the arithmetic in 64 bits: an index below 2^31 times a stride of at
            // most 2^32 stays below 2^63.
            cell.firstPoint = std::min(cell.firstPoint + uint64_t(position >> 16) * stride, pointOutsideData);
            if (const auto fraction = int32_t(position & 0xFFFF); fraction >= smallestFraction)
                cell.sides[cell.sideCount++] = {stride, fraction};
            stride = std::min(stride * uint64_t(size[input]), pointOutsideData);
        }
        return cell;
    }

    /// Interpolates along the cell's sides from `side` on. The result is a sample with 16 fraction bits.
    int64_t interpolate(const Cell& cell, size_t side, uint64_t point, size_t output) const {
        // The recursion ends at a single table point. Each side doubles the reads, so a cell of k
        // sides costs 2^k samples for each output.
        if (side == cell.sideCount) {
            const uint64_t index = point * uint64_t(outputCount) + output;
            return int64_t{readBitField(samples, index * uint64_t(bitsPerSample), bitsPerSample)} << 16;
        }
        const int64_t lower = interpolate(cell, side + 1, point, output);
        const int64_t rise = interpolate(cell, side + 1, point + cell.sides[side].stride, output) - lower;
        // The product is taken in two parts, as that of 32-bit samples would not fit.
        const int64_t fraction = cell.sides[side].fraction;
        // The shift rounds a negative rise down and the mask keeps the remainder positive, so the
        // two parts still add up to the rise.
        return lower + (rise >> 16) * fraction + (((rise & 0xFFFF) * fraction + 0x8000) >> 16);
    }

    QUFixed valueIn(const Cell& cell, size_t output) const {
        const std::vector<QUFixed>& interval = 2 * output + 1 < decode.size() ? decode : range;
        const int64_t low = interval[2 * output];
        const int64_t high = interval[2 * output + 1];
        const int64_t maximum = int64_t{QDFunctionSampleMax(bitsPerSample)} << 16;
        // Leaves before the maximum is used as a divisor or as the end of an interval.
        if (maximum == 0) return limitedOutput(low, output);

        const int64_t sample = interpolate(cell, 0, cell.firstPoint, output);
        if (bitsPerSample < 16) return limitedOutput(mapInterval(sample, 0, maximum, low, high), output);
        return limitedOutput(int64_t(double(sample) / double(maximum) * double(high - low) + double(low)), output);
    }

    // True when the table points lie at equal steps over the whole domain. Only then can a plain
    // grid stand for the function.
    bool spreadsEvenly(size_t input) const {
        return size[input] > 1 && encodeInterval(input) == std::pair(int64_t{0}, lastPosition(input));
    }
};

}  // namespace

std::shared_ptr<QDFunctionRec> readSampledFunction(QabObj stream) {
    auto function = std::make_shared<SampledFunction>();
    // A size of at least 1 keeps lastPosition from going negative, which would turn the limits of
    // the clamp in locate around.
    for (const QabObj count : listOf(get(stream, atom::Size)))
        function->size.push_back(std::max(QabIntegerValue(count), 1));
    function->bitsPerSample = QabIntegerValue(get(stream, atom::BitsPerSample));
    function->order = getInt(stream, "Order"_atom).value_or(1);
    function->encode = fixedArrayOf(get(stream, "Encode"_atom));
    function->decode = fixedArrayOf(get(stream, atom::Decode));
    function->samples = readWithin(*openStream(stream), limit::colourDataBytes);
    return function;
}

std::optional<SampleGrid> QDFunctionGetSampleGrid(const QDFunctionRec* record, size_t maxValues) {
    const auto* function = dynamic_cast<const SampledFunction*>(record);
    if (!function || !function->isUsable() || function->inputCount != 2) return std::nullopt;
    if (!function->spreadsEvenly(0) || !function->spreadsEvenly(1)) return std::nullopt;
    const uint64_t points = uint64_t(function->size[0]) * uint64_t(function->size[1]);
    // Dividing the limit avoids a product that could overflow: 1000 values and 3 outputs allow 333
    // points.
    if (points > maxValues / size_t(std::max(function->outputCount, 1))) return std::nullopt;

    SampleGrid grid{function->size[0], function->size[1]};
    grid.values.reserve(checkedSize(points, function->outputCount));
    // A cell without sides makes interpolate return the table's own sample. The first input runs
    // fastest, and the outputs of one point lie together.
    for (Cell cell; cell.firstPoint < points; ++cell.firstPoint)
        for (size_t output = 0; output < size_t(function->outputCount); ++output)
            grid.values.push_back(function->valueIn(cell, output));
    return grid;
}

}  // namespace nimbrel
