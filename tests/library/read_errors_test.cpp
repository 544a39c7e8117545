// A file that cannot be read for a moment may cost a draw, but nothing that comes after it.
#include <filesystem>
#include <fstream>

#include "common/failing_reads.h"
#include "common/picture.h"

namespace nimbrel::test {
namespace {

/// A page whose parts lie too far apart to be read together.
Objects spreadPage() {
    // Blanks between objects mean nothing in PDF, so they spread the file without changing the
    // picture.
    const std::string tail(70'000, ' ');
    // The numbers in the references follow the order here: 7 0 R is the first stream of text, and
    // 16 0 R the function at the end.
    Objects objects = {
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox 4 0 R>>",
        "<</Type/Pages/Parent 2 0 R/Kids[5 0 R]/Count 1/Resources 6 0 R>>",
        "[0 0 90 80]",
        "<</Type/Page/Parent 3 0 R/Contents[7 0 R 8 0 R]>>",
        "<</Font<</F 9 0 R/G 10 0 R>>/XObject<</I 13 0 R/J 14 0 R>>/ColorSpace<</C 15 0 R>>>>",
        stream("", "BT/F 20 Tf 5 55 Td(Hi)Tj/G 20 Tf(A)Tj ET/I Do"),
        stream("", "/C cs 1 scn 60 5 20 20 re f q 30 0 0 30 5 5 cm/J Do Q"),
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 72/LastChar 73/Widths 11 0 R>>",
        "<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[.1 0 0 .1 0 0]/FirstChar 65/LastChar 65/Widths[9]"
        "/Encoding<</Differences[65/a]>>/CharProcs<</a 12 0 R>>>>",
        "[900 300]",
        stream("", "9 0 0 0 9 9 d1 0 0 8 8 re f"),
        form("0 0 1 rg 40 30 20 20 re f"),
        stream("/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray", "a~ z"),
        "[/Separation/Spot/DeviceRGB 16 0 R]",
        "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0 0]>>",
    };
    for (std::string& object : objects) object += tail;
    return objects;
}

TEST(ReadError, CostsNoLaterDraw) {
    static FailingReads hosts;
    const TestFile file(buildPdf(spreadPage()));
    const Picture expected = drawPage(spreadPage());
    int failures = 0;
    // Each turn lets a later read fail. The countdown is below zero once that has happened, and
    // the loop goes on.
    for (int turn = 0; hosts.countdown < 0; ++turn) {
        SCOPED_TRACE(turn);
        // The document is opened before the countdown is set, so only the reads for the page and
        // its drawing can fail.
        const DocPtr doc(QDDocOpen(file.pathName(), &hosts, nullptr, false));
        hosts.countdown = turn;
        const QUErrorCode failure = attempt([&] {
            const PagePtr page = acquirePage(doc.get(), 0);
            Picture first(page.get());
            first.draw(page.get());
            // The draw may raise an error, but if it returns without one the picture must be
            // whole.
            EXPECT_EQ(first.differences(expected.pixels), 0u) << "drawn with success";
        });
        failures += failure == error::FileIO;
        // The draw ended before the countdown did, so it needed no further read and later turns
        // would add nothing.
        if (hosts.countdown >= 0) break;
        // The same document is drawn again, so anything wrong that it kept from the failed read
        // would show here.
        ASSERT_EQ(drawPage(doc.get()).differences(expected.pixels), 0u);
    }
    hosts.countdown = -1;
    // Guards against a test that passes because hardly any read was made to fail.
    EXPECT_GT(failures, 10);
}

TEST(ReadError, IsMetWhereTheFileIsCutForAMoment) {
    const std::string bytes = buildPdf(spreadPage());
    const Picture expected = drawPage(spreadPage());
    FailingReads hosts;
    for (const QUFileSys fileSys : {QUGetDefaultFileSys(), static_cast<QUFileSys>(&hosts)}) {
        const TestFile file(bytes);
        const DocPtr doc(QDDocOpen(file.pathName(), fileSys, nullptr, false));
        const PagePtr page = acquirePage(doc.get(), 0);
        Picture picture(page.get());
        // The page and the picture are made before the cut, so that the error has to come from the
        // draw.
        std::filesystem::resize_file(file.path(), 0);
        EXPECT_RAISES(error::FileIO, picture.draw(page.get()));
        // The stream is a temporary and closes at the end of the statement, so the bytes are back
        // before the next draw.
        std::ofstream(file.path()) << bytes;
        EXPECT_EQ(drawPage(doc.get()).differences(expected.pixels), 0u);
    }
}

TEST(ReadError, CostsAnEditedPageNothing) {
    static FailingReads hosts;
    const TestFile file(buildPdf(spreadPage()));
    const Picture expected = drawPage(spreadPage());
    for (int turn = 0; hosts.countdown < 0; ++turn) {
        SCOPED_TRACE(turn);
        const DocPtr doc(QDDocOpen(file.pathName(), &hosts, nullptr, false));
        const PagePtr page = acquirePage(doc.get(), 0);
        const QabObj font = parseObject(doc->objects, "<</Type/Font>>");
        hosts.countdown = turn;
        const QUErrorCode failure = attempt([&] { QDPageAddQabResource(page.get(), "Font", "New", font); });
        // The countdown is taken and switched off at once, as the checks below read from the file
        // too and must not fail.
        const bool isOver = std::exchange(hosts.countdown, -1) >= 0;
        ASSERT_EQ(drawPage(doc.get()).differences(expected.pixels), 0u);
        // The font is there exactly if the call succeeded, so a failed call leaves no half-made
        // entry.
        ASSERT_EQ(has(get(QDPageGetQabResources(page.get()), atom::Font), atomOf("New")), failure == 0);
        if (isOver) break;
    }
}

}  // namespace
}  // namespace nimbrel::test
