// Contents that are read and written back look and read as they did.
#include <nimbrel/content_forms.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/words.h>

#include "common/picture.h"
#include "common/sample_data.h"
#include "common/saved_copy.h"
#include "edit/form.h"
#include "edit/parse/parser.h"
#include "edit/write/content_writer.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

// Reads the content of the page into elements and hands it back without a change, so whatever
// differs afterwards comes from reading or writing. The set takes only the page and works on the
// content acquired before it, which is why the release has to come last.
void rewrite(const TestDoc& doc) {
    const PagePtr page = doc.page();
    QDPageAcquireQDEContent(page.get());
    EXPECT_TRUE(QDPageSetQDEContent(page.get()));
    QDPageReleaseQDEContent(page.get());
}

// Has Poppler draw the file at 72 dpi, so a pixel is a point. Without an output name pdftoppm
// writes the picture to its standard output, and that is what the tests compare. It serves as a
// second opinion beside drawPage, and it sees only what is in a file, so changes to an open
// document must be saved first.
std::string rendering(const std::string& path) { return run("pdftoppm -r 72 " + path).output; }

/// The words of the page, each with its place.
std::string wordsOf(const TestDoc& doc) {
    // The list below is acquired for page 0, the only page of these documents.
    const Owned<QDWordFinder, QDWordFinderDestroy> finder(QDDocCreateWordFinderUCS(doc, 0, 0, nullptr));
    int32_t count = 0;
    QDWordFinderAcquireWordList(finder.get(), 0, nullptr, nullptr, nullptr, &count);
    std::string text;
    for (int32_t i = 0; i < count; ++i) {
        const QDWord word = QDWordFinderGetNthWord(finder.get(), i);
        // The word tells its own length, and the string is cut by that rather than at a
        // terminator. Words on the test pages therefore have to stay shorter than this buffer.
        char bytes[100];
        QDWordGetString(word, bytes, sizeof bytes);
        QUFixedQuad quad;
        QDWordGetNthQuad(word, 0, &quad);
        // Places go in with one decimal, so the finer rounding of rewritten numbers seldom shows,
        // while a word that moves by a tenth of a point or more does.
        text += std::string(bytes, QDWordGetLength(word)) +
                formatted(" %.1f %.1f, ", QUFixedToFloat(quad.points[0].h), QUFixedToFloat(quad.points[0].v));
    }
    return text;
}

// In a document of onePage these become objects 5 to 8, in this order: the font, the group for the
// soft mask, the form Plain and the uncoloured tiling pattern. The references in the names below
// count on that, so new entries belong at the end, where the next one is object 9.
const Objects resources = {
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
    form("0 0 50 100 re f 50 0 50 100 re S", "/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>"),
    form("10 10 30 10 re B q 1 0 0 rg 10 20 30 10 re B Q 10 30 30 10 re B /Half gs 10 40 30 10 re B",
         "/BBox[0 0 100 100]/Resources<</ExtGState<</Half<</ca .5>>>>>>"),
    stream("/Type/Pattern/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 8 8]/XStep 8/YStep 8/Resources<<>>",
           "0 0 4 4 re f")};

const std::string names =
    "/Font<</F 5 0 R/Bad(font)>>/XObject<</Plain 7 0 R>>/Pattern<</Squares 8 0 R>>"
    "/ColorSpace<</Bad[/ICCBased 99 0 "
    "R]/Worse(space)/Uncoloured[/Pattern/DeviceRGB]/Spot[/Separation/Ink/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1"
    "/C0[1 1 1]/C1[0 0 1]>>]>>"
    "/ExtGState<</Bad(state)/Wide<</LW 9/LJ 1/D[[6 3]0]>>/Half<</ca .5/CA .5>>/Multiply<</BM/Multiply>>"
    "/Mask<</SMask<</S/Luminosity/G 6 0 R>>>>/NoMask<</SMask/None>>>>";

// Each page is drawn and its words are listed before anything is rewritten; then both are compared
// after each of two rounds. The second round reads what the writer made in the first, so the
// writer has to understand its own output too.
TEST(Rewriting, LeavesPagesAsTheyLook) {
    // Most cases show a mistake as a wrong colour, width or place. Selecting /Spot, for example,
    // sets tint 1, so the first square is blue and not the red set before, .5 scn makes the second
    // .5 .5 1, and DeviceRGB starts at black. With /Wide, 3 w and an empty dash after it win for
    // the first rectangle, while the second one is 9 wide and dashed, since /Wide comes after 5 w.
    const struct {
        const char *about, *content;
    } cases[] = {
        {"fields end with their level",
         "q 1 0 0 rg 0 0 1 RG 9 w [4 2] 0 d 1 j 10 10 30 30 re B Q 60 10 30 30 re B BT /F 20 Tf 10 60 Td 2 Tr (A) Tj "
         "ET"},
        {"a form inherits",
         "0 1 0 rg 0 0 1 RG 4 w /Plain Do q 1 0 0 RG 1 0 0 1 45 0 cm /Plain Do Q 8 w 1 0 0 1 0 45 cm /Plain Do"},
        {"operators override parameters, and the other way round",
         "/Wide gs 3 w [] 0 d 10 10 30 30 re S 5 w /Wide gs 60 10 30 30 re S"},
        {"parameters add up", "/Half gs 1 0 0 rg 0 0 60 60 re f /Multiply gs 0 1 0 rg 40 40 60 60 re f"},
        {"a mask stays in its place",
         "1 0 0 rg .5 0 0 .5 20 20 cm /Mask gs 2 0 0 2 -40 -40 cm 0 0 100 100 re f /NoMask gs 0 0 10 10 re f"},
        {"a mask ends within a text",
         "BT /F 40 Tf /Mask gs 5 10 Td (AAA) Tj /NoMask gs 0 40 Td (AAA) Tj /Half gs ( A) Tj ET"},
        {"lines start where the last did",
         "BT /F 10 Tf 12 TL 10 80 Td [-500(a)] TJ T* (b) Tj 0 -12 Td [(c)300(d)-300(e)] TJ "
         "T* (f) Tj (g) Tj 10 0 Td 2 Tc 50 Tz (hij) Tj 0 0 Td (K) Tj ET"},
        {"a text goes on behind a level within it",
         "BT /F 20 Tf 10 10 Td q 1 0 0 rg (A) Tj Q (B) Tj q 0 40 Td Q (C) Tj ET"},
        {"a space has a first colour",
         "1 0 0 rg /Spot cs 0 0 40 40 re f .5 scn 50 0 40 40 re f /DeviceRGB cs 0 50 40 40 re f"},
        {"a path is painted before it clips", "6 w 20 20 40 40 re W S 1 0 0 rg 0 0 100 100 re f"},
        {"clips add up and end",
         "q 10 10 50 50 re W n 1 0 0 rg q .7 .7 -.7 .7 50 0 cm 0 0 40 40 re W* n 0 0 90 90 re f Q 0 0 20 90 re f Q 90 "
         "0 10 90 re f"},
        {"text clips", "q BT /F 60 Tf 5 20 Td 7 Tr (AB) Tj ET 1 0 0 rg 0 0 60 100 re f Q 80 0 20 20 re f"},
        {"matrices keep their scale",
         ".00001 0 0 .00001 0 0 cm 1000000 1000000 5000000 5000000 re f 100000 0 0 100000 0 0 cm "
         "1 0 0 rg BT .01 0 0 .01 60 60 Tm /F 2000 Tf (A) Tj ET"},
        {"patterns have colours of their own",
         "/Uncoloured cs 1 0 0 /Squares scn 0 0 50 50 re f 0 0 1 /Squares scn 50 50 50 50 re f"},
        {"a missing pattern paints nothing",
         "/Uncoloured cs 1 0 0 /Squares scn 0 0 50 50 re f 0 0 1 /Missing scn 50 50 50 50 re f /Pattern cs 0 50 50 50 "
         "re f"},
        {"a text need not end", "1 0 0 rg BT /F 30 Tf 10 10 Td (A) Tj"},
        {"names are escaped", "/a#20b MP /a#2Fb <</c#20d(\\()>> BDC /Relative#43olorimetric ri 0 0 50 50 re f EMC"},
        {"inline images",
         "40 0 0 40 10 10 cm BI /W 2 /H 2 /BPC 8 /CS /G /D[1 0]/Decode[0 1] ID \001\200\300\377 EI "
         "1 0 0 rg 1 0 0 1 1 1 cm BI /W 8 /H 1 /IM true ID \252 EI"},
        {"damaged and missing resources",
         "/Bad gs BT /Bad 20 Tf 5 60 Td (a) Tj ET 1 0 0 rg /Worse cs 0 0 20 20 re f /Bad cs .5 scn 20 0 20 20 re f "
         "BI/W 1/H 1/BPC 8/CS/None ID a EI 0 0 1 rg 50 50 40 40 re f"},
        {"inline images that end early",
         "q 40 0 0 40 10 10 cm BI/W 2/H 4/BPC 8/CS/G/F/AHx ID 4080C0> EI Q q 40 0 0 40 10 50 cm BI/W 2/H 2/CS/G/F/AHx "
         "ID 40404040> EI Q 1 0 0 rg 60 10 30 30 re f"}};
    for (const auto& [about, content] : cases) {
        SCOPED_TRACE(about);
        const TestDoc doc(onePage(content, names, resources));
        const Picture before = drawPage(doc);
        const std::string words = wordsOf(doc);
        // A page that draws nothing would pass the comparisons below whatever the writer did, so
        // each case first has to differ clearly from a white picture.
        EXPECT_GT(before.differences(Bytes(before.pixels.size(), 0xFF)), 100u);
        for (int round = 0; round < 2; ++round) {
            rewrite(doc);
            // Both rounds are held against the picture from before the first, so small shifts
            // cannot add up from round to round unnoticed.
            EXPECT_EQ(drawPage(doc).differences(before.pixels, 2), 0u);
            // The picture alone would not tell if text had lost its codes or its order while
            // looking the same.
            EXPECT_EQ(wordsOf(doc), words);
        }
    }
}

// The data must come through byte for byte, still in its filters. An image of 80 by 80 at 8 bits
// has 6400 bytes. In the second case the hex 81 40 is a run of 257 - 129 = 128 bytes of 40, and 50
// such runs make 6400 again.
TEST(Rewriting, KeepsTheDataOfInlineImages) {
    const std::pair<std::string, std::string> cases[] = {{"", randomBytes(80 * 80)},
                                                         {"/F[/AHx/RL]/DP[null null]", repeated("8140", 50) + ">"}};
    for (const auto& [filter, data] : cases) {
        // Without a filter the random bytes may hold the letters EI anywhere, so a reader has to
        // find the end from the size of the image and not by looking for the operator.
        const std::string image = "BI/W 80/H 80/BPC 8/CS/G" + filter + " ID " + data + "\nEI";
        const TestDoc doc(onePage("q 80 0 0 80 0 0 cm " + image + " Q"));
        for (int round = 0; round < 2; ++round) {
            rewrite(doc);
            // The stream is fetched from the page anew in each round, as rewriting may have put
            // another one there. The search takes in ID and EI, so bytes added or lost at either
            // end of the data fail as well.
            EXPECT_NE(dataOf(get(doc.obj(3), atom::Contents)).find("ID " + data + "\nEI"), std::string::npos);
        }
    }
}

// The pattern has twelve entries, 1 2 3 4 5 1 2 3 4 5 1 2. It has to survive a level with scaled
// text in it and still hold for the second line, until the third one sets a pattern of a single
// entry.
TEST(Rewriting, KeepsLongDashPatterns) {
    std::string pattern = "[";
    for (int i = 0; i < 12; ++i) pattern += formatted("%d ", 1 + i % 5);
    const TestDoc doc(onePage(pattern + "] 0 d 0 10 m 99 10 l S q 2 0 0 2 0 0 cm BT/F 20 Tf 5 20 Td(A)Tj ET Q "
                                        "0 80 m 99 80 l S [3] 0 d 0 90 m 99 90 l S",
                              "/Font<</F 5 0 R>>", {resources[0]}));
    const std::string before = rendering(doc.file().path());
    for (int round = 0; round < 2; ++round) {
        rewrite(doc);
        // The copy is a temporary that lives to the end of this statement, so its file is there
        // while it is drawn. Comparing within EXPECT_TRUE keeps two whole pictures out of the
        // message of a failure, which shows the content instead.
        EXPECT_TRUE(rendering(SavedCopy(doc).path()) == before) << dataOf(get(doc.obj(3), atom::Contents));
    }
}

/// Presentations may draw in units of less than a ten-thousandth of a point.
TEST(Rewriting, KeepsLinesAndTextInTinyUnits) {
    // Makes the same page in units of any size: a matrix shrinks the units to points, and lengths
    // marked with # grow by the same factor. At 12500 the matrix has .00008, which five decimals
    // hold exactly, and at 1 the page is in plain points.
    const auto pageIn = [](int unitsPerPoint) {
        const std::string content =
            "#6 w #9 #9 m #90 #9 l S [#12 #8] #5 d #4 w #9 #20 m #90 #20 l S /Wide gs #9 #30 m #90 #30 l S [] 0 d "
            "BT/F #10 Tf #9 #40 Td #5 Tc #25 TL(abc)Tj 0 Tc T* #9 Tw(a b)Tj #6 Ts(c)Tj 1 Tr #5 w(d)Tj ET /Form Do";
        std::string scaled = formatted("%.5f 0 0 %.5f 0 0 cm ", 1.0 / unitsPerPoint, 1.0 / unitsPerPoint);
        std::string wide = "/ExtGState<</Wide<</LW #7/D[[#9 #6]0]>>>>/Font<</F 5 0 R>>/XObject<</Form 6 0 R>>";
        // Puts a scaled number in place of each # and the digits behind it; #90 at 12500 becomes
        // 1125000. Numbers without a mark stay, as for modes and levels of dashes. The loop ends
        // because what it puts in has no mark.
        const auto scale = [&](std::string text) {
            for (size_t mark; (mark = text.find('#')) != text.npos;) {
                size_t length = 0;
                const int points = std::stoi(text.substr(mark + 1), &length);
                text.replace(mark, length + 1, std::to_string(points * unitsPerPoint));
            }
            return text;
        };
        const std::string square = form(scale("#50 #60 #30 #30 re f"), scale("/BBox[#0 #0 #70 #99]/Resources<<>>"));
        return onePage(scaled + scale(content), scale(wide), {resources[0], square});
    };
    // Six points are 75000 of these units, more than the 32767 that the whole part of a fixed
    // number can hold. Widths, sizes and places must therefore get through reading and writing
    // without passing through fixed numbers.
    const TestDoc doc(pageIn(12500));
    const Picture wanted = drawPage(TestDoc(pageIn(1)));
    EXPECT_EQ(drawPage(doc).differences(wanted.pixels, 8), 0u);

    const PagePtr page = doc.page();
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    const QDEElement line = QDEContentGetElem(content, 0);
    QDEGraphicState state;
    QDEElementGetGState(line, &state, sizeof state);
    // Hosts see the width of 75000 units as the largest whole fixed number.
    EXPECT_EQ(state.lineWidth, 32767 * QUFixedOne);
    // Only the miter limit changes, which a single straight line never shows. The capped width
    // goes back with it and must not be taken for a new one, or the line would be 32767 / 12500 =
    // 2.6 points wide instead of 6.
    state.miterLimit = 20 * QUFixedOne;
    QDEElementSetGState(line, &state, sizeof state);

    // The form is drawn last, so it is the last element. The cast to a reference throws if it is
    // anything else.
    auto& square = dynamic_cast<QDEFormRec&>(*QDEContentGetElem(content, QDEContentGetNumElems(content) - 1));
    const auto offThePage = QDEObjNew<QDEPathRec>();
    // This lies 30000 / 12500 = 2.4 points left of the page. It changes the content of the form,
    // so that the form has to be written too, but nothing in the picture.
    offThePage->add(QDERect, std::array{-30000.0F, 0.0F, 9.0F, 9.0F});
    offThePage->paintOp = QDEPathFill;
    const Ref<QDEContentRec> inside = square.obtainContent();
    inside->elements.push_back(offThePage);
    QDEFormSetContent(&square, inside.get());
    EXPECT_TRUE(QDPageSetQDEContent(page.get()));
    QDPageReleaseQDEContent(page.get());
    EXPECT_EQ(drawPage(doc).differences(wanted.pixels, 8), 0u) << dataOf(get(doc.obj(3), atom::Contents));
}

/// Viewers differ in whether letters clip that a hidden layer shows.
TEST(Rewriting, ClipsToLettersOutsideOfTheLayersThatFollowThem) {
    // Mode 7 adds the O to the clip when the text ends, so the red square shows only inside the
    // letter. The layer between them is off and draws nothing. If the letter were written within
    // its marked content, a viewer could skip the clip with the layer and paint the whole page
    // red.
    const TestDoc doc(
        onePage("BT /F 90 Tf 7 Tr 10 10 Td (O) Tj ET /OC /Hidden BDC 0 0 50 50 re f EMC 1 0 0 rg 0 0 100 "
                "100 re f",
                "/Font<</F 5 0 R>>/Properties<</Hidden 6 0 R>>", {resources[0], "<</Type/OCG/Name(Hidden)>>"},
                "/MediaBox[0 0 100 100]", "/OCProperties<</OCGs[6 0 R]/D<</OFF[6 0 R]>>>>"));
    const std::string before = rendering(doc.file().path());
    rewrite(doc);
    EXPECT_TRUE(rendering(SavedCopy(doc).path()) == before) << dataOf(get(doc.obj(3), atom::Contents));
}

/// A clip may hold containers and groups, and they may have clips themselves.
TEST(Rewriting, ClipsToAndWithinContainersAndGroups) {
    // The paths keep their default state, so they fill with black.
    const auto rectangle = [](float x, float y, float width, float height) {
        auto path = QDEObjNew<QDEPathRec>();
        path->add(QDERect, std::array{x, y, width, height});
        path->paintOp = QDEPathFill;
        return path;
    };
    // Puts one element into a new content and gives that to the holder, which it returns so that
    // calls can nest. Groups and containers may take their content in different ways, so the
    // branch is chosen at compile time by whether the type has setContent.
    const auto holding = [](auto holder, Ref<QDEElementRec> element) {
        auto content = QDEObjNew<QDEContentRec>();
        content->elements.push_back(std::move(element));
        if constexpr (requires { holder->setContent(content); })
            holder->setContent(content);
        else
            holder->content = content;
        return holder;
    };
    const auto clipOf = [](Ref<QDEElementRec> element) {
        auto clip = QDEObjNew<QDEClipRec>();
        clip->elements.push_back(std::move(element));
        return clip;
    };
    const TestDoc doc(onePage(""));
    const PagePtr page = doc.page();
    auto shape = rectangle(0, 0, 100, 100);
    // The path that clips sits inside a container here, and inside a group for the outermost clip
    // below. The writer has to look through both to find the shape.
    shape->clip = clipOf(holding(QDEObjNew<QDEContainerRec>("A"_atom), rectangle(0, 0, 80, 80)));
    auto group = holding(QDEObjNew<QDEGroupRec>(), shape);
    group->clip = clipOf(rectangle(20, 0, 80, 100));
    auto container = holding(QDEObjNew<QDEContainerRec>("B"_atom), group);
    container->clip = clipOf(holding(QDEObjNew<QDEGroupRec>(), rectangle(0, 20, 100, 80)));
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    QDEContentAddElem(content, -1, container.get());
    // This square has no clip. It lies where the clips of the other elements would remove it, so
    // it shows that they end with the elements they belong to.
    QDEContentAddElem(content, 0, rectangle(0, 0, 10, 10).get());
    EXPECT_TRUE(QDPageSetQDEContent(page.get()));
    QDPageReleaseQDEContent(page.get());

    const Picture picture = drawPage(doc);
    // The three clips leave x from 20 to 80 and y from 20 to 80. The group cuts off (10, 50), the
    // container (50, 10), and the innermost clip both (90, 50) and (50, 90), so each white point
    // fails if one clip is lost.
    for (const auto& [x, y, color] :
         {std::tuple{50, 50, black}, {10, 50, white}, {50, 10, white}, {90, 50, white}, {50, 90, white}, {5, 5, black}})
        EXPECT_EQ(picture.at(x, y), color) << x << ' ' << y;
}

// The form is drawn twice but gets one name and one entry in the new resources, which still refers
// to object 7.
TEST(Rewriting, MakesAFormWithTheGivenEntries) {
    const TestDoc doc(onePage("/Plain Do /Plain Do", names, resources));
    const auto content = QDEContentParse(doc.obj(4), get(doc.obj(3), atom::Resources));
    // The rectangle is given as left, top, right, bottom, so 0 2 1 0 is written as the BBox 0 0 1
    // 2. The matrix counts because its flag is set.
    const QDEContentAttrs attributes = {.flags = QDEContentHasFormMatrix,
                                        .formBBox = {0, 2 * QUFixedOne, QUFixedOne, 0},
                                        .formMatrix = {QUFixedOne, 0, 0, QUFixedOne, 0, 5 * QUFixedOne}};
    // Predictor 1 is the default and means no prediction, and the dictionary expected below has no
    // DecodeParms for it.
    QDEFilterArray filter = {1, {{.decodeParms = doc.parse("<</Predictor 1>>"), .name = atom::FlateDecode}}};
    QabObj stream, formResources;
    QDEContentToQabObj(content.get(), QDEWriteForForm, &attributes, sizeof attributes, doc.objects(), &filter, &stream,
                       &formResources);
    EXPECT_EQ(dataOf(stream), "/Fm0 Do\n/Fm0 Do\n");
    // The length depends on how well the data was compressed, so it is taken out before the text
    // of the dictionary is compared.
    QabDictRemove(stream, atom::Length);
    EXPECT_EQ(textOf(QabStreamDict(stream)), "<</Subtype/Form/BBox[0 0 1 2]/Matrix[1 0 0 1 0 5]/Filter/FlateDecode>>");
    EXPECT_EQ(textOf(formResources), "<</ProcSet[/PDF/Text/ImageB/ImageC/ImageI]/XObject<</Fm0 7 0 R>>>>");
    EXPECT_RAISES(QUErrBadParameter,
                  QDEContentToQabObj(nullptr, 0, nullptr, 0, doc.objects(), nullptr, &stream, &formResources));
}

// Flatness and rendering intent scarcely change a picture, so the rewritten content is parsed
// again and the states are compared. The first element has the values from within the level, and
// the two behind it must have left them there.
TEST(Rewriting, EndsFieldsThatHardlyShow) {
    const TestDoc doc(onePage("q /Perceptual ri 9 i 0 0 9 9 re S Q 0 0 9 9 re f /Sh sh",
                              "/Shading<</Sh<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 1 1]>>>>"));
    rewrite(doc);
    const auto content = QDEContentParse(get(doc.obj(3), atom::Contents), get(doc.obj(3), atom::Resources));
    const auto stateOf = [&](size_t index) { return dynamic_cast<PaintedElement&>(*content->elements[index]).gstate; };
    EXPECT_EQ(stateOf(0)->flatness, 9 * QUFixedOne);
    EXPECT_EQ(stateOf(1)->flatness, 0);
    EXPECT_NE(stateOf(2)->renderIntent, "Perceptual"_atom);
}

/// The state that a form is drawn in is not its own to set, and what it does set must not reach its later elements.
TEST(Rewriting, LeavesToFormsWhatTheyInherit) {
    const char* const contents[] = {
        "10 10 30 10 re B q 1 0 0 rg 1 w 10 25 30 10 re B Q 10 40 30 10 re B q /Half gs 10 55 30 10 re B Q 10 70 30 10 "
        "re B",
        "BT /F 20 Tf 10 10 Td (ab) Tj 1 0 0 rg (c) Tj 0 40 Td 0 Tr 0 Tc (abc) Tj ET BT /F 20 Tf 10 80 Td (abc) Tj ET",
        "q .5 0 0 .5 0 0 cm BT /F 60 Tf 10 20 Td 1 Tr (ab) Tj 1 w 0 80 Td (c) Tj ET Q BT /F 1 Tf 40 0 0 40 5 60 Tm (a) "
        "Tj ET",
        "q 0 0 0 rg 0 G 10 10 20 20 re B Q q BT 7 Tr /F 60 Tf 10 30 Td (A) Tj ET 0 0 100 100 re f Q BT /F 20 Tf 60 60 "
        "Td (a) Tj ET"};
    for (const char* content : contents) {
        SCOPED_TRACE(content);
        Objects objects = resources;
        objects.push_back(form(content, "/BBox[0 0 100 100]/Resources<<" + names + ">>"));
        const TestDoc doc(
            onePage("0 1 0 rg 0 0 1 RG 3 w [5 2] 0 d 2 Tr 3 Tc /Form Do", "/XObject<</Form 9 0 R>>", objects));
        const Picture before = drawPage(doc);

        // The form is parsed and written on its own, so nothing tells the writer which values the
        // page will pass on. What a level changed can be restored only by ending a level, not by
        // setting a value that looks like the default.
        const auto parsed = QDEContentParse(doc.obj(9), get(doc.obj(9), atom::Resources));
        const auto [stream, newResources, standIns] = QDEContentWrite(*parsed, QDEWriteForForm, nullptr, doc.objects());
        QabDictPut(stream, atom::BBox, doc.parse("[0 0 100 100]"));
        QabDictPut(stream, atom::Resources, newResources);
        // The new stream takes the name of the old one in the resources of the page, so the same
        // /Form Do draws it.
        QabDictPut(get(get(doc.obj(3), atom::Resources), atom::XObject), "Form"_atom, stream);
        // The form was exchanged in the dictionaries and not through the page, so the page has to
        // be told before it is drawn again.
        QDPageNotifyContentsDidChange(doc.page().get());
        EXPECT_EQ(drawPage(doc).differences(before.pixels, 2), 0u);
    }
}

/// A form may show text in the font of whoever draws it, and so may the forms in it.
TEST(Rewriting, KeepsTheFontThatFormsInherit) {
    // There is no Tf in this text, so font, size, leading, spacing and scale come from the page.
    // With its leading of 25 the (c) stands at height 50, and the inner form, moved down by 50,
    // has its lines at 25 and 0.
    const char* const text = "BT 5 75 Td (ab) Tj T* (c) Tj ET";
    const TestDoc doc(onePage("q BT /F 20 Tf 25 TL 3 Tc 80 Tz ET /Outer Do Q BT /F 40 Tf 50 10 Td (B) Tj ET",
                              "/Font<</F 5 0 R>>/XObject<</Outer 6 0 R>>",
                              {resources[0],
                               form(text + std::string(" q 1 0 0 1 0 -50 cm /Inner Do Q"),
                                    "/BBox[0 0 100 100]/Resources<</XObject<</Inner 7 0 R>>>>"),
                               form(text, "/BBox[0 0 100 100]/Resources<<>>")}));
    const Picture before = drawPage(doc);
    rewrite(doc);
    EXPECT_EQ(drawPage(doc).differences(before.pixels, 2), 0u);

    // Setting the content of the outer form makes the forms be written as well, not just the page
    // around them. Neither form has a font in its resources, so the writer has to leave the text
    // without one of its own.
    const PagePtr page = doc.page();
    const QDEForm outer = QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0);
    const auto inside = Ref<QDEContentRec>::adopt(static_cast<QDEContentRec*>(QDEFormGetContent(outer)));
    QDEFormSetContent(outer, inside.get());
    EXPECT_TRUE(QDPageSetQDEContent(page.get()));
    QDPageReleaseQDEContent(page.get());
    EXPECT_EQ(drawPage(doc).differences(before.pixels, 2), 0u);
}

/// The BBox of a form stays until a host adds something beside it.
TEST(Rewriting, KeepsHiddenWhatAFormCutsOff) {
    const TestDoc doc(
        onePage("/Form Do", "/XObject<</Form 5 0 R>>",
                {form("/Glow sh 1 0 0 rg 0 0 100 50 re f /A BMC 0 0 1 rg 0 0 20 90 re f q 0 0 40 40 re W n "
                      "0 0 90 20 re f Q EMC 0 1 0 rg 10 10 50.3 9 re f",
                      "/BBox[10 10 60.3 60]/Resources<</Shading<</Glow<</ShadingType 3/ColorSpace"
                      "/DeviceGray/Coords[40 40 5 40 40 9]/Extend[true true]"
                      "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[.9]/C1[.5]>>>>>>>>")}));
    // The BBox hides much of the form: the red rectangle runs on to 100 and the glow extends
    // without end. All of it has to stay hidden when the BBox grows further down.
    const Picture before = drawPage(doc);
    const PagePtr page = doc.page();
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    const QDEForm form = QDEContentGetElem(content, 0);
    const auto inside = Ref<QDEContentRec>::adopt(static_cast<QDEContentRec*>(QDEFormGetContent(form)));
    // The green rectangle ends at 10 + 50.3 = 60.3, the very edge of the BBox, so rounding must
    // not make it seem to stick out and earn it a clip.
    EXPECT_EQ(QDEElementGetClip(QDEContentGetElem(inside.get(), 3)), nullptr) << "it fits exactly";
    // Writes the form and then the page, and allows no difference at all from the first picture.
    const auto setContent = [&] {
        QDEFormSetContent(form, inside.get());
        EXPECT_TRUE(QDPageSetQDEContent(page.get()));
        EXPECT_EQ(drawPage(doc).differences(before.pixels), 0u);
    };
    setContent();
    EXPECT_EQ(textOf(get(doc.obj(5), atom::BBox)), "[10 10 60.3 60]");

    // White on the white page changes nothing by itself, so a difference can only come from
    // something that the larger BBox uncovers.
    const auto white = QDEObjNew<QDEPathRec>();
    white->add(QDERect, std::array{95.0F, 95.0F, 5.0F, 5.0F});
    white->paintOp = QDEPathFill;
    GState state = *defaultGState();
    state.fillColor.value.components[0] = QUFixedOne;
    state.setFlags = QDEFillColorSet;
    white->gstate = QDEGStateIntern(state);
    inside->elements.push_back(white);
    setContent();
    // The old BBox, joined with the new square from 95 to 100, gives 10 10 100 100.
    EXPECT_EQ(textOf(get(doc.obj(5), atom::BBox)), "[10 10 100 100]");
    QDPageReleaseQDEContent(page.get());
}

}  // namespace
}  // namespace nimbrel::test
