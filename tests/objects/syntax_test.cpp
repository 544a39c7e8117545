/*
 * Checks how values are parsed and how objects are loaded, mostly by writing the result back with
 * textOf and comparing strings. The Syntax tests largely call the parser directly, where a value
 * that is broken off gives null or raises an error. The Loading tests put such faults into the
 * objects of a file, where reading goes on and keeps what it can. The last ones bound the memory
 * and stack that a hostile arrangement of objects can use up.
 */
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

using namespace std::string_literals;

TEST(Syntax, ValuesReadAndWriteBack) {
    // A reference stays only if its object exists: number 0, number 99 and generation 5 become
    // null. The last of two equal keys wins. An odd hex digit is filled up with 0, so "4" becomes
    // 40, the "@". An octal escape takes three digits and keeps the low byte: 777 is 511, or FF,
    // and the fourth 7 is a character of its own. Whole numbers beyond 2147483647 become reals,
    // and a name of 10241 characters is too long.
    const std::pair<std::string, std::string> cases[] = {
        {"[1 0 R 2]", "[ 1 0 R 2]"},
        {"[0 0 R 99 0 R 1 5 R]", "[null null null]"},
        {"<< /A 1 /B 2 /A 3 /B 4 >>", "<</ 1/A 3/B 4>>"},
        {"<</Type /Page /Count 5 /Gone null>>", "<</Type/Page/Count 5>>"},
        {"[<41 4> <4 1> <4x1> <> ()]", "[(A@)(A)(A)()()]"},
        {"(a\\)b(c)\\101\\7777\\\r\n\r\n\\q)",
         "(a\\)b\\(c\\)A\xFF"
         "7\\r\\nq)"},
        {"[/A#42 /A#4G / /A#20B /A#00B]", "[/AB/A#234G//A#20B/A]"},
        {"[- +x --5 12abc 12e- .5 -.25 4. 1.0e3]", "[0 0 0 12 12 0.5 -0.25 4 1000]"},
        {"[1e5 2.5E+2 -2e-05 1e-90]", "[100000 250 -0.00002 0]"},
        {"[12345678.9 2147483647 3000000000 100000.7]", "[12345678 2147483647 3000000000.0 100000.7]"},
        {"[1\f2%comment\r3 true false null]", "[1 2 3 true false null]"},
        {"[1 2", "null"},
        {"[1 obj]", "null"},
        {"[1 } 2]", "null"},
        {"[R]", "null"},
        {"[/" + std::string(10241, 'x') + "]", "null"},
    };
    const TestPdf pdf;
    for (const auto& [text, written] : cases) EXPECT_EQ(textOf(pdf.parse(text)), written) << text.substr(0, 60);
    EXPECT_EQ(kindOf(pdf.parse("2147483648")), QabReal);
}

TEST(Syntax, MalformedValuesRaise) {
    const TestPdf pdf;
    EXPECT_RAISES(error::BadHexString, pdf.parse("<41 x1>"));
    EXPECT_RAISES(error::BadDict, pdf.parse("<</A>>"));
    EXPECT_RAISES(error::BadDict, pdf.parse("<<(A) 1>>"));
    EXPECT_RAISES(error::ObjectTooComplex, pdf.parse(std::string(513, '[') + std::string(513, ']')));
    const std::string deepest = std::string(512, '[') + std::string(512, ']');
    EXPECT_EQ(textOf(pdf.parse(deepest)), deepest);
    // The limit of 512 levels holds for values put together in memory too: one more array around
    // the deepest one raises.
    EXPECT_RAISES(error::ObjectTooComplex, textOf(makeArray(pdf.doc(), {pdf.parse(deepest)})));
}

TEST(Syntax, TokensMayStraddleTheReadersBlocks) {
    std::string array = "[";
    // The pieces grow with i and come to some 46,000 bytes, so block ends fall at varying places
    // within names, numbers and strings.
    for (int i = 0; i < 2000; ++i) array += formatted("/N#41me%d %d.5(s%d)", i, i, i);
    const TestPdf pdf({array + "]"});
    EXPECT_EQ(textOf(pdf.obj(1)), textOf(pdf.parse(array + "]")));
    // A round adds three elements, so the name of the last round is at 3 * 1999.
    EXPECT_EQ(asName(at(pdf.obj(1), 3 * 1999)), atomOf("NAme1999"));
}

TEST(Syntax, OnlyValidUtf8TextIsConverted) {
    // The same marked UTF-8 text stands in an array, alone as an object, in the file's ID and in
    // the encryption dictionary. Only the array's valid string turns into UTF-16; FF cannot occur
    // in UTF-8, so its neighbour keeps its bytes.
    const TestPdf pdf({"[<EFBBBF41> <EFBBBFFF>]", "<EFBBBF41>"},
                      "/Root 1 0 R/ID[<EFBBBF41><EFBBBF42>]/Encrypt<</O<EFBBBF41>>>");
    EXPECT_EQ(asString(at(pdf.obj(1), 0)), "\xFE\xFF\0A"s);
    EXPECT_EQ(asString(at(pdf.obj(1), 1)), "\xEF\xBB\xBF\xFF");
    EXPECT_EQ(asString(pdf.obj(2)),
              "\xEF\xBB\xBF"
              "A");
    EXPECT_EQ(getString(QabDocGetEncryptDict(pdf.doc()), atom::O),
              "\xEF\xBB\xBF"
              "A");

    char* second = nullptr;
    ASSERT_TRUE(QabDocGetID(pdf.doc(), &second, nullptr, nullptr, nullptr));
    EXPECT_STREQ(second,
                 "\xEF\xBB\xBF"
                 "B");
    // The caller owns the string that QabDocGetID handed out.
    QUfree(second);
}

TEST(Syntax, UnsignedPermissionsKeepTheirBitsOnEveryPath) {
    const Objects objects = withCatalog({"<</P 4294967292/Other 4294967292>>", "4294967292", "4294967292"});
    // The dictionary is given directly, then as object 3, then with its /P in object 4.
    for (const char* encrypt : {"<</P 4294967292>>", "3 0 R", "<</P 4 0 R>>"}) {
        const std::string file = buildPdf(objects, "/Root 1 0 R/Encrypt "s + encrypt);
        // Without the startxref keyword the file has to be repaired, which reads the objects by
        // another path.
        for (const std::string& bytes : {file, withoutStartxref(file)}) {
            const OpenedPdf pdf(bytes, Repair::Allowed);
            // 4294967292 is 2^32 - 4, and its 32 bits read as a signed number are -4. The same
            // number elsewhere stays a real.
            EXPECT_EQ(textOf(get(QabDocGetEncryptDict(pdf.doc()), atom::P)), "-4") << encrypt;
            EXPECT_EQ(kindOf(get(pdf.obj(3), "Other"_atom)), QabReal);
            EXPECT_EQ(kindOf(pdf.obj(5)), QabReal);
        }
    }
}

TEST(Syntax, InlineImageDictionaryStopsAtItsData) {
    const TestPdf pdf;
    size_t consumed = 0;
    const std::string image = "/W 2/D[1 0] ID\r\nEI";
    EXPECT_EQ(textOf(QabParseInlineImageDict(pdf.doc(), asBytes(image), consumed)), "<</W 2/D[1 0]>>");
    // Just one white-space byte after ID is consumed. The line feed may already be image data.
    EXPECT_EQ(image.substr(consumed), "\nEI");

    std::string pairs;
    for (int i = 0; i < 49; ++i) pairs += formatted("/K%d 1 ", i);
    EXPECT_EQ(QabDictLength(QabParseInlineImageDict(pdf.doc(), asBytes(pairs + "ID "), consumed)), 49);
    // In turn: a fiftieth pair, a key without a value, no ID at all, and a bad hex string, which
    // raises BadDict here too.
    for (const std::string& bad : {pairs + "/X 1 ID ", "/W ID "s, "/W 1"s, "/W <x> ID "s})
        EXPECT_RAISES(error::BadDict, QabParseInlineImageDict(pdf.doc(), asBytes(bad), consumed));
}

TEST(Loading, ObjectsThatAreReferencesOrEmpty) {
    // Object 1 leads over 2 to 3 and its array. Objects 4 and 5 refer to each other, which must
    // end in null rather than in a loop.
    const TestPdf pdf({"2 0 R", "3 0 R", "[7]", "5 0 R", "4 0 R", " ", "obj", "99 0 R"});
    EXPECT_EQ(textOf(pdf.obj(1)), "[7]");
    for (const uint32_t number : {4, 6, 7, 8}) EXPECT_TRUE(isNull(pdf.obj(number))) << number;
}

TEST(Loading, FaultsOfSyntaxCostNoMoreThanThemselves) {
    const std::pair<std::string, std::string> cases[] = {
        {"<</F/AAAAAA+Arial,Unicode MS/B 1>>", "<</F/AAAAAA+Arial,Unicode/B 1>>"},
        {"<</Rotate 0 0/B 1>>", "<</Rotate 0/B 1>>"},
        {"[1 0 R  0 R 1 0 R]", "[ 1 0 R 0 1 0 R]"},
        {"<</Type MCR/K[x 1]/B 1>>", "<</Type/MCR/K[/x 1]/B 1>>"},
        {"<</A/B/C>>", "<</A/B>>"},
        {"<</A 1>/B<x41>/D 2 } ] R/E 3>>", "<</A 1/B(A)/D 2/E 3>>"},
        {"<</A 0.5" + std::string(20000, '0') + "/B 1>>", "<</A 0.5/B 1>>"},
        {"<</A[1 2/B 1>>", "<</A[1 2/B 1]>>"},
        {"<</A 1/B[2 3 0 R", "<</A 1/B[2 3 0 R]>>"},
        {"junk <</A 1>>", "<</A 1>>"},
        {"<</A(b\\(c :-( )/B(d(e)f)/C 1>>", "<</A(b\\(c :-\\( )/B(d\\(e\\)f)/C 1>>"},
    };
    for (const auto& [value, read] : cases) {
        // Object 3 exists so that 3 0 R in a broken array does not become null. Its data hold a
        // closing parenthesis: if the unbalanced string were read by the letter, it would run on
        // to there and swallow the entries between.
        const TestPdf pdf({value, "<<>>", stream("", "\x01) x (")});
        EXPECT_EQ(textOf(pdf.obj(1)), read);
    }
    for (const char* value :
         {"<</A 1/Length 3>> >>\nstream\nabc\nendstream", "<</A 1/Length 3\nstream\nabc\nendstream"})
        EXPECT_EQ(dataOf(TestPdf({value}).obj(1)), "abc") << value;
}

TEST(Loading, WrongStreamLengthsAreMendedWithoutDirtying) {
    // One line end before endstream is dropped, not two: "abc\n\n" keeps its first line feed. The
    // third case names the stream itself as its length. In "gheendstream" the search must begin
    // again at the second "e" to find the keyword.
    const std::pair<std::string, std::string> cases[] = {
        {"<</Length 2>>stream\nabcdefghijkle\r\nendstream", "abcdefghijkle"},
        {"<</Length 90>>stream\r\nabcdefgheendstream", "abcdefghe"},
        {"<</Length 1 0 R>>stream\nabc\n\nendstream", "abc\n"},
        {"<</Length -3>>stream\rabc\rendstream", "abc"},
        {"<</Length 3>>stream  \nabc  \r\nendstream", "abc"},
        {"<<>>stream\n" + std::string(8188, 'x') + "endstream", std::string(8188, 'x')},
    };
    for (const auto& [value, data] : cases) {
        const TestPdf pdf({value, stream("", "next")});
        EXPECT_EQ(dataOf(pdf.obj(1)), data);
        // A mended length is not a change by the user, so it must not call for saving.
        EXPECT_FALSE(QabDocGetDirty(pdf.doc()));
    }
}

TEST(Loading, ObjectsThatOverlapCannotMultiplyTheFile) {
    constexpr uint32_t count = 20000;
    // Each string is left open and finds its end in the last object. Reading them all in full
    // would take in the rest of the file 20000 times: at 14 bytes or more for an object, that is
    // about 20000 * 20000 / 2 * 14 = 2.8 billion bytes.
    Objects objects(count, "(");
    objects.push_back(std::string(count, ')'));
    const TestPdf pdf(objects);
    size_t held = 0;
    for (uint32_t number = 1; number <= count; ++number) held += asString(pdf.obj(number)).value_or("").size();
    EXPECT_LT(held, 100'000'000u);
}

TEST(Loading, AChainOfLengthsDoesNotExhaustTheStack) {
    Objects objects;
    // To know its length, a stream has to load the next object, which is again such a stream.
    // Plain recursion would go 20000 calls deep.
    for (int i = 1; i <= 20000; ++i) objects.push_back(formatted("<</Length %d 0 R>>stream\nabc\nendstream", i + 1));
    EXPECT_EQ(dataOf(TestPdf(objects).obj(1)), "abc");
}

}  // namespace
}  // namespace nimbrel::test
