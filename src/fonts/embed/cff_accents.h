// The parts of accented glyphs in a CFF program.
#pragma once

#include "fonts/embed/cff_program.h"

namespace nimbrel {

/// Finds the glyphs that consist of a base and an accent, which their charstrings name by codes of StandardEncoding.
class AccentedGlyphs {
public:
    explicit AccentedGlyphs(const QDCffParser& program);

    /// The two parts of a glyph; none for any other glyph, and without those that the program lacks.
    std::vector<uint16_t> QDCffFindSeac(size_t glyph);

private:
    enum class Outcome { Returned, Ended, Draws };

    Outcome run(ByteView charString, int depth);
    Outcome call(const QDCffIndex& subrs, int depth);

    const QDCffParser& program_;
    QDCffIndex subrs_;
    std::vector<uint16_t> glyphsByName_;  ///< Made when the first accented glyph is found. 0 where there is none.
    std::vector<int32_t> numbers_;
    int tokensLeft_ = 0;
};

}  // namespace nimbrel
