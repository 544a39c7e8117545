/*
 * Turns JPEG 2000 data into planes of samples, and interleaved 8-bit pixels into a raw
 * code-stream, with OpenJPEG doing the coding. Decoding tries the bytes as a boxed file and then,
 * if that fails, as the bare code-stream found inside. The decoded image is described without
 * copying its samples, so the result shares ownership of OpenJPEG's memory. Encoding splits the
 * pixels into planes and collects the output in a vector. Failures that the library reports end as
 * an empty result, while a lack of memory for the input stream throws.
 */
#include "platform/jpeg2000.h"

#include <openjpeg.h>

#include <algorithm>
#include <bit>
#include <new>

#include "platform/jpeg2000_demand.h"

namespace nimbrel::platform {
namespace {

using ByteView = std::span<const uint8_t>;
using Codec = std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)>;
using CodecStream = std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)>;
using Image = std::shared_ptr<opj_image_t>;

constexpr size_t streamBufferSize = 64 * 1024;
constexpr OPJ_SIZE_T streamFailure = OPJ_SIZE_T(-1);

// OpenJPEG reads memory through these callbacks. `position` stays between 0 and the number of
// bytes, so the subtraction in read cannot wrap. The stream keeps only a pointer, so the Input
// must outlive it.
struct Input {
    ByteView bytes;
    size_t position = 0;

    static OPJ_SIZE_T read(void* buffer, OPJ_SIZE_T wanted, void* self) {
        auto& input = *static_cast<Input*>(self);
        const size_t count = std::min(wanted, input.bytes.size() - input.position);
        std::copy_n(input.bytes.data() + input.position, count, static_cast<uint8_t*>(buffer));
        input.position += count;
        // OpenJPEG expects -1 rather than 0 at the end. With 10 bytes, position 8 and 64 wanted,
        // this call gives 2 and the next one -1.
        return count == 0 ? streamFailure : count;
    }

    static OPJ_BOOL seek(OPJ_OFF_T position, void* self) {
        auto& input = *static_cast<Input*>(self);
        // A target outside the data moves to the nearer end and answers false: with 100 bytes, 120
        // leaves the position at 100.
        input.position = std::clamp<OPJ_OFF_T>(position, 0, std::ssize(input.bytes));
        return OPJ_OFF_T(input.position) == position;
    }

    static OPJ_OFF_T skip(OPJ_OFF_T count, void* self) {
        return seek(OPJ_OFF_T(static_cast<Input*>(self)->position) + count, self) ? count : -1;
    }
};

CodecStream openInput(Input& input) {
    CodecStream stream(opj_stream_create(streamBufferSize, OPJ_STREAM_READ), opj_stream_destroy);
    if (!stream) throw std::bad_alloc();
    opj_stream_set_user_data(stream.get(), &input, nullptr);
    // The callbacks have no way to tell how much data there is, so the length is set separately.
    opj_stream_set_user_data_length(stream.get(), input.bytes.size());
    opj_stream_set_read_function(stream.get(), Input::read);
    opj_stream_set_seek_function(stream.get(), Input::seek);
    opj_stream_set_skip_function(stream.get(), Input::skip);
    return stream;
}

std::span<opj_image_comp_t> componentsOf(const opj_image_t& image) { return {image.comps, image.numcomps}; }

bool isComplete(const opj_image_comp_t& component) {
    // Keeps what JpxComponent promises: samples that exist and steps that can be divided by. Up to
    // 31 bits, even unsigned samples fit into an int32_t.
    return component.data && component.w != 0 && component.h != 0 && component.dx != 0 && component.dy != 0 &&
           component.prec >= 1 && component.prec <= 31;
}

// Each attempt makes its own codec and stream, so a second one starts again at the first byte.
Image decodeAs(OPJ_CODEC_FORMAT format, ByteView bytes, bool applyChannelMapping, int halvings, JpxBand band) {
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    parameters.cp_reduce = OPJ_UINT32(halvings);
    if (!applyChannelMapping) parameters.flags |= OPJ_DPARAMETERS_IGNORE_PCLR_CMAP_CDEF_FLAG;
    const Codec codec(opj_create_decompress(format), opj_destroy_codec);
    if (!codec || !opj_setup_decoder(codec.get(), &parameters)) return nullptr;
    // Without strict mode, a code-stream that is cut short still gives the part that is there.
    opj_decoder_set_strict_mode(codec.get(), OPJ_FALSE);

    Input input{bytes};
    const CodecStream stream = openInput(input);
    opj_image_t* header = nullptr;
    const bool hasHeader = opj_read_header(stream.get(), codec.get(), &header);
    // Owned before the outcome is looked at, so that a failure further on frees it too.
    const Image image(header, opj_image_destroy);
    // Runs only after the header is read, since the columns come from it. The rows are places at
    // full resolution, whatever the halvings.
    const auto chooseBand = [&] {
        return band.isWhole() || opj_set_decode_area(codec.get(), image.get(), OPJ_INT32(image->x0),
                                                     OPJ_INT32(band.top), OPJ_INT32(image->x1), OPJ_INT32(band.bottom));
    };
    // The order matters: without a header there may be no image to look into, and the area has to
    // be chosen before decoding.
    const bool decoded = hasHeader && image->numcomps != 0 && chooseBand() &&
                         opj_decode(codec.get(), stream.get(), image.get()) &&
                         std::ranges::all_of(componentsOf(*image), isComplete);
    return decoded ? image : nullptr;
}

JpxColourSpace colourSpaceOf(const opj_image_t& image) {
    switch (image.color_space) {
        case OPJ_CLRSPC_GRAY: return JpxColourSpace::Grey;
        case OPJ_CLRSPC_SRGB: return JpxColourSpace::Rgb;
        case OPJ_CLRSPC_SYCC:
        case OPJ_CLRSPC_EYCC: return JpxColourSpace::Sycc;
        case OPJ_CLRSPC_CMYK: return JpxColourSpace::Cmyk;
        default: return JpxColourSpace::Unstated;
    }
}

/// OpenJPEG gives the sizes of reduced components, but all places at the full resolution.
JpxImage describe(const Image& image, int halvings) {
    // Both edges are rounded up before subtracting. Columns 5 to 12 at one halving become 3 to 6,
    // a width of 3, where rounding up half of 7 would give 4.
    const auto reduced = [=](uint32_t place) { return reducedPlace(place, halvings); };
    JpxImage result{.left = reduced(image->x0),
                    .top = reduced(image->y0),
                    .width = reduced(image->x1) - reduced(image->x0),
                    .height = reduced(image->y1) - reduced(image->y0),
                    .colourSpace = colourSpaceOf(*image),
                    .storage = image};
    if (image->icc_profile_buf) result.iccProfile = {image->icc_profile_buf, image->icc_profile_len};
    // The steps are passed on undivided, because halving shrinks samples and grid alike: a step of
    // 2 still means one sample for two columns of the reduced grid.
    for (const opj_image_comp_t& part : componentsOf(*image)) {
        result.components.push_back({.samples = part.data,
                                     .width = part.w,
                                     .height = part.h,
                                     .stepX = part.dx,
                                     .stepY = part.dy,
                                     .left = reduced(part.x0),
                                     .top = reduced(part.y0),
                                     .precision = part.prec,
                                     .isSigned = part.sgnd != 0,
                                     .isOpacity = part.alpha != 0});
    }
    return result;
}

Image splitIntoPlanes(const JpcEncodeParams& params) {
    std::vector<opj_image_cmptparm_t> planes(params.components,
                                             {.dx = 1, .dy = 1, .w = params.width, .h = params.height, .prec = 8});
    const OPJ_COLOR_SPACE space = params.components == 1 ? OPJ_CLRSPC_GRAY : OPJ_CLRSPC_SRGB;
    const Image image(opj_image_create(params.components, planes.data(), space), opj_image_destroy);
    if (!image) return nullptr;
    // opj_image_create does not derive the image's area from the sizes of its planes.
    image->x1 = params.width;
    image->y1 = params.height;
    const size_t points = size_t{params.width} * params.height;
    for (size_t plane = 0; plane < params.components; ++plane) {
        // With 3 components, point 2 of plane 1 comes from pixels[7].
        for (size_t i = 0; i < points; ++i) image->comps[plane].data[i] = params.pixels[i * params.components + plane];
    }
    return image;
}

opj_cparameters_t encoderSettings(const JpcEncodeParams& params) {
    opj_cparameters_t settings;
    opj_set_default_encoder_parameters(&settings);
    settings.irreversible = 1;
    settings.prog_order = OPJ_LRCP;
    // The colour transform works on three components together, so other counts go without.
    settings.tcp_mct = params.components == 3;
    // There is one resolution more than there are levels, and the shorter side sets the limit. For
    // 5 levels and 20 by 300 points, the bit width of 20 allows 5 resolutions, hence 4 levels.
    settings.numresolution = std::min<int>(params.levels + 1, std::bit_width(std::min(params.width, params.height)));
    settings.cp_disto_alloc = 1;
    const double inputBytes = double(params.width) * params.height * params.components;
    // OpenJPEG wants compression ratios, not sizes: 100 by 100 points of 3 components are 30000
    // bytes, so a layer that ends at 3000 gets the ratio 10.
    for (const uint64_t bytes : params.layerBytes)
        settings.tcp_rates[settings.tcp_numlayers++] = bytes == 0 ? 0 : float(inputBytes / double(bytes));
    return settings;
}

// An exception must not pass through the C library that calls this, so a lack of memory becomes
// the failure value.
OPJ_SIZE_T appendOutput(void* buffer, OPJ_SIZE_T count, void* output) try {
    auto& bytes = *static_cast<std::vector<uint8_t>*>(output);
    bytes.insert(bytes.end(), static_cast<uint8_t*>(buffer), static_cast<uint8_t*>(buffer) + count);
    return count;
} catch (const std::bad_alloc&) {
    return streamFailure;
}

}  // namespace

std::optional<JpxImage> decodeJpeg2000(ByteView bytes, bool applyChannelMapping, int halvings, JpxBand band) {
    const ByteView codeStream = codeStreamIn(bytes);
    // The code-stream found reaches to the end of the bytes, so equal sizes mean that no boxes
    // come before it.
    const bool isRaw = codeStream.size() == bytes.size();
    Image image = isRaw ? nullptr : decodeAs(OPJ_CODEC_JP2, bytes, applyChannelMapping, halvings, band);
    // Also rescues a file whose boxes are damaged. Palette and channel definitions live in the
    // boxes, so there is no mapping to apply here.
    if (!image) image = decodeAs(OPJ_CODEC_J2K, codeStream, /*applyChannelMapping=*/false, halvings, band);
    if (!image) return std::nullopt;
    return describe(image, halvings);
}

std::vector<uint8_t> encodeJpeg2000(const JpcEncodeParams& params) {
    const Image image = splitIntoPlanes(params);
    const Codec codec(opj_create_compress(OPJ_CODEC_J2K), opj_destroy_codec);
    const CodecStream stream(opj_stream_create(streamBufferSize, OPJ_STREAM_WRITE), opj_stream_destroy);
    opj_cparameters_t settings = encoderSettings(params);
    if (!image || !codec || !stream || !opj_setup_encoder(codec.get(), &settings, image.get())) return {};
    // The answer can be ignored: threads only share out the work.
    opj_codec_set_threads(codec.get(), params.threads);

    std::vector<uint8_t> output;
    opj_stream_set_user_data(stream.get(), &output, nullptr);
    opj_stream_set_write_function(stream.get(), appendOutput);
    // The last call writes out what the stream still buffers, so the output is complete only after
    // it.
    const bool encoded = opj_start_compress(codec.get(), image.get(), stream.get()) &&
                         opj_encode(codec.get(), stream.get()) && opj_end_compress(codec.get(), stream.get());
    // Drops a partial code-stream, so that empty means failure.
    if (!encoded) output.clear();
    return output;
}

}  // namespace nimbrel::platform
