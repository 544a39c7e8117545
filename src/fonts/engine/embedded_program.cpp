#include "fonts/engine/embedded_program.h"

#include "fonts/engine/face_manager.h"
#include "fonts/system/sfnt_face.h"
#include "objects/access.h"
#include "objects/streams/whole_stream.h"
#include "support/atoms.h"
#include "support/call_bounds.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

enum class Segment : uint8_t { Text = 1, Binary = 2, End = 3 };
constexpr uint8_t segmentMarker = 0x80;

/// The fixed end of every Type 1 program, which a PDF file may leave out.
Bytes type1Trailer() {
    std::string trailer;
    for (int line = 0; line < 8; ++line) trailer += std::string(64, '0') + '\n';
    trailer += "cleartomark\n";
    return {trailer.begin(), trailer.end()};
}

void appendSegment(Bytes& program, Segment type, ByteView data = {}) {
    program.insert(program.end(), {segmentMarker, uint8_t(type)});
    if (type == Segment::End) return;
    appendLittleEndian(program, data.size(), 4);
    program.insert(program.end(), data.begin(), data.end());
}

/// Cuts a Type 1 program into the segments of the PFB form; empty when its stated lengths do not describe it.
Bytes QDType1ProgramBuildPFB(QabObj stream, ByteView raw) {
    std::array<ByteView, 3> parts;
    const QUAtom lengthKeys[] = {atom::Length1, atom::Length2, atom::Length3};
    for (size_t i = 0; i < parts.size(); ++i) {
        const int32_t length = getInt(stream, lengthKeys[i]).value_or(-1);
        if (length < 0 || size_t(length) > raw.size()) return {};
        parts[i] = raw.first(length);
        raw = raw.subspan(length);
        if (length >= 2 && parts[i][0] == segmentMarker && parts[i][1] == uint8_t(Segment::Text)) return {};
    }
    if (parts[0].empty() || !asText(parts[0].first(parts[0].size() - 1)).ends_with("eexec")) return {};

    Bytes program;
    appendSegment(program, Segment::Text, parts[0]);
    appendSegment(program, Segment::Binary, parts[1]);
    appendSegment(program, Segment::Binary, parts[2].empty() ? ByteView(type1Trailer()) : parts[2]);
    appendSegment(program, Segment::End);
    return program;
}

Bytes withType1Trailer(Bytes raw) {
    const Bytes trailer = type1Trailer();
    raw.insert(raw.end(), trailer.begin(), trailer.end());
    appendSegment(raw, Segment::End);
    return raw;
}

/// The rasteriser takes CIDs for glyph numbers only in a CFF program that stands alone.
Bytes withoutOpenTypeWrapper(Bytes program) {
    const FontTable file(program);
    const auto directory = file.tag(0) == "OTTO" ? SfntDirectory::read(file, 0) : std::nullopt;
    const auto cff = directory ? directory->find("CFF ") : std::nullopt;
    if (!cff) return program;
    const ByteView table = file.part(cff->offset, cff->length).bytes();
    return {table.begin(), table.end()};
}

/// Only its stream's filters compress a program. The rasteriser would unpack a web font or a zipped bitmap font too, to
/// whatever size that claims.
bool isPacked(ByteView program) {
    constexpr std::string_view marks[] = {"wOFF", "wOF2", "\x1F\x8B", "\x1F\x9D", "BZh"};
    return std::ranges::any_of(marks, [&](std::string_view mark) { return asText(program).starts_with(mark); });
}

}  // namespace

FacePtr QDFontFaceOpenEmbedded(QDFontRec& font) {
    const QDFont descendant = QDFontGetDescendant(&font);
    const QabObj descriptor = get((descendant ? *descendant : font).fontDict, atom::FontDescriptor);
    const auto type1Stream = getStream(descriptor, atom::FontFile);
    auto raw = readWholeStream(type1Stream.value_or(get(descriptor, atom::FontFile2, atom::FontFile3)),
                               limit::fontProgramBytes);
    if (!raw || isPacked(*raw)) return nullptr;
    checkTime();

    const CharmapFlags flags{font.encoding == atom::WinAnsiEncoding || font.encoding == atom::MacRomanEncoding,
                             (font.flags & QDFontNonsymbolic) != 0};
    const auto open = [&](Bytes program) {
        return QDFontFaceOpenMemory(std::move(program), QabObjGetDocOrNull(font.fontDict), flags);
    };
    if (type1Stream) {
        if (FacePtr face = open(QDType1ProgramBuildPFB(*type1Stream, *raw))) return face;
        if (FacePtr face = font.cid || FontTable(*raw).tag(0) == "OTTO" ? nullptr : open(withType1Trailer(*raw)))
            return face;
    }
    return open(withoutOpenTypeWrapper(std::move(*raw)));
}

}  // namespace nimbrel
