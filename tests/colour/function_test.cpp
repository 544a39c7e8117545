/*
 * Evaluates PDF functions of types 0, 2, 3 and 4 through one call and compares the numbers they
 * give. Helpers build a small document whose first object is the function, with any parts it
 * refers to after it. Faulty dictionaries and programs that cannot be read give zeros clipped to
 * the range, whereas misuse of the stack in a calculator program raises an error.
 */
#include <nimbrel/colour.h>

#include "colour_fixture.h"

namespace nimbrel::test {
namespace {

using Numbers = std::vector<float>;

Numbers evaluate(const Objects& objects, Numbers inputs, size_t outputCount) {
    const TestPdf pdf(objects);
    // No range used here contains -99, so an output that was left unwritten stands out.
    Numbers outputs(outputCount, -99);
    QDApplyFunction(pdf.obj(1), inputs.data(), outputs.data());
    return outputs;
}

// The program starts with the input already on its stack. Outputs are clipped to -1000 and 1000,
// so larger results need another helper.
Numbers calculate(const std::string& program, size_t outputCount, float input = 0) {
    std::string range;
    for (size_t output = 0; output < outputCount; ++output) range += "-1000 1000 ";
    return evaluate({stream("/FunctionType 4/Domain[-10 10]/Range[" + range + "]", program)}, {input}, outputCount);
}

void expectNear(const Numbers& actual, const Numbers& expected, float tolerance) {
    // The loop follows the expected list, so the actual list must be at least as long.
    for (size_t index = 0; index < expected.size(); ++index) EXPECT_NEAR(actual[index], expected[index], tolerance);
}

TEST(Function, EvaluatesEachType) {
    const std::string ramp = "<</FunctionType 2/Domain[0 1]/N 1>>";
    const std::string stitched = "<</FunctionType 3/Domain[0 1]/Bounds[0.5]/Encode[0 1 1 0]/Functions[2 0 R 2 0 R]>>";
    const std::string sampled = "/FunctionType 0/Domain[0 1]/Range[0 1]";
    // Stitching at 0.5 uses the second part, whose reversed encoding gives 1 there and 0 at the
    // end. The 12-bit samples are 0, 4095, 0; input 0.75 lies at position 1.5, halfway down, hence
    // 0.5. In the two-by-two table one corner of four is 255, so the centre is 255 / 4 = 63.75.
    const struct {
        Objects objects;
        Numbers inputs, outputs;
    } cases[] = {
        {{"<</FunctionType 2/Domain[0 1]/N 2/C0[0 1]/C1[1 0]>>"}, {0.5}, {0.25, 0.75}},
        {{"<</FunctionType 2/Domain[0 1]/N 1/C1[4]/Range[0 2]>>"}, {7}, {2}},
        {{stitched, ramp}, {0.125}, {0.25}},
        {{stitched, ramp}, {0.5}, {1}},
        {{stitched, ramp}, {1}, {0}},
        {{stream(sampled + "/Size 2/BitsPerSample 8", bytes({0, 255}))}, {0.5}, {0.5}},
        {{stream(sampled + "/Size[3]/BitsPerSample 12/Order 3", bytes({0, 0x0F, 0xFF, 0, 0}))}, {0.75}, {0.5}},
        {{stream(sampled + "/Size[2]/BitsPerSample 32/Decode[1 0]", bytes({0, 0, 0, 0, 255, 255, 255, 255}))},
         {0.25},
         {0.75}},
        {{stream(sampled + "/Size[2]/BitsPerSample 16/Encode[1 0]", bytes({0, 0, 255, 255}))}, {0.25}, {0.75}},
        {{stream("/FunctionType 0/Domain[0 1 0 1]/Range[0 255]/Size[2 2]/BitsPerSample 8", bytes({0, 0, 0, 255}))},
         {0.5, 0.5},
         {63.75}},
    };
    for (const auto& [objects, inputs, outputs] : cases) {
        SCOPED_TRACE(objects[0]);
        expectNear(evaluate(objects, inputs, outputs.size()), outputs, 0.005);
    }
}

// The range starts at 0.25, so a result of zero is raised to that. The second case lists itself as
// both of its parts, and the third claims two billion samples but holds one byte.
TEST(Function, FaultyOnesGiveZerosWithinTheirRange) {
    const std::string head = "/Domain[0 1]/Range[0.25 1]/FunctionType ";
    const std::string cases[] = {
        "<<" + head + "7>>",
        "<<" + head + "3/Bounds[0.5]/Encode[0 1 0 1]/Functions[1 0 R 1 0 R]>>",
        stream(head + "0/Size[2000000000]/BitsPerSample 8", "\xFF"),
        stream(head + "0/Size[2]/BitsPerSample 8/Order 2", "\xFF\xFF"),
        stream(head + "4", "{ 1 ifelse }"),
    };
    for (const std::string& function : cases) EXPECT_EQ(evaluate({function}, {1}, 1), Numbers{0.25}) << function;
}

TEST(Function, StitchesAnyNumberOfParts) {
    std::string bounds, encode, parts;
    for (int part = 0; part < 1000; ++part) {
        // A thousand parts have 999 bounds between them, so the first part adds none.
        bounds += part ? std::to_string(part) + " " : "";
        // Both ends of part k encode to k, so the result names the part chosen: 700.5 falls in
        // part 700 and gives exactly 700.
        encode += std::to_string(part) + " " + std::to_string(part) + " ";
        parts += "2 0 R ";
    }
    const std::string stitched =
        "<</FunctionType 3/Domain[0 1000]/Bounds[" + bounds + "]/Encode[" + encode + "]/Functions[" + parts + "]>>";
    EXPECT_EQ(evaluate({stitched, "<</FunctionType 2/Domain[0 1000]/N 1>>"}, {700.5}, 1), Numbers{700});
}

TEST(Calculator, RunsPrograms) {
    // Results are taken from the top of the stack, so an input of 0.75 that a program does not use
    // stays below them. Products may pass the output range on the way: 300 * 300 / 300 is still
    // 300. An overflow ends at the range's 1000, division by zero with div gives 0, and an unknown
    // word makes the function give zero.
    const std::pair<std::string, Numbers> cases[] = {
        {"2 mul % doubled\n", {1.5}},
        {"dup 0.5 gt {pop 1 true {1 add} if} {0} ifelse", {2}},
        {"0.8 gt {1} {0 0 eq {7} {8} ifelse} ifelse", {7}},
        {"360 mul sin 60 cos", {-1, 0.5}},
        {"1 0 atan 0 -1 atan -1 0 atan", {90, 180, 270}},
        {"2.5 round -2.5 round -2.7 cvi -2.5 floor -2.5 ceiling -2.7 truncate", {3, -2, -2, -3, -2, -2}},
        {"5 2 idiv -5 2 mod 10 4 div 1 0 div", {2, -1, 2.5, 0}},
        {"9 sqrt 2 8 exp 100 log 1 ln -3 abs +3 neg 1e2", {3, 256, 2, 0, 3, -3, 100}},
        {"1 2 3 3 1 roll", {3, 1, 2}},
        {"1 2 3 3 -4 roll", {2, 3, 1}},
        {"1 2 2 copy exch 3 index", {1, 2, 2, 1, 1}},
        {"true not 5 not 6 3 and 6 3 xor true false or not", {0, -6, 2, 5, 0}},
        {"7 3 bitshift 7 -1 bitshift", {56, 3}},
        {"300 300 mul 300 div 1e30 dup mul", {300, 1000}},
        {"infinity", {0}},
    };
    for (const auto& [program, results] : cases) {
        SCOPED_TRACE(program);
        expectNear(calculate("{" + program + "}", results.size(), 0.75), results, 0.0001);
    }
}

TEST(Calculator, MisuseOfTheStackRaises) {
    // The stack starts with one number, so "add" lacks a second and "pop" leaves nothing to
    // return. The copies double that number up to 64 entries, and the last would make 128.
    for (const std::string program : {"add", "pop", "1 0 idiv", "1 0 mod", "1 index", "-1 index", "2 1 roll",
                                      "1 copy 2 copy 4 copy 8 copy 16 copy 32 copy 64 copy"}) {
        SCOPED_TRACE(program);
        EXPECT_RAISES(0xFFFFFFFF, calculate("{" + program + "}", 1));
    }
}

}  // namespace
}  // namespace nimbrel::test
