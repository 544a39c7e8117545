// Whole pages with transparency and patterns: against Ghostscript (pdftoppm gets knockout groups and some masks wrong),
// and in a window against the same draw in memory.
#include <nimbrel/drawing.h>

#include "common/document_fixture.h"

namespace nimbrel::test {
namespace {

struct Scene {
    std::string name;
    std::string contents;
    std::string resources;
    Objects extra;  ///< numbered from 5

    // GoogleTest finds this by argument-dependent lookup and then shows the scene's name in
    // messages instead of its raw bytes.
    friend void PrintTo(const Scene& scene, std::ostream* out) { *out << scene.name; }
};

// Resource entries without the enclosing brackets, ready to be spliced into a dictionary. An
// ExtGState entry is already among them, so text joined to them must not bring another.
const std::string half = "/ExtGState<</Half<</ca .5/CA .5>>/Multiply<</BM/Multiply>>>>";
// The bands cover 0 to 30 and 50 to 75 of the height, so what is painted over them meets two
// colours and bare paper.
const std::string stripes = "1 .8 .2 rg 0 0 100 30 re f .2 .5 .9 rg 0 50 100 25 re f ";

std::string group(std::string_view entries, std::string_view contents, std::string_view resources = "") {
    return stream("/Subtype/Form/Resources<<" + half + std::string(resources) + ">>" + std::string(entries), contents);
}

// Sixteen strips, 5 wide and 6 apart, each cross both bands and the paper with their own blend
// mode. The graphics state dictionary is opened in the initializer, filled in the loop and closed
// after it.
Scene blendModes() {
    Scene scene{"BlendModes", stripes + ".8 .3 .4 rg ", "/ExtGState<<"};
    int x = 0;
    for (const char* mode :
         {"Normal", "Multiply", "Screen", "Overlay", "Darken", "Lighten", "ColorDodge", "ColorBurn", "HardLight",
          "SoftLight", "Difference", "Exclusion", "Hue", "Saturation", "Color", "Luminosity"}) {
        scene.resources += formatted("/%s<</BM/%s/ca .8>>", mode, mode);
        scene.contents += formatted("/%s gs %d 5 5 90 re f ", mode, x);
        x += 6;
    }
    scene.resources += ">>";
    return scene;
}

// Half applies to the group as a whole, while its two rectangles use Multiply inside it. They
// overlap from (35, 20) to (60, 60), where a knockout group differs from a plain one; whether the
// bands take part in the Multiply tells an isolated group from the others. The outer clip also
// cuts the group's box at a height of 85.
Scene groupScene(const std::string& name, const std::string& entries) {
    return {name,
            stripes + "5 5 85 80 re W n /Half gs /G Do",
            half + "/XObject<</G 5 0 R>>",
            {group("/BBox[10 10 90 90]" + entries,
                   "/Multiply gs .9 .2 .5 rg 0 0 60 60 re f .3 .8 .6 rg 35 20 60 50 re f")}};
}

// Object 5 is the mask and object 6 a red square for paintings that call /G Do. As luminosity the
// mask gives .75 in its gray part, .5 where half-transparent white lies on black, and .5 + .5 *
// .75 = .875 where they overlap; as alpha the first and last are 1. The mask's box leaves the
// outer parts of the page to the backdrop.
Scene maskScene(const std::string& name, const std::string& entries, const std::string& painting) {
    return {name,
            stripes + "/Mask gs " + painting,
            "/XObject<</G 6 0 R>>/ExtGState<</Mask<</SMask<</G 5 0 R" + entries + ">>>>>>",
            {group("/BBox[20 20 70 80]/Group<</S/Transparency/CS/DeviceGray>>",
                   ".75 g 0 0 45 60 re f /Half gs 1 g 35 40 25 60 re f"),
             group("/BBox[0 0 100 100]/Group<</S/Transparency>>", "1 0 0 rg 10 10 80 80 re f")}};
}

/// What a mask hides knocks out what lies below it all the same.
Scene maskInKnockoutGroup() {
    // The paper is painted, since some releases of the witness knock out nothing on a bare page.
    return {"MaskInAKnockoutGroup",
            "1 g 0 0 100 100 re f " + stripes + "/G Do",
            "/XObject<</G 5 0 R>>",
            {stream("/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency/K true>>/Resources<</ExtGState<<"
                    "/Mask<</SMask<</S/Luminosity/G 6 0 R>>>>>>/Font<</F<</Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>",
                    "1 0 0 rg 5 5 90 90 re f /Mask gs 0 0 1 rg 10 10 80 25 re f BT/F 90 Tf 10 35 Td(II)Tj ET"),
             group("/BBox[20 0 70 100]/Group<</S/Transparency/CS/DeviceGray>>", ".75 g 45 0 25 100 re f")}};
}

Scene patternScene(const std::string& name, const std::string& entries, const std::string& painting) {
    // U is a pattern space over RGB, which an uncoloured pattern needs to receive its colour from
    // scn. The group gets these entries too, because it looks names up in its own resources.
    const std::string resources = "/Pattern<</P 5 0 R>>/ColorSpace<</U[/Pattern/DeviceRGB]>>";
    // The match is on exact text, so the entries have to write PaintType with a single space. An
    // uncoloured cell may not set colours itself.
    const bool isColored = entries.find("/PaintType 1") != std::string::npos;
    return {name,
            stripes + painting,
            half + resources + "/XObject<</G 6 0 R>>",
            {stream("/PatternType 1/TilingType 1/Resources<<>>/BBox[5 5 25 25]" + entries,
                    isColored ? "1 0 0 rg 0 0 15 30 re f 0 .6 0 rg 15 15 10 10 re f" : "0 0 15 30 re 15 15 10 10 re f"),
             group("/BBox[13 17 90 90]/Group<</S/Transparency/I true>>", "/Pattern cs /P scn 0 0 100 100 re f",
                   resources)}};
}

std::vector<Scene> scenes() {
    const std::string fill = "1 0 0 rg 10 10 80 80 re f";
    // Both one-bit samples are 0, which paints in an image mask, so the current pattern fills the
    // whole square from 10 to 90.
    const std::string stencil = "80 0 0 80 10 10 cm BI /IM true /W 2 /H 1 /F/AHx ID 00> EI";
    // A linear function from 1 down to 0, so a mask value of .75 becomes .25 and hidden parts show
    // fully.
    const std::string invert = "/TR<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>";
    const std::string tiled = "/Pattern cs /P scn 10 10 78 80 re f";
    // The steps exceed the cell's box of 20 by 20, which leaves gaps between the tiles; steps of
    // 20 make them meet.
    const std::string colored = "/PaintType 1/XStep 25/YStep 30";
    const std::string small = "/PaintType 1/XStep 20/YStep 20/Matrix[.5 0 0 .5 0 0]";
    return {
        blendModes(),
        groupScene("PlainGroup", "/Group<</S/Transparency>>"),
        groupScene("IsolatedGroup", "/Group<</S/Transparency/I true>>"),
        groupScene("KnockoutGroup", "/Group<</S/Transparency/K true>>"),
        groupScene("IsolatedKnockoutGroup", "/Group<</S/Transparency/I true/K true>>"),
        groupScene("RotatedGroup", "/Group<</S/Transparency>>/Matrix[.6 .4 -.4 .6 40 0]"),
        maskInKnockoutGroup(),
        maskScene("LuminosityMask", "/S/Luminosity", fill),
        maskScene("LuminosityMaskWithLightBackdrop", "/S/Luminosity/BC[.6]", fill),
        maskScene("InvertedMaskOverAGroup", "/S/Luminosity" + invert, "/G Do"),
        maskScene("AlphaMask", "/S/Alpha", fill),
        patternScene("FewTiles", colored, tiled),
        patternScene("ManyTiles", small, tiled),
        patternScene("ManyTranslucentTiles", small, "/Half gs " + tiled),
        patternScene("RotatedTiles", colored + "/Matrix[.48 .36 -.36 .48 7 3]", tiled),
        patternScene("FlippedTiles", "/PaintType 1/XStep 20/YStep 20/Matrix[.5 0 0 -.5 0 100]", tiled),
        patternScene("TilesInAGroup", small, "/Half gs /G Do"),
        patternScene("TilesThroughAStencil", colored, "/Pattern cs /P scn " + stencil),
        patternScene("UncoloredTiles", "/PaintType 2/XStep 20/YStep 20/Matrix[.5 0 0 .5 0 0]",
                     "/U cs 0 0 1 /P scn 10 10 80 80 re f"),
    };
}

constexpr int32_t scale = 3;
constexpr int32_t side = 100 * scale;
constexpr int32_t stride = 3 * side;

/// Rows of red, green and blue bytes, the top row first.
using Picture = std::string;

Picture drawnByUs(const TestDoc& doc) {
    Picture picture(stride * side, '\xFF');
    // The page is 100 units wide and high, and this matrix makes each unit 3 pixels.
    const QUFixedMatrix matrix{scale * QUFixedOne, 0, 0, scale * QUFixedOne, 0, 0};
    QDPageDrawContentsToMemory(doc.page().get(), &matrix, nullptr, 24, picture.data(), side, side, stride, nullptr,
                               nullptr);
    return picture;
}

Picture drawnByWitness(const TestDoc& doc) {
    // 72 * 3 dots per inch make 3 pixels of each point, the scale of our own picture. The picture
    // comes through standard output, so -q is needed to keep messages out of it.
    return pixelsFrom(formatted("gs -q -sDEVICE=ppmraw -r%d -o - '%s'", 72 * scale, doc.file().path().c_str()),
                      stride * side);
}

// char may be signed, and without the cast a byte of 0xFF would then read as -1.
int sample(const Picture& picture, int32_t offset) { return uint8_t(picture[size_t(offset)]); }

/// Renderers disagree on the pixels of an edge, so only samples in the middle of a flat area are compared.
bool isFlatAround(const Picture& picture, int32_t offset, int32_t reach) {
    // Steps of 3 bytes stay within one colour component. Nothing checks the bounds, so the caller
    // has to keep more than reach rows away from the top and bottom.
    for (int32_t dy = -reach; dy <= reach; ++dy)
        for (int32_t dx = -reach; dx <= reach; ++dx)
            if (sample(picture, offset + dy * stride + dx * 3) != sample(picture, offset)) return false;
    return true;
}

class Pages : public testing::TestWithParam<Scene> {};

TEST_P(Pages, LookAsInAnotherRenderer) {
    constexpr int32_t reach = 2;
    constexpr int tolerance = 4;
    const TestDoc doc(onePage(GetParam().contents, GetParam().resources, GetParam().extra));
    const Picture ours = drawnByUs(doc);
    const Picture expected = drawnByWitness(doc);

    int32_t compared = 0;
    // 7 shares no factor with 3 or with the stride of 900, so the samples go through all three
    // components and shift their columns from row to row. Rows 3 to 296 give 37,800 samples.
    for (int32_t offset = (reach + 1) * stride; offset < (side - reach - 1) * stride; offset += 7) {
        // Flatness is judged in the witness alone, so a shape that we put in the wrong place still
        // counts as a difference.
        if (!isFlatAround(expected, offset, reach)) continue;
        ++compared;
        ASSERT_NEAR(sample(ours, offset), sample(expected, offset), tolerance)
            << "column " << offset % stride / 3 << ", row " << offset / stride;
    }
    // Without this a witness picture with hardly a flat area would pass with almost nothing
    // compared.
    EXPECT_GT(compared, 10000);
}

// The scene names become part of the test names, so they have to be unique and consist of letters,
// digits or underscores.
INSTANTIATE_TEST_SUITE_P(Transparency, Pages, testing::ValuesIn(scenes()),
                         [](const auto& scene) { return scene.param.name; });

/// Draws on a bitmap context, with and without a clip box, outside of which the bitmap must keep its gray.
void expectWindowEqualsMemory(const Objects& objects) {
    const TestDoc doc(objects);
    const PagePtr page = doc.page();
    // Window rows count downwards, so y is flipped: height 0 maps to 300 and height 100 to 0.
    const QUFixedMatrix downwards{scale * QUFixedOne, 0, 0, -scale * QUFixedOne, 0, side * QUFixedOne};
    constexpr char gray = '\x60';

    Picture memory(stride * side, '\xFF');
    QDPageDrawContentsToMemory(page.get(), &downwards, nullptr, QDDepthBGR24, memory.data(), side, side, stride,
                               nullptr, nullptr);

    // The first clip is the whole bitmap. The second cuts each side by a different amount, so a
    // mix-up of sides or directions shows.
    for (const QUDeviceRect clip : {QUDeviceRect{0, 0, side, side}, QUDeviceRect{33, 18, side - 9, side - 45}}) {
        Picture window(stride * side, gray);
        Picture expected = window;
        for (int32_t y = clip.top; y < clip.bottom; ++y) {
            const int32_t count = 3 * (clip.right - clip.left);
            // Inside the clip the window starts as white as the memory picture; outside both sides
            // keep the gray, so a stray pixel counts as a difference.
            window.replace(y * stride + 3 * clip.left, count, count, '\xFF');
            // In memory, row 0 comes last.
            expected.replace(y * stride + 3 * clip.left, count, memory, (side - 1 - y) * stride + 3 * clip.left, count);
        }
        // The context draws into window, which is declared first and therefore outlives it.
        const Owned<QUDeviceContext, QUDeviceContextDelete> context(
            QUBitmapContextCreate(window.data(), side, side, stride, 72, &clip));
        QDPageDrawContentsToWindow(page.get(), nullptr, context.get(), false, &downwards, nullptr, nullptr, nullptr);

        int32_t differences = 0;
        // This counts bytes, so one wrong pixel can add up to three.
        for (int32_t offset = 0; offset < stride * side; ++offset) differences += window[offset] != expected[offset];
        // A curve that the clip box cuts is flattened at other points, which moves a few pixels of its edge.
        EXPECT_LE(differences, clip.left == 0 ? 0 : 200) << "with a clip from column " << clip.left;
    }
}

TEST_P(Pages, LookInAWindowAsInMemory) {
    expectWindowEqualsMemory(onePage(GetParam().contents, GetParam().resources, GetParam().extra));
}

// Without any transparency the page still mixes a gradient clipped by a curve, a dashed line, a
// skewed image, a tiling pattern and text, and each has to come out the same on both ways of
// drawing.
TEST(OpaquePage, LooksInAWindowAsInMemory) {
    expectWindowEqualsMemory(
        onePage("q 5 5 m 150 0 90 120 8 90 c W n /S sh Q 4 w 1 J [6 5]0 d 0 .5 0 RG 10 80 m 50 10 l 95 70 l S "
                "q 30 8 -8 30 55 50 cm BI/W 2/H 1/BPC 8/CS/RGB/F/AHx ID FF0000 0040FF> EI Q "
                "/Pattern cs /P scn 5 5 40 40 re f 0 g BT/F 20 Tf 20 30 Td(Window)Tj ET",
                "/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>/Pattern<</P 5 0 R>>"
                "/Shading<</S<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 100 100]"
                "/Function<</FunctionType 2/Domain[0 1]/C0[1 1 0]/C1[0 1 1]/N 1>>>>>>",
                {stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 8 8]/XStep 8/YStep 8/Resources<<>>",
                        "1 0 1 rg 1 1 4 4 re f")}));
}

}  // namespace
}  // namespace nimbrel::test
