#include "platform/installed_fonts.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <memory>
#include <span>
#include <string_view>

namespace nimbrel::platform {
namespace {

/// The index of a variable font's instance has the instance's number above this.
constexpr int lastFaceIndex = 0xFFFF;

std::string_view textOf(const FcPattern* font, const char* property, int position = 0) {
    FcChar8* text = nullptr;
    return FcPatternGetString(font, property, position, &text) == FcResultMatch ? reinterpret_cast<char*>(text) : "";
}

std::string_view englishFullName(const FcPattern* font) {
    for (int position = 0; !textOf(font, FC_FULLNAMELANG, position).empty(); ++position)
        if (textOf(font, FC_FULLNAMELANG, position) == "en") return textOf(font, FC_FULLNAME, position);
    return textOf(font, FC_FULLNAME);
}

}  // namespace

std::vector<InstalledFace> listInstalledFaces() {
    // A configuration of our own leaves that of a host which also uses fontconfig alone.
    const std::unique_ptr<FcConfig, decltype(&FcConfigDestroy)> config(FcInitLoadConfigAndFonts(), FcConfigDestroy);
    const FcFontSet* fonts = config ? FcConfigGetFonts(config.get(), FcSetSystem) : nullptr;
    if (!fonts) return {};

    std::vector<InstalledFace> faces;
    for (const FcPattern* font : std::span(fonts->fonts, fonts->nfont)) {
        const std::string_view format = textOf(font, FC_FONTFORMAT);
        int index = 0;
        FcPatternGetInteger(font, FC_INDEX, 0, &index);
        if ((format == "TrueType" || format == "CFF") && index >= 0 && index <= lastFaceIndex)
            faces.push_back({std::string(textOf(font, FC_FILE)), uint32_t(index), std::string(englishFullName(font))});
    }
    std::ranges::sort(faces);
    return faces;
}

}  // namespace nimbrel::platform
