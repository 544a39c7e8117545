/*
 * Opens fonts from mapped files or from memory and hands out shared faces through a manager that
 * is reached under the engine's lock. Installed files and embedded programs are looked up in weak
 * tables first, so their users can share a face without keeping it open for others, while the
 * substitutes stay open as long as the manager. Locks nest in one order: the engine's first, a
 * library's inside it.
 */
#include "fonts/engine/face_manager.h"

#include <freetype/ftmm.h>

#include <map>

#include "fonts/engine/font_archive.h"
#include "platform/files.h"
#include "support/made_once.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

using LibraryPtr = std::shared_ptr<FreeTypeLibrary>;

/// Null for a damaged program.
FT_Face openProgram(FreeTypeLibrary& library, ByteView program, uint32_t faceIndex) {
    // Stays null when the program is empty or FreeType reports an error, so callers need to test
    // only the pointer. FreeType does not copy the bytes: they must stay in place until the face
    // is closed.
    FT_Face face = nullptr;
    const std::lock_guard lock(library.lock);
    if (!program.empty())
        FT_New_Memory_Face(library.handle.get(), program.data(), FT_Long(program.size()), FT_Long(faceIndex), &face);
    return face;
}

FacePtr openFile(const LibraryPtr& library, const std::string& path, uint32_t faceIndex) {
    std::optional<MappedFile> file = MappedFile::open(path);
    const FT_Face face = file ? openProgram(*library, file->bytes(), faceIndex) : nullptr;
    return face ? std::make_shared<QDFontFaceRec>(library, face, Bytes(), std::move(file)) : nullptr;
}

FacePtr openMemory(const LibraryPtr& library, Bytes program) {
    const FT_Face face = openProgram(*library, program, 0);
    // The record takes over the very buffer that the face already points into, and so keeps it
    // alive for as long as the face.
    return face ? std::make_shared<QDFontFaceRec>(library, face, std::move(program)) : nullptr;
}

// Gives nullopt unless the face has both a Weight and a Width axis, by exactly these names. An
// axis whose minimum exceeds its maximum counts as missing; further axes are only counted.
std::optional<SubstituteAxes> readAxes(FT_Face face, bool sans) {
    FT_Multi_Master master{};
    if (FT_Get_Multi_Master(face, &master) != 0) return std::nullopt;
    const auto axisNamed = [&](std::string_view name) -> std::optional<DesignAxis> {
        for (size_t i = 0; i < master.num_axis; ++i)
            if (const FT_MM_Axis& axis = master.axis[i]; axis.name && axis.name == name && axis.minimum <= axis.maximum)
                return DesignAxis{i, int32_t(axis.minimum), int32_t(axis.maximum)};
        return std::nullopt;
    };
    const auto weight = axisNamed("Weight"), width = axisNamed("Width");
    if (!weight || !width) return std::nullopt;
    return SubstituteAxes{*weight, *width, master.num_axis, sans, {}};
}

/// Faces that are open somewhere, by what they were opened from.
template <class Key>
class SharedFaces {
public:
    FacePtr find(const Key& key) const {
        const auto found = faces_.find(key);
        return found == faces_.end() ? nullptr : found->second.lock();
    }

    void add(const Key& key, const FacePtr& face) {
        // Expired entries are removed only when the table reaches the threshold, which is then set
        // to twice the survivors plus one: with 3 left, the next sweep waits for 7 entries. This
        // keeps the cost of sweeping low for each added face.
        if (faces_.size() >= sweepAt_) {
            std::erase_if(faces_, [](const auto& entry) { return entry.second.expired(); });
            sweepAt_ = 2 * faces_.size() + 1;
        }
        faces_[key] = face;
    }

private:
    std::map<Key, std::weak_ptr<QDFontFaceRec>> faces_;
    size_t sweepAt_ = 1;
};

struct QDFontFaceManager {
    std::string fontsFolder;
    LibraryPtr library = std::make_shared<FreeTypeLibrary>();
    FacePtr sansFace, serifFace;  ///< The host's own substitutes. Without them, static fonts stand in.
    std::map<std::string, MadeOnce<FacePtr>> ownFaces;  ///< By file name in the fonts folder.
    SharedFaces<std::pair<std::string, uint32_t>> fileFaces;
    SharedFaces<std::tuple<QabDoc, size_t, CharmapFlags>> programFaces;  ///< By the hash of their bytes.

    FacePtr ownFace(const std::string& fileName) {
        return ownFaces[fileName].get([&] { return openFile(library, fontsFolder + "/" + fileName, 0); });
    }

    FacePtr openSubstitute(Bytes program, bool sans) const {
        const FacePtr face = openMemory(library, std::move(program));
        if (face) face->axes = readAxes(face->face, sans);
        return face;
    }

    void openSubstitutes() {
        serifFace = openSubstitute(readSubstituteProgram(fontsFolder, "oserifmm.pfb"), /*sans=*/false);
        sansFace = openSubstitute(readSubstituteProgram(fontsFolder, "osansmm.pfb"), /*sans=*/true);
        // One substitute serves for both styles when the other is missing. Afterwards both
        // pointers are set or both are null, which is why substitute() tests serifFace alone.
        if (!serifFace) serifFace = sansFace;
        if (!sansFace) sansFace = serifFace;
        require(serifFace || hasStaticFont("Serif-Regular") || hasStaticFont("Sans-Regular"), error::NoMultipleMasters);
    }

    bool hasStaticFont(const std::string& style) const {
        return platform::itemInfo((fontsFolder + "/Liberation" + style + ".ttf").c_str()).has_value();
    }

    FacePtr substitute(SubstituteStyle style) {
        if (serifFace) return style.serif ? serifFace : sansFace;
        const std::string family = style.serif ? "Serif" : "Sans";
        const std::string wanted = (style.fixedPitch ? "Mono" : family) + (style.bold ? "-Bold" : "-Regular");
        // Falls back from the exact style to the regular fonts: bold fixed-pitch serif tries
        // LiberationMono-Bold.ttf, then the regular serif, then the regular sans. The result is
        // null only if none of them opens.
        for (const std::string& font :
             {wanted, family + "-Regular", std::string("Sans-Regular"), std::string("Serif-Regular")})
            if (FacePtr face = ownFace("Liberation" + font + ".ttf")) return face;
        return nullptr;
    }
};

struct Engine {
    std::mutex lock;
    std::unique_ptr<QDFontFaceManager> manager;
};

/// Runs `use` on the manager under its lock; a stopped engine gives an empty result.
template <class Use>
auto withManager(Use use) {
    Engine& engine = immortal<Engine>();
    // Held while `use` runs. The mutex is not recursive, so `use` must not call withManager again.
    const std::lock_guard lock(engine.lock);
    return engine.manager ? use(*engine.manager) : decltype(use(*engine.manager))();
}

void install(std::unique_ptr<QDFontFaceManager> manager) {
    Engine& engine = immortal<Engine>();
    const std::lock_guard lock(engine.lock);
    engine.manager = std::move(manager);
}

}  // namespace

void QDFaceManagerInit(std::string fontsFolder) {
    require(!fontsFolder.empty(), error::NoMultipleMasters);
    if (fontsFolder.ends_with('/')) fontsFolder.pop_back();
    auto manager = std::make_unique<QDFontFaceManager>(std::move(fontsFolder));
    // Comes before install, so a failure here leaves a manager that is already running in place.
    manager->openSubstitutes();
    install(std::move(manager));
}

void QDFaceManagerFin() { install(nullptr); }

FacePtr QDFontFaceOpen(const std::string& path, uint32_t faceIndex) {
    return withManager([&](QDFontFaceManager& manager) {
        // The lock is held from this lookup to the add below, so two threads cannot both open the
        // same file.
        FacePtr face = manager.fileFaces.find({path, faceIndex});
        if (face || !(face = openFile(manager.library, path, faceIndex))) return face;
        QDFontFaceSelectCharmap(*face, {}, /*select=*/false);
        manager.fileFaces.add({path, faceIndex}, face);
        return face;
    });
}

FacePtr QDFontFaceOpenMemory(Bytes program, QabDoc document, CharmapFlags flags) {
    const std::tuple key(document, std::hash<std::string_view>()(asText(program)), flags);
    const FacePtr known = withManager([&](QDFontFaceManager& manager) { return manager.programFaces.find(key); });
    // Equal hashes do not prove equal programs, so the bytes decide. On a mismatch the new face
    // takes over the table entry.
    if (known && known->program == program) return known;

    // Parsing a program is slow, so it gets a library of its own and keeps no other thread waiting.
    const FacePtr face = openMemory(std::make_shared<FreeTypeLibrary>(), std::move(program));
    if (!face) return nullptr;
    QDFontFaceSelectCharmap(*face, flags, /*select=*/true);
    // Another thread may have opened the same program meanwhile; the later add replaces the entry
    // and both faces stay usable. With the engine stopped nothing is stored, yet the caller still
    // gets its face.
    withManager([&](QDFontFaceManager& manager) { manager.programFaces.add(key, face); });
    return face;
}

FacePtr QDFontFaceGetBuiltinSymbol() {
    return withManager([](QDFontFaceManager& manager) { return manager.ownFace("StandardSymbolsPS.otf"); });
}

FacePtr substituteFace(SubstituteStyle style) {
    return withManager([&](QDFontFaceManager& manager) { return manager.substitute(style); });
}

}  // namespace nimbrel
