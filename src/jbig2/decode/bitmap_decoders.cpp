#include "jbig2/decode/bitmap_decoders.h"

#include "support/call_bounds.h"
#include "support/fax_reader.h"

namespace nimbrel::jbig2 {
namespace {

// The contexts that say whether a row is typical, by rows of the template.
constexpr uint32_t typicalGenericRow[] = {0b10011'0110010'0101, 0b0011'110010'101, 0b001'11001'01, 0b011001'0101};
constexpr uint32_t typicalRefinementRow[] = {0b000'010'000'000'0, 0b0'010'00'000'0};

/// The bit of a context that a pixel of the template has.
uint32_t contextBitOf(const auto& taps, AdaptivePixel pixel, bool inReference) {
    int below = contextBits(taps);
    for (const Tap& tap : taps) {
        below -= tap.count;
        const int fromRight = tap.rightmost - pixel.dx;
        if (tap.dy == pixel.dy && tap.inReference == inReference && fromRight >= 0 && fromRight < tap.count)
            return uint32_t{1} << (below + fromRight);
    }
    return 0;
}

void moveAdaptivePixel(TemplateContexts& contexts, const auto& taps, AdaptivePixel usual, AdaptivePixel place,
                       bool inReference = false) {
    if (place != usual) contexts.moved.push_back({contextBitOf(taps, usual, inReference), place, inReference});
}

/// Reads the pixels that a stream has moved, eight at a time.
class MovedPixels {
public:
    MovedPixels(const TemplateContexts& contexts, const Bitmap& bitmap, const Bitmap& reference, int64_t dx, int64_t dy)
        : moved_(contexts.moved), bitmap_(bitmap), reference_(reference), dx_(dx), dy_(dy) {}

    bool none() const { return moved_.empty(); }

    /// False if all are white for the next eight pixels. Those that are yet to be decoded count as such.
    bool advanceTo(int64_t index, int64_t y) {
        uint8_t anyBlack = 0;
        for (size_t i = 0; i < moved_.size(); ++i) {
            const auto& [bit, place, inReference] = moved_[i];
            pixels_[i] = inReference ? pixelsAt(reference_.row(y - dy_ + place.dy), 8 * index - dx_ + place.dx)
                                     : pixelsAt(bitmap_.row(y + place.dy), 8 * index + place.dx);
            anyBlack |= pixels_[i];
        }
        return anyBlack != 0;
    }

    /// Puts them into the context at a position of the windows. `current` is the window of the row being coded.
    uint32_t appliedTo(uint32_t context, int position, uint32_t current) const {
        for (size_t i = 0; i < moved_.size(); ++i) {
            const auto& [bit, place, inReference] = moved_[i];
            // Of the row being coded, the last pixels are only in the window.
            const bool isRecent = !inReference && place.dy == 0 && place.dx < 0 && place.dx > -8;
            const uint32_t pixel = isRecent ? current >> (position - place.dx) : uint32_t{pixels_[i]} >> (position - 8);
            context = pixel & 1 ? context | bit : context & ~bit;
        }
        return context;
    }

private:
    const Vector<TemplateContexts::MovedPixel>& moved_;
    const Bitmap& bitmap_;
    const Bitmap& reference_;
    int64_t dx_, dy_;
    std::array<uint8_t, std::size(nominalExtendedPixels)> pixels_;
};

/// A bitmap that is decoded row by row. What the loops change is local to them, so that it stays in registers.
template <const auto& taps>
class RowDecoder {
public:
    using Windows = TemplateWindows<taps>;

    RowDecoder(ArithmeticDecoder& decoder, TemplateContexts& contexts, Bitmap& bitmap, const Bitmap& reference,
               int64_t dx = 0, int64_t dy = 0)
        : decoder_(decoder),
          states_(contexts.states.data()),
          bitmap_(bitmap),
          start_(bitmap, reference, dx, dy),
          moved_(contexts, bitmap, reference, dx, dy) {}

    void decode(int32_t y) {
        if (!moved_.none()) return decodeRow(y, /*isAllCoded=*/true, [](auto&&...) { return std::nullopt; });
        Run run(decoder_);
        Windows windows = start_;
        windows.startRow(y);
        const std::span<uint8_t> row = bitmap_.row(y);
        size_t whiteUntil = 0, blackUntil = 0;
        for (size_t index = 0, taken; index < row.size(); index += taken) {
            checkTimeAt(index);
            const int pixels = pixelsIn(index);
            const Surroundings around = windows.advanceTo(index);
            taken = around == Surroundings::White ? takeColour<false>(run, windows, index, pixels, whiteUntil)
                    : around == Surroundings::Black && pixels == 8
                        ? takeColour<true>(run, windows, index, pixels, blackUntil)
                        : 0;
            if (taken == 0) {
                row[index] = decodeByte(run, windows, pixels);
                taken = 1;
            } else if (around == Surroundings::Black) {
                std::ranges::fill(row.subspan(index, taken), byteOf(/*isBlack=*/true));
            }
        }
    }

    /// `colourOf` may know the colour of a pixel, by the index of its byte and its position in the windows.
    void decode(int32_t y, auto colourOf) { decodeRow(y, /*isAllCoded=*/false, colourOf); }

private:
    using Run = ArithmeticDecoder::Run;

    /// A row may be as long as all that the decoder may hold.
    static void checkTimeAt(size_t index) {
        constexpr size_t bytesBetween = 4096;
        if (index % bytesBetween == 0) checkTime();
    }

    int pixelsIn(size_t index) const { return int(std::min<size_t>(8, bitmap_.width() - 8 * index)); }

    /// Takes a byte that is sure to have the colour around it, and what follows at a stretch while the rows above go on
    /// in that colour, as far as `until`. Returns the number of bytes.
    template <bool isBlack>
    [[gnu::always_inline]] size_t takeColour(Run& run, Windows& windows, size_t index, int pixels,
                                             size_t& until) const {
        const MQState state = states_[contextWithin<taps>(isBlack)];
        if (!run.take(isBlack, state, pixels)) return 0;
        windows.currentRow() |= byteOf(isBlack) << 8;
        if constexpr (!taps[0].inReference) {
            if (!windows.hasAhead(isBlack)) return 1;
            if (until < index + 2) until = windows.endOfColourAbove(index + 2, isBlack);
            const size_t passed = until > index + 2 ? run.takeBytes(isBlack, state, until - index - 2) : 0;
            if (passed > 0) windows.pass(isBlack);
            return 1 + passed;
        }
        return 1;
    }

    /// The contexts of a pixel that differ only in the one before it are neighbours, and both are found before that is
    /// known. So the processor waits for little more than their states.
    [[gnu::always_inline]] uint8_t decodeByte(Run& run, Windows& windows, int pixels) const {
        constexpr uint32_t seen = (1 << taps[Windows::current].count) - 1;
        uint32_t row = windows.currentRow() >> 16;
        MQState* state = states_ + (windows.contextAbove(Windows::firstPixel) | (row & seen));
        const auto decode = [&](int position) __attribute__((always_inline)) {
            MQState* const nextAfterWhite = states_ + (windows.contextAbove(position - 1) | (row << 1 & seen));
            const bool bit = run.decode(*state);
            row = row << 1 | bit;
            state = nextAfterWhite + bit;
        };
        if (pixels == 8) [[likely]] {
            [&]<int... pixel>(std::integer_sequence<int, pixel...>) { (decode(Windows::firstPixel - pixel), ...); }
            (std::make_integer_sequence<int, 8>());
        } else {
            for (int pixel = 0; pixel < pixels; ++pixel) decode(Windows::firstPixel - pixel);
        }
        windows.currentRow() = row << (16 - pixels);
        return uint8_t(windows.currentRow() >> 8);
    }

    /// Looks at every pixel by itself, as those may be known or have moved.
    void decodeRow(int32_t y, bool isAllCoded, auto colourOf) {
        Run run(decoder_);
        Windows windows = start_;
        windows.startRow(y);
        const std::span<uint8_t> row = bitmap_.row(y);
        for (size_t index = 0; index < row.size(); ++index) {
            checkTimeAt(index);
            const bool seesBlack = (windows.advanceTo(index) != Surroundings::White) | moved_.advanceTo(index, y);
            const int pixels = pixelsIn(index);
            if (isAllCoded && !seesBlack && run.take(/*bit=*/false, states_[0], pixels)) continue;
            for (int position = Windows::firstPixel; position > Windows::firstPixel - pixels; --position) {
                std::optional<bool> colour = colourOf(windows, index, position);
                if (!colour) {
                    const uint32_t context =
                        moved_.appliedTo(windows.contextAt(position), position, windows.currentRow());
                    colour = run.decode(states_[context]);
                }
                windows.currentRow() |= uint32_t{*colour} << position;
            }
            row[index] = uint8_t(windows.currentRow() >> 8);
        }
    }

    ArithmeticDecoder& decoder_;
    MQState* states_;
    Bitmap& bitmap_;
    const Windows start_;
    MovedPixels moved_;
};

/// The colour that the reference has all around a pixel, if it is one.
template <class Windows>
std::optional<bool> colourAround(const Windows& windows, int position) {
    uint32_t black = 7, any = 0;
    for (size_t tap = 0; tap < 3; ++tap) {
        const uint32_t pixels = windows[tap] >> (position - 1) & 7;
        black &= pixels;
        any |= pixels;
    }
    return black == 7 ? std::optional(true) : any == 0 ? std::optional(false) : std::nullopt;
}

Vector<AdaptivePixel> readPixels(ByteReader& segment, size_t count, Memory memory) {
    Vector<AdaptivePixel> pixels(count, memory);
    for (auto& [dx, dy] : pixels) {
        dx = int8_t(segment.u8());
        dy = int8_t(segment.u8());
    }
    return pixels;
}

}  // namespace

GenericDecoder::GenericDecoder(int templateNumber, ByteReader& segment, Memory memory, bool isExtended)
    : GenericDecoder(templateNumber, readPixels(segment, adaptivePixels(templateNumber, isExtended).size(), memory),
                     memory) {}

GenericDecoder::GenericDecoder(int templateNumber, std::span<const AdaptivePixel> pixels, Memory memory)
    : template_(templateNumber),
      contexts_(withTemplate(templateNumber, [](auto number) { return contextBits(genericTaps<number>); }), memory) {
    const std::span usual = adaptivePixels(templateNumber, pixels.size() == std::size(nominalExtendedPixels));
    withTemplate(template_, [&](auto number) {
        for (size_t i = 0; i < pixels.size(); ++i)
            moveAdaptivePixel(contexts_, genericTaps<number>, usual[i], pixels[i]);
    });
}

void GenericDecoder::decode(ArithmeticDecoder& decoder, Bitmap& bitmap, bool isTypical) {
    withTemplate(template_, [&](auto number) {
        RowDecoder<genericTaps<number>> rows(decoder, contexts_, bitmap, bitmap);
        bool repeats = false;
        for (int32_t y = 0; y < bitmap.rows(); ++y) {
            repeats ^= isTypical && decoder.decode(contexts_.states[typicalGenericRow[number]]);
            if (!repeats) {
                rows.decode(y);
            } else if (y > 0) {
                std::ranges::copy(bitmap.row(y - 1), bitmap.row(y).begin());
                checkTime();
            }
        }
    });
}

void GenericDecoder::decodeBeside(ArithmeticDecoder& decoder, Bitmap& bitmap, const Bitmap& skip) {
    withTemplate(template_, [&](auto number) {
        RowDecoder<genericTaps<number>> rows(decoder, contexts_, bitmap, bitmap);
        for (int32_t y = 0; y < bitmap.rows(); ++y)
            rows.decode(y, [&](const auto&, size_t index, int position) {
                const bool isSkipped = skip.row(y)[index] >> (position - 8) & 1;
                return isSkipped ? std::optional(false) : std::nullopt;
            });
    });
}

RefinementDecoder::RefinementDecoder(int templateNumber, ByteReader& segment, Memory memory)
    : template_(templateNumber),
      contexts_(templateNumber == 0 ? contextBits(refinementTaps<0>) : contextBits(refinementTaps<1>), memory) {
    if (templateNumber != 0) return;
    const auto pixels = readPixels(segment, std::size(nominalRefinementPixels), memory);
    for (size_t i = 0; i < pixels.size(); ++i)
        moveAdaptivePixel(contexts_, refinementTaps<0>, nominalRefinementPixels[i], pixels[i], /*inReference=*/i == 1);
}

template <const auto& taps>
void RefinementDecoder::decodeRows(ArithmeticDecoder& decoder, Bitmap& bitmap, const Bitmap& reference, int64_t dx,
                                   int64_t dy, bool isTypical) {
    RowDecoder<taps> rows(decoder, contexts_, bitmap, reference, dx, dy);
    bool keepsColours = false;
    for (int32_t y = 0; y < bitmap.rows(); ++y) {
        keepsColours ^= isTypical && decoder.decode(contexts_.states[typicalRefinementRow[template_]]);
        if (keepsColours) {
            rows.decode(y, [](const auto& windows, size_t, int position) { return colourAround(windows, position); });
        } else {
            rows.decode(y);
        }
    }
}

void RefinementDecoder::decode(ArithmeticDecoder& decoder, Bitmap& bitmap, const Bitmap& reference, int64_t dx,
                               int64_t dy, bool isTypical) {
    if (template_ == 0) {
        decodeRows<refinementTaps<0>>(decoder, bitmap, reference, dx, dy, isTypical);
    } else {
        decodeRows<refinementTaps<1>>(decoder, bitmap, reference, dx, dy, isTypical);
    }
}

size_t decodeMmr(ByteView data, Bitmap& bitmap) {
    constexpr uint32_t endOfBlock = 0x001001;
    constexpr int endOfBlockBits = 24;
    if (bitmap.rows() == 0) return 0;
    require(FaxRow::isValidWidth(bitmap.width()), error::BadObject);
    MemoryStream source(data);
    FaxReader reader(source, bitmap.width());
    for (int32_t y = 0; y < bitmap.rows(); ++y) {
        const bool isSound = reader.readRow(/*twoDimensional=*/true);
        reader.row().forEachBlackRun([&](int32_t start, int32_t end) { bitmap.setRun(y, start, end - 1); });
        require(isSound, error::BadObject);
        checkTime();
    }
    FaxBits& bits = reader.bits();
    if (bits.peek(endOfBlockBits) == endOfBlock) bits.drop(endOfBlockBits);
    bits.alignToByte();
    bits.returnUnusedBytes();
    return source.position();
}

}  // namespace nimbrel::jbig2
