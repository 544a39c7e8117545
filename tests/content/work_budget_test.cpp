// Small files that ask for hours of work. A smaller budget than the draw's own keeps the test short.
#include "support/work_budget.h"
#include "common/picture.h"

namespace nimbrel::test {
namespace {

std::string repeated(std::string_view text, int count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

/// Forms that each draw the next a hundred times.
Objects formsOfForms() {
    Objects forms;
    for (int next = 6; next < 9; ++next)
        forms.push_back(
            form(repeated("/X Do ", 100), formatted("/BBox[0 0 100 100]/Resources<</XObject<</X %d 0 R>>>>", next)));
    forms.push_back(form("0 0 m 100 0 l 50 100 l f"));
    return onePage("/X Do", "/XObject<</X 5 0 R>>", forms);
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

TEST(WorkBudget, EndsADrawThatAsksForTooMuch) {
    for (const auto page : {formsOfForms, longFunctionForEachPixel, vastFaxImage, pathOfManyCrossings}) {
        const TestDoc doc(page());
        const WorkBudget budget(20'000'000);
        EXPECT_RAISES(error::TooComplex, drawPage(doc));
    }
}

TEST(WorkBudget, LeavesTheDocumentFitForTheNextDraw) {
    const TestDoc doc(onePage(repeated("0 0 9 9 re f ", 100) + "1 0 0 rg 0 0 50 50 re f"));
    {
        const WorkBudget budget(20'000);
        EXPECT_RAISES(error::TooComplex, drawPage(doc));
    }
    EXPECT_EQ(drawPage(doc).at(5, 5), red);
}

}  // namespace
}  // namespace nimbrel::test
