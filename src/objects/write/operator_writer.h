// Puts content streams together:
//
//     out.save().concat(fit).invoke(name).restore();
//     out.op("re", x, y, width, height).op("f");
//
// Names and strings are escaped, and numbers are plain decimals whatever their value.
#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "objects/access.h"

namespace nimbrel {

/// Appends a decimal number without an exponent, rounded to `decimals` places (up to 9). Trailing zeros are left out
/// unless `padded`. What is not finite becomes 0 or the largest float.
void appendDecimal(std::string& text, double value, int decimals, bool padded = false);

/// Appends as many digits as it takes to read the same float again, without an exponent.
void appendShortest(std::string& text, float value);

class OperatorWriter {
public:
    /// As many decimals as it takes to read the same float again, and at most nine.
    static constexpr int asFloat = -1;

    struct Style {
        /// How many decimals numbers get; may be asFloat.
        int decimals = 4;
        /// Keeps trailing zeros.
        bool padded = false;
        /// What follows each operator.
        char separator = ' ';
    };

    OperatorWriter() = default;
    explicit OperatorWriter(const Style& style) : style_(style) {}

    const std::string& text() const { return text_; }
    bool empty() const { return text_.empty(); }
    void clear() { text_.clear(); }

    // Operands. Each is followed by a blank.

    OperatorWriter& integer(int64_t value);
    OperatorWriter& number(double value) { return number(value, style_.decimals); }
    OperatorWriter& number(double value, int decimals);
    /// As few decimals as give the same fixed-point number when they are read.
    OperatorWriter& fixed(QUFixed value);
    OperatorWriter& name(QUAtom name);
    OperatorWriter& string(std::string_view bytes);
    OperatorWriter& numbers(std::span<const double> array);
    /// A whole object. Content cannot hold references, so what they lead to is written in their place; fails for an
    /// object that is nested too deep.
    OperatorWriter& value(QabObj object);
    /// Text that is right as it stands, such as the bracket of an array or the data of an image.
    OperatorWriter& raw(std::string_view text) {
        text_ += text;
        return *this;
    }

    // Operators

    /// Writes the numbers and then the operator.
    template <std::convertible_to<double>... Numbers>
    OperatorWriter& op(std::string_view name, Numbers... numbers) {
        (number(numbers), ...);
        text_ += name;
        text_ += style_.separator;
        return *this;
    }

    OperatorWriter& save() { return op("q"); }
    OperatorWriter& restore() { return op("Q"); }

    /// Writes any record of six numbers in the order of a PDF matrix, and then the operator.
    template <class Matrix>
    OperatorWriter& matrixOp(std::string_view name, const Matrix& matrix) {
        const auto [a, b, c, d, e, f] = matrix;
        return linear(a).linear(b).linear(c).linear(d).op(name, e, f);
    }
    template <class Matrix>
    OperatorWriter& concat(const Matrix& matrix) {
        return matrixOp("cm", matrix);
    }

    /// Draws the XObject of that name.
    OperatorWriter& invoke(QUAtom xobject) { return name(xobject).op("Do"); }

    /// Begins content that belongs to the property list of that name.
    OperatorWriter& beginMarked(QUAtom tag, QUAtom properties) { return name(tag).name(properties).op("BDC"); }
    OperatorWriter& endMarked() { return op("EMC"); }

private:
    /// A matrix that does not turn has two zeros, which need no padding.
    OperatorWriter& linear(double entry) { return entry == 0 ? integer(0) : number(entry); }
    void appendObject(QabObj object, int depth);

    Style style_;
    std::string text_;
};

}  // namespace nimbrel
