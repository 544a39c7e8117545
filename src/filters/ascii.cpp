/*
 * Four filter stages turn bytes into ASCII85 or hexadecimal text and back. Each call of advance
 * pulls from the source, appends to the output and returns false once the end marker, or the end
 * of the source, has been dealt with. The encoders pass their text through a LineWriter, which
 * keeps its column between calls, so line breaks do not depend on how the output is portioned.
 */
#include "filters/ascii.h"

#include "filters/stage.h"

#include <array>
#include <string_view>

namespace nimbrel {
namespace {

constexpr uint32_t base = 85;
constexpr size_t groupDigits = 5;
constexpr size_t groupBytes = 4;

/// Breaks an encoder's output into lines.
class LineWriter {
public:
    LineWriter(size_t lineLength, char lineEnd, bool avoidsComments = false)
        : lineLength_(lineLength), lineEnd_(lineEnd), avoidsComments_(avoidsComments) {}

    void write(Bytes& out, std::string_view text) {
        for (const char character : text) {
            const bool looksLikeComment = column_ == 1 && first_ == '%' && (character == '%' || character == '!');
            // Pretends that the line is full, so that the next character starts a new one: "%%"
            // comes out as "%", a line end and "%".
            if (avoidsComments_ && looksLikeComment) column_ = lineLength_;
            startLineFor(out, 1);
            if (column_ == 1) first_ = character;
            out.push_back(static_cast<uint8_t>(character));
        }
    }

    /// Writes an end marker, which readers do not recognise when a line end splits it.
    void writeMarker(Bytes& out, std::string_view marker) {
        // With 64 characters on a line of 65, "~>" would reach column 66, so it moves to the next
        // line as a whole.
        startLineFor(out, marker.size());
        out.insert(out.end(), marker.begin(), marker.end());
    }

private:
    void startLineFor(Bytes& out, size_t length) {
        // The line end is written only when more text follows, so a last line that is exactly full
        // gets none.
        column_ += length;
        if (column_ <= lineLength_) return;
        out.push_back(static_cast<uint8_t>(lineEnd_));
        column_ = length;
    }

    size_t lineLength_;
    char lineEnd_;
    bool avoidsComments_;
    size_t column_ = 0;
    char first_ = 0;  ///< of the present line
};

class ASCII85Decoder final : public FilterStage {
public:
    ASCII85Decoder(StreamPtr source, bool exactRead) : FilterStage(std::move(source), exactRead) {}

private:
    bool advance(Bytes& out) override {
        while (out.size() < readAhead()) {
            const int character = source().get();
            if (character >= '!' && character <= 'u') {
                value_ = value_ * base + static_cast<uint32_t>(character - '!');
                if (++digits_ == groupDigits) putGroup(out, groupBytes);
            } else if (character == 'z') {
                // Stands for four zero bytes. Digits of an unfinished group are dropped.
                value_ = 0;
                putGroup(out, groupBytes);
            } else if (character == '~' || character == End) {
                // Takes the character after the tilde as well, normally ">", so that the source is
                // left behind the marker.
                if (character == '~') source().get();
                putPartialGroup(out);
                return false;
            }
        }
        return true;
    }

    void putPartialGroup(Bytes& out) {
        if (digits_ == 0) return;
        // The encoder cuts off the low digits, so the highest digit has to fill the gap. "5l"
        // gives 20 * 85 + 75 = 1775, and after three fillers 1090685999, whose top byte is 65, the
        // "A" that was encoded. Zeros as fillers would give 64.
        for (size_t i = digits_; i < groupDigits; ++i) value_ = value_ * base + (base - 1);
        // n digits carry n - 1 bytes, so a single stray digit yields nothing.
        putGroup(out, digits_ - 1);
    }

    void putGroup(Bytes& out, size_t count) {
        for (size_t i = 0; i < count; ++i) out.push_back(static_cast<uint8_t>(value_ >> (24 - 8 * i)));
        value_ = 0;
        digits_ = 0;
    }

    uint32_t value_ = 0;
    size_t digits_ = 0;
};

class ASCII85Encoder final : public FilterStage {
public:
    ASCII85Encoder(StreamPtr source, bool forPostScript)
        : FilterStage(std::move(source)), lines_(forPostScript ? 75 : 65, '\n', forPostScript) {}

private:
    bool advance(Bytes& out) override {
        while (out.size() < portionSize) {
            // Cleared for each group, because a short last one is encoded with zeros in place of
            // its missing bytes.
            std::array<uint8_t, groupBytes> group{};
            const size_t count = source().read(group);
            if (count != 0) putGroup(out, group, count);
            if (count < groupBytes) {
                lines_.writeMarker(out, "~>");
                return false;
            }
        }
        return true;
    }

    void putGroup(Bytes& out, const std::array<uint8_t, groupBytes>& group, size_t count) {
        uint32_t value = 0;
        for (const uint8_t byte : group) value = value << 8 | byte;
        // The short form is for whole groups only. Two zero bytes at the end become "!!!", from
        // which a decoder can tell their number.
        if (value == 0 && count == groupBytes) return lines_.write(out, "z");
        char digits[groupDigits];
        // Division yields the lowest digit first, so the group is filled from its end.
        for (size_t i = groupDigits; i-- > 0; value /= base) digits[i] = static_cast<char>('!' + value % base);
        lines_.write(out, {digits, count + 1});
    }

    LineWriter lines_;
};

class ASCIIHexDecoder final : public FilterStage {
public:
    ASCIIHexDecoder(StreamPtr source, bool exactRead) : FilterStage(std::move(source), exactRead) {}

private:
    bool advance(Bytes& out) override {
        while (out.size() < readAhead()) {
            const int high = nextDigit();
            if (high == End) return false;
            // A missing last digit counts as 0, so "7>" decodes to 0x70.
            out.push_back(static_cast<uint8_t>(high << 4 | std::max(nextDigit(), 0)));
        }
        return true;
    }

    int nextDigit() {
        while (!atMarker_) {
            // Characters that are neither digits nor an end are skipped. Once the end is seen,
            // further calls answer End without touching the source.
            const int character = source().get();
            if (const int value = hexDigitValue(character); value >= 0) return value;
            atMarker_ = character == '>' || character == End;
        }
        return End;
    }

    bool atMarker_ = false;
};

class ASCIIHexEncoder final : public FilterStage {
public:
    explicit ASCIIHexEncoder(StreamPtr source) : FilterStage(std::move(source)) {}

private:
    bool advance(Bytes& out) override {
        constexpr std::string_view digits = "0123456789ABCDEF";
        const auto input = takeInput();
        for (const uint8_t byte : input) {
            const char pair[] = {digits[byte >> 4], digits[byte & 15]};
            // The line length is even, so a pair is never split between lines.
            lines_.write(out, {pair, sizeof pair});
        }
        if (input.empty()) lines_.writeMarker(out, ">");
        return !input.empty();
    }

    LineWriter lines_{64, '\r'};
};

}  // namespace

StreamPtr QUFilterOpenASCII85Decode(StreamPtr source, bool exactRead) {
    return std::make_unique<ASCII85Decoder>(std::move(source), exactRead);
}
StreamPtr QUFilterOpenASCII85Encode(StreamPtr source) {
    return std::make_unique<ASCII85Encoder>(std::move(source), /*forPostScript=*/false);
}
StreamPtr openAscii85ForPostScript(StreamPtr source) {
    return std::make_unique<ASCII85Encoder>(std::move(source), /*forPostScript=*/true);
}
StreamPtr QUFilterOpenASCIIHexDecode(StreamPtr source, bool exactRead) {
    return std::make_unique<ASCIIHexDecoder>(std::move(source), exactRead);
}
StreamPtr QUFilterOpenASCIIHexEncode(StreamPtr source) { return std::make_unique<ASCIIHexEncoder>(std::move(source)); }

}  // namespace nimbrel
