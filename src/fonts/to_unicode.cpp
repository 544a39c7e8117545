/*
 * Reads a ToUnicode stream into a table from character codes to UTF-16 text. The parser walks the
 * tokens once and gathers the entries in two lists, one for source codes of one byte and one for
 * longer codes. Only when the reading has ended, by the end of the stream or by an error, are the
 * lists merged, sorted and handed to the map. The map then keeps the entries together with an
 * index over them, which the lookup by nearest start uses.
 */
#include "fonts/to_unicode.h"

#include "fonts/cmap/cmap_parser.h"
#include "objects/access.h"
#include "objects/streams/whole_stream.h"
#include "support/atoms.h"
#include "support/format_tokens.h"
#include "support/limits.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

using Kind = ContentToken::Kind;
using Entries = std::vector<ToUnicodeEntry>;

/// A destination is big-endian UTF-16; careless writers also use a lone byte or an integer.
std::optional<std::u16string> destinationOf(const ContentToken& token) {
    // Only the low 16 bits of an integer count: 65601 (0x10041) gives U+0041.
    if (token.kind == Kind::Integer) return std::u16string{char16_t(token.integer)};
    if (!token.isString()) return std::nullopt;
    const ByteView bytes = asBytes(token.text);
    if (bytes.size() == 1) return std::u16string{bytes.front()};
    return unitsFromBytes(token.text);
}

class ToUnicodeParser {
public:
    ToUnicodeParser(ByteView program, ToUnicodeMap& result) : lexer_(program, HexPadding::Front), result_(result) {}

    void run() {
        // A failure is caught here so that the entries gathered before it still reach the map;
        // only one for which isBound holds is passed on.
        const QUErrorCode failure = attempt([&] { readProgram(); });
        require(!isBound(failure), failure);
        // This copy must come before the move below, which empties the texts in oneByte_. Without
        // longer codes there is nothing to tell apart, and the table stays empty.
        if (!longer_.empty()) result_.oneByteEntries = RangeTable(oneByte_);
        // Careless writers leave out leading zeros, so the short spellings also serve the longer codes, in second
        // place.
        std::ranges::move(oneByte_, std::back_inserter(longer_));
        // The sort must be stable: for equal codes it keeps the longer spellings ahead of the
        // one-byte ones, and otherwise the order of the stream.
        std::ranges::stable_sort(longer_, {}, &ToUnicodeEntry::low);
        // Some browsers list a ligature as U+0000 first, and then with its letters.
        for (size_t i = longer_.size(); i-- > 1;) {
            // Going from the back carries the letters past several zeros: 0, 0, "ffi" becomes 0,
            // "ffi", 0 and then "ffi", 0, 0.
            ToUnicodeEntry &first = longer_[i - 1], &second = longer_[i];
            if (first.low == second.low && first.text == std::u16string(1, 0) && second.text.size() > 1)
                std::swap(first, second);
        }
        result_.setEntries(std::move(longer_));
    }

private:
    void readProgram() {
        std::string lastName;
        for (ContentToken token = lexer_.next(); token.kind != Kind::End; token = lexer_.next()) {
            if (token.kind == Kind::Name) {
                lastName = token.text.substr(1);
            } else if (token.isKeyword("usecmap")) {
                // The first usecmap wins, and one that follows a section of mappings is ignored,
                // because readSection has filled the field by then.
                if (!result_.cmap) result_.cmap = atomOf(lastName);
            } else if (token.isKeyword("begincodespacerange")) {
                readCodespaceRanges(lexer_, result_.spaces);
            } else if (token.isKeyword("beginbfchar") || token.isKeyword("begincidchar")) {
                readSection(/*ofRanges=*/false);
            } else if (token.isKeyword("beginbfrange") || token.isKeyword("begincidrange")) {
                readSection(/*ofRanges=*/true);
            }
        }
    }

    /// Reads entries up to and including the first token that cannot be part of one.
    void readSection(bool ofRanges) {
        if (!result_.cmap) result_.cmap = QUAtomNull;
        while (const auto low = sourceCode()) {
            const auto high = ofRanges ? sourceCode() : low;
            if (!high) return;
            // The spelling of the upper end picks the list, so <20> and <0020> go to different
            // lists although both have the value 32.
            Entries& entries = high->length == 1 ? oneByte_ : longer_;
            const ContentToken token = lexer_.next();
            if (auto text = destinationOf(token))
                add(entries, {low->value, high->value, std::move(*text)});
            else if (token.isKeyword("["))
                readDestinationArray(entries, low->value, high->value);
            else if (token.kind != Kind::Name)
                return;
        }
    }

    static void add(Entries& entries, ToUnicodeEntry entry) {
        // The cost is claimed before the list grows, so a refusal leaves the list as it was.
        takeMemory(bytesOfRange + int64_t(entry.text.size() * sizeof(char16_t)));
        entries.push_back(std::move(entry));
    }

    std::optional<CharCode> sourceCode() {
        const ContentToken token = lexer_.next();
        if (token.kind == Kind::Integer) return codeOfValue(uint16_t(token.integer));
        const auto code = codeOfToken(token);
        // The flag is never cleared, so a single code of three bytes or more settles it for the
        // whole stream.
        result_.hasLongCodes |= code && code->length > 2;
        return code;
    }

    void readDestinationArray(Entries& entries, uint32_t low, uint32_t high) {
        const size_t first = entries.size();
        // The counter has 64 bits because a 32-bit one would wrap to 0 after 0xFFFFFFFF and pass
        // the test again. Strings beyond `high` are still read, so that the loop ends at the
        // array's end and not inside it.
        for (uint64_t code = low; auto text = destinationOf(lexer_.next()); ++code)
            if (code <= high) add(entries, {uint32_t(code), uint32_t(code), std::move(*text)});

        // Consecutive single units are a plain range.
        const auto added = std::span(entries).subspan(first);
        // With low = 5, the texts "A", "B", "C" become one entry from 5 to 7 with the text "A",
        // since 0x41 + 2 is 0x43.
        const auto countsUp = [&](const ToUnicodeEntry& entry) {
            return entry.text.size() == 1 && entry.text.front() == added.front().firstUnit() + (entry.low - low);
        };
        // all_of holds for an empty span, whose front() must not be touched.
        if (added.empty() || !std::ranges::all_of(added, countsUp)) return;
        added.front().high = added.back().high;
        entries.resize(first + 1);
    }

    ContentLexer lexer_;
    ToUnicodeMap& result_;
    Entries oneByte_, longer_;
};

}  // namespace

void ToUnicodeMap::setEntries(std::vector<ToUnicodeEntry> list) {
    std::vector<RangeIndex::Range> ranges;
    for (const ToUnicodeEntry& entry : list) ranges.push_back({entry.low, entry.high, uint32_t(ranges.size())});
    // Among the ranges that hold a code, the one with the highest start now comes first: for 0x41,
    // the range 0x41 to 0x41 precedes 0x20 to 0x7E. Each range carries its place in the unsorted
    // list.
    std::ranges::stable_sort(ranges, std::greater(), &RangeIndex::Range::low);
    nearest_ = RangeIndex(std::move(ranges));
    entries = RangeTable(std::move(list));
}

const ToUnicodeEntry* ToUnicodeMap::findNearest(uint32_t code) const {
    // The result points into this map's own table, so it must not be kept across a call of
    // setEntries.
    const auto item = nearest_.find(code);
    return item ? &entries.entries()[*item] : nullptr;
}

QUAtom ToUnicodeMap::collection() const {
    if (cmap == 0 || cmap == QUAtomNull) return 0;
    for (const QUAtom ordering : {atom::Korea1, atom::Japan1, atom::CNS1, atom::GB1})
        if (atomName(cmap) == token::cidRegistry + ("-" + std::string(atomName(ordering))) + "-UCS2") return ordering;
    return 0;
}

ToUnicodeMap parseToUnicode(QabObj toUnicode) {
    ToUnicodeMap result;
    const auto name = asName(toUnicode);
    result.identity = name == atom::Identity || name == atom::Identity_H || name == atom::Identity_V;
    // Without a program, as for a plain name, all fields but `identity` keep their defaults.
    if (const auto program = readWholeStream(toUnicode, limit::programTextBytes))
        ToUnicodeParser(*program, result).run();
    return result;
}

}  // namespace nimbrel
