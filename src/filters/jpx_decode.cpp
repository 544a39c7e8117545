// JPXDecode: from the components of a JPEG 2000 image to the interleaved rows that PDF expects.
#include <numeric>

#include "filters/colour_engine_memory.h"
#include "filters/jpx.h"
#include "filters/stage.h"
#include "platform/jpeg2000.h"
#include "platform/jpeg2000_demand.h"
#include "platform/system.h"
#include "support/call_bounds.h"
#include "support/files/bounded_read.h"
#include "support/limits.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

using platform::JpxColourSpace;
using platform::JpxComponent;
using platform::JpxDemand;
using platform::JpxImage;

constexpr size_t rgbChannels = 3;
constexpr size_t cmykChannels = 4;

// Takes 64 bits so that a biased sample, or its product with 255, cannot wrap before it is
// limited.
uint8_t clampToByte(int64_t value) { return uint8_t(std::clamp<int64_t>(value, 0, 255)); }

/// The sample of a component, along one axis, that covers a point of the image grid.
size_t sampleCovering(uint64_t point, uint32_t step, uint32_t first, uint32_t count) {
    // `first` counts in the component's own samples, so the point is divided by the step before
    // the two are compared. With a step of 2 and `first` 0, points 6 and 7 both get sample 3. The
    // signed difference is limited at both ends, so a point beyond the component gets its nearest
    // edge sample.
    return std::clamp<int64_t>(int64_t(point / step) - first, 0, count - 1);
}

/// Calls `use(x, value)` for each point in row `y` of the image, with the component's value made unsigned.
template <class Use>
void forEachSample(const JpxImage& image, const JpxComponent& component, uint32_t y, Use use) {
    // `y` counts from the top of what is decoded, which may be a band, so the band's own place is
    // added to reach the image grid.
    const size_t row = sampleCovering(uint64_t{image.top} + y, component.stepY, component.top, component.height);
    const int32_t* samples = component.samples + row * component.width;
    // Signed samples are centred on 0. At precision 8 the bias is 128, so -128 becomes 0 and 127
    // becomes 255.
    const int64_t bias = component.isSigned ? int64_t{1} << (component.precision - 1) : 0;
    const size_t width = image.width;
    // A component with a sample for each column is read straight through, which spares a division
    // per pixel.
    if (component.stepX == 1 && component.width >= width) {
        for (size_t x = 0; x < width; ++x) use(x, samples[x] + bias);
        return;
    }
    for (size_t x = 0; x < width; ++x)
        use(x, samples[sampleCovering(image.left + x, component.stepX, component.left, component.width)] + bias);
}

/// Stores a row of a component as 8-bit samples that lie `stride` bytes apart.
void storeSamples(const JpxImage& image, const JpxComponent& component, uint32_t y, uint8_t* out, size_t stride,
                  bool widens = true) {
    // A palette index must keep its number: at precision 4, 15 stays 15 here, where the next
    // branch would make it 255.
    if (component.precision < 8 && !widens) {
        forEachSample(image, component, y, [=](size_t x, int64_t value) { out[x * stride] = clampToByte(value); });
    } else if (component.precision < 8) {
        // The highest value has to reach 255, which a mere shift would miss. At precision 4, 15
        // becomes 255 and 8 becomes 8 * 255 / 15 = 136.
        const int64_t top = (1 << component.precision) - 1;
        forEachSample(image, component, y,
                      [=](size_t x, int64_t value) { out[x * stride] = clampToByte(value * 255 / top); });
    } else {
        const uint32_t excess = component.precision - 8;
        // Adding half of what is shifted away rounds to the nearest value. At precision 12, 100
        // becomes (100 + 8) >> 4 = 6, and 4095 becomes 256, which the clamp takes back to 255. At
        // precision 8 both numbers are 0 and the sample stays as it is.
        const int64_t half = (int64_t{1} << excess) / 2;
        forEachSample(image, component, y,
                      [=](size_t x, int64_t value) { out[x * stride] = clampToByte((value + half) >> excess); });
    }
}

/// Sets the bits of those samples that reach a quarter of their range.
void storeBits(const JpxImage& image, const JpxComponent& component, uint32_t y, uint8_t* out) {
    // At precision 8 the range is 256, so 64 sets its bit and 63 does not. The leftmost pixel of
    // each eight takes the highest bit.
    const int64_t range = int64_t{1} << component.precision;
    forEachSample(image, component, y,
                  [=](size_t x, int64_t value) { out[x / 8] |= (4 * value >= range) << (7 - x % 8); });
}

/// Turns a row of pixels into RGB, in place.
using RowConverter = std::function<void(uint8_t* row, size_t width)>;

// IEC 61966-2-1, amendment 1, in 16.16 fixed point.
void convertSycc(uint8_t* row, size_t width) {
    for (uint8_t* pixel = row; pixel != row + width * rgbChannels; pixel += rgbChannels) {
        // 0x8000 is one half in this format, so the shifts below round. The two colour differences
        // are stored with 128 for zero, so 128, 128, 128 stays the same grey. All three bytes are
        // read here, before the first is overwritten.
        const int luma = (pixel[0] << 16) + 0x8000, blue = pixel[1] - 128, red = pixel[2] - 128;
        pixel[0] = clampToByte((luma + 91881 * red) >> 16);
        pixel[1] = clampToByte((luma - 22554 * blue - 46802 * red) >> 16);
        pixel[2] = clampToByte((luma + 116130 * blue) >> 16);
    }
}

// Each colour is what its ink leaves of the light, times what the black leaves: no ink and a black
// of 55 give 200. Pixels shrink from four bytes to three within the same row. Going from left to
// right keeps each write from reaching inks that are still to be read: pixel 2 is read from bytes
// 8 to 11 and written to 6 to 8.
void convertCmyk(uint8_t* row, size_t width) {
    for (size_t x = 0; x < width; ++x) {
        const uint8_t* inks = row + x * cmykChannels;
        const int brightness = 255 - inks[3];
        for (size_t i = 0; i < rgbChannels; ++i) row[x * rgbChannels + i] = uint8_t((255 - inks[i]) * brightness / 255);
    }
}

/// How the leading components become the delivered colour channels.
struct ColourPlan {
    // So many components are interleaved in the row before `convert` runs. Without a converter
    // they are delivered as they are.
    size_t inputs;
    RowConverter convert = nullptr;
};

// Gives no plan when the profile is missing or unreadable, needs more components than there are,
// or yields no transform. planColour then goes by the stated colour space.
std::optional<ColourPlan> planFromProfile(ByteView bytes, size_t available) {
    using Profile = Owned<cmsHPROFILE, cmsCloseProfile>;
    const Profile profile(
        bytes.empty() ? nullptr
                      : cmsOpenProfileFromMemTHR(colourEngineContext(), bytes.data(), cmsUInt32Number(bytes.size())));
    if (!profile) return std::nullopt;
    const cmsColorSpaceSignature space = cmsGetColorSpace(profile.get());
    // Grey is delivered without a transform, so its profile only settles the number of channels.
    if (space == cmsSigGrayData) return ColourPlan{1};

    // Any space but grey and CMYK is tried as RGB. Little CMS refuses to make the transform if the
    // profile does not fit that format.
    const bool isCmyk = space == cmsSigCmykData;
    const size_t inputs = isCmyk ? cmykChannels : rgbChannels;
    const Profile srgb(cmsCreate_sRGBProfileTHR(colourEngineContext()));
    if (inputs > available || !srgb) return std::nullopt;
    checkTime();
    // The transform does not need the profiles once it is made, so both may be closed on return.
    const cmsHTRANSFORM made =
        cmsCreateTransformTHR(colourEngineContext(), profile.get(), isCmyk ? TYPE_CMYK_8 : TYPE_RGB_8, srgb.get(),
                              TYPE_RGB_8, INTENT_PERCEPTUAL, 0);
    if (!made) return std::nullopt;
    // std::function must be able to copy what it holds, so the copies of the converter share the
    // transform, and the last one deletes it.
    return ColourPlan{inputs,
                      [transform = std::shared_ptr<void>(made, cmsDeleteTransform)](uint8_t* row, size_t width) {
                          // Input and output are the same row, which works because an RGB pixel
                          // takes no more bytes than the three or four it is made from.
                          cmsDoTransform(transform.get(), row, row, cmsUInt32Number(width));
                      }};
}

// The order of the tests matters: a usable profile outranks the stated space, and the test for
// fewer than three components guards the three-channel plans after it. CMYK with only three
// components falls through to plain RGB. No plan takes more than `available`, provided that is at
// least 1.
ColourPlan planColour(const JpxImage& image, size_t available) {
    if (auto plan = planFromProfile(image.iccProfile, available)) return *plan;
    if (image.colourSpace == JpxColourSpace::Unstated) return {available};
    if (image.colourSpace == JpxColourSpace::Grey || available < rgbChannels) return {1};
    if (image.colourSpace == JpxColourSpace::Sycc) return {rgbChannels, convertSycc};
    if (image.colourSpace == JpxColourSpace::Cmyk && available >= cmykChannels) return {cmykChannels, convertCmyk};
    return {rgbChannels};
}

/// An image that is decoded in bands where all of it would take too much memory.
class BandedImage {
public:
    BandedImage(Bytes data, bool appliesMapping, const JpxDemand& demand)
        : data_(std::move(data)), appliesMapping_(appliesMapping), demand_(demand) {
        // The smaller of the two limits decides between one decode and bands.
        const double most = double(limit::scaled(std::min<uint64_t>(limit::bufferBytes, callLimits.bytes)));
        if (demand.bytes > most) chooseBands(most);
        decode(demand.top);
        // A whole image has no more use for the coded bytes. A banded one keeps them, since each
        // move to another band decodes from them again.
        if (isWhole()) data_ = {};
    }

    /// False for data that cannot be decoded.
    bool isSound() const { return band_.has_value(); }

    uint32_t width() const { return band_->width; }
    // A band knows only its own rows, so the full height is the distance between the image's two
    // edges, each reduced on its own.
    uint32_t height() const { return isWhole() ? band_->height : reduced(demand_.bottom) - reduced(demand_.top); }

    /// The band that is decoded. Its components are the same in all.
    const JpxImage& band() const { return *band_; }

    /// Makes the band the one that has a row of the image, and returns the number of the row in it.
    uint32_t moveTo(uint32_t row) {
        if (isWhole()) return row;
        // Rows count from 0, but a band states its top on the reduced grid of the image, so the
        // row is moved onto that grid first.
        const uint32_t place = row + reduced(demand_.top);
        if (place < band_->top || place - band_->top >= band_->height) {
            // The search starts at the top of the image, so it finds rows above the present band
            // too. `top` stays in full resolution and only the comparison is reduced. `row` must
            // be less than height(), because the loop ends only at a band that reaches beyond it.
            uint32_t top = demand_.top;
            while (reduced(bandAfter(top)) <= place) top = bandAfter(top);
            checkTime();
            decode(top);
            // Rows may already have been delivered, so a bad band can only be reported by
            // throwing. The unsigned difference also catches a band that starts after the row,
            // because it wraps to a huge number.
            require(isSound() && place - band_->top < band_->height, error::FileDamaged);
        }
        return place - band_->top;
    }

private:
    bool isWhole() const { return bandHeight_ == 0; }
    uint32_t reduced(uint32_t place) const { return platform::reducedPlace(place, demand_.halvings); }

    /// Bands of whole tiles, if these are not too high. The others are decoded in parts.
    void chooseBands(double mostBytes) {
        constexpr double share = 0.25;  // The decoder has further buffers for a part of a tile.
        constexpr uint32_t step = 1 << 8;
        // What the decoder needs besides the samples is counted in full, however low the bands
        // are, so it has to fit into the other three quarters.
        require(demand_.bytes - demand_.sampleBytes <= (1 - share) * mostBytes, error::TooComplex);
        const uint32_t height = demand_.bottom - demand_.top;
        // With a limit of 400 MB and 5000 rows that take 1000 MB of samples, 100 MB or 500 rows
        // fit. Tiles of 200 rows then give bands of 400, while tiles of 1024 rows are cut into
        // bands of 256.
        const auto rows = uint32_t(height * (share * mostBytes / demand_.sampleBytes));
        const uint32_t unit = demand_.tileHeight <= rows ? demand_.tileHeight : step;
        // This also keeps bandHeight_ from becoming 0, which would mean a whole image.
        require(rows >= unit, error::TooComplex);
        bandHeight_ = rows / unit * unit;
    }

    // Bands are counted from the top of the tiles and not of the image, so that their edges fall
    // on tile edges. With tiles from 0, bands of 400 and an image from 100, the first band ends at
    // 400 and the next at 800. The sum is made in 64 bits because it can pass the 32-bit range
    // before the image's bottom limits it.
    uint32_t bandAfter(uint32_t top) const {
        const uint64_t bands = (top - demand_.tileTop) / bandHeight_ + 1;
        return uint32_t(std::min<uint64_t>(demand_.tileTop + bands * bandHeight_, demand_.bottom));
    }

    void decode(uint32_t top) {
        // The old band goes first, so that two are not held at once.
        band_.reset();
        const platform::JpxBand band = isWhole() ? platform::JpxBand{} : platform::JpxBand{top, bandAfter(top)};
        // The added byte makes up for the fraction that the conversion from double cuts off.
        requireMemory(size_t(isWhole() ? demand_.bytes : double(limit::scaled(limit::bufferBytes))) + 1);
        band_ = platform::decodeJpeg2000(data_, appliesMapping_, demand_.halvings, band);
    }

    Bytes data_;
    bool appliesMapping_;
    JpxDemand demand_;
    uint32_t bandHeight_ = 0;  ///< 0 when it is decoded as a whole
    // Empty after a failed decode; width() and band() must not be called then.
    std::optional<JpxImage> band_;
};

// Delivers one row per block. The constructor settles which components are colours, which is the
// opacity and whether a converter runs; nextBlock then applies these choices to each row.
class Decoder final : public QUJpxDecoder {
public:
    // `image` must be sound, because its components are read here.
    Decoder(BandedImage image, const JpxOptions& options)
        : image_(std::move(image)),
          bilevel_(options.bilevel),
          indexed_(options.indexed),
          colours_(image_.band().components.size()) {
        // At first each component is a channel, in stored order, and the options then shorten the
        // list.
        std::iota(colours_.begin(), colours_.end(), 0);
        if (options.convertColour) chooseChannels(options.alpha);
        if (!convert_ && options.mostColours > 0 && std::cmp_less(options.mostColours, colours_.size()))
            colours_.resize(size_t(options.mostColours));
    }

    uint32_t width() const override { return image_.width(); }
    uint32_t height() const override { return image_.height(); }
    uint32_t numChannels() const override { return uint32_t(deliveredColours() + opacity_.has_value()); }
    bool storesBytes() const override {
        return std::ranges::all_of(image_.band().components,
                                   [](const JpxComponent& each) { return each.precision == 8; });
    }

private:
    void chooseChannels(bool withAlpha) {
        const std::vector<JpxComponent>& components = image_.band().components;
        const auto opacity = size_t(std::ranges::find_if(components, &JpxComponent::isOpacity) - components.begin());
        if (withAlpha && opacity != components.size()) opacity_ = opacity;
        // Opacity is no colour, even when it is not asked for. If nothing else is left, the first
        // opacity component serves as the only colour.
        std::erase_if(colours_, [&](size_t component) { return components[component].isOpacity; });
        if (colours_.empty()) colours_.push_back(opacity);

        // When the plan takes three of the unmarked components 0 to 3, component 3 becomes the
        // opacity. This has to be read before the list is cut.
        ColourPlan plan = planColour(image_.band(), colours_.size());
        // The file may leave it unsaid that what follows the colours is their opacity.
        if (withAlpha && !opacity_ && plan.inputs < colours_.size()) opacity_ = colours_[plan.inputs];
        // The plan asks for no more than it was offered, so this only shortens the list.
        colours_.resize(plan.inputs);
        convert_ = std::move(plan.convert);
    }

    size_t deliveredColours() const { return convert_ ? rgbChannels : colours_.size(); }

    ByteView nextBlock() override {
        if (nextRow_ == image_.height()) return {};
        // Has to come before band() is used, since it may replace the decoded band.
        const uint32_t y = image_.moveTo(nextRow_++);
        const JpxImage& band = image_.band();
        if (bilevel_) {
            // Clears the row before, because storeBits only sets bits.
            row_.assign((size_t{band.width} + 7) / 8, 0);
            storeBits(band, band.components[colours_.front()], y, row_.data());
            return row_;
        }
        // The row has room for the inputs of the converter, which can be four where three channels
        // come out. The view returned below is cut to the delivered ones.
        row_.resize(band.width * colours_.size());
        for (size_t i = 0; i < colours_.size(); ++i)
            storeSamples(band, band.components[colours_[i]], y, &row_[i], colours_.size(), !indexed_);
        if (convert_) convert_(row_.data(), band.width);
        return opacity_ ? withOpacity(y) : ByteView(row_.data(), band.width * deliveredColours());
    }

    /// The row of colours, each with its opacity behind it.
    ByteView withOpacity(uint32_t y) {
        const size_t colours = deliveredColours(), channels = colours + 1, width = image_.width();
        pixels_.resize(width * channels);
        // Leaves one byte free behind the colours of each pixel, which the next line fills by its
        // stride.
        for (size_t x = 0; x < width; ++x) std::copy_n(&row_[x * colours], colours, &pixels_[x * channels]);
        // The opacity is widened to a full byte even where palette indices are not.
        storeSamples(image_.band(), image_.band().components[*opacity_], y, &pixels_[colours], channels);
        return pixels_;
    }

    // Must stay ahead of colours_, whose size the constructor takes from it.
    BandedImage image_;
    bool bilevel_, indexed_;
    std::vector<size_t> colours_;  ///< numbers of components
    RowConverter convert_;
    std::optional<size_t> opacity_;  ///< the number of its component
    Bytes row_, pixels_;
    uint32_t nextRow_ = 0;
};

/// Brings a decoder's 8-bit samples to the depth that an image dictionary states.
class JpxStage final : public FilterStage {
public:
    // The base borrows the decoder before decoder_ takes it over. rows_ asks decoder_ for the row
    // size, so it has to be declared after it.
    JpxStage(std::unique_ptr<QUJpxDecoder> decoder, int depth)
        : FilterStage(borrow(*decoder)),
          decoder_(std::move(decoder)),
          depth_(depth),
          rows_(size_t{decoder_->width()} * decoder_->numChannels()) {}

    uint32_t numChannels() const { return decoder_->numChannels(); }

private:
    bool advance(Bytes& out) override {
        // Rows of packed samples start on a new byte, so packing needs whole rows. The other
        // depths can take the input in pieces of any length.
        const ByteView samples = depth_ < 8 ? rows_.next(source()) : takeInput();
        if (depth_ < 8) {
            pack(samples, out);
        } else if (depth_ == 8) {
            out.assign(samples.begin(), samples.end());
        } else {
            out.resize(2 * samples.size());
            // Each byte is written twice, so 0xAB becomes 0xABAB and 255 reaches the full 65535.
            for (size_t i = 0; i < out.size(); ++i) out[i] = samples[i / 2];
        }
        return !samples.empty();
    }

    void pack(ByteView samples, Bytes& out) const {
        // At depth 4 two samples share a byte and the mask is 0xF0, so 0xA7 and 0x3C become 0xA3.
        // The bits are added with OR, which relies on `out` arriving empty.
        const size_t perByte = 8 / depth_;
        const auto topBits = uint8_t(0xFF00 >> depth_);
        out.resize((samples.size() + perByte - 1) / perByte);
        for (size_t i = 0; i < samples.size(); ++i) out[i / perByte] |= (samples[i] & topBits) >> i % perByte * depth_;
    }

    std::unique_ptr<QUJpxDecoder> decoder_;
    int depth_;
    RowReader rows_;
};

}  // namespace

std::unique_ptr<QUJpxDecoder> QUJpxDecoderOpen(Stream& source, const JpxOptions& options) {
    Bytes data = readWithin(source, limit::bufferBytes);
    // Palette indices cannot be blended, as the number between two indices is an unrelated colour.
    // Such an image is therefore judged and decoded without halving.
    const bool isIndexed = options.convertColour && platform::bringsPalette(data);
    const JpxDemand demand = platform::judgeJpeg2000(data, isIndexed ? 0 : options.halvings);
    // The cap keeps a huge estimate within the range of the integer.
    requireTime(int64_t(std::min(demand.nanoseconds, 1e12)));
    BandedImage image(std::move(data), options.convertColour, demand);
    if (!image.isSound()) return nullptr;
    return std::make_unique<Decoder>(std::move(image), options);
}

StreamPtr QUFilterOpenJPXDecode(StreamPtr source, int32_t bitsPerComponent, const JpxOptions& options) {
    if (bitsPerComponent < 1 || (bitsPerComponent > 8 && bitsPerComponent != 16)) return nullptr;
    // The decoder works from its own copy of the coded bytes, so `source` may end with this call.
    auto decoder = QUJpxDecoderOpen(*source, options);
    if (!decoder) return nullptr;
    return std::make_unique<JpxStage>(std::move(decoder), bitsPerComponent);
}

int32_t QUStmJpxGetNumChannels(Stream* stage) {
    // A null `stage` gives a null result as well, and so 0.
    const auto* jpx = dynamic_cast<const JpxStage*>(stage);
    return jpx ? int32_t(jpx->numChannels()) : 0;
}

}  // namespace nimbrel
