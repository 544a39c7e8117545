/*
 * Turns the streams of forms and images into cached records and answers the exported queries from
 * them. A record's attributes hold what the dictionary says; completeAttrs adds, on a copy and
 * when a query needs it, what JPEG 2000 data supply. The readers also run on records that exist
 * already, so they must overwrite what an earlier reading left.
 */
#include "document/resources/xobject.h"

#include <algorithm>
#include <cstring>

#include "document/number_arrays.h"
#include "document/resources/color_components.h"
#include "document/resources/image_samples.h"
#include "document/resources/resource_cache.h"
#include "objects/access.h"
#include "objects/streams/stream_open.h"
#include "support/atoms.h"
#include "support/checked.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

int32_t componentCount(const QDImageAttrs& attrs) {
    return attrs.imageMask ? 1 : QDColorSpaceFamilyNumComps(attrs.colorSpaceFamily, attrs.colorSpace);
}

void readForm(QDXObjectRec& form) {
    QDArrayToFixedRect(get(form.object, atom::BBox), &form.bbox);
    QDArrayToFixedMatrix(get(form.object, atom::Matrix), &form.matrix);
}

/// With what JPEG 2000 data say where the dictionary leaves it to them.
QDImageAttrs completeAttrs(const QDXObjectRec& image) {
    QDImageAttrs attrs = image.attrs;
    if (image.subtype != atom::Image || attrs.imageMask || !isJpx(image.object)) return attrs;
    // A depth of 0 stands for one that the dictionary does not give; see QDImageAttrsRead.
    if (attrs.bitsPerComponent == 0) attrs.bitsPerComponent = 8;
    if (isNull(attrs.colorSpace)) {
        attrs.colorSpace = valueOr(nullObj, [&] { return colourSpaceInData(image.object); });
        attrs.colorSpaceFamily = colorSpaceFamily(attrs.colorSpace);
    }
    // Depth and component count may have changed above, and the length depends on both.
    attrs.dataLength = imageDataLength(attrs);
    return attrs;
}

void readImage(QDXObjectRec& image) {
    QDImageAttrsRead(image.object, &image.attrs);
    // Set to null for other colour spaces, so an image that is read again does not keep the table
    // of a former one.
    image.lookup = image.attrs.indexed ? QDColorSpaceCacheAcquireIndexed(image.attrs.colorSpace) : nullptr;
}

void readXObject(QDXObjectRec& xobject) {
    xobject.subtype = getName(xobject.object, atom::Subtype).value_or(0);
    require(xobject.subtype == atom::Form || xobject.subtype == atom::Image, error::UnknownXObjectType);
    if (xobject.subtype == atom::Form)
        readForm(xobject);
    else
        readImage(xobject);
}

std::unique_ptr<QDXObjectRec> QDXObjectNew(QabObj stream) {
    auto xobject = std::make_unique<QDXObjectRec>();
    xobject->object = stream;
    readXObject(*xobject);
    return xobject;
}

}  // namespace

QDXObject acquireXObject(QabObj stream) {
    require(isDictOrStream(stream), error::UnknownXObjectType);
    return QDResCacheAcquireInPlace<QDXObjectRec>(
               stream, [&] { return QDXObjectNew(stream); }, readXObject)
        .get();
}

QDXObject acquireXObject(QUAtom name, QabObj resources) {
    const QabObj stream = findResource(resources, atom::XObject, name);
    return isNull(stream) ? nullptr : acquireXObject(stream);
}

bool hasExternalData(QabObj image) { return isDict(get(image, atom::F)) || isString(get(image, atom::F)); }

void QDImageReadDecode(QabObj image, QDImageAttrs* attrs) {
    const QabObj decode = get(image, atom::D, atom::Decode);
    attrs->hasDecode = !isNull(decode);
    if (!attrs->hasDecode) return;
    require(isArray(decode), error::BadDecodeArray);
    // Elements beyond the room in `decode` are ignored, and unreadable ones count as 0. A short
    // array leaves the remaining places as they were, which is 0 after the memset in
    // QDImageAttrsRead.
    for (size_t i = 0; i < std::min(lengthOf(decode), std::size(attrs->decode)); ++i)
        attrs->decode[i] = asFixed(at(decode, i)).value_or(0);
}

int32_t imageDataLength(const QDImageAttrs& attrs) {
    // The row of one component is rounded up to whole bytes by itself. With width 10, 1 bit, 3
    // components and height 5, it takes (10 + 7) / 8 = 2 bytes, and the result is 2 * 5 * 3 = 30.
    // The product is taken in double, so it can pass the 32-bit range before saturate limits it; a
    // negative one becomes 0.
    const int64_t componentRowBytes = (int64_t(attrs.width) * attrs.bitsPerComponent + 7) / 8;
    return std::max(0, saturate(double(componentRowBytes) * attrs.height * componentCount(attrs)));
}

void QDImageAttrsRead(QabObj image, QDImageAttrs* attrs) {
    std::memset(attrs, 0, sizeof *attrs);
    attrs->width = QabIntegerValue(get(image, atom::Width));
    attrs->height = QabIntegerValue(get(image, atom::Height));
    attrs->imageMask = QabObjIsTrueValue(get(image, atom::ImageMask));
    attrs->interpolate = QabObjIsTrueValue(get(image, atom::Interpolate));
    // A mask has 1 bit whatever its dictionary says.
    attrs->bitsPerComponent = attrs->imageMask ? 1 : getInt(image, atom::BitsPerComponent).value_or(0);
    QDImageReadDecode(image, attrs);

    if (!attrs->imageMask) {
        attrs->colorSpace = get(image, atom::ColorSpace);
        attrs->colorSpaceFamily = colorSpaceFamily(attrs->colorSpace);
        attrs->indexed = attrs->colorSpaceFamily == atom::Indexed && isArray(attrs->colorSpace);
        if (attrs->indexed) attrs->hival = hivalOf(attrs->colorSpace);
    }
    attrs->dataLength = imageDataLength(*attrs);
}

}  // namespace nimbrel

using namespace nimbrel;

QUAtom QDXObjectGetSubtype(QDXObject xobject) { return xobject->subtype; }

QabObj QDXObjectGetQabObj(QDXObject xobject) { return xobject->object; }

int32_t QDXObjectGetDataLength(QDXObject xobject) {
    return guarded([&] { return completeAttrs(*xobject).dataLength; });
}

void QDImageGetAttrs(QDXObject image, QDImageAttrs* attrs, int32_t size) {
    guarded([&] {
        const QDImageAttrs found = completeAttrs(*image);
        // A caller whose structure is smaller gets the leading part.
        copyAtMost(&found, sizeof found, attrs, size);
    });
}

void QDImageColorSpaceGetIndexLookup(QDXObject image, uint8_t* table, int32_t size) {
    if (image->lookup) copyAtMost(image->lookup->data(), image->lookup->size(), table, size);
}

void QDXObjectEnumFilters(QDXObject xobject, HostProc<QUBool(const char*, QabObj, void*)> proc, void* clientData) {
    guarded([&] {
        require(xobject && proc);
        const std::vector<QabObj> filters = listOf(get(xobject->object, atom::Filter));
        std::vector<QabObj> parameters = listOf(get(xobject->object, atom::DecodeParms));
        // Makes the two lists equally long: a filter without parameters gets a default object, and
        // surplus parameters are dropped.
        parameters.resize(filters.size());
        for (size_t i = 0; i < filters.size(); ++i)
            if (!proc(atomName(QabNameValue(filters[i])).data(), parameters[i], clientData)) break;
    });
}

void QDXObjectGetData(QDXObject image, HostProc<QUBool(const char*, int32_t, void*)> proc, void* clientData) {
    guarded([&] {
        require(image && proc);
        if (image->subtype != atom::Image) return;
        const QDImageAttrs attrs = completeAttrs(*image);
        // One row with its components together, rounded up once: width 10 with 3 components of 1
        // bit takes (30 + 7) / 8 = 4 bytes.
        std::string row((checkedSize(attrs.width, componentCount(attrs), attrs.bitsPerComponent) + 7) / 8, '\0');
        const StreamPtr data = openImageSamples(image->object, componentCount(attrs));
        for (bool more = true; more;) {
            const size_t length = data->read(row.data(), row.size());
            // Unless `proc` stops earlier, its last call gets less than a full row, or 0 bytes
            // when the data end exactly with a row. The test for 0 also ends the loop when the row
            // itself is empty and each read would count as full.
            more = proc(row.data(), int32_t(length), clientData) && length == row.size() && length > 0;
        }
    });
}
