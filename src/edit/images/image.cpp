// What images look like to hosts and to the other parts of this layer.
#include "edit/images/image.h"

#include "document/resources/image_samples.h"
#include "objects/access.h"
#include "support/checked.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// An image fills the unit square of its own space, and its matrix alone gives it place and size.
constexpr QUFixedRect imageSquare = {0, QUFixedOne, QUFixedOne, 0};
// The attributes have room for a fixed number of decode values, so whatever is copied into or out
// of them is cut to this.
constexpr size_t attributeDecodeValues = std::size(QDEImageAttrs{}.decode);

/// An entry of an image's dictionary. That of an inline image may have either key, of which the short one counts.
QabObj entry(const QDEImageRec& image, QUAtom key, QUAtom shortKey) {
    return image.xobject ? get(image.xobject->object, key) : get(image.inlineDict, shortKey, key);
}

/// Another element or a host may have changed the image.
void followXObject(QDEImageRec& image) {
    if (!image.xobject) return;
    const QabObj space = get(image.xobject->object, atom::ColorSpace);
    const ObjKey owner(image.xobject->object);
    // A new entry in the same XObject means that the space was changed there, and it is read
    // again. Another XObject is only noted, and the image keeps the space that it has. drawInstead
    // gets a new reading by noting the new owner with an empty entry.
    const bool isSameOwner = image.spaceOwner == owner, isSameEntry = image.spaceEntry == ObjKey(space);
    // Threads may share an image that stays as it is.
    if (isSameOwner && isSameEntry) return;
    image.spaceOwner = owner;
    image.spaceEntry = ObjKey(space);
    // When its document has closed, the image is a copy, and the space may be one that a host has set.
    if (isSameOwner && !isNull(space)) image.colorSpace = colorSpaceOf(space);
}

std::vector<QabObj> decodeArrayOf(const QDEImageRec& image) { return elementsOf(entry(image, atom::Decode, atom::D)); }

/// Pairs each filter with its parameters.
std::vector<QDEFilterSpec> filtersOf(const QDEImageRec& image) {
    if (image.attributes) return image.filters;
    const std::vector<QabObj> names = listOf(entry(image, atom::Filter, atom::F));
    const QabObj parms = entry(image, atom::DecodeParms, atom::DP);
    std::vector<QDEFilterSpec> filters(names.size());
    // Parameters that are not an array go to each of the filters. A filter that is not a name gets
    // 0, so that the positions still match.
    for (size_t i = 0; i < names.size(); ++i)
        filters[i] = {.decodeParms = isArray(parms) ? at(parms, i) : parms, .name = asName(names[i]).value_or(0)};
    return filters;
}

}  // namespace

Ref<QDEImageRec> imageOf(QabObj stream, Ref<QDEColorSpaceRec> maskSpace) {
    auto image = QDEObjNew<QDEImageRec>();
    image->xobject = QDEWrapperCacheLookup<QDEXObjectRec>(stream);
    // Noting the XObject and its entry now keeps followXObject from reading the space a second
    // time while neither has changed.
    image->spaceOwner = ObjKey(stream);
    image->spaceEntry = ObjKey(get(stream, atom::ColorSpace));
    if (QabObjIsTrueValue(get(stream, atom::ImageMask))) {
        // The samples of a stencil only say where to paint, so the colour's space has to come from
        // the caller. Without one, making the element fails.
        require(bool(maskSpace));
        image->colorSpace = std::move(maskSpace);
    } else if (const QabObj space = get(stream, atom::ColorSpace); !isNull(space)) {
        image->colorSpace = colorSpaceOf(space);
    }
    return image;
}

// The space found in the data is kept in the image, so that they need not be searched again. The
// image owns the result, which lasts only until its space is replaced.
QDEColorSpaceRec* spaceOf(QDEImageRec& image) {
    followXObject(image);
    if (!image.colorSpace && image.xobject)
        if (const QabObj space = colourSpaceInData(image.xobject->object); !isNull(space))
            image.colorSpace = colorSpaceOf(space);
    return image.colorSpace.get();
}

// Attributes from a host are returned as they are. For other images they are put together from the
// dictionary at each call, so that changes to it show at once; a missing number counts as 0.
QDEImageAttrs attributesOf(QDEImageRec& image) {
    if (image.attributes) return *image.attributes;
    followXObject(image);
    const auto integer = [&](QUAtom key, QUAtom shortKey) { return asInt(entry(image, key, shortKey)).value_or(0); };
    const auto isTrue = [&](QUAtom key, QUAtom shortKey) { return QabObjIsTrueValue(entry(image, key, shortKey)); };

    QDEImageAttrs attrs{.width = integer(atom::Width, atom::W),
                        .height = integer(atom::Height, atom::H),
                        .bitsPerComponent = integer(atom::BitsPerComponent, atom::BPC),
                        .intent = getName(image.dictionary(), atom::Intent).value_or(QUAtomNull)};
    const QabObj mask = get(image.dictionary(), "Mask"_atom);
    if (image.xobject) attrs.flags |= QDEImageExternal;
    if (isTrue(atom::ImageMask, atom::IM)) attrs.flags |= QDEImageIsMask;
    if (isTrue(atom::Interpolate, atom::I)) attrs.flags |= QDEImageInterpolate;
    // Only a space that is already known counts here. Searching the data for one is left to
    // spaceOf.
    if (image.colorSpace && image.colorSpace->family == atom::Indexed) attrs.flags |= QDEImageIndexed;
    if (image.xobject && isDictOrStream(mask)) attrs.flags |= QDEImageMaskedByDict;
    if (image.xobject && isArray(mask)) attrs.flags |= QDEImageMaskedByColor;
    constexpr int32_t usualDepth = 8;
    // A stencil has one bit per sample whatever its dictionary says. This comes before the usual
    // depth, which would otherwise turn a missing entry into 8.
    if (attrs.flags & QDEImageIsMask) attrs.bitsPerComponent = 1;
    if (attrs.bitsPerComponent == 0) attrs.bitsPerComponent = usualDepth;

    std::vector<QabObj> decode = decodeArrayOf(image);
    if (decode.empty()) return attrs;
    attrs.flags |= QDEImageHasDecode;
    // Without this cut, a longer array in the dictionary would be written past the end of
    // attrs.decode.
    decode.resize(std::min(decode.size(), attributeDecodeValues));
    std::ranges::transform(decode, attrs.decode, QabNumberToFixed);
    return attrs;
}

int32_t sampleComponentsOf(QDEImageRec& image) {
    // The space of a stencil is that of its paint and says nothing about the samples: one painted
    // in DeviceCMYK still has 1 component, not 4.
    const QDEColorSpaceRec* space = attributesOf(image).flags & QDEImageIsMask ? nullptr : spaceOf(image);
    return space ? componentCount(space->object) : 1;
}

size_t dataLengthOf(QDEImageRec& image) {
    const QDEImageAttrs attrs = attributesOf(image);
    const size_t rowBits = checkedSize(attrs.width, attrs.bitsPerComponent, sampleComponentsOf(image));
    // Rows start on whole bytes, so the bits are rounded up per row and not for the whole image:
    // 10 pixels of 3 components at 1 bit are 30 bits, or 4 bytes, and 5 such rows take 20.
    return checkedSize((rowBits + 7) / 8, attrs.height);
}

}  // namespace nimbrel

using namespace nimbrel;

void QDEImageRec::drawInstead(Ref<QDEXObjectRec> copy) {
    xobject = std::move(copy);
    // followXObject reads the space only when the owner is the one noted, so the copy has to be
    // noted here.
    spaceOwner = ObjKey(xobject->object);
    spaceEntry = {};  // Has the space read again.
}

QUFixedRect QDEImageRec::boundingBox() {
    QUFixedRect box;
    QUFixedMatrixTransformRect(&box, &matrix, &imageSquare);
    return box;
}

// Maps the corners one by one, so that a turned image keeps its slant, which its bounding box
// loses. The hit tests rely on that.
QUFixedQuad QDEImageRec::quad() {
    QUFixedQuad quad = cornersOf(imageSquare);
    QUFixedMatrixTransformQuad(&matrix, quad);
    return quad;
}

QUBool QDEImageIsQabObj(QDEImage image) {
    return guarded([&] { return bool(checked<QDEImageRec>(image).xobject); });
}

void QDEImageGetQabObj(QDEImage image, QabObj* object) {
    guarded([&] {
        const auto& record = checked<QDEImageRec>(image);
        // An inline image that a host has made has no dictionary yet, and gives the null object.
        setIfGiven(object, record.xobject ? record.xobject->handOut() : record.inlineDict);
    });
}

QDEColorSpace QDEImageGetColorSpace(QDEImage image) {
    return guarded([&] { return spaceOf(checked<QDEImageRec>(image)); });
}

void QDEImageSetColorSpace(QDEImage image, QDEColorSpace space) {
    // Changes the element only, not the dictionary of its XObject. The space holds until
    // followXObject finds another entry there; with null, spaceOf may look for one in the data.
    guarded([&] { checked<QDEImageRec>(image).colorSpace = Ref(checkedOrNull<QDEColorSpaceRec>(space)); });
}

void QDEImageGetAttrs(QDEImage image, QDEImageAttrs* attrs, int32_t size) {
    guarded([&] {
        const QDEImageAttrs found = attributesOf(checked<QDEImageRec>(image));
        // The host says how large its record is, and no more than that is written.
        copyAtMost(&found, sizeof found, attrs, size);
    });
}

int32_t QDEImageGetDecodeArray(QDEImage image, QUFixed* values, int32_t capacity) {
    return guarded([&] {
        auto& record = checked<QDEImageRec>(image);
        std::vector<QUFixed> decode;
        if (!record.attributes)
            std::ranges::transform(decodeArrayOf(record), std::back_inserter(decode), QabNumberToFixed);
        else if (record.attributes->flags & QDEImageHasDecode)
            decode.assign(
                record.attributes->decode,
                record.attributes->decode + std::min(2 * size_t(sampleComponentsOf(record)), attributeDecodeValues));
        // Without a place for the values, the result is how many there are. Otherwise it is how
        // many were written: room for 2 of 6 values gives 2.
        if (!values) return int32_t(decode.size());
        const auto out = hostArray(values, std::min(capacity, int32_t(decode.size())));
        std::ranges::copy(std::span(decode).first(out.size()), out.begin());
        return int32_t(out.size());
    });
}

void QDEImageSetDecodeArray(QDEImage image, const QUFixed* values, int32_t count) {
    guarded([&] {
        auto& record = checked<QDEImageRec>(image);
        const auto decode = hostArray(values, count);
        if (record.attributes) {
            record.attributes->flags |= QDEImageHasDecode;
            // Fewer values than before replace only the first ones; the others stay.
            std::ranges::copy(decode.first(std::min(decode.size(), attributeDecodeValues)), record.attributes->decode);
            return;
        }
        const QabObj array = makeArray(QabObjGetDoc(record.dictionary()));
        for (const QUFixed value : decode) append(array, makeFixed(value));
        // An inline image gets the short key because entry prefers it: a value under the long one
        // could be hidden by an older short one.
        QabDictPut(record.dictionary(), record.xobject ? atom::Decode : atom::D, array);
    });
}

int32_t QDEImageGetFilterArray(QDEImage image, QDEFilterArray* filters) {
    return guarded([&] {
        const auto& record = checked<QDEImageRec>(image);
        const std::vector<QDEFilterSpec> found = filtersOf(record);
        // The specifications hold parameter objects of the stream, so it counts as handed out,
        // just as in QDEImageGetQabObj.
        if (filters && record.xobject) record.xobject->handOut();
        if (filters) std::ranges::copy(found, filters->filters);
        return int32_t(found.size());
    });
}

int32_t QDEImageGetDataLen(QDEImage image) {
    // A length that does not fit is given as the largest int32_t instead of wrapping round to a
    // negative number.
    return guarded([&] { return saturate<int32_t>(double(dataLengthOf(checked<QDEImageRec>(image)))); });
}

// QDEImageCreate sets this from its flags, but storeExternally clears it, so an image that was
// created as an external one answers false.
QUBool QDEImageDataIsEncoded(QDEImage image) {
    return guarded([&] { return checked<QDEImageRec>(image).madeFromEncoded; });
}
