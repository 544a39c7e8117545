// The exported functions on handles, scalars and strings.
#include <nimbrel/geometry.h>

#include <cmath>
#include <cstring>

#include "ciphers/md5.h"
#include "objects/document_record.h"
#include "objects/idle_tick.h"
#include "objects/marks.h"
#include "support/error.h"
#include "support/memory.h"

using namespace nimbrel;

namespace {

/// Raises `code` for a missing value. The common case sets up no exception frame.
template <class T>
T valueOrRaise(const std::optional<T>& value, QUErrorCode code) {
    // A present value returns without entering guarded. The lambda names T as its return type
    // although fail never returns, because both arms of the conditional need one type.
    return value ? *value : guarded([&]() -> T { fail(code); });
}

/// Asks an object for something. This too sets up no exception frame unless the object cannot be had.
template <class Question>
auto ask(QabObj object, Question question) -> decltype(question(object)) {
    // With one of our own frames newest, or with a direct object, the question can be asked
    // straight away. Otherwise callBounds.lost is cleared first, so that a timeout left by an
    // earlier call is not blamed on this one.
    if (newestFrame == NewestFrame::Ours || !handle::isIndirect(object)) return question(object);
    callBounds.lost = 0;
    const auto answer = question(object);
    if (callBounds.lost == error::FileTimeout) guarded([] { fail(error::FileTimeout); });
    return answer;
}

// A direct scalar is handed back as it is and the document is not looked at, so doc matters only
// for indirect objects. For those the document must be known before its lock is touched.
QabObj QabObjAlloc(QabDoc doc, bool indirect, QabObj scalar) {
    if (!indirect) return scalar;
    return guarded([&] {
        require(QabDocIndexOf(doc).has_value());
        const DocLock lock(doc->lock);
        return addIndirectObject(*doc, scalar);
    });
}

// Unlike scalars, composites need a document even when they are direct, because the body is stored
// there. An unknown document gives the null object instead of an error, so a caller that wants an
// error must check first, as QabNewString does.
QabObj newComposite(QabDoc doc, bool indirect, QabObjBody&& body) {
    if (!QabDocIndexOf(doc)) return nullObj;
    const DocLock lock(doc->lock);
    return indirect ? addIndirectObject(*doc, std::move(body)) : addDirectObject(*doc, std::move(body));
}

const StringBody& stringIn(const LockedBody& locked) {
    require(locked.as<StringBody>() != nullptr, error::ExpectedString);
    return *locked.as<StringBody>();
}

/// The bytes of a string. `length`, when given, is 0 if that fails.
std::string_view stringValue(QabObj string, int32_t* length) {
    if (length) *length = 0;
    const std::string_view bytes = stringIn(LockedBody(string)).bytes();
    if (length) *length = int32_t(bytes.size());
    return bytes;
}

// The kind decides first, then the value as a signed number, so 0xFFFFFFFF ranks as -1 and comes
// before 2. Whatever has the null kind is replaced by nullObj, which makes all nulls compare as
// equal however they were reached.
auto orderKey(QabObj object) {
    const QabKind kind = kindOf(object);
    if (kind == QabNull) object = nullObj;
    return std::tuple(kind, int32_t(handle::value(object)), handle::generation(object), handle::isIndirect(object),
                      handle::slot(object));
}

}  // namespace

QabKind QabObjGetType(QabObj object) {
    return ask(object, [](QabObj it) { return kindOf(it); });
}

QUBool QabObjIsIndirect(QabObj object) { return handle::isIndirect(object); }

uint32_t QabObjGetID(QabObj object) { return handle::number(object); }

uint16_t QabObjGetGeneration(QabObj object) {
    return guarded([&] {
        require(handle::isIndirect(object) && QabObjIsValid(object), error::InvalidObject);
        return handle::generation(object);
    });
}

QabDoc QabObjGetDoc(QabObj object) {
    QabIdleTick();
    const QabDoc doc = QabObjGetDocOrNull(object);
    return valueOrRaise(doc ? std::optional(doc) : std::nullopt, error::InvalidObject);
}

// Two objects that both count as null are equal even when their keys differ.
QUBool QabObjEqual(QabObj a, QabObj b) { return ObjKey(a) == ObjKey(b) || (isNull(b) && isNull(a)); }

int32_t QabObjCmp(QabObj a, QabObj b) {
    const auto order = orderKey(a) <=> orderKey(b);
    return order < 0 ? -1 : order > 0;
}

// Hashes the handle's bits, not the contents of the object. The bits are laid out from the lowest
// byte up, so hosts of either byte order get the same result. Digest bytes 12, 34, 56 and 78 (hex)
// at places 3, 6, 9 and 12 give 0x12345678.
uint32_t QabObjHash(QabObj object) {
    if (object.bits == 0) return 0;
    std::array<uint8_t, sizeof object.bits> littleEndian;
    for (size_t i = 0; i < littleEndian.size(); ++i) littleEndian[i] = uint8_t(object.bits >> 8 * i);
    const MD5Value digest = MD5Digest(littleEndian);
    return uint32_t(digest[3]) << 24 | digest[6] << 16 | digest[9] << 8 | digest[12];
}

QabObj QabNewNull() { return nullObj; }

QabObj QabNewInteger(QabDoc doc, QUBool indirect, int32_t value) { return QabObjAlloc(doc, indirect, makeInt(value)); }

QabObj QabNewFloat(QabDoc doc, QUBool indirect, float value) { return QabObjAlloc(doc, indirect, makeReal(value)); }

QabObj QabNewFixed(QabDoc doc, QUBool indirect, QUFixed value) { return QabObjAlloc(doc, indirect, makeFixed(value)); }

QabObj QabNewBoolean(QabDoc doc, QUBool indirect, QUBool value) { return QabObjAlloc(doc, indirect, makeBool(value)); }

QabObj QabNewName(QabDoc doc, QUBool indirect, QUAtom name) { return QabObjAlloc(doc, indirect, makeName(name)); }

QabObj QabNewNameFromString(QabDoc doc, QUBool indirect, const char* name) {
    return guarded([&] { return QabNewName(doc, indirect, QUAtomFromString(name)); });
}

// A null `bytes` asks for `length` zero bytes, so a length of 3 gives three of them. The temporary
// string that holds them lives until the whole call is over, long enough for StringBody to be
// built from it.
QabObj QabNewString(QabDoc doc, QUBool indirect, const char* bytes, int32_t length) {
    return guarded([&] {
        require(length >= 0 && QabDocIndexOf(doc), error::Internal);
        return newComposite(doc, indirect,
                            StringBody(bytes ? std::string_view(bytes, length) : std::string(length, 0)));
    });
}

// The last argument is ignored and the array starts empty. An unknown document gives the null
// object here, where QabNewString raises an error.
QabObj QabNewArray(QabDoc doc, QUBool indirect, int32_t) {
    return guarded([&] { return newComposite(doc, indirect, ArrayBody()); });
}

QabObj QabNewDict(QabDoc doc, QUBool indirect, int32_t) {
    return guarded([&] { return newComposite(doc, indirect, DictBody()); });
}

int32_t QabIntegerValue(QabObj number) {
    QabIdleTick();
    return valueOrRaise(ask(number, asInt), error::ExpectedNumber);
}

int32_t QabNumberToInt(QabObj object) { return ask(object, asInt).value_or(0); }

float QabFloatValue(QabObj object) { return ask(object, asNumber).value_or(0); }

// Reals are handled apart because they may be out of range. The value comes from a float, and next
// to 32768 the neighbours are about 32767.998 and 32768.004, so exactly 32768 and -32768 are
// saturated, to INT32_MAX and INT32_MIN. Beyond that, 32769 raises NumberOutOfRange, and so does
// NaN, which fails both comparisons.
QUFixed QabFixedValue(QabObj number) {
    constexpr double largestExact = 32767.9999;     // given
    constexpr double largestSaturated = 32768.001;  // given
    if (kindOf(number) != QabReal) return valueOrRaise(asFixed(number), error::ExpectedNumber);
    return guarded([&]() -> QUFixed {
        const double real = QabFloatValue(number);
        if (std::abs(real) < largestExact) return FloatToQUFixed(real);
        require(std::abs(real) <= largestSaturated, error::NumberOutOfRange);
        return real > 0 ? INT32_MAX : INT32_MIN;
    });
}

QUFixed QabNumberToFixed(QabObj object) { return ask(object, asFixed).value_or(0); }

QUBool QabBooleanValue(QabObj boolean) { return valueOrRaise(ask(boolean, asBool), error::ExpectedBoolean); }

QUBool QabObjIsTrueValue(QabObj object) {
    // isInteger has to come first, since an empty optional also differs from 0. For asBool the
    // opposite holds: an empty result never equals true, so it counts as false.
    return ask(object, [](QabObj it) { return isInteger(it) ? asInt(it) != 0 : asBool(it) == true; });
}

QUAtom QabNameValue(QabObj name) { return valueOrRaise(ask(name, asName), error::ExpectedName); }

QUAtom QabNameValueOrZero(QabObj object) { return ask(object, asName).value_or(0); }

// If the object is not a name, the error leaves `length` untouched, whereas the string functions
// set it to 0 first.
char* QabCopyNameStringValue(QabObj name, int32_t* length) {
    return guarded([&] {
        const std::string_view text = atomName(QabNameValue(name));
        if (length) *length = int32_t(text.size());
        return copyForHost(text);
    });
}

const char* QabStringValue(QabObj string, int32_t* length) {
    return guarded([&] { return stringValue(string, length).data(); });
}

// `length` is required and receives the full size even if the buffer is smaller: a string of 10
// bytes with a size of 4 copies 4 bytes and reports 10. Without a buffer the result is null, but
// the length is still set, so a caller can ask for the size first.
char* QabStringValueSafe(QabObj string, char* buffer, int32_t size, int32_t* length) {
    return guarded([&]() -> char* {
        const std::string_view bytes = stringValue(string, length);
        require(length != nullptr);
        if (!buffer || size <= 0) return nullptr;
        // Copies at most `size` bytes and adds no terminating zero.
        bytes.copy(buffer, size);
        return buffer;
    });
}

char* QabCopyStringValue(QabObj string, int32_t* length) {
    return guarded([&] { return copyForHost(stringValue(string, length)); });
}

QUBool QabStringGetHexFlag(QabObj string) {
    return guarded([&] { return stringIn(LockedBody(string)).writeAsHex; });
}

QUBool QabStringSetHexFlag(QabObj string, QUBool hex) {
    return guarded([&] {
        const LockedForChange locked(string);
        require(locked.as<StringBody>() != nullptr, error::ExpectedString);
        locked.as<StringBody>()->writeAsHex = hex;
        return hex;
    });
}
