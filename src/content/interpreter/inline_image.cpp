#include "content/interpreter/inline_image.h"

#include "document/resources/color_components.h"
#include "objects/access.h"
#include "objects/characters.h"
#include "objects/read/parser.h"
#include "objects/streams/stream_open.h"
#include "support/call_bounds.h"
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

/// Whether text behind an EI is content, and not the rest of binary data that hold these letters.
bool isContent(ByteView text) {
    constexpr size_t enoughToTell = 256;
    ContentLexer lexer(text.first(std::min(text.size(), enoughToTell)));
    const auto isBinary = [](char c) { return c <= ' ' || c > '~'; };
    // The lexer fails at a string that goes on beyond this much text.
    return valueOr(true, [&] {
        ContentToken token = lexer.next();
        for (; token.kind != ContentToken::Kind::End && !token.isKeyword("BI"); token = lexer.next())
            if (token.isKeyword("EI") ||
                (token.kind == ContentToken::Kind::Keyword && std::ranges::any_of(token.text, isBinary)))
                return false;
        return true;
    });
}

/// The encoded data up to the first EI that stands alone, or behind the end marker of ASCII data, and that content
/// follows. Without content behind any, the first counts. All of `text` when there is none.
ByteView dataBeforeEI(ByteView text) {
    constexpr int mostEnds = 64;  // Data hold one by chance in millions of bytes. So these are other images' ends.
    const auto isWhiteAt = [text](size_t at) { return at >= text.size() || isWhitespace(text[at]); };
    const std::string_view characters = asText(text);
    std::optional<size_t> first;
    size_t at = 0;
    for (int ends = 0; ends < mostEnds && (at = characters.find("EI", at)) != characters.npos; ++at) {
        if (!isWhiteAt(at + 2)) continue;
        ++ends;
        if (!isWhiteAt(at - 1) && text[at - 1] != '>') continue;
        if (isContent(text.subspan(at + 2))) return text.first(at);
        first = first.value_or(at);
    }
    return text.first(first.value_or(std::min(at, text.size())));
}

Bytes decodeInlineImageData(Stream& source, const InlineImageLayout& layout) {
    const StreamPtr decoded =
        QUStmBuildDecodeChain(nullObj, borrow(source), layout.filter, layout.parms, {.exactRead = true});
    return decoded ? decoded->readAll(layout.dataSize) : Bytes();
}

/// Reads and decodes the samples that follow ID. There are fewer than `dataSize` when the data ends early.
Bytes readInlineImageData(Stream& content, const InlineImageLayout& layout) {
    if (!layout.isFiltered()) return content.readAll(layout.dataSize);
    const ByteView atHand = content.peek(), encoded = dataBeforeEI(atHand);
    if (encoded.size() == atHand.size()) return decodeInlineImageData(content, layout);

    // Damaged data, or data without an end marker, must not take the content that follows for more of them.
    MemoryStream source(encoded);
    Bytes data = decodeInlineImageData(source, layout);
    content.consume(source.position());
    return data;
}

bool nextTokenIsEI(Stream& content) {
    ContentLexState state;
    return QDPageStmLex(content, state).text.starts_with("EI");
}

/// Takes the bytes up to and including the next "EI" that white space or the end follows; false when there is none.
bool skipToEndOfImage(Stream& content) {
    for (int previous = 0, byte; (byte = content.get()) != Stream::End; previous = byte) {
        if (previous != 'E' || byte != 'I') continue;
        const int next = content.peekByte();
        if (next == Stream::End || isWhitespace(next)) return true;
    }
    return false;
}

/// Takes what is left of the image up to and including EI, and fails when that is missing.
void readInlineImageEnd(Stream& content, const InlineImageLayout& layout) {
    // A filter leaves its trailer (a checksum, an end marker) unread, and that need not make tokens. Raw samples may
    // have one token more than the size says.
    const bool found =
        layout.isFiltered() ? skipToEndOfImage(content) : nextTokenIsEI(content) || nextTokenIsEI(content);
    require(found, error::ExpectedEI);
}

/// The unread content as a stream. The reader goes on where the stream was left.
class UnreadContent : public MemoryStream {
public:
    explicit UnreadContent(ContentReader& content) : MemoryStream(content.unread()), content_(content) {}
    ~UnreadContent() override { content_.skip(position()); }

private:
    ContentReader& content_;
};

/// Raw samples may run on in the page's next stream, and a line feed then stands for the seam.
void completeRawData(ContentReader& content, Bytes& data, size_t size) {
    while (data.size() < size && content.QDContentOpenNextStream()) {
        data.push_back('\n');
        const Bytes more = UnreadContent(content).readAll(size - data.size());
        data.insert(data.end(), more.begin(), more.end());
    }
}

/// What stands between ID and an EI that ends `text`, less the white space before it.
ByteView dataBeforeEnd(ByteView text) {
    text = text.first(text.size() - 2);
    return !text.empty() && isWhitespace(text.back()) ? text.first(text.size() - 1) : text;
}

/// Leaves the reader behind EI.
Bytes readSamples(ContentReader& content, const InlineImageLayout& layout) {
    const auto readData = [&] {
        UnreadContent unread(content);
        return readInlineImageData(unread, layout);
    };
    Bytes data = readData();
    if (!layout.isFiltered()) {
        completeRawData(content, data, layout.dataSize);
        if (content.unread().empty()) return data;
    }
    UnreadContent unread(content);
    readInlineImageEnd(unread, layout);
    return data;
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
    require(components > 0, error::BadColorSpace);
    const size_t rowBytes = (checkedSize(width, bitsPerComponent, components) + 7) / 8;
    dataSize = checkedSize(rowBytes, height);
    require(dataSize <= largestInlineImage, error::OutOfMemory);
}

bool InlineImageLayout::isFiltered() const { return isName(filter) || lengthOf(filter) > 0; }

std::optional<InlineImage> readInlineImage(ContentReader& content, QabDoc doc, QabObj resources) {
    checkTime();
    size_t consumed = 0;
    TemporaryObj dict(QabParseInlineImageDict(doc, content.unread(), consumed));
    content.skip(consumed);

    std::optional<InlineImageLayout> layout;
    const QUErrorCode failure = attempt([&] { layout.emplace(dict, resources); });
    raiseIf(isBound(failure) ? failure : 0);
    if (!layout) {
        skipToEndOfImage(content);
        return std::nullopt;
    }
    const ByteView text = content.unread();
    Bytes data = readSamples(content, *layout);
    const ByteView encoded =
        layout->isFiltered() ? dataBeforeEnd(text.first(text.size() - content.unread().size())) : ByteView();
    return InlineImage{std::move(dict), *layout, std::move(data), encoded};
}

void skipToEndOfImage(ContentReader& content) {
    UnreadContent unread(content);
    skipToEndOfImage(unread);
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
