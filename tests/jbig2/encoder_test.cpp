/*
 * Encodes one-bit pages, in which 1 is black, and has several decoders read them back. Caller
 * plays the program around the encoder: its callbacks supply memory and take messages and output,
 * and they find it through the data pointer. Control runs in a fixed order: start, properties,
 * rows from the top, the end of compression, which yields a document, then its export and its end.
 * Further tests make allocations fail, misuse the calls, bound the memory and go through the
 * stream filter.
 */
#include "jbig2/encode/encoder.h"

#include <map>

#include "common/bilevel_page.h"
#include "common/small_bounds.h"
#include "common/testing.h"
#include "filters/jbig2.h"

namespace nimbrel {
namespace {

using test::BilevelPage;
using Properties = std::map<JB2_Property, uint32_t>;

/// The encoder's caller: it counts blocks, can refuse one allocation, and collects warnings and errors.
struct Caller {
    // -1 matches no allocation, so by default none is refused. Caller{n} sets the first field, so
    // failingAllocation must stay first.
    int failingAllocation = -1, allocations = 0, liveBlocks = 0;
    std::string complaints, output;
    JB2_Compression* encoder = nullptr;

    static Caller& of(void* data) { return *static_cast<Caller*>(data); }

    int32_t start(const Properties& properties) {
        const auto allocate = [](uint32_t size, void* self) -> void* {
            if (of(self).allocations++ == of(self).failingAllocation) return nullptr;
            ++of(self).liveBlocks;
            // Fresh blocks hold 0xA5 instead of chance zeros, so an encoder that reads memory it
            // has not set is likely to give wrong output.
            return memset(malloc(size), 0xA5, size);
        };
        const auto release = [](void* block, void* self) {
            --of(self).liveBlocks;
            free(block);
            return 0;
        };
        const auto listen = [](const char* text, uint32_t severity, void* self) {
            if (severity != cJB2_Message_Info) of(self).complaints += std::string(text) + "|";
        };
        const int32_t status = JB2_Compress_Start(&encoder, allocate, this, release, this, listen, this);
        for (const auto& [key, value] : properties) JB2_Compress_Set_Property(encoder, key, value);
        return status;
    }

    /// Takes no notice of the rows' statuses: the end must tell.
    int32_t encode(const BilevelPage& page, Properties properties, JB2_Export_Format format) {
        properties.insert({{cJB2_Prop_Width, page.width}, {cJB2_Prop_Height, page.height}});
        if (const int32_t status = start(properties)) return status;
        for (int y = 0; y < page.height; ++y) JB2_Compress_Line(encoder, &page.bits[y * page.stride()]);
        JB2_Document* document = nullptr;
        // On failure there is no document left to end here, so JB2_Compress_End must itself have
        // released every block; the tests check that through liveBlocks.
        if (const int32_t status = JB2_Compress_End(&encoder, &document)) return status;
        const auto append = [](const uint8_t* bytes, uint32_t offset, uint32_t count, void* self) {
            EXPECT_EQ(offset, of(self).output.size());
            of(self).output += asText({bytes, count});
            return count;
        };
        // The status is kept until the document has been ended, so a failed export frees its
        // memory too.
        const int32_t status = JB2_Document_Export_Document(document, append, this, format);
        EXPECT_EQ(JB2_Document_End(&document), cJB2_OK);
        return status;
    }
};

std::string encoded(const BilevelPage& page, const Properties& properties, JB2_Export_Format format) {
    Caller caller;
    EXPECT_EQ(caller.encode(page, properties, format), cJB2_OK);
    EXPECT_EQ(caller.liveBlocks, 0);
    return caller.output;
}

/// The pixels of a binary PBM file of the given page's size.
BilevelPage fromPbm(const std::string& file, BilevelPage page) {
    // The pixels are the last bytes of the file, whatever the length of its header. A file that is
    // too short fails the test here and leaves the page's bits as they are, so a later comparison
    // may still hold.
    EXPECT_GT(file.size(), page.bits.size());
    if (file.size() > page.bits.size()) page.bits.assign(file.end() - page.bits.size(), file.end());
    // Clears the padding bits at the end of each row. For width 803, 802 % 8 + 1 = 3 pixels lie in
    // the last byte, and the low byte of 0xFF00 >> 3 is 0xE0, which keeps just those.
    for (int y = 1; y <= page.height; ++y) page.bits[y * page.stride() - 1] &= 0xFF00 >> ((page.width - 1) % 8 + 1);
    return page;
}

BilevelPage throughJbig2dec(const BilevelPage& page, const Properties& properties) {
    const test::TempFolder folder;
    const std::string file = folder.write("page.jb2", encoded(page, properties, cJB2_Export_Format_JBIG2_File));
    EXPECT_EQ(test::run("jbig2dec -t pbm -o " + folder.file("page.pbm") + " " + file + " 2>&1").output, "");
    return fromPbm(test::readFile(folder.file("page.pbm")), page);
}

BilevelPage throughPdfimages(const BilevelPage& page, const Properties& properties) {
    const test::TempFolder folder;
    const std::string file = folder.write("page.pdf", encoded(page, properties, cJB2_Export_Format_PDF_File));
    EXPECT_EQ(test::run("pdfimages " + file + " " + folder.file("image") + " 2>&1").output, "");
    return fromPbm(test::readFile(folder.file("image-000.pbm")), page);
}

BilevelPage throughOurDecoder(BilevelPage page, const Properties& properties) {
    const std::string data = encoded(page, properties, cJB2_Export_Format_Stream_For_PDF);
    MemoryStream stream(asBytes(data));
    page.bits = decodeJbig2Page(stream, nullptr).value().pixels;
    // The decoder gives 1 for white, while the page has 1 for black.
    for (uint8_t& byte : page.bits) byte = ~byte;
    return page;
}

constexpr int textHeight = 600;

std::vector<BilevelPage> samplePages() {
    BilevelPage dot(1, 1), black(2700, 9), noise(203, 150), twins(37, 9);
    dot.fill(0, 0, 1, 1);
    black.fill(0, 0, 2700, 9);
    std::minstd_rand random(7);
    for (int i = 0; i < 9000; ++i) noise.fill(random() % 203, random() % 150, 1, 1);
    // Two equal squares at the borders: the second ends at 32 + 5 = 37, the right edge, and both
    // end at 4 + 5 = 9, the bottom.
    for (const int left : {0, 32}) twins.fill(left, 4, 5, 5);
    BilevelPage negative = test::scannedText(400, 140);
    // 400 columns fill whole bytes, so the inversion sets no padding bits.
    for (uint8_t& byte : negative.bits) byte = ~byte;
    return {BilevelPage(64, 5), dot, black, noise, twins, negative, test::scannedText(803, textHeight)};
}

class Matching : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Modes, Matching, testing::Range(0u, 3u));

TEST_P(Matching, LosslessPagesReadBackInEveryDecoder) {
    for (const BilevelPage& page : samplePages())
        for (uint32_t variant = 0; variant <= 4; ++variant) {
            SCOPED_TRACE(testing::Message() << "width " << page.width << ", variant " << variant);
            // Variants 0 to 3 go through the templates with arithmetic coding; variant 4 is
            // template 0 with MMR.
            const Properties properties = {
                {cJB2_Prop_Symbol_Matching, GetParam()},
                {cJB2_Prop_Generic_Template, variant % 4},
                {cJB2_Prop_Text_Template, variant % 4},
                {cJB2_Prop_Bitmap_Coder, variant == 4 ? cJB2_Coder_MMR : cJB2_Coder_Arithmetic}};
            EXPECT_TRUE(throughOurDecoder(page, properties).bits == page.bits);
            EXPECT_TRUE(throughJbig2dec(page, properties).bits == page.bits);
            // Under MMR, pdfimages 22.12 repeats runs of the line above in the white rows between lines of text.
            if (variant == 4 && page.height == textHeight) continue;
            EXPECT_TRUE(throughPdfimages(page, properties).bits == page.bits);
        }
}

TEST_P(Matching, AFailedAllocationIsNeverASuccessAndLeaksNothing) {
    const BilevelPage page = test::scannedText(400, 140);
    // Each round refuses the next allocation. If a full run makes n of them, rounds 0 to n - 1
    // meet a refusal, and round n, which refuses nothing, ends the loop after its leak check.
    for (int failing = 0;; ++failing) {
        Caller caller{failing};
        const int32_t status =
            caller.encode(page, {{cJB2_Prop_Symbol_Matching, GetParam()}}, cJB2_Export_Format_PDF_File);
        EXPECT_EQ(caller.liveBlocks, 0);
        if (caller.allocations <= failing) break;
        // cJB2_Not_Finished counts as well, since encode drops the statuses of the rows: a row
        // lost to the failure can show only at the end.
        EXPECT_TRUE(status == cJB2_Out_Of_Memory || status == cJB2_Not_Finished) << failing;
    }
}

TEST(Jbig2Encoder, LossyPagesAreSmallerAndDifferOnlyInsideGlyphs) {
    const BilevelPage page = test::scannedText(803, textHeight);
    for (const uint32_t mode : {cJB2_Matching_Classes, cJB2_Matching_Dictionary}) {
        const Properties exact = {{cJB2_Prop_Symbol_Matching, mode}};
        const Properties lossy = {{cJB2_Prop_Symbol_Matching, mode}, {cJB2_Prop_Encoding_Mode, cJB2_Encoding_Lossy}};
        EXPECT_LT(encoded(page, lossy, cJB2_Export_Format_JBIG2_File).size(),
                  encoded(page, exact, cJB2_Export_Format_JBIG2_File).size());

        const BilevelPage decoded = throughJbig2dec(page, lossy);
        int different = 0;
        for (int y = 0; y < page.height; ++y)
            for (int x = 0; x < page.width; ++x) {
                if (page.pixel(x, y) == decoded.pixel(x, y)) continue;
                ++different;
                // Glyph cells start at column 1 and row 3 and repeat at the two pitches; 22
                // columns and 32 rows of each may differ. A changed pixel in the gaps between them
                // ends the test.
                ASSERT_TRUE(y >= 3 && (y - 3) % test::linePitch < 32 && (x - 1) % test::glyphPitch < 22)
                    << x << "," << y;
            }
        EXPECT_GT(different, 0);
        EXPECT_LT(different, page.width * page.height / 100);
    }
}

TEST(Jbig2Encoder, ThePdfFormIsSoundAndSizedByTheResolution) {
    const test::TempFolder folder;
    // 11811 dots per metre are 300 per inch, so 2480 columns are 2480 / 300 * 72 = 595.2 points
    // and 300 rows are 72.
    const std::string pdf =
        encoded(BilevelPage(2480, 300), {{cJB2_Prop_X_Resolution, 11811}, {cJB2_Prop_Y_Resolution, 11811}},
                cJB2_Export_Format_PDF_File);
    EXPECT_NE(pdf.find("/MediaBox   [0 0 595.20 72.00]"), pdf.npos);
    EXPECT_EQ(test::run("qpdf --check " + folder.write("page.pdf", pdf)).status, 0);
}

TEST(Jbig2Encoder, MisuseGetsItsStatusAndMessage) {
    const uint8_t row = 0;
    Caller caller;
    // The height is still missing, so the first row is refused, yet properties can be set until a
    // row has been accepted. A missing vertical resolution brings a message but no failure.
    caller.start({{cJB2_Prop_Width, 8}, {cJB2_Prop_X_Resolution, 1}});
    EXPECT_EQ(JB2_Compress_Set_Property(caller.encoder, 15, 1), cJB2_Unknown_Key);
    EXPECT_EQ(JB2_Compress_Line(caller.encoder, &row), cJB2_Bad_Value);
    EXPECT_EQ(JB2_Compress_Set_Property(caller.encoder, cJB2_Prop_Height, 2), cJB2_OK);
    EXPECT_EQ(JB2_Compress_Line(caller.encoder, &row), cJB2_OK);
    EXPECT_EQ(caller.complaints,
              "Invalid property key (15)!||Height must be larger than 0!||Y Resolution is set to 0 dpm!||");

    JB2_Document* document = nullptr;
    EXPECT_EQ(JB2_Compress_Set_Property(caller.encoder, cJB2_Prop_Height, 1), cJB2_Properties_Locked);
    // One row of two has been given. The end fails, but the handle is of no use afterwards and all
    // blocks are released, as the next two checks show.
    EXPECT_EQ(JB2_Compress_End(&caller.encoder, &document), cJB2_Not_Finished);
    EXPECT_EQ(JB2_Compress_Line(caller.encoder, &row), cJB2_Bad_Handle);
    EXPECT_EQ(caller.liveBlocks, 0);
    EXPECT_EQ(Caller().encode(BilevelPage(1, 1), {}, JB2_Export_Format(11)), cJB2_Bad_Export_Format);
}

TEST(Jbig2Encoder, HalftonesTakeLittleMemory) {
    constexpr int side = 4096;
    Bytes rows(side / 8 * side);
    // Rows alternate between 0xAA and 0x55, a chequerboard with 8,388,608 black pixels. A record
    // of 16 bytes for each would already fill the 128 MB allowed below.
    for (size_t i = 0; i < rows.size(); ++i) rows[i] = i / (side / 8) % 2 ? 0x55 : 0xAA;
    const test::SmallBounds bounds({.bytes = 128 << 20});
    test::boundThisCall();
    MemoryStream source(rows);
    const StreamPtr encoded = QUFilterOpenJBIG2Encode(source, side, side, /*blackIs1=*/false);
    ASSERT_TRUE(encoded);
    EXPECT_TRUE(decodeJbig2Page(*encoded, nullptr).value().pixels == rows);
}

TEST(Jbig2Encoder, TheFilterMakesAStreamOnlyOfAWholeImage) {
    const BilevelPage page = test::scannedText(400, 140);
    // cut lacks one of the 7000 bytes that 140 rows of 50 bytes need, and the filter must then
    // return no stream rather than a partial one.
    MemoryStream whole(page.bits), cut(ByteView(page.bits).subspan(1));
    const StreamPtr stream = QUFilterOpenJBIG2Encode(whole, page.width, page.height, false);
    ASSERT_TRUE(stream);
    EXPECT_TRUE(decodeJbig2Page(*stream, nullptr).value().pixels == page.bits);
    EXPECT_FALSE(QUFilterOpenJBIG2Encode(cut, page.width, page.height, false));
}

}  // namespace
}  // namespace nimbrel
