/*
 * Flattens charstrings by running them just far enough to know which numbers are pending. run
 * copies each token to written_ and notes in numbers_ where each number starts there. When a call
 * comes, call cuts the subroutine's number off again and runs the subroutine in its place. The two
 * recurse, and a false result carries the end of the glyph up through all levels. noteWidth finds
 * the width that readWithAdvance replaces, and QDCffFindSeac uses the numbers that the final
 * operator leaves behind.
 */
#include "fonts/embed/cff_charstrings.h"

#include <numeric>

#include "fonts/encodings.h"
#include "support/atoms.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

enum Operator : uint8_t {
    HStem = 1,
    VStem = 3,
    VMoveTo = 4,
    CallSubr = 10,
    Return = 11,
    Escape = 12,
    EndChar = 14,
    HStemHM = 18,
    HintMask = 19,
    CounterMask = 20,
    HMoveTo = 22,
    VStemHM = 23,
    ShortNumber = 28,
    CallGSubr = 29,
    FixedNumber = 255
};

// A glyph runs at depth 0 and a call needs a depth below this, so ten nested calls pass and an
// eleventh fails.
constexpr int deepestCall = 10;
/// The start of a number that the charstring works out.
constexpr size_t calculated = SIZE_MAX;

/// Subroutines that call each other can take for ever. No font reads as many bytes as this allows.
size_t mostBytesRead(const QDCffParser& program) {
    // The allowance is set once per reader and shared by all its glyphs. A program of 100,000
    // bytes gets 3,200,000 + 1,048,576 bytes.
    constexpr size_t readsOfEachByte = 32, smallProgram = 1 << 20;
    return readsOfEachByte * program.size() + smallProgram;
}

/// What is added to the number of a subroutine that is called.
int32_t QDCffSubrBias(size_t count) { return count < 1240 ? 107 : count < 33900 ? 1131 : 32768; }

/// The standard strings begin with the glyph names of StandardEncoding, in the order of their codes.
uint16_t QDCffStdCodeToSID(uint8_t code) {
    const auto isName = [](QUAtom name) { return name != atom::notdef; };
    const auto standard = QDEncodingGetTable(atom::StandardEncoding);
    if (!standard || !isName((*standard)[code])) return 0;
    // Counts the named codes up to and including this one. Names start at code 32 without a gap up
    // to "A", so code 65 gives 34.
    return uint16_t(std::count_if(standard->begin(), standard->begin() + code + 1, isName));
}

/// The glyph names of a program by glyph. A predefined charset other than the first one has no letters.
std::vector<uint16_t> glyphNamesOf(const QDCffParser& program) {
    if (program.hasOwnCharset()) return program.charset().ids;
    constexpr size_t predefinedNames = 229;
    std::vector<uint16_t> names(program.top.operand(cff::Charset) == 0 ? std::min(program.glyphCount(), predefinedNames)
                                                                       : 0);
    std::iota(names.begin(), names.end(), 0);
    return names;
}

/// The first glyph of each name.
std::vector<uint16_t> glyphsByNameOf(const QDCffParser& program) {
    const std::vector<uint16_t> names = glyphNamesOf(program);
    std::vector<uint16_t> glyphs(UINT16_MAX + 1);
    // Goes backwards so that the lowest glyph wins where a name occurs twice. The table has an
    // entry for every 16-bit name, so no lookup can miss it.
    for (size_t glyph = names.size(); glyph-- > 0;) glyphs[names[glyph]] = uint16_t(glyph);
    return glyphs;
}

}  // namespace

CharStringReader::CharStringReader(const QDCffParser& program) : program_(program), bytesLeft_(mostBytesRead(program)) {
    // A DICT without a Private DICT still gets an empty entry, because read uses the Font DICT's
    // number as the position in subrs_.
    const auto add = [&](const CffDict& owner) {
        const auto found = program.privateOf(owner);
        subrs_.push_back(found ? found->subrs : QDCffIndex());
    };
    if (!program.isCidKeyed()) {
        add(program.top);
        return;
    }
    const QDCffIndex fontDicts(program.at(cff::FontDicts));
    for (size_t i = 0; i < fontDicts.count(); ++i) add(CffDict(fontDicts[i]));
}

ByteView CharStringReader::read(size_t glyph) {
    const size_t fontDict = program_.isCidKeyed() ? program_.QDCffFDSelectLookup(glyph) : 0;
    require(fontDict < subrs_.size(), error::CannotSubsetFont);
    glyphSubrs_ = &subrs_[fontDict];
    written_.clear();
    numbers_.clear();
    stemCount_ = 0;
    widthSize_.reset();
    run(program_.charStrings[glyph], 0);
    return written_;
}

// Cuts off the old width, if there is one, and puts the advance in front as a three-byte number:
// 600 becomes 28, 2, 88. The result is right only with a nominal width of 0, so writeNamed drops
// that operator from the Private DICT.
Bytes CharStringReader::readWithAdvance(size_t glyph, uint16_t advance) {
    const ByteView charString = read(glyph).subspan(widthSize_.value_or(0));
    Bytes written{ShortNumber};
    appendBigEndian(written, advance, 2);
    written.insert(written.end(), charString.begin(), charString.end());
    return written;
}

/// The width is there when the first operator has a number more than it takes.
void CharStringReader::noteWidth(uint8_t firstOperator) {
    // Moves along one axis take one number, so an even count includes a width. The other operators
    // that can come first take an even count, so three numbers before HStem mean a width and two
    // pairs would not.
    const bool takesOne = firstOperator == HMoveTo || firstOperator == VMoveTo;
    const bool hasWidth = !numbers_.empty() && numbers_.size() % 2 == (takesOne ? 0 : 1);
    // The width ends where the second number starts. If it is alone, it is all that has been
    // written, as the operator itself is not copied yet.
    const size_t end = numbers_.size() > 1 ? numbers_[1].start : written_.size();
    require(!hasWidth || end != calculated, error::CannotSubsetFont);
    widthSize_ = hasWidth ? end : 0;
}

std::vector<uint16_t> CharStringReader::QDCffFindSeac(size_t glyph) {
    constexpr size_t operandCount = 4;
    std::vector<uint16_t> parts;
    const ByteView charString = read(glyph);
    // EndChar does not clear numbers_, so the operands of an accented glyph are still there. The
    // last two are the codes of base and accent.
    if (charString.empty() || charString.back() != EndChar || numbers_.size() < operandCount) return parts;

    if (glyphsByName_.empty()) glyphsByName_ = glyphsByNameOf(program_);
    for (const Number& code : std::span(numbers_).last(2)) {
        const uint16_t name = QDCffStdCodeToSID(uint8_t(code.value));
        if (const uint16_t part = glyphsByName_[name]; part != 0 || name == 0) parts.push_back(part);
    }
    return parts;
}

bool CharStringReader::run(ByteView charString, int depth) {
    checkTime();
    require(charString.size() <= bytesLeft_, error::CannotSubsetFont);
    bytesLeft_ -= charString.size();
    ByteReader reader(charString, error::CannotSubsetFont);
    while (reader.remaining() > 0) {
        const size_t start = reader.position();
        const uint8_t token = reader.u8();
        if (token == Return) return true;
        if (token == CallSubr || token == CallGSubr) {
            if (!call(token == CallSubr ? *glyphSubrs_ : program_.globalSubrs, depth)) return false;
            continue;
        }
        const bool isNumber = token >= 32 || token == ShortNumber;
        // Escaped operators do not settle the width, since the arithmetic ones only prepare
        // numbers for a later operator.
        if (!widthSize_ && !isNumber && token != Escape) noteWidth(token);
        if (token == FixedNumber) {
            // Only the integer half is kept as the value. The fraction is skipped here but still
            // copied below with the whole token.
            numbers_.push_back({reader.s16(), written_.size()});
            reader.skip(2);
        } else if (isNumber) {
            numbers_.push_back({readCffInteger(reader, token), written_.size()});
        } else if (token == Escape) {
            calculate(reader.u8());
        } else if (token != EndChar) {
            const bool hasMask = token == HintMask || token == CounterMask;
            // Numbers before a mask are stems too, although no stem operator follows them. The
            // mask has one bit per stem, so nine stems take two bytes, which must not be read as
            // tokens.
            if (hasMask || token == HStem || token == VStem || token == HStemHM || token == VStemHM)
                stemCount_ += numbers_.size() / 2;
            if (hasMask) reader.skip((stemCount_ + 7) / 8);
            numbers_.clear();
        }
        const ByteView read = charString.subspan(start, reader.position() - start);
        written_.insert(written_.end(), read.begin(), read.end());
        if (token == EndChar) return false;
    }
    return true;
}

bool CharStringReader::call(const QDCffIndex& subrs, int depth) {
    require(!numbers_.empty() && depth < deepestCall, error::CannotSubsetFont);
    const auto [value, start] = numbers_.back();
    numbers_.pop_back();
    require(start != calculated, error::CannotSubsetFont);
    // The number was the last thing written, so this removes just its bytes and the subroutine's
    // output takes their place.
    written_.resize(start);
    // With 500 subroutines the bias is 107, so -107 calls the first. A negative sum turns into a
    // huge index, which the index refuses.
    return run(subrs[size_t(value + QDCffSubrBias(subrs.count()))], depth + 1);
}

/// Only the count of the results matters, for hints: what is called is always a number that is spelled out.
void CharStringReader::calculate(uint8_t operation) {
    constexpr int8_t clears = INT8_MIN;
    // By the numbers of the operators, from "and" to "roll".
    constexpr int8_t changes[] = {clears, clears, clears, -1,     -1, 0,      clears, clears, clears, 0,  -1,
                                  -1,     -1,     clears, 0,      -1, clears, clears, -1,     clears, -2, 0,
                                  -3,     1,      -1,     clears, 0,  1,      0,      0,      -2};
    const int8_t change = operation < std::size(changes) ? changes[operation] : clears;
    const int64_t left = change == clears ? 0 : std::max<int64_t>(int64_t(numbers_.size()) + change, 0);
    // Marks even untouched numbers as calculated. A later call therefore needs a number that was
    // written out after this operator.
    numbers_.assign(size_t(left), {0, calculated});
}

}  // namespace nimbrel
