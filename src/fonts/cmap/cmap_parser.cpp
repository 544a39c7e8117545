/*
 * Turns the stream of an embedded CMap into a QDCMapRec by scanning for the few operators and keys
 * that matter and passing over the rest. parseEncodingCMap runs the program through one lexer,
 * which the section readers advance in turn, and then lets the stream's dictionary override what
 * was found. The record comes out with its base only named, so the caller still has to link it.
 */
#include "fonts/cmap/cmap_parser.h"

#include "objects/access.h"
#include "objects/streams/whole_stream.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

using Kind = ContentToken::Kind;

std::string_view withoutSolidus(std::string_view text) { return text.substr(text.starts_with('/') ? 1 : 0); }

// The length of a range's high code picks the list: <00> <FF> goes to oneByte and <0000> <00FF> to
// longer, although the values are equal.
struct CIDSections {
    std::vector<CIDRange> oneByte, longer;
};

/// Reads the entries of a cidchar or cidrange section, and the token that ends them.
void readCIDSection(ContentLexer& lexer, bool hasHighCode, CIDSections& sections) {
    // Any token that is not a code ends the section and is used up, so readProgram goes on behind
    // it.
    while (const auto low = codeOfToken(lexer.next())) {
        const auto high = hasHighCode ? codeOfToken(lexer.next()) : low;
        if (!high) return;
        const ContentToken cid = lexer.next();
        if (cid.kind != Kind::Integer) return;
        std::vector<CIDRange>& ranges = high->length == 1 ? sections.oneByte : sections.longer;
        takeMemory(bytesOfRange);
        // A reversed range is dropped, but its tokens have been taken, so the next entry still
        // starts in the right place. The CID keeps its low 16 bits.
        if (low->value <= high->value) ranges.push_back({low->value, high->value, uint16_t(cid.integer)});
    }
}

/// Takes the value of a key that matters. A key whose value is of the wrong kind is a use, not a definition.
void readDefinition(std::string_view key, const ContentToken& value, ParsedCMap& parsed) {
    QDCMapRec& cmap = *parsed.cmap;
    if (value.kind == Kind::Integer) {
        if (key == "Supplement") cmap.supplement = value.integer;
        if (key == "WMode") cmap.wMode = value.integer;
    } else if (value.kind == Kind::Name || value.isString()) {
        if (key == "CMapName") parsed.name = withoutSolidus(value.text);
        if (key == "Registry") cmap.registry = atomOf(value.text);
        if (key == "Ordering") cmap.ordering = atomOf(value.text);
    }
}

void readProgram(ByteView program, ParsedCMap& parsed) {
    QDCMapRec& cmap = *parsed.cmap;
    CIDSections sections;
    std::string lastName;
    ContentLexer lexer(program, HexPadding::Front);
    for (ContentToken token = lexer.next(); token.kind != Kind::End; token = lexer.next()) {
        // This comes before lastName changes: in "/WMode 1 def" the token 1 meets the key WMode,
        // and in "/Base usecmap" the keyword still finds Base.
        readDefinition(lastName, token, parsed);
        if (token.isKeyword("usecmap") && !lastName.empty()) cmap.base = atomOf(lastName);
        // Any token but a name clears the key, so a key pairs only with the token right after it.
        lastName = token.kind == Kind::Name ? withoutSolidus(token.text) : "";

        if (token.isKeyword("begincodespacerange"))
            readCodespaceRanges(lexer, cmap.spaces);
        else if (token.isKeyword("begincidrange"))
            readCIDSection(lexer, /*hasHighCode=*/true, sections);
        else if (token.isKeyword("begincidchar"))
            readCIDSection(lexer, /*hasHighCode=*/false, sections);
    }
    // Careless writers leave out leading zeros, so the short spellings also serve the longer codes, in second place.
    sections.longer.insert(sections.longer.end(), sections.oneByte.begin(), sections.oneByte.end());
    // The copy above needs oneByte intact, so both lists are moved from only now.
    cmap.cidRanges = RangeTable(std::move(sections.longer));
    cmap.oneByteRanges = RangeTable(std::move(sections.oneByte));
}

/// What the stream's dictionary says holds over what its program says.
void readDictionary(QabObj stream, ParsedCMap& parsed) {
    QDCMapRec& cmap = *parsed.cmap;
    if (const auto name = getName(stream, "CMapName"_atom)) parsed.name = atomName(*name);
    // Without a name here, the base that usecmap gave stays.
    cmap.base = getName(stream, "UseCMap"_atom).value_or(cmap.base);
    const QabObj info = get(stream, atom::CIDSystemInfo);
    if (const auto registry = getString(info, atom::Registry)) cmap.registry = atomOf(*registry);
    if (const auto ordering = getString(info, atom::Ordering)) cmap.ordering = atomOf(*ordering);
    cmap.supplement = getInt(info, atom::Supplement).value_or(cmap.supplement);
}

}  // namespace

std::optional<CharCode> codeOfToken(const ContentToken& token) {
    // Four bytes are the most that the 32-bit value holds; <8140> gives the value 0x8140 and the
    // length 2.
    if (!token.isString() || token.text.empty() || token.text.size() > sizeof(uint32_t)) return std::nullopt;
    return CharCode{bigEndianValue(asBytes(token.text)), uint8_t(token.text.size())};
}

void readCodespaceRanges(ContentLexer& lexer, std::vector<CodespaceRange>& ranges) {
    while (const auto low = codeOfToken(lexer.next())) {
        const auto high = codeOfToken(lexer.next());
        if (!high) return;
        require(ranges.size() < limit::codespaceRanges, error::TooComplex);
        // The length of the range is that of its high code.
        ranges.push_back({low->value, high->value, high->length});
    }
}

ParsedCMap parseEncodingCMap(QabObj stream) {
    const auto program = readWholeStream(stream, limit::programTextBytes);
    require(program.has_value(), error::BadCMap);
    ParsedCMap parsed{.cmap = std::make_shared<QDCMapRec>()};
    readProgram(*program, parsed);
    readDictionary(stream, parsed);
    return parsed;
}

}  // namespace nimbrel
