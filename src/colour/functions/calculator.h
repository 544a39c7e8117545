// The PostScript subset of type 4 functions (ISO 32000-1, 7.10.5).
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "support/counted_memory.h"

namespace nimbrel {

struct CalcValue {
    enum class Type : uint8_t { Real, Integer, Boolean };

    double number;  ///< 1 for true, 0 for false
    Type type;
};

/// The operand stack. Misuse does not stop an operator; it marks the stack as failed, which ends the run.
class CalcStack {
public:
    static constexpr int32_t capacity = 100;

    void push(CalcValue value) {
        if (depth_ == capacity) return fail();
        values_[static_cast<size_t>(depth_++)] = value;
    }

    CalcValue pop() {
        if (depth_ > 0) return values_[static_cast<size_t>(--depth_)];
        fail();
        return {0, CalcValue::Type::Integer};
    }

    int32_t depth() const { return depth_; }
    CalcValue* end() { return values_.data() + depth_; }

    void fail() { failed_ = true; }
    bool failed() const { return failed_; }

private:
    std::array<CalcValue, capacity> values_;
    int32_t depth_ = 0;
    bool failed_ = false;
};

using CalcOperator = void (*)(CalcStack& stack);

/// The operator of that name, or null.
CalcOperator CalcOperatorLookup(std::string_view name);

struct CalcElement {
    enum class Kind : uint8_t { Nop, Push, Operator, JumpIfFalse, Jump };

    Kind kind = Kind::Nop;
    CalcValue value{};
    CalcOperator proc = nullptr;
    size_t target = 0;  ///< jumps only go forward, so every run ends
};

/// A program whose blocks have been turned into jumps.
struct CalcProgram {
    CountedVector<CalcElement> elements;
};

/// Compiles a program. Fails when an "if" or "ifelse" lacks its blocks.
std::optional<CalcProgram> CalcProgramCreate(std::string_view text);

/// Runs the program on the stack until it ends or the stack fails.
void CalcProgramRun(const CalcProgram& program, CalcStack& stack);

}  // namespace nimbrel
