// Taking parts out of paths and images, and finding elements by where they are.
#include <nimbrel/content_pages.h>
#include <nimbrel/save.h>

#include "common/jpeg2000_file.h"
#include "common/picture.h"
#include "common/sample_data.h"
#include "common/small_bounds.h"
#include "edit/images/image.h"
#include "edit/parse/parser.h"
#include "edit/paths/path.h"
#include "filters/jpx.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

// Checks geometry edits on hand-written one-page documents: cutting a quadrilateral out of paths
// and images, and asking which elements a point or rectangle meets. Cases give plain coordinates,
// which become fixed-point numbers, and are parsed into elements that the calls under test change
// in place. Results are read back as path text, decoded stream bytes, drawn pixels or error codes.
// Quadrilaterals are in page coordinates, after the matrix of the element. Where a whole page is
// drawn or saved, the edited content must first be set on the page again.
constexpr QUFixed fixed(double value) { return QUFixed(value * QUFixedOne); }

// The arguments run left, bottom, right, top, but the rectangle is filled left, top, right,
// bottom, so the second and the fourth change places.
QUFixedQuad boxQuad(double left, double bottom, double right, double top) {
    return cornersOf({fixed(left), fixed(top), fixed(right), fixed(bottom)});
}

// Gives the first element alone, so the operators must begin with a path; for any other kind of
// element the cast to a reference throws. The Ref is made before doc and content go out of scope,
// which lets the path outlive them.
Ref<QDEPathRec> parsePath(std::string_view operators) {
    const TestDoc doc(onePage(operators));
    const auto content = QDEContentParse(doc.obj(4), nullObj);
    return Ref(&dynamic_cast<QDEPathRec&>(*content->elements[0]));
}

// Writes the numbers of a segment before its letter, as content streams do, with a space after
// each. The segment code is the index into the letters, so their order must follow the codes. A
// path that ends in a line to 40 0 gives a text that ends in "40 0 l " with the space, and a path
// with nothing left gives "".
std::string textOf(const QDEPathRec& path) {
    std::string text;
    path.forEachSegment([&](const PathSegment& segment) {
        for (const float coordinate : segment.coordinates) text += formatted("%g ", coordinate);
        text += std::string(1, "mlcvyrh"[segment.code]) + " ";
    });
    return text;
}

// ---- Paths ----

TEST(PathRedaction, CutsLines) {
    // The box spans 40 to 60 across and -10 to 10 up. A line from 0 to 100 therefore stops at 40
    // and starts again at 60, and one from 45 to 55 vanishes. A line without length stays or goes
    // by where its point is: 5 5 stays, 50 0 goes. Under the matrix that doubles, the line covers
    // 0 to 100 on the page, and the cuts at 40 and 60 are written as 20 and 30 in the path's own
    // coordinates.
    const std::pair<const char*, const char*> cases[] = {
        {"0 0 m 100 0 l S", "0 0 m 40 0 l 60 0 m 100 0 l "},
        {"50 5 m 50 50 l S", "50 10 m 50 50 l "},
        {"45 0 m 55 0 l S", ""},
        // Through a corner, and along a side.
        {"20 30 m 60 -10 l S", "20 30 m 40 10 l "},
        {"30 20 m 50 0 l 30 -20 l S", "30 20 m 40 10 l 40 -10 m 30 -20 l "},
        // What is whole stays closed, and what is cut goes on through the corner that it began with.
        {"0 20 9 9 re S", "0 20 m 9 20 l 9 29 l 0 29 l 0 20 l h "},
        {"0 0 m 50 0 l 50 30 l h S", "50 10 m 50 30 l 0 0 l 40 0 l "},
        {"5 5 m 5 5 l 50 0 m 50 0 l S", "5 5 m 5 5 l "},
        {"2 0 0 2 0 0 cm 0 0 m 50 0 l S", "0 0 m 20 0 l 30 0 m 50 0 l "},
    };
    const QUFixedQuad quad = boxQuad(40, -10, 60, 10);
    for (const auto& [operators, expected] : cases) {
        const auto path = parsePath(operators);
        // Changes the path itself, which is why each case parses a new one.
        QDEPathSubQuad(path.get(), &quad);
        EXPECT_EQ(textOf(*path), expected) << operators;
    }
}

TEST(PathRedaction, CutsCurvesWhereTheyEnter) {
    // The height of this curve is 300t(1-t), which peaks at 75 halfway, so the curve passes
    // through the quadrilateral between heights 50 and 90 and comes out on the other side.
    const auto path = parsePath("0 0 m 0 100 100 100 100 0 c S");
    // Its sides lean to the right.
    const QUFixedQuad quad = {
        {{fixed(30), fixed(90)}, {fixed(90), fixed(90)}, {fixed(10), fixed(50)}, {fixed(70), fixed(50)}}};
    QDEPathSubQuad(path.get(), &quad);
    std::vector<FloatPoint> ends;
    // The last two coordinates are the end point of a move as well as of a curve. This relies on
    // the cut curve having no closing segment, which would bring no coordinates to read.
    path->forEachSegment([&](const PathSegment& segment) {
        ends.push_back({*(segment.coordinates.end() - 2), segment.coordinates.back()});
    });
    // Expected are the start, the curve up to the entry, a move to the exit and the rest of the
    // curve. It asserts because the next checks index into the list.
    ASSERT_EQ(ends.size(), 4U);
    // The curve reaches 50 at t of about 0.211, where x is about 11.5. That is on the bottom side,
    // which runs from 10 to 70.
    EXPECT_NEAR(ends[1].y, 50, 0.001);
    // The right side goes from 70 50 to 90 90, two up for each one across, so a point on it has
    // twice its distance from 70 as its height above 50.
    EXPECT_NEAR((ends[2].x - 70) * 2, ends[2].y - 50, 0.001);
}

TEST(PathRedaction, LeavesTheLineAroundAnAreaClosed) {
    const auto path = parsePath("0 0 100 100 re B");
    const QUFixedQuad quad = boxQuad(40, 40, 60, 60);
    QDEPathSubQuad(path.get(), &quad);
    const std::string text = textOf(*path);
    // The hole lies wholly inside the square, so the result is two outlines, the square and the
    // hole. Each needs its own closing, or the stroke of B would leave a gap at its start.
    EXPECT_EQ(std::ranges::count(text, 'm'), 2) << text;
    EXPECT_EQ(std::ranges::count(text, 'h'), 2) << text;
}

/// The page must look as if a white quadrilateral had been painted over it.
TEST(PathRedaction, CutsAreas) {
    // A cut area is expected with the even-odd rule, even if it was filled with f. The two cases
    // with nested squares differ on the page: f paints the inner square and f* leaves it empty,
    // and both looks must survive the change of rule. The last square, from 0 to 20, doesn't meet
    // the quadrilateral and keeps its own rule.
    const struct {
        const char* operators;
        uint32_t paintOp;
    } cases[] = {{"10 10 80 80 re f", QDEPathEvenOddFill},
                 {"10 10 80 80 re 20 20 50 50 re f", QDEPathEvenOddFill},
                 {"10 10 80 80 re 20 20 50 50 re f*", QDEPathEvenOddFill},
                 {"100 0 0 100 0 0 cm .5 .1 m .9 .1 .9 .9 .5 .9 c .1 .9 .1 .1 .5 .1 c f", QDEPathEvenOddFill},
                 {"0 0 20 20 re f", QDEPathFill}};
    for (const auto& [operators, paintOp] : cases) {
        SCOPED_TRACE(operators);
        // The q and Q keep the cm of the curved case away from the white shape, which has to be
        // drawn in page coordinates like the quad below.
        const Picture expected =
            drawPage(onePage("q " + std::string(operators) + " Q 1 g 60 30 m 80 60 l 50 70 l 30 40 l f"));
        const TestDoc doc(onePage(operators));
        const PagePtr page = doc.page();
        // Refers to the element inside the page's content rather than a copy, so the cut below is
        // what gets written back at the end.
        auto& path = dynamic_cast<QDEPathRec&>(*QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0));
        // Corners come as top left, top right, bottom left, bottom right. The white shape above
        // names the same four points going round the outline, as a path must.
        const QUFixedQuad quad = {
            {{fixed(50), fixed(70)}, {fixed(80), fixed(60)}, {fixed(30), fixed(40)}, {fixed(60), fixed(30)}}};
        QDEPathSubQuad(&path, &quad);
        EXPECT_EQ(path.paintOp, paintOp);
        // Writes the changed elements into the page; drawing before this would show the old path.
        ASSERT_TRUE(QDPageSetQDEContent(page.get()));
        // The two smooth the edges of the quadrilateral in different ways.
        constexpr int mostAtEdges = 192;
        EXPECT_EQ(drawPage(doc).differences(expected.pixels, mostAtEdges), 0U);
    }
}

// ---- Images ----

constexpr QDEImageFillColor redFill = {.space = atom::DeviceRGB, .red = 255};

std::string decodedData(QabObj stream) { return std::string(asText(*readStream(stream, 10'000))); }

/// An image whose samples are one unit wide and high.
Ref<QDEImageRec> imageElement(QabObj stream) {
    // The matrix makes coordinates count samples, with the first row of the data at the top. In an
    // image of 4 by 3, the box from 1 1 to 3 2 covers the middle row at columns 1 and 2, which are
    // bytes 5 and 6 of the data. Width and Height must both be in the dictionary, as they are read
    // without a check.
    const auto image = imageOf(stream, QDEColorSpaceFromFamily(atom::DeviceGray));
    image->setMatrix(
        QURealMatrix{float(*getInt(stream, atom::Width)), 0, 0, float(*getInt(stream, atom::Height)), 0, 0});
    return image;
}

TEST(ImageRedaction, PaintsEverySampleThatIsTouched) {
    using namespace std::literals;
    // Red as grey is 0.3 of 255, about 77, which is the letter M; under Decode[1 0] it is stored
    // as 255 - 77 = 178, or B2. A box from 2.5 takes the whole of column 2. The palette of two
    // colours gets red as index 2, so 00 01 00 01 becomes 00 10 10 01. The full one has to use its
    // nearest, EE0000 at index 3. In the stencil mask, bits 3 to 11 become 0, the value that
    // paints.
    const struct {
        const char* entries;
        std::string_view data;
        QUFixedQuad quad;
        std::string_view expected;
    } cases[] = {
        {"/Width 4/Height 3/ColorSpace/DeviceGray", "abcdefghijkl", boxQuad(1, 1, 3, 2), "abcdeMMhijkl"},
        {"/Width 4/Height 3/ColorSpace/DeviceGray", "abcdefghijkl", boxQuad(0, 0, 4, 3), "MMMMMMMMMMMM"},
        {"/Width 4/Height 3/ColorSpace/DeviceGray", "abcdefghijkl", boxQuad(2.5, -9, 9, 1.5), "abcdefMMijMM"},
        {"/Width 2/Height 1/ColorSpace/DeviceRGB", "abcdef", boxQuad(1, 0, 2, 1), "abc\xFF\0\0"sv},
        {"/Width 2/Height 1/ColorSpace/DeviceGray/Decode[1 0]", "ab", boxQuad(1, 0, 2, 1), "a\xB2"},
        {"/Width 2/Height 1/ColorSpace[/CalGray<<>>]", "ab", boxQuad(1, 0, 2, 1), "a\xFF"},
        {"/Width 2/Height 1/BitsPerComponent 16/ColorSpace/DeviceGray", "abcd", boxQuad(1, 0, 2, 1), "abMM"},
        // A palette with room for red, and one without.
        {"/Width 4/Height 1/BitsPerComponent 2/ColorSpace[/Indexed/DeviceRGB 1<000000FFFFFF>]", "\x11",
         boxQuad(1, 0, 3, 1), "\x29"},
        {"/Width 4/Height 1/BitsPerComponent 2/ColorSpace[/Indexed/DeviceRGB 3<000000FFFFFF00FF00EE0000>]", "\x11",
         boxQuad(1, 0, 3, 1), "\x3D"},
        {"/Width 16/Height 1/ImageMask true", "\xFF\xFF", boxQuad(3, 0, 12, 1), "\xE0\x0F"},
    };
    for (const auto& [entries, data, quad, expected] : cases) {
        SCOPED_TRACE(entries);
        // The page's own content is object 4, so the streams passed here are numbered from 5.
        const TestDoc doc(onePage("", "", {stream("/Subtype/Image" + std::string(entries), data)}));
        const auto image = imageElement(doc.obj(5));
        EXPECT_EQ(QDEImageSubQuad(image.get(), &quad, &redFill), 1);
        EXPECT_EQ(decodedData(doc.obj(5)), expected);
    }
}

/// Each may add colours to the palette that the other has read.
TEST(ImageRedaction, FollowsOtherElementsWithTheSameImage) {
    const TestDoc doc(
        onePage("", "",
                {stream("/Subtype/Image/Width 4/Height 1/BitsPerComponent 8/ColorSpace[/Indexed/DeviceGray 0<40>]",
                        std::string(4, 0))}));
    // Both elements are made before either is changed, so each starts from a palette of one
    // colour, 40. If the second trusted what it had read, its white would take index 1 as well and
    // collide with the red.
    const auto first = imageElement(doc.obj(5)), second = imageElement(doc.obj(5));
    const QDEImageFillColor white = {.space = atom::DeviceRGB, .red = 255, .green = 255, .blue = 255};
    const QUFixedQuad left = boxQuad(0, 0, 1, 1), right = boxQuad(3, 0, 4, 1);
    EXPECT_EQ(QDEImageSubQuad(first.get(), &left, &redFill), 1);
    EXPECT_EQ(QDEImageSubQuad(second.get(), &right, &white), 1);
    // The length is given because the data holds zeros, at which a plain literal would end.
    EXPECT_EQ(decodedData(doc.obj(5)), std::string("\1\0\0\2", 4));
    // The palette is 40, the grey of red (M) and white, with the highest index raised from 0 to 2.
    // The name is qualified because the textOf for paths in this unnamed namespace would hide the
    // one for objects.
    EXPECT_EQ(test::textOf(get(doc.obj(5), atom::ColorSpace)), "[/Indexed/DeviceGray 2(@M\xFF)]");

    // Redacts through the first element and looks through the second: the length falls from 4 to 3
    // there too, so both follow the one stream.
    QDEImageRedact(first.get(), nullptr);
    EXPECT_EQ(QDEImageGetDataLen(second.get()), 3);
}

TEST(ImageRedaction, PaintsMasksAndForgetsAlternates) {
    const TestDoc doc(onePage("", "",
                              {stream("/Subtype/Image/Width 2/Height 1/ColorSpace/DeviceGray/SMask 6 0 R/Mask 7 0 R"
                                      "/Alternates[<</Image 6 0 R>>]",
                                      "ab"),
                               stream("/Subtype/Image/Width 4/Height 1/ColorSpace/DeviceGray", "abcd"),
                               stream("/Subtype/Image/Width 8/Height 1/ImageMask true", "\xFF")}));
    const auto image = imageElement(doc.obj(5));
    // Just the second box changes anything. The first spans 0.2 to 0.8 within a single sample and
    // counts as no hit, and the third lies outside the image. The results hold one entry for each
    // box, in order.
    const QUFixedQuad quads[] = {boxQuad(0.2, 0, 0.8, 1), boxQuad(1, 0, 2, 1), boxQuad(5, 5, 7, 7)};
    int32_t results[3];
    EXPECT_EQ(QDEImageSubQuad2(image.get(), quads, 3, results, &redFill), 1);
    EXPECT_TRUE(std::ranges::equal(results, std::array{0, 1, 0}));
    EXPECT_EQ(decodedData(doc.obj(5)), "aM");
    // The masks have their own sizes but cover the same area. The right half of the image is
    // samples 2 and 3 of the soft mask, which turn opaque, and bits 4 to 7 of the stencil, which
    // turn to 0. Otherwise the old masks would hide the fill or keep the shape of what was there.
    EXPECT_EQ(decodedData(doc.obj(6)), "ab\xFF\xFF");
    EXPECT_EQ(decodedData(doc.obj(7)), "\xF0");
    // An alternate is another version of the same picture and would still show what has been
    // painted over.
    EXPECT_FALSE(has(doc.obj(5), "Alternates"_atom));
    EXPECT_RAISES(QUErrBadParameter, QDEImageSubQuad(nullptr, quads, &redFill));
}

TEST(ImageRedaction, BearsMasksOfAnySize) {
    const SmallBounds bounds({.milliseconds = 100});
    // Two masks lack a dimension, which must not stop the image from being painted. The third
    // claims 2147483647 rows for one byte of data and has to end in an error within the short time
    // allowed above.
    const std::pair<const char*, QUErrorCode> cases[] = {
        {"/Height 1", 0}, {"/Width 1", 0}, {"/Width 1/Height 2147483647", error::TooComplex}};
    for (const auto& [size, expected] : cases) {
        SCOPED_TRACE(size);
        const TestDoc doc(onePage(
            "", "",
            {stream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 6 0 R", "ab"),
             stream("/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray" + std::string(size), "a")}));
        const QUFixedQuad quad = boxQuad(0, 0, 1, 1);
        EXPECT_EQ(attempt([&] { QDEImageSubQuad(imageElement(doc.obj(5)).get(), &quad, &redFill); }), expected);
        // After the error both streams are as before, so the work on the mask has to fail before
        // the image is written.
        EXPECT_EQ(decodedData(doc.obj(5)), expected ? "ab" : "Mb");
        if (expected) {
            EXPECT_EQ(decodedData(doc.obj(6)), "a");
        }
    }
}

TEST(ImageRedaction, RaisesForAnImageThatCannotBeRead) {
    const TestDoc doc(onePage("", "",
                              {stream("/Subtype/Image/Width 8/Height 2/BitsPerComponent 1/ColorSpace/DeviceGray"
                                      "/Filter/JBIG2Decode",
                                      fromHex(unreadableJbig2))}));
    const QUFixedQuad quad = boxQuad(0, 0, 1, 1);
    // Unreadable samples must raise rather than return a result that could pass for a finished
    // redaction.
    EXPECT_RAISES(error::BadObject, QDEImageSubQuad(imageElement(doc.obj(5)).get(), &quad, &redFill));
}

TEST(ImageRedaction, DescribesTheSamplesOfJpeg2000Images) {
    const Bytes encoded = QUJpxEncode(16, 16, /*grey=*/true, 0, Bytes(256, 200));
    const TestDoc doc(onePage("", "", {stream("/Subtype/Image/Width 16/Height 16/Filter/JPXDecode", asText(encoded))}));
    const auto image = imageElement(doc.obj(5));
    // The left end of the top row, so the first two bytes of the data.
    const QUFixedQuad quad = boxQuad(0, 15, 2, 16);
    EXPECT_EQ(QDEImageSubQuad(image.get(), &quad, &redFill), 1);
    EXPECT_EQ(decodedData(doc.obj(5)), "MM" + std::string(254, char(200)));
    // The dictionary had neither a colour space nor a depth, since JPEG 2000 data describes
    // itself. Once the samples are rewritten, both have to be stated.
    EXPECT_TRUE(isName(get(doc.obj(5), atom::ColorSpace), atom::DeviceGray));
    EXPECT_EQ(getInt(doc.obj(5), atom::BitsPerComponent), 8);

    // Four samples of 4 bits, which are indices.
    const std::string indexed = fromHex(
        "FF4FFF510029000000000004000000010000000000000000000000040000000100000000000000000001030101FF52000C000000010000"
        "0404"
        "0001FF5C00044020FF6400040001FF90000A0000000000140001FF93DF2030065EABFFD9");
    const TestDoc palette(onePage("", "",
                                  {stream("/Subtype/Image/Width 4/Height 1/Filter/JPXDecode"
                                          "/ColorSpace[/Indexed/DeviceRGB 3<000000FF0000FFFFFF00FF00>]",
                                          indexed)}));
    const QUFixedQuad last = boxQuad(3, 0, 4, 1);
    EXPECT_EQ(QDEImageSubQuad(imageElement(palette.obj(5)).get(), &last, &redFill), 1);
    // Red is already index 1 of this palette, so the last sample takes that index and no colour is
    // added.
    EXPECT_EQ(decodedData(palette.obj(5)), std::string("\0\1\2\1", 4));
}

TEST(ImageRedaction, KeepsTheColourOfSamplesBeyondThePalette) {
    // The samples are 0, 1, 2 and 15, while the palette ends at 1. Indices past the end show the
    // last colour, so 2 looks like 1 until an entry is added.
    const TestDoc doc(onePage("", "",
                              {stream("/Subtype/Image/Width 4/Height 1/BitsPerComponent 4"
                                      "/ColorSpace[/Indexed/DeviceRGB 1<000000FFFFFF>]/Mask[15 15]",
                                      "\x01\x2F")}));
    const QUFixedQuad first = boxQuad(0, 0, 1, 1);
    EXPECT_EQ(QDEImageSubQuad(imageElement(doc.obj(5)).get(), &first, &redFill), 1);
    // Red becomes index 2 and goes into the first sample. The old 2 would now turn red, so it is
    // rewritten as 1, giving 2, 1, 1, 15. The 15 stays because the colour key mask goes by the
    // index.
    EXPECT_EQ(decodedData(doc.obj(5)), "\x21\x1F");  // The last one is transparent.
}

TEST(ImageRedaction, KeepsTheOpacityThatIsInTheData) {
    // Three values are stored for each pixel, but the colour space below is grey: the first, 200,
    // is the colour, and the second, 100, is read as the opacity.
    Bytes pixels;
    for (int i = 0; i < 16 * 16; ++i) pixels.insert(pixels.end(), {200, 100, 50});
    const TestDoc doc(onePage("", "",
                              {stream("/Subtype/Image/Width 16/Height 16/Filter/JPXDecode/SMaskInData 1"
                                      "/ColorSpace/DeviceGray",
                                      asText(QUJpxEncode(16, 16, /*grey=*/false, 0, pixels)))}));
    const QUFixedQuad quad = boxQuad(0, 15, 2, 16);
    EXPECT_EQ(QDEImageSubQuad(imageElement(doc.obj(5)).get(), &quad, &redFill), 1);
    // The opacity was part of the compressed data, which is replaced, so it has to move into a
    // soft mask. Painted samples become opaque there, and the others keep about 100.
    const std::string opacity = decodedData(get(doc.obj(5), atom::SMask));
    EXPECT_EQ(opacity.substr(0, 2), "\xFF\xFF");
    EXPECT_NEAR(uint8_t(opacity.back()), 100, 2);

    // What the colours are may be left to the data, too, and there need not be an opacity.
    const std::string lastIsOpacity = box("cdef", fromHex("0004000000000001000100000002000200000003000300010000"));
    const std::string rgb = fromHex("102030405060"), rgba = fromHex("1020308040506070");
    const TestDoc undescribed(onePage(
        "", "",
        {stream("/Subtype/Image/Width 2/Height 1/Filter/JPXDecode/SMaskInData 1",
                jp2Of(rgba, colourBox(Srgb) + lastIsOpacity)),
         stream("/Subtype/Image/Width 2/Height 1/Filter/JPXDecode/SMaskInData 1", jp2Of(rgb, colourBox(Srgb)))}));
    const QUFixedQuad first = boxQuad(0, 0, 1, 1);
    for (const uint32_t number : {5, 6})
        EXPECT_EQ(QDEImageSubQuad(imageElement(undescribed.obj(number)).get(), &first, &redFill), 1);
    // The opacities were 80 and 70. The first pixel is painted and becomes FF, and the second
    // keeps its value.
    EXPECT_EQ(decodedData(get(undescribed.obj(5), atom::SMask)), "\xFF\x70");
    // SMaskInData promises an opacity, but this data has three channels, all colours, so no mask
    // may be made up.
    EXPECT_FALSE(has(undescribed.obj(6), atom::SMask));
}

/// What a mask opens beyond the area must not show the picture.
TEST(ImageRedaction, PaintsUnderTheSamplesOfACoarserMask) {
    const TestDoc doc(onePage(
        "", "",
        {stream("/Subtype/Image/Width 8/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 6 0 R",
                std::string(16, 'p')),
         stream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", std::string(2, '\0'))}));
    // One image sample in the bottom row. The mask is 2 by 1 over 8 by 2, so its first sample,
    // which has to open here, covers four columns in both rows.
    const QUFixedQuad second = boxQuad(1, 0, 2, 1);
    const auto image = imageElement(doc.obj(5));
    image->setMatrix(QURealMatrix{8, 0, 0, 2, 0, 0});
    EXPECT_EQ(QDEImageSubQuad(image.get(), &second, &redFill), 1);
    EXPECT_EQ(decodedData(doc.obj(6)), std::string("\xFF\0", 2));
    // All eight samples under the opened mask sample are painted, not just the one that was asked
    // for. The other half stays, as its mask sample is still 0.
    EXPECT_EQ(decodedData(doc.obj(5)), "MMMMppppMMMMpppp");
}

/// The picture is a resource of the page, and part of its content.
TEST(ImageRedaction, LeavesNothingOfThePicture) {
    const QUFixed color[] = {0, QUFixedOne / 2, QUFixedOne};
    // In the second round the page draws the inline image, while the resource X still holds the
    // same bytes without being drawn. Those must not reach the saved file either.
    for (const char* operators : {"/X Do", "BI/W 6/H 1/BPC 8/CS/G/D[1 0] ID secret EI"}) {
        SCOPED_TRACE(operators);
        const TestDoc doc(
            onePage("100 0 0 100 0 0 cm " + std::string(operators), "/XObject<</X 5 0 R>>",
                    {stream("/Subtype/Image/Width 6/Height 1/ColorSpace/DeviceGray/Decode[1 0]", "secret")}));
        const PagePtr page = doc.page();
        const QDEImage image = QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0);
        // The image is 100 wide on the page with six samples, so the left half covers the first
        // three and leaves "ret" to look for.
        const QUFixedQuad half = boxQuad(0, 0, 50, 100);
        EXPECT_EQ(QDEImageSubQuad(image, &half, &redFill), 1);
        char samples[6];
        QDEImageGetData(image, 0, samples);
        EXPECT_EQ(std::string(samples, 6), "\xB2\xB2\xB2ret");

        QDEImageRedact(image, color);
        // The samples of an inline image are in the content stream itself, so it must be written
        // again before the file is saved.
        ASSERT_TRUE(QDPageSetQDEContent(page.get()));
        EXPECT_EQ(drawPage(doc).at(75, 50), Color{0x00FFFF});
        // Three bytes remain of the six, so the samples that were not painted are gone as well.
        EXPECT_EQ(QDEImageGetDataLen(image), 3);
        const TempFolder folder;
        const std::string saved = folder.file("saved.pdf");
        QDDocSave(doc, QDSaveFull, PathPtr(QUPathFromPlatformPath(saved.c_str())).get(), nullptr, nullptr, nullptr);
        // The qdf form unpacks the streams, so grep sees their bytes; it counts matching lines,
        // and 0 means that the rest of "secret" is nowhere in the file.
        EXPECT_EQ(run("qpdf --qdf --object-streams=disable " + saved + " - | grep -ac ret").output, "0\n");
    }
}

// ---- Hits ----

TEST(HitTests, FindPathsByTheirLinesAndAreas) {
    // A line is hit up to half its width plus 1 away: width 1 reaches 1.5, so 1.4 hits and 1.6
    // doesn't. The matrix scales the width too, from 1 to 10 in the fourth case. A fill closes its
    // outline and a stroke doesn't, so 0 50 misses the open side of the triangle. The curve peaks
    // at 75: 73 is too far below for the stroke but inside the area, and 5 73 is within the bounds
    // but outside the curve.
    const struct {
        const char* operators;
        double x, y;
        bool hits;
    } cases[] = {
        {"0 0 m 100 0 l S", 50, 1.4, true},
        {"0 0 m 100 0 l S", 50, 1.6, false},
        {"9 w 0 0 m 100 0 l S", 50, 5, true},
        {"10 0 0 10 0 0 cm 0 0 m 10 0 l S", 50, 5, true},
        {"10 10 m 10 10 l S", 11, 10, true},
        {"0 0 100 100 re f", 50, 50, true},
        {"0 0 100 100 re S", 50, 50, false},
        {"0 0 m 100 0 l 0 100 l f", 20, 20, true},
        {"0 0 m 100 0 l 0 100 l S", 0, 50, false},
        {"0 0 90 90 re 30 30 30 30 re f", 45, 45, true},
        {"0 0 90 90 re 30 30 30 30 re f*", 45, 45, false},
        {"0 0 90 90 re 30 30 30 30 re f*", 10, 45, true},
        {"0 0 m 0 100 100 100 100 0 c S", 50, 75.5, true},
        {"0 0 m 0 100 100 100 100 0 c S", 50, 73, false},
        {"0 0 m 0 100 100 100 100 0 c f", 50, 73, true},
        {"0 0 m 0 100 100 100 100 0 c f", 5, 73, false},
    };
    for (const auto& [operators, x, y, hits] : cases) {
        const auto path = parsePath(operators);
        EXPECT_EQ(QDEElementIsAtPoint(path.get(), {fixed(x), fixed(y)}), hits) << operators << " at " << x << " " << y;
    }
}

TEST(HitTests, FindElementsThatTouchARectangle) {
    // Left, top, right, bottom: the square from 40 to 60 both ways.
    const QUFixedRect rect = {fixed(40), fixed(60), fixed(60), fixed(40)};
    // Overlapping bounds are not enough. The bent line is already at about 79 when x is 40, and
    // the last curve is at 87.5 50 halfway, though its control points reach round the square.
    // Width counts: 4 wide at 62 comes down to 60 and touches, at 66 it ends at 64. The first
    // turned image has its nearest side along x + y = 125, while the square ends at 120.
    const std::pair<const char*, bool> cases[] = {
        {"0 0 m 100 100 l S", true},
        {"0 0 m 30 75 l 100 100 l S", false},
        {"45 45 5 5 re S", true},
        {"0 0 100 100 re f", true},
        {"0 0 100 100 re S", false},
        {"4 w 0 62 m 100 62 l S", true},
        {"4 w 0 66 m 100 66 l S", false},
        {"50 0 m 50 41 50 41 50 80 c S", true},
        {"0 0 m 100 0 100 100 100 100 c S", false},
        // An image that stands on its corner passes the rectangle by, or holds it.
        {"70 70 -70 70 125 0 cm BI/W 1/H 1/BPC 8/CS/G ID a EI", false},
        {"70 70 -70 70 50 -20 cm BI/W 1/H 1/BPC 8/CS/G ID a EI", true},
    };
    // Halving both the element and the rectangle must not change the answer, so each case is asked
    // twice. This includes the line widths, as the line at 62 would touch at 31 - 1 = 30.
    const QUFixedMatrix halved = {QUFixedOne / 2, 0, 0, QUFixedOne / 2, 0, 0};
    const QUFixedRect smaller = {fixed(20), fixed(30), fixed(30), fixed(20)};
    for (const auto& [operators, touches] : cases) {
        const TestDoc doc(onePage(operators));
        const auto content = QDEContentParse(doc.obj(4), nullObj);
        // A borrowed pointer that is good while content lives, so content has to stay in scope for
        // both checks.
        const QDEElement element = content->elements[0].get();
        EXPECT_EQ(QDEElementIsAtRect(element, &rect), touches) << operators;
        EXPECT_EQ(QDEElementIsAtRectWithMatrix(element, &halved, &smaller), touches) << operators;
    }
    // A group without elements has no area and touches nothing.
    EXPECT_FALSE(QDEElementIsAtRect(QDEObjNew<QDEGroupRec>().get(), &rect));
}

}  // namespace
}  // namespace nimbrel::test
