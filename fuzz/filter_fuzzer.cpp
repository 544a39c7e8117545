// The input is a filter, its options and its columns in one byte each, and then data. The data are decoded as they
// are, and must also come back from a trip through the filter's encoder.
#include <algorithm>
#include <cstdlib>

#include "filters/ascii.h"
#include "filters/fax.h"
#include "filters/lzw.h"
#include "filters/predictor.h"
#include "filters/run_length.h"
#include "fuzzer.h"
#include "support/error.h"

namespace nimbrel::test {
namespace {

// An input byte is taken modulo Count, so Count must stay last. Byte 9, for instance, gives 9 % 7
// = 2, RunLength.
enum class Filter { Ascii85, AsciiHex, RunLength, Lzw, Fax, TiffPredictor, PngPredictor, Count };

constexpr size_t headerBytes = 3;
// Caps how much is read from data decoded as they are, since a few input bytes can expand to very
// many.
constexpr size_t mostDecodedBytes = 1 << 20;

struct Choice {
    Filter filter;
    uint8_t options;
    uint8_t columns;

    bool option(int bit) const { return options >> bit & 1; }
    // The low two bits give k from -1 to 2 and the other six are flags. Options 0x14 with columns
    // 10 give k = -1, 80 columns and blackIs1.
    FaxParams fax() const {
        return {.k = options % 4 - 1,
                .columns = columns * (option(2) ? 8 : 1),
                .rows = option(3) ? columns : 0,
                .blackIs1 = option(4),
                .endOfLine = option(5),
                .encodedByteAlign = option(6),
                .endOfBlock = option(7)};
    }
    // Options 67 give 3 colors of 8 bits. Zeros and depths that PDF does not define, such as 3,
    // come through on purpose unfiltered.
    PredictorParams predictor() const {
        return {.columns = columns, .colors = options % 8, .bitsPerComponent = options / 8};
    }
};

StreamPtr decoder(const Choice& choice, StreamPtr source) {
    switch (choice.filter) {
        case Filter::Ascii85: return QUFilterOpenASCII85Decode(std::move(source));
        case Filter::AsciiHex: return QUFilterOpenASCIIHexDecode(std::move(source));
        case Filter::RunLength: return QUFilterOpenRunLengthDecode(std::move(source), choice.option(0));
        case Filter::Lzw: return QUFilterOpenLZWDecode(std::move(source), !choice.option(0));
        case Filter::Fax: return QUFilterOpenCCITTFaxDecode(std::move(source), choice.fax(), choice.option(3));
        case Filter::TiffPredictor: return QUFilterOpenTIFFPredictor(std::move(source), choice.predictor());
        // Only PngPredictor gets here, because the modulo in fuzz() never yields Count.
        default: return QUFilterOpenPNGPredictor(std::move(source), choice.predictor());
    }
}

/// Null unless the decoder of the same choice reads what it writes.
StreamPtr encoder(const Choice& choice, StreamPtr source) {
    switch (choice.filter) {
        case Filter::Ascii85: return QUFilterOpenASCII85Encode(std::move(source));
        case Filter::AsciiHex: return QUFilterOpenASCIIHexEncode(std::move(source));
        case Filter::RunLength: return QUFilterOpenRunLengthEncode(std::move(source));
        // This encoder takes no flag, so it is paired only with the decoder that is opened with
        // true, when bit 0 is clear.
        case Filter::Lzw: return choice.option(0) ? nullptr : QUFilterOpenLZWEncode(std::move(source));
        default: return nullptr;
    }
}

// An error while decoding leaves empty bytes, which differ from any original that is not empty and
// so abort as well.
void expectRoundTrip(StreamPtr decoded, ByteView original) {
    if (!std::ranges::equal(valueOr(Bytes(), [&] { return decoded->readAll(); }), original)) std::abort();
}

// Fax codes whole rows, so a partial last row is cut off: 10 bytes with rowBytes 4 leave 8, as two
// rows of 32 pixels. rowBytes must not be 0, by which the modulo would divide.
void expectFaxRoundTrip(size_t rowBytes, bool blackIs1, ByteView data) {
    const FaxParams params{.k = -1, .columns = int32_t(8 * rowBytes), .blackIs1 = blackIs1};
    const ByteView rows = data.first(data.size() - data.size() % rowBytes);
    MemoryStream source(rows);
    expectRoundTrip(QUFilterOpenCCITTFaxDecode(QUFilterOpenCCITTFaxEncode(borrow(source), params), params), rows);
}

}  // namespace

void fuzz(ByteView input) {
    if (input.size() < headerBytes) return;
    const Choice choice{Filter(input[0] % int(Filter::Count)), input[1], input[2]};
    const ByteView data = input.subspan(headerBytes);

    if (StreamPtr encoded = encoder(choice, std::make_unique<MemoryStream>(data)))
        expectRoundTrip(decoder(choice, std::move(encoded)), data);
    // encoder() returns null for Fax, whose round trip needs parameters of its own rather than
    // those of the choice.
    if (choice.filter == Filter::Fax && choice.columns > 0) expectFaxRoundTrip(choice.columns, choice.option(4), data);
    // Arbitrary data may raise an error here, which leaves fuzz(), so this comes after the round
    // trips.
    if (const StreamPtr decoded = decoder(choice, std::make_unique<MemoryStream>(data)))
        decoded->skip(mostDecodedBytes);
}

}  // namespace nimbrel::test
