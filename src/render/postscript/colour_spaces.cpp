/*
 * Writes a colour space object as the PostScript array that describes the same space.
 * YRipPSWriteColorSpace reads the family name, prints device families outright and passes the
 * others to a writer of their own. Writers of spaces built on another space call back into it with
 * one more level of nesting. The object and its parsed record go down together, so each call must
 * get the two halves of the same space. A malformed space fails with BadColorSpace, possibly after
 * the start of its array has been written.
 */
#include <algorithm>
#include <cmath>

#include "colour/colour_space.h"
#include "render/postscript/translation.h"
#include "support/error.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

/// A string literal with any bytes.
void writeString(PostScriptWriter& out, std::string_view text) {
    out.print('(');
    for (const char character : text) {
        // Plain char may be signed, and shifting a negative value would spoil the digits.
        // Brackets, backslashes and bytes outside printable ASCII become three octal digits, so
        // 0xE9 is printed as \351.
        const auto byte = static_cast<unsigned char>(character);
        const bool isPlain = byte >= ' ' && byte <= '~' && byte != '(' && byte != ')' && byte != '\\';
        if (isPlain)
            out.print(character);
        else
            out.print('\\', byte >> 6, byte >> 3 & 7, byte & 7);
    }
    out.print(") ");
}

void writeColorant(PostScriptWriter& out, QabObj name) {
    require(isName(name), error::BadColorSpace);
    writeString(out, atomName(*asName(name)));
}

/// A procedure that raises a component to a power, by way of a table.
void YRipPSWriteGammaProc(PostScriptWriter& out, double gamma) {
    // There are 257 entries, because an input just below 1 is interpolated between entries 255 and
    // 256.
    constexpr int steps = 256;
    out.print("{{");
    for (int step = 0; step <= steps; ++step) {
        out.print(std::pow(double(step) / steps, gamma), ' ');
        if (step > 0 && step % 10 == 0) out.print('\n');
    }
    // Inputs from 1 up take entry 256, and those from 0 down take entry 0. The rest are
    // interpolated: 0.3 * 256 is 76.8, which gives entry 76 plus 0.8 of the step to entry 77.
    out.print(
        "}\n"
        "dup 3 -1 roll 0 1 3 copy 3 -1 roll exch ge\n"
        "{pop pop pop pop pop 256 get}\n"
        "{pop 3 copy pop le {pop pop pop pop 0 get}\n"
        "{exch dup 4 -1 roll exch sub 3 1 roll sub div 256 mul dup\n"
        "floor dup 3 1 roll sub exch cvi dup 1 add 4 -1 roll exch\n"
        "get 4 -1 roll 3 -1 roll get dup 4 1 roll sub mul add}\n"
        "ifelse} ifelse\n"
        "} bind\n");
}

void writeEntry(PostScriptWriter& out, std::string_view key, std::span<const float> numbers) {
    out.print('/', key, " [");
    for (const float number : numbers) out.print(number, ' ');
    out.print("]\n");
}

std::array<float, 3> whitePointOf(QabObj dict) {
    const auto point = asNumbers<3>(get(dict, atom::WhitePoint));
    require(point && (*point)[0] > 0 && (*point)[1] == 1 && (*point)[2] > 0, error::BadColorSpace);
    return *point;
}

void writeWhiteAndBlackPoint(PostScriptWriter& out, QabObj dict) {
    writeEntry(out, "WhitePoint", whitePointOf(dict));
    const auto point = asNumbers<3>(get(dict, "BlackPoint"_atom));
    // A black point with a negative part is left out instead of refused, and the printer then uses
    // its default of zeros.
    if (point && std::ranges::min(*point) >= 0) writeEntry(out, "BlackPoint", *point);
}

void YRipPSWriteCalGray(PostScriptWriter& out, QabObj dict) {
    out.print("[/CIEBasedA\n<<\n");
    if (const auto gamma = getNumber(dict, atom::Gamma)) {
        out.print("/DecodeA ");
        YRipPSWriteGammaProc(out, *gamma);
    }
    writeWhiteAndBlackPoint(out, dict);
    // The decoded gray scales the white point: with a white of 0.95 1 1.09, a decoded 0.5 gives
    // 0.475 0.5 0.545.
    writeEntry(out, "MatrixA", whitePointOf(dict));
    out.print(">>]\n");
}

void YRipPSWriteCalRGB(PostScriptWriter& out, QabObj dict) {
    out.print("[/CIEBasedABC\n<<\n");
    if (const auto gammas = asNumbers<3>(get(dict, atom::Gamma))) {
        out.print("/DecodeABC [");
        for (const float gamma : *gammas) YRipPSWriteGammaProc(out, gamma);
        out.print("]\n");
    }
    writeWhiteAndBlackPoint(out, dict);
    if (const auto matrix = asNumbers<9>(get(dict, atom::Matrix))) writeEntry(out, "MatrixABC", *matrix);
    out.print(">>]\n");
}

void YRipPSWriteLab(PostScriptWriter& out, QabObj dict) {
    const auto range = asNumbers<4>(get(dict, atom::Range)).value_or(std::array<float, 4>{-100, 100, -100, 100});
    require(range[0] <= range[1] && range[2] <= range[3], error::BadColorSpace);
    const auto [x, y, z] = whitePointOf(dict);
    out.print("[/CIEBasedABC\n<<\n");
    writeEntry(out, "RangeABC", std::array{0.0F, 100.0F, range[0], range[1], range[2], range[3]});
    // The first two steps turn L*, a* and b* into (L* + 16) / 116, plus a* / 500 for X and minus
    // b* / 200 for Z. DecodeLMN then cubes each, or follows a straight line below 6/29, where both
    // branches give 216/24389. L* = 50 with a* = b* = 0 gives 66/116, whose cube is a Y of about
    // 0.184.
    out.print(
        "/DecodeABC [ {16 add 116 div} bind {500 div} bind {200 div} bind]\n"
        "/MatrixABC [1 1 1 1 0 0 0 0 -1]\n"
        "/DecodeLMN [ { dup 6 29 div ge {dup dup mul mul} {4 29 div sub 108 841 div mul} ifelse } bind dup dup]\n"
        "/MatrixLMN [",
        x, " 0 0 0 ", y, " 0 0 0 ", z, "]\n");
    writeWhiteAndBlackPoint(out, dict);
    out.print(">>]\n");
}

// The profile itself is not sent. The alternate stands in only if it has as many components as the
// profile, since colours set later carry that many numbers; otherwise the count picks a device
// space, and 2, for one, fails.
void writeICCBased(PostScriptWriter& out, QabObj stream, const QCColorSpaceRec& parsed, int nesting) {
    const int32_t components = QCColorSpaceGetNumComps(&parsed);
    const QabObj alternate = get(stream, atom::Alternate);
    if (!isNull(alternate) && QCColorSpaceGetNumComps(parsed.iccAlternate) == components)
        return YRipPSWriteColorSpace(out, alternate, parsed.iccAlternate, nesting + 1);
    switch (components) {
        case 1: return out.print("[/DeviceGray]\n");
        case 3: return out.print("[/DeviceRGB]\n");
        case 4: return out.print("[/DeviceCMYK]\n");
        default: fail(error::BadColorSpace);
    }
}

void writeIndexed(PostScriptWriter& out, QabObj space, const QCColorSpaceRec& parsed, int nesting) {
    constexpr int32_t highestIndex = 4095;
    require(parsed.hival <= highestIndex, error::BadColorSpace);
    out.print("[/Indexed\n");
    YRipPSWriteColorSpace(out, at(space, 1), parsed.indexedBase, nesting + 1);
    // The highest index comes between the base space and the table. Only the opening mark of the
    // ASCII85 string is printed here.
    out.print(parsed.hival, " <~");
    writeAscii85(out, std::make_unique<MemoryStream>(parsed.lookup));
    out.print("]\n");
}

// Writes the end that Separation and DeviceN share: the alternate space, the tint function and the
// bracket that closes the array the caller opened.
void writeTint(PostScriptWriter& out, QabObj space, const QCColorSpaceRec& parsed, int nesting) {
    const QCColorSpaceRec* alternate = underlyingSpace(parsed);
    // This call also rejects a null alternate, so it has to come before the component count of the
    // alternate is taken.
    YRipPSWriteColorSpace(out, at(space, 2), alternate, nesting + 1);
    YRipPSWriteCalcFunction(out, at(space, 3), QCColorSpaceGetNumComps(&parsed), QCColorSpaceGetNumComps(alternate));
    out.print("]\n");
}

}  // namespace

void YRipPSWriteColorSpace(PostScriptWriter& out, QabObj space, const QCColorSpaceRec* parsed, int nesting) {
    // Bases and alternates can be nested, even in a loop, so the depth is capped.
    require(parsed && nesting < limit::colourNesting, error::BadColorSpace);
    // A space is either a bare name or an array that starts with one. Anything else becomes
    // QUAtomNull and ends at the DeviceN check below.
    const QUAtom family = asName(isArray(space) ? at(space, 0) : space).value_or(QUAtomNull);
    if (family == atom::DeviceGray || family == atom::G) return out.print("[/DeviceGray]\n");
    if (family == atom::DeviceRGB || family == atom::RGB) return out.print("[/DeviceRGB]\n");
    if (family == atom::DeviceCMYK || family == atom::CMYK) return out.print("[/DeviceCMYK]\n");
    if (family == atom::CalGray) return YRipPSWriteCalGray(out, at(space, 1));
    if (family == atom::CalRGB) return YRipPSWriteCalRGB(out, at(space, 1));
    if (family == atom::Lab) return YRipPSWriteLab(out, at(space, 1));
    if (family == atom::ICCBased) return writeICCBased(out, at(space, 1), *parsed, nesting);
    if (family == atom::Indexed || family == atom::I) return writeIndexed(out, space, *parsed, nesting);
    if (family == atom::Separation) {
        out.print("[/Separation ");
        writeColorant(out, at(space, 1));
        return writeTint(out, space, *parsed, nesting);
    }
    require(family == atom::DeviceN, error::BadColorSpace);
    out.print("[/DeviceN  [");
    for (const QabObj name : elementsOf(at(space, 1))) writeColorant(out, name);
    out.print("]\n");
    writeTint(out, space, *parsed, nesting);
}

}  // namespace nimbrel
