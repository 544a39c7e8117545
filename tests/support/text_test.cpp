/*
 * Checks text objects and the choice of code pages: conversion between PDF strings, UTF-8, host
 * encodings and Unicode, then editing, and then which encoding can hold a given text. Most cases
 * build a text from one form and read it back in another, so a loss on either side shows. The last
 * test compares the table of code pages with the codecs of Python, and needs python3 and the
 * resource folder.
 */
#include "support/text/text.h"

#include "common/testing.h"
#include "support/text/code_pages.h"

namespace nimbrel {
namespace {

using namespace std::literals;

TextPtr fromPdf(std::string_view string) { return TextPtr(QUTextFromSizedQDText(string.data(), string.size())); }

TEST(Text, PdfStringsSurviveTheRoundTrip) {
    // Text that fits PDFDocEncoding takes one byte for each character, and the rest becomes
    // big-endian UTF-16 after FE FF. The last two cases would fit in single bytes, but those bytes
    // would begin with FE FF or EF BB BF and be read as a byte order mark, so they must be written
    // as UTF-16 too.
    const std::pair<std::u16string_view, std::string_view> cases[] = {
        {u"Plain", "Plain"},
        {u"20°•€ž", "20\xB0\x80\xA0\x9E"},
        {u"一", "\xFE\xFF\x4E\0"sv},
        {u"þÿx", "\xFE\xFF\0\xFE\0\xFF\0x"sv},
        {u"ï»¿", "\xFE\xFF\0\xEF\0\xBB\0\xBF"sv},
    };
    for (const auto& [unicode, string] : cases) {
        EXPECT_EQ(pdfStringOf(makeText(unicode).get()), string);
        EXPECT_TRUE(unicodeOf(fromPdf(string).get()) == unicode);
    }
    EXPECT_EQ(utf8Of(fromPdf("\x93\x94\x1E").get()), "fifl°");

    // The literal is split because the e after \x1B would count as another hex digit. The suffix
    // sv keeps the zero bytes, which would otherwise end the string.
    const auto english =
        "\xFE\xFF\0\x1B"
        "enGB\0\x1B\0H\0i"sv;
    const TextPtr text = fromPdf(english);
    EXPECT_EQ(utf8Of(text.get()), "Hi");
    // The two letters e and n, 0x65 and 0x6E, are packed into one number. The language is kept out
    // of the text itself but is written again with it.
    EXPECT_EQ(QUTextGetLanguage(text.get()), 0x656E);
    EXPECT_EQ(pdfStringOf(text.get()), english);
}

TEST(Text, Utf8SizesAreExactAndBadBytesAreReplaced) {
    EXPECT_EQ(utf8Of(TextPtr(QUTextFromSizedUnicode("abcd", QUUTF8, 3)).get()), "abc");
    const TextPtr text(QUTextNew());
    // Five bytes cover the four of the emoji and the stray C0, which becomes U+FFFD. The z lies
    // beyond the size and must not appear.
    QUTextSetSizedUnicode(text.get(), "\xF0\x9F\x98\x80\xC0z", QUUTF8, 5);
    EXPECT_TRUE(unicodeOf(text.get()) == u"\U0001F600\uFFFD");
}

TEST(Text, JoiningKeepsEachHalfReadable) {
    const TextPtr japanese(QUTextFromEncoded("\x93\xFA", QUEncodingJapanese));
    const TextPtr ascii(QUTextFromEncoded("a", QUEncodingRoman)), latin(QUTextFromEncoded("\xE9", QUEncodingRoman));
    QUTextCat(ascii.get(), japanese.get());
    EXPECT_STREQ(QUTextGetEncoded(ascii.get(), QUEncodingRoman), "a\x93\xFA");
    // The text is appended to itself after it has grown, so the second step doubles "é日" rather
    // than adding a single "é". The null ends the list of arguments.
    QUTextCatMany(latin.get(), japanese.get(), latin.get(), nullptr);
    EXPECT_EQ(utf8Of(latin.get()), "é日é日");
}

TEST(Text, Editing) {
    const TextPtr text = makeText(u"aaa\rb\nc\r\n");
    // Matches are taken from the left without overlap, so one "a" of the three is left behind the
    // number.
    QUTextReplaceASCII(text.get(), "aa", TextPtr(QUTextFromInt32(-42)).get());
    // A lone CR, a lone LF and a CR LF pair each become one CR LF, and the pair must not be
    // doubled.
    QUTextNormalizeEndOfLine(text.get());
    EXPECT_EQ(utf8Of(text.get()), "-42a\r\nb\r\nc\r\n");
    EXPECT_EQ(QUTextCmp(makeText(u"ab").get(), makeText(u"abc").get()), -1);
}

TEST(Text, ADestroyedHandleIsRefused) {
    const QUText text = QUTextNew();
    QUTextDestroy(text);
    // Asking whether a destroyed text is empty gives a plain answer, while asking for its content
    // raises an error.
    EXPECT_TRUE(QUTextIsEmpty(text));
    EXPECT_RAISES(error::BadParameter, QUTextGetUnicode(text));
}

TEST(CodePages, TheBestEncodingHoldsTheText) {
    // Also checks that looking for an encoding leaves the text as it was.
    const auto best = [](std::u16string_view unicode, QUHostEncoding preferred) {
        const TextPtr text = makeText(unicode);
        const QUHostEncoding encoding = QUTextGetBestEncoding(text.get(), preferred);
        EXPECT_TRUE(unicodeOf(text.get()) == unicode);
        return encoding;
    };
    EXPECT_EQ(best(u"abc\uF041", QUEncodingCyrillic), QUEncodingRoman);
    EXPECT_EQ(best(u"Привет", QUEncodingRoman), QUEncodingCyrillic);
    EXPECT_EQ(best(u"한글", QUEncodingRoman), QUEncodingKorean);
    EXPECT_EQ(best(u"テスト", QUEncodingJapanese), QUEncodingJapanese);
    // Other East Asian code pages have these characters too, so the preferred encoding decides
    // when it can hold the text.
    EXPECT_EQ(best(u"「①」", QUEncodingKorean), QUEncodingKorean);
    EXPECT_EQ(best(u"Привет \u2603", QUEncodingRoman), QUEncodingCyrillic) << "no code page has a snowman";
    EXPECT_EQ(QUGuessCodePageForUnicode(u"简体"), codePage::SimplifiedChinese);
}

TEST(CodePages, TheTableAgreesWithPython) {
    // Known differences: control codes (such as the five spare Western bytes) and user-defined characters, which
    // are not compared; the euro of 936, which Python lacks; and the kana and Cyrillic that Python adds to 950.
    const test::TempFolder folder;
    // The table is read as 65536 little-endian masks of 16 bits, one for each UTF-16 unit, with a
    // bit for each of the 13 pages in the order of the list. A unit counts as encodable in Python
    // if it survives encoding and decoding unchanged.
    const std::string script = folder.write("compare.py", R"(
import struct, sys
masks = struct.unpack('<65536H', open(sys.argv[1], 'rb').read())
for bit, page in enumerate([874, 932, 936, 949, 950] + list(range(1250, 1258))):
    codec = f'cp{page}'
    different = [unit for unit in range(0xA0, 0xD800)
                 if (chr(unit).encode(codec, 'ignore').decode(codec) == chr(unit)) != bool(masks[unit] >> bit & 1)]
    if different: print(page, len(different))
)");
    const auto result = test::run("python3 " + script + " '" + test::resourceFolder() + "/table/CPT.Tab'");
    EXPECT_EQ(result.status, 0);
    EXPECT_EQ(result.output, "936 1\n950 249\n");
    // The script starts at 0xA0, so this control code needs a check of its own.
    EXPECT_TRUE(QUCodePageCanEncode(codePage::Western, 0x81));
}

}  // namespace
}  // namespace nimbrel
