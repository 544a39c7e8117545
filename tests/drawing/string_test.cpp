// The strings that a host draws. fontTools is the witness for their widths.
#include <nimbrel/content_fonts.h>
#include <nimbrel/content_text.h>
#include <nimbrel/preferences.h>

#include "drawing/canvas.h"
#include "edit/graphics_state.h"
#include "fonts/embed/installed_characters.h"
#include "fonts/system/font_search.h"

namespace nimbrel::test {
namespace {

/// The arguments of a string, and a canvas for it.
struct StringCase {
    // The font dictionary becomes object 5, which the page's resources name and from which the
    // font is made. Objects in extra follow from number 6, so a font dictionary can refer to them.
    explicit StringCase(std::string_view fontDict, const Objects& extra = {})
        : doc(onePage("", "/Font<</F 5 0 R>>", fontObjects(fontDict, extra))), canvas(doc) {
        canvas.page.reset();
        const QabObj dict = doc.obj(5);
        font.reset(QDEFontCreateFromQabObj(&dict));
    }

    // This is static because it runs while doc is being initialised, before the other members
    // exist.
    static Objects fontObjects(std::string_view fontDict, const Objects& extra) {
        Objects objects = {std::string(fontDict)};
        objects.insert(objects.end(), extra.begin(), extra.end());
        return objects;
    }

    Canvas& draw() {
        // Whitening the pixels first lets a test draw again and again on one canvas and see the
        // last string alone.
        std::ranges::fill(canvas.pixels, 0xFF);
        // The count is that of the text if there is one, else that of the glyphs. Tests therefore
        // clear one before they set the other. More than one point means a point for each
        // character; a single one is where the string starts.
        const size_t count = text.empty() ? glyphs.size() : text.size();
        const GStatePtr black = defaultGState();
        const QDEGraphicState paint = recordForHost(black);
        canvas.draw([&](VyrDrawContext context) {
            VyrDrawString(context, points.data(), points.size() > 1, text.empty() ? nullptr : text.data(),
                          glyphs.empty() ? nullptr : glyphs.data(), int32_t(count), font.get(), &paint, sizeof paint,
                          &state, sizeof state, &matrix, bold, oblique);
        });
        return canvas;
    }

    /// Around what is not white within some columns, in pixels.
    YRipIRect ink(int left = 0, int right = INT_MAX) {
        // The box starts inside out, so the first pixel with ink sets all four sides. Here y runs
        // upwards: a pixel at (3, 7) adds left 3, top 8, right 4, bottom 7. With no ink the box
        // stays inside out.
        YRipIRect box{INT_MAX, INT_MIN, INT_MIN, INT_MAX};
        for (int y = 0; y < int(canvas.desc.height); ++y)
            for (int x = left; x < std::min<int>(right, int(canvas.desc.width)); ++x)
                if (!(canvas.at(x, y) == white)) box = united(box, {x, y + 1, x + 1, y});
        return box;
    }

    // White adds nothing and a black pixel 3 * 255 = 765, so 0 means that nothing was drawn.
    int darkness() {
        int sum = 0;
        for (const uint8_t value : canvas.pixels) sum += 255 - value;
        return sum;
    }

    // The canvas is made from doc, so doc has to be declared before it.
    TestDoc doc;
    Canvas canvas;
    Owned<QDEFont, QDERelease> font;
    std::u16string text;
    std::vector<uint16_t> glyphs;
    std::vector<QUFixedPoint> points{{10 * QUFixedOne, 30 * QUFixedOne}};
    // The flags say that the font size is set. A horizontal scale or a rise needs its own flag as
    // well, while the tests change renderMode without one.
    QDETextState state{.setFlags = QDEFontSizeSet, .fontSize = 40 * QUFixedOne};
    QURealMatrix matrix = realIdentity;
    bool bold = false;
    int32_t oblique = 0;
};

// Widths covers code 65 alone, the letter A, which no test here draws. The widths of the letters
// drawn must come from elsewhere.
const std::string liberation =
    "<</Type/Font/Subtype/TrueType/BaseFont/LiberationSans/Encoding/WinAnsiEncoding/FirstChar 65/LastChar 65"
    "/Widths[100]>>";

TEST(Strings, AdvanceByTheWidthsOfTheInstalledFont) {
    StringCase string(liberation);
    // Ten pixels to the unit make the font size of 40 into 400 pixels per em, so that errors in
    // the widths show. The canvas grows to match.
    string.canvas.drawMatrix = {10, 0, 0, 10, 0, 0};
    string.canvas.resize(1000, 1000);
    const SysFontPtr entry = YTFFindSysFontByName("LiberationSans", nullptr);
    ASSERT_NE(entry, nullptr);
    // For each letter the script prints its advance in ems, its glyph number and the glyph number
    // of the bar, in the order in which the loop below reads them.
    const std::string command = "/usr/bin/python3 -c \"from fontTools.ttLib import TTFont\nf=TTFont('" + entry->path +
                                "')\nfor c in 'iMW': g=f.getBestCmap()[ord(c)]; "
                                "print(f['hmtx'][g][0]/f['head'].unitsPerEm, f.getGlyphID(g), "
                                "f.getGlyphID(f.getBestCmap()[ord('|')]))\"";
    std::istringstream facts(run(command).output);

    string.text = u"|";
    string.draw();
    // The right edge of a lone bar is the zero mark. With a letter before it, the bar moves right
    // by that letter's advance: 0.5 em would move it by 200 pixels.
    const int barEnd = string.ink().right;
    for (const char16_t letter : std::u16string_view(u"iMW")) {
        double advance = 0;
        uint16_t glyph = 0, bar = 0;
        facts >> advance >> glyph >> bar;
        string.text = {letter, u'|'};
        string.draw();
        EXPECT_NEAR(string.ink().right - barEnd, 400 * advance, 1);
        // This is a copy, as the next draw paints over the canvas.
        const Bytes pixels = string.canvas.pixels;

        string.text.clear();
        string.glyphs = {glyph, bar};
        EXPECT_TRUE(string.draw().pixels == pixels) << "by glyph numbers";
        // Cleared so that the next letter is again drawn from its text alone.
        string.glyphs.clear();
    }
}

TEST(Strings, ShowSurrogatePairsAsOneCharacter) {
    StringCase string("<</Type/Font/Subtype/TrueType/BaseFont/NotoSansCJKjp-Regular/Encoding/WinAnsiEncoding>>");
    const SysFontPtr entry = YTFFindSysFontByName("NotoSansCJKjp-Regular", nullptr);
    ASSERT_NE(entry, nullptr);
    // These are three UTF-16 units but two characters. Drawn by two glyph numbers, they must give
    // the same pixels, which fails if the halves of the pair are shown or advanced one by one.
    string.text = u"\U00020BB7H";
    const Bytes pixels = string.draw().pixels;
    string.text.clear();
    string.glyphs = {charactersOf(*entry).find(0x20BB7)->glyph, charactersOf(*entry).find('H')->glyph};
    EXPECT_TRUE(string.draw().pixels == pixels);
}

TEST(Strings, StayOnOneBaselineWhereFontsTakeTurns) {
    StringCase string("<</Type/Font/Subtype/Type0/BaseFont/Unheard-Of/Encoding/UniJIS-UCS2-H/DescendantFonts[6 0 R]>>",
                      {"<</Type/Font/Subtype/CIDFontType0/BaseFont/Unheard-Of/DW 1000"
                       "/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>>>"});
    // With a default width of 1000 and size 20, each character takes 20 pixels. The letters start
    // at 0, 40 and 80, the ideographs at 20 and 60.
    string.text = u"H\u4E00H\u4E00H";
    string.points = {{0, 30 * QUFixedOne}};
    // The point at 30 and the rise of 10 put the baseline at 40.
    string.state = {.setFlags = QDEFontSizeSet | QDERiseSet, .fontSize = 20 * QUFixedOne, .rise = 10 * QUFixedOne};
    string.draw();
    for (const int left : {0, 40, 80}) {
        EXPECT_NEAR(string.ink(left, left + 20).bottom, 40, 1) << left;
        EXPECT_GT(string.ink(left, left + 20).height(), 10) << left;
    }
    // The ideograph is one long horizontal stroke, so its width, not its height, shows that it was
    // really drawn.
    for (const int left : {20, 60}) EXPECT_GT(string.ink(left, left + 20).width(), 12) << left;
}

TEST(Strings, FollowTheTextState) {
    StringCase string(liberation);
    string.text = u"HH";
    string.draw();
    // Each change below is measured against this plain string, and is undone before the next.
    const YRipIRect plain = string.ink();
    const int plainDarkness = string.darkness();
    const Bytes plainPixels = string.canvas.pixels;

    string.bold = true;
    string.draw();
    EXPECT_GT(string.darkness(), plainDarkness);
    string.bold = false;

    // A negative value leans the letters to the right, which pushes the top of the last one past
    // its old edge.
    string.oblique = -20;
    string.draw();
    EXPECT_GT(string.ink().right, plain.right + 5);
    string.oblique = 0;

    // In PDF, mode 3 neither fills nor strokes. Mode 1 strokes the outlines, which leaves ink but
    // not the same pixels as filling.
    string.state.renderMode = 3;
    string.draw();
    EXPECT_EQ(string.darkness(), 0);
    string.state.renderMode = 1;
    string.draw();
    EXPECT_GT(string.darkness(), 0);
    EXPECT_NE(string.canvas.pixels, plainPixels);
    string.state.renderMode = 0;

    string.state.setFlags |= QDEHorizontalScaleSet;
    string.state.horizontalScale = 50 * QUFixedOne;
    string.draw();
    EXPECT_NEAR(string.ink().width(), plain.width() / 2, 2);
    EXPECT_NEAR(string.ink().height(), plain.height(), 1);
    // With this flag the same 50 percent acts on the height, and the width is back to the plain
    // one.
    string.state.setFlags |= VyrScaleVertically;
    string.draw();
    EXPECT_NEAR(string.ink().width(), plain.width(), 1);
    EXPECT_NEAR(string.ink().height(), plain.height() / 2, 2);

    // Dropping the flags is enough to undo the scale, though its value stays in the state.
    string.state.setFlags = QDEFontSizeSet;
    // A quarter turn to the left: the string runs upwards and the tops of its letters point left.
    // Their baseline is thus the right edge of the ink, at x = 60. The offsets of 500 have no
    // effect, since the point alone places the string.
    string.matrix = {0, 1, -1, 0, 500, 500};
    string.points = {{60 * QUFixedOne, 10 * QUFixedOne}};
    string.draw();
    EXPECT_NEAR(string.ink().height(), plain.width(), 2);
    EXPECT_NEAR(string.ink().right, 60, 1);
}

TEST(Strings, StandAtTheirPoints) {
    StringCase string(liberation);
    string.text = u"II";
    // Two points for two letters. The same letter at both makes the gap between their left edges
    // 70 - 5 = 65, whatever its side bearing.
    string.points = {{5 * QUFixedOne, 0}, {70 * QUFixedOne, 50 * QUFixedOne}};
    string.draw();
    EXPECT_NEAR(string.ink(0, 50).bottom, 0, 1);
    EXPECT_NEAR(string.ink(50, 100).bottom, 50, 1);
    EXPECT_NEAR(string.ink(50, 100).left - string.ink(0, 50).left, 65, 1);
}

TEST(Strings, ShowLettersAndFullStopsInAFontThatIsNotThere) {
    // The letter H is code 72, outside the Widths, so it takes the MissingWidth: 800 / 1000 * 40 =
    // 32 pixels. That is where the columns 0, 32 and 64 below come from.
    StringCase string(
        "<</Type/Font/Subtype/TrueType/BaseFont/Unheard-Of/Encoding/WinAnsiEncoding/FirstChar 32/LastChar 33"
        "/Widths[250 250]/FontDescriptor<</Type/FontDescriptor/FontName/Unheard-Of/Flags 32/StemV 90"
        "/MissingWidth 800>>>>");
    string.points = {{0, 0}};
    string.text = u"HHH";
    string.draw();
    EXPECT_GT(string.ink(32, 64).height(), 20);
    // The Cyrillic letter is not in WinAnsiEncoding. Less than 10 pixels of height in its column
    // means that a full stop stands in for it, not a letter.
    string.text = u"H\u0416H";
    string.draw();
    EXPECT_GT(string.ink(0, 32).height(), 20);
    EXPECT_LT(string.ink(32, 64).height(), 10);
}

TEST(Strings, TakeTheReadersInk) {
    StringCase string(liberation);
    // With flags of 0 the text still takes the ink, whereas paths need a flag of their own. The
    // record has to outlive the drawing, as the preference holds its address.
    const QDColorReplacement colors{{0, QUFixedOne, 0}, {0, 0, QUFixedOne}, 0};
    QDSetPreference(QDPrefColorReplacement, reinterpret_cast<int64_t>(&colors));
    QDSetPreference(QDPrefReplaceColors, 1);
    const ScopeExit restore([] { QDSetPreference(QDPrefReplaceColors, 0); });
    // At this size the stem of the letter is several pixels wide, so the pixel in its middle is
    // pure ink without smoothed edges.
    string.state.fontSize = 100 * QUFixedOne;
    string.text = u"I";
    string.points = {{0, 0}};
    string.draw();
    EXPECT_EQ(string.canvas.at((string.ink().left + string.ink().right) / 2, 30), blue);
}

}  // namespace
}  // namespace nimbrel::test
