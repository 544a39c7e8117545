/*
 * Tests the stream filters that turn bytes into bytes: compression, ASCII forms, run lengths,
 * predictors and decryption. A filter wraps a source stream and is itself read as a stream, so
 * most tests chain sourceOf, one or two filters and drain, and compare the result. Codec pairs let
 * one test run over five formats, while fixed examples and streams packed by hand pin down exact
 * bytes and edge cases that a round trip would not reveal.
 */
#include "common/sample_data.h"
#include "common/small_bounds.h"
#include "common/testing.h"
#include "filters/ascii.h"
#include "filters/crypt.h"
#include "filters/flate.h"
#include "filters/lzw.h"
#include "filters/predictor.h"
#include "filters/run_length.h"

namespace nimbrel::test {
namespace {

using namespace std::string_literals;
using Open = StreamPtr (*)(StreamPtr);

struct Codec {
    const char* name;
    Open encode, decode;
};

// The wrappers in this table supply the further arguments of some filters, because a function
// pointer of type Open passes the source alone.
const Codec flate{"Flate", [](StreamPtr in) { return QUFilterOpenFlateEncode(std::move(in)); },
                  QUFilterOpenFlateDecode};
const Codec lzw{"LZW", QUFilterOpenLZWEncode,
                [](StreamPtr in) { return QUFilterOpenLZWDecode(std::move(in), true, true); }};
const Codec runLength{"RunLength", QUFilterOpenRunLengthEncode,
                      [](StreamPtr in) { return QUFilterOpenRunLengthDecode(std::move(in), true); }};
const Codec ascii85{"ASCII85", QUFilterOpenASCII85Encode,
                    [](StreamPtr in) { return QUFilterOpenASCII85Decode(std::move(in), true); }};
const Codec asciiHex{"ASCIIHex", QUFilterOpenASCIIHexEncode,
                     [](StreamPtr in) { return QUFilterOpenASCIIHexDecode(std::move(in), true); }};

TEST(ByteFilters, RoundTripAndLeaveWhatFollowsTheirData) {
    for (const Codec& codec : {flate, lzw, runLength, ascii85, asciiHex}) {
        for (const std::string& data :
             {""s, "a"s, std::string(70'000, 0), randomBytes(70'001), randomBytes(200'002, 3)}) {
            // Bytes behind the encoded data stand for what follows a filter's data in a larger
            // stream, such as the EI after an inline image.
            const StreamPtr source = sourceOf(drain(codec.encode(sourceOf(data))) + " EI", 7);
            std::string decoded(data.size(), 0);
            StreamPtr decoder = codec.decode(borrow(*source));
            EXPECT_EQ(decoder->read(decoded.data(), data.size()), data.size());
            // Reading up to the end makes the decoder go past its own end mark, and must come
            // before the rest of the source is checked. Comparing inside EXPECT_TRUE keeps long
            // binary strings out of the failure message.
            EXPECT_TRUE(decoded == data && decoder->get() == Stream::End) << codec.name << ' ' << data.size();
            // The decoder only borrows the source, so it is destroyed first and the source is then
            // read directly.
            decoder.reset();
            EXPECT_EQ(drain(source), " EI") << codec.name << ' ' << data.size();
        }
    }
}

TEST(ByteFilters, GiveTheKnownResults) {
    // In ASCII85, digits left over before a z are dropped, and the last three digits, 87c, give
    // the two bytes of "He". One zero byte left after a full group becomes "!!", since z stands
    // for four bytes. The form for PostScript breaks lines so that none starts with two percent
    // signs, which would look like a structuring comment. In hex, the question mark is skipped and
    // a lone 4 before the end mark counts as 40, the at sign.
    const struct {
        Open stage;
        std::string input, output;
    } cases[] = {
        {ascii85.decode, "87cURD]i,\"E\nbo80~>", "Hello World!"},
        {ascii85.decode, "87z87c", "\0\0\0\0He"s},
        {ascii85.encode, "\0\0\0\0\0"s, "z!!~>"},
        {ascii85.encode, std::string(64 * 4, 0), std::string(64, 'z') + "\n~>"},
        {openAscii85ForPostScript, drain(ascii85.decode(sourceOf("%%%%%~>"))), "%\n%\n%\n%\n%~>"},
        {asciiHex.decode, "4 a?4B4>41", "JK@"},
        {asciiHex.encode, std::string(33, '\xAA'), std::string(64, 'A') + "\rAA>"},
        {runLength.decode,
         "\xFE"
         "A\x05xy",
         "AAAxy"},
        {runLength.encode, "AAAB",
         "\xFE"
         "A\0B\x80"s},
        {runLength.encode, std::string(130, 'x'), "\x81x\xFFx\x80"},
        {lzw.decode, fromHex("800B6050220C0C8501"), "-----A---B"},  // ISO 32000-1, 7.4.4.2
        {lzw.encode, "-----A---B", fromHex("800B6050220C0C8501")},
    };
    // In run-length data a byte above 128 means 257 minus it copies: FE gives three, 81 gives 128
    // and FF two, so 130 equal bytes take two runs. The 05 announces six literal bytes, but the
    // two that exist are still delivered.
    for (const auto& [stage, input, output] : cases) EXPECT_EQ(drain(stage(sourceOf(input))), output);
}

TEST(Flate, DamagedDataEndSilentlyAfterTheirSoundPart) {
    const std::string data = randomBytes(50'000, 16);
    const std::string packed = drain(flate.encode(sourceOf(data)));
    const std::string cut = drain(flate.decode(sourceOf(packed.substr(0, packed.size() / 2))));
    EXPECT_TRUE(cut.size() > 20'000 && data.starts_with(cut));
    // After the zlib header comes a stored block of two bytes, AB. The FF behind it announces a
    // block of the reserved type 3, where decoding stops without raising an error.
    EXPECT_EQ(drain(flate.decode(sourceOf(fromHex("7801000200FDFF4142FF")))), "AB");
}

TEST(Lzw, AFullTableKeepsItsLastEntryAndEarlyChangeMovesTheWidth) {
    for (const bool earlyChange : {true, false}) {
        // Literal codes fill the table; its last entry is the last two of them.
        std::string expected = randomBytes(4095 - 258 + 2) + "xyz";
        std::vector<unsigned> codes(asBytes(expected).begin(), asBytes(expected).end());
        // Entry 258 is made of bytes 0 and 1, so entry 4095 is made of bytes 3837 and 3838. The
        // xyz arrives when the table is full and must not change that entry.
        codes.push_back(4095);
        expected += expected.substr(4095 - 258, 2);

        std::string packed;
        for (unsigned i = 0, bit = 0; i < codes.size(); ++i) {
            // Widths grow from 9 to 12 bits with the number of codes so far. With early change
            // code 254 is the first of 10 bits, as 257 + 1 + 254 is 512; without it, code 255 is.
            // Bits are written from the highest down.
            for (int place = std::min<int>(std::bit_width(257 + earlyChange + i), 12); place-- > 0; ++bit) {
                packed.resize(bit / 8 + 1);
                packed.back() |= char((codes[i] >> place & 1) << (7 - bit % 8));
            }
        }
        EXPECT_TRUE(drain(QUFilterOpenLZWDecode(sourceOf(packed), earlyChange)) == expected) << earlyChange;
    }
}

/// Applies the PNG filters as their standard states them, a different one to each row.
std::string pngFiltered(const std::string& image, int rowSize, int pixelSize) {
    std::string stored;
    for (int i = 0; i < int(image.size()); ++i) {
        const auto sample = [&](int left, int up) {
            // Neighbours to the left of the row or above the image count as zero.
            return i % rowSize < left || i < up ? 0 : uint8_t(image[i - left - up]);
        };
        const int a = sample(pixelSize, 0), b = sample(0, rowSize), c = sample(pixelSize, rowSize), p = a + b - c;
        // std::min returns the first of equal values, which gives the order a, b, c that PNG
        // prescribes for ties.
        const int paeth = std::min({a, b, c}, [p](int x, int y) { return std::abs(p - x) < std::abs(p - y); });
        // The first row gets type 4, Paeth, and so tests it without a row above; the types 0 to 4
        // then follow in turn.
        const int type = (i / rowSize + 4) % 5, predictions[] = {0, a, b, (a + b) / 2, paeth};
        if (i % rowSize == 0) stored += char(type);
        stored += char(image[i] - predictions[type]);
    }
    return stored;
}

TEST(Predictors, PngRowsOfEveryTypeAndPixelSize) {
    for (const int pixelSize : {1, 2, 3, 4, 8, 10}) {
        for (const int columns : {1, 37, 2500}) {
            const std::string image = randomBytes(pixelSize * columns * 23 - 1);  // The last row is short.
            const std::string stored = pngFiltered(image, pixelSize * columns, pixelSize);
            EXPECT_TRUE(drain(QUFilterOpenPNGPredictor(sourceOf(stored), {columns, pixelSize, 8})) == image)
                << pixelSize << ' ' << columns;
        }
    }
    EXPECT_EQ(QUFilterOpenPNGPredictor(sourceOf(""), {.columns = 0}), nullptr);
    // The row would take nearly 2^66 bits, more than 64 bits can count. Impossible sizes yield no
    // stream instead of an exception.
    EXPECT_EQ(QUFilterOpenPNGPredictor(sourceOf(""), {INT32_MAX, INT32_MAX, 16}), nullptr);
}

TEST(Predictors, LongRowsCountAsMemory) {
    const std::string row(2 << 20, 'a');
    for (const auto open : {QUFilterOpenPNGPredictor, QUFilterOpenTIFFPredictor}) {
        const SmallBounds bounds({.bytes = 1'000'000});
        EXPECT_RAISES(error::OutOfMemory, boundThisCall(); open(sourceOf(row), {.columns = 2 << 20})->skip(1));
    }
}

TEST(Predictors, TiffRowsOfEveryDepth) {
    const std::tuple<PredictorParams, const char*, const char*> cases[] = {{{2, 2, 8},
                                                                            "01ff0102"
                                                                            "0505",
                                                                            "01ff0201"
                                                                            "0505"},
                                                                           {{2, 1, 16}, "00ff0102", "00ff0201"},
                                                                           {{3, 1, 4}, "9910", "9230"},
                                                                           {{4, 3, 1}, "a080", "b640"}};
    // Each sample adds the one a pixel earlier and wraps at its own width: with 8 bits 02 + FF is
    // 01, with 4 bits 9 + 9 is 2. In 16 bits, 0102 + 00FF carries into the high byte and gives
    // 0201. With 1 bit adding is XOR, so the pixels 101 000 001 000 become 101 101 100 100.
    for (const auto& [params, stored, decoded] : cases)
        EXPECT_EQ(drain(QUFilterOpenTIFFPredictor(sourceOf(fromHex(stored)), params)), fromHex(decoded)) << stored;
}

TEST(Crypt, FlagsTheLastPieceWhateverTheLength) {
    struct MarksTheEnd : StreamDecryptor {
        size_t decrypt(std::span<uint8_t> buffer, size_t count, bool lastPiece) override {
            // The mark is written behind every piece but counts only in the last, so a wrong flag
            // would lose it or put it in the middle. This needs a buffer with room for one byte
            // more than count.
            buffer[count] = '$';
            return count + lastPiece;
        }
    };
    for (const size_t size : {16, 1024, 64 * 1024}) {
        const std::string data = randomBytes(size);
        EXPECT_TRUE(drain(QUFilterOpenCrypt(sourceOf(data), std::make_unique<MarksTheEnd>())) == data + '$') << size;
    }
}

}  // namespace
}  // namespace nimbrel::test
