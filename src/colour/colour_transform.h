// Converting single colours from one space to another.
#pragma once

#include "colour/colour_space.h"

namespace nimbrel {

class QCSharedTransform;

/// Says how the colours of one space become those of another. A copy stays valid as long as the context.
struct QCColorTransform {
    enum class Kind : int32_t {
        DeviceFormulas = 0,
        Profile = 2,
    };

    const QCColorSpaceRec* source = nullptr;  ///< what is left after lookups, tints and substitutions
    const QCColorSpaceRec* dest = nullptr;
    const QCColorSpaceRec* requested = nullptr;  ///< the space of the colours that are handed in
    Kind kind = Kind::DeviceFormulas;

    /// Takes colours of `source`. Null unless the kind is Profile and the source has a usable profile.
    std::shared_ptr<const QCSharedTransform> shared;

    /// The destination has no usable profile: `shared` delivers sRGB, and the device formulas do the rest.
    bool throughRGB = false;

    /// The source has no usable profile: the device formulas take its colours to sRGB, and `shared` goes on from there.
    bool fromRGB = false;
};

/// Converts one colour. A null transform copies it. Never raises.
QCColorValue QCColorTransformApply(const QCColorTransform* transform, const QCColorValue& color);

/// Follows Indexed lookups and tint transforms: replaces `color` by its value in the space that is returned.
const QCColorSpaceRec* resolveSpecialSpaces(const QCColorSpaceRec* space, QCColorValue& color);

/// Makes a colour of `space` from the results of a function, limited to what the space allows.
QCColorValue colorFromFunctionOutputs(std::span<const QUFixed> outputs, const QCColorSpaceRec& space);

/// Lab colours, direct or from a lookup table, reach a device space by a fixed formula and need no profile.
bool takesLabFormula(const QCColorTransform& transform);

/// The device family whose formulas stand in for a space without a usable profile.
ColorFamily deviceFamilyFor(const QCColorSpaceRec& space);

}  // namespace nimbrel
