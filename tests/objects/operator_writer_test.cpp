/*
 * Pins down the exact text of numbers, names, strings and values in content streams. The first
 * test calls appendDecimal directly, plain and padded. The others chain calls on one
 * OperatorWriter and compare all that it gathered at the end, so the order of the calls is the
 * order of the expected text.
 */
#include "objects/write/operator_writer.h"

#include <nimbrel/geometry.h>

#include <limits>

#include "common/document_fixture.h"

namespace nimbrel::test {
namespace {

TEST(OperatorWriter, WritesNumbersAsPlainRoundedDecimals) {
    constexpr double huge = std::numeric_limits<float>::max(), endless = std::numeric_limits<double>::infinity();
    const struct {
        double value;
        int decimals;
        const char *plain, *padded;
    } cases[] = {{0, 3, "0", "0.000"},
                 {-0.0004, 3, "0", "0.000"},
                 {-0.0006, 3, "-0.001", "-0.001"},
                 {1.0625, 2, "1.06", "1.06"},
                 {99.996, 2, "100", "100.00"},
                 {-12.5, 0, "-13", "-13"},
                 {1e-7, 9, "0.0000001", "0.000000100"},
                 {40000.25, 4, "40000.25", "40000.2500"},
                 {std::numeric_limits<double>::quiet_NaN(), 2, "0", "0.00"}};
    for (const auto& [value, decimals, plain, padded] : cases) {
        std::string text;
        appendDecimal(text, value, decimals);
        EXPECT_EQ(text, plain);
        // appendDecimal adds to what is there, so the text is emptied first.
        appendDecimal(text = "", value, decimals, /*padded=*/true);
        EXPECT_EQ(text, padded);
    }
    std::string text;
    appendDecimal(text, -endless, 4);
    EXPECT_EQ(std::stod(text), -huge);
    // The point stands two places from the end with digits before it: infinity is written as the
    // largest float and a single zero.
    EXPECT_EQ(text.find_first_not_of("-0123456789"), text.size() - 2) << "a number without a point is an integer";
    EXPECT_TRUE(text.ends_with(".0"));
}

TEST(OperatorWriter, KeepsTheDigitsThatANumberHolds) {
    OperatorWriter out({.decimals = OperatorWriter::asFloat});
    out.op("f", 22.651001F, 1234.5F, 1 / 3.F, -1e-5F, 3e9F);
    // 1 / 65536 is one step of a number with 16 fraction bits. It is written as 0.00002, since
    // 0.00002 * 65536 = 1.31 rounds back to one step.
    for (const double value : {0.1, -0.2, 100.5, 1 / 65536., 32767.99}) out.fixed(FloatToQUFixed(value));
    EXPECT_EQ(out.text(), "22.651001 1234.5 0.33333334 -0.00001 3000000000 f 0.1 -0.2 100.5 0.00002 32767.99 ");
}

TEST(OperatorWriter, EscapesWhatWouldEndAnOperand) {
    const TestDoc doc(onePage("", "", {"<</N/a#20b/S(\\000\\r\\\\\\()>>"}));
    OperatorWriter out;
    // The length of 5 keeps the zero byte, at which a plain C string would end.
    out.name("a b/c"_atom).string(std::string_view("(\0\r\\\n", 5)).op("X", 1, .5);
    // Content cannot refer to objects.
    out.value(doc.parse("[5 0 R null true -3 <<>>]"));
    EXPECT_EQ(out.text(),
              "/a#20b#2Fc (\\(\\000\\r\\\\\n) 1 0.5 X [<</N /a#20b /S (\\000\\r\\\\\\() >> null true -3 <<>> ] ");
}

}  // namespace
}  // namespace nimbrel::test
