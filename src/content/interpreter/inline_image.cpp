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
    // What fails is a string that goes on beyond this much text.
    return valueOr(true, [&] {
        ContentToken token = lexer.next();
        for (; token.kind != ContentToken::Kind::End && !token.isKeyword("BI"); token = lexer.next())
            if (token.isKeyword("EI") ||
                (token.kind == ContentToken::Kind::Keyword && std::ranges::any_of(token.text, isBinary)))
                return false;
        return true;
    });
}

/// Where the next ID or EI is that white space or the end follows.
size_t findWord(std::string_view word, ByteView text, size_t from = 0) {
    size_t at = from;
    do at = asText(text).find(word, at);
    while (at != std::string_view::npos && at + 2 < text.size() && !isWhitespace(text[at + 2]) && ++at);
    return at;
}

/// The part of the text that can belong to one image. Its data hold an EI by chance in millions of bytes, so many of
/// them are the ends of others.
ByteView withinReach(ByteView text) {
    constexpr int mostEnds = 64;
    size_t end = 0;
    for (int ends = 0; ends < mostEnds; ++ends) {
        const size_t at = findWord("EI", text, end);
        if (at == std::string_view::npos) return text;
        end = at + 2;
    }
    return text.first(end);
}

/// The encoded data up to the first EI that stands alone, or behind the end marker of ASCII data, and that content
/// follows. Without content behind any, the first counts. All of `text` when there is none.
ByteView dataBeforeEI(ByteView text) {
    std::optional<size_t> first;
    for (size_t at = 0; (at = findWord("EI", text, at)) != std::string_view::npos; ++at) {
        if (at > 0 && !isWhitespace(text[at - 1]) && text[at - 1] != '>') continue;
        if (isContent(text.subspan(at + 2))) return text.first(at);
        first = first.value_or(at);
    }
    return text.first(first.value_or(text.size()));
}

/// Whether an EI follows at once, or after what a filter leaves unread: an end marker or a checksum.
bool isAtEI(ByteView text) {
    constexpr size_t longestTrailer = 16;
    return findWord("EI", text.first(std::min(text.size(), longestTrailer + 3))) <= longestTrailer;
}

Bytes decodeInlineImageData(Stream& source, const InlineImageLayout& layout) {
    const StreamPtr decoded =
        QUStmBuildDecodeChain(nullObj, borrow(source), layout.filter, layout.parms, {.exactRead = true});
    return decoded ? decoded->readAll(layout.dataSize) : Bytes();
}

/// Reads and decodes the samples that follow ID. There are fewer than `dataSize` when the data ends early.
Bytes readInlineImageData(Stream& content, const InlineImageLayout& layout) {
    if (!layout.isFiltered()) return content.readAll(layout.dataSize);
    const ByteView atHand = content.peek(), near = withinReach(atHand);
    const ByteView encoded = dataBeforeEI(near);
    if (encoded.size() == atHand.size()) return decodeInlineImageData(content, layout);

    // Damaged data, or data without an end marker, must not take the content that follows for more of them.
    MemoryStream source(encoded);
    Bytes data = decodeInlineImageData(source, layout);
    uint64_t consumed = source.position();
    if (consumed == encoded.size()) {
        // The data themselves may hold an EI, such as the comment of a JPEG image. Then they end at another one, and
        // not at that of a later image.
        MemoryStream beyond(near);
        Bytes whole = decodeInlineImageData(beyond, layout);
        const uint64_t end = beyond.position();
        if (whole.size() == layout.dataSize && end > consumed && isAtEI(near.subspan(end)) &&
            findWord("ID", near.subspan(consumed, end - consumed)) == std::string_view::npos) {
            data = std::move(whole);
            consumed = end;
        }
    }
    content.consume(consumed);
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
