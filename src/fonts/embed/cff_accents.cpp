#include "fonts/embed/cff_accents.h"

#include <numeric>

#include "fonts/encodings.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

enum Operator : uint8_t {
    HStem = 1,
    VStem = 3,
    CallSubr = 10,
    Return = 11,
    EndChar = 14,
    HStemHM = 18,
    VStemHM = 23,
    CallGSubr = 29,
    FixedNumber = 255
};

/// A charstring may have this many numbers and operators before it is taken for one that draws something.
constexpr int mostTokens = 200;
constexpr int deepestCall = 10;

/// What is added to the number of a subroutine that is called.
int32_t QDCffSubrBias(size_t count) { return count < 1240 ? 107 : count < 33900 ? 1131 : 32768; }

/// The standard strings begin with the glyph names of StandardEncoding, in the order of their codes.
uint16_t QDCffStdCodeToSID(uint8_t code) {
    const auto isName = [](QUAtom name) { return name != atom::notdef; };
    const auto standard = QDEncodingGetTable(atom::StandardEncoding);
    if (!standard || !isName((*standard)[code])) return 0;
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
    for (size_t glyph = names.size(); glyph-- > 0;) glyphs[names[glyph]] = uint16_t(glyph);
    return glyphs;
}

}  // namespace

AccentedGlyphs::AccentedGlyphs(const QDCffParser& program) : program_(program) {
    if (const auto topPrivate = program.privateOf(program.top)) subrs_ = topPrivate->subrs;
}

std::vector<uint16_t> AccentedGlyphs::QDCffFindSeac(size_t glyph) {
    constexpr size_t operandCount = 4;
    numbers_.clear();
    tokensLeft_ = mostTokens;
    std::vector<uint16_t> parts;
    if (run(program_.charStrings[glyph], 0) != Outcome::Ended || numbers_.size() < operandCount) return parts;

    if (glyphsByName_.empty()) glyphsByName_ = glyphsByNameOf(program_);
    for (const int32_t code : {numbers_.end()[-2], numbers_.end()[-1]}) {
        const uint16_t name = QDCffStdCodeToSID(uint8_t(code));
        if (const uint16_t part = glyphsByName_[name]; part != 0 || name == 0) parts.push_back(part);
    }
    return parts;
}

/// Runs a charstring up to the first operator that draws.
AccentedGlyphs::Outcome AccentedGlyphs::run(ByteView charString, int depth) {
    ByteReader reader(charString, error::CannotSubsetFont);
    while (reader.remaining() > 0) {
        if (--tokensLeft_ < 0) return Outcome::Draws;
        const uint8_t token = reader.u8();
        Outcome outcome = Outcome::Returned;
        switch (token) {
            case HStem:
            case VStem:
            case HStemHM:
            case VStemHM: numbers_.clear(); break;
            case CallSubr: outcome = call(subrs_, depth); break;
            case CallGSubr: outcome = call(program_.globalSubrs, depth); break;
            case Return: return Outcome::Returned;
            case EndChar: return Outcome::Ended;
            case FixedNumber: numbers_.push_back(reader.s16()), reader.skip(2); break;
            default:
                if (token < 32 && token != 28) return Outcome::Draws;
                numbers_.push_back(readCffInteger(reader, token));
        }
        if (outcome != Outcome::Returned) return outcome;
    }
    return Outcome::Returned;
}

AccentedGlyphs::Outcome AccentedGlyphs::call(const QDCffIndex& subrs, int depth) {
    if (numbers_.empty() || depth == deepestCall) return Outcome::Draws;
    const int32_t number = numbers_.back() + QDCffSubrBias(subrs.count());
    numbers_.pop_back();
    return run(subrs[size_t(number)], depth + 1);
}

}  // namespace nimbrel
