// Texts in two simple fonts: a horizontal and a vertical one.
#pragma once

#include <nimbrel/content_fonts.h>

#include "common/pdf_fixture.h"
#include "edit/fonts/font.h"
#include "edit/text/text.h"
#include "support/ownership.h"

namespace nimbrel::test {

using Object = Owned<QDEObject, QDERelease>;

// The cast drops whatever lies beyond the last fixed-point step instead of rounding, so a value
// such as 0.1 may end up just below what was asked; compare such values with a tolerance.
constexpr QUFixed fixed(double value) { return QUFixed(value * QUFixedOne); }

/// Nearly what a test says: advances are sums of rounded widths.
inline void expectPoint(QUFixedPoint point, double x, double y) {
    EXPECT_NEAR(QUFixedToFloat(point.h), x, 0.002);
    EXPECT_NEAR(QUFixedToFloat(point.v), y, 0.002);
}

inline void expectMatrix(const QUFixedMatrix& m, std::array<double, 6> expected) {
    const QUFixed entries[] = {m.a, m.b, m.c, m.d, m.h, m.v};
    for (size_t i = 0; i < 6; ++i) EXPECT_NEAR(QUFixedToFloat(entries[i]), expected[i], 0.002) << i;
}

// Objects are numbered from 1 in the order of the strings below: 2 is the horizontal font, 4 the
// vertical one, and 3 and 5 are their parts. A string put in between would shift the references
// and the numbers that tests pass to `font`. The space lies outside FirstChar to LastChar, so its
// width comes from MissingWidth.
class Texts : public ::testing::Test {
protected:
    /// "A" is 500 wide, the space 250, and all else nothing.
    const TestPdf pdf{{"<</Type/Catalog>>",
                       "<</Type/Font/Subtype/TrueType/BaseFont/Some/FirstChar 65/LastChar 65/Widths[500]"
                       "/FontDescriptor 3 0 R/Encoding/WinAnsiEncoding>>",
                       "<</Type/FontDescriptor/FontName/Some/Flags 32/FontBBox[0 -200 900 800]/MissingWidth 250>>",
                       "<</Type/Font/Subtype/Type0/BaseFont/Tall/Encoding/Identity-V/DescendantFonts[5 0 R]>>",
                       "<</Type/Font/Subtype/CIDFontType2/BaseFont/Tall/DW 1000"
                       "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>"}};
    // Declared after `pdf`, so it is released before the document that its fonts come from.
    const Object text{QDETextCreate()};

    Object font(uint32_t number) const {
        const QabObj dictionary = pdf.obj(number);
        return Object(QDEFontCreateFromQabObj(&dictionary));
    }

    // Tests pass temporary fonts, so the run needs a reference of its own. The returned record
    // stays valid when later runs are added, because the vector holds handles and not the records.
    QDETextItemRec& addRun(std::string_view codes, const Object& font, const QDETextState& state) {
        auto run = QDEObjNew<QDETextItemRec>();
        run->codes.assign(codes.begin(), codes.end());
        run->font = Ref(as<QDEFontRec>(font.get()));
        run->textState = state;
        auto& runs = as<QDETextRec>(text.get())->runs;
        runs.push_back(std::move(run));
        return *runs.back();
    }
};

// The horizontal scale is a percentage, so 100 leaves widths as they are.
inline constexpr QDETextState sizeTen = {.charSpacing = fixed(1),
                                         .wordSpacing = fixed(3),
                                         .fontSize = fixed(10),
                                         .horizontalScale = fixed(100),
                                         .rise = fixed(2)};

}  // namespace nimbrel::test
