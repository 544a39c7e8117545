/*
 * Checks how content streams are split into tokens, by printing the tokens as one line of text and
 * comparing it. The same cases run through ContentLexer over memory and through QDPageStmLex over
 * a stream, which must agree. The last test reads through QDPageStmGetToken, which fills a record
 * of limited size and reports how many bytes it consumed.
 */
#include "objects/read/content_lexer.h"

#include "common/testing.h"
#include "support/files/stream.h"
#include "support/format.h"

namespace nimbrel {
namespace {

using Kind = ContentToken::Kind;

/// The tokens that `next` gives, separated by bars, with strings in parentheses and reals marked.
template <class Next>
std::string describe(Next next) {
    std::string out;
    for (ContentToken token; (token = next()).kind != Kind::End; out += '|') {
        // The token's text is added after the number, so the expected lines also require that
        // number tokens carry no text.
        if (token.kind == Kind::Integer) out += std::to_string(token.integer);
        if (token.kind == Kind::Real) out += formatted("%gr", token.real);
        out += token.isString() ? "(" + std::string(token.text) + ")" : std::string(token.text);
    }
    return out;
}

std::string tokensOf(std::string_view text, HexPadding padding = HexPadding::Back) {
    ContentLexer lexer(asBytes(text), padding);
    return describe([&] { return lexer.next(); });
}

TEST(ContentLexer, ReadsTheSameTokensFromMemoryAndFromStreams) {
    // Numbers are read leniently: a lone point is 0, 1.2.3 stops at 1.2, and an integer too big
    // for 32 bits becomes 0. Letters that form no exponent make the whole a word, as in 12e. An
    // odd hex digit is padded, so 305 gives the bytes 30 50, and an incomplete escape such as #2
    // stays as written.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"12.5 -.5 . +7 4. 1.2.3 --2.5", "12.5r|-0.5r|0r|7|4r|1.2r|0|"},
        {"2147483648 -2147483648 99999999999999999999999", "0|-2147483648|0|"},
        {"-7.5e-06 1.5E+2 2.e1 1e-05 1e5", "-7.5e-06r|150r|20r|1e-05r|100000r|"},
        {"12abc 12e 1e5x T* ' \" d0", "12abc|12e|1e5x|T*|'|\"|d0|"},
        {"(a(b)c)(a\\)b)(\\101\\\nb)", "(a(b)c)|(a)b)|(Ab)|"},
        {"<41 42><305><>", "(AB)|(0P)|()|"},
        {"<</K[1 2]>>BDC", "<<|/K|[|1|2|]|>>|BDC|"},
        {"/A#20B/C /A#2 /\n/#41\xE9", "/A B|/C|/A#2|/|/A\xE9|"},
        {"Tj%x\n1%x\n.5%x\r/N%x\n]%x", "Tj|1|0.5r|/N|]|"},
        {") \\ # $ q > Q", "q|Q|"},
    };
    for (const auto& [text, expected] : cases) {
        EXPECT_EQ(tokensOf(text), expected);
        MemoryStream stream(asBytes(text));
        // The state carries what the lexer must remember between calls, so each case starts with a
        // new one.
        ContentLexState state;
        EXPECT_EQ(describe([&] { return QDPageStmLex(stream, state); }), expected);
    }
    // With padding in front, the same digits give 03 05 instead of 30 50.
    EXPECT_EQ(tokensOf("<305>", HexPadding::Front), "(\x03\x05)|");
}

TEST(ContentLexer, RaisesForMalformedTokens) {
    EXPECT_RAISES(error::UnterminatedString, tokensOf("(abc"));
    EXPECT_RAISES(error::UnterminatedString, tokensOf("<41"));
    EXPECT_RAISES(error::BadHexString, tokensOf("<4G>"));
    // A well-formed string of a million bytes must be read without an error here; the limit on
    // length tested below belongs to QDPageStmGetToken.
    EXPECT_RAISES(0, tokensOf("(" + std::string(1'000'000, 'x') + ")"));
}

TEST(ContentLexer, ContinuesACommentInTheNextData) {
    ContentLexer lexer(asBytes("% one"));
    EXPECT_EQ(lexer.next().kind, Kind::End);
    // The first data ends inside the comment, so "two" still belongs to it and the line end closes
    // it.
    lexer.continueIn(asBytes("two\nq"));
    EXPECT_EQ(lexer.next().text, "q");
}

TEST(ContentLexer, FillsAHostsTokenRecord) {
    const std::string longString = "(" + std::string(300, 'x') + ")";
    const std::string text = " 12.5/F1<EFBBBF41>" + longString + longString + "40000.0";
    MemoryStream stream(asBytes(text));
    QDPageStmToken token;
    // Every call moves the same stream forward, so the checks below depend on their order.
    const auto next = [&] { return QDPageStmGetToken(&stream, 0, nullptr, nullptr, &token); };

    // The count includes the leading space. The value is in 16.16 form: 12.5 * 65536 = 0x000C8000.
    EXPECT_EQ(next(), 5u);
    EXPECT_EQ(token.value, 0x000C8000);
    next();
    EXPECT_EQ(token.kind, QDTokenWord);
    EXPECT_STREQ(token.text, "/F1");
    next();
    // The UTF-8 mark EF BB BF and the A arrive as big-endian UTF-16, FE FF 00 41. The zero byte is
    // why length is needed here.
    EXPECT_EQ(std::string(token.text, token.length), std::string("\xFE\xFF\0A", 4));
    next();
    // The record keeps 255 of the 300 bytes. The same string read with a callback is handed over
    // whole.
    EXPECT_EQ(token.length, 255u);
    int32_t received = 0;
    QDPageStmGetToken(
        &stream, 0, [](const char*, int32_t count, void* out) { *static_cast<int32_t*>(out) = count; }, &received,
        &token);
    EXPECT_EQ(received, 300);
    // 40000 does not fit the 16.16 value. The number is consumed all the same, so the next call
    // finds the end and returns 0.
    EXPECT_RAISES(error::NumberOutOfRange, next());
    EXPECT_EQ(next(), 0u);

    // The parentheses count: 31998 + 2 is exactly the 32000 bytes allowed, and one more raises.
    for (const size_t length : {31'998, 31'999}) {
        const std::string string = "(" + std::string(length, 'x') + ")";
        MemoryStream longest(asBytes(string));
        const auto read = [&] { return QDPageStmGetToken(&longest, 0, nullptr, nullptr, &token); };
        if (length == 31'998)
            EXPECT_EQ(read(), 32'000u);
        else
            EXPECT_RAISES(error::TooComplex, read());
    }
}

}  // namespace
}  // namespace nimbrel
