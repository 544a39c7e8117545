/*
 * Describes colour space records and turns component numbers into the 16-bit components of a
 * colour value. Floats and fixed-point numbers take one path: colorFromNumbers brings them to a
 * common unit and encodeComponent limits, scales and rounds them off to their stored form. The
 * default decode ranges go through the same componentScale, so image samples and single colours
 * agree on the encoding. Records are read and not changed, and nothing is kept between calls.
 */
#include "colour/colour_space.h"

#include <cmath>

#include "support/atoms.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// The range of a (component 1) or b (component 2).
std::pair<double, double> chromaLimits(const QCColorSpaceRec& space, int32_t component) {
    // An ICC space with Lab values has no `labRange` to consult, so it gets fixed limits.
    // `labRange` holds the pair for a first and then the pair for b, with none for lightness;
    // component 0 must not come here.
    if (space.type != ColorFamily::Lab) return {-128, 127};
    const size_t first = component == 1 ? 0 : 2;
    return {space.labRange[first], space.labRange[first + 1]};
}

/// Unlike std::clamp, this is defined for the reversed limits that a file may give.
double limited(double value, double low, double high) { return std::min(std::max(value, low), high); }

// `unit` is the number that stands for 1.0: with 65536, a fixed-point 32768 becomes 0.5.
template <class Number>
QCColorValue colorFromNumbers(std::span<const Number> numbers, double unit, const QCColorSpaceRec* space) {
    QCColorValue color;
    // Without a space, or with more numbers than a colour can hold, the default colour is returned
    // and no number is stored.
    if (!space || numbers.size() > maxColorComponents) return color;
    for (size_t index = 0; index < numbers.size(); ++index)
        color[index] = encodeComponent(*space, int32_t(index), numbers[index] / unit);
    return color;
}

}  // namespace

int32_t QCColorSpaceGetNumComps(const QCColorSpaceRec* space) {
    if (!space) return 0;
    switch (space->type) {
        case ColorFamily::DeviceRGB:
        case ColorFamily::CalRGB:
        case ColorFamily::Lab: return 3;
        case ColorFamily::DeviceCMYK: return 4;
        case ColorFamily::ICCBased: return space->iccComponents;
        case ColorFamily::DeviceN: return space->devnCount;
        // Indexed and Separation colours have one component whatever lies beneath them: an index
        // or a tint.
        default: return 1;
    }
}

const QCColorSpaceRec* underlyingSpace(const QCColorSpaceRec& space) {
    switch (space.type) {
        case ColorFamily::Indexed: return space.indexedBase;
        case ColorFamily::Separation: return space.sepAlternate;
        case ColorFamily::DeviceN: return space.devnAlternate;
        // Null tells callers that walk down the chain that they have reached its end.
        default: return nullptr;
    }
}

// Walks the whole chain: Indexed over Separation over DeviceCMYK gives 4. A missing link gives 0.
int32_t QCColorSpaceGetBaseNumComps(const QCColorSpaceRec* space) {
    while (space && isSpecialFamily(space->type)) space = underlyingSpace(*space);
    return QCColorSpaceGetNumComps(space);
}

// Looks one level down, unlike QCColorSpaceGetBaseNumComps: Indexed over Separation gives
// Separation.
ColorFamily QCColorSpaceGetBaseFamily(const QCColorSpaceRec* space) {
    // A null space counts as DeviceGray here, though it has 0 components above.
    if (!space) return ColorFamily::DeviceGray;
    const QCColorSpaceRec* base = underlyingSpace(*space);
    return base ? base->type : space->type;
}

bool QCColorSpaceBaseIsDevice(const QCColorSpaceRec* space) { return isDeviceFamily(QCColorSpaceGetBaseFamily(space)); }
bool QCColorSpaceIsIndexed(const QCColorSpaceRec* space) { return space && space->type == ColorFamily::Indexed; }
bool QCColorSpaceIsLab(const QCColorSpaceRec* space) { return space && space->type == ColorFamily::Lab; }

bool QCColorSpaceIsICCWithLabAlternate(const QCColorSpaceRec* space) {
    return space && space->type == ColorFamily::ICCBased && QCColorSpaceIsLab(space->iccAlternate);
}

bool QCColorSpaceIsSeparationNone(const QCColorSpaceRec* space) {
    return space && space->type == ColorFamily::Separation && space->colorant == atom::None;
}

const QCColorSpaceRec* QCColorSpaceGetIndexedBase(const QCColorSpaceRec* space) {
    return space ? space->indexedBase : nullptr;
}

int32_t QCColorSpaceGetHival(const QCColorSpaceRec* space) { return space ? space->hival : 0; }
int32_t QCColorSpaceGetLookupLength(const QCColorSpaceRec* space) { return space ? int32_t(space->lookup.size()) : 0; }

// `out` needs room for QCColorSpaceGetLookupLength bytes.
void QCColorSpaceCopyLookup(const QCColorSpaceRec* space, uint8_t* out) {
    if (space && out) std::ranges::copy(space->lookup, out);
}

bool holdsLabValues(const QCColorSpaceRec& space) {
    if (space.type != ColorFamily::ICCBased) return space.type == ColorFamily::Lab;
    // Conversion falls back on the alternate when the profile is unusable, so the alternate then
    // decides how values are encoded.
    return space.iccUnusable ? QCColorSpaceIsICCWithLabAlternate(&space) : space.iccIsLab;
}

// The result is not limited here. For a and b, -128 maps to 0, 0 to 32768 and 127 to 65280; an
// index passes unscaled.
double componentScale(const QCColorSpaceRec& space, int32_t component, double value) {
    if (space.type == ColorFamily::Indexed) return value;
    if (!holdsLabValues(space)) return value * fullComponent;
    return component == 0 ? value / 100 * fullLightness : (value + 128) * 256;
}

uint16_t encodeComponent(const QCColorSpaceRec& space, int32_t component, double value) {
    // Rounds to the nearest index and then limits it: with a `hival` of 15, 2.5 gives 3 and 20
    // gives 15.
    if (space.type == ColorFamily::Indexed) return saturate<uint16_t>(limited(std::floor(value + 0.5), 0, space.hival));
    if (holdsLabValues(space)) {
        // Lab values are limited in their own units before scaling, as the limits may be narrower
        // than the encoding.
        const auto [low, high] = component == 0 ? std::pair(0.0, 100.0) : chromaLimits(space, component);
        value = limited(value, low, high);
    }
    return saturate<uint16_t>(componentScale(space, component, value));
}

DecodeRange defaultDecodeRange(const QCColorSpaceRec& space, int32_t component) {
    const auto scaled = [&](double min, double max) {
        return DecodeRange{saturate(componentScale(space, component, min)),
                           saturate(componentScale(space, component, max))};
    };
    const auto first = 2 * size_t(component);
    switch (space.type) {
        // An index is stored unscaled, so its upper limit is in 16.16 form: a `hival` of 15 gives
        // 983040.
        case ColorFamily::Indexed: return {0, saturate(space.hival * 65536.0)};
        case ColorFamily::ICCBased: return scaled(space.iccRange[first], space.iccRange[first + 1]);
        case ColorFamily::Lab:
            // `labRange` starts at a, hence the step back by one pair: component 1 reads entries 0
            // and 1, component 2 reads 2 and 3.
            return component == 0 ? scaled(0, 100) : scaled(space.labRange[first - 2], space.labRange[first - 1]);
        default: return {};
    }
}

std::vector<DecodeRange> QCColorSpaceGetDefaultDecode(const QCColorSpaceRec* space) {
    std::vector<DecodeRange> ranges;
    // A null space has 0 components, so the loop does not reach the dereference and the result is
    // empty.
    for (int32_t component = 0; component < QCColorSpaceGetNumComps(space); ++component)
        ranges.push_back(defaultDecodeRange(*space, component));
    return ranges;
}

QCColorValue QCColorFromFloats(std::span<const float> components, const QCColorSpaceRec* space) {
    return colorFromNumbers(components, 1, space);
}

QCColorValue QCColorFromFixed(std::span<const QUFixed> components, const QCColorSpaceRec* space) {
    return colorFromNumbers(components, 65536, space);
}

}  // namespace nimbrel
