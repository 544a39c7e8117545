// How many components a colour has, read straight from a colour-space object.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// For a family's name or abbreviation. `space` is its array, which DeviceN and ICCBased need. 0 for an unknown family.
int32_t QDColorSpaceFamilyNumComps(QUAtom family, QabObj space);

/// For a name or an array; 0 for any other object. Fails for an unknown family.
int32_t QDColorSpaceNumComps(QabObj space);

/// What N of an ICC profile's stream says, or else the profile itself; 0 when neither makes sense.
int32_t profileComponentCount(QabObj profile);

/// The name of the device space with so many components; null if there is none.
QabObj deviceSpace(int32_t components);

/// The name, or the name that opens the array; 0 for any other object.
QUAtom colorSpaceFamily(QabObj space);

}  // namespace nimbrel
