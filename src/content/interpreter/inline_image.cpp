#include "content/interpreter/inline_image.h"

#include "document/resources/color_components.h"
#include "objects/access.h"
#include "objects/characters.h"
#include "objects/read/content_lexer.h"
#include "objects/read/parser.h"
#include "objects/streams/stream_open.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// Unlike an XObject, an inline image is held in memory whole.
constexpr size_t largestInlineImage = 128 << 20;

/// The components of a family, or else of the colour space that the resources hold under `name`.
int32_t QDColorSpaceNameNumComps(QabObj resources, QUAtom name) {
    if (const int32_t count = QDColorSpaceFamilyNumComps(name, nullObj)) return count;
    const QabObj space = get(get(resources, atom::ColorSpace), name);
    require(isName(space) || isArray(space), error::BadColorSpace);
    return QDColorSpaceFamilyNumComps(colorSpaceFamily(space), space);
}

int32_t componentCount(QabObj space, QabObj resources) {
    const QUAtom family = colorSpaceFamily(space);
    const int32_t count = isArray(space) ? QDColorSpaceFamilyNumComps(family, space) : 0;
    return count > 0 ? count : QDColorSpaceNameNumComps(resources, family);
}

bool nextTokenIsEI(Stream& content) {
    ContentLexState state;
    return QDPageStmLex(content, state).text.starts_with("EI");
}

}  // namespace

InlineImageLayout::InlineImageLayout(QabObj dict, QabObj resources)
    : width(QabIntegerValue(get(dict, atom::W, atom::Width))),
      height(QabIntegerValue(get(dict, atom::H, atom::Height))),
      imageMask(QabObjIsTrueValue(get(dict, atom::IM, atom::ImageMask))),
      bitsPerComponent(imageMask ? 1 : QabNumberToInt(get(dict, atom::BPC, atom::BitsPerComponent))),
      filter(get(dict, atom::F, atom::Filter)),
      parms(get(dict, atom::DP, atom::DecodeParms)) {
    const int32_t components = imageMask ? 1 : componentCount(get(dict, atom::CS, atom::ColorSpace), resources);
    const size_t rowBytes = (checkedSize(width, bitsPerComponent, components) + 7) / 8;
    dataSize = checkedSize(rowBytes, height);
    require(dataSize <= largestInlineImage, error::OutOfMemory);
}

bool InlineImageLayout::isFiltered() const { return isName(filter) || lengthOf(filter) > 0; }

Bytes readInlineImageData(Stream& content, const InlineImageLayout& layout) {
    if (!layout.isFiltered()) return content.readAll(layout.dataSize);
    const StreamPtr decoded =
        QUStmBuildDecodeChain(nullObj, borrow(content), layout.filter, layout.parms, {.exactRead = true});
    return decoded ? decoded->readAll(layout.dataSize) : Bytes();
}

void readInlineImageEnd(Stream& content, const InlineImageLayout& layout) {
    // A filter leaves its trailer (a checksum, an end marker) unread, and that need not make tokens.
    const bool found =
        layout.isFiltered() ? skipToEndOfImage(content) : nextTokenIsEI(content) || nextTokenIsEI(content);
    require(found, error::ExpectedEI);
}

bool skipToEndOfImage(Stream& content) {
    for (int previous = 0, byte; (byte = content.get()) != Stream::End; previous = byte) {
        if (previous != 'E' || byte != 'I') continue;
        const int next = content.peekByte();
        if (next == Stream::End || isWhitespace(next)) return true;
    }
    return false;
}

}  // namespace nimbrel

using namespace nimbrel;

uint32_t QDPageStmGetInlineImage(QUStm stream, uint32_t, QabDoc doc, QabObj resources, QDPageStmImageDataProc dataProc,
                                 void* clientData, void*, void*, QabObj* imageDict) {
    return guarded([&]() -> uint32_t {
        require(stream && imageDict);
        const uint64_t start = stream->position();
        *imageDict = QabParseInlineImageDict(doc, *stream);
        const InlineImageLayout layout(*imageDict, resources);
        const Bytes data = readInlineImageData(*stream, layout);
        if (dataProc) dataProc(data.data(), data.size(), clientData);
        readInlineImageEnd(*stream, layout);
        return stream->position() - start;
    });
}
