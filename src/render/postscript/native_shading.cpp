/*
 * Translates a shading dictionary into PostScript text and writes the operators that paint with
 * it. YRipPSWriteShading collects the text in a string through a writer of its own, and a failed
 * check in the helpers ends the translation without a result. Entries common to the shading types
 * come first, then those of the type at hand. The finished text goes into the program through
 * YRipPSShfill, which paints at once, or YRipPSSetShadingPattern, which makes it the current
 * colour.
 */
#include "render/postscript/native_shading.h"

#include "colour/colour_space.h"
#include "colour/shadings/shading.h"
#include "colour/shadings/shading_painter.h"
#include "render/postscript/translation.h"
#include "support/call_bounds.h"
#include "support/error.h"

namespace nimbrel {
namespace {

std::string_view wordFor(bool flag) { return flag ? "true" : "false"; }

void YRipPSWriteBoolArray(PostScriptWriter& out, QabObj array) {
    out.print(" [");
    // An element that is no boolean counts as false, so the array keeps its length.
    for (const QabObj element : elementsOf(array)) out.print(wordFor(asBool(element).value_or(false)), ' ');
    out.print("]\n");
}

void writeMesh(PostScriptWriter& out, const YRipShading& shading) {
    constexpr int32_t fewestFlagBits = 2, mostFlagBits = 8, fewestVertices = 2;
    const QabObj dict = shading.dict;
    require(shading.renderData && shading.renderData->isSound, error::BadShading);
    writeBitCount(out, dict, "BitsPerCoordinate"_atom, 32);
    writeBitCount(out, dict, atom::BitsPerComponent, 16);
    if (shading.shadingType == ShadingType::Lattice) {
        require(shading.verticesPerRow >= fewestVertices, error::BadShading);
        out.print("/VerticesPerRow ", shading.verticesPerRow, '\n');
    } else {
        // The other meshes join their pieces by edge flags, which go up to 3 for patches and so
        // need two bits. A lattice has rows instead.
        require(writeBitCount(out, dict, "BitsPerFlag"_atom, mostFlagBits) >= fewestFlagBits, error::BadShading);
    }
    // With a function, a vertex carries one parameter in place of a colour. Decode then has 4 + 2
    // = 6 numbers, against 10 for three components without a function.
    const size_t values = shading.functions.empty() ? size_t(QCColorSpaceGetNumComps(shading.colorSpace)) : 1;
    YRipPSWriteNumArray(out, dict, atom::Decode, 4 + 2 * values);
    out.print("/DataSource");
    YRipPSWriteReusableData(out, openStream(dict));
}

void writeEntriesOfType(PostScriptWriter& out, const YRipShading& shading) {
    const QabObj dict = shading.dict;
    const bool isRadial = shading.shadingType == ShadingType::Radial;
    switch (shading.shadingType) {
        case ShadingType::Function:
            require(shading.domain[0] < shading.domain[1] && shading.domain[2] < shading.domain[3] &&
                        isInvertible(shading.matrix),
                    error::BadShading);
            writeNumbersIfGiven(out, dict, atom::Domain, 4);
            return writeNumbersIfGiven(out, dict, atom::Matrix, 6);
        case ShadingType::Axial:
        case ShadingType::Radial:
            YRipPSWriteNumArray(out, dict, atom::Coords, isRadial ? 6 : 4);
            // Coords holds x0 y0 r0 x1 y1 r1, so 2 and 5 are the radii.
            require(!isRadial || std::min(shading.coords[2], shading.coords[5]) >= 0, error::BadShading);
            writeNumbersIfGiven(out, dict, atom::Domain, 2);
            // An array of another length is left out, and PostScript then extends neither end.
            if (const QabObj extend = get(dict, atom::Extend); lengthOf(extend) == 2) {
                out.print("/Extend");
                YRipPSWriteBoolArray(out, extend);
            }
            return;
        case ShadingType::FreeForm:
        case ShadingType::Lattice:
        case ShadingType::Coons:
        case ShadingType::Tensor: return writeMesh(out, shading);
    }
    fail(error::BadShading);
}

/// The values that the shading asks its function for.
std::vector<float> inputsOf(const YRipShading& shading) {
    // A function-based shading asks for x and y, which takes two ranges of two numbers. Axial and
    // radial ones ask for a single parameter.
    if (shading.shadingType < ShadingType::FreeForm)
        return {shading.domain.begin(),
                shading.domain.begin() + (shading.shadingType == ShadingType::Function ? 4 : 2)};
    // Decode starts with the ranges of x and y, and the pair behind them bounds the parameter.
    constexpr size_t firstColor = 4;
    require(shading.decode.size() == firstColor + 2, error::BadShading);
    return {shading.decode.begin() + firstColor, shading.decode.end()};
}

void writeDictionary(PostScriptWriter& out, const YRipShading& shading) {
    const QabObj dict = shading.dict;
    const auto components = size_t(QCColorSpaceGetNumComps(shading.colorSpace));
    out.print("<< /ShadingType ", static_cast<int32_t>(shading.shadingType), "\n/ColorSpace ");
    YRipPSWriteColorSpace(out, get(dict, atom::ColorSpace), shading.colorSpace);
    writeNumbersIfGiven(out, dict, atom::BBox, 4);
    writeNumbersIfGiven(out, dict, "Background"_atom, components);
    if (const auto antialias = getBool(dict, "AntiAlias"_atom)) out.print("/AntiAlias ", wordFor(*antialias), '\n');
    if (const QabObj function = get(dict, "Function"_atom); !isNull(function)) {
        // Values between two palette indices stand for no colour, so a function cannot feed an
        // indexed space.
        require(!QCColorSpaceIsIndexed(shading.colorSpace), error::BadShading);
        out.print("/Function\n");
        YRipPSWriteFunction(out, function, inputsOf(shading), components);
    }
    writeEntriesOfType(out, shading);
    out.print(">>\n");
}

}  // namespace

std::optional<NativeShading> YRipPSWriteShading(const YRipShading& shading) {
    NativeShading native;
    constexpr size_t longestText = size_t(64) << 20;
    const LossWatch toldToNobody;  // A shading that needs more is drawn instead.
    const QUErrorCode code = attempt([&] {
        // Functions that do not fit their shading would stop the printer.
        require(std::ranges::all_of(shading.functions, [](const auto& function) { return function != nullptr; }));
        // Functions that share their parts are written out in full, so they can grow with every level.
        PostScriptWriter out([&](std::string_view text) {
            // Throwing from the callback ends the translation early, before the string passes 64
            // MiB.
            require(native.text.size() + text.size() <= longestText, error::TooComplex);
            native.text += text;
        });
        writeDictionary(out, shading);
        // Has to happen inside the attempt: it hands over the remaining text, which may still
        // exceed the limit, and the search below needs the text complete.
        out.flush();
    });
    if (code) return std::nullopt;
    native.isMesh = shading.shadingType >= ShadingType::FreeForm;
    native.holdsProgramData = native.text.find("currentfile") != std::string::npos;
    return native;
}

void YRipPSShfill(PostScriptWriter& out, const NativeShading& shading, const FloatMatrix& matrix) {
    YRipPSGSave(out);
    YRipPSConcat(out, matrix);
    // The dictionary waits on the operand stack while setsmoothness takes its own number, and
    // shfill then consumes it.
    out.print(shading.text, "0.02 setsmoothness\nshfill\n");
    YRipPSGRestore(out);
}

void YRipPSSetShadingPattern(PostScriptWriter& out, const NativeShading& shading, const FloatMatrix& matrix) {
    out.print("<</PatternType 2\n/Shading ", shading.text, ">>\n");
    // makepattern binds the pattern to the matrix current at that moment. The pattern stays on the
    // operand stack through the grestore, whereas a colour set before it would be lost.
    YRipPSGSave(out);
    YRipPSConcat(out, matrix);
    out.print("matrix makepattern\n");
    YRipPSGRestore(out);
    if (shading.isMesh) out.print("dup /Shading get /DataSource get resetfile\n");
    out.print("setpattern\n0.02 setsmoothness\n");
}

}  // namespace nimbrel
