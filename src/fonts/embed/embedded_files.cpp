// The exported functions that write fonts for embedding to files.
#include <nimbrel/system_fonts.h>

#include "fonts/embed/subset.h"
#include "fonts/system/languages.h"
#include "platform/files.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

void writeFontFile(const char* path, ByteView font) {
    std::unique_ptr<platform::SystemFile> file;
    // Closing counts as part of writing, since a write error may show only then.
    const bool written = platform::SystemFile::open(path, {.write = true, .create = true}, file) == 0 &&
                         file->write(font) == 0 && file->close() == 0;
    require(written, error::FileWrite);
}

template <class Subset>
int32_t embedFace(const char* fontPath, uint32_t faceIndex, const char* outPath, Subset subset) {
    // A null path, a face that does not open and a file that cannot be written all end in
    // YttFailure; success is 0.
    return valueOr<int32_t>(YttFailure, [&] {
        const auto face = fontPath ? SfntFace::open(fontPath, faceIndex) : nullptr;
        require(face && outPath);
        // The subset is made before the file is opened, so a font that cannot be subset leaves an
        // existing file as it was.
        writeFontFile(outPath, subset(*face).program);
        return 0;
    });
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// One count covers both arrays, as glyphs and cids go together one to one.
int32_t ytt_MakeEmbedFont(const char* fontPath, uint32_t faceIndex, const uint16_t* glyphs, int32_t count,
                          const char* outPath, const uint32_t* cids) {
    return embedFace(fontPath, faceIndex, outPath, [&](const SfntFace& face) {
        return subsetForCIDFont(face, hostArray(glyphs, count), hostArray(cids, count));
    });
}

int32_t ytt_MakeEmbedFontForSBCS(const char* fontPath, uint32_t faceIndex, const uint16_t* glyphs, int32_t count,
                                 const char* outPath) {
    return embedFace(fontPath, faceIndex, outPath,
                     [&](const SfntFace& face) { return fileForSimpleFont(face, hostArray(glyphs, count)); });
}

int32_t ytt_EmbedFont(const char* fontPath, uint32_t faceIndex, uint16_t* codes, int32_t count, const char* outPath,
                      uint32_t language, const uint32_t* cids) {
    // For language 0 and for Chinese, Japanese and Korean, codes are taken as glyph numbers
    // already and go on unmapped. For other languages the result is a simple font, and cids is not
    // used.
    if (language == 0 || cjkCodePageOf(language))
        return ytt_MakeEmbedFont(fontPath, faceIndex, codes, count, outPath, cids);
    return ytt_EmbedFontSBCS(fontPath, faceIndex, codes, count, outPath, /*mode=*/0);
}

int32_t ytt_EmbedFontSBCS(const char* fontPath, uint32_t faceIndex, uint16_t* codes, int32_t count, const char* outPath,
                          int32_t mode) {
    // The mapping puts glyph numbers in place of the codes in the caller's own array, which then
    // goes on as the list of glyphs. With a count of 0 there is nothing to map.
    if (count != 0 && mode != YttGlyphNumbers &&
        ytt_CodeMapping(fontPath, faceIndex, codes, count, nullptr) == YttFailure)
        return YttFailure;
    return ytt_MakeEmbedFontForSBCS(fontPath, faceIndex, codes, count, outPath);
}
