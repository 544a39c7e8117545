// What an optimizing save does to pages, form fonts and images.
#include <nimbrel/content_elements.h>
#include <nimbrel/content_pages.h>

#include "common/picture.h"
#include "common/sample_data.h"
#include "filters/dct.h"
#include "filters/flate.h"
#include "save_fixture.h"

namespace nimbrel::test {
namespace {

// Builds small PDF files in memory, saves each over its own file with QDSaveOptimize, and checks
// what the save has done. The tests query the document while it is still open: the names left in
// XObject, the content text, the Filter or Width of an image. Where pixels matter, a picture drawn
// before the save is compared with one drawn after it, so that order must stay. Objects handed to
// onePage are numbered from 5, hence the references to 5 0 R and up.
constexpr uint16_t optimized = QDSaveFull | QDSaveLinearized | QDSaveOptimize;

QabObj xobjectsOf(const TestDoc& doc, int32_t page = 0) {
    return get(get(doc.page(page)->object, atom::Resources), atom::XObject);
}

// Joins the keys with nothing between them, so "AC" means two entries; this reads clearly only
// while names are single letters.
std::string namesOf(QabObj dict) {
    std::string names;
    for (const DictPair& entry : pairsOf(dict)) names += atomName(entry.key);
    return names;
}

std::string contentsOf(const TestDoc& doc) {
    std::string text;
    for (const QabObj stream : listOf(get(doc.page()->object, atom::Contents)))
        text += asText(openStream(stream)->readAll());
    return text;
}

// The form in object 8 draws /B without Resources of its own, so the name may come from the page.
// Reached through a pattern or an annotation, it therefore keeps all three entries. The last case
// keeps them too, as cm takes six operands and gets three. In the second case A is found inside
// marked content, and only B goes.
TEST(OptimizingSave, RemovesOnlyXObjectsThatNothingDraws) {
    const struct {
        std::string contents, resources, page, kept;
    } cases[] = {
        {"/A Do", "", "", "A"},
        {"/Tag BMC /A Do EMC /C Do", "", "", "AC"},
        {"/A Do", "/Pattern<</P 8 0 R>>", "", "ABC"},
        {"/A Do", "", "/Annots[<</AP<</N 8 0 R>>>>]", "ABC"},
        {"/A Do 1 2 3 cm", "", "", "ABC"},
    };
    for (const auto& [contents, resources, page, kept] : cases) {
        const TestDoc doc(onePage(contents, "/XObject<</A 5 0 R/B 6 0 R/C 7 0 R>>" + resources,
                                  {image("aa"), image("bb"), form("n", "/Resources<<>>"), form("/B Do", "")},
                                  "/MediaBox[0 0 9 9]" + page));
        save(doc, "", QDSaveFull | QDSaveOptimize);
        EXPECT_EQ(namesOf(xobjectsOf(doc)), kept) << contents << resources << page;
    }
}

// Both pages refer to one dictionary, object 5. Removing names there for page 0, which draws A,
// would take B from page 1. Each page must therefore end up with its own set, and C, which neither
// draws, goes from both.
TEST(OptimizingSave, PagesThatShareXObjectsEachKeepTheirOwn) {
    const TestDoc doc({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
                       "<</Type/Page/Parent 2 0 R/Resources<</XObject 5 0 R>>/Contents 6 0 R>>",
                       "<</Type/Page/Parent 2 0 R/Resources<</XObject 5 0 R>>/Contents 7 0 R>>",
                       "<</A 8 0 R/B 9 0 R/C 10 0 R>>", stream("", "/A Do"), stream("", "/B Do"), image("aa"),
                       image("bb"), form("n", "/Resources<<>>")});
    save(doc, "", optimized);
    EXPECT_EQ(namesOf(xobjectsOf(doc, 0)), "A");
    EXPECT_EQ(namesOf(xobjectsOf(doc, 1)), "B");
}

TEST(OptimizingSave, LeavesAPageWhoseContentAHostHolds) {
    const TestDoc doc(onePage("/A Do", "/XObject<</A 5 0 R/B 6 0 R>>", {image("aa"), form("n", "/Resources<<>>")}));
    const PagePtr page = doc.page();
    // The held content is now empty while the stream still says /A Do. The edit is not set back,
    // so the save must neither write it nor judge from it which names are in use.
    QDEContentRemoveElem(QDPageAcquireQDEContent(page.get()), 0);
    save(doc, "", QDSaveFull | QDSaveOptimize);
    EXPECT_EQ(namesOf(xobjectsOf(doc)), "AB");
    EXPECT_EQ(contentsOf(doc), "/A Do");
    QDPageReleaseQDEContent(page.get());
}

TEST(OptimizingSave, MovesLongPathsToTheOrigin) {
    const std::string start = "50.5 20.25 m 60.75 20.25 l 60.75 30.5 l 50.5 30.5 l ";
    // Two points more than the bare rectangle make this path long enough. Its first point becomes
    // the translation and the others count from there: 60.75 - 50.5 = 10.25 and 30.5 - 20.25 =
    // 10.25 give the third point.
    const TestDoc longPath(onePage(start + "50.5 25 l 55 25 l f"));
    const Picture before = drawPage(longPath);
    save(longPath, "", QDSaveFull | QDSaveOptimize);
    EXPECT_TRUE(contains(contentsOf(longPath), "1 0 0 1 50.5 20.25 cm")) << contentsOf(longPath);
    EXPECT_TRUE(contains(contentsOf(longPath), "10.25 10.25 l")) << contentsOf(longPath);
    EXPECT_EQ(drawPage(longPath).differences(before.pixels, 1), 0u);

    const TestDoc shortPath(onePage(start + "f"));
    save(shortPath, "", QDSaveFull | QDSaveOptimize);
    EXPECT_TRUE(contentsOf(shortPath).starts_with(start));
}

// A font is taken out when its name has a subset prefix, the rest is a standard name such as
// Arial, and Flags is 32 (nonsymbolic) rather than 4 (symbolic). Each of the other three cases
// breaks one of these conditions and must come through unchanged.
TEST(OptimizingSave, TakesStandardFontsOutOfForms) {
    const struct {
        const char *name, *savedName;
        int flags;
    } cases[] = {{"ABCDEF+Arial", "Arial", 32},
                 {"ABCDEF+Arial", "ABCDEF+Arial", 4},
                 {"ABCDEF+Garamond", "ABCDEF+Garamond", 32},
                 {"Arial", "Arial", 32}};
    for (const auto& [name, savedName, flags] : cases) {
        const TestDoc doc(
            onePage("", "",
                    {formatted("<</Type/Font/BaseFont/%s/FontDescriptor 6 0 R>>", name),
                     formatted("<</FontName/%s/Flags %d/FontFile2 7 0 R>>", name, flags), stream("", "program")},
                    "/MediaBox[0 0 9 9]", "/AcroForm<</DR<</Font<</F 5 0 R>>>>>>"));
        save(doc, "", QDSaveFull | QDSaveOptimize);
        EXPECT_EQ(getName(doc.obj(5), atom::BaseFont), atomOf(savedName));
        EXPECT_EQ(getName(doc.obj(6), atom::FontName), atomOf(savedName));
        // The embedded program goes exactly when the name changes: plain Arial keeps both,
        // although it is a standard font.
        EXPECT_EQ(has(doc.obj(6), atom::FontFile2), std::string_view(name) == savedName) << name << flags;
    }
}

/// An image of so many bytes of noise for each pixel.
std::string noise(int width, int height, int channels, std::string_view entries, unsigned alphabet = 256) {
    // Each sample is one byte, so 60 by 50 pixels with 4 channels give 12,000 bytes. An alphabet
    // of 1 leaves a single byte value, which turns the noise into a flat picture.
    return stream(formatted("/Subtype/Image/Width %d/Height %d", width, height) + std::string(entries),
                  randomBytes(size_t(width) * height * channels, alphabet));
}

/// Rows of 64 bits that an image codec foresees from the row above, while Flate finds nothing that repeats.
std::string automaton(int height) {
    std::string rows;
    // The start must not be 0, because a row of zeros would yield nothing but zeros.
    for (uint64_t row = 0x9E3779B97F4A7C15; height > 0; --height) {
        for (int shift = 56; shift >= 0; shift -= 8) rows += char(row >> shift);
        // Each new bit is the left neighbour above XOR (the bit above OR its right neighbour), and
        // the rotations join the ends. A row with only bit 0 set becomes one with bits 63, 1 and
        // 0.
        row = std::rotr(row, 1) ^ (row | std::rotl(row, 1));
    }
    return rows;
}

// A colour key or a palette needs exact samples, so these images stay lossless. "too few rows" has
// 3,000 bytes where RGB needs 60 * 50 * 3 = 9,000. Of the bilevel images, 64 rows make 512 bytes
// and are recoded, while 20 rows make 160 and are not. "longer as JPEG" is flat, which suits Flate
// best.
TEST(OptimizingSave, RecodesImagesWithoutDamage) {
    constexpr const char* grey = "/BitsPerComponent 8/ColorSpace/DeviceGray";
    constexpr const char* rgb = "/BitsPerComponent 8/ColorSpace/DeviceRGB";
    const auto bilevel = [](int height, std::string_view entries) {
        return stream(formatted("/Subtype/Image/Width 64/Height %d/BitsPerComponent 1/ColorSpace/DeviceGray", height) +
                          std::string(entries),
                      automaton(height));
    };
    const struct {
        const char* what;
        std::string image;
        QUAtom filter, filterWithJpeg;
        bool isLossless;
    } cases[] = {
        {"short", noise(8, 8, 1, grey), atom::FlateDecode, atom::FlateDecode, true},
        {"grey", noise(60, 50, 1, grey), atom::JPXDecode, atom::DCTDecode, false},
        {"rgb", noise(60, 50, 3, rgb), atom::JPXDecode, atom::DCTDecode, false},
        {"cmyk", noise(60, 50, 4, "/BitsPerComponent 8/ColorSpace/DeviceCMYK"), atom::DCTDecode, atom::DCTDecode,
         false},
        {"colour key", noise(60, 50, 1, std::string(grey) + "/Mask[7 7]"), atom::FlateDecode, atom::FlateDecode, true},
        {"Decode", noise(60, 50, 1, std::string(grey) + "/Decode[1 0]"), atom::FlateDecode, atom::DCTDecode, false},
        {"palette", noise(60, 50, 1, "/BitsPerComponent 8/ColorSpace[/Indexed/DeviceGray 1<00FF>]"), atom::FlateDecode,
         atom::FlateDecode, true},
        {"too few rows", noise(60, 50, 1, "/BitsPerComponent 8/ColorSpace/DeviceRGB"), atom::FlateDecode,
         atom::FlateDecode, true},
        {"bilevel", bilevel(64, ""), atom::JBIG2Decode, atom::JBIG2Decode, true},
        {"inverted", bilevel(64, "/Decode[1 0]"), atom::JBIG2Decode, atom::JBIG2Decode, true},
        {"small bilevel", bilevel(20, ""), atom::FlateDecode, atom::FlateDecode, true},
        {"longer as JPEG", noise(60, 50, 4, "/BitsPerComponent 8/ColorSpace/DeviceCMYK", /*alphabet=*/1),
         atom::FlateDecode, atom::FlateDecode, true},
    };
    for (const auto& [what, picture, filter, filterWithJpeg, isLossless] : cases) {
        for (const bool jpeg : {false, true}) {
            SCOPED_TRACE(what);
            const std::string file =
                buildPdf(onePage("90 0 0 90 5 5 cm /A Do", "/XObject<</A 5 0 R>>", {picture}), "/Root 1 0 R", "1.3");
            const TestDoc doc(file, Repair::Refused);
            const Picture before = drawPage(doc);
            // Cross-reference streams need PDF 1.5 themselves, so without classic tables they
            // would hide the version that the image's filter asks for.
            save(doc, "", optimized | (jpeg ? QDSavePreferJpeg : 0),
                 QDSaveOptionClassicTables | QDSaveOptionCompressStreams);
            const QUAtom expected = jpeg ? filterWithJpeg : filter;
            const QabObj saved = get(xobjectsOf(doc), atom::A);
            const QUAtom found = getName(saved, atom::Filter).value_or(0);
            EXPECT_EQ(atomName(found), atomName(expected));
            if (isLossless) {
                EXPECT_EQ(drawPage(doc).differences(before.pixels), 0u);
            }
            EXPECT_TRUE(passesCheck(doc.file().path()));
            // The header starts with the five characters %PDF-, and the version takes the next
            // three. JPXDecode raises it to 1.5 and JBIG2Decode to 1.4; the other filters leave it
            // at 1.3.
            const std::string version = readFile(doc.file().path()).substr(5, 3);
            EXPECT_EQ(version, found == atom::JPXDecode ? "1.5" : found == atom::JBIG2Decode ? "1.4" : "1.3");
        }
    }
}

TEST(OptimizingSave, LeavesAloneWhatTheLastOneHasMade) {
    constexpr const char* grey = "/BitsPerComponent 8/ColorSpace/DeviceGray";
    const Objects images = {
        noise(60, 50, 1, grey), noise(60, 50, 4, "/BitsPerComponent 8/ColorSpace/DeviceCMYK"), noise(300, 200, 1, grey),
        noise(40, 40, 3, "/BitsPerComponent 8/ColorSpace/DeviceRGB"),
        stream("/Subtype/Image/Width 64/Height 64/BitsPerComponent 1/ColorSpace/DeviceGray", automaton(64))};
    for (const int jpeg : {0, int(QDSavePreferJpeg)}) {
        const TestDoc doc(
            onePage("q 50 0 0 50 0 0 cm /A Do Q q 50 0 0 50 50 0 cm /B Do Q q 50 0 0 50 0 50 cm /C Do Q "
                    "q 20 0 0 20 50 50 cm /D Do Q q 20 0 0 20 70 70 cm /E Do Q",
                    "/XObject<</A 5 0 R/B 6 0 R/C 7 0 R/D 8 0 R/E 9 0 R>>", images));
        save(doc, "", optimized | jpeg);
        const Picture first = drawPage(doc);
        const size_t size = readFile(doc.file().path()).size();
        // Another lossy pass would change the pixels again, so three further saves must leave the
        // picture identical and the file no longer than the first did.
        for (int i = 0; i < 3; ++i) save(doc, "", optimized | jpeg);
        EXPECT_EQ(drawPage(doc).differences(first.pixels), 0u) << jpeg;
        EXPECT_LE(readFile(doc.file().path()).size(), size) << jpeg;

        // Without JPEG, the lower quality must make the file at least 500 bytes shorter; with
        // JPEG, the file only must not grow.
        QDDocParams worse{.flags = QDDocParamQuality, .quality = 5};
        QDDocSetDocParams(doc, &worse);
        save(doc, "", optimized | jpeg);
        EXPECT_LE(readFile(doc.file().path()).size(), size - (jpeg ? 0 : 500));
    }
}

TEST(OptimizingSave, KeepsJpegImagesAsGoodAsTheHostHasSaid) {
    const TestDoc doc(onePage("90 0 0 90 5 5 cm /A Do", "/XObject<</A 5 0 R>>",
                              {noise(300, 200, 1, "/BitsPerComponent 8/ColorSpace/DeviceGray")}));
    const QDDocParams good{.flags = QDDocParamQuality, .quality = 90};
    // The first save codes the image at this quality, so it must be set beforehand. The second
    // must not code the image again.
    QDDocSetDocParams(doc, &good);
    save(doc, "", optimized | QDSavePreferJpeg);
    const Picture first = drawPage(doc);
    save(doc, "", optimized | QDSavePreferJpeg);
    EXPECT_EQ(drawPage(doc).differences(first.pixels), 0u);
}

TEST(OptimizingSave, RecodesJpeg2000BehindAnotherFilter) {
    const auto withImage = [](const std::string& image) {
        return onePage("90 0 0 90 5 5 cm /A Do", "/XObject<</A 5 0 R>>", {image});
    };
    const TestDoc plain(withImage(noise(60, 50, 1, "/BitsPerComponent 8/ColorSpace/DeviceGray")));
    save(plain, "", optimized);
    std::string hex;
    for (const uint8_t byte : openStream(get(xobjectsOf(plain), atom::A), QabOpenRaw)->readAll())
        hex += formatted("%02X", byte);
    // The filters undo hexadecimal first, up to the closing >, and then JPEG 2000. The coded image
    // carries its own depth, so BitsPerComponent can be left out.
    const TestDoc doc(withImage(stream(
        "/Subtype/Image/Width 60/Height 50/ColorSpace/DeviceGray/Filter[/ASCIIHexDecode/JPXDecode]", hex + ">")));
    save(doc, "", optimized | QDSavePreferJpeg);
    EXPECT_EQ(getName(get(xobjectsOf(doc), atom::A), atom::Filter), atom::DCTDecode);
}

TEST(OptimizingSave, LeavesAnImageThatItCannotRead) {
    const std::string data = fromHex(unreadableJbig2);
    const TestDoc doc(onePage("90 0 0 90 5 5 cm /A Do", "/XObject<</A 5 0 R>>",
                              {stream("/Subtype/Image/Width 8/Height 2/BitsPerComponent 1/ColorSpace/DeviceGray"
                                      "/Filter/JBIG2Decode",
                                      data)}));
    save(doc, "", optimized);
    EXPECT_EQ(asText(openStream(get(xobjectsOf(doc), atom::A), QabOpenRaw)->readAll()), data);
}

TEST(OptimizingSave, LeavesAnImageThatHoldsFarMoreThanItsFile) {
    const auto blank = [](int side) {
        // Rows get no padding, so side must be a multiple of 8. A side of 30,000 gives 112,500,000
        // bytes of zeros and one of 2,000 gives 500,000. Only the smaller image is recoded, so the
        // limit lies between them.
        return stream(
            formatted("/Subtype/Image/Width %d/Height %d/BitsPerComponent 1/ColorSpace/DeviceGray/Filter/FlateDecode",
                      side, side),
            drain(QUFilterOpenFlateEncode(sourceOf(std::string(size_t(side) * side / 8, '\0')))));
    };
    const TestDoc doc(
        onePage("90 0 0 90 5 5 cm /A Do /B Do", "/XObject<</A 5 0 R/B 6 0 R>>", {blank(30'000), blank(2'000)}));
    save(doc, "", optimized);
    EXPECT_EQ(getName(get(xobjectsOf(doc), atom::A), atom::Filter), atom::FlateDecode);
    EXPECT_EQ(getName(get(xobjectsOf(doc), atom::B), atom::Filter), atom::JBIG2Decode);
}

// The expected sizes come to 120 pixels per inch, rounded down: 37.5 / 72 * 120 = 62.5 gives 62,
// and 25 points give 41. A use 300 points wide would need 500 pixels, more than there are, so the
// image stays whole.
TEST(OptimizingSave, ReducesImagesToTheirLargestUse) {
    constexpr const char* grey = "/BitsPerComponent 8/ColorSpace/DeviceGray";
    const std::string picture = noise(300, 200, 1, grey);
    // The larger use can be a second draw of A, a twin B with the same bytes, a form C that draws
    // A, or an image D with A as its soft mask. UserUnit 8 makes 37.5 points count as 300.
    const struct {
        std::string contents, resources;
        int32_t width, height;
        const char* page = "";
    } cases[] = {
        {"q 37.5 0 0 25 0 0 cm /A Do Q", "/A 5 0 R", 62, 41},
        {"q 9 0 0 6 0 0 cm /A Do Q", "/A 5 0 R", 15, 10},
        {"q 37.5 0 0 25 0 0 cm /A Do Q 300 0 0 200 0 0 cm /A Do", "/A 5 0 R", 300, 200},
        {"q 37.5 0 0 25 0 0 cm /A Do Q 300 0 0 200 0 0 cm /B Do", "/A 5 0 R/B 6 0 R", 300, 200},
        {"q 37.5 0 0 25 0 0 cm /A Do Q /C Do", "/A 5 0 R/C 7 0 R", 300, 200},
        {"q 37.5 0 0 25 0 0 cm /A Do Q 300 0 0 200 0 0 cm /D Do", "/A 5 0 R/D 8 0 R", 300, 200},
        {"q 37.5 0 0 25 0 0 cm /A Do Q", "/A 5 0 R", 300, 200, "/UserUnit 8"},
    };
    for (const auto& [contents, resources, width, height, page] : cases) {
        const TestDoc doc(onePage(
            contents, "/XObject<<" + resources + ">>",
            {picture, picture, form("300 0 0 200 0 0 cm /A Do", "/BBox[0 0 300 200]/Resources<</XObject<</A 5 0 R>>>>"),
             noise(2, 1, 1, std::string(grey) + "/SMask 5 0 R")},
            std::string("/MediaBox[0 0 600 600]") + page));
        save(doc, "", optimized);
        const QabObj saved = get(xobjectsOf(doc), atom::A);
        EXPECT_EQ(getInt(saved, atom::Width), width) << contents;
        EXPECT_EQ(getInt(saved, atom::Height), height) << contents;
        EXPECT_TRUE(passesCheck(doc.file().path()));
    }
}

TEST(OptimizingSave, KeepsTheDetailOfAReducedPicture) {
    // Each block covers four pixels of the page, and one in so many is black.
    const struct {
        int width, height, block;
        unsigned rarity;
        const char* place;
    } cases[] = {{800, 384, 32, 2, "50 0 0 24 10 10"}, {1600, 1504, 16, 32, "200 0 0 188 10 10"}};
    for (const auto& [width, height, block, rarity, place] : cases) {
        SCOPED_TRACE(width);
        // Works from left to right: 800 / 32 * 384 / 32 = 25 * 12 = 300 blocks. Both sides must be
        // multiples of block.
        const std::string blocks = randomBytes(width / block * height / block, rarity);
        std::string pixels;
        // All pixels of a block read the same byte: i / width / block is its row and i % width /
        // block its column.
        for (int i = 0; i < width * height; ++i)
            pixels += blocks[i / width / block * (width / block) + i % width / block] ? '\xFF' : '\0';
        const std::string jpeg = drain(QUFilterOpenDCTEncode(sourceOf(pixels), {width, height, 1, 90}));
        const TestDoc doc(
            onePage(formatted("%s cm /A Do", place), "/XObject<</A 5 0 R>>",
                    {stream(formatted("/Subtype/Image/Width %d/Height %d/BitsPerComponent 8/ColorSpace/DeviceGray"
                                      "/Filter/DCTDecode",
                                      width, height),
                            jpeg)},
                    "/MediaBox[0 0 220 220]"));
        const Picture before = drawPage(doc);
        const QDDocParams quality{.flags = QDDocParamQuality, .quality = 50};
        QDDocSetDocParams(doc, &quality);
        save(doc, "", optimized);
        EXPECT_LE(getInt(get(xobjectsOf(doc), atom::A), atom::Width), width / 4);
        // Reducing and lossy coding both shift the grey levels a little, hence the 40; a block
        // lost between black and white differs by far more.
        EXPECT_EQ(drawPage(doc).differences(before.pixels, 40), 0u);
    }
}

}  // namespace
}  // namespace nimbrel::test
