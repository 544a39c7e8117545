// Making images, from data or as copies.
#include "document/resources/resource_parts.h"
#include "edit/images/filters.h"
#include "edit/images/image.h"
#include "objects/copy.h"
#include "objects/streams/stream_open.h"
#include "support/host_record.h"

namespace nimbrel {
namespace {

/// The state of a new image: the default one, but for the colour to fill with.
GStatePtr stateOf(QDEColorSpaceRec* fillSpace, const QDEColorValue* color) {
    const GStatePtr defaults = defaultGState();
    // Works on a copy, since the default state is shared and must stay as it is.
    GState state = *defaults;
    if (fillSpace) state.fillColor.space = fillSpace;
    if (color) {
        // The results are not used: these calls are there to refuse a wrong handle before the
        // colour goes into the state. Null is allowed for both.
        checkedOrNull<QDEDeviceNColorsRec>(color->deviceNColors);
        checkedOrNull<QDEPatternRec>(color->pattern);
        state.fillColor.value = *color;
    }
    return QDEGStateIntern(state);
}

QabObj imageDict(QDEImageRec& image, const FilterEntries& filters) {
    const QabDoc scratch = QDEScratchDocGet();
    const QDEImageAttrs& attrs = *image.attributes;
    // A flag that is not set gives the null object, which in a dictionary means the same as no
    // entry.
    const auto flag = [&](uint32_t bit) { return attrs.flags & bit ? makeBool(true) : nullObj; };
    const QabObj dict = makeDict(scratch, {{atom::Type, makeName(atom::XObject)},
                                           {atom::Subtype, makeName(atom::Image)},
                                           {atom::Name, makeName("XImg"_atom)},
                                           {atom::Width, makeInt(attrs.width)},
                                           {atom::Height, makeInt(attrs.height)},
                                           {atom::BitsPerComponent, makeInt(attrs.bitsPerComponent)},
                                           {atom::ColorSpace, storableIn(scratch, image.colorSpace->object)},
                                           {atom::ImageMask, flag(QDEImageIsMask)},
                                           {atom::Interpolate, flag(QDEImageInterpolate)},
                                           {atom::Filter, filters.names},
                                           {atom::DecodeParms, filters.decodeParms}});
    // Both values mean that there is no intent: 0 is what a cleared record holds, and QUAtomNull
    // is what attributesOf reports.
    if (attrs.intent != 0 && attrs.intent != QUAtomNull) QabDictPut(dict, atom::Intent, makeName(attrs.intent));
    if (!(attrs.flags & QDEImageHasDecode)) return dict;

    const bool isStencil = attrs.flags & QDEImageIsMask;
    // Decode has a lowest and a highest value per component: 6 for an RGB image, but 2 for a
    // stencil, whatever space its paint has. The fixed array of the attributes sets the upper
    // limit.
    const size_t needed = 2 * (isStencil ? 1 : componentCount(image.colorSpace->object));
    const QabObj decode = makeArray(scratch);
    for (const QUFixed value : std::span(attrs.decode).first(std::min(needed, std::size(attrs.decode))))
        append(decode, makeFixed(value));
    QabDictPut(dict, atom::Decode, decode);
    return dict;
}

/// Moves the data of an image into a stream of the scratch document.
void storeExternally(QDEImageRec& image, Stream& source) {
    const QabDoc scratch = QDEScratchDocGet();
    // Data that came encoded are stored untouched with the host's parameters. Others are encoded
    // on the way into the stream, and their parameters describe what the encoders write.
    const FilterEntries filters =
        filterEntries(scratch, image.filters, image.madeFromEncoded ? DataToStore::Encoded : DataToStore::ToEncode);
    const QabObj stream = QabNewStream(scratch, /*indirect=*/true, &source, 0, /*encode=*/!image.madeFromEncoded,
                                       imageDict(image, filters), filters.encodeParms, -1);
    image.xobject = QDEWrapperCacheLookup<QDEXObjectRec>(stream);
    // From here on the stream's dictionary counts. Attributes left in place would hide it from
    // attributesOf and filtersOf. They can go only now, because imageDict and the choice of
    // encoding above still need them.
    image.attributes.reset();
    image.filters.clear();
    image.madeFromEncoded = false;
    spaceOf(image);  // Takes note of the stream, so that threads which share the image need not.
}

Bytes readInlineData(QDEImageRec& image, Stream& source) {
    const size_t size = dataLengthOf(image);
    Bytes data;
    if (image.madeFromEncoded) {
        // An inline image keeps decoded samples, so encoded input is decoded at once with the
        // host's filters and parameters.
        const FilterEntries filters = filterEntries(QDEScratchDocGet(), image.filters, DataToStore::Encoded);
        // The source is only borrowed and still belongs to the caller when the chain is gone.
        const StreamPtr decoded = QUStmBuildDecodeChain(nullObj, borrow(source), filters.names, filters.decodeParms);
        require(decoded != nullptr);
        data = decoded->readAll(size);
    } else {
        data = source.readAll(size);
    }
    // Brings short input up to the full size, on which QDEImageSetData relies when it overwrites
    // the samples in place.
    data.resize(size);
    return data;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDEImage QDEImageCreate(const QDEImageAttrs* attrs, int32_t size, const QUFixedMatrix* matrix, uint32_t dataFlags,
                        QDEColorSpace space, const QDEColorValue* color, const QDEFilterArray* filters, QUStm source,
                        const void* data, int32_t length) {
    return guarded([&] {
        // One of the two inputs is enough; if both are given, the stream is used.
        require(attrs && matrix && (source || data));
        const NewBundle made;
        auto image = QDEObjNew<QDEImageRec>();
        // Attributes and space have to be set before the data are read, because dataLengthOf works
        // out the size from them.
        image->attributes = recordFromHost(*attrs, size);
        image->colorSpace = Ref(&checked<QDEColorSpaceRec>(space));
        const auto given = filtersIn(filters);
        image->filters.assign(given.begin(), given.end());
        image->madeFromEncoded = dataFlags & QDEImageDataEncoded;
        image->setMatrix(*matrix);
        image->gstate = stateOf(image->colorSpace.get(), color);

        // Without a positive length, the data in memory are taken to be as long as the attributes
        // make them.
        const size_t dataLength = length > 0 ? length : dataLengthOf(*image);
        MemoryStream memory(data, source ? 0 : dataLength);
        Stream& input = source ? *source : memory;
        if (image->attributes->flags & QDEImageExternal)
            storeExternally(*image, input);
        else
            image->data = readInlineData(*image, input);
        return image;
    });
}

QDEImage QDEImageCreateFromQabObj(const QabObj* xobject, const QUFixedMatrix* matrix, QDEColorSpace space,
                                  const QDEColorValue* color) {
    return guarded([&] {
        require(xobject && matrix);
        // The given space is used only for a stencil, which fails without one. Other images take
        // theirs from the XObject.
        auto image = imageOf(*xobject, Ref(checkedOrNull<QDEColorSpaceRec>(space)));
        image->setMatrix(*matrix);
        // A stencil is painted with the given colour. Another image gets the default state if its
        // dictionary names a space; if not, no state is set here.
        const bool isStencil = attributesOf(*image).flags & QDEImageIsMask;
        if (isStencil)
            image->gstate = stateOf(image->colorSpace.get(), color);
        else if (image->colorSpace)
            image->gstate = stateOf(nullptr, nullptr);
        return image;
    });
}

QDEImage QDEImageCreateClone(QDEImage image) {
    return guarded([&]() -> Ref<QDEImageRec> {
        auto& source = checked<QDEImageRec>(image);
        // Only an XObject can be cloned; an inline image gives null.
        if (!source.xobject) return nullptr;
        return valueOr<Ref<QDEImageRec>>(nullptr, [&] {
            const NewBundle made;
            auto clone = copyOf(source, QDECopyState);
            OwnCopies copies;
            // The clone gets a stream of its own, so that new data for one image do not show in
            // the other. It is set without drawInstead, so followXObject just notes the new owner
            // and the clone keeps the space it has.
            clone->xobject = QDEWrapperCacheLookup<QDEXObjectRec>(ownCopyOf(source.xobject->object, copies));
            // The clip is copied as well, so that the two images do not share one that can be
            // changed.
            if (source.clip) clone->clip = source.clip->copy();
            return clone;
        });
    });
}
