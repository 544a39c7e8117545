/*
 * Counts colour components straight from colour-space objects. Families with a fixed count are
 * answered from a table, DeviceN by the length of its list, and ICCBased by the profile, whose N
 * is asked before its header. QDColorSpaceNumComps fails for a family it cannot place, while
 * QDColorSpaceFamilyNumComps answers 0.
 */
#include "document/resources/color_components.h"

#include "document/resources/resource_cache.h"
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
        // A bare name such as DeviceN or ICCBased ends up here too, and QDColorSpaceNumComps then
        // refuses it.
        default: return 0;
    }
}

/// For the spaces that profiles in PDF may have (ISO 32000-1, 8.6.5.5), by the signature in the header.
int32_t channelsOf(std::string_view signature) {
    if (signature == "GRAY") return 1;
    if (signature == "CMYK") return 4;
    return signature == "RGB " || signature == "Lab " ? 3 : 0;
}

struct ProfileHeader {
    int32_t components = 0;
};

std::shared_ptr<const ProfileHeader> readProfileHeader(QabObj profile) {
    constexpr size_t signaturePosition = 16, headerSize = 128;
    const Bytes header = readStream(profile, headerSize).value_or(Bytes{});
    // The result is a record with 0 and not null, because the cache does not remember null and
    // would read the short profile again on each call.
    if (header.size() < headerSize) return std::make_shared<const ProfileHeader>();
    return std::make_shared<const ProfileHeader>(channelsOf(asText(header).substr(signaturePosition, 4)));
}

}  // namespace

int32_t profileComponentCount(QabObj profile) {
    constexpr int32_t mostChannels = 15;
    const int32_t declared = getInt(profile, atom::N).value_or(0);
    // With N at 4 the stream is not touched. With N at 0 or 20 the header decides, and a signature
    // of "RGB " gives 3.
    if (declared > 0 && declared <= mostChannels) return declared;
    return QDResCacheAcquire<ProfileHeader>(profile, [&] { return readProfileHeader(profile); })->components;
}

QabObj deviceSpace(int32_t components) {
    switch (components) {
        case 1: return makeName(atom::DeviceGray);
        case 3: return makeName(atom::DeviceRGB);
        case 4: return makeName(atom::DeviceCMYK);
        default: return nullObj;
    }
}

QUAtom colorSpaceFamily(QabObj space) { return asName(isArray(space) ? at(space, 0) : space).value_or(0); }

int32_t QDColorSpaceFamilyNumComps(QUAtom family, QabObj space) {
    switch (family) {
        case atom::Indexed:
        case atom::I:
        case atom::Separation: return 1;
        // [/DeviceN [/Cyan /Magenta] ...] gives 2, and an element that is no array counts as one
        // colorant.
        case atom::DeviceN: return isArray(at(space, 1)) ? int32_t(lengthOf(at(space, 1))) : 1;
        case atom::ICCBased: return profileComponentCount(at(space, 1));
        default: return fixedComponentCount(family);
    }
}

int32_t QDColorSpaceNumComps(QabObj space) {
    if (!isName(space) && !isArray(space)) return 0;
    const QUAtom family = colorSpaceFamily(space);
    const int32_t count = isArray(space) ? QDColorSpaceFamilyNumComps(family, space) : fixedComponentCount(family);
    // An empty DeviceN list, or a profile that tells nothing, passes with 0, so callers must be
    // ready for that count.
    require(count != 0 || (isArray(space) && (family == atom::DeviceN || family == atom::ICCBased)),
            error::BadColorSpace);
    return count;
}

}  // namespace nimbrel
