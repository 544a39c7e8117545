// DCTEncode, through libjpeg.
#include <array>
#include <charconv>

#include "filters/dct.h"
#include "filters/jpeg_error_trap.h"
#include "support/checked.h"

namespace nimbrel {

// Joins libjpeg's destination manager and its state in one object: `dest` points here, so the
// callbacks find the buffer and the sink from the codec alone. `codec.err` and `next_output_byte`
// point into the object itself, so it must stay at the address where it was built.
struct QUJpegEncoder::Compressor : jpeg_destination_mgr {
    explicit Compressor(ByteSink output) : jpeg_destination_mgr{}, sink(std::move(output)) {
        codec.err = &trap;
        init_destination = [](j_compress_ptr from) { of(from).handOut(0); };
        term_destination = [](j_compress_ptr from) { of(from).handOut(bufferSize - from->dest->free_in_buffer); };
        // libjpeg calls this when the buffer is full and wants all of it taken, whatever
        // `free_in_buffer` says. FALSE would suspend the compression.
        empty_output_buffer = [](j_compress_ptr from) -> boolean {
            of(from).handOut(bufferSize);
            return TRUE;
        };
    }

    // The body runs before the members go, while libjpeg can still use the trap. A codec that was
    // not yet created is all zero, and destroying that does nothing.
    ~Compressor() { jpeg_destroy_compress(&codec); }

    static Compressor& of(j_compress_ptr from) { return *static_cast<Compressor*>(from->dest); }

    template <class Calls>
    void run(Calls calls) {
        require(trap.run(calls), error::Internal);
    }

    // Passes on `count` bytes and starts the buffer afresh; 0 only does the latter. With 4000
    // bytes free at the end, 96 go out.
    void handOut(size_t count) {
        if (count != 0) trap.callback([&] { sink({buffer.data(), count}); });
        next_output_byte = buffer.data();
        free_in_buffer = bufferSize;
    }

    static constexpr size_t bufferSize = 4096;

    ByteSink sink;
    JpegErrorTrap trap;
    jpeg_compress_struct codec{};
    std::array<uint8_t, bufferSize> buffer;
};

// Sums the 64 entries of the first quantisation table before the scan, or gives 0 when the walk
// over the segments finds none.
uint32_t quantisationOf(ByteView jpeg) {
    constexpr size_t start = 2, markerLength = 2, entries = 64;
    constexpr uint8_t marker = 0xFF, tables = 0xDB, scan = 0xDA;
    const auto wordAt = [&](size_t offset) { return size_t{jpeg[offset]} << 8 | jpeg[offset + 1]; };
    // More than four bytes must be left, so that the marker, the length and the first byte of
    // content can be read.
    for (size_t offset = start; offset + 2 * markerLength < jpeg.size() && jpeg[offset] == marker;) {
        const uint8_t kind = jpeg[offset + 1];
        const size_t content = offset + 2 * markerLength;
        if (kind == scan) break;
        if (kind == tables) {
            const size_t width = jpeg[content] >> 4 ? 2 : 1;
            if (content + 1 + entries * width > jpeg.size()) break;
            uint32_t sum = 0;
            for (size_t i = 0; i < entries; ++i)
                sum += width == 2 ? uint32_t(wordAt(content + 1 + 2 * i)) : jpeg[content + 1 + i];
            return sum;
        }
        // The length counts its own two bytes but not the marker: 67 at offset 2 leads to 71. Even
        // a length of 0 moves on by two.
        offset += markerLength + wordAt(offset + markerLength);
    }
    return 0;
}

QUJpegEncoder::QUJpegEncoder(const JpegImageParams& image, ByteSink sink)
    : compressor_(std::make_unique<Compressor>(std::move(sink))) {
    jpeg_compress_struct& codec = compressor_->codec;
    compressor_->run([&] {
        jpeg_create_compress(&codec);
        // Creating the codec clears every field but a few such as `err`, so the destination is set
        // after it.
        codec.dest = compressor_.get();
        codec.image_width = image.width;
        codec.image_height = image.height;
        codec.input_components = image.components;
        codec.in_color_space = image.components == 1 ? JCS_GRAYSCALE : image.components == 4 ? JCS_CMYK : JCS_RGB;
        // Takes its choices from `in_color_space`, and would overwrite the quality and the
        // sampling factors if it came after them.
        jpeg_set_defaults(&codec);
        jpeg_set_quality(&codec, image.quality, /*force_baseline=*/TRUE);
        if (image.fullColorResolution) codec.comp_info[0].h_samp_factor = codec.comp_info[0].v_samp_factor = 1;
        jpeg_start_compress(&codec, /*write_all_tables=*/TRUE);
    });
}

QUJpegEncoder::~QUJpegEncoder() = default;

void QUJpegEncoder::writeLine(const uint8_t* row) {
    auto* samples = const_cast<JSAMPROW>(row);
    compressor_->run([&] { jpeg_write_scanlines(&compressor_->codec, &samples, 1); });
}

// libjpeg fails here if fewer than `image_height` rows were written. The sink gets the rest of the
// buffer during this call.
void QUJpegEncoder::finish() {
    compressor_->run([&] { jpeg_finish_compress(&compressor_->codec); });
}

namespace {

class DCTEncodeStage final : public FilterStage {
public:
    DCTEncodeStage(StreamPtr source, const JpegImageParams& image)
        : FilterStage(std::move(source)),
          encoder_(image, appendingTo(encoded_)),
          row_(checkedSize(image.width, image.components)) {}

private:
    bool advance(Bytes& out) override {
        const bool hasRow = source().read(row_) != 0;
        if (hasRow) {
            encoder_.writeLine(row_.data());
        } else {
            encoder_.finish();
        }
        // Often empty while rows remain, since the encoder's sink gets bytes in blocks of 4096 and
        // at the finish.
        out.swap(encoded_);
        return hasRow;
    }

    // Stands before `encoder_`, whose sink appends here, so that it is built first and destroyed
    // last.
    Bytes encoded_;
    QUJpegEncoder encoder_;
    Bytes row_;
};

}  // namespace

/// The numbers are given.
int32_t jpegQualityNamed(std::string_view name) {
    constexpr std::pair<std::string_view, int32_t> levels[] = {
        {"VeryLow", 30}, {"Low", 45}, {"Medium", 60}, {"High", 75}, {"VeryHigh", 90}};
    for (const auto& [level, quality] : levels) {
        if (name == level) return quality;
    }
    // Stays 0 when `name` does not start with a number, which the clamp turns into 20 and so into
    // 17. "50" gives 43 and "100" gives 87.
    int32_t percentage = 0;
    std::from_chars(name.data(), name.data() + name.size(), percentage);
    // The top of libjpeg's scale only makes files larger, so 100 percent stops short of it.
    return std::clamp(percentage, 20, 100) * 7 / 8;
}

StreamPtr QUFilterOpenDCTEncode(StreamPtr source, const JpegImageParams& image) {
    return std::make_unique<DCTEncodeStage>(std::move(source), image);
}

}  // namespace nimbrel
