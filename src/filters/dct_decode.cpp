// DCTDecode, through libjpeg.
#include <array>

#include "filters/dct.h"
#include "filters/jpeg_error_trap.h"
#include "support/call_bounds.h"
#include "support/limits.h"

// This needs jpeglib.h first.
#include <jerror.h>

namespace nimbrel {
namespace {

/// Lets libjpeg read the blocks of a stream in place.
class JpegSource : public jpeg_source_mgr {
public:
    JpegSource(Stream& stream, JpegErrorTrap& trap) : jpeg_source_mgr{}, stream_(stream), trap_(trap) {
        init_source = term_source = [](j_decompress_ptr) {};
        fill_input_buffer = [](j_decompress_ptr codec) -> boolean {
            static_cast<JpegSource*>(codec->src)->fill();
            return TRUE;
        };
        skip_input_data = [](j_decompress_ptr codec, long count) { static_cast<JpegSource*>(codec->src)->skip(count); };
        resync_to_restart = jpeg_resync_to_restart;
    }

    /// Takes from the stream what libjpeg has used, and leaves it the rest.
    void settle() {
        if (lent_ != 0) stream_.consume(lent_ - bytes_in_buffer);
        lent_ = bytes_in_buffer = 0;
    }

private:
    // Data that end early get an end marker, so that libjpeg completes the image.
    void fill() {
        static constexpr uint8_t endMarker[] = {0xFF, JPEG_EOI};
        bytes_in_buffer = 0;  // libjpeg may not have updated it
        settle();
        ByteView block;
        trap_.callback([&] { block = stream_.peek(); });
        lent_ = block.size();
        if (block.empty()) block = endMarker;
        next_input_byte = block.data();
        bytes_in_buffer = block.size();
    }

    void skip(long count) {
        if (count <= 0) return;
        settle();
        trap_.callback([&] { stream_.skip(count); });
    }

    Stream& stream_;
    JpegErrorTrap& trap_;
    size_t lent_ = 0;
};

class DCTDecoder final : public FilterStage {
public:
    DCTDecoder(StreamPtr input, bool exactRead) : FilterStage(std::move(input)), exactRead_(exactRead) {
        codec_.err = &trap_;
        codec_.client_data = this;
        trap_.emit_message = supplyOpenHeight;
    }

    ~DCTDecoder() override { jpeg_destroy_decompress(&codec_); }

    bool start(const DctDecodeParams& params, int32_t scale) {
        expectedRows_ = params.expectedRows;
        const bool started = trap_.run([&] {
            jpeg_create_decompress(&codec_);
            codec_.src = &input_;
            codec_.progress = &scanCounter_;
            codec_.mem->max_memory_to_use = limit::bufferBytes;
            jpeg_read_header(&codec_, TRUE);
            if (params.colorTransform && !codec_.saw_Adobe_marker) setColorTransform(*params.colorTransform);
            codec_.scale_num = 1;
            codec_.scale_denom = scale;
            jpeg_start_decompress(&codec_);
        });
        input_.settle();
        rowCount_ = std::min<JDIMENSION>(codec_.output_height, params.rowLimit > 0 ? params.rowLimit : INT32_MAX);
        if (params.frame)
            *params.frame = {int32_t(codec_.image_width), int32_t(codec_.image_height), codec_.output_components};
        return started;
    }

private:
    /// libjpeg needs no copy of its own when it is given room for a whole row of blocks.
    static constexpr size_t rowsAtOnce = 16;

    /// Called for each row of blocks of each scan.
    static void limitScans(j_common_ptr codec) {
        const jpeg_decompress_struct& image = *reinterpret_cast<j_decompress_ptr>(codec);
        if (image.input_scan_number <= limit::jpegScans && hasTimeLeft()) return;
        rememberLoss(error::TooComplex);
        codec->err->error_exit(codec);
    }

    /// A scanner writes the header before it knows the height, and leaves 0 or 65535 there, which libjpeg refuses.
    /// Its trace message for the frame comes between reading the height and checking it.
    static void supplyOpenHeight(j_common_ptr codec, int /*level*/) {
        if (codec->err->msg_code != JTRC_SOF) return;
        auto& decoder = *static_cast<DCTDecoder*>(codec->client_data);
        JDIMENSION& height = decoder.codec_.image_height;
        if (height == 0 || height > JPEG_MAX_DIMENSION) height = std::max(decoder.expectedRows_, 0);
    }

    void setColorTransform(bool transformed) {
        if (codec_.num_components == 3) codec_.jpeg_color_space = transformed ? JCS_YCbCr : JCS_RGB;
        if (codec_.num_components == 4) codec_.jpeg_color_space = transformed ? JCS_YCCK : JCS_CMYK;
    }

    bool advance(Bytes& out) override {
        const size_t rowSize = size_t(codec_.output_width) * codec_.output_components;
        const JDIMENSION first = codec_.output_scanline;
        const size_t wanted = std::min<size_t>(rowsAtOnce, rowCount_ - first);
        out.resize(wanted * rowSize);
        std::array<JSAMPROW, rowsAtOnce> rows;
        for (size_t i = 0; i < wanted; ++i) rows[i] = &out[i * rowSize];

        const bool sound = trap_.run([&] {
            for (size_t done = 0; done < wanted;) done += jpeg_read_scanlines(&codec_, &rows[done], wanted - done);
            if (exactRead_ && codec_.output_scanline == codec_.output_height) jpeg_finish_decompress(&codec_);
        });
        input_.settle();
        out.resize((codec_.output_scanline - first) * rowSize);
        return sound && codec_.output_scanline < rowCount_;
    }

    bool exactRead_;
    int32_t expectedRows_ = 0;
    JpegErrorTrap trap_;
    JpegSource input_{source(), trap_};
    jpeg_progress_mgr scanCounter_{limitScans};
    jpeg_decompress_struct codec_{};
    JDIMENSION rowCount_ = 0;
};

}  // namespace

StreamPtr QUFilterOpenDCTDecode(StreamPtr source, const DctDecodeParams& params) {
    int32_t scale = params.scale ? *params.scale : 1;
    if (scale != 2 && scale != 4 && scale != 8) scale = 1;
    if (params.scale) *params.scale = scale;

    // Writers leave more white space after "ID" or "stream" than counts as the separator.
    while (source->peekByte() != Stream::End && source->peekByte() <= ' ') source->get();

    auto decoder = std::make_unique<DCTDecoder>(std::move(source), params.exactRead);
    if (!decoder->start(params, scale)) return nullptr;
    return decoder;
}

}  // namespace nimbrel
