// The fonts of form fields, as hosts ask for them.
#include <nimbrel/form_fonts.h>

#include "common/document_fixture.h"
#include "fonts/font_fixture.h"
#include "fonts/font_record.h"
#include "platform/code_page_conversion.h"
#include "support/text/pdf_text.h"

namespace nimbrel::test {
namespace {

// Goes into the catalog, object 1. The references count on onePage to number the objects it is
// given from 5, in their order.
constexpr char fonts[] = "/AcroForm<</Fields[]/DR<</Font<</Helv 5 0 R/LiberationMono 6 0 R>>>>>>";

/// A form whose Helv is a Times in disguise, and whose LiberationMono has codes of its own.
TestDoc form() {
    // The encodings matter to the tests: a WinAnsi font can serve a request as it is, while the
    // MacRoman one gets a companion under another name.
    return TestDoc(onePage("", "",
                           {"<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>",
                            "<</Type/Font/Subtype/TrueType/BaseFont/LiberationMono/Encoding/MacRomanEncoding>>"},
                           "", fonts));
}

// Gives the entry of the form's default resources itself, so that comparing `bits` tells whether
// two results are the same object.
QabObj sharedFont(const TestDoc& doc, std::string_view name) {
    return get(get(get(get(doc.obj(1), atom::AcroForm), atom::DR), atom::Font), atomOf(name));
}

// Holds the records of one request from construction to destruction. Declare it after its
// document, so that the records are released while the document is still open.
class FontResources {
public:
    // The text is passed as raw bytes, so its length is twice the number of units.
    FontResources(const TestDoc& doc, std::u16string_view text, std::string_view font, bool addToDR = true,
                  bool embed = true)
        : records_(QDPelandiFormAcquireFontResEx(doc.objects(), reinterpret_cast<const char*>(text.data()),
                                                 int32_t(2 * text.size()), QDFormTextUTF16, atomOf(font), &count_,
                                                 addToDR, embed, &box_)) {}
    ~FontResources() { QDPelandiFormReleaseFontRes(records_, count_); }

    int32_t count() const { return count_; }
    const QUFixedRect& box() const { return box_; }
    // The index must be below count().
    const QDPelandiFormFontRes& operator[](size_t i) const { return records_[i]; }

    /// Such as "1252 Helv 1:ab" or, for a fallback font, "932 !NotoSansCJKJP 0:xy".
    std::string summary() const {
        std::string text;
        // A record can have units in its own font, in the fallback font or in both. A part without
        // units is left out, which is why most expected texts have no exclamation mark. The units
        // are taken by count, not up to a terminator.
        const auto add = [&](int page, const char* mark, QUAtom name, uint32_t kind, const char16_t* units, int32_t n) {
            if (n > 0)
                text += formatted("%d %s%s %u:", page, mark, std::string(atomName(name)).c_str(), kind) +
                        toUtf8({units, size_t(n)}) + "; ";
        };
        for (const QDPelandiFormFontRes& r : std::span(records_, count_)) {
            add(r.codePage, "", r.name, r.kind, r.units, r.count);
            add(r.codePage, "!", r.fallbackName, r.fallbackKind, r.fallbackUnits, r.fallbackCount);
        }
        return text;
    }

private:
    // The order of these members matters. The call that initialises records_ also fills count_ and
    // box_; if they were declared after it, their own initialisers would then set them back to
    // zero.
    int32_t count_ = 0;
    QUFixedRect box_{};
    QDPelandiFormFontRes* records_;
};

TEST(FormFonts, ShareATextOutAmongFonts) {
    const std::pair<const char*, std::pair<std::u16string, std::string>> cases[] = {
        {"Helv", {u"banana\n\u20AC", "1252 Helv 1:abn\u20AC; "}},
        {"Helv", {u"ab\u3042", "1252 Helv 1:ab; 932 !NotoSansCJKJP 0:\u3042; "}},
        {"Helv", {u"a\u03BB", "1200  2:\u03BB; 1252 Helv 1:a; "}},
        // The code pages 950 and 949 have these, but not the CMaps of their fonts.
        {"Helv", {u"\u6642\uFF5E\uFFE5", "950 !NotoSansCJKTC 0:\u6642; 932 !NotoSansCJKJP 0:\uFF5E\uFFE5; "}},
        {"Noto Sans CJK KR", {u"\uBD80\u20AC", "1252 !LiberationSans 1:\u20AC; 949 Noto Sans CJK KR 0:\uBD80; "}},
        {"LiberationSans", {u"ab", "1252 LiberationSans 1:ab; "}},
        {"Unknown", {u"ab", "1252 Arial 1:ab; "}},
    };
    for (const auto& [font, expected] : cases) {
        // A request can add fonts to the document, so each case starts with a new form.
        const TestDoc doc = form();
        EXPECT_EQ(FontResources(doc, expected.first, font).summary(), expected.second);
    }
}

TEST(FormFonts, CodesAndWidthsFollowTheEncodingOfTheSharedFont) {
    const TestDoc doc = form();
    const TestDoc plain;
    // The form's Helv is WinAnsi and has the euro at 128. The plain document gets a Helv with the
    // euro at 160, its place in PDFDocEncoding. Widths and box are those of Helvetica either way.
    for (const auto& [document, euro] : {std::pair(&doc, 128), std::pair(&plain, 160)}) {
        const FontResources resources(*document, u"A\u20AC", "Helv");
        ASSERT_EQ(resources.count(), 1);
        EXPECT_EQ(resources[0].codes[0], 'A');
        EXPECT_EQ(resources[0].widths[0], 667);
        EXPECT_EQ(resources[0].codes[1], euro);
        EXPECT_EQ(resources[0].widths[1], 556);
        EXPECT_EQ(resources.box().top, 931 * QUFixedOne);
    }
}

TEST(FormFonts, ASharedFontOfAnotherEncodingStaysAsItIs) {
    const TestDoc doc = form();
    // Taken before the request, so that the comparison shows whether the entry was replaced.
    const QabObj old = sharedFont(doc, "LiberationMono");
    const FontResources resources(doc, u"ab", "LiberationMono");
    EXPECT_EQ(sharedFont(doc, "LiberationMono").bits, old.bits);
    EXPECT_EQ(getName(old, atom::Encoding), atom::MacRomanEncoding);
    EXPECT_EQ(resources[0].name, "LiberationMono_Win"_atom);
    EXPECT_EQ(getName(resources[0].font, atom::Name), "LiberationMono_Win"_atom);
    EXPECT_EQ(sharedFont(doc, "LiberationMono_Win").bits, resources[0].font.bits);
    // The temporary lives until the end of the statement, so its record may still be read here.
    // The text differs from the first one, because the font must be found by its name and
    // encoding, not by its letters.
    EXPECT_EQ(FontResources(doc, u"c", "LiberationMono")[0].font.bits, resources[0].font.bits) << "it is used again";
}

TEST(FormFonts, ASharedFontThatLacksALetterStaysAsItIs) {
    const TestDoc doc(onePage("", "", {}, "",
                              "/AcroForm<</Fields[]/DR<</Font<</Helv<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                              ">>>>>>"));
    // Without an Encoding the font has the standard one, which covers both characters but has no
    // accented letters. Only the next request therefore needs a second font.
    EXPECT_EQ(FontResources(doc, u"e'", "Helv")[0].name, "Helv"_atom);
    const FontResources resources(doc, u"\u00E9", "Helv");
    EXPECT_EQ(resources[0].name, "Helv_S"_atom);
    // The code in the record is an index into the encoding of the new font, and must name the
    // letter there.
    EXPECT_EQ(QDFontFromQabObj(resources[0].font)->glyphNames[resources[0].codes[0]], atom::eacute);
    EXPECT_FALSE(has(sharedFont(doc, "Helv"), atom::Encoding));
    EXPECT_EQ(FontResources(doc, u"\u00E8\u02C6", "Helv")[0].font.bits, resources[0].font.bits) << "it is used again";
}

TEST(FormFonts, WithoutEmbeddingOneFontServesAllTexts) {
    const TestDoc doc(onePage(""));
    QabObj first{};
    // Two Greek letters and a Cyrillic one, asked for one at a time. The first font is remembered
    // and the later requests must return the same object.
    for (const char16_t unit : {u'\u03BB', u'\u03BC', u'\u0416'}) {
        int32_t count = 0;
        QDPelandiFormFontRes* records =
            QDPelandiFormAcquireFontResEx(doc.objects(), reinterpret_cast<const char*>(&unit), 2, QDFormTextUTF16,
                                          "LiberationSans"_atom, &count, /*addToDR=*/true, /*embed=*/false, nullptr);
        ASSERT_EQ(count, 1);
        if (isNull(first)) first = records->font;
        EXPECT_EQ(records->font.bits, first.bits);
        const QDFont font = QDFontFromQabObj(records->font);
        int16_t width = 0;
        // A host lays out text with the widths in the record, while a viewer uses those in the
        // font, so the two must agree for letters that came later too.
        QDFontGetCodeWidth(font, records->codes[0], &width, false);
        EXPECT_EQ(width, records->widths[0]);
        QDPelandiFormReleaseFontRes(records, count);
    }
    const QabObj descendant = at(get(first, atom::DescendantFonts), 0);
    EXPECT_FALSE(has(get(descendant, atom::FontDescriptor), atom::FontFile2));
    // The page began without a form; the request made one, and a form must have its Fields even if
    // there are none.
    EXPECT_TRUE(isArray(get(get(doc.obj(1), atom::AcroForm), atom::Fields)));
    // The CMap of Korean fonts lacks this letter.
    const FontResources latin(doc, u"\u0127", "Noto Sans CJK KR", /*addToDR=*/true, /*embed=*/false);
    EXPECT_EQ(latin.summary(), "0 !LiberationSansCID 2:\u0127; ");
}

TEST(FormFonts, ASecondDocumentIsServedAfterTheFirstHasClosed) {
    // The first document closes at the end of its round. Whatever is remembered about its fonts
    // must not be handed to the second, where those objects do not exist.
    for (int i = 0; i < 2; ++i) {
        const TestDoc doc(onePage(""));
        const FontResources resources(doc, u"\u0160", "TiRo");
        EXPECT_EQ(resources[0].widths[0], 556);
    }
}

TEST(FormFonts, AreCreatedByName) {
    const TestDoc doc = form();
    // A name in the form's resources gives that very object, one that nobody knows gives
    // Helvetica, and an installed Korean font gets a Unicode CMap.
    EXPECT_EQ(QDPelandiFormCreateFont(doc.objects(), "Helv"_atom).bits, sharedFont(doc, "Helv").bits);
    EXPECT_EQ(getName(QDPelandiFormCreateFont(doc.objects(), "Unheard Of"_atom), atom::BaseFont), atom::Helvetica);
    const QabObj korean = QDPelandiFormCreateFont(doc.objects(), "Noto Sans CJK KR"_atom);
    EXPECT_EQ(getName(korean, atom::Encoding), atom::UniKS_UCS2_H);
}

TEST(FormFonts, CharactersAreCountedToTheFirstCodePageThatHasThem) {
    uint16_t pages[4];
    QDGetCodePageFromUnicodeString(u"a\u0142\u65E5\u0915", 4, 1252, pages);
    EXPECT_EQ(std::vector(pages, pages + 4), (std::vector<uint16_t>{1252, 1250, 950, 0}));
    QDGetCodePageFromUnicodeString(u"a\u0142\u65E5\u0915", 4, 932, pages);
    EXPECT_EQ(std::vector(pages, pages + 4), (std::vector<uint16_t>{932, 949, 932, 0}));
}

}  // namespace
}  // namespace nimbrel::test
