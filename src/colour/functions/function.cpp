/*
 * Reads function dictionaries into records and evaluates them on 16.16 numbers. FunctionReader
 * picks a reader by type and then fills in the fields that the types share, while the record types
 * differ in their evaluate. Callers go through QDFunctionEval, which limits how many outputs
 * evaluate sees and fills those it leaves open; a stitching function calls it again for the chosen
 * part. QDApplyFunction runs the whole path for one set of floats from the host.
 */
#include "colour/functions/function.h"

#include <nimbrel/colour.h>

#include <cmath>
#include <unordered_map>

#include "colour/functions/calculator.h"
#include "colour/functions/sampled_function.h"
#include "geometry/public_types.h"
#include "objects/access.h"
#include "support/bytes.h"
#include "support/checked.h"
#include "support/files/bounded_read.h"

namespace nimbrel {
namespace {

enum FunctionType : int32_t { Sampled = 0, Exponential = 2, Stitching = 3, Calculator = 4 };

constexpr double fixedUnit = QUFixedOne;

/// The point at the 16.16 fraction `t` of the way between two values.
int64_t between(QUFixed from, QUFixed to, QUFixed t) { return from + (((int64_t{to} - from) * t + 0x8000) >> 16); }

struct ExponentialFunction final : QDFunctionRec {
    std::vector<QUFixed> c0;
    std::vector<QUFixed> c1;
    double exponent = 1;

    Outcome evaluate(std::span<const QUFixed> inputs, std::span<QUFixed> outputs) const override {
        // Without an input, inputCount - 1 below would wrap round. Where there are several, the
        // last one counts.
        if (inputCount == 0) return Outcome::NothingWritten;
        const QUFixed x = limitedInput(inputs, size_t(inputCount) - 1);
        // With x = 0.5 and exponent 2 the power is 0.25, a quarter of the way from c0 to c1;
        // exponent 1 needs no pow.
        const QUFixed power = exponent == 1 ? x : QUDoubleToFixedClamped(std::pow(x / fixedUnit, exponent));
        for (size_t index = 0; index < outputs.size(); ++index)
            outputs[index] = limitedOutput(index < c0.size() ? between(c0[index], c1[index], power) : 0, index);
        return Outcome::Written;
    }
};

// For n functions there are n - 1 bounds and 2n encode values. readStitching rejects anything
// else, so evaluate can use the part number as an index without a check.
struct StitchingFunction final : QDFunctionRec {
    std::vector<FunctionPtr> functions;
    std::vector<QUFixed> bounds;
    bool boundsAscend = false;
    std::vector<QUFixed> encode;
    int nesting = 1;

    Outcome evaluate(std::span<const QUFixed> inputs, std::span<QUFixed> outputs) const override {
        if (inputCount != 1) return Outcome::NothingWritten;
        const QUFixed x = limitedInput(inputs, 0);
        const size_t part = partOf(x);
        if (!functions[part]) return Outcome::NothingWritten;

        // The outer parts reach to the Domain. With Domain 0 to 1, one bound at 0.5 and x = 0.625,
        // part 1 runs from 0.5 to 1 and t is 0.25; encode values 1 and 0 then give 0.75.
        const double start = part == 0 ? domain[0] : bounds[part - 1];
        const double end = part == bounds.size() ? domain[1] : bounds[part];
        // An empty part would divide by zero, so it takes its first encode value.
        const QUFixed t = start == end ? 0 : QUDoubleToFixedClamped((x - start) / (end - start));
        const auto encoded =
            QUFixed(std::clamp<int64_t>(between(encode[2 * part], encode[2 * part + 1], t), INT32_MIN, INT32_MAX));
        return QDFunctionEval(functions[part].get(), {&encoded, 1}, outputs) ? Outcome::Written
                                                                             : Outcome::ProgramFailed;
    }

    size_t partOf(QUFixed x) const {
        // A value equal to a bound belongs to the part above it. The binary search needs ascending
        // bounds; otherwise the first bound above x in the order given decides.
        const auto firstAbove = boundsAscend ? std::ranges::upper_bound(bounds, x)
                                             : std::ranges::find_if(bounds, [x](QUFixed bound) { return x < bound; });
        return size_t(firstAbove - bounds.begin());
    }
};

struct CalculatorFunction final : QDFunctionRec {
    std::optional<CalcProgram> program;

    Outcome evaluate(std::span<const QUFixed> inputs, std::span<QUFixed> outputs) const override {
        if (!program || domain.empty() || range.empty()) return Outcome::NothingWritten;
        CalcStack stack;
        for (size_t index = 0; index < size_t(inputCount) && !stack.failed(); ++index)
            stack.push({limitedInput(inputs, index) / fixedUnit, CalcValue::Type::Real});
        CalcProgramRun(*program, stack);
        if (stack.failed() || stack.depth() < outputCount) return Outcome::ProgramFailed;

        // The top outputCount values are the results and extra ones below are ignored: 1 2 3 with
        // two outputs gives 2 and 3.
        const CalcValue* results = stack.end() - outputCount;
        for (size_t index = 0; index < outputs.size(); ++index)
            outputs[index] = limitedOutput(QUDoubleToFixedClamped(results[index].number), index);
        return Outcome::Written;
    }
};

/// Reads a function with all those that it is stitched from.
class FunctionReader {
public:
    explicit FunctionReader(int32_t expectedOutputs) : expectedOutputs_(expectedOutputs) {}

    FunctionPtr read(QabObj object) {
        // A function that is named again is shared. One that names itself finds the null that holds its place.
        const auto [entry, isNew] = known_.try_emplace(ObjKey(object));
        // References into an unordered_map survive the insertions that nested reads make, so the
        // result still reaches its own entry.
        FunctionPtr& function = entry->second;
        if (isNew) {
            const DepthGuard guard(depth_, limit::colourNesting);
            function = readByType(object);
        }
        return function;
    }

private:
    FunctionPtr readByType(QabObj object) {
        const int32_t type = QabIntegerValue(get(object, "FunctionType"_atom));
        std::shared_ptr<QDFunctionRec> function;
        switch (type) {
            case Sampled: function = readSampledFunction(object); break;
            case Exponential: function = readExponential(object); break;
            case Stitching: function = readStitching(object); break;
            case Calculator: function = readCalculator(object); break;
            // An unknown type gets a plain record that writes nothing, so evaluation gives zeros
            // within the Range instead of an error.
            default: function = std::make_shared<QDFunctionRec>();
        }
        if (!function) return nullptr;

        function->domain = fixedArrayOf(get(object, atom::Domain));
        function->range = fixedArrayOf(get(object, atom::Range));
        // An unpaired last number is dropped: five numbers make two inputs.
        function->inputCount = int32_t(function->domain.size() / 2);
        const bool mayLackRange = type == Exponential || type == Stitching;
        // Only these two types can borrow the caller's count. Any other type without a Range gets
        // 0 outputs, so evaluation gives zeros.
        function->outputCount =
            mayLackRange && function->range.empty() ? expectedOutputs_ : int32_t(function->range.size() / 2);
        return function;
    }

    std::shared_ptr<QDFunctionRec> readExponential(QabObj object) const {
        const auto endValues = [&](QUAtom key, QUFixed fallback) {
            return has(object, key) ? fixedArrayOf(get(object, key)) : std::vector(size_t(expectedOutputs_), fallback);
        };
        auto function = std::make_shared<ExponentialFunction>();
        function->exponent = QabFixedValue(get(object, atom::N)) / fixedUnit;
        function->c0 = endValues("C0"_atom, 0);
        function->c1 = endValues("C1"_atom, QUFixedOne);
        // evaluate tests its index against c0 alone, so c1 must have the same length.
        const bool fits = std::ssize(function->c0) == expectedOutputs_ && std::ssize(function->c1) == expectedOutputs_;
        return fits ? function : nullptr;
    }

    std::shared_ptr<QDFunctionRec> readStitching(QabObj object) {
        auto function = std::make_shared<StitchingFunction>();
        function->bounds = fixedArrayOf(get(object, "Bounds"_atom));
        function->boundsAscend = std::ranges::is_sorted(function->bounds);
        function->encode = fixedArrayOf(get(object, "Encode"_atom));
        for (const QabObj element : elementsOf(get(object, "Functions"_atom))) {
            // A null keeps its place in the list, so that later parts still match their bounds and
            // encode values.
            const FunctionPtr& part = function->functions.emplace_back(isNull(element) ? nullptr : read(element));
            // One evaluation runs one part, so the dearest part counts and not the sum.
            if (part) function->cost = std::max(function->cost, part->cost);
            // A shared part may lie deeper here than where it was read.
            if (const auto* stitched = dynamic_cast<const StitchingFunction*>(part.get()))
                function->nesting = std::max(function->nesting, stitched->nesting + 1);
        }
        // Evaluation recurses once per level. The depth guard in read misses the levels below a
        // shared part, which is returned without being read again, so the total is tested here.
        require(function->nesting <= limit::colourNesting, error::TooComplex);
        const size_t count = function->functions.size();
        return function->bounds.size() + 1 == count && function->encode.size() == 2 * count ? function : nullptr;
    }

    static std::shared_ptr<QDFunctionRec> readCalculator(QabObj object) {
        auto function = std::make_shared<CalculatorFunction>();
        function->program = CalcProgramCreate(asText(readWithin(*openStream(object), limit::programTextBytes)));
        // Jumps only go forward, so no element runs twice and their count is the upper limit. Text
        // that does not compile still yields a record, which writes nothing.
        if (function->program) function->cost = function->program->elements.size();
        return function;
    }

    int32_t expectedOutputs_;
    std::unordered_map<ObjKey, FunctionPtr> known_;
    int depth_ = 0;
};

/// How many values a host's buffer has room for, which only the object itself can tell.
size_t statedOutputCount(QabObj object, size_t inputCount) {
    // C0 defaults to one value. A function of another type without a Range is taken to have as
    // many outputs as inputs.
    if (getInt(object, "FunctionType"_atom) == Exponential)
        return getArray(object, "C0"_atom) ? lengthOf(get(object, "C0"_atom)) : 1;
    return getArray(object, atom::Range) ? lengthOf(get(object, atom::Range)) / 2 : inputCount;
}

}  // namespace

std::vector<QUFixed> fixedArrayOf(QabObj array) {
    std::vector<QUFixed> values;
    for (const QabObj element : elementsOf(array)) values.push_back(QabFixedValue(element));
    return values;
}

QDFunctionRec::Outcome QDFunctionRec::evaluate(std::span<const QUFixed>, std::span<QUFixed>) const {
    return Outcome::NothingWritten;
}

FunctionPtr QDFunctionCreate(QabObj object, int32_t expectedOutputs) {
    // A negative count would become a huge size when the default vectors are made.
    return FunctionReader(std::max(expectedOutputs, 0)).read(object);
}

bool QDFunctionEval(const QDFunctionRec* function, std::span<const QUFixed> inputs, std::span<QUFixed> outputs) {
    if (!function) {
        std::ranges::fill(outputs, 0);
        return false;
    }
    const size_t count = std::min(outputs.size(), size_t(function->outputCount));
    const QDFunctionRec::Outcome outcome = function->evaluate(inputs, outputs.first(count));
    // Unless the function reports success, filling restarts at 0 and overwrites what a failed part
    // left behind. With 4 outputs and a successful function of 3, only index 3 is filled.
    for (size_t index = outcome == QDFunctionRec::Outcome::Written ? count : 0; index < outputs.size(); ++index)
        outputs[index] = function->limitedOutput(0, index);
    return outcome != QDFunctionRec::Outcome::ProgramFailed;
}

}  // namespace nimbrel

using namespace nimbrel;

void QDApplyFunction(QabObj function, const float* inputs, float* outputs) {
    guarded([&] {
        require(inputs && outputs);
        // The host passes no lengths: inputs must hold half as many floats as Domain has numbers,
        // and outputs as many as statedOutputCount returns.
        std::vector<QUFixed> arguments(lengthOf(get(function, atom::Domain)) / 2);
        std::transform(inputs, inputs + arguments.size(), arguments.begin(), QUDoubleToFixedClamped);

        std::vector<QUFixed> results(statedOutputCount(function, arguments.size()));
        const FunctionPtr record = QDFunctionCreate(function, int32_t(results.size()));
        // Without a record the results keep their initial zeros and no error is raised. The check
        // comes before the copy, so a failed program leaves the host's buffer as it was.
        if (record) require(QDFunctionEval(record.get(), arguments, results), error::CalculatorFailed);
        std::ranges::transform(results, outputs, [](QUFixed result) { return float(result / fixedUnit); });
    });
}
