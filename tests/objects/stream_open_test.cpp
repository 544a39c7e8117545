/*
 * Exercises the filter chains that turn stored stream bytes into data and back. `encoded` runs
 * data through an encoding chain, `opened` puts one object into a new document and drains what
 * openStream delivers, and the tests combine the two or compare with fixed bytes. What the
 * encoders make is also given to qpdf and poppler, which run as commands on files on disk. The
 * test of external data changes the path resolver and a preference for the whole process and sets
 * both back at its end.
 */
#include "objects/streams/stream_open.h"

#include <nimbrel/preferences.h>

#include <filesystem>

#include "common/pdf_fixture.h"
#include "common/sample_data.h"

namespace nimbrel::test {
namespace {

std::string encoded(const char* filter, const std::string& data, const char* parms = "null") {
    const TestPdf pdf;
    return drain(QUStmBuildEncodeChain(sourceOf(data), pdf.parse(filter), pdf.parse(parms)));
}

std::string opened(const std::string& object, QabOpenMode mode = QabOpenDecoded) {
    // The object gets number 2, so a case can make a stream refer to itself with 2 0 R.
    const TestPdf pdf({"<<>>", object});
    return drain(openStream(pdf.obj(2), mode));
}

TEST(StreamOpening, PairsFiltersWithTheirParametersInEveryForm) {
    // Two rows for predictor 12, each led by the tag 2, which adds the row above. The first gives
    // "ab"; the second adds 1 to both bytes and gives "bc", hence "abbc". `encoded` gets no
    // parameters here, so the rows are differenced by hand.
    const std::string rows = "\2ab\2\1\1";
    for (const auto& [filter, parms] : {std::pair{"/FlateDecode", "<</Predictor 12/Columns 2>>"},
                                        {"[/Fl]", "<</Predictor 12/Columns 2>>"},
                                        {"/LZW", "[<</Predictor 12/Columns 2>>]"},
                                        {"[/A85/RL/Fl]", "[null null<</Predictor 12/Columns 2>>]"}})
        EXPECT_EQ(opened(stream(formatted("/Filter %s/DecodeParms %s", filter, parms), encoded(filter, rows))), "abbc")
            << filter;
}

TEST(StreamOpening, ModesChooseHowFarToDecode) {
    const std::string object = stream("/Filter[/Crypt/AHx]", "41>");
    EXPECT_EQ(opened(object), "A");
    // These modes stop before the hex filter, so its digits come out as they are stored.
    for (const QabOpenMode mode : {QabOpenRaw, QabOpenInternalDecrypted, QabOpenCryptFilterOnly})
        EXPECT_EQ(opened(object, mode), "41>");
}

TEST(StreamOpening, BadFilterListsRaise) {
    // Flate may not appear twice, under whichever of its names. The JBIG2 case names object 2, the
    // stream itself, as its globals, which would otherwise be opened without end.
    const std::pair<std::string, QUErrorCode> cases[] = {
        {"/Filter/Zip", error::UnknownFilter},
        {"/Filter[/AHx 5]", error::ExpectedName},
        {"/Filter[/FlateDecode/Fl]", error::ObjectTooComplex},
        {"/Filter[" + repeated("/RL", 33) + "]", error::ObjectTooComplex},
        {"/Filter/DCT", error::BadObject},
        {"/Filter/Fl/DecodeParms<</Predictor 12/Columns 0>>", error::BadObject},
        {"/Filter/JBIG2Decode/DecodeParms<</JBIG2Globals 2 0 R>>", error::ObjectTooComplex}};
    for (const auto& [entries, code] : cases) EXPECT_RAISES(code, opened(stream(entries, "data"))) << entries;
    EXPECT_RAISES(error::ExpectedStream, opened("<<>>"));
    EXPECT_RAISES(error::UnknownFilter, encoded("/Crypt", ""));
}

TEST(StreamOpening, AWrongLengthIsMendedOnlyForFilteredData) {
    const auto withLength = [](const char* entries, int32_t length) {
        const TestPdf pdf({"<<>>", stream(entries, "414243")});
        // The object was written with a fitting length and is changed in memory, so the mending
        // has to happen when the stream is opened.
        QabDictPut(pdf.obj(2), atom::Length, makeInt(length));
        return drain(openStream(pdf.obj(2)));
    };
    EXPECT_EQ(withLength("/Filter/AHx", 2), "ABC");
    EXPECT_EQ(withLength("/Filter/AHx", 9), "ABC");
    // An excess this large is not mended: bytes behind the data are decoded as well, so more than
    // the three letters come out.
    EXPECT_GT(withLength("/Filter/AHx", 40).size(), 3u);
    // Without a filter the length is taken at its word, and 2 gives the first two bytes.
    EXPECT_EQ(withLength("", 2), "41");
}

TEST(StreamOpening, TextIsNeverMadeByACodecForImages) {
    const TestPdf pdf({"<<>>", stream("/Filter[/AHx/RL]", "FF41>"), stream("/Filter[/AHx/JPXDecode]", "FF4FFF51>")});
    // The hex digits give the bytes FF 41. For run lengths FF means 257 - 255 = 2 copies of the
    // next byte, hence "AA".
    EXPECT_EQ(drain(openText(pdf.obj(2), ExternalData::Ignore)), "AA");
    EXPECT_RAISES(error::UnknownFilter, openText(pdf.obj(3), ExternalData::Ignore));
}

TEST(StreamOpening, ExternalDataAreForTheHostToAllowAndLieUnderTheDocumentsFolder) {
    const ExternalPathResolver former = setExternalPathResolver(
        [](QabObj spec, QUPathName base) { return QUWin32PathFromDIPath(*asString(spec), base, false); });
    const TempFolder elsewhere;
    const std::string secret = elsewhere.write("secret", "secret");
    const TestPdf pdf({"<<>>", stream("/F(data)/FFilter/RL/FDecodeParms<<>>", "own"), stream("/F(" + secret + ")", ""),
                       stream("/F(link)", ""), stream("/F(.)", "")});
    // FE means 257 - 254 = 3 copies of the next byte, so the file reads as "xxx" through the RL
    // filter that /FFilter names.
    pdf.file().folder().write("data", "\xFEx");
    std::filesystem::create_symlink(secret, pdf.file().folder().file("link"));

    EXPECT_RAISES(error::FileOpenFailed, openStream(pdf.obj(2)));
    // The internal mode passes over /F and its filter and reads the bytes in the document,
    // whatever the preference says.
    EXPECT_EQ(drain(openStream(pdf.obj(2), QabOpenInternalDecoded)), "own");
    QDSetPreference(QDPrefExternalStreams, 1);
    EXPECT_EQ(drain(openStream(pdf.obj(2))), "xxx");
    // Refused although external streams are now allowed: a path to another folder, a link that
    // leads there, and the folder itself. Raw mode makes no exception.
    for (const uint32_t number : {3, 4, 5})
        EXPECT_RAISES(error::FileOpenFailed, openStream(pdf.obj(number), QabOpenRaw));
    // Preference and resolver belong to the process, so later tests would see them if they were
    // left changed.
    QDSetPreference(QDPrefExternalStreams, 0);
    setExternalPathResolver(former);
}

TEST(Encoders, QpdfReadsTheByteFiltersBack) {
    std::string data;
    for (int byte = 0; byte < 128; ++byte) data += char(byte);
    // The bytes 0 to 127 hold no repetition and fill the longest literal run that the run-length
    // format has, 128 bytes. The two 7F then go on from its last byte, so a repetition starts
    // right at that limit. The random bytes are data that barely compress.
    data += "\x7F\x7F" + randomBytes(100'000, 5);
    for (const char* filter :
         {"/FlateDecode", "/LZWDecode", "/RunLengthDecode", "/ASCIIHexDecode", "[/ASCII85Decode/FlateDecode]"}) {
        // The first object added to onePage is number 5, the one that the command asks for.
        const TestFile file(
            buildPdf(onePage("", "", {stream(formatted("/Filter %s", filter), encoded(filter, data))})));
        EXPECT_TRUE(run("qpdf --show-object=5 --filtered-stream-data " + file.path()).output == data) << filter;
    }
}

/// The pixels that poppler finds in an image, as they end its PBM or PPM file.
std::string popplerPixels(const std::string& entries, const std::string& data, size_t size) {
    const TestFile file(buildPdf(onePage("/I Do", "/XObject<</I 5 0 R>>", {stream("/Subtype/Image" + entries, data)})));
    const std::string root = file.folder().file("image");
    // pdfimages adds a number and an extension to the root it is given, so a wildcard finds the
    // file.
    return pixelsFrom("pdfimages -q " + file.path() + " " + root + " && cat " + root + "*", size);
}

TEST(Encoders, PopplerReadsTheImageFiltersBack) {
    // Runs of every length and either colour, far from any change in the row above.
    constexpr int columns = 2800, rowSize = columns / 8;
    std::string bits;
    // Goes through 0 to 64 one by one, then on to 129, 194 and so forth. The fax codes split a
    // length into a multiple of 64 and a rest, and a step of 65 changes both parts: 129 = 2 * 64 +
    // 1, 194 = 3 * 64 + 2.
    for (int run = 0; run < 2700; run += run < 64 ? 1 : 65) {
        std::string row(rowSize, '\xFF');
        // Flips run + 1 pixels after the first `run`, cut off at the end of the row. The leftmost
        // pixel is the highest bit, so x = 10 flips 0x20 in byte 1.
        for (int x = run; x < std::min(2 * run + 1, columns); ++x) row[x / 8] ^= char(0x80 >> x % 8);
        std::string inverse = row;
        for (char& byte : inverse) byte = char(~byte);
        bits += row + std::string(rowSize, '\xFF') + inverse + std::string(rowSize, '\xFF');
    }
    // The encoder takes 1 bits as black. The image entries leave /BlackIs1 out, so black decodes
    // to 0, which DeviceGray also shows as black, and a PBM file stores black as 1 again. That is
    // why the pixels can be compared with `bits` directly.
    QUFaxEncodeParams fax{.k = -1, .columns = columns, .blackIs1 = true};
    void* const record = &fax;
    const std::string g4 = drain(StreamPtr(QUStmCreateWithFilter(sourceOf(bits).get(), atom::CCITTFaxDecode, &record)));
    const std::string faxEntries = formatted(
        "/Width %d/Height %zu/BitsPerComponent 1/ColorSpace/DeviceGray/Filter/CCF"
        "/DecodeParms<</K -1/Columns %d>>",
        columns, bits.size() / rowSize, columns);
    EXPECT_TRUE(popplerPixels(faxEntries, g4, bits.size()) == bits);

    // A single flat colour comes through the lossy codecs unchanged, so the pixels can be compared
    // exactly.
    const std::string grey(20 * 20 * 3, 'x');
    for (const std::string filter : {"/DCTDecode", "/JPXDecode"}) {
        const std::string data = encoded(filter.c_str(), grey, "<</Columns 20/Rows 20/Colors 3/Q/High/Rate 0>>");
        EXPECT_EQ(popplerPixels("/Width 20/Height 20/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter" + filter, data,
                                grey.size()),
                  grey);
    }
}

TEST(Encoders, HostsGetOnlyTheFullFilterNames) {
    const StreamPtr source = sourceOf("A");
    QUImageEncodeParams image{1, 1, 1, atom::Q};
    void* const record = &image;
    EXPECT_EQ(QUStmCreateWithFilter(source.get(), atom::Fl, nullptr), nullptr);
    EXPECT_RAISES(error::ExpectedName, QUStmCreateWithFilter(source.get(), atom::JPXDecode, &record));
    // The source still delivers its "A", so the two refused calls took nothing from it.
    EXPECT_EQ(drain(StreamPtr(QUStmCreateWithFilter(source.get(), atom::ASCIIHexDecode, nullptr))), "41>");
}

}  // namespace
}  // namespace nimbrel::test
