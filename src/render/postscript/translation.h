// Colour spaces and functions of a PDF file in the syntax of PostScript. Each of these raises when PostScript has no
// counterpart, or an entry that it needs is missing.
#pragma once

#include "objects/access.h"
#include "render/postscript/writer.h"

namespace nimbrel {

struct QCColorSpaceRec;

/// A key and its array of numbers: `count` of them, unless that is 0.
void YRipPSWriteNumArray(PostScriptWriter& out, QabObj dict, QUAtom key, size_t count = 0);
inline void writeNumbersIfGiven(PostScriptWriter& out, QabObj dict, QUAtom key, size_t count = 0) {
    if (has(dict, key)) YRipPSWriteNumArray(out, dict, key, count);
}
/// A key and its number of bits: up to `most`, and one that PostScript knows. Returns it.
int32_t writeBitCount(PostScriptWriter& out, QabObj dict, QUAtom key, int32_t most);

/// Data that PostScript reads from the program text and keeps.
void YRipPSWriteReusableData(PostScriptWriter& out, StreamPtr data);

/// A function of any type but a calculator function, which shadings cannot use. It will be asked for the values
/// between each pair of `inputs`.
void YRipPSWriteFunction(PostScriptWriter& out, QabObj function, std::span<const float> inputs, size_t outputs,
                         int nesting = 0);
/// A calculator function as a procedure, which holds nothing but what such a function may. It works on the printer's
/// own operand stack, so it must take and leave the right number of values.
void YRipPSWriteCalcFunction(PostScriptWriter& out, QabObj function, int32_t inputs, int32_t outputs);

/// `parsed` is the record of the same space.
void YRipPSWriteColorSpace(PostScriptWriter& out, QabObj space, const QCColorSpaceRec* parsed, int nesting = 0);

}  // namespace nimbrel
