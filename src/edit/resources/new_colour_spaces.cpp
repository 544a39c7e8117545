// Colour spaces that hosts make from their parameters.
#include <algorithm>

#include "edit/resources/colour_space.h"
#include "objects/access.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// An object that can be stored in the scratch document: a name as it is, anything else as a copy if it is not there
/// yet.
QabObj inScratch(QabObj object) {
    const QabDoc scratch = QDEScratchDocGet();
    // A name belongs to no document, so it has no owner and passes through unchanged.
    const QabDoc owner = QabObjGetDocOrNull(object);
    // A direct object is copied even when it is in the scratch document already, for only an
    // indirect one can be referred to from several places.
    if (!owner || (owner == scratch && QabObjIsIndirect(object))) return object;
    return QabObjCopy(object, scratch, /*deep=*/true);
}

/// The null object for a space that is left out.
QabObj objectOf(QDEColorSpace space) {
    const auto* record = checkedOrNull<QDEColorSpaceRec>(space);
    return record ? inScratch(record->object) : nullObj;
}

QabObj numbers(std::span<const float> values) { return makeNumbers(QDEScratchDocGet(), values); }

/// Null for a black point of zeros, which is the default.
QabObj blackPoint(std::span<const float> point) {
    const bool isDefault = std::ranges::all_of(point, [](float value) { return value == 0; });
    // In a PDF dictionary a null value counts as an absent entry. A point of 0, 0, 0 is thus left
    // out, while 0, 0, 0.1 is written.
    return isDefault ? nullObj : numbers(point);
}

QabObj calGrayDict(const QDECalGrayParams& params) {
    return makeDict(QDEScratchDocGet(), {{atom::WhitePoint, numbers(params.whitePoint)},
                                         {atom::BlackPoint, blackPoint(params.blackPoint)},
                                         {atom::Gamma, makeReal(params.gamma)}});
}

// Gamma is an array here, with a number for each component, whereas CalGray has a single number.
QabObj calRGBDict(const QDECalRGBParams& params) {
    return makeDict(QDEScratchDocGet(), {{atom::WhitePoint, numbers(params.whitePoint)},
                                         {atom::BlackPoint, blackPoint(params.blackPoint)},
                                         {atom::Gamma, numbers(params.gamma)},
                                         {atom::Matrix, numbers(params.matrix)}});
}

QabObj labDict(const QDELabParams& params) {
    return makeDict(QDEScratchDocGet(), {{atom::WhitePoint, numbers(params.whitePoint)},
                                         {atom::BlackPoint, blackPoint(params.blackPoint)},
                                         {atom::Range, numbers(params.range)}});
}

QabObj profileStream(const QDEICCBasedParams& params) {
    const QabDoc scratch = QDEScratchDocGet();
    const QabObj dict = makeDict(scratch, {{atom::N, makeInt(params.components)},
                                           {atom::Filter, makeName(atom::FlateDecode)},
                                           {atom::Alternate, objectOf(params.alternate)}});
    // The profile comes in as plain bytes and is encoded with the filter named in `dict` while the
    // stream is made. It is indirect because PDF allows streams only as indirect objects.
    return QabNewStream(scratch, /*indirect=*/true, params.profile, 0, /*encode=*/true, dict, nullObj, -1);
}

QabObj lookupStream(const QDEIndexedParams& params) {
    const QabDoc scratch = QDEScratchDocGet();
    // A null table is accepted only when its length is zero; otherwise the stream would be read
    // from nowhere.
    require(params.lookup != nullptr || params.lookupLength == 0);
    return makeStream(scratch, {params.lookup, params.lookupLength},
                      makeDict(scratch, {{atom::Filter, makeName(atom::FlateDecode)}}));
}

QabObj colorantNames(const QDEDeviceNParams& params) {
    const QabObj names = makeArray(QDEScratchDocGet());
    // The count is unsigned but hostArray is given a signed one. Without the limit, 3000000000
    // would turn into -1294967296; with it, the count becomes 2147483647.
    for (const QUAtom name : hostArray(params.names, int32_t(std::min<uint32_t>(params.nameCount, INT32_MAX))))
        append(names, makeName(name));
    return names;
}

/// What follows the name of the family in the array of a space.
std::vector<QabObj> parametersOf(QUAtom family, const QDEColorSpaceParams& params) {
    // Only the member of `params` that belongs to the family is read, so the caller must have
    // filled in that one. The name has to be in full, and the order of each list is the order in
    // which PDF expects the elements.
    switch (family) {
        case atom::CalGray: return {calGrayDict(*params.calGray)};

        case atom::CalRGB: return {calRGBDict(*params.calRGB)};

        case atom::Lab: return {labDict(*params.lab)};

        case atom::ICCBased: return {profileStream(*params.iccBased)};

        case atom::Indexed: {
            const auto& indexed = *params.indexed;
            // `hival` is the highest index, not the number of colours: a table of 256 colours has
            // 255. With an RGB base, such a table takes 256 * 3 = 768 bytes; the length is not
            // compared with this here.
            return {objectOf(indexed.base), makeInt(indexed.hival), lookupStream(indexed)};
        }

        case atom::Separation: {
            const auto& separation = *params.separation;
            // A Separation space has a single colorant name where DeviceN has an array of them;
            // the alternate space and the tint transform follow in both.
            return {makeName(separation.name), objectOf(separation.alternate), inScratch(separation.tintTransform)};
        }

        case atom::DeviceN: {
            const auto& deviceN = *params.deviceN;
            return {colorantNames(deviceN), objectOf(deviceN.alternate), inScratch(deviceN.tintTransform)};
        }

        case atom::Pattern: {
            const QabObj base = objectOf(params.pattern->base);
            // A base is needed only for patterns that are painted in a colour given apart from
            // them. Without one the list is empty, so that no null ends up as second element of
            // the array.
            return isNull(base) ? std::vector<QabObj>{} : std::vector{base};
        }

        // For any other family the array holds just the name.
        default: return {};
    }
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDEColorSpace QDEColorSpaceCreate(QUAtom family, const QDEColorSpaceParams* params) {
    return guarded([&] {
        // An abbreviation has to be expanded first, because isDeviceFamily and the cases of
        // parametersOf know only full names.
        family = fullFamilyName(family);
        const bool hasParameters = params && params->calGray;  // Any member of the union tells.
        // These spaces are complete as a bare name, so parameters that come with a device family
        // are ignored. Pattern takes this way only when it has none.
        if (isDeviceFamily(family) || (family == atom::Pattern && !hasParameters))
            return colorSpaceOf(makeName(family));
        require(hasParameters);
        // It has to come before the array: the scratch objects made from here on, such as the
        // array, its streams and its copies, are gathered in one bundle and so live and go
        // together.
        const NewBundle made;
        const QabObj space = QabNewArray(QDEScratchDocGet(), /*indirect=*/true, 0);
        append(space, makeName(family));
        for (const QabObj parameter : parametersOf(family, *params)) append(space, parameter);
        return colorSpaceOf(space);
    });
}
