/*
 * Writes reduced CFF programs. SubsetWriter appends the parts to out_ from front to back, and
 * since the Top DICT comes before what it points at, its offsets are first written as placeholders
 * of fixed length and filled in when each part is reached. Programs with glyph names keep their
 * glyph numbers, while CID-keyed ones are renumbered. writeNamed turns chosen glyphs of a
 * CID-keyed program into a program with names. Subroutines are dropped throughout, because
 * CharStringReader has put them into the charstrings.
 */
#include "fonts/embed/cff_subset.h"

#include <map>
#include <numeric>
#include <set>

#include "fonts/embed/cff_charstrings.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

// Sorted by glyph, then by CID. This order becomes the new glyph order of a CID-keyed program, and
// a glyph that is asked for under two CIDs is written twice there.
struct KeptGlyph {
    uint16_t glyph, cid;
    auto operator<=>(const KeptGlyph&) const = default;
};

std::vector<KeptGlyph> QDCffCollectGlyphs(const QDCffParser& program, CharStringReader& charStrings,
                                          std::span<const uint16_t> glyphs, std::span<const uint32_t> cids) {
    // Glyph 0 is kept even if nobody asks for it, and sorts first.
    std::set<KeptGlyph> kept{{0, 0}};
    for (size_t i = 0; i < glyphs.size(); ++i) {
        if (glyphs[i] == 0 || glyphs[i] >= program.glyphCount()) continue;
        // cids is either empty or runs parallel to glyphs. A charset has two bytes for each CID,
        // so larger ones cannot be stored.
        require(cids.empty() || cids[i] <= UINT16_MAX, error::CannotSubsetFont);
        kept.insert({glyphs[i], cids.empty() ? glyphs[i] : uint16_t(cids[i])});
    }
    // An accented glyph names its parts by code and needs them in the subset too. They go in under
    // their own numbers, as glyphs are not renumbered here.
    for (const uint16_t glyph : glyphs)
        if (!program.isCidKeyed() && glyph < program.glyphCount())
            for (const uint16_t part : charStrings.QDCffFindSeac(glyph)) kept.insert({part, part});
    return {kept.begin(), kept.end()};
}

// A charstring of this single byte draws nothing.
constexpr uint8_t endchar = 14;

/// Writes a program in which every offset is a number of the one form whose length does not depend on its value, so
/// that it can be filled in once it is known.
class SubsetWriter {
public:
    // kept_ is made with the help of charStrings_, so charStrings_ has to stay declared before it.
    SubsetWriter(const QDCffParser& program, std::span<const uint16_t> glyphs, std::span<const uint32_t> cids)
        : program_(program), charStrings_(program), kept_(QDCffCollectGlyphs(program, charStrings_, glyphs, cids)) {}

    // The format prescribes the order up to the global subroutines; what follows is found by
    // offset. The result is moved out, so a writer serves for one program.
    Bytes write() {
        append(program_.header.bytes());
        appendIndex({program_.names[0]}, program_.names);
        appendTopDict();
        append(program_.strings.stored());
        append(withoutSubrs);
        if (program_.isCidKeyed())
            appendCidKeyedGlyphs();
        else
            appendNamedGlyphs();
        appendPrivate(program_.top, topPlaces_);
        return std::move(out_);
    }

    /// With one Font DICT for all glyphs, whose charstrings get their own widths for that.
    Bytes writeNamed(std::span<const NamedGlyph> glyphs) {
        // The numbers below this belong to the standard strings, so the first new name is 391 and
        // the third 393.
        constexpr size_t standardStrings = 391;
        constexpr uint8_t realNumber = 30;
        // The first glyph decides which Font DICT, and so which Private DICT, serves all glyphs.
        const size_t firstGlyph = glyphs.empty() ? 0 : glyphs[0].glyph;
        const CffDict fontDict(QDCffIndex(program_.at(cff::FontDicts))[program_.QDCffFDSelectLookup(firstGlyph)]);
        MovableDict top;
        // Where both have a matrix, one is the identity.
        for (const CffDict* dict : {&program_.top, &fontDict})
            for (const CffDict::Entry& entry : dict->entries())
                if (entry.code == cff::FontBBox ||
                    (entry.code == cff::FontMatrix && !entry.operands.empty() && entry.operands[0] == realNumber))
                    appendEntry(top.bytes, entry);
        for (const cff::Operator code : {cff::Charset, cff::CharStrings, cff::Private}) {
            // Private takes a size and an offset. The second call overwrites the noted place,
            // which leaves that of the offset.
            if (code == cff::Private) appendNumber(top, code, 0);
            appendNumber(top, code, 0);
            appendOperator(top.bytes, code);
        }

        // Starts with the format byte. Glyph 0 has no entry in a charset, but it does need the
        // charstring that is put in below.
        Bytes charset{0};
        std::vector<ByteView> names;
        std::vector<Bytes> charStrings{{endchar}};
        for (const auto& [name, glyph, advance] : glyphs) {
            appendBigEndian(charset, standardStrings + names.size(), 2);
            names.push_back(asBytes(name));
            charStrings.push_back(charStrings_.readWithAdvance(glyph, advance));
        }
        append(program_.header.bytes());
        appendIndex({program_.names[0]}, program_.names);
        topPlaces_ = appendDicts({top}, program_.topDicts)[0];
        // The new names replace all strings of the program. That works because no entry copied
        // into the Top DICT refers to a string.
        appendIndex(names, program_.strings);
        append(withoutSubrs);
        pointHere(cff::Charset);
        append(charset);
        pointHere(cff::CharStrings);
        appendIndex({charStrings.begin(), charStrings.end()}, program_.charStrings);
        // Without these operators both widths count as 0, so the number in front of each
        // charstring is the advance itself.
        appendPrivate(fontDict, topPlaces_, {cff::Subrs, cff::DefaultWidth, cff::NominalWidth});
        return std::move(out_);
    }

private:
    /// Where the last operand of each movable operator starts.
    using Places = std::map<uint16_t, size_t>;

    // The places count from the start of bytes until appendDicts turns them into positions in the
    // output.
    struct MovableDict {
        Bytes bytes;
        Places places;

        operator ByteView() const { return bytes; }
    };

    // One byte that announces the number and four for its value.
    static constexpr size_t numberSize = 5;
    /// An empty index.
    static constexpr uint8_t withoutSubrs[] = {0, 0};

    static void appendNumber(MovableDict& dict, uint16_t code, uint32_t value) {
        constexpr uint8_t longInteger = 29;
        // With several operands the last one's place stays, which for Private is the offset.
        dict.places[code] = dict.bytes.size();
        dict.bytes.push_back(longInteger);
        appendBigEndian(dict.bytes, value, 4);
    }

    // An escaped operator takes two bytes: 0x0C24 is written as 12, 36.
    static void appendOperator(Bytes& dict, uint16_t code) { appendBigEndian(dict, code, code > UINT8_MAX ? 2 : 1); }

    // Copies the operands as stored, because values has only 0 for a real number.
    static void appendEntry(Bytes& dict, const CffDict::Entry& entry) {
        dict.insert(dict.end(), entry.operands.begin(), entry.operands.end());
        appendOperator(dict, entry.code);
    }

    static MovableDict makeMovable(const CffDict& dict, const std::set<uint16_t>& codes) {
        MovableDict movable;
        for (const CffDict::Entry& entry : dict.entries()) {
            if (!codes.contains(entry.code)) {
                appendEntry(movable.bytes, entry);
                continue;
            }
            // Numbers keep their values but now take five bytes each, so the DICT may grow. It has
            // to be complete before its index is written.
            for (const int32_t value : entry.values) appendNumber(movable, entry.code, uint32_t(value));
            appendOperator(movable.bytes, entry.code);
        }
        return movable;
    }

    // The place is that of the byte announcing the number, so the value starts one further on.
    void fillIn(size_t place, size_t value) { storeBigEndian(&out_[place + 1], uint32_t(value)); }

    /// Makes an operator of the Top DICT point at what is written next.
    void pointHere(cff::Operator code) { fillIn(topPlaces_.at(code), out_.size()); }

    void append(ByteView bytes) {
        require(out_.size() + bytes.size() <= limit::fontProgramBytes, error::OutOfMemory);
        out_.insert(out_.end(), bytes.begin(), bytes.end());
    }

    /// Offsets take as many bytes as those of the index that the items come from, or more where they need it.
    void appendIndex(const std::vector<ByteView>& items, const QDCffIndex& from) {
        require(items.size() <= UINT16_MAX, error::CannotSubsetFont);
        size_t end = 1;
        for (const ByteView item : items) end += item.size();
        // end is the last offset and thus the largest. Items of 300 bytes in total give 301, which
        // has nine bits and needs two bytes.
        const int offsetSize = std::max(int(from.offsetSize()), int(std::bit_width(end) + 7) / 8);

        appendBigEndian(out_, items.size(), 2);
        // An empty index ends after its count.
        if (items.empty()) return;
        appendBigEndian(out_, offsetSize, 1);
        size_t offset = 1;
        appendBigEndian(out_, offset, offsetSize);
        for (const ByteView item : items) appendBigEndian(out_, offset += item.size(), offsetSize);
        for (const ByteView item : items) append(item);
    }

    void appendTopDict() {
        std::set<uint16_t> moved{cff::CharStrings, cff::Private, cff::FontDicts, cff::FontDictSelect};
        // A predefined charset or encoding is a small number instead of an offset and must stay as
        // it is.
        if (program_.isCidKeyed() || program_.hasOwnCharset()) moved.insert(cff::Charset);
        if (program_.hasOwnEncoding()) moved.insert(cff::Encoding);
        MovableDict top = makeMovable(program_.top, moved);
        // Without a charset, CIDs are glyph numbers, and those change.
        if (program_.isCidKeyed() && !top.places.contains(cff::Charset)) {
            appendNumber(top, cff::Charset, 0);
            top.bytes.push_back(cff::Charset);
        }
        topPlaces_ = appendDicts({top}, program_.topDicts)[0];
    }

    std::vector<Bytes> writtenCharStrings() {
        std::vector<Bytes> written;
        for (const KeptGlyph& kept : kept_) {
            const ByteView charString = charStrings_.read(kept.glyph);
            // Copied, since the reader reuses its buffer for the next glyph.
            written.emplace_back(charString.begin(), charString.end());
        }
        return written;
    }

    // Keeps every glyph number, so that the encoding and the charset can be copied unchanged.
    void appendNamedGlyphs() {
        if (program_.hasOwnEncoding()) {
            pointHere(cff::Encoding);
            append(program_.at(cff::Encoding).part(0, program_.QDCffEncodingSize()).bytes());
        }
        if (program_.hasOwnCharset()) {
            pointHere(cff::Charset);
            append(program_.at(cff::Charset).part(0, program_.charset().size).bytes());
        }
        // Glyphs that are dropped keep their slot with an empty outline. The views of the others
        // point into written, which must live until the index has been appended.
        std::vector<ByteView> charStrings(program_.glyphCount(), {&endchar, 1});
        const std::vector<Bytes> written = writtenCharStrings();
        for (size_t i = 0; i < kept_.size(); ++i) charStrings[kept_[i].glyph] = written[i];
        pointHere(cff::CharStrings);
        appendIndex(charStrings, program_.charStrings);
    }

    void appendCidKeyedGlyphs() {
        Bytes charset{0}, select{0};  // Both in format 0.
        std::set<uint8_t> fontDicts;
        // All Font DICTs in use must be known before the next loop, which takes a DICT's position
        // in the set as its new number. If 1 and 4 are in use, 4 becomes 1.
        for (const KeptGlyph& kept : kept_) fontDicts.insert(program_.QDCffFDSelectLookup(kept.glyph));
        for (const KeptGlyph& kept : kept_) {
            // The charset leaves out glyph 0, but the selection of Font DICTs does not.
            if (kept.glyph != 0) appendBigEndian(charset, kept.cid, 2);
            const auto fontDict = fontDicts.find(program_.QDCffFDSelectLookup(kept.glyph));
            select.push_back(uint8_t(std::distance(fontDicts.begin(), fontDict)));
        }
        pointHere(cff::Charset);
        append(charset);
        // Without this table every lookup gave 0, so a single Font DICT is kept and none has to be
        // selected.
        if (program_.top.has(cff::FontDictSelect)) {
            pointHere(cff::FontDictSelect);
            append(select);
        }
        const std::vector<Bytes> charStrings = writtenCharStrings();
        pointHere(cff::CharStrings);
        appendIndex({charStrings.begin(), charStrings.end()}, program_.charStrings);
        appendFontDicts(fontDicts);
    }

    void appendFontDicts(const std::set<uint8_t>& kept) {
        const QDCffIndex stored(program_.at(cff::FontDicts));
        std::vector<CffDict> dicts;
        std::vector<MovableDict> movable;
        for (const uint8_t number : kept) {
            dicts.emplace_back(stored[number]);
            movable.push_back(makeMovable(dicts.back(), {cff::Private}));
        }
        pointHere(cff::FontDicts);
        // The index has to be written first, as the places in it are needed when the Private DICTs
        // after it are appended.
        const std::vector<Places> places = appendDicts(movable, stored);
        for (size_t i = 0; i < dicts.size(); ++i) appendPrivate(dicts[i], places[i]);
    }

    /// Returns where the operands of each DICT have come to lie.
    std::vector<Places> appendDicts(const std::vector<MovableDict>& dicts, const QDCffIndex& from) {
        appendIndex({dicts.begin(), dicts.end()}, from);
        std::vector<Places> all(dicts.size());
        // The items lie at the end of the index, so walking back from there needs no knowledge of
        // its offset size. If the output ends at 500 and the DICTs take 30 and 20 bytes, they
        // start at 450 and 480.
        size_t start = out_.size();
        for (size_t i = dicts.size(); i-- > 0;) {
            start -= dicts[i].bytes.size();
            for (const auto& [code, place] : dicts[i].places) all[i][code] = start + place;
        }
        return all;
    }

    /// The Private DICT of a Top or Font DICT.
    void appendPrivate(const CffDict& owner, const Places& ownerPlaces,
                       const std::set<uint16_t>& withoutOperators = {cff::Subrs}) {
        const auto found = program_.privateOf(owner);
        if (!found) return;
        Bytes dict;
        for (const CffDict::Entry& entry : found->dict.entries())
            if (!withoutOperators.contains(entry.code)) appendEntry(dict, entry);
        const size_t offsetPlace = ownerPlaces.at(cff::Private);
        // privateOf finds something only if both operands are there, so the number before the
        // offset is the size, five bytes earlier.
        fillIn(offsetPlace - numberSize, dict.size());
        fillIn(offsetPlace, out_.size());
        append(dict);
    }

    const QDCffParser& program_;
    CharStringReader charStrings_;
    std::vector<KeptGlyph> kept_;
    // Begins with the header, so a position in it is also an offset in the program.
    Bytes out_;
    Places topPlaces_;
};

}  // namespace

bool isCidKeyedCff(ByteView program) { return QDCffParser(program).isCidKeyed(); }

Bytes QDCffSubset(ByteView program, std::span<const uint16_t> glyphs, std::span<const uint32_t> cids) {
    const QDCffParser parsed(program);
    if (!glyphs.empty()) return SubsetWriter(parsed, glyphs, cids).write();
    // The program stays as it is, but one that cannot be written anew is damaged.
    std::vector<uint16_t> all(parsed.glyphCount());
    std::iota(all.begin(), all.end(), 0);
    // Only the checks on the way matter here; the result is dropped.
    SubsetWriter(parsed, all, {}).write();
    return {program.begin(), program.end()};
}

Bytes cffWithoutMissingGlyph(ByteView program) {
    Bytes copy(program.begin(), program.end());
    const QDCffParser parsed(program);
    require(parsed.glyphCount() > 0 && !parsed.charStrings[0].empty(), error::CannotSubsetFont);
    // The item is a view into program, so its distance from the start is also its position in the
    // copy. Overwriting one byte ends the glyph at once and leaves all offsets as they are.
    copy[size_t(parsed.charStrings[0].data() - program.data())] = endchar;
    return copy;
}

Bytes nameCffGlyphs(ByteView program, std::span<const NamedGlyph> glyphs) {
    const QDCffParser parsed(program);
    // writeNamed takes its Private DICT from a Font DICT, which only a CID-keyed program has.
    require(parsed.isCidKeyed(), error::CannotSubsetFont);
    return SubsetWriter(parsed, {}, {}).writeNamed(glyphs);
}

}  // namespace nimbrel
