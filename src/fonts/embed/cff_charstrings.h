// The charstrings of a CFF program without subroutines.
#pragma once

#include "fonts/embed/cff_program.h"

namespace nimbrel {

/// Writes charstrings out with what they call in the place of the calls. So a subset carries nothing that only other
/// glyphs use.
class CharStringReader {
public:
    explicit CharStringReader(const QDCffParser& program);

    /// A glyph's charstring. It is valid until the next call.
    ByteView read(size_t glyph);

    /// The same with an advance of its own, whatever the widths of its Private DICT are.
    Bytes readWithAdvance(size_t glyph, uint16_t advance);

    /// The base and the accent that a glyph consists of, which its charstring names by codes of StandardEncoding. None
    /// for any other glyph, and without those that the program lacks.
    std::vector<uint16_t> QDCffFindSeac(size_t glyph);

private:
    struct Number {
        int32_t value;
        size_t start;  ///< In the written charstring.
    };

    /// Returns false once the glyph is complete.
    bool run(ByteView charString, int depth);
    void noteWidth(uint8_t firstOperator);
    bool call(const QDCffIndex& subrs, int depth);
    void calculate(uint8_t operation);

    const QDCffParser& program_;
    std::vector<QDCffIndex> subrs_;  ///< By Font DICT.
    const QDCffIndex* glyphSubrs_ = nullptr;
    std::vector<uint16_t> glyphsByName_;  ///< Made when the first accented glyph is found. 0 where there is none.
    size_t bytesLeft_;
    // Of the glyph that is being read
    Bytes written_;
    std::vector<Number> numbers_;  ///< Those that no operator has taken yet.
    size_t stemCount_ = 0;
    std::optional<size_t> widthSize_;  ///< The bytes of the width at the start. Known once an operator has been read.
};

}  // namespace nimbrel
