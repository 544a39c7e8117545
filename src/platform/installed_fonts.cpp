#include "platform/installed_fonts.h"

#include <dirent.h>
#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>
#include <memory>
#include <new>
#include <span>
#include <string_view>
#include <system_error>

#include "platform/files.h"
#include "platform/mapped_file.h"
#include "platform/system.h"

namespace nimbrel::platform {
namespace {

struct DestroyConfig {
    void operator()(FcConfig* config) const { FcConfigDestroy(config); }
};
using Config = std::unique_ptr<FcConfig, DestroyConfig>;

std::string textOf(const std::string& path) {
    const auto file = MappedFile::open(path);
    return file ? std::string(file->bytes().begin(), file->bytes().end()) : "";
}

/// Whether a configuration file has a say in which fonts there are, or in what is noted down about them.
bool selectsFonts(std::string_view text) {
    constexpr std::string_view signs[] = {"<dir",        "<cachedir", "<reset-dirs", "<remap-dir",
                                          "<selectfont", "<include",  "\"scan\"",    "'scan'"};
    return std::ranges::any_of(signs, [&](std::string_view sign) { return text.find(sign) != text.npos; });
}

/// Includes one by one those files of a folder that select fonts.
std::string includesOf(const std::string& folder) {
    std::string includes;
    for (const std::string& name : namesIn(folder))
        if (name[0] >= '0' && name[0] <= '9' && name.ends_with(".conf") && selectsFonts(textOf(folder + "/" + name)))
            includes += "<include>" + folder + "/" + name + "</include>";
    return includes;
}

/// The system's configuration without the files that only help to choose among the fonts, which take ten times as long
/// to read as all the rest. Empty when there is none, and when it leaves the place of the cache to fontconfig.
std::string configurationOfFolders(FcConfig* config) {
    const std::unique_ptr<FcChar8, decltype(&FcStrFree)> path(FcConfigGetFilename(config, nullptr), FcStrFree);
    if (!path) return "";
    const std::filesystem::path file(reinterpret_cast<const char*>(path.get()));
    std::string text = textOf(file);
    constexpr std::string_view opening = "<include", closing = "</include>";
    for (size_t start = 0; (start = text.find(opening, start)) != text.npos;) {
        const size_t name = text.find('>', start) + 1, end = text.find(closing, start);
        if (name == 0 || end == text.npos || end < name) return "";
        const std::filesystem::path folder = file.parent_path() / text.substr(name, end - name);
        std::error_code ignored;
        const bool hasPrefix = text.substr(start, name - start).find("prefix") != text.npos;
        const bool isFolder = !hasPrefix && std::filesystem::is_directory(folder, ignored);
        const size_t length = end + closing.size() - start;
        const std::string includes = isFolder ? includesOf(folder) : text.substr(start, length);
        text.replace(start, length, includes);
        start += includes.size();
    }
    return text.find("<cachedir") == text.npos ? "" : text;
}

/// A configuration of our own, which leaves that of a host that also uses fontconfig alone.
Config loadConfig() {
    Config config(FcConfigCreate());
    const std::string text = config ? configurationOfFolders(config.get()) : "";
    const auto bytes = reinterpret_cast<const FcChar8*>(text.c_str());
    if (!text.empty() && FcConfigParseAndLoadFromMemory(config.get(), bytes, FcFalse) &&
        FcConfigBuildFonts(config.get()))
        return config;
    return Config(FcInitLoadConfigAndFonts());
}

struct CloseFolder {
    void operator()(DIR* folder) const { closedir(folder); }
};

/// fontconfig leaves out what it cannot open, without telling, and crashes when memory runs out. Where there is room
/// for what it needs before it begins and when it has finished, there most likely was all along.
void requireRoom() {
    constexpr size_t amplyEnough = 8 << 20;
    requireMemory(amplyEnough);
    // The standard library's iterator ends the process when it gets no memory.
    std::array<std::unique_ptr<DIR, CloseFolder>, 3> folders;
    for (auto& folder : folders) {
        folder.reset(opendir("/"));
        if (!folder && errno != EACCES) throw std::system_error(errno, std::generic_category());
    }
}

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
    requireRoom();
    const Config config = loadConfig();
    if (!config) throw std::bad_alloc();
    requireRoom();
    const FcFontSet* fonts = FcConfigGetFonts(config.get(), FcSetSystem);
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
