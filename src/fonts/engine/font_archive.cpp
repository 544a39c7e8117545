/*
 * Returns a copy of a font program. The file of that name comes first; when it cannot be opened,
 * the archive is walked entry by entry, and a program found there is written out as that file.
 */
#include "fonts/engine/font_archive.h"

#include "fonts/font_table.h"
#include "platform/files.h"
#include "platform/mapped_file.h"

namespace nimbrel {
namespace {

constexpr size_t longestProgram = 307200;

/// Each entry is a 32-bit length, a name of 28 bytes and the data.
ByteView findEntry(FontTable archive, std::string_view wanted) {
    constexpr size_t headerSize = 32;
    while (archive.size() >= headerSize) {
        const size_t length = archive.u32(0);
        const std::string_view name = asText(archive.bytes().subspan(4, headerSize - 4));
        const FontTable data = archive.part(headerSize, length);
        // A name shorter than its field ends at a zero; without one, find gives npos and all 28
        // bytes count. The first match decides: if the archive ends before its data does, the
        // result is empty.
        if (name.substr(0, name.find('\0')) == wanted)
            return data.size() == length && length <= longestProgram ? data.bytes() : ByteView();
        // A length of 100 puts the next header 132 bytes on.
        archive = archive.part(headerSize + length);
    }
    return {};
}

Bytes QDFontArchiveExtract(const std::string& fontsFolder, const std::string& name) {
    const auto archive = MappedFile::open(fontsFolder + "/back.dat");
    const ByteView program = archive ? findEntry(FontTable(archive->bytes()), name) : ByteView();
    // A folder that cannot be written only costs the next start the same search.
    if (!program.empty()) platform::replaceFile(fontsFolder + "/" + name, program, platform::Readers::All);
    return {program.begin(), program.end()};
}

}  // namespace

Bytes readSubstituteProgram(const std::string& fontsFolder, const std::string& name) {
    const auto file = MappedFile::open(fontsFolder + "/" + name);
    if (!file) return QDFontArchiveExtract(fontsFolder, name);
    const ByteView program = FontTable(file->bytes()).part(0, longestProgram).bytes();
    return {program.begin(), program.end()};
}

}  // namespace nimbrel
