// What contents become when they are parsed into elements.
#include "edit/parse/parser.h"
#include <nimbrel/content_forms.h>
#include <nimbrel/content_layout.h>
#include <nimbrel/preferences.h>
#include "edit/write/content_writer.h"

#include "common/document_fixture.h"
#include "common/sample_data.h"
#include "common/small_bounds.h"
#include "edit/form.h"
#include "edit/images/image.h"
#include "edit/resources/ext_gstate.h"
#include "edit/shading.h"
#include "objects/marks.h"

namespace nimbrel::test {
namespace {

// The references here go by number: objects 1 to 4 come before the extras, the page being 3 and
// its contents 4, so the first entry of extraObjects is 5. In font F, code 97 is "a" with a width
// of 500 and "b" has 600, which the expected string positions are computed from.
constexpr std::string_view resources =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 97/Widths[500 600]>>"
    "/T3<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/CharProcs<</a 9 0 R>>>>>>"
    "/ExtGState<</Half<</ca .5>>/Wide<</LW 7/D[[3 1]2]/Font[5 0 R 9]>>>>"
    "/ColorSpace<</Spot[/Separation/Ink/DeviceGray<<>>]/Tinted[/Pattern/DeviceRGB]/Gray/DeviceGray"
    "/Many[/DeviceN[/a/b/c/d/e/f/g/h/i]/DeviceGray<<>>]/DefaultRGB[/CalRGB<<>>]>>"
    "/Pattern<</Tiles<</PaintType 2>>>>/Properties<</Layer<</Type/OCG>>>>"
    "/XObject<</Form 6 0 R/Image 7 0 R/Stencil 8 0 R>>/Shading<</Sh<</ShadingType 2/ColorSpace/DeviceRGB>>>>";

// The order fixes the object numbers that the resources use: 5 is a font, 6 the form, 7 the image,
// 8 the stencil and 9 the Type 3 glyph. Inserting an entry anywhere but at the end shifts the
// later ones and breaks those references.
const Objects extraObjects = {
    "<</Type/Font/Subtype/Type1/BaseFont/Courier>>",
    stream("/Type/XObject/Subtype/Form/BBox[0 0 100 50]/Matrix[2 0 0 2 0 0]", "0 0 m 9 9 l S"),
    stream("/Type/XObject/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", "x"),
    stream("/Type/XObject/Subtype/Image/Width 1/Height 1/ImageMask true", "x"),
    stream("", "0 0 d0 BT /F 1 Tf (a) Tj ET /Half gs /Image Do"),
};

/// A page and its elements.
struct ParsedPage {
    explicit ParsedPage(std::string_view content) : doc(onePage(content, resources, extraObjects)) {
        parsed = QDEContentParse(get(doc.obj(3), atom::Contents), get(doc.obj(3), atom::Resources));
    }

    template <class T>
    T& element(size_t index = 0) const {
        // The cast is to a reference, so an element of another type throws std::bad_cast and fails
        // the test, where a pointer cast would yield null.
        return dynamic_cast<T&>(*parsed->elements[index]);
    }
    const GState& state(size_t index = 0) const { return *element<PaintedElement>(index).gstate; }

    // Declared before the parsed content, so that it is constructed first and destroyed last.
    TestDoc doc;
    Ref<QDEContentRec> parsed;
};

// Declared ahead because the two overloads call each other: a container is described through its
// content, and content through its elements.
std::string describe(const QDEContentRec& content);

/// A letter for its kind, and what it shows or holds.
std::string describe(QDEElementRec& element) {
    std::string text;
    if (const auto* path = as<QDEPathRec>(&element)) {
        // The number is the raw paint operation. In the cases below, 1 is a stroke, 2 a fill, and
        // 5 comes from b*, which fills by the even-odd rule and strokes.
        text = "P" + std::to_string(path->paintOp);
    } else if (const auto* shown = as<QDETextRec>(&element)) {
        // Each run gets its own parentheses, so "(a)(b)" is one element with two runs while "(a)
        // (b)" is two elements. A text without runs gives an empty string.
        for (const auto& run : shown->runs) text += "(" + std::string(asText(run->codes)) + ")";
    } else if (const auto* container = as<QDEContainerRec>(&element)) {
        text = std::string(atomName(container->tag)) + "<" + describe(*container->content()) + ">";
    } else if (const auto* unknown = as<UnknownOperator>(&element)) {
        text = "?" + std::string(atomName(unknown->name));
    } else {
        constexpr std::pair<QDEType, const char*> letters[] = {{QDETypeImage, "I"},
                                                               {QDETypeForm, "F"},
                                                               {QDETypeShading, "S"},
                                                               {QDETypePlace, "."},
                                                               {QDETypeBeginContainer, "<"}};
        // A type that is not in the table leaves the text empty.
        for (const auto& [type, letter] : letters)
            if (element.type == type) text = letter;
    }
    // The suffix counts the elements of the clip, not their kinds: a path clipped by two
    // rectangles reads "P1[2]". An element without a clip has no suffix.
    if (element.clip) text += "[" + std::to_string(element.clip->elements.size()) + "]";
    return text;
}

std::string describe(const QDEContentRec& content) {
    std::string text;
    // The separator depends on the text so far, so an empty description at the end still leaves a
    // trailing space. TakeNewContents relies on that to see a text without runs.
    for (const auto& element : content.elements) text += (text.empty() ? "" : " ") + describe(*element);
    return text;
}

TEST(ContentParser, MakesElements) {
    // Much here is tolerated rather than refused: names absent from the resources, a Q or EMC too
    // many, and painting without a path add no element. A BMC that is never closed stays as a
    // plain "<" with its contents beside it instead of inside. In the last case "a" is drawn in
    // mode 7, which only clips, so it shows up solely in the "[1]" of the later path.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"0 0 1 1 re f 0 0 m 5 5 l s f 1 1 m b* 1 1 m n", "P2 P1 P5"},
        {"/Image Do /Form Do /Stencil Do /Nowhere Do /Sh sh", "I F I S"},
        {"/Nowhere gs/Nowhere cs/Nowhere sh/Tinted cs/Nowhere scn 0 0 m f BT/Nowhere 9 Tf(a)Tj ET", "P2 (a)"},
        {"BI/W 2/H 1/BPC 8/CS/G ID ab EI q Q Q 1 2 foo", "I ?foo"},
        // A clip starts behind the painting of its own path, and ends with its level.
        {"q 0 0 9 9 re W f 0 0 9 9 re W* n 0 0 m S Q 0 0 m S W n 0 0 m S", "P2 P1[2] P1 P1"},
        {"0 0 9 9 re W n 0 0 8 8 re W n 0 0 m S 0 0 9 9 re W n 0 0 m S", "P1[2] P1[2]"},
        {"/A BMC 0 0 m S /B<</X 1>>BDC EMC EMC EMC /C MP /C/Layer DP /D BMC 0 0 m S", "A<P1 B<>> . . < P1"},
        // What a draw passes over is no obstacle here.
        {"1 2 Td T*(a)Tj(a)' BMC 0 0 m S EMC 1 MP", "<P1> ."},
        // Whatever comes between strings parts the text.
        {"BT/F 9 Tf(a)Tj/Span<</MCID 0>>BDC(b)Tj EMC[(a)9(b)]TJ()Tj 0 0 m S(a)' ET BT ET",
         "(a) Span<(b)> (a)(b) P1 (a)"},
        {"BT[9]TJ/F 9 Tf(a)Tj q 0 0 9 9 re W n(b)Tj Q(a)Tj ET(b)Tj BT(a)Tj", "(a) (b)[1] (a) (b) (a)"},
        {"BT/F 9 Tf(a)Tj(b)]TJ(c)Tj ET", "(a)(c)"},
        // All that a text object adds to the clip is one element of it, from the end on.
        {"BT/F 9 Tf 7 Tr(a)Tj/Span BMC 5 Tr(b)Tj EMC ET 0 0 m S", "Span<(b)> P1[1]"},
    };
    for (const auto& [content, expected] : cases) EXPECT_EQ(describe(*ParsedPage(content).parsed), expected) << content;
}

TEST(ContentParser, FailsWhereAPageCannotBeUnderstood) {
    // Unlike unknown names, these stop the whole parse with an error. Showing text with no Tf at
    // all is one of them, although MakesElements accepts a Tf whose font name is not found.
    const std::pair<std::string_view, QUErrorCode> cases[] = {
        {"1 2 3 cm", error::TooFewOperands},
        {"(x) 0 m", error::WrongOperandType},
        {"BT(a)Tj ET", error::WrongOperandType},
        {"BT/F 9 Tf TJ ET", error::TooFewOperands},
        {"3 0 d", error::BadDash},
    };
    for (const auto& [content, code] : cases) EXPECT_RAISES(code, ParsedPage{content}) << content;
}

TEST(ContentParser, JoinsTextsIfAsked) {
    // By the expected result, neither ET BT nor q alone parts the text, so the first three strings
    // form one element. The Q and the cm that follow each start a new one.
    const std::string_view content = "BT/F 9 Tf(a)Tj ET BT(b)Tj ET q BT(a)Tj ET Q BT(b)Tj ET 1 0 0 1 9 9 cm BT(a)Tj ET";
    QDSetPreference(QDPrefMergeText, 1);
    // The preference outlives this test unless it is put back, and the other tests expect "(a)
    // (b)" for separate text objects.
    const ScopeExit restore([] { QDSetPreference(QDPrefMergeText, 0); });
    EXPECT_EQ(describe(*ParsedPage(content).parsed), "(a)(b)(a) (b) (a)");
}

TEST(ContentParser, FollowsColours) {
    const auto colour = [](std::string_view content) {
        // The path appended here is what carries the fill colour, since the colour operators make
        // no element of their own.
        const ParsedPage page(std::string(content) + " 0 0 m f");
        const QDEColorSpec& fill = page.state().fillColor;
        const auto& space = dynamic_cast<QDEColorSpaceRec&>(*fill.space);
        std::string text(atomName(space.family));
        const size_t count = valueOr(0, [&] { return componentCount(space.object, nullObj); });
        // For Pattern the count is not used. Three components are shown because the space beneath
        // Tinted is DeviceRGB.
        for (const QUFixed value : componentsOf(fill).first(space.family == atom::Pattern ? 3 : count))
            text += formatted(" %g", toFloat(value));
        return text + (fill.value.pattern ? " patterned" : "");
    };
    EXPECT_EQ(colour(""), "DeviceGray 0");
    // Components outside 0 to 1 are clamped: -1 becomes 0 and 2 becomes 1.
    EXPECT_EQ(colour("-1 .5 2 rg"), "DeviceRGB 0 0.5 1");
    // Choosing a space resets the colour to the initial one of that space and drops the earlier
    // red. That is black for CMYK and Gray, and full tint, 1, for Separation.
    EXPECT_EQ(colour("1 0 0 rg /DeviceCMYK cs"), "DeviceCMYK 0 0 0 1");
    EXPECT_EQ(colour("1 0 0 rg /Gray cs"), "DeviceGray 0");
    EXPECT_EQ(colour("/Spot cs"), "Separation 1");
    // With fewer operands than components, the operands fill the last places: .5 and .25 become
    // the eighth and ninth of nine, and the seven before them are 0.
    EXPECT_EQ(colour("/Many cs .5 .25 scn"), "DeviceN 0 0 0 0 0 0 0 0.5 0.25");
    EXPECT_EQ(colour("/Tinted cs 1 0 1 /Tiles scn"), "Pattern 1 0 1 patterned");
}

TEST(ContentParser, FollowsTheGraphicsState) {
    const ParsedPage page("q 3 w /Half gs 2 0 0 2 0 0 cm /Wide gs 0 0 m S 1 J 5 w 0 0 m S Q 0 0 m S");
    // The LW of Wide replaces the 3 set by w, because the later operator wins. The 2 0 0 2 matrix
    // does not scale the width here; it is kept in the path's realMatrix.
    EXPECT_EQ(page.state(0).lineWidth, 7);
    EXPECT_EQ(page.state(0).dash.count, 2);
    // Wide has no ca, so the .5 from Half must still be there: a second gs adds to the extended
    // state instead of replacing it.
    EXPECT_EQ(getNumber(dynamic_cast<Wrapper&>(*page.state(0).extGState).object, atom::ca), 0.5F);
    EXPECT_EQ(page.state(1).lineWidth, 5);
    EXPECT_EQ(page.state(1).setFlags, QDELineWidthSet | QDEDashSet | QDELineCapSet | QDEExtGStateSet);
    EXPECT_EQ(page.element<QDEPathRec>(1).realMatrix.a, 2);
    // Q undoes all that was set since q, the flags and the matrix included.
    EXPECT_EQ(page.state(2).setFlags, 0u);
    EXPECT_EQ(page.element<QDEPathRec>(2).realMatrix.a, 1);
    // Found through the resources alone, as nothing in this content paints in RGB.
    EXPECT_EQ(page.parsed->defaultRGB->family, atom::CalRGB);

    // The width is 3 followed by 38 zeros, just below the largest float. The box must stop at the
    // largest integer instead of overflowing.
    const ParsedPage filled("3" + std::string(38, '0') + ".0 w 0 0 m 9 9 l S");
    EXPECT_EQ(filled.element<QDEPathRec>().boundingBox().right, INT32_MAX);
}

TEST(ContentParser, PlacesStrings) {
    const ParsedPage page(
        "2 0 0 2 0 0 cm BT/F 10 Tf 50 Tz 1 0 0 1 3 4 Tm 10 20 Td(ab)Tj[(a)-500(b)1000]TJ 1 Tc(a)Tj 5 TL(b)' ET");
    const auto& runs = page.element<QDETextRec>().runs;
    const auto place = [&](size_t run) {
        const QDETextItemRec& item = *runs[run];
        // The shift from numbers in a TJ array is kept apart from the string offset, so the two
        // are added to get where a string starts.
        const FloatPoint line = item.lineOffset, string = item.stringOffset + item.adjustment;
        return formatted("%g %g + %.1f", line.x, line.y, string.x);
    };
    // The cm goes into the text matrix, so the 3 of Tm becomes 6. The line width is scaled along
    // with it, from the default 1 to 2.
    EXPECT_EQ(runs[0]->textMatrix.e, 6);
    EXPECT_EQ(runs[0]->gstate->lineWidth, 2);
    // At size 10 and half width, "ab" advances (.5 + .6) * 10 * .5 = 5.5. The next "a" adds 2.5 to
    // reach 8, and -500 moves on by another 2.5 to 10.5. Then "b" adds 3 to reach 13.5, and 1000
    // moves back by 5 to 8.5. The ' operator goes down by the leading, from 20 to 15, and starts
    // at 0 again.
    EXPECT_EQ(place(0), "10 20 + 0.0");
    EXPECT_EQ(place(1), "10 20 + 5.5");
    EXPECT_EQ(place(2), "10 20 + 10.5");
    EXPECT_EQ(place(3), "10 20 + 8.5");
    EXPECT_EQ(place(4), "10 15 + 0.0");
    EXPECT_EQ(runs[2]->adjustment.x, 2.5);
}

TEST(ContentParser, TakesHugeAndTinyFontSizesIntoTheMatrix) {
    const ParsedPage page("BT/F 65536 Tf 1000 0 Td(a)Tj(b)Tj/F .0001 Tf(a)Tj ET");
    const auto& runs = page.element<QDETextRec>().runs;
    EXPECT_EQ(runs[1]->textState->fontSize, QUFixedOne);
    // The offsets have to be divided by what went into the matrix, so that mapping them gives page
    // units again: 1000 from Td, plus .5 * 65536 = 32768 for the "a" before. The tolerance of 2
    // allows for rounding.
    EXPECT_NEAR(runs[1]->textMatrix.map(runs[1]->lineOffset + runs[1]->stringOffset).x, 1000 + 32768, 2);
    EXPECT_FLOAT_EQ(runs[2]->textMatrix.a, .0001F);
}

TEST(ContentParser, ReadsFormsOnFirstUse) {
    const ParsedPage page("/Form Do 1 0 0 1 10 10 cm /Form Do");
    auto& form = page.element<QDEFormRec>(1);
    const QUFixedRect box = form.boundingBox();
    // The form's matrix turns its 100 by 50 box into 200 by 100, and the cm moves it by 10, so the
    // top is at 110.
    EXPECT_EQ(box.left, 10 * QUFixedOne);
    EXPECT_EQ(box.top, 110 * QUFixedOne);
    // The clip of one element is the form's own BBox, as the form's stream sets none.
    EXPECT_EQ(describe(*form.obtainContent()), "P1[1]") << "the line is cut off where it starts";
    // The second call must return the very same content, not an equal one parsed again.
    EXPECT_EQ(form.obtainContent(), form.obtainContent());
}

TEST(ContentParser, SharesWhatSeveralElementsUse) {
    const TestDoc doc(onePage("/Sh sh /Sh sh", "/Shading<</Sh<</ShadingType 2>>>>"));
    const auto content = QDEContentParse(doc.obj(4), get(doc.obj(3), atom::Resources));
    const auto shadingOf = [&](size_t index) {
        return dynamic_cast<QDEShadingRec&>(*content->elements[index]).shading;
    };
    EXPECT_EQ(shadingOf(0), shadingOf(1));
}

TEST(ContentParser, FreesWhatInlineImagesHold) {
    // Held in an optional so that the page can be destroyed in the middle of the test while the
    // object handles stay here to be checked.
    auto page = std::optional<ParsedPage>(
        "BI/W 1/H 1/BPC 8/CS[/I/RGB 0<010203>]ID a EI BI/W 1/H 1/BPC 8/CS[/Indexed/RGB 0<010203>]ID a EI");
    std::vector<QabObj> spaces;
    for (const size_t index : {0, 1}) spaces.push_back(page->element<QDEImageRec>(index).colorSpace->object);
    // Both spellings, /I and /Indexed, have to end up as the full name.
    for (const QabObj space : spaces) EXPECT_TRUE(isName(at(space, 0), atom::Indexed));
    page.reset();
    for (const QabObj space : spaces) EXPECT_FALSE(QabObjIsValid(space));
}

TEST(ContentParser, ElementsOutliveTheirDocument) {
    const std::string everything =
        "/Half gs /Spot cs 1 scn BT/F 9 Tf(ab)Tj/T3 9 Tf(a)Tj ET /Form Do /Image Do /Stencil Do /Sh sh "
        "/Tinted cs 1 0 0 /Tiles scn 0 0 9 9 re W f /P<</MCID 1>>BDC/Layer/Layer DP EMC "
        "BI/W 1/H 1/BPC 8/CS[/I/RGB 0<010203>]ID a EI 0 0 9 9 re S";
    Ref<QDEContentRec> content;
    {
        const ParsedPage page(everything);
        // The form is read while its document still exists, since its content is parsed only on
        // first use.
        page.element<QDEFormRec>(1).obtainContent();
        content = page.parsed;
    }
    const std::string before = describe(*content);
    // The result is not needed. The call itself must work now that the source document is gone.
    content->boundingBox();
    const TestDoc other;
    const auto [stream, resources, standIns] = QDEContentWrite(*content, QDEWriteForPage, nullptr, other.objects());
    // The round trip goes through another document, so whatever the elements refer to must have
    // been carried over for the descriptions to match.
    EXPECT_EQ(describe(*QDEContentParse(stream, resources)), before);
}

/// Each form draws the next one twice, and the last draws itself, so there are far more drawings than forms.
TEST(ContentParser, PaysForTheMemoryOfElements) {
    const SmallBounds bounds({.bytes = 1'500'000});
    const ParsedPage page(repeated("0 0 m 9 9 l S ", 1000));
    // Twenty rounds make 20,000 elements, twice what fails below in a single parse. They pass only
    // if the memory of each round is given back when its content is released.
    EXPECT_RAISES(0, boundThisCall(); for (int i = 0; i < 20; ++i)
                      EXPECT_EQ(QDEContentParse(page.doc.obj(4), nullObj)->elements.size(), 1000u));
    EXPECT_RAISES(error::OutOfMemory, ParsedPage(repeated("0 0 m 9 9 l S ", 10'000)));
}

TEST(ContentForms, AreReadOnceHoweverOftenTheyAreDrawn) {
    constexpr uint32_t count = 40, first = 5;
    Objects forms;
    for (uint32_t i = 0; i < count; ++i) {
        // The forms are objects 5 to 44. The last, with i = 39, gets min(45, 44) = 44, which is
        // itself. Drawn once by the page and twice by each form in turn, it would be drawn 2 to
        // the power of 39 times even without its own loop.
        const uint32_t next = std::min(first + i + 1, first + count - 1);
        forms.push_back(stream(formatted("/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</X %u 0 R>>>>", next),
                               i + 1 < count ? "/X Do /X Do" : "0 0 50 60 re f /X Do"));
    }
    const TestDoc doc(onePage("/X Do", "/XObject<</X 5 0 R>>", forms));
    const auto content = QDEContentParse(doc.obj(4), get(doc.obj(3), atom::Resources));
    EXPECT_EQ(content->boundingBox().top, 62.5 * QUFixedOne);
    // The limit is set only after the bounding box is known, so it applies just to the search for
    // text, which has to give up with an error instead of running on.
    const SmallBounds bounds({.milliseconds = 300});
    QDETextBoxList boxes;
    EXPECT_RAISES(error::TooComplex, QDPageGetQDETextBBox(content.get(), &fixedIdentity, &boxes));
}

TEST(ContentForms, TakeNewContents) {
    const ParsedPage page("/Form Do /Form Do");
    const QabObj stream = page.doc.obj(6);
    QabDictPut(stream, atom::Group, page.doc.parse("<</S/Transparency>>"));
    QabDictPut(stream, atom::Matrix, page.doc.parse("[.001845 0 0 .001845 0 0]"));
    auto &form = page.element<QDEFormRec>(0), &sameForm = page.element<QDEFormRec>(1);
    // Makes the second element read the old content first, so that the later checks prove it
    // follows changes made through the other one.
    sameForm.obtainContent();
    // The pattern has no resources of its own and finds font F only through those around it. Once
    // the form's resources are replaced, it needs its own copy of the entry.
    const QabObj pattern = makeStream(page.doc.objects(), asBytes("BT /F 9 Tf (a) Tj ET"));
    const QabObj resources = page.doc.parse("<</Font<</F<<>>>>/Pattern<<>>>>");
    QabDictPut(get(resources, atom::Pattern), "P"_atom, pattern);
    const QabObj painted = makeStream(page.doc.objects(), asBytes("/Pattern cs /P scn 0 0 9 9 re f"));
    const auto content = QDEContentParse(painted, resources);
    // Takes an element from the content that is about to be replaced, so it must survive the
    // replacement.
    content->elements.push_back(form.obtainContent()->elements[0]);
    content->elements.push_back(QDEObjNew<QDETextRec>());
    QabDictPut(stream, atom::Resources, resources);
    // The filter describes the old data. Left in place, it would make the newly written stream
    // unreadable, so it has to go, while Group has to stay.
    QabDictPut(stream, atom::Filter, makeName("Crypt"_atom));
    QDEFormSetContent(&form, content.get());

    EXPECT_TRUE(has(stream, atom::Group));
    EXPECT_FALSE(has(stream, atom::Filter));
    EXPECT_TRUE(has(get(get(pattern, atom::Resources), atom::Font), atom::F)) << "the form has other resources now";
    // So small a number would lose digits in a coarse fixed-point form, so the matrix must come
    // through unchanged.
    EXPECT_EQ(asNumbers<2>(get(stream, atom::Matrix)), (std::array{0.001845F, 0.0F}));
    EXPECT_EQ(asNumbers<4>(get(stream, atom::BBox))->at(2), 100);
    // The form keeps content of its own, so later changes to the caller's object do not reach it.
    EXPECT_NE(form.obtainContent(), content);
    EXPECT_EQ(describe(*form.obtainContent()), "P2 P1[1] ");

    const auto empty = QDEObjNew<QDEContentRec>();
    QDEFormUpdateFromContent(form, *empty, /*newBox=*/true);
    EXPECT_TRUE(sameForm.obtainContent()->elements.empty()) << "what was removed must not come back";
    // If the state of the first round were still remembered under that name, the second would
    // report 0.5 instead of 0.25.
    for (const float opacity : {0.5F, 0.25F}) {  // Both are written with the same name.
        const QabObj translucent = makeStream(page.doc.objects(), asBytes("/G gs 0 0 9 9 re f"));
        const QabObj states = page.doc.parse(formatted("<</ExtGState<</G<</ca %g>>>>>>", opacity));
        QDEFormSetContent(&form, QDEContentParse(translucent, states).get());
        const auto* path = as<QDEPathRec>(sameForm.obtainContent()->elements[0].get());
        EXPECT_EQ(QDEExtGStateGetOpacityFill(path->gstate->extGState), QUFixed(opacity * QUFixedOne));
    }
    QabDictPut(stream, atom::BBox, page.doc.parse("[0 0 50000 9]"));
    // Without a new box the existing entry must be left alone, even though the content is empty.
    QDEFormUpdateFromContent(form, *empty, /*newBox=*/false);
    EXPECT_EQ(asNumbers<4>(get(stream, atom::BBox))->at(2), 50000);
}

}  // namespace
}  // namespace nimbrel::test
