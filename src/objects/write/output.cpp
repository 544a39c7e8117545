// The primitives of writing.
#include <cmath>
#include <cstdarg>
#include <cstdio>

#include "geometry/public_types.h"
#include "objects/characters.h"
#include "objects/handle.h"
#include "objects/write/operator_writer.h"
#include "objects/write/writer.h"
#include "support/atoms.h"
#include "support/format.h"

namespace nimbrel {

// Without a file the bytes simply stay in the buffer. The position is set anew for each write, so
// it does not matter if others have moved it in the meantime. A failed write raises before the
// buffer is cleared and flushed_ moves on.
void OutputSink::flush() {
    if (!file_ || buffer_.empty()) return;
    require(flushed_ + buffer_.size() < UINT32_MAX, error::DiskFull);
    QUFileSetPos(file_, uint32_t(flushed_));
    writeFile(file_, asBytes(buffer_));
    flushed_ += buffer_.size();
    buffer_.clear();
}

uint32_t QabDocWriteFormat(OutputSink& out, const char* format, ...) {
    std::array<char, 128> shortText;
    std::string longText;
    va_list arguments, again;
    va_start(arguments, format);
    // The first vsnprintf uses up its argument list, so a second pass needs a copy. Text of up to
    // 127 characters fits the array with its terminating zero and needs no second pass. A
    // formatting error counts as length 0.
    va_copy(again, arguments);
    const size_t length = std::max(std::vsnprintf(shortText.data(), shortText.size(), format, arguments), 0);
    if (length >= shortText.size()) {
        longText.resize(length);
        std::vsnprintf(longText.data(), length + 1, format, again);
    }
    va_end(again);
    va_end(arguments);

    // Taken before writing, so the caller learns where the text begins.
    const uint32_t position = out.position();
    out.write({longText.empty() ? shortText.data() : longText.data(), length});
    return position;
}

void writeStreamData(OutputSink& out, Stream& data, QabCryptContext* cipher) {
    std::array<uint8_t, 16 * 1024> buffer;
    Bytes encrypted;
    // Data that fill their last piece are followed by an empty one, which carries a block cipher's padding.
    for (bool lastPiece = false; !lastPiece;) {
        // A piece shorter than the buffer marks the end, so 32768 bytes are handled as pieces of
        // 16384, 16384 and 0.
        const ByteView piece(buffer.data(), data.read(buffer));
        lastPiece = piece.size() < buffer.size();
        encrypted.clear();
        if (cipher) cipher->encrypt(piece, lastPiece, encrypted);
        out.write(cipher ? encrypted : piece);
    }
}

std::string QabNameEscape(QUAtom name) {
    const std::string_view text = atomName(name);
    if (text.empty() && name != atom::Empty) return "#20";
    // Built at compile time. The number sign is left out because it begins an escape itself: "A
    // B#" becomes A#20B#23.
    static constexpr auto standsForItself = [] {
        std::array<bool, 256> bytes{};
        for (int byte = '!'; byte <= '~'; ++byte) bytes[byte] = isRegular(byte) && byte != '#' && byte != '\\';
        return bytes;
    }();
    if (std::ranges::all_of(text, [](uint8_t byte) { return standsForItself[byte]; })) return std::string(text);
    std::string escaped;
    for (const uint8_t byte : text)
        if (standsForItself[byte])
            escaped += char(byte);
        else
            escaped += formatted("#%02X", byte);
    return escaped;
}

std::string formatReal(float value) {
    // Catches negative zero too, which would otherwise get a sign.
    if (std::isnan(value) || value == 0) return "0";
    constexpr float largest = std::numeric_limits<float>::max();
    // Infinity becomes the largest float, as appendShortest would write it as a word.
    value = std::clamp(value, -largest, largest);
    std::string text;
    appendShortest(text, value);
    // Without a point it would be an integer, and too large for one.
    if (std::abs(value) >= 0x1p31f) text += ".0";
    return text;
}

// The mark tells this handle from that of an ordinary integer.
QabObj QabNewOffsetInteger(uint32_t offset) { return handle::scalar(QabInteger | handle::offsetMark, offset); }

}  // namespace nimbrel
