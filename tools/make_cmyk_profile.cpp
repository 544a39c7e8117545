// Writes the default CMYK profile: an ICC version 2 input profile that mixes the sRGB colours of the solid inks and
// their overprints.
#include <lcms2.h>

#include <array>
#include <cstdio>
#include <memory>

namespace {

// Computes a table from CMYK to Lab with Little CMS and saves it as a profile. writeProfile gets
// the table from inksToLab, which has the library call sampleTable at each grid point; there mix
// blends the overprint colours in sRGB and a transform takes the result to Lab.
constexpr cmsUInt32Number inkCount = 4;
// Four inks make 13 to the fourth power, or 28561, grid points.
constexpr cmsUInt32Number pointsPerInk = 13;

using RGB = std::array<double, 3>;

/// Indexed by the inks that print: cyan 1, magenta 2, yellow 4, black 8. Black over any other ink is full black.
constexpr std::array<RGB, 16> overprints{{
    {255, 255, 255},
    {0, 174, 239},
    {236, 0, 140},
    {46, 49, 146},
    {255, 242, 0},
    {0, 166, 81},
    {237, 28, 36},
    {54, 54, 57},
    {35, 31, 32},
}};

template <auto Release>
struct ReleaseWith {
    // A template, because profiles and transforms are plain void pointers while pipelines and
    // texts have types of their own.
    template <class T>
    void operator()(T* handle) const {
        Release(handle);
    }
};

using Profile = std::unique_ptr<void, ReleaseWith<cmsCloseProfile>>;
using Transform = std::unique_ptr<void, ReleaseWith<cmsDeleteTransform>>;
using Pipeline = std::unique_ptr<cmsPipeline, ReleaseWith<cmsPipelineFree>>;
using Text = std::unique_ptr<cmsMLU, ReleaseWith<cmsMLUfree>>;

/// The multilinear mix of the overprints, with components from 0 to 1.
RGB mix(const cmsUInt16Number* inks) {
    RGB color{};
    for (size_t overprint = 0; overprint < overprints.size(); ++overprint) {
        double weight = 1;
        for (size_t ink = 0; ink < inkCount; ++ink) {
            const double amount = inks[ink] / 65535.0;
            // Bit number ink of the index says whether that ink prints. Full cyan with half
            // magenta gives overprints 1 and 3 a weight of 0.5 each and the others none. The
            // weights add up to 1, so no component leaves the range from 0 to 1.
            weight *= overprint >> ink & 1 ? amount : 1 - amount;
        }
        for (size_t component = 0; component < color.size(); ++component)
            color[component] += weight * overprints[overprint][component] / 255;
    }
    return color;
}

cmsInt32Number sampleTable(const cmsUInt16Number* inks, cmsUInt16Number* encodedLab, void* rgbToLab) {
    const RGB color = mix(inks);
    cmsCIELab lab;
    cmsDoTransform(rgbToLab, color.data(), &lab, 1);
    // Version 2 tables store a lightness of 100 as FF00, where version 4 uses FFFF.
    cmsFloat2LabEncodedV2(encodedLab, &lab);
    return TRUE;
}

Pipeline inksToLab() {
    const Profile sRGB(cmsCreate_sRGBProfile());
    const Profile lab(cmsCreateLab4Profile(nullptr));
    const Transform rgbToLab(
        cmsCreateTransform(sRGB.get(), TYPE_RGB_DBL, lab.get(), TYPE_Lab_DBL, INTENT_RELATIVE_COLORIMETRIC, 0));

    Pipeline pipeline(cmsPipelineAlloc(nullptr, inkCount, 3));
    cmsStage* table = cmsStageAllocCLut16bit(nullptr, pointsPerInk, inkCount, 3, nullptr);
    // The identity curves on both sides complete the layout of a 16-bit table tag: input curves,
    // table, output curves.
    const bool built =
        rgbToLab && pipeline && table && cmsStageSampleCLut16bit(table, sampleTable, rgbToLab.get(), 0) &&
        cmsPipelineInsertStage(pipeline.get(), cmsAT_END, cmsStageAllocToneCurves(nullptr, inkCount, nullptr)) &&
        cmsPipelineInsertStage(pipeline.get(), cmsAT_END, table) &&
        cmsPipelineInsertStage(pipeline.get(), cmsAT_END, cmsStageAllocToneCurves(nullptr, 3, nullptr));
    return built ? std::move(pipeline) : nullptr;
}

bool writeText(const Profile& profile, cmsTagSignature tag, const char* words) {
    const Text text(cmsMLUalloc(nullptr, 1));
    return cmsMLUsetASCII(text.get(), "en", "US", words) && cmsWriteTag(profile.get(), tag, text.get());
}

bool writeProfile(const char* path) {
    const Profile profile(cmsCreateProfilePlaceholder(nullptr));
    const Pipeline pipeline = inksToLab();
    if (!profile || !pipeline) return false;

    cmsSetProfileVersion(profile.get(), 2.1);
    cmsSetDeviceClass(profile.get(), cmsSigInputClass);
    cmsSetColorSpace(profile.get(), cmsSigCmykData);
    cmsSetPCS(profile.get(), cmsSigLabData);
    // Saving comes last in the chain, so a tag that fails leaves the output path untouched.
    return writeText(profile, cmsSigProfileDescriptionTag, "Nimbrel default CMYK") &&
           writeText(profile, cmsSigCopyrightTag, "No copyright, use freely") &&
           cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, cmsD50_XYZ()) &&
           cmsWriteTag(profile.get(), cmsSigAToB0Tag, pipeline.get()) && cmsSaveProfileToFile(profile.get(), path);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fputs("usage: make_cmyk_profile OUTPUT\n", stderr);
        return 2;
    }
    // Exit status 1 means that building or saving failed, and 2 a wrong call.
    if (writeProfile(argv[1])) return 0;
    std::fprintf(stderr, "make_cmyk_profile: cannot write %s\n", argv[1]);
    return 1;
}
