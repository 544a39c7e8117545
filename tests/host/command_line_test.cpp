// The example host, run as a user runs it.
#include "common/pdf_builder.h"
#include "common/testing.h"

namespace nimbrel::test {
namespace {

// GoogleTest builds a new fixture for each test, so each one has its own folder and may overwrite
// in.pdf without touching the sample.
class Host : public testing::Test {
protected:
    Host() { folder.write("in.pdf", readFile(SAMPLE_DOCUMENT)); }

    /// The output includes standard error.
    CommandResult nimbrel(const std::string& arguments) const {
        // Changing into the folder first lets tests use bare file names and find the same names in
        // messages. The arguments reach the shell as they stand, so a value with a space needs its
        // own quotes.
        return run("cd " + folder.path() + " && '" HOST_PROGRAM "' " + arguments + " 2>&1");
    }

    // With said left empty, find returns 0, so just the exit status is checked.
    void expect(const std::string& arguments, int status, std::string_view said = "") const {
        const CommandResult result = nimbrel(arguments);
        EXPECT_EQ(result.status, status) << arguments << ": " << result.output;
        EXPECT_NE(result.output.find(said), std::string::npos) << arguments << ": " << result.output;
    }

    const TempFolder folder;
};

TEST_F(Host, DescribesReadsAndDrawsTheSample) {
    expect("info in.pdf", 0, "Pages: 1\n");
    // A range may run past the last page if it starts within the document: 1-9 works on this
    // single page, while 2-3 fails in a later test.
    expect("text --pages 1-9 in.pdf", 0, "translucent shapes.\n");
    EXPECT_TRUE(nimbrel("text in.pdf").output.ends_with('\f'));

    expect("render --dpi 36 in.pdf page-%d.ppm", 0);
    EXPECT_TRUE(readFile(folder.file("page-1.ppm")).starts_with("P6\n200 120\n255\n"));
    expect("print --dpi 36 in.pdf sheet.ppm", 0);
    EXPECT_TRUE(readFile(folder.file("sheet.ppm")).starts_with("P6\n200 120\n255\n"));
    expect("render in.pdf page.png", 0);
    EXPECT_TRUE(readFile(folder.file("page.png")).starts_with("\x89PNG"));
}

TEST_F(Host, SavesOverItsInputAndAsksForThePassword) {
    expect("save --title Übung --encrypt aes-256 --user-password u --owner-password o in.pdf in.pdf", 0);
    expect("info in.pdf", 1, "password");
    expect("info --password wrong in.pdf", 1, "password");
    expect("info --password u in.pdf", 0, "Title: Übung\n");
    EXPECT_EQ(run("qpdf --check --password=o " + folder.file("in.pdf")).status, 0);
}

TEST_F(Host, WritesContentsAnewAndKeepsThoseItCannotRead) {
    const std::string text = nimbrel("text in.pdf").output;
    EXPECT_EQ(nimbrel("save --rewrite in.pdf out.pdf").output, "Wrote 1 page to out.pdf\n");
    EXPECT_EQ(nimbrel("text out.pdf").output, text);
    // With --qdf the streams come out uncompressed, so the operator can be found as plain text:
    // the rewritten page must still draw its image under the name Im0.
    EXPECT_NE(run("cd " + folder.path() + " && qpdf --qdf out.pdf -").output.find("/Im0 Do"), std::string::npos);

    // The cm operator takes six numbers and gets three here. The save still succeeds, reports the
    // page and carries its contents over.
    folder.write("bad.pdf", buildPdf(onePage("1 2 3 cm")));
    expect("save --rewrite bad.pdf out.pdf", 0, "bad.pdf: Page 1 stays as it is.");
    EXPECT_NE(readFile(folder.file("out.pdf")).find("1 2 3 cm"), std::string::npos);
}

TEST_F(Host, MergesInputsAndWritesNothingWhenOneCannotBeCopied) {
    expect("save --title locked --encrypt aes-256 --user-password u --owner-password o in.pdf locked.pdf", 0);
    // The last name is the output. One password serves the whole list although in.pdf needs none,
    // and an input may occur twice: 1 + 1 + 1 pages.
    expect("merge --password o in.pdf locked.pdf in.pdf out.pdf", 0);
    EXPECT_EQ(run("qpdf --check " + folder.file("out.pdf")).status, 0);
    expect("info out.pdf", 0, "Pages: 3\n");

    expect("merge in.pdf locked.pdf none.pdf", 1, "nimbrel: locked.pdf: ");
    expect("merge --password wrong in.pdf locked.pdf none.pdf", 1, "nimbrel: locked.pdf: The password is wrong.");
    expect("merge in.pdf missing.pdf none.pdf", 1, "nimbrel: missing.pdf: ");
    expect("info none.pdf", 1);
    expect("merge in.pdf", 2);
}

TEST_F(Host, StampsPagesWhereTheirViewersSeeTheLowerLeft) {
    // pdftotext measures from the top left of the media box as viewed. The stamp starts 18 points
    // from the left edge of the crop box. With Rotate 270 the top of the page is viewed on the
    // left: the crop box ends 60 short of the media box there, so x is 60 + 18 = 78. Its left
    // edge, 10 further in, is viewed at the bottom and lifts y from 172.2 to 162.2. A user unit of
    // 2 halves the distance: 18 / 2 = 9.
    const std::pair<const char*, const char*> cases[] = {
        {"/MediaBox[50 60 250 360]", R"(xMin="18.0000)"},
        {"/MediaBox[50 60 250 360]/Rotate 90", R"(xMin="18.000000" yMin="172.2)"},
        {"/MediaBox[50 60 250 360]/CropBox[60 60 250 300]/Rotate 270", R"(xMin="78.000000" yMin="162.2)"},
        {"/MediaBox[0 0 200 300]/UserUnit 2", R"(xMin="9.000000" yMin="286.1)"}};
    for (const auto& [entries, place] : cases) {
        // The page doubles its scale and never restores it. A stamp that inherited this matrix
        // would land at twice the distance.
        folder.write("page.pdf", buildPdf(onePage("2 0 0 2 0 0 cm", "", {}, entries)));
        EXPECT_EQ(nimbrel("stamp --text Quax page.pdf out.pdf").output, "Wrote 1 page to out.pdf\n");
        const std::string words = run("pdftotext -bbox " + folder.file("out.pdf") + " -").output;
        EXPECT_NE(words.find(place), std::string::npos) << entries << words;
    }
    EXPECT_EQ(nimbrel("stamp --text 検印 --font NotoSansCJKJP in.pdf seal.pdf").output, "Wrote 1 page to seal.pdf\n");
    EXPECT_NE(nimbrel("text seal.pdf").output.find("検印"), std::string::npos);
    EXPECT_EQ(nimbrel("stamp --text a --font 'Nimbus Sans' in.pdf seal.pdf").output, "Wrote 1 page to seal.pdf\n")
        << "its face is not named so";
    expect("stamp --text 検印 --font 'Liberation Sans' in.pdf none.pdf", 1, "lacks some character");
    expect("stamp --text a --font 'No Such' in.pdf none.pdf", 1, "no font");
    EXPECT_EQ(readFile(folder.file("none.pdf")), "");
}

TEST_F(Host, FailuresNameTheFileAndWrongUsageExitsWithTwo) {
    folder.write("junk.pdf", "not a document");
    expect("info missing.pdf", 1, "nimbrel: missing.pdf: ");
    expect("text junk.pdf", 1, "nimbrel: junk.pdf: ");
    // At 36 dpi the page has 200 by 120 pixels, so 9999 dpi would give 55550 by 33330, about 1850
    // million. Printing to PostScript at 4000 dpi comes to some 296 million and must still
    // succeed.
    expect("render --dpi 9999 in.pdf out.ppm", 1, "256 million pixels");
    expect("print --dpi 4000 in.pdf out.ps", 0);
    expect("render in.pdf no/folder.ppm", 1, "no/folder.ppm");
    expect("save in.pdf no/folder.pdf", 1, "no/folder.pdf");
    expect("--resources nowhere info in.pdf", 1, "nowhere");
    for (const char* arguments : {"text --pages 2 in.pdf", "render --pages 2-3 in.pdf out.png",
                                  "print --pages 2 in.pdf out.ps", "stamp --pages 2 --text a in.pdf out.pdf"})
        expect(arguments, 1, "no page 2");
    for (const char* arguments : {"", "print in.pdf", "render in.pdf", "text --pages 3-1 in.pdf",
                                  "text --pages 0-1 in.pdf", "save --incremental --linearize in.pdf out.pdf"})
        expect(arguments, 2);
}

TEST_F(Host, DrawsAndPrintsOverNoDocument) {
    const std::string sample = readFile(folder.file("in.pdf"));
    folder.write("in", sample);
    folder.write("other.pdf", sample);
    for (const char* verb : {"render", "print"}) {
        // Where the file system minds case, OTHER.PDF names no existing file, so its ending must
        // be enough for the refusal. The third pair has no ending, but ./in is the input itself,
        // spelt another way.
        expect(verb + std::string(" in.pdf other.pdf"), 1, "other.pdf is left alone");
        expect(verb + std::string(" in.pdf OTHER.PDF"), 1, "OTHER.PDF is left alone");
        expect(verb + std::string(" in ./in"), 1, "./in is left alone");
    }
    EXPECT_EQ(readFile(folder.file("in")), sample);
    EXPECT_EQ(readFile(folder.file("other.pdf")), sample);
}

TEST_F(Host, InCMarksWordsInAnyScriptAndAcrossLines) {
    // The literal is split after \xDF because the e that follows would be read as another
    // hexadecimal digit. The word starlight matches only if the hyphen at the line end is dropped
    // and the two lines are joined.
    folder.write("words.pdf", buildPdf(onePage("BT /F 10 Tf 10 80 Td (Stra\xDF"
                                               "e) Tj 0 -12 Td (bright star-) Tj "
                                               "0 -12 Td (light shines) Tj ET",
                                               "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica"
                                               "/Encoding/WinAnsiEncoding>>>>")));
    for (const char* word : {"Straße", "starlight"})
        EXPECT_EQ(run("'" HIGHLIGHT_WORD_PROGRAM "' '" RESOURCE_FOLDER "' " + folder.file("words.pdf") + " " + word +
                      " " + folder.file("marked.pdf"))
                      .output,
                  "Marked: 1\n")
            << word;
    EXPECT_EQ(run("qpdf --check " + folder.file("marked.pdf")).status, 0);
}

TEST_F(Host, InCMakesADocumentWithTextAPathAndAnImage) {
    const std::string made = folder.file("made.pdf");
    EXPECT_EQ(run("'" MAKE_DOCUMENT_PROGRAM "' '" RESOURCE_FOLDER "' " + made).status, 0);
    EXPECT_EQ(run("qpdf --check " + made).status, 0);
    EXPECT_EQ(run("pdftotext " + made + " - | head -1").output, "Made with Nimbrel\n");
    EXPECT_NE(run("pdffonts " + made).output.find("yes yes"), std::string::npos) << "an embedded subset";
    // The middle of the triangle and of a square of the image.
    const std::string picture = run("pdftoppm -r 72 " + made).output;
    // Counts back from the end, so the length of the PPM header does not matter. The picture is
    // 400 by 300 with 3 bytes a pixel: (110, 200) starts 3 * (100 * 400 - 110) = 119670 bytes
    // before the end.
    const auto pixel = [&](size_t x, size_t y) {
        return picture.substr(picture.size() - 3 * ((300 - y) * 400 - x), 3);
    };
    EXPECT_EQ(pixel(110, 200), std::string("\0\0\xFF", 3));
    EXPECT_EQ(pixel(230, 110), "\xE6\x3C\x3C");
}

}  // namespace
}  // namespace nimbrel::test
