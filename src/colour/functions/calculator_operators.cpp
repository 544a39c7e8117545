// The operators of PostScript calculator functions (ISO 32000-1, 7.10.5).
#include "colour/functions/calculator.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

namespace nimbrel {
namespace {

using Type = CalcValue::Type;

constexpr double radiansPerDegree = std::numbers::pi / 180;

/// A result that is undefined, such as the root of a negative number, counts as 0.
CalcValue real(double number) { return {std::isnan(number) ? 0 : number, Type::Real}; }
CalcValue boolean(bool truth) { return {truth ? 1.0 : 0.0, Type::Boolean}; }

/// As in PostScript, a whole number that 32 bits cannot hold is a real.
CalcValue integer(double number) {
    // NaN fails both comparisons and so reaches real, which makes it 0. The sum 2147483647 + 1
    // becomes the real 2147483648.
    return number >= INT32_MIN && number <= INT32_MAX ? CalcValue{number, Type::Integer} : real(number);
}

// The clamp comes first because casting a double outside the 32-bit range is undefined; the
// negative infinity that ln gives for 0 ends up as INT32_MIN.
int32_t truncated(double number) { return static_cast<int32_t>(std::clamp<double>(number, INT32_MIN, INT32_MAX)); }
// Halves go up: 2.5 gives 3 and -2.5 gives -2, where std::round would give -3.
double roundHalfUp(double number) { return std::floor(number + 0.5); }
int32_t popCount(CalcStack& stack) { return truncated(roundHalfUp(stack.pop().number)); }

/// An operator of one operand whose result is always a real.
template <auto Function>
void realOperator(CalcStack& stack) {
    stack.push(real(Function(stack.pop().number)));
}

/// An operator of one operand that turns an integer into an integer.
template <auto Function>
void unaryOperator(CalcStack& stack) {
    const CalcValue a = stack.pop();
    // A boolean takes the integer path too. The result may still become a real, since neg of
    // -2147483648 no longer fits 32 bits.
    stack.push(a.type == Type::Real ? real(Function(a.number)) : integer(Function(a.number)));
}

template <class Function>
void arithmeticOperator(CalcStack& stack) {
    // The right operand lies on top, so it is popped first: 7 3 sub gives 4.
    const CalcValue b = stack.pop();
    const CalcValue a = stack.pop();
    const double result = Function()(a.number, b.number);
    stack.push(a.type == Type::Real || b.type == Type::Real ? real(result) : integer(result));
}

template <class Relation>
void comparisonOperator(CalcStack& stack) {
    // The right operand is popped in a statement of its own, since the order in which a call's
    // arguments are evaluated is not specified. Only the numbers are compared, so true equals 1.
    const double b = stack.pop().number;
    stack.push(boolean(Relation()(stack.pop().number, b)));
}

template <class Function>
void bitwiseOperator(CalcStack& stack) {
    const CalcValue b = stack.pop();
    const CalcValue a = stack.pop();
    const int32_t bits = Function()(truncated(a.number), truncated(b.number));
    // Two booleans stay boolean. In any other pair true counts as the integer 1, so true 5 and
    // gives 1.
    stack.push(a.type == Type::Boolean && b.type == Type::Boolean ? boolean(bits != 0) : integer(bits));
}

void negation(CalcStack& stack) {
    const CalcValue a = stack.pop();
    stack.push(a.type == Type::Boolean ? boolean(a.number == 0) : integer(~truncated(a.number)));
}

void bitshift(CalcStack& stack) {
    // The remainder stays between -31 and 31, because shifting by 32 or more is undefined; 33
    // shifts by 1.
    const int32_t shift = popCount(stack) % 32;
    const auto bits = static_cast<uint32_t>(truncated(stack.pop().number));
    // The bits are unsigned so that a right shift brings in zeros: -1 shifted by -28 gives 15.
    stack.push(integer(static_cast<int32_t>(shift >= 0 ? bits << shift : bits >> -shift)));
}

void divide(CalcStack& stack) {
    const double divisor = stack.pop().number;
    const double dividend = stack.pop().number;
    // Division by 0 gives 0 and the program goes on, unlike in integerDivide and modulo, which
    // fail the stack.
    stack.push(real(divisor == 0 ? 0 : dividend / divisor));
}

void integerDivide(CalcStack& stack) {
    const double divisor = stack.pop().number;
    if (divisor == 0) return stack.fail();
    stack.push(integer(std::trunc(stack.pop().number / divisor)));
}

struct Remainder {
    // The result takes the sign of the dividend: -5 3 mod gives -2.
    double operator()(double a, double b) const { return std::fmod(a, b); }
};

void modulo(CalcStack& stack) {
    // The divisor is only looked at, because arithmeticOperator pops both operands itself; on an
    // empty stack its pops mark the failure.
    if (stack.depth() > 0 && stack.end()[-1].number == 0) return stack.fail();
    arithmeticOperator<Remainder>(stack);
}

void power(CalcStack& stack) {
    const double exponent = stack.pop().number;
    stack.push(real(std::pow(stack.pop().number, exponent)));
}

void arcTangent(CalcStack& stack) {
    const double denominator = stack.pop().number;
    const double degrees = std::atan2(stack.pop().number, denominator) / radiansPerDegree;
    // atan2 answers between -180 and 180 degrees, so negative angles move up by a full turn: -1 0
    // atan gives 270.
    stack.push(real(degrees < 0 ? degrees + 360 : degrees));
}

void duplicate(CalcStack& stack) {
    const CalcValue top = stack.pop();
    stack.push(top);
    stack.push(top);
}

void exchange(CalcStack& stack) {
    if (stack.depth() < 2) return stack.fail();
    std::swap(stack.end()[-1], stack.end()[-2]);
}

void copy(CalcStack& stack) {
    const int32_t count = popCount(stack);
    if (count > stack.depth()) return;
    // The end moves up with each push, so the same offset reaches the next value: a b with count 2
    // copies a, then b.
    for (int32_t copied = 0; copied < count; ++copied) stack.push(stack.end()[-count]);
}

void pick(CalcStack& stack) {
    const int32_t below = popCount(stack);
    if (below < 0 || below >= stack.depth()) return stack.fail();
    stack.push(stack.end()[-1 - below]);
}

void roll(CalcStack& stack) {
    const int32_t shift = popCount(stack);
    const int32_t count = popCount(stack);
    if (count < 0 || count > stack.depth()) return stack.fail();
    // A count of 0 would divide by zero in the remainder below.
    if (count == 0) return;
    // A shift in either direction becomes an upward one from 0 to count - 1. For a b c with count
    // 3, shift 1 gives c a b, while shift -1 becomes 2 and gives b c a.
    const int32_t upward = (shift % count + count) % count;
    std::rotate(stack.end() - count, stack.end() - upward, stack.end());
}

struct NamedOperator {
    std::string_view name;
    CalcOperator proc;
};

// The names must stay sorted for the binary search in CalcOperatorLookup. The words if and ifelse
// are absent because Compiler handles them before it looks a word up.
constexpr NamedOperator operators[] = {
    {"abs", unaryOperator<[](double a) { return std::abs(a); }>},
    {"add", arithmeticOperator<std::plus<>>},
    {"and", bitwiseOperator<std::bit_and<>>},
    {"atan", arcTangent},
    {"bitshift", bitshift},
    {"ceiling", unaryOperator<[](double a) { return std::ceil(a); }>},
    {"copy", copy},
    {"cos", realOperator<[](double a) { return std::cos(a * radiansPerDegree); }>},
    {"cvi", [](CalcStack& stack) { stack.push(integer(std::trunc(stack.pop().number))); }},
    {"cvr", realOperator<[](double a) { return a; }>},
    {"div", divide},
    {"dup", duplicate},
    {"eq", comparisonOperator<std::equal_to<>>},
    {"exch", exchange},
    {"exp", power},
    {"false", [](CalcStack& stack) { stack.push(boolean(false)); }},
    {"floor", unaryOperator<[](double a) { return std::floor(a); }>},
    {"ge", comparisonOperator<std::greater_equal<>>},
    {"gt", comparisonOperator<std::greater<>>},
    {"idiv", integerDivide},
    {"index", pick},
    {"le", comparisonOperator<std::less_equal<>>},
    {"ln", realOperator<[](double a) { return std::log(a); }>},
    {"log", realOperator<[](double a) { return std::log10(a); }>},
    {"lt", comparisonOperator<std::less<>>},
    {"mod", modulo},
    {"mul", arithmeticOperator<std::multiplies<>>},
    {"ne", comparisonOperator<std::not_equal_to<>>},
    {"neg", unaryOperator<[](double a) { return -a; }>},
    {"nop", [](CalcStack&) {}},
    {"not", negation},
    {"or", bitwiseOperator<std::bit_or<>>},
    {"pop", [](CalcStack& stack) { stack.pop(); }},
    {"roll", roll},
    {"round", unaryOperator<roundHalfUp>},
    {"sin", realOperator<[](double a) { return std::sin(a * radiansPerDegree); }>},
    {"sqrt", realOperator<[](double a) { return std::sqrt(a); }>},
    {"sub", arithmeticOperator<std::minus<>>},
    {"true", [](CalcStack& stack) { stack.push(boolean(true)); }},
    {"truncate", unaryOperator<[](double a) { return std::trunc(a); }>},
    {"xor", bitwiseOperator<std::bit_xor<>>},
};
static_assert(std::ranges::is_sorted(operators, {}, &NamedOperator::name));

}  // namespace

CalcOperator CalcOperatorLookup(std::string_view name) {
    // The search finds the first name that is not below the wanted one, so ab lands on abs and
    // only the comparison rejects it.
    const auto found = std::ranges::lower_bound(operators, name, {}, &NamedOperator::name);
    return found != std::end(operators) && found->name == name ? found->proc : nullptr;
}

}  // namespace nimbrel
