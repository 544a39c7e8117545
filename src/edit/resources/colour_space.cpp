/*
 * Wraps colour spaces, patterns and DeviceN colours for hosts, and answers what a space's family,
 * components and lookup table are. Names pass through fullFamilyName before a wrapper is looked
 * up, so short and full spellings meet in one record. Component counts follow a Pattern space down
 * to its base with a limit on depth. The Indexed queries read the array behind the record: the
 * base at 1, the highest index at 2 and the lookup data at 3.
 */
#include "edit/resources/colour_space.h"

#include <algorithm>

#include "colour/colour_value.h"
#include "document/resources/color_components.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "support/limits.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

constexpr int32_t maxIndex = 255;

/// An Indexed space with all names in full.
QabObj QDEColorSpaceExpandInline(QabObj space) {
    // The changes go into a copy, so the array in the document stays as it was written.
    const QabObj expanded = directCopyOf(space);
    QabArrayPut(expanded, 0, makeName(atom::Indexed));
    // A base that is itself an array has no name to expand and stays as it is.
    if (const auto base = asName(at(space, 1))) QabArrayPut(expanded, 1, makeName(fullFamilyName(*base)));
    return expanded;
}

int32_t countComponents(QabObj space, QabObj pattern, int depth);

// Counts the operands besides the pattern's name. With no pattern given, an array counts its base,
// so Pattern over DeviceRGB gives 3, and the bare name gives 1. A pattern that is not uncoloured
// brings its own colours and needs 0.
int32_t patternComponents(QabObj space, QabObj pattern, int depth) {
    constexpr int uncolored = 2;
    if (isNull(pattern)) return isArray(space) ? countComponents(at(space, 1), nullObj, depth) : 1;
    if (getInt(pattern, atom::PaintType) != uncolored) return 0;
    constexpr int withoutBase = 3;
    return isArray(space) ? countComponents(at(space, 1), nullObj, depth) : withoutBase;
}

/// A space may be the base of itself in a damaged file.
int32_t countComponents(QabObj space, QabObj pattern, int depth) {
    // Each Pattern level adds one to the depth, so a space that leads back to itself ends in an
    // error and not in endless recursion.
    require(depth < limit::colourNesting, error::TooComplex);
    const QUAtom family = fullFamilyName(colorSpaceFamily(space));
    if (family == atom::Pattern) return patternComponents(space, pattern, depth + 1);
    const int32_t count = QDColorSpaceFamilyNumComps(family, space);
    // The 0 of a coloured pattern has returned above; for other families a count of 0 means that
    // the space is unknown.
    require(count > 0 && count <= maxColorComponents, error::UnknownColorSpace);
    return count;
}

const QDEColorSpaceRec& indexedSpace(QDEColorSpace space) {
    const auto& record = checked<QDEColorSpaceRec>(space);
    require(record.family == atom::Indexed, error::WrongContentObject);
    return record;
}

// The index is held to one byte: 300 becomes 255, a negative value 0, and so does an entry that is
// no integer.
int32_t highestIndex(const QDEColorSpaceRec& indexed) {
    return std::clamp(asInt(at(indexed.object, 2)).value_or(0), 0, maxIndex);
}

int32_t baseComponents(const QDEColorSpaceRec& space) {
    const QabObj base = at(space.object, 1);
    const QUAtom family = fullFamilyName(colorSpaceFamily(base));
    // This has to come before the count, which would accept a bare Pattern as base and give 1.
    require(family != 0 && family != atom::Pattern && family != atom::Indexed, error::BadColorSpaceValue);
    return componentCount(base);
}

}  // namespace

// The short names are those that inline images may use. Other names come back unchanged, and so
// does 0, which stands for no family.
QUAtom fullFamilyName(QUAtom name) {
    switch (name) {
        case atom::G: return atom::DeviceGray;
        case atom::RGB: return atom::DeviceRGB;
        case atom::CMYK: return atom::DeviceCMYK;
        case atom::I: return atom::Indexed;
        default: return name;
    }
}

bool isDeviceFamily(QUAtom name) {
    return name == atom::DeviceGray || name == atom::DeviceRGB || name == atom::DeviceCMYK;
}

int32_t componentCount(QabObj space, QabObj pattern) { return countComponents(space, pattern, 0); }

int32_t operandCount(QabObj space, QabObj pattern) {
    return valueOr(1, [&] { return componentCount(space, pattern); });
}

Ref<QDEColorSpaceRec> colorSpaceOf(QabObj object) {
    // Every way to write a device space gives the same one.
    if (const auto name = asName(object)) object = makeName(fullFamilyName(*name));
    return QDEWrapperCacheLookup<QDEColorSpaceRec>(object);
}

// Takes Pattern besides the device families, as neither needs more than a name.
Ref<QDEColorSpaceRec> QDEColorSpaceFromFamily(QUAtom family) {
    const QUAtom name = fullFamilyName(family);
    require(isDeviceFamily(name) || name == atom::Pattern);
    return colorSpaceOf(makeName(name));
}

// Null when no device space has that many components.
Ref<QDEColorSpaceRec> deviceSpaceWith(int32_t components) {
    const QabObj space = deviceSpace(components);
    return isNull(space) ? nullptr : colorSpaceOf(space);
}

}  // namespace nimbrel

using namespace nimbrel;

QDEColorSpaceRec::QDEColorSpaceRec(QabObj object)
    : Wrapper(kind, object), family(fullFamilyName(colorSpaceFamily(object))) {
    if (!isArray(object) || !isName(at(object, 0), atom::I)) return;
    this->object = QDEColorSpaceExpandInline(object);
    bundle = ownBundle(this->object);
}

QDEColorSpace QDEColorSpaceCreateFromQabObj(const QabObj* object) {
    return guarded([&] {
        require(object != nullptr);
        return colorSpaceOf(*object);
    });
}

// Narrower than QDEColorSpaceFromFamily, since Pattern is refused here. The short device names are
// accepted.
QDEColorSpace QDEColorSpaceCreateFromName(QUAtom name) {
    return guarded([&] {
        require(isDeviceFamily(fullFamilyName(name)));
        return QDEColorSpaceFromFamily(name);
    });
}

void QDEColorSpaceGetQabObj(QDEColorSpace space, QabObj* object) {
    guarded([&] { setIfGiven(object, checked<QDEColorSpaceRec>(space).handOut()); });
}

QUAtom QDEColorSpaceGetName(QDEColorSpace space) {
    return guarded([&] { return checked<QDEColorSpaceRec>(space).family; });
}

int32_t QDEColorSpaceGetNumComps(QDEColorSpace space) {
    return guarded([&] {
        const QabObj object = checked<QDEColorSpaceRec>(space).object;
        // An object without a family gets this error before the count can raise another. No
        // pattern is passed on, so a bare Pattern space counts 1.
        require(colorSpaceFamily(object) != 0, error::BadColorSpaceValue);
        return componentCount(object);
    });
}

// The base's name is not passed through fullFamilyName here; the constructor has done so only for
// arrays that began with I.
QUAtom QDEColorSpaceGetBase(QDEColorSpace space) {
    return guarded([&] { return colorSpaceFamily(at(indexedSpace(space).object, 1)); });
}

int32_t QDEColorSpaceGetBaseNumComps(QDEColorSpace space) {
    return guarded([&] { return baseComponents(checked<QDEColorSpaceRec>(space)); });
}

int32_t QDEColorSpaceGetHiVal(QDEColorSpace space) {
    return guarded([&] { return highestIndex(indexedSpace(space)); });
}

// The host gets no size to check against, so its table must hold the base's components times the
// number of entries. An RGB base with a highest index of 15 fills 3 * 16 = 48 bytes.
void QDEColorSpaceGetCTable(QDEColorSpace space, uint8_t* table) {
    guarded([&] {
        require(table != nullptr);
        const auto& indexed = indexedSpace(space);
        const int32_t size = baseComponents(indexed) * (highestIndex(indexed) + 1);
        const QabObj lookup = at(indexed.object, 3);
        // The lookup data may be a string or a stream; whatever is no string is opened as a
        // stream.
        if (const auto text = asString(lookup))
            text->copy(reinterpret_cast<char*>(table), size);
        else
            QUStmRead(table, 1, size, openStream(lookup).get());
    });
}

QDEPattern QDEPatternCreate(const QabObj* object) {
    return guarded([&] {
        require(object != nullptr);
        return QDEWrapperCacheLookup<QDEPatternRec>(*object);
    });
}

void QDEPatternGetQabObj(QDEPattern pattern, QabObj* object) {
    guarded([&] { setIfGiven(object, checked<QDEPatternRec>(pattern).handOut()); });
}

// The values are copied, so the host may release its array afterwards.
QDEDeviceNColors QDEDeviceNColorsCreate(const QUFixed* values, int32_t count) {
    return guarded([&] {
        const auto given = hostArray(values, count);
        return QDEObjNew<QDEDeviceNColorsRec>(std::vector<QUFixed>(given.begin(), given.end()));
    });
}

QUFixed QDEDeviceNColorsGetColorValue(QDEDeviceNColors colors, int32_t index) {
    return guarded([&] {
        const auto& values = checked<QDEDeviceNColorsRec>(colors).values;
        // The sign is tested first, because a negative index would turn into a huge one in the
        // cast.
        require(index >= 0 && size_t(index) < values.size());
        return values[index];
    });
}
