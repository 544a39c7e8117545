/*
 * Tests colour conversion from PDF colour spaces to gray, RGB and CMYK, with one small document as
 * the source of profiles and functions. Spaces are parsed into records held by a context, and
 * colours then go through either a direct conversion or a transform fetched for a pair of records;
 * the tests demand that both agree, and that row converters agree with them too. Further tests
 * cover the sharing of records and transforms, default spaces, refused input and the table of
 * functions offered to hosts.
 */
#include <lcms2.h>
#include <nimbrel/colour.h>
#include <nimbrel/colour_engine.h>

#include <random>

#include "colour/images/row_converter.h"
#include "colour_fixture.h"

namespace nimbrel::test {
namespace {

/// The primaries of sRGB without its tone curve.
std::string linearRGBProfile() {
    const cmsCIExyY white{0.3127, 0.3290, 1};
    const cmsCIExyYTRIPLE primaries{{0.64, 0.33, 1}, {0.30, 0.60, 1}, {0.15, 0.06, 1}};
    cmsToneCurve* curve = cmsBuildGamma(nullptr, 1);
    cmsToneCurve* curves[] = {curve, curve, curve};
    const std::string data = profileBytes(cmsCreateRGBProfile(&white, &primaries, curves));
    // The three channels share one curve, so it is freed once, and not before the profile has been
    // built from it.
    cmsFreeToneCurve(curve);
    return data;
}

// Members are initialised in the order they are declared, so both profile strings must stay above
// the document that uses them.
class Conversion : public testing::Test {
protected:
    // A profile says when it was made, so two would differ now and then.
    const std::string linearProfile = linearRGBProfile();
    const std::string cmykProfile = readFile(resourceFolder() + "/table/cmyk.dat");
    // Objects are numbered from 1 in this order, and the tests refer to them by number, so new
    // ones belong at the end. Object 7 names itself as its alternate space. Objects 2 and 10 are
    // separate streams with the same profile bytes.
    const TestPdf pdf{
        stream("/N 3", profileBytes(cmsCreate_sRGBProfile())),
        stream("/N 3", linearProfile),
        stream("/N 3", cmykProfile),
        stream("/N 3", "no profile"),
        stream("/N 3", profileBytes(cmsCreateLab2Profile(nullptr))),
        stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1]", "{exch 0}"),
        "[/Separation/Loop 7 0 R 6 0 R]",
        stream("/N 2", "no profile"),
        stream("/N 65", "no profile"),
        stream("/N 3", linearProfile),
        stream("", linearProfile),
        stream("/N 99", cmykProfile),
    };
    QCColorContext context;

    const QCColorSpaceRec* space(std::string_view text) { return QCColorSpaceFromObj(&context, pdf.parse(text)); }

    // The destination decides how many components count, so whatever else the colour holds is left
    // out of the comparison.
    static Levels levelsOf(const QCColorValue& color, const QCColorSpaceRec* dest) {
        Levels levels;
        for (int32_t index = 0; index < QCColorSpaceGetNumComps(dest); ++index) levels.push_back(color.byte(index));
        return levels;
    }
};

// Numbers outside the range are clamped: RGB 2, -1, 0.5 becomes 1, 0, 0.5, and so CMYK 0, 255,
// 128, 0. A linear 0.5 becomes 188 through the sRGB curve. Stream /N gives way to a readable
// profile, as with object 12 and its /N 99, but decides when there is none, as with object 4.
TEST_F(Conversion, EveryFamilyReachesTheDeviceSpaces) {
    const std::string lab = "[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-128 127 -100 100]>>]";
    // The number of expected levels selects the destination: one for gray, three for RGB, four for
    // CMYK. Cases that give no tolerance must match exactly. The RGB palette of two entries claims
    // three: index 0.5 rounds up to entry 1, while 9 is clamped to the absent entry 2 and gives
    // black. Function 6 turns a b into b a 0, so 1, 0 becomes green.
    const struct {
        std::string source;
        std::vector<float> numbers;
        Levels expected;
        int tolerance = 0;
    } cases[] = {
        {"/G", {0.5}, {127, 127, 127}},
        {"/Pattern", {1}, {0, 0, 0, 0}},
        {"/RGB", {1, 0, 0}, {75}},
        {"/DeviceRGB", {2, -1, 0.5}, {0, 255, 128, 0}},
        {"/DeviceCMYK", {0, 0, 0, 1}, {0}},
        {"/DeviceCMYK", {0, 0, 0, 0}, {255, 255, 255}},
        {"/DeviceCMYK", {0, 0, 0, 0.5}, {145, 143, 144}, 1},
        {"/DeviceCMYK", {1, 0, 0, 0}, {0, 174, 239}, 1},
        {"/CMYK", {0, 1, 1, 0}, {237, 28, 36}, 1},
        {"[/CalGray<</WhitePoint[0.95 1 1.09]/Gamma 1>>]", {0.5}, {188, 188, 188}, 1},
        {"[/CalGray<</WhitePoint[0.95 1 1.09]/Gamma 1>>]", {0.5}, {67, 67, 67, 0}, 1},
        {"[/CalRGB<</WhitePoint[0.9505 1 1.089]/Matrix[0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 0.0722 "
         "0.9505]>>]",
         {0.5, 1, 0},
         {188, 255, 0},
         2},
        {lab, {100, 0, 0}, {255, 255, 255}},
        {lab, {50, 0, 0}, {119, 119, 119}, 1},
        {"[/ICCBased 1 0 R]", {0.2, 0.4, 0.6}, {51, 102, 153}},
        {"[/ICCBased 1 0 R]", {0.5, 0.5, 0.5}, {127}, 1},
        {"[/ICCBased 2 0 R]", {0.5, 1, 0}, {188, 255, 0}, 1},
        {"[/ICCBased 3 0 R]", {1, 1, 0, 0}, {46, 49, 146}, 1},
        {"[/ICCBased 4 0 R]", {1, 0, 1}, {255, 0, 255}},
        {"[/ICCBased 5 0 R]", {100, 0, 0}, {255, 255, 255}},
        {"[/ICCBased 8 0 R]", {1, 1}, {0, 0, 0}},
        {"[/ICCBased 11 0 R]", {0.5, 1, 0}, {188, 255, 0}, 1},
        {"[/ICCBased 12 0 R]", {1, 1, 0, 0}, {46, 49, 146}, 1},
        {"[/I/RGB 2<FF000000FF00>]", {0.5}, {0, 255, 0}},
        {"[/Indexed/RGB 2<FF000000FF00>]", {9}, {0, 0, 0}},
        {"[/Indexed[/Lab<</Range[0 10 0 10]>>]0<FF0000>]", {0}, {255, 255, 255}},
        {"[/Indexed/RGB]", {0}, {0, 0, 0}},
        {"[/Separation/Ink/CMYK<</FunctionType 2/Domain[0 1]/N 1/C1[0 0 0 1]>>]", {1}, {0, 0, 0, 255}},
        {"[/Separation/Ink/RGB<</FunctionType 2/Domain[0 1]/N 1/C1[1]>>]", {1}, {0, 0, 0}},
        {"[/Separation/Ink[/Lab<</Range[-10 90 -10 90]>>]<</FunctionType 2/Domain[0 1]/N 1/C1[50 0 0]>>]",
         {1},
         {119, 119, 119},
         1},
        {"[/DeviceN[/B/A]/RGB 6 0 R<</Subtype/NChannel/Process<</Components[/A/B]>>>>]", {1, 0}, {0, 255, 0}},
        {"[/Indexed[/DeviceN[/A/B]/RGB 6 0 R]0<00FF>]", {0}, {255, 0, 0}},
    };
    for (const auto& [text, numbers, expected, tolerance] : cases) {
        const QCColorSpaceRec* source = space(text);
        const QCColorSpaceRec* dest = deviceSpaceWithComponents(&context, expected.size());
        const QCColorValue color = QCColorFromFloats(numbers, source);
        const QCColorTransform* transform = QCColorTransformGet(&context, source, dest);
        EXPECT_TRUE(near(levelsOf(QCColorConvert(&context, source, color, dest), dest), expected, tolerance)) << text;
        EXPECT_TRUE(near(levelsOf(QCColorTransformApply(transform, color), dest), expected, tolerance)) << text;
    }
}

TEST_F(Conversion, CmykReachesLabByWayOfRGB) {
    const QCColorSpaceRec* lab = space("[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-128 127 -128 127]>>]");
    const QCColorValue red{0, 0xFFFF, 0xFFFF, 0};
    const QCColorValue direct = QCColorConvertFromCMYK(&context, red, &context.rgbRec);
    EXPECT_EQ(QCColorConvertFromCMYK(&context, red, lab), QCColorConvertFromRGB(&context, direct, lab));
    // Over a range of -128 to 127, zero sits at byte 128, so this asks for a second component
    // above 50, as a red must have.
    EXPECT_GT(QCColorConvertFromCMYK(&context, red, lab).byte(1), 128 + 50);
}

TEST_F(Conversion, RefusesLoopsAndTooManyComponents) {
    EXPECT_RAISES(error::BadColorSpace, QCColorSpaceFromObj(&context, pdf.obj(7)));
    // Object 9 claims 65 components and has no readable profile that could overrule the number.
    EXPECT_RAISES(error::BadColorSpace, space("[/ICCBased 9 0 R]"));
}

TEST_F(Conversion, RecordsAndTransformsAreShared) {
    // The array and the bare stream must lead to the very same record, as pointers are compared
    // here.
    EXPECT_EQ(space("[/ICCBased 2 0 R]"), QCColorSpaceFromObj(&context, pdf.obj(2)));
    // Building a pattern space over DeviceRGB must leave the record of DeviceRGB itself unchanged.
    space("[/Pattern/DeviceRGB]");
    EXPECT_EQ(space("/DeviceRGB")->type, ColorFamily::DeviceRGB);

    const auto toGray = [&](const QCColorSpaceRec* source) {
        return QCColorTransformGet(&context, source, &context.grayRec);
    };
    // A copy, not a pointer: it keeps its own reference to the shared part while the cache is
    // being refilled below.
    const QCColorTransform first = *toGray(space("[/ICCBased 2 0 R]"));
    ASSERT_TRUE(first.shared);
    // Object 10 is another stream, so the transform can be shared only by comparing what the
    // profiles contain.
    EXPECT_EQ(toGray(space("[/ICCBased 10 0 R]"))->shared, first.shared);

    // Enough new pairs to fill the whole cache push the first one out. A count of 1 then means
    // that the copy above is the last owner.
    for (size_t pair = 0; pair < QCColorContext::cacheSize; ++pair) toGray(space("[/Indexed/RGB 0<000000>]"));
    EXPECT_EQ(first.shared.use_count(), 1);
}

TEST_F(Conversion, DefaultSpacesStandInForDeviceSpaces) {
    // With the linear profile standing in for RGB, 0x8000 is half the light and gives 188. No
    // default is set for gray, so there 0x8000 stays 128.
    QCColorContextSetDefaultSpaces(&context, {.rgb = space("[/ICCBased 2 0 R]")});
    EXPECT_NEAR(QCColorConvertToGray8(&context, &context.rgbRec, {0x8000, 0x8000, 0x8000}), 188, 1);
    EXPECT_EQ(QCColorConvertToGray8(&context, &context.grayRec, {0x8000}), 128);
}

TEST_F(Conversion, RowsConvertAsSingleColoursDo) {
    constexpr size_t pixels = 500;
    // The default seed gives the same samples on each run, so a failure can be repeated.
    std::mt19937 random;
    for (const char* text : {"/G", "/RGB", "/CMYK", "[/Lab<<>>]", "[/ICCBased 1 0 R]", "[/ICCBased 2 0 R]",
                             "[/ICCBased 3 0 R]", "[/DeviceN[/A/B]/RGB 6 0 R]"}) {
        for (const QCColorSpaceRec* dest : {&context.grayRec, &context.rgbRec, &context.cmykRec}) {
            for (const bool inverted : {false, true}) {
                const QCColorTransform transform = copyOfTransform(&context, space(text), dest);
                std::vector<DecodeRange> decode = QCColorSpaceGetDefaultDecode(transform.requested);
                // Swapping the ends of the first component's range makes the converter handle a
                // decode other than the default.
                if (inverted) std::swap(decode[0].min, decode[0].max);
                Bytes in(pixels * decode.size());
                // About half the bytes are 255, so pixels at full value turn up often among the
                // random ones.
                std::ranges::generate(in, [&] { return random() % 2 ? 255 : random(); });
                Bytes out(pixels * QCColorSpaceGetNumComps(dest));
                makeRowConverter(transform, decode)(in.data(), out.data(), pixels);

                Levels expected;
                for (size_t pixel = 0; pixel < pixels; ++pixel) {
                    QCColorValue color;
                    for (size_t index = 0; index < decode.size(); ++index)
                        color[index] = decode[index].decode(in[pixel * decode.size() + index]);
                    std::ranges::copy(levelsOf(QCColorTransformApply(&transform, color), dest),
                                      back_inserter(expected));
                }
                // The second character tells names from arrays: "/G" has a letter there and must
                // match exactly, whereas "[/Lab" has a slash and may be off by one level.
                EXPECT_TRUE(near({out.begin(), out.end()}, expected, text[1] == '/' ? 1 : 0)) << text;
            }
        }
    }
}

TEST_F(Conversion, HostsReachItThroughTheColourSystem) {
    const QUClrSys& system = *QUGetDefaultClrSys();
    const QUClrContext host = system.createContext();
    const QUClrSpace indexed = system.spaceFromObj(host, pdf.parse("[/Indexed/RGB 1<000000336699>]"));
    EXPECT_TRUE(system.isIndexed(indexed));
    EXPECT_EQ(system.getBaseNumComps(indexed), 3);

    // Fixed numbers have 16 fractional bits, so 0x10000 is 1 and picks the second palette entry,
    // 336699.
    const QUFixed one = 0x10000;
    uint8_t rgb[3];
    system.convertToRGB8(host, indexed, system.colorFromFixed(&one, 1, indexed), rgb);
    EXPECT_EQ(Levels(rgb, rgb + 3), (Levels{0x33, 0x66, 0x99}));

    int32_t pairs[8];
    // A range of three numbers is incomplete, so -100 to 100 is used instead. Those ends are
    // stored as (-100 + 128) * 256 = 7168 and (100 + 128) * 256 = 58368. The fourth pair is
    // written too, so the buffer needs eight numbers even for a space of three components.
    system.getDefaultDecode(system.spaceFromObj(host, pdf.parse("[/Lab<</Range[-50 50 0]>>]")), pairs);
    EXPECT_EQ(Levels(pairs, pairs + 8), (Levels{0, 65280, 7168, 58368, 7168, 58368, 0, 65535}));
    system.freeContext(host);

    EXPECT_RAISES(error::BadParameter, system.getRGBSpace(nullptr));
    EXPECT_EQ(QCSetEngine(1), 0u);
}

}  // namespace
}  // namespace nimbrel::test
