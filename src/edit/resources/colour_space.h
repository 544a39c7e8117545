// Colour spaces, and what a colour holds beside its components.
#pragma once

#include <nimbrel/content_colour.h>

#include <vector>

#include "edit/wrapper.h"

/// Stands for a colour-space name or array.
struct QDEColorSpaceRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeColorSpace;
    explicit QDEColorSpaceRec(QabObj object);

    /// The name of the family in full, also where the object abbreviates it; 0 when the object is no colour space.
    QUAtom family = 0;
};

struct QDEPatternRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypePattern;
    explicit QDEPatternRec(QabObj object) : Wrapper(kind, object) {}
};

/// The components of a colour that has more than eight, or whose space is DeviceN. It never changes.
struct QDEDeviceNColorsRec final : QDEObjectRec {
    static constexpr QDEType kind = QDETypeDeviceNColors;
    explicit QDEDeviceNColorsRec(std::vector<QUFixed> values) : QDEObjectRec(kind), values(std::move(values)) {}

    const std::vector<QUFixed> values;
};

namespace nimbrel {

/// The full name of a family that inline images may abbreviate; any other name as it is.
QUAtom fullFamilyName(QUAtom name);

/// Whether a name is a whole colour space by itself: DeviceGray, DeviceRGB or DeviceCMYK, in full.
bool isDeviceFamily(QUAtom name);

/// The shared colour space of a name or an array.
Ref<QDEColorSpaceRec> colorSpaceOf(QabObj object);
/// The shared colour space of DeviceGray, DeviceRGB, DeviceCMYK or Pattern, which may be abbreviated; fails for any
/// other.
Ref<QDEColorSpaceRec> QDEColorSpaceFromFamily(QUAtom family);
/// The device space with that many components, or null.
Ref<QDEColorSpaceRec> deviceSpaceWith(int32_t components);

/// How many components a colour of that space has: for a Pattern space, those that the pattern is painted in, of which
/// a null pattern counts as having one. Fails for what is no colour space.
int32_t componentCount(QabObj space, QabObj pattern = {});

/// The same for the operators that set a colour. They take one number for a damaged space, as a draw does.
int32_t operandCount(QabObj space, QabObj pattern = {});

}  // namespace nimbrel
