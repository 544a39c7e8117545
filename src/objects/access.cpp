/*
 * Turns object handles into plain C++ values and builds new objects from such values. A direct
 * scalar carries its value in the handle, while anything else is reached through a LockedBody that
 * is held just for the look-up. The scalar readers share QabObjGetRawValue, which follows a
 * reference to its scalar and gives the null object on a mismatch, so they need only compare
 * kinds. Container readers copy handles out under the lock, and the values behind those are
 * fetched by a further call. The builders make direct objects, apart from makeIndirectDict and
 * makeStream, and raise errors where the readers return nothing.
 */
#include "objects/access.h"

#include <nimbrel/geometry.h>

#include <bit>
#include <cmath>

#include "objects/document_record.h"
#include "objects/streams/stream_open.h"
#include "objects/streams/whole_stream.h"
#include "support/call_bounds.h"
#include "support/checked.h"
#include "support/files/bounded_read.h"
#include "support/files/read_watch.h"

namespace nimbrel {
namespace {

/// The direct scalar that `object` is or refers to; null for anything else.
QabObj QabObjGetRawValue(QabObj object) {
    // A direct string, array or dictionary is neither indirect nor a scalar, and so gives the null
    // object without being locked.
    if (!handle::isIndirect(object)) return handle::isDirectScalar(object) ? object : nullObj;
    const LockedBody locked(object);
    const QabObj* scalar = locked.as<QabObj>();
    return scalar ? *scalar : nullObj;
}

// The payload is 32 raw bits, so the cast restores the sign: 0xFFFFFFFF becomes -1. makeInt does
// the reverse.
int32_t integerIn(QabObj scalar) { return int32_t(handle::value(scalar)); }
float realIn(QabObj scalar) { return std::bit_cast<float>(handle::value(scalar)); }

QabObj fill(QabObj dict, std::initializer_list<DictPair> pairs) {
    for (const auto& [key, value] : pairs) QabDictPut(dict, key, value);
    return dict;
}

}  // namespace

QabKind kindOf(QabObj object) noexcept {
    if (handle::isDirectScalar(object))
        return handle::generation(object) <= handle::maxGeneration ? handle::kind(object) : QabKind(QabNull);
    const LockedBody locked(object);
    // This calls the overload for bodies, which reads the kind from the stored alternative. A body
    // that could not be had counts as null.
    return locked.body() ? kindOf(*locked.body()) : QabKind(QabNull);
}

bool isNumber(QabObj object) noexcept {
    const QabKind kind = kindOf(object);
    return kind == QabInteger || kind == QabReal;
}

bool isDictOrStream(QabObj object) noexcept {
    const QabKind kind = kindOf(object);
    return kind == QabDict || kind == QabStream;
}

QabDoc QabObjGetDocOrNull(QabObj object) noexcept {
    return handle::isDirectScalar(object) ? nullptr : documentOf(object);
}

std::optional<int32_t> asInt(QabObj object) noexcept {
    const QabObj scalar = QabObjGetRawValue(object);
    if (handle::kind(scalar) == QabInteger) return integerIn(scalar);
    if (handle::kind(scalar) != QabReal) return std::nullopt;
    const double real = realIn(scalar);
    // Whole values skip the added half: 2.5 goes to `saturate` as 3.0 and -2.5 as -2.0, but -3.0
    // stays -3.0. The sum is made in double, where adding a half to a float of this range loses
    // nothing that matters.
    return saturate(real == std::trunc(real) ? real : real + 0.5);
}

std::optional<float> asNumber(QabObj object) noexcept {
    const QabObj scalar = QabObjGetRawValue(object);
    // A float holds whole numbers exactly only up to 16777216, so 16777217 comes back as 16777216.
    // Use asInt where each unit counts.
    if (handle::kind(scalar) == QabInteger) return float(integerIn(scalar));
    if (handle::kind(scalar) == QabReal) return realIn(scalar);
    return std::nullopt;
}

std::optional<QUFixed> asFixed(QabObj object) noexcept {
    constexpr double largestReal = 32767.999;  // given
    const QabObj scalar = QabObjGetRawValue(object);
    // Clamping comes first because the shift leaves 16 bits for the whole part: 3 becomes 0x30000,
    // and 40000 is held to 32767, giving 0x7FFF0000.
    if (handle::kind(scalar) == QabInteger) return std::clamp<int32_t>(integerIn(scalar), INT16_MIN, INT16_MAX) << 16;
    if (handle::kind(scalar) != QabReal) return std::nullopt;
    const float real = realIn(scalar);
    // Both limits are exclusive, so a real of exactly -32768 becomes -32767.999, whereas the
    // integer -32768 keeps its value. NaN fails both comparisons and ends up at -32767.999 as
    // well.
    if (real > INT16_MIN && real < INT16_MAX) return FloatToQUFixed(real);
    return FloatToQUFixed(real > 0 ? largestReal : -largestReal);
}

std::optional<bool> asBool(QabObj object) noexcept {
    const QabObj scalar = QabObjGetRawValue(object);
    return handle::kind(scalar) == QabBoolean ? std::optional(handle::value(scalar) != 0) : std::nullopt;
}

std::optional<QUAtom> asName(QabObj object) noexcept {
    const QabObj scalar = QabObjGetRawValue(object);
    return handle::kind(scalar) == QabName ? std::optional(handle::value(scalar)) : std::nullopt;
}

std::optional<std::string_view> asString(QabObj object) noexcept {
    const LockedBody locked(object);
    const auto* string = locked.as<StringBody>();
    return string ? std::optional(string->bytes()) : std::nullopt;
}

// Elements may be references, as asNumber resolves each one. On false, `out` may already hold the
// numbers before the one that failed, so callers must not use it.
bool readNumbers(QabObj array, std::span<float> out) noexcept {
    const LockedBody locked(array);
    const auto* elements = locked.as<ArrayBody>();
    if (!elements || elements->size() < out.size()) return false;
    for (size_t i = 0; i < out.size(); ++i) {
        const auto number = asNumber((*elements)[i]);
        if (!number) return false;
        out[i] = *number;
    }
    return true;
}

std::optional<std::vector<float>> asNumbers(QabObj array) {
    // For anything but an array the length is 0 and readNumbers then fails, giving nullopt; an
    // empty array succeeds with an empty vector.
    std::vector<float> numbers(lengthOf(array));
    return readNumbers(array, numbers) ? std::optional(std::move(numbers)) : std::nullopt;
}

QabObj get(QabObj dict, QUAtom key) noexcept {
    const LockedBody locked(dict);
    const DictBody* body = locked.dict();
    const QabObj* value = body ? body->find(key) : nullptr;
    return value ? *value : nullObj;
}

QabObj get(QabObj dict, QUAtom key, QUAtom otherKey) noexcept {
    const QabObj value = get(dict, key);
    // A key that is present but refers to a missing object also falls back to `otherKey`, because
    // isNull resolves the reference.
    return isNull(value) ? get(dict, otherKey) : value;
}

QabObj at(QabObj array, size_t index) noexcept {
    const LockedBody locked(array);
    const auto* elements = locked.as<ArrayBody>();
    return elements && index < elements->size() ? (*elements)[index] : nullObj;
}

size_t lengthOf(QabObj array) noexcept {
    const LockedBody locked(array);
    const auto* elements = locked.as<ArrayBody>();
    return elements ? elements->size() : 0;
}

std::vector<QabObj> elementsOf(QabObj array) {
    const LockedBody locked(array);
    const auto* elements = locked.as<ArrayBody>();
    if (!elements) return {};
    // Checked before the copy, whose cost grows with the array. This may throw, which is why the
    // snapshot functions are not noexcept.
    checkTime();
    return elements->toVector();
}

std::vector<DictPair> pairsOf(QabObj dict) {
    const LockedBody locked(dict);
    const DictBody* body = locked.dict();
    if (!body) return {};
    checkTime();
    const std::span<const DictPair> pairs = body->pairs();
    return {pairs.begin(), pairs.end()};
}

std::vector<QabObj> listOf(QabObj oneOrArray) {
    const QabKind kind = kindOf(oneOrArray);
    // Null takes the elementsOf path on purpose: it is no array, so the list comes out empty
    // instead of holding one null object.
    return kind == QabNull || kind == QabArray ? elementsOf(oneOrArray) : std::vector{oneOrArray};
}

StreamPtr openStream(QabObj stream, QabOpenMode mode) {
    const LibraryFrame errorsThrow;
    return StreamPtr(QabStreamOpenStm(stream, mode));
}

std::optional<Bytes> readStream(QabObj stream, size_t limit) {
    std::optional<Bytes> data;
    // `data` is assigned only when readAll has returned, so a failure halfway leaves nullopt and
    // no partial bytes.
    if (isStream(stream)) attempt([&] { data = openText(stream, ExternalData::Honour)->readAll(limit); });
    return data;
}

std::optional<Bytes> readWholeStream(QabObj stream, size_t bound) {
    std::optional<Bytes> data;
    if (!isStream(stream)) return data;
    const QUErrorCode failure = attempt([&] { data = readWithin(*openText(stream, ExternalData::Honour), bound); });
    // Unlike readStream, this raises a failure that isPassing accepts, so that the caller does not
    // take it for a lasting fault of the stream. Other failures give nullopt.
    require(!isPassing(failure), failure);
    return data;
}

QabObj makeInt(int32_t value) { return handle::scalar(QabInteger, uint32_t(value)); }
QabObj makeReal(float value) { return handle::scalar(QabReal, std::bit_cast<uint32_t>(value)); }
// Divides in double, as a 32-bit fixed number can have more digits than a float holds: 0x18000
// gives 98304 / 65536 = 1.5.
QabObj makeFixed(QUFixed value) { return makeReal(float(double(value) / QUFixedOne)); }
QabObj makeBool(bool value) { return handle::scalar(QabBoolean, value); }
QabObj makeName(QUAtom name) { return handle::scalar(QabName, name); }

QabObj makeString(QabDoc doc, std::string_view bytes) {
    return QabNewString(doc, /*indirect=*/false, bytes.data(), int32_t(checkedSize(bytes.size())));
}

QabObj makeArray(QabDoc doc, std::initializer_list<QabObj> elements) {
    const QabObj array = QabNewArray(doc, /*indirect=*/false, 0);
    for (const QabObj element : elements) append(array, element);
    return array;
}

QabObj makeNumbers(QabDoc doc, std::span<const float> numbers) {
    const QabObj array = makeArray(doc);
    for (const float number : numbers) append(array, makeReal(number));
    return array;
}

QabObj makeDict(QabDoc doc, std::initializer_list<DictPair> pairs) {
    return fill(QabNewDict(doc, /*indirect=*/false, 0), pairs);
}

QabObj makeIndirectDict(QabDoc doc, std::initializer_list<DictPair> pairs) {
    return fill(QabNewDict(doc, /*indirect=*/true, 0), pairs);
}

QabObj makeStream(QabDoc doc, std::span<const uint8_t> data, QabObj dict) {
    MemoryStream source(data);
    // The Filter of `dict` decides whether the data get encoded. With the default null object
    // there is none, and the bytes are stored as they come.
    return QabNewStreamEx(doc, source, has(dict, atom::Filter), dict, nullObj);
}

// The index lies beyond the end of the array, which makes the insertion an append.
void append(QabObj array, QabObj item) { QabArrayInsert(array, INT32_MAX, item); }

}  // namespace nimbrel
