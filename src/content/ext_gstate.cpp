/*
 * Moves the entries of a parameter dictionary into the graphics state. Alphas and the blend mode
 * are set directly, while the transfer function, soft mask and the like wait in the pending part
 * until the state is synced. An entry that is absent leaves the earlier value alone, so several
 * dictionaries add up.
 */
#include "content/ext_gstate.h"

#include <nimbrel/document.h>

#include "features/metadata/document_xmp.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

void readAlpha(QabObj dict, QUAtom key, float& alpha) {
    if (const auto value = getNumber(dict, key)) alpha = std::clamp(*value, 0.0f, 1.0f);
}

void applyPaintEntries(QDContentGState& state, QabObj dict) {
    readAlpha(dict, atom::CA, state.strokeAlpha);
    readAlpha(dict, atom::ca, state.fillAlpha);
    if (has(dict, atom::BM)) state.blendMode = QDGetBlendModeName(get(dict, atom::BM));
    // Must follow BM, since the darkening that stands for overprint overrides the dictionary's own
    // mode.
    if (QDExtGStateSimulatesOverprint(dict)) state.blendMode = atom::Darken;

    PendingExtGState& pending = state.pending;
    if (const QabObj transfer = get(dict, atom::TR2, atom::TR); !isNull(transfer)) pending.transfer = transfer;
    if (const auto value = getBool(dict, atom::AIS)) pending.alphaIsShape = value;
    if (const auto value = getBool(dict, atom::SA)) pending.strokeAdjust = value;
    if (const auto value = getNumber(dict, atom::SM)) pending.smoothness = value;
}

}  // namespace

QUAtom QDGetBlendModeName(QabObj value) { return asName(isArray(value) ? at(value, 0) : value).value_or(atom::Normal); }

BlendMode QDBlendModeIndex(QUAtom name) {
    // The position in this list is the enum value, so both must keep the same order: Multiply is
    // found at 1 and becomes BlendMode(1).
    static constexpr QUAtom modes[] = {atom::Normal,    atom::Multiply,   atom::Screen,     atom::Overlay,
                                       atom::Darken,    atom::Lighten,    atom::ColorDodge, atom::ColorBurn,
                                       atom::HardLight, atom::SoftLight,  atom::Difference, atom::Exclusion,
                                       atom::Hue,       atom::Saturation, atom::Color,      atom::Luminosity};
    const auto found = std::ranges::find(modes, name);
    return found == std::end(modes) ? BlendMode::Normal : BlendMode(found - modes);
}

bool QDExtGStateSimulatesOverprint(QabObj dict) {
    // A missing entry compares unequal, so all three must be present. The document is asked last,
    // only for dictionaries that pass.
    return getBool(dict, atom::OP) == true && getBool(dict, "op"_atom) == true && getInt(dict, "OPM"_atom) == 1 &&
           claimsPdfX(QDDocFromQabDoc(QabObjGetDoc(dict)));
}

void applyExtGState(QDContentGState& state, QabObj dict) {
    // An uncoloured glyph or pattern ignores the paint entries, but a soft mask still applies.
    if (!state.glyphNoColor) applyPaintEntries(state, dict);
    // The CTM is kept with the mask, so that later changes to it do not move the mask.
    if (const QabObj mask = get(dict, atom::SMask); !isNull(mask)) state.pending.softMask = {mask, state.ctmReal};
    state.dirty |= dirty::ExtGState;
}

}  // namespace nimbrel
