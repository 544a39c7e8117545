/*
 * Builds the colour table of an Indexed space and shares it through the resource cache.
 * QDColorSpaceCacheAcquireIndexed picks the object to cache under, and readTable fills the bytes
 * from a string or stream. Tables over CalRGB or Lab are then turned into device RGB in place,
 * which works because both have three components, as RGB does. Other bases keep their bytes as
 * they were read.
 */
#include "document/resources/indexed_lookup.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "document/resources/color_components.h"
#include "document/resources/resource_cache.h"
#include "objects/access.h"
#include "objects/sources.h"
#include "support/atoms.h"
#include "support/checked.h"
#include "support/cie.h"

namespace nimbrel {
namespace {

using Triple = std::array<double, 3>;

constexpr int32_t maxHival = 255;
// Given, like the other numbers in these conversions.
constexpr double displayGamma = 1.8;

/// An array of numbers at the precision of 16.16, or `defaults` when there is none.
template <size_t Count>
std::array<double, Count> numbersOr(QabObj dict, QUAtom key, std::array<double, Count> defaults) {
    // The defaults hold only when the whole array is absent. In an array that is there, an element
    // that is no number becomes 0.
    if (const auto array = getArray(dict, key))
        for (size_t i = 0; i < Count; ++i) defaults[i] = float(asFixed(at(*array, i)).value_or(0) / 65536.0);
    return defaults;
}

void QDLookupLabToRGB(QabObj parameters, Bytes& table) {
    constexpr double nearlyFull = 0.995;
    constexpr Triple referenceWhite = {0.95, 1.0, 1.089};
    const Triple white = numbersOr<3>(parameters, atom::WhitePoint, {0.951, 1.0, 1.089});
    const auto range = numbersOr<4>(parameters, atom::Range, {-100, 100, -100, 100});
    const auto axis = [](int byte, double low, double high) {
        // Bytes below and above 128 are scaled apart, so that 128 is neutral whatever the range.
        // With -100 to 100, byte 0 gives -100, 128 gives 0 and 255 gives 100.
        return (byte - 128) * (byte < 128 ? low / -128 : high / 127);
    };

    for (size_t entry = 0; entry + 3 <= table.size(); entry += 3) {
        uint8_t* color = &table[entry];
        // Byte 255 stands for a lightness of 100, which makes fy (100 + 16) / 116 = 1.
        const double fy = (color[0] / 255.0 * 100 + 16) / 116;
        const Triple rgb = xyzToLinearRGB(white[0] * QCLabFInverse(fy + axis(color[1], range[0], range[1]) / 500),
                                          white[1] * QCLabFInverse(fy),
                                          white[2] * QCLabFInverse(fy - axis(color[2], range[2], range[3]) / 200));
        for (int i = 0; i < 3; ++i) {
            const double level = rgb[i] <= 0 ? 0 : std::pow(rgb[i], 1 / displayGamma) / (white[i] / referenceWhite[i]);
            color[i] = level >= nearlyFull ? 255 : saturate<uint8_t>(level * 255);
        }
    }
}

uint8_t encodeGamma(double linear) {
    const int level = saturate<uint8_t>(linear * 255 + 0.5);
    // The value is rounded to 8 bits before the gamma is applied, so dark colours come out in
    // coarse steps. A linear 0.5 becomes level 128, and then 174.
    return level >= 254 ? 255 : uint8_t(255 * std::pow(level / 255.0, 1 / displayGamma) + 0.5);
}

void QDLookupCalRGBToRGB(QabObj parameters, Bytes& table) {
    const Triple gamma = numbersOr<3>(parameters, atom::Gamma, {1, 1, 1});
    const auto matrix = numbersOr<9>(parameters, atom::Matrix, {1, 0, 0, 0, 1, 0, 0, 0, 1});

    for (size_t entry = 0; entry + 3 <= table.size(); entry += 3) {
        uint8_t* color = &table[entry];
        Triple xyz{};
        for (int i = 0; i < 3; ++i) {
            // This is the component raised to its gamma. Zero is kept apart because its logarithm
            // is infinite, and a gamma of 0 would make the product NaN.
            const float linear = color[i] == 0 ? 0 : float(std::exp(gamma[i] * float(std::log(color[i] / 255.0))));
            // Each run of three numbers in the matrix holds the X, Y and Z of one component.
            for (int axis = 0; axis < 3; ++axis) xyz[axis] += linear * matrix[3 * i + axis];
        }
        std::ranges::transform(xyzToLinearRGB(xyz[0], xyz[1], xyz[2]), color, encodeGamma);
    }
}

std::shared_ptr<const QDIndexedLookup> readTable(QabObj base, int32_t hival, QabObj lookup) {
    // Starting from 0xFF covers short data. With hival 3 over DeviceRGB the table has 4 * 3 = 12
    // bytes, and a string of 10 leaves the last two at 0xFF. Longer strings are cut off.
    QDIndexedLookup table(checkedSize(hival + 1, QDColorSpaceNumComps(base)), 0xFF);
    if (const auto text = asString(lookup))
        std::ranges::copy(text->substr(0, table.size()), table.begin());
    else if (isStream(lookup))
        openStream(lookup)->read(table);
    else
        return nullptr;

    // Conversion comes after filling and runs over the padding as well.
    if (isName(at(base, 0), atom::CalRGB)) QDLookupCalRGBToRGB(at(base, 1), table);
    if (isName(at(base, 0), atom::Lab)) QDLookupLabToRGB(at(base, 1), table);
    return std::make_shared<const QDIndexedLookup>(std::move(table));
}

/// The tables that were read from one object, by base and hival: several spaces may share a lookup.
struct TablesOfObject {
    // Guards the map, not the reading of a table.
    std::mutex lock;
    std::map<std::pair<ObjKey, int32_t>, UpToDate<std::shared_ptr<const QDIndexedLookup>>> tables;
};

}  // namespace

// A missing or negative value becomes 0, and 300 becomes 255, so a table has 1 to 256 colours.
int32_t hivalOf(QabObj indexedSpace) { return std::clamp(asInt(at(indexedSpace, 2)).value_or(0), 0, maxHival); }

std::shared_ptr<const QDIndexedLookup> QDColorSpaceCacheAcquireIndexed(QabObj indexedSpace) {
    const QabObj base = at(indexedSpace, 1);
    const int32_t hival = hivalOf(indexedSpace);
    const QabObj lookup = at(indexedSpace, 3);
    // An indirect lookup comes first, so that spaces which share it also share its tables. When
    // both are direct, the table is read anew on each call.
    const QabObj key = QabObjIsIndirect(lookup) ? lookup : indexedSpace;
    if (!QabObjIsIndirect(key)) return readTable(base, hival, lookup);

    const auto cached = QDResCacheAcquire<TablesOfObject>(key, [] { return std::make_shared<TablesOfObject>(); });
    std::unique_lock lock(cached->lock);
    auto& table = cached->tables[{ObjKey(base), hival}];
    // The reference outlives the lock because a std::map does not move its entries when others are
    // added. Reading outside the lock keeps a slow table from holding up those with another base
    // or hival.
    lock.unlock();
    return table.get([&] { return readTable(base, hival, lookup); });
}

}  // namespace nimbrel
