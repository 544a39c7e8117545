// Type-checked reading of PDF objects, for everything above the object layer.
//
// The readers never throw: a missing key, a wrong kind, a stale handle or an unreadable object gives
// nullopt or the null object, so look-ups can be chained. A stream counts as its dictionary.
//
//     float width = getNumber(get(annot, atom::BS), atom::W).value_or(1);
//     for (auto [name, font] : pairsOf(get(resources, atom::Font))) ...
#pragma once

#include <nimbrel/objects.h>

#include "support/atoms.h"
#include "support/bytes.h"
#include "support/files/stream.h"

#include <array>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace nimbrel {

constexpr QabObj nullObj{0};

// Kinds

QabKind kindOf(QabObj object) noexcept;

/// True for the null object, and for a reference to an object that is missing or cannot be read.
inline bool isNull(QabObj object) { return kindOf(object) == QabNull; }
inline bool isInteger(QabObj object) { return kindOf(object) == QabInteger; }
inline bool isName(QabObj object) { return kindOf(object) == QabName; }
inline bool isString(QabObj object) { return kindOf(object) == QabString; }
inline bool isArray(QabObj object) { return kindOf(object) == QabArray; }
inline bool isDict(QabObj object) { return kindOf(object) == QabDict; }
inline bool isStream(QabObj object) { return kindOf(object) == QabStream; }
bool isNumber(QabObj object) noexcept;
bool isDictOrStream(QabObj object) noexcept;

/// The document of a composite or indirect object; null for a direct scalar.
QabDoc QabObjGetDocOrNull(QabObj object) noexcept;

// Values

/// An integer, or a real rounded as QabIntegerValue does.
std::optional<int32_t> asInt(QabObj object) noexcept;
std::optional<float> asNumber(QabObj object) noexcept;
/// A number clamped as QabNumberToFixed does.
std::optional<QUFixed> asFixed(QabObj object) noexcept;
std::optional<bool> asBool(QabObj object) noexcept;
std::optional<QUAtom> asName(QabObj object) noexcept;
/// The bytes stay valid, and are followed by a zero, while the string lives.
std::optional<std::string_view> asString(QabObj object) noexcept;

inline bool isName(QabObj object, QUAtom name) { return asName(object) == name; }

/// All elements of an array of numbers; nullopt if it is no array or holds anything else.
std::optional<std::vector<float>> asNumbers(QabObj array);

/// Fills `out` from the start of an array; false if that is too short or meets something else.
bool readNumbers(QabObj array, std::span<float> out) noexcept;

/// The first `Count` numbers of an array: `asNumbers<4>(box)`.
template <size_t Count>
std::optional<std::array<float, Count>> asNumbers(QabObj array) {
    std::array<float, Count> numbers;
    return readNumbers(array, numbers) ? std::optional(numbers) : std::nullopt;
}

// Members

/// The value of `key`, not loaded yet if it is indirect; the null object when absent.
QabObj get(QabObj dict, QUAtom key) noexcept;
/// The value of `key`, or else of `otherKey` (its abbreviation in an inline image).
QabObj get(QabObj dict, QUAtom key, QUAtom otherKey) noexcept;
QabObj at(QabObj array, size_t index) noexcept;

/// The number of elements of an array; 0 for any other kind.
size_t lengthOf(QabObj array) noexcept;

inline bool has(QabObj dict, QUAtom key) { return !isNull(get(dict, key)); }

inline std::optional<int32_t> getInt(QabObj dict, QUAtom key) { return asInt(get(dict, key)); }
inline std::optional<float> getNumber(QabObj dict, QUAtom key) { return asNumber(get(dict, key)); }
inline std::optional<QUFixed> getFixed(QabObj dict, QUAtom key) { return asFixed(get(dict, key)); }
inline std::optional<bool> getBool(QabObj dict, QUAtom key) { return asBool(get(dict, key)); }
inline std::optional<QUAtom> getName(QabObj dict, QUAtom key) { return asName(get(dict, key)); }
inline std::optional<std::string_view> getString(QabObj dict, QUAtom key) { return asString(get(dict, key)); }

/// `object` if it is of that kind: `if (auto kids = getArray(node, atom::Kids)) ...`.
inline std::optional<QabObj> asKind(QabObj object, QabKind kind) {
    return kindOf(object) == kind ? std::optional(object) : std::nullopt;
}
inline std::optional<QabObj> getDict(QabObj dict, QUAtom key) { return asKind(get(dict, key), QabDict); }
inline std::optional<QabObj> getArray(QabObj dict, QUAtom key) { return asKind(get(dict, key), QabArray); }
inline std::optional<QabObj> getStream(QabObj dict, QUAtom key) { return asKind(get(dict, key), QabStream); }

// Iteration. These return snapshots, so the loop body may change the container.

struct DictPair {
    QUAtom key;
    QabObj value;
};

/// The elements of an array; none for any other kind.
std::vector<QabObj> elementsOf(QabObj array);
/// The pairs of a dictionary in their order, those with a null value included; none for any other kind.
std::vector<DictPair> pairsOf(QabObj dict);
/// For entries that hold one value or an array of them (Filter, Contents): none for null.
std::vector<QabObj> listOf(QabObj oneOrArray);

// Identity

/// Identifies an object without loading it. Unlike the handle's bits, it is the same for a reference
/// and for the object referred to.
class ObjKey {
public:
    ObjKey() = default;
    explicit ObjKey(QabObj object) : bits_(object.bits & indirectBit ? object.bits | kindBits : object.bits) {}

    QabObj object() const { return {bits_}; }
    auto operator<=>(const ObjKey&) const = default;

    struct Hash {
        size_t operator()(ObjKey key) const noexcept { return key.bits_ ^ (key.bits_ >> 32); }
    };

private:
    static constexpr uint64_t kindBits = 0x0F;
    static constexpr uint64_t indirectBit = 0x10;

    uint64_t bits_ = 0;
};

/// Guards a walk over links that a damaged file may have tied into a loop.
class VisitedSet {
public:
    /// True the first time that it is given an object.
    bool insert(QabObj object) { return seen_.emplace(object).second; }
    bool contains(QabObj object) const { return seen_.contains(ObjKey(object)); }
    void erase(QabObj object) { seen_.erase(ObjKey(object)); }
    size_t size() const { return seen_.size(); }

private:
    std::unordered_set<ObjKey, ObjKey::Hash> seen_;
};

// Stream data

/// Opens a stream object; throws as QabStreamOpenStm raises.
StreamPtr openStream(QabObj stream, QabOpenMode mode = QabOpenDecoded);

/// The first `limit` decoded bytes of a stream object; nullopt if it is none or cannot be read.
std::optional<Bytes> readStream(QabObj stream, size_t limit);

// Builders of direct objects. These and QabDictPut throw.

QabObj makeInt(int32_t value);
QabObj makeReal(float value);
QabObj makeFixed(QUFixed value);
QabObj makeBool(bool value);
QabObj makeName(QUAtom name);
QabObj makeString(QabDoc doc, std::string_view bytes);
QabObj makeArray(QabDoc doc, std::initializer_list<QabObj> elements = {});
QabObj makeNumbers(QabDoc doc, std::span<const float> numbers);
/// Pairs with a null value are left out.
QabObj makeDict(QabDoc doc, std::initializer_list<DictPair> pairs = {});
QabObj makeIndirectDict(QabDoc doc, std::initializer_list<DictPair> pairs = {});
/// A new stream object of `data`, which are encoded with the Filter of `dict` if it names one.
QabObj makeStream(QabDoc doc, std::span<const uint8_t> data, QabObj dict = nullObj);

void append(QabObj array, QabObj item);

}  // namespace nimbrel

template <>
struct std::hash<nimbrel::ObjKey> : nimbrel::ObjKey::Hash {};
