// The functions of ISO 32000-1, 7.10. All their numbers are 16.16.
#pragma once

#include <nimbrel/types.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace nimbrel {

/// The decoded samples of a sampled function of two inputs, row by row.
struct SampleGrid {
    int32_t columns = 0;
    int32_t rows = 0;
    std::vector<QUFixed> values;  ///< `outputCount` values for each point
};

/// A function that is ready to be evaluated, from any thread.
struct QDFunctionRec {
    int32_t inputCount = 0;
    int32_t outputCount = 0;
    std::vector<QUFixed> domain;
    std::vector<QUFixed> range;  ///< empty when the function states none
    size_t cost = 1;             ///< about how many steps one evaluation can take

    enum class Outcome { Written, NothingWritten, ProgramFailed };

    virtual ~QDFunctionRec() = default;

    /// Writes the first outputs into `outputs`, which is no longer than `outputCount`. Use QDFunctionEval.
    virtual Outcome evaluate(std::span<const QUFixed> inputs, std::span<QUFixed> outputs) const;

    /// Input `index` limited to its Domain; one that the caller did not give counts as 0.
    QUFixed limitedInput(std::span<const QUFixed> inputs, size_t index) const {
        return std::min(std::max(index < inputs.size() ? inputs[index] : 0, domain[2 * index]), domain[2 * index + 1]);
    }

    /// A value of output `index`, limited to its Range if there is one.
    QUFixed limitedOutput(int64_t value, size_t index) const {
        if (2 * index + 1 >= range.size()) return QUFixed(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
        return QUFixed(std::min<int64_t>(std::max<int64_t>(value, range[2 * index]), range[2 * index + 1]));
    }
};

using FunctionPtr = std::shared_ptr<const QDFunctionRec>;

/// The numbers of an array; none for any other kind of object. Raises for an element that is no number.
std::vector<QUFixed> fixedArrayOf(QabObj array);

/// Reads a function dictionary or stream for a caller that needs `expectedOutputs` values. Null when its arrays do
/// not fit each other or that count; raises when an entry cannot be read.
FunctionPtr QDFunctionCreate(QabObj object, int32_t expectedOutputs);

/// Fills all of `outputs`: with zeros, limited to the Range, where the function is null, faulty or has fewer outputs.
/// Returns false when the function is null or its calculator program fails. Never raises.
bool QDFunctionEval(const QDFunctionRec* function, std::span<const QUFixed> inputs, std::span<QUFixed> outputs);

/// The samples of a sampled function of two inputs, provided that they form a grid of cells that is spread evenly over
/// its whole Domain and has at most `maxValues` values.
std::optional<SampleGrid> QDFunctionGetSampleGrid(const QDFunctionRec* function, size_t maxValues);

}  // namespace nimbrel
