// The layout of text, by runs and blocks.
#include <nimbrel/content_layout.h>
#include <nimbrel/memory.h>

#include "common/pdf_fixture.h"
#include "edit/parse/parser.h"
#include "support/ownership.h"

namespace nimbrel::test {
namespace {

/// The boxes of a content in Courier, whose glyphs are 0.6 em wide.
class Layout {
public:
    // Object 3 is the content and object 4 the form X, which moves what it draws by 5. Both use
    // the resources in object 2, so X can also draw itself. The document is declared first because
    // the content is parsed from it.
    explicit Layout(std::string_view content, std::string_view formContent = "")
        : pdf_({"<</Type/Catalog>>", "<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>/XObject<</X 4 0 R>>>>",
                stream("", content),
                stream("/Type/XObject/Subtype/Form/BBox[0 0 99 99]/Matrix[1 0 0 1 5 0]/Resources 2 0 R", formContent)}),
          content_(QDEContentParse(pdf_.obj(3), pdf_.obj(2))) {
        QDPageGetQDETextBBox(content_.get(), &fixedIdentity, &list_);
    }
    // The boxes and blocks were allocated for the caller, who has to free both.
    ~Layout() {
        QUfree(list_.boxes);
        QUfree(list_.blocks);
    }

    // The spans look into the list and are good only as long as the layout lives.
    std::span<const QDETextBox> runs() const { return {list_.boxes, size_t(list_.boxCount)}; }
    std::span<const QURealRect> blocks() const { return {list_.blocks, size_t(list_.blockCount)}; }
    std::vector<int32_t> blockNumbers() const {
        std::vector<int32_t> numbers;
        for (const QDETextBox& run : runs()) numbers.push_back(run.block);
        return numbers;
    }

private:
    TestPdf pdf_;
    Ref<QDEContentRec> content_;
    QDETextBoxList list_{};
};

// Four glyphs of 6 each go upwards from 20, so the baseline ends at 44. The leading spaces count
// towards it.
TEST(TextBoxes, TellWhereARunIsAndHowItRuns) {
    const Layout layout("BT /F 10 Tf 0 1 -1 0 50 20 Tm (  ab) Tj ET");
    ASSERT_EQ(layout.runs().size(), 1U);
    const QDETextBox& run = layout.runs()[0];
    EXPECT_EQ(run.leadingSpaces, 2);
    EXPECT_EQ(run.wholeAngle, 90);
    EXPECT_NEAR(run.baselineEnd.y, 44, 0.01);
    EXPECT_EQ(run.fontSize, 10);
    ASSERT_EQ(layout.blocks().size(), 1U);
    EXPECT_EQ(layout.blocks()[0].right, run.box.right);
}

// At size 12 "ab" is 14.4 wide. A gap of 2 keeps the next run in the block, one of 25.6 starts
// another.
TEST(TextBoxes, OfRunsThatSitTogetherFormBlocks) {
    const struct {
        const char* content;
        std::vector<int32_t> blocks;
    } cases[] = {
        {"BT /F 12 Tf 0 50 Td (ab) Tj 16.4 0 Td (cd) Tj ET", {0, 0}},
        {"BT /F 12 Tf 0 50 Td (ab) Tj 40 0 Td (cd) Tj ET", {0, 1}},
        // An index.
        {"BT /F 12 Tf 0 50 Td (ab) Tj /F 6 Tf 14.4 5 Td (2) Tj ET", {0, 0}},
        {"BT /F 12 Tf 0 50 Td (ab) Tj 0 1 -1 0 14.4 50 Tm (cd) Tj ET", {0, 1}},
        // The last run joins the first two.
        {"BT /F 12 Tf 0 50 Td (ab) Tj 28.8 0 Td (ef) Tj -14.4 0 Td (cd) Tj ET", {0, 0, 0}},
    };
    for (const auto& [content, blocks] : cases) EXPECT_EQ(Layout(content).blockNumbers(), blocks) << content;
}

// The empty string gives no run, so there are two and not three.
TEST(TextBoxes, LeaveBlocksOfSpacesEmpty) {
    const Layout layout("BT /F 12 Tf 0 50 Td (ab) Tj 0 -40 Td (  ) Tj () Tj ET");
    ASSERT_EQ(layout.runs().size(), 2U);
    EXPECT_EQ(layout.runs()[1].leadingSpaces, QDETextAllSpaces);
    EXPECT_EQ(layout.blocks()[1].right, 0);
}

// The start is (1 + 5) * 2 = 12, while the font size stays unscaled. X drawing itself adds no run.
TEST(TextBoxes, GoThroughFormsThatMayDrawThemselves) {
    const Layout layout("q 2 0 0 2 0 0 cm /X Do Q", "BT /F 10 Tf 1 0 Td (ab) Tj ET /X Do");
    ASSERT_EQ(layout.runs().size(), 1U);
    EXPECT_EQ(layout.runs()[0].baselineStart.x, 12);
    EXPECT_EQ(layout.runs()[0].fontSize, 10);
}

}  // namespace
}  // namespace nimbrel::test
