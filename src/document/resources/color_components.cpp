#include "document/resources/color_components.h"

#include "objects/access.h"
#include "support/atoms.h"
#include "support/error.h"

namespace nimbrel {
namespace {

/// For the families that need no parameters to tell; 0 for the others.
int32_t fixedComponentCount(QUAtom family) {
    switch (family) {
        case atom::CalGray:
        case atom::DeviceGray:
        case atom::G: return 1;
        case atom::CalRGB:
        case atom::DeviceRGB:
        case atom::Lab:
        case atom::RGB: return 3;
        case atom::DeviceCMYK:
        case atom::CMYK: return 4;
        default: return 0;
    }
}

}  // namespace

QUAtom colorSpaceFamily(QabObj space) { return asName(isArray(space) ? at(space, 0) : space).value_or(0); }

int32_t QDColorSpaceFamilyNumComps(QUAtom family, QabObj space) {
    switch (family) {
        case atom::Indexed:
        case atom::I:
        case atom::Separation: return 1;
        case atom::DeviceN: return isArray(at(space, 1)) ? int32_t(lengthOf(at(space, 1))) : 1;
        case atom::ICCBased: return getInt(at(space, 1), atom::N).value_or(0);
        default: return fixedComponentCount(family);
    }
}

int32_t QDColorSpaceNumComps(QabObj space) {
    if (!isName(space) && !isArray(space)) return 0;
    const QUAtom family = colorSpaceFamily(space);
    const int32_t count = isArray(space) ? QDColorSpaceFamilyNumComps(family, space) : fixedComponentCount(family);
    require(count != 0 || (isArray(space) && (family == atom::DeviceN || family == atom::ICCBased)),
            error::BadColorSpace);
    return count;
}

}  // namespace nimbrel
