#include "render/postscript/native_shading.h"

#include "colour/colour_space.h"
#include "colour/shadings/shading.h"
#include "render/postscript/translation.h"
#include "support/error.h"
#include "support/work_budget.h"

namespace nimbrel {
namespace {

std::string_view wordFor(bool flag) { return flag ? "true" : "false"; }

void YRipPSWriteBoolArray(PostScriptWriter& out, QabObj array) {
    out.print(" [");
    for (const QabObj element : elementsOf(array)) out.print(wordFor(asBool(element).value_or(false)), ' ');
    out.print("]\n");
}

void writeMesh(PostScriptWriter& out, QabObj shading, ShadingType type) {
    for (const QUAtom key : {"BitsPerCoordinate"_atom, atom::BitsPerComponent}) writeInteger(out, shading, key);
    writeInteger(out, shading, type == ShadingType::Lattice ? "VerticesPerRow"_atom : "BitsPerFlag"_atom);
    writeNumbersIfGiven(out, shading, atom::Decode);
    out.print("/DataSource");
    YRipPSWriteReusableData(out, shading);
}

void writeEntriesOfType(PostScriptWriter& out, QabObj shading, ShadingType type) {
    switch (type) {
        case ShadingType::Function:
            writeNumbersIfGiven(out, shading, atom::Domain, 4);
            return writeNumbersIfGiven(out, shading, atom::Matrix, 6);
        case ShadingType::Axial:
        case ShadingType::Radial:
            YRipPSWriteNumArray(out, shading, atom::Coords, type == ShadingType::Axial ? 4 : 6);
            writeNumbersIfGiven(out, shading, atom::Domain, 2);
            if (const QabObj extend = get(shading, atom::Extend); lengthOf(extend) == 2) {
                out.print("/Extend");
                YRipPSWriteBoolArray(out, extend);
            }
            return;
        case ShadingType::FreeForm:
        case ShadingType::Lattice:
        case ShadingType::Coons:
        case ShadingType::Tensor: return writeMesh(out, shading, type);
    }
    fail(error::BadShading);
}

void writeDictionary(PostScriptWriter& out, const YRipShading& shading) {
    const QabObj dict = shading.dict;
    out.print("<< /ShadingType ", static_cast<int32_t>(shading.shadingType), "\n/ColorSpace ");
    YRipPSWriteColorSpace(out, get(dict, atom::ColorSpace), shading.colorSpace);
    writeNumbersIfGiven(out, dict, atom::BBox, 4);
    writeNumbersIfGiven(out, dict, "Background"_atom, static_cast<size_t>(QCColorSpaceGetNumComps(shading.colorSpace)));
    if (const auto antialias = getBool(dict, "AntiAlias"_atom)) out.print("/AntiAlias ", wordFor(*antialias), '\n');
    if (const QabObj function = get(dict, "Function"_atom); !isNull(function)) {
        out.print("/Function\n");
        YRipPSWriteFunction(out, function);
    }
    writeEntriesOfType(out, dict, shading.shadingType);
    out.print(">>\n");
}

}  // namespace

std::optional<NativeShading> YRipPSWriteShading(const YRipShading& shading) {
    NativeShading native;
    const WorkBudget unlimited(INT64_MAX);  // A bound loses nothing here: the shading is drawn instead.
    const QUErrorCode code = attempt([&] {
        // Functions that do not fit their shading would stop the printer.
        require(std::ranges::all_of(shading.functions, [](const auto& function) { return function != nullptr; }));
        PostScriptWriter out([&](std::string_view text) { native.text += text; });
        writeDictionary(out, shading);
        out.flush();
    });
    if (code) return std::nullopt;
    native.isMesh = shading.shadingType >= ShadingType::FreeForm;
    native.holdsProgramData = native.text.find("currentfile") != std::string::npos;
    return native;
}

void YRipPSShfill(PostScriptWriter& out, const NativeShading& shading, const YRipMatrix& matrix) {
    YRipPSGSave(out);
    YRipPSConcat(out, matrix);
    out.print(shading.text, "0.02 setsmoothness\nshfill\n");
    YRipPSGRestore(out);
}

void YRipPSSetShadingPattern(PostScriptWriter& out, const NativeShading& shading, const YRipMatrix& matrix) {
    out.print("<</PatternType 2\n/Shading ", shading.text, ">>\n");
    YRipPSGSave(out);
    YRipPSConcat(out, matrix);
    out.print("matrix makepattern\n");
    YRipPSGRestore(out);
    if (shading.isMesh) out.print("dup /Shading get /DataSource get resetfile\n");
    out.print("setpattern\n0.02 setsmoothness\n");
}

}  // namespace nimbrel
