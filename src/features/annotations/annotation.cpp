// The entries that annotations of every subtype have (ISO 32000-1, 12.5.2).
#include <nimbrel/document.h>
#include <nimbrel/notifications.h>

#include <algorithm>

#include "ciphers/md5.h"
#include "document/entries.h"
#include "document/number_arrays.h"
#include "features/annotations/change.h"
#include "features/navigation/link_entries.h"
#include "objects/access.h"
#include "objects/document.h"
#include "platform/system.h"
#include "support/bytes.h"
#include "support/memory.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

/// The number of components says which colour space they are in. Inks are converted by ISO 32000-1, 10.3.5.
void readAsRgb(QabObj components, QDColorRec& color) {
    const auto component = [&](int32_t index) { return QabFixedValue(at(components, index)); };
    // Adds black to the ink, limits the sum to the range 0 to 1 and takes it from 1. With cyan
    // 0.25 and black 0.5, red becomes 0.25. The sum is made in 64 bits, so that two large fixed
    // numbers cannot overflow before the clamp.
    const auto lightLeftBy = [&](int32_t ink) {
        return QUFixed(QUFixedOne - std::clamp<int64_t>(int64_t{component(ink)} + component(3), 0, QUFixedOne));
    };
    // One component is a grey that fills red, green and blue alike, and four are inks with black
    // last. Other counts, odd ones such as 2 or 5 included, are left to readRgb.
    switch (lengthOf(components)) {
        case 1: std::fill_n(color.components, 3, component(0)); break;
        case 4: std::ranges::transform(std::array{0, 1, 2}, color.components, lightLeftBy); break;
        default: readRgb(components, color);
    }
}

// Yellow for Text annotations, black for the other subtypes.
void giveDefaultColor(QUAtom subtype, QDColorRec& color) {
    const QUFixed redAndGreen = subtype == atom::Text ? QUFixedOne : 0;
    std::ranges::copy(std::array{redAndGreen, redAndGreen, 0}, color.components);
}

std::string fileIdentifierPart(QDDoc doc, int32_t part) {
    std::array<uint8_t, 64> bytes;
    // Without a document the length is 0 and the part is an empty string, so a digest can still be
    // made. The clamp below keeps first() within the 64 bytes, whatever length comes back.
    const int32_t length = doc ? QDDocGetID(doc, part, bytes.data(), bytes.size()) : 0;
    return std::string(asText(ByteView(bytes).first(std::clamp<int32_t>(length, 0, bytes.size()))));
}

std::string littleEndian(std::unsigned_integral auto value) {
    Bytes bytes;
    appendLittleEndian(bytes, value, sizeof value);
    return std::string(asText(bytes));
}

/// A digest of the file, the time and the annotation, in the shape of a UUID.
std::string uniqueNameFor(QDAnnot annot) {
    const std::string_view subtype = atomName(QDAnnotGetSubtype(annot));
    const QDDoc doc = QabDocGetClientDoc(QabObjGetDoc(annot));
    // The object's bits and the tick count go in besides the file and the date, so that
    // annotations named within one second of each other still get different seeds.
    const std::string seed = fileIdentifierPart(doc, 0) + fileIdentifierPart(doc, 1) + QUFormatPDFDate() +
                             littleEndian(annot.bits) + std::string(subtype) + littleEndian(QUGetTickCount());
    std::string name(2 * MD5DigestSize, '0');
    MD5HexDigest(seed.data(), seed.size(), name.data());
    // Goes from the back, so that a dash does not shift the places still to come. The 32 hex
    // digits become groups of 8, 4, 4, 4 and 12, which makes 36 characters.
    for (const size_t groupEnd : {20, 16, 12, 8}) name.insert(groupEnd, 1, '-');
    return name;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDAnnotIsValid(QDAnnot annot) { return isDict(annot) && has(annot, atom::Rect); }

// The check that the getters for subtype, rectangle, flags and title go through: an object that is
// no dictionary or has no Rect raises BadAnnotation before an entry is read.
QDAnnot QDAnnotFromQabObj(QabObj object) {
    return guarded([&] {
        require(QDAnnotIsValid(object), error::BadAnnotation);
        return object;
    });
}

QabObj QDAnnotGetQabObj(QDAnnot annot) { return annot; }

// Checking the first is enough, since the second must be equal to it.
QUBool QDAnnotEqual(QDAnnot first, QDAnnot second) { return QDAnnotIsValid(first) && QabObjEqual(first, second); }

void QDAnnotNotifyWillChange(QDAnnot annot, QUAtom key) { Notify_PDAnnotWillChange(annot, key); }

void QDAnnotNotifyDidChange(QDAnnot annot, QUAtom key, QUErrorCode error) {
    Notify_PDAnnotDidChange(annot, key, error);
}

QUAtom QDAnnotGetSubtype(QDAnnot annot) {
    return guarded([&] { return QabNameValue(get(QDAnnotFromQabObj(annot), atom::Subtype)); });
}

void QDAnnotGetRect(QDAnnot annot, QUFixedRect* rect) {
    guarded([&] {
        const QabObj sides = get(QDAnnotFromQabObj(annot), atom::Rect);
        require(rect != nullptr);
        QDArrayToFixedRect(sides, rect);
    });
}

void QDAnnotSetRect(QDAnnot annot, const QUFixedRect* rect) {
    changeAnnot(annot, atom::Rect, [&] {
        // Checked inside the change, so a null pointer is reported to the second notification as a
        // failure before it is raised to the caller.
        require(rect != nullptr);
        QabDictPut(annot, atom::Rect, QDFixedRectToArray(QabObjGetDoc(annot), rect));
    });
}

uint32_t QDAnnotGetFlags(QDAnnot annot) {
    return guarded([&] { return uint32_t(integerEntry(QDAnnotFromQabObj(annot), atom::F)); });
}

void QDAnnotSetFlags(QDAnnot annot, uint32_t flags) {
    // The flags are stored as a signed integer. With the top bit set that number is negative, and
    // the cast in QDAnnotGetFlags gives the same 32 bits back.
    changeAnnot(annot, atom::F, [&] { QabDictPut(annot, atom::F, makeInt(int32_t(flags))); });
}

// The result says whether the annotation has a colour of its own. The record is filled in either
// case, with the default for the subtype when C is absent or an empty array.
QUBool QDAnnotGetColor(QDAnnot annot, QDColorRec* color) {
    return guarded([&] {
        require(color != nullptr);
        const QabObj components = QabDictGet(annot, atom::C);
        const bool hasColor = !isNull(components) && QabArrayLength(components) > 0;
        if (hasColor)
            readAsRgb(components, *color);
        else
            giveDefaultColor(QDAnnotGetSubtype(annot), *color);
        color->colorSpace = QDColorRecRGB;
        return hasColor;
    });
}

void QDAnnotSetColor(QDAnnot annot, const QDColorRec* color) {
    changeAnnot(annot, atom::C, [&] {
        require(color != nullptr);
        putRgb(annot, *color);
    });
}

int32_t QDAnnotGetTitle(QDAnnot annot, char* buffer, int32_t size) {
    return guarded([&] { return copyOrMeasure(stringEntry(QDAnnotFromQabObj(annot), atom::T), buffer, size); });
}

void QDAnnotSetTitle(QDAnnot annot, const char* bytes, int32_t length) {
    changeAnnot(annot, atom::T, [&] { putString(annot, atom::T, bytes, length); });
}

void QDAnnotAddNM(QDAnnot annot) {
    // The name is made anew on each call and put in place of an NM that is already there.
    changeAnnot(annot, "NM"_atom,
                [&] { QabDictPut(annot, "NM"_atom, makeString(QabObjGetDoc(annot), uniqueNameFor(annot))); });
}
