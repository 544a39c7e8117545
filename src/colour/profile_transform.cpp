/*
 * Opens ICC profiles from bytes, files or colour space records, and links two of them into a
 * transform through Little CMS. A failure at any stage gives an empty Profile, which in turn gives
 * a null transform. Once linked, the transform is probed to see whether it changes colours at all,
 * and a four-ink source gets a lattice that calls back into the exact conversion. Single colours
 * then take the cheapest of these paths, while rows of RGB bytes use a second transform that is
 * made on demand.
 */
#include "colour/profile_transform.h"

#include "filters/colour_engine_memory.h"
#include "platform/mapped_file.h"
#include "support/call_bounds.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

using ToneCurve = Owned<cmsToneCurve*, cmsFreeToneCurve>;

ToneCurve gammaCurve(float gamma) { return ToneCurve(cmsBuildGamma(colourEngineContext(), gamma)); }

ToneCurve sRGBCurve() {
    constexpr int iec61966Curve = 4;
    // In order: the exponent, the scale and offset inside the power, the slope of the straight
    // part, and the input where the power takes over. An input of 0.02 lies below 0.04045 and
    // gives 0.02 / 12.92, about 0.0015.
    constexpr double parameters[] = {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045};
    return ToneCurve(cmsBuildParametricToneCurve(colourEngineContext(), iec61966Curve, parameters));
}

cmsCIExyY chromaticity(const float* xyz) {
    const cmsCIEXYZ tristimulus{xyz[0], xyz[1], xyz[2]};
    cmsCIExyY result;
    cmsXYZ2xyY(&result, &tristimulus);
    return result;
}

// A curve that could not be built gives a null handle, which the caller wraps as an empty Profile.
cmsHPROFILE grayProfile(const cmsCIExyY& white, const ToneCurve& curve) {
    return curve ? cmsCreateGrayProfileTHR(colourEngineContext(), &white, curve.get()) : nullptr;
}

cmsHPROFILE calRGBProfile(const QCColorSpaceRec& space) {
    const ToneCurve red = gammaCurve(space.gamma[0]);
    const ToneCurve green = gammaCurve(space.gamma[1]);
    const ToneCurve blue = gammaCurve(space.gamma[2]);
    if (!red || !green || !blue) return nullptr;

    // These pointers are only borrowed. The three curves are freed on return, and the profile
    // keeps its own copies.
    cmsToneCurve* const curves[] = {red.get(), green.get(), blue.get()};
    const cmsCIExyY white = chromaticity(space.whitePoint.data());
    // The matrix holds X, Y and Z of red, then of green, then of blue, so the primaries start at
    // 0, 3 and 6. Little CMS works out from the white point how much of each primary is needed.
    const cmsCIExyYTRIPLE primaries{chromaticity(&space.matrix[0]), chromaticity(&space.matrix[3]),
                                    chromaticity(&space.matrix[6])};
    return cmsCreateRGBProfileTHR(colourEngineContext(), &white, &primaries, curves);
}

/// Lab colours are held in the encoding of ICC version 2.
cmsUInt32Number wordFormat(const Profile& profile) {
    // Both formats use 16-bit words. The general one names no colour space, so it suits gray, RGB
    // and CMYK profiles alike.
    return profile.holdsLab() ? TYPE_LabV2_16 : CHANNELS_SH(cmsUInt32Number(profile.channels())) | BYTES_SH(2);
}

}  // namespace

void Profile::Closer::operator()(void* handle) const { cmsCloseProfile(handle); }

// Little CMS copies the bytes, so they need not outlive the call. Writing a null tag removes it,
// which leaves transforms to use the profile's plain tables. Empty or unreadable bytes, and
// profiles of more than eight channels, give an empty Profile.
Profile Profile::fromBytes(ByteView bytes) {
    Profile profile(bytes.empty()
                        ? nullptr
                        : cmsOpenProfileFromMemTHR(colourEngineContext(), bytes.data(), cmsUInt32Number(bytes.size())));
    // A few bytes can chain any number of steps here. Every profile has the plain tables too.
    for (const cmsTagSignature chains : {cmsSigDToB0Tag, cmsSigDToB1Tag, cmsSigDToB2Tag, cmsSigDToB3Tag, cmsSigBToD0Tag,
                                         cmsSigBToD1Tag, cmsSigBToD2Tag, cmsSigBToD3Tag})
        if (profile && cmsIsTag(profile.handle_.get(), chains)) cmsWriteTag(profile.handle_.get(), chains, nullptr);
    // Each channel doubles the work of a colour.
    constexpr int32_t mostChannels = 8;
    return profile && profile.channels() > mostChannels ? Profile() : std::move(profile);
}

Profile Profile::fromFile(const std::string& path) {
    const auto file = MappedFile::open(path);
    // The mapping ends on return, which is fine because the opened profile has its own copy of the
    // bytes.
    return file ? fromBytes(file->bytes()) : Profile();
}
Profile Profile::sRGB() { return Profile(cmsCreate_sRGBProfileTHR(colourEngineContext())); }

int32_t Profile::channels() const { return int32_t(cmsChannelsOf(cmsGetColorSpace(handle_.get()))); }
bool Profile::holdsLab() const { return cmsGetColorSpace(handle_.get()) == cmsSigLabData; }

Profile QCColorSpaceOpenProfile(const QCColorSpaceRec& space) {
    const cmsCIExyY white = chromaticity(space.whitePoint.data());
    switch (space.type) {
        // With the curve of sRGB, a gray comes out as light as the DeviceRGB colour whose three
        // components equal it.
        case ColorFamily::DeviceGray: return Profile(grayProfile(*cmsD50_xyY(), sRGBCurve()));
        case ColorFamily::DeviceRGB: return Profile::sRGB();
        case ColorFamily::CalGray: return Profile(grayProfile(white, gammaCurve(space.gamma[0])));
        case ColorFamily::CalRGB: return Profile(calRGBProfile(space));
        case ColorFamily::Lab: return Profile(cmsCreateLab4ProfileTHR(colourEngineContext(), &white));
        case ColorFamily::ICCBased: return space.iccUnusable ? Profile() : Profile::fromBytes(*space.iccProfile);
        default: return {};
    }
}

void QCSharedTransform::Deleter::operator()(void* transform) const { cmsDeleteTransform(transform); }

std::shared_ptr<const QCSharedTransform> QCSharedTransform::create(Profile source, Profile dest) {
    if (!source || !dest) return nullptr;
    checkTime();
    // Optimising would resample the whole transform, which costs far more than the few colours of a page.
    Handle transform(cmsCreateTransformTHR(colourEngineContext(), source.handle_.get(), wordFormat(source),
                                           dest.handle_.get(), wordFormat(dest), INTENT_PERCEPTUAL,
                                           cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE));
    if (!transform) return nullptr;

    auto shared = std::make_shared<QCSharedTransform>();
    // The channel counts have to be read before the profiles are moved away, and convertExactly
    // needs them for the probing below.
    shared->sourceChannels_ = size_t(source.channels());
    shared->destChannels_ = size_t(dest.channels());
    shared->source_ = std::move(source);
    shared->dest_ = std::move(dest);
    shared->transform_ = std::move(transform);
    shared->identity_ = shared->isBetweenRGBProfiles() && shared->leavesColorsUnchanged();
    if (shared->sourceChannels_ == 4 && shared->destChannels_ <= 3) {
        // The lambda holds a plain pointer, as a shared one would make the object own itself and
        // never be freed. The pointer stays good because the object is on the heap and owns the
        // lattice. It must call convertExactly, since convert would come back to the lattice.
        shared->lattice_.emplace([self = shared.get()](const InkLattice::Inks& inks) {
            const QCColorValue color = self->convertExactly({inks[0], inks[1], inks[2], inks[3]});
            return InkLattice::Color{color[0], color[1], color[2]};
        });
    }
    return shared;
}

QCColorValue QCSharedTransform::convert(const QCColorValue& color) const {
    if (identity_) return color;
    if (!lattice_) return convertExactly(color);
    const InkLattice::Color result = lattice_->convert({color[0], color[1], color[2], color[3]});
    return {result[0], result[1], result[2]};
}

QCColorValue QCSharedTransform::convertExactly(const QCColorValue& color) const {
    // The library reads and writes as many words as the profiles have channels, so both buffers
    // have room for the most it supports.
    std::array<uint16_t, cmsMAXCHANNELS> in{};
    std::array<uint16_t, cmsMAXCHANNELS> out{};
    for (size_t index = 0; index < sourceChannels_; ++index) in[index] = color[index];
    cmsDoTransform(transform_.get(), in.data(), out.data(), 1);

    QCColorValue result;
    for (size_t index = 0; index < destChannels_; ++index) result[index] = out[index];
    return result;
}

bool QCSharedTransform::isBetweenRGBProfiles() const {
    // A channel count of three would not do here, since Lab has three as well.
    return cmsGetColorSpace(source_.handle_.get()) == cmsSigRgbData &&
           cmsGetColorSpace(dest_.handle_.get()) == cmsSigRgbData;
}

// Tries the 125 combinations of five levels and stops at the first that moves too far. A level of
// 8 bits is 257 in 16, so the tolerance is 514: 16448 may come back as 16900, but not as 17000.
bool QCSharedTransform::leavesColorsUnchanged() const {
    constexpr uint16_t probes[] = {0, 0x1414, 0x4040, 0x9090, fullComponent};
    // Profiles round the primaries differently, which shows as up to two levels in the darkest component.
    constexpr int tolerance = 2 * 257;
    for (const uint16_t red : probes) {
        for (const uint16_t green : probes) {
            for (const uint16_t blue : probes) {
                const QCColorValue out = convertExactly({red, green, blue});
                if (std::max({std::abs(out[0] - red), std::abs(out[1] - green), std::abs(out[2] - blue)}) > tolerance)
                    return false;
            }
        }
    }
    return true;
}

// The first call makes the transform, or an empty handle when either profile is not RGB. Unlike
// the transform for single colours, this one is left for the library to optimise, which pays off
// over rows of pixels.
bool QCSharedTransform::convertsBytes() const {
    return byteTransform_.get([this] {
        if (!isBetweenRGBProfiles()) return Handle();
        return Handle(cmsCreateTransformTHR(colourEngineContext(), source_.handle_.get(), TYPE_RGB_8,
                                            dest_.handle_.get(), TYPE_RGB_8, INTENT_PERCEPTUAL, 0));
    }) != nullptr;
}

// Call this only after convertsBytes has returned true for the object. Nothing is made here, and
// the result of find is used without a check.
void QCSharedTransform::convertBytes(const uint8_t* in, uint8_t* out, size_t pixels) const {
    cmsDoTransform(byteTransform_.find()->get(), in, out, cmsUInt32Number(pixels));
}

}  // namespace nimbrel
