// Small files that ask for hours of work, and what a call may take. Small bounds keep the tests short.
#include "support/call_bounds.h"
#include <nimbrel/preferences.h>
#include "common/picture.h"
#include "common/sample_data.h"
#include "common/small_bounds.h"
#include "filters/flate.h"
#include "platform/system.h"

namespace nimbrel::test {
namespace {

/// Forms that each draw the next a hundred times.
Objects formsOfForms() {
    Objects forms;
    for (int next = 6; next < 9; ++next)
        forms.push_back(
            form(repeated("/X Do ", 100), formatted("/BBox[0 0 100 100]/Resources<</XObject<</X %d 0 R>>>>", next)));
    forms.push_back(form("0 0 m 100 0 l 50 100 l f"));
    return onePage("/X Do", "/XObject<</X 5 0 R>>", forms);
}

Objects formsOfFormsInAnAnnotation() {
    const Objects forms = formsOfForms();
    return onePage("", "", {forms.begin() + 4, forms.end()},
                   "/MediaBox[0 0 100 100]/Annots[<</Subtype/Stamp/Rect[0 0 100 100]/AP<</N 5 0 R>>>>]");
}

Objects longFunctionForEachPixel() {
    return onePage("/S sh",
                   "/Shading<</S<</ShadingType 1/ColorSpace/DeviceGray/Matrix[100 0 0 100 0 0]/Function 5 0 R>>>>",
                   {stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1]", "{add" + repeated(" neg", 100000) + "}")});
}

/// One bit of the data stands for each row.
Objects vastFaxImage() {
    return onePage("100 0 0 100 0 0 cm /X Do", "/XObject<</X 5 0 R>>",
                   {stream("/Subtype/Image/ImageMask true/Width 4000000/Height 800000"
                           "/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns 4000000>>",
                           std::string(100000, '\xFF'))});
}

Objects pathOfManyCrossings() { return onePage("0 0 m " + repeated("100 100 l 1 0 l ", 20000) + "f"); }

/// Forms inside each other could each keep as many.
Objects manySavedStates() { return onePage(repeated("q ", 16'000)); }

Objects clippingText() {
    return onePage("BT /F 90 Tf 7 Tr " + repeated("(ab) Tj 0 0 Td ", 5000) + "ET 0 0 9 9 re f",
                   "/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>");
}

Objects stackOfClips() { return onePage(repeated("0 0 m 100 1 l 99 100 l 1 99 l W n q ", 5000) + "0 0 9 9 re f"); }

/// A single character of a program can take more memory than a line of another.
Objects functionsOfOpenBraces() {
    std::string contents, spaces;
    Objects functions;
    for (int i = 5; i < 10; ++i) {
        contents += formatted("/C%d cs .5 scn 0 0 1 1 re f ", i);
        spaces += formatted("/C%d[/Separation/S/DeviceGray %d 0 R]", i, i);
        functions.push_back(stream("/FunctionType 4/Domain[0 1]/Range[0 1]", std::string(20000, '{')));
    }
    return onePage(contents, "/ColorSpace<<" + spaces + ">>", functions);
}

/// Each keeps the pixels of the whole page while those inside it are drawn.
Objects groupsInsideEachOther() {
    const std::string blending = "/ExtGState<</G<</ca .5>>>>";
    Objects groups;
    for (int next = 6; next < 45; ++next)
        groups.push_back(form("/G gs /X Do", formatted("/BBox[0 0 100 100]/Group<</S/Transparency/K true>>"
                                                       "/Resources<</XObject<</X %d 0 R>>",
                                                       next) +
                                                 blending + ">>"));
    groups.push_back(form("0 0 9 9 re f"));
    return onePage("/G gs /X Do", blending + "/XObject<</X 5 0 R>>", groups);
}

/// A page that selects each of fifty fonts, which all have these entries.
Objects fontsWith(const std::string& entries, const std::string& shared) {
    std::string contents, fonts;
    for (int i = 0; i < 50; ++i) {
        contents += formatted("/F%d 9 Tf ", i);
        fonts += formatted("/F%d<<%s>>", i, entries.c_str());
    }
    return onePage("BT " + contents + "ET", "/Font<<" + fonts + ">>", {shared});
}

Objects fontsThatShareLongDifferences() {
    return fontsWith("/Subtype/Type1/BaseFont/A/Encoding<</Differences 5 0 R>>", "[" + repeated("0/a ", 200'000) + "]");
}

Objects fontsThatShareManyWidths() {
    return fontsWith("/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[<</Subtype/CIDFontType2/W 5 0 R>>]",
                     "[" + repeated("1 2 3 ", 1500) + "]");
}

Objects fontWithALongCMap() {
    const std::string ranges = "begincidrange " + repeated("<00><FF>0 ", 20000) + "endcidrange";
    return fontsWith("/Subtype/Type0/BaseFont/A/Encoding 5 0 R/DescendantFonts[<</Subtype/CIDFontType2>>]",
                     stream("/Type/CMap/CMapName/Long", ranges));
}

/// An INDEX of a CFF program.
std::string cffIndex(const std::vector<std::string>& items) {
    std::string offsets = formatted("%c%c\2", int(items.size() >> 8), int(items.size())), data;
    for (size_t i = 0; i <= items.size(); ++i) {
        offsets += {char((data.size() + 1) >> 8), char(data.size() + 1)};
        if (i < items.size()) data += items[i];
    }
    return offsets + data;
}

/// Each subroutine calls the one before it twenty times.
Objects glyphsThatCallSubroutinesWithoutEnd() {
    const std::string endChar = "\x0E", returns = "\x0B", callGlobal = "\x1D";
    std::vector<std::string> subroutines{returns};
    for (char number = 32; number < 40; ++number)  // Numbers are biased by 107, and written with 139 added.
        subroutines.push_back(repeated(number + callGlobal, 20) + returns);
    const std::string glyph = char(40) + callGlobal + endChar;

    const std::string start = std::string("\1\0\4\2", 4) + cffIndex({"A"});
    const auto topDict = [](size_t charStrings) {  // The operator 17 takes their offset.
        return cffIndex({formatted("\x1C%c%c\x11", int(charStrings >> 8), int(charStrings))});
    };
    const std::string rest = std::string(2, '\0') + cffIndex(subroutines);
    const size_t charStrings = start.size() + topDict(0).size() + rest.size();
    const std::string program =
        start + topDict(charStrings) + rest + cffIndex({endChar, glyph, glyph, glyph, glyph, glyph});
    return onePage("BT /F 20 Tf 9 9 Td <00010002000300040005> Tj ET",
                   "/Font<</F<</Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[<</Subtype/CIDFontType0"
                   "/BaseFont/A/FontDescriptor<</FontName/A/Flags 4/FontFile3 5 0 R>>>>]>>>>",
                   {stream("/Subtype/CIDFontType0C", program)});
}

Objects manyCalibratedSpaces() {
    std::string contents, spaces;
    for (int i = 1000; i < 3000; ++i) {
        contents += formatted("/C%d cs .1 .2 .3 scn 0 0 1 1 re f ", i);
        spaces += formatted("/C%d[/CalRGB<</WhitePoint[.%d 1 1]>>]", i, i + 4000);
    }
    return onePage(contents, "/ColorSpace<<" + spaces + ">>");
}

Objects meshShownInOnePixelAgainAndAgain() {
    return onePage("0 0 1 1 re W n " + repeated("/S sh ", 100), "/Shading<</S 5 0 R>>",
                   {stream("/ShadingType 5/ColorSpace/DeviceGray/VerticesPerRow 2/BitsPerCoordinate 8"
                           "/BitsPerComponent 8/Decode[0 255 0 255 0 1]",
                           repeated("PP0", 10000))});
}

TEST(CallBounds, EndADrawThatAsksForTooMuch) {
    const SmallBounds bounds({.milliseconds = 30, .bytes = 3'000'000});
    int number = 0;
    for (const auto page :
         {formsOfForms, formsOfFormsInAnAnnotation, longFunctionForEachPixel, vastFaxImage, pathOfManyCrossings,
          manySavedStates, clippingText, stackOfClips, groupsInsideEachOther, fontsThatShareLongDifferences,
          fontsThatShareManyWidths, functionsOfOpenBraces, fontWithALongCMap, glyphsThatCallSubroutinesWithoutEnd,
          manyCalibratedSpaces, meshShownInOnePixelAgainAndAgain}) {
        EXPECT_TRUE(isBound(attempt([&] { drawPage(TestDoc(page())); }))) << "page " << number;
        ++number;
    }
}

/// The object streams of a damaged file are all read when it is opened.
TEST(CallBounds, EndTheRepairOfAFileThatAsksForTooMuch) {
    Objects objects = onePage("");
    for (int i = 0; i < 5; ++i)
        objects.push_back(stream("/Type/ObjStm/N 1/First 4/Filter[/RL/AHx]", repeated("\x81 ", 100'000)));
    std::string file = buildPdf(objects);
    file.resize(file.rfind("startxref"));
    const SmallBounds bounds({.milliseconds = 20});
    EXPECT_RAISES(error::TooComplex, TestDoc(file, Repair::Allowed));
}

TEST(CallBounds, CountClipsWhileTheyAreKept) {
    std::string stripes;
    for (int x = 0; x < 100; x += 2) stripes += formatted("%d 0 1 100 re ", x);
    const TestDoc oneByOne(onePage(repeated("q " + stripes + "W n Q ", 40)));
    const TestDoc inside(onePage(repeated("q " + stripes + "W n ", 40)));
    const SmallBounds bounds({.bytes = 1'500'000});
    drawPage(oneByOne);
    EXPECT_RAISES(error::OutOfMemory, drawPage(inside));
}

TEST(CallBounds, AreNotMetByTilesOutsideThePicture) {
    const std::string pattern = stream(
        "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 1 1]/XStep 1/YStep 1/Resources<<>>", "1 0 0 rg 0 0 1 1 re f");
    const TestDoc doc(onePage("/Pattern cs /P scn -30000 -30000 60000 60000 re f 0 g 0 0 1 1 re f",
                              "/Pattern<</P 5 0 R>>", {pattern}));
    EXPECT_EQ(drawPage(doc).at(50, 50), red);
}

/// Until the thread has used that much processor time.
void work(int milliseconds) {
    for (const int64_t end = threadTime() + milliseconds * 1'000'000; threadTime() < end;) continue;
}

TEST(CallBounds, FailACallThatWentOnWithoutSomething) {
    const auto call = [](auto body) {
        return attempt([&] {
            const HostTurn host;
            guarded(body);
        });
    };
    EXPECT_EQ(call([] { attempt([] { fail(error::BadDict); }); }), 0U);
    EXPECT_EQ(call([] {
                  boundThisCall();
                  attempt([] { takeMemory(int64_t(1) << 40); });
              }),
              error::OutOfMemory);
    EXPECT_EQ(call([] {
                  const LossWatch losses;
                  attempt([] { fail(error::FileIO); });
                  EXPECT_RAISES(error::FileIO, losses.check());
              }),
              0U);
}

TEST(CallBounds, FailACallWithoutLosingWhatItHasMade) {
    const auto meetBound = [] {
        boundThisCall();
        attempt([] { takeMemory(int64_t(1) << 40); });
    };
    const TestDoc doc(onePage(""));
    const PagePtr page = acquirePage(doc, 0);
    attempt([&] {
        const HostTurn host;
        guarded([&] {
            meetBound();
            return acquirePage(doc, 0);
        });
    });
    EXPECT_EQ(page->references, 1);

    const HostTurn host;
    EXPECT_EQ(valueOr(0,
                      [&] {
                          meetBound();
                          return 1;
                      }),
              0)
        << "an answer may lack what the bound has cost";
}

TEST(CallBounds, CountMemoryOnceAndWhileItIsHeld) {
    const std::string data(100'000, ' ');
    const SmallBounds bounds({.bytes = 400'000});
    EXPECT_EQ(attempt([&] {
                  boundThisCall();
                  for (int i = 0; i < 100; ++i) EXPECT_EQ(sourceOf(data)->readAll().size(), data.size());
              }),
              0U);
}

TEST(CallBounds, LetOptionalWorkEndEarly) {
    const SmallBounds bounds({.milliseconds = 200});
    EXPECT_EQ(attempt([] {
                  boundThisCall();
                  {
                      const OptionalWork smaller;
                      while (hasTimeLeft()) continue;
                  }
                  checkTime();
              }),
              0U);
    EXPECT_RAISES(error::TooComplex, boundThisCall(); for (;;) checkTime());
}

TEST(CallBounds, LeaveOutTheTimeOfHosts) {
    const TestDoc doc(onePage("", "", {}, "/MediaBox[0 0 9 9]/Annots[1 2 3 4 5]"));
    const SmallBounds bounds({.milliseconds = 40});
    const auto slowProc = [](QabObj, QabObj, void*) -> QUBool {
        work(30);
        return true;
    };
    QabObjEnum(get(doc.obj(3), atom::Annots), slowProc, nullptr);
    EXPECT_RAISES(error::TooComplex, boundThisCall(); for (int i = 0; i < 5; ++i) work(30), checkTime());
}

TEST(CallBounds, FailEachCallThatReadsTooLongAStream) {
    const std::string blanks((16 << 20) + 1, ' ');
    const TestDoc doc(onePage("BT /T 9 Tf (a) Tj ET",
                              "/Font<</T<</Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 1 1]/FirstChar 97"
                              "/LastChar 97/Widths[1]/Encoding<</Differences[97/a]>>/CharProcs<</a 5 0 R>>>>>>",
                              {stream("/Filter/FlateDecode", drain(QUFilterOpenFlateEncode(sourceOf(blanks), 1)))}));
    for (int draw = 0; draw < 2; ++draw) EXPECT_RAISES(error::TooComplex, drawPage(doc));
}

TEST(CallBounds, GrowWithTheHostsFactor) {
    const ScopeExit restore([] { QDSetPreference(QDPrefBoundFactor, 1); });
    const SmallBounds bounds({.bytes = 1000});
    const struct {
        int factor;
        int64_t allowed;
    } cases[] = {{1, 1000}, {3, 3000}, {0, int64_t(1) << 60}};
    for (const auto [factor, allowed] : cases) {
        QDSetPreference(QDPrefBoundFactor, factor);
        const auto take = [](int64_t bytes) { return attempt([&] { boundThisCall(), takeMemory(bytes); }); };
        EXPECT_EQ(take(allowed), 0U);
        EXPECT_EQ(take(allowed + 1), factor == 0 ? 0U : error::OutOfMemory);
    }
}

TEST(CallBounds, LeaveTheDocumentFitForTheNextDraw) {
    const TestDoc doc(onePage(repeated("0 0 9 9 re f ", 100) + "1 0 0 rg 0 0 50 50 re f"));
    {
        const SmallBounds bounds({.bytes = 10'000});
        EXPECT_RAISES(error::OutOfMemory, drawPage(doc));
    }
    EXPECT_EQ(drawPage(doc).at(5, 5), red);
}

}  // namespace
}  // namespace nimbrel::test
