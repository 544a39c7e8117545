// The data and the masks of images.
#include "document/resources/image_samples.h"
#include "edit/images/filters.h"
#include "edit/images/image.h"
#include "objects/copy.h"
#include "objects/streams/stream_open.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// Guards the functions that work on a stream: an inline image has none and fails here, before
// anything is changed.
QDEImageRec& externalImage(QDEImage image) {
    auto& record = checked<QDEImageRec>(image);
    require(bool(record.xobject));
    return record;
}

/// JPEG 2000 data may say by themselves what samples they have. New ones are like those.
void describeSamples(QDEImageRec& image) {
    // Has to run while the old data are still in place, since the depth and the space may be found
    // only there. Entries that the dictionary already has are left alone.
    const QabObj stream = image.xobject->object;
    if (!isJpx(stream)) return;
    const QDEImageAttrs attributes = attributesOf(image);
    const QDEColorSpaceRec* space = attributes.flags & QDEImageIsMask ? nullptr : spaceOf(image);
    if (!has(stream, atom::BitsPerComponent))
        QabDictPut(stream, atom::BitsPerComponent, makeInt(attributes.bitsPerComponent));
    if (space && !has(stream, atom::ColorSpace))
        QabDictPut(stream, atom::ColorSpace, storableIn(QabObjGetDoc(stream), space->object));
}

void replaceData(QDEImageRec& image, uint32_t dataFlags, const QDEFilterArray* filters, Stream& source) {
    const NewBundle made(image.dictionary());
    const QabObj stream = image.xobject->object;
    const bool encoded = dataFlags == QDEImageDataEncoded;
    // Encoded data without filters are taken to be encoded like the old ones, so Filter and
    // DecodeParms stay: a JPEG image remains one with new data.
    if (encoded && !filters) return QabStreamReplaceData(stream, &source, 0, nullObj, nullObj, /*encode=*/false, -1);

    describeSamples(image);
    const FilterEntries entries =
        filterEntries(QabObjGetDoc(stream), filtersIn(filters), encoded ? DataToStore::Encoded : DataToStore::ToEncode);
    // Plain data without filters are stored as they are. Only plain data with filters need the
    // encoders.
    const bool encode = !encoded && !isNull(entries.names);
    QabStreamReplaceData(stream, &source, 0, encode ? entries.names : nullObj, entries.encodeParms, encode, -1);
    // When the library encodes, the names go along with the data above. Otherwise the entry is set
    // here, and for plain data without filters it becomes null, so that nobody tries to decode
    // them.
    if (!encode) QabDictPut(stream, atom::Filter, entries.names);
    // Set in either case, since parameters left over from the old data would not suit the new
    // ones.
    QabDictPut(stream, atom::DecodeParms, entries.decodeParms);
}

void setMask(QDEImage image, QUAtom key, QDEImage mask) {
    guarded([&] {
        const QabObj stream = externalImage(image).xobject->object;
        const NewBundle made(stream);
        // Both images have to be XObjects. The mask may be from another document, so it is first
        // made storable in that of the image.
        QabDictPut(stream, key, storableIn(QabObjGetDoc(stream), externalImage(mask).xobject->object));
    });
}

/// An element for a mask, which lies where the image does.
QDEImage maskElement(const QDEImageRec& image, QabObj mask) {
    // A mask may itself be a stencil, and imageOf refuses a stencil without a space for its
    // colour. Gray and black serve for that.
    const auto gray = QDEColorSpaceFromFamily(atom::DeviceGray);
    const QDEColorValue black{};
    return QDEImageCreateFromQabObj(&mask, &image.matrix, gray.get(), &black);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDEImageGetData(QDEImage image, uint32_t, void* data) {
    guarded([&] {
        require(data != nullptr);
        auto& record = checked<QDEImageRec>(image);
        // The host's buffer has to hold this many bytes, the length that QDEImageGetDataLen
        // reports.
        const size_t length = dataLengthOf(record);
        const Bytes read = record.xobject
                               ? openImageSamples(record.xobject->object, sampleComponentsOf(record))->readAll(length)
                               : Bytes();
        // This is only a view, so the samples read above have to stay alive until they are copied.
        const ByteView samples = record.xobject ? read : record.data;
        const size_t available = std::min(samples.size(), length);
        const auto out = std::span(static_cast<uint8_t*>(data), length);
        std::ranges::copy(samples.first(available), out.begin());
        // Data that end early are filled up with zeros: 12 bytes for an image of 20 leave 8 to
        // clear. The host never gets back what its buffer held before.
        std::ranges::fill(out.subspan(available), 0);
    });
}

QUStm QDEImageGetDataStm(QDEImage image, uint32_t dataFlags) {
    return guarded([&] {
        QDEImageRec& record = externalImage(image);
        const QabObj stream = record.xobject->object;
        // Removes the encryption but not the filters, so what the host reads still needs decoding.
        if (dataFlags & QDEImageDataEncoded) return openStream(stream, QabOpenDecrypted);
        // JPEG 2000 data are opened as samples, for which the number of components has to be
        // known. For others, decoding the stream is enough.
        return isJpx(stream) ? openImageSamples(stream, sampleComponentsOf(record)) : openStream(stream);
    });
}

void QDEImageSetData(QDEImage image, uint32_t dataFlags, const void* data, int32_t length) {
    guarded([&] {
        auto& record = checked<QDEImageRec>(image);
        const auto bytes = hostArray(static_cast<const uint8_t*>(data), length);
        if (record.xobject) {
            MemoryStream source(bytes);
            // No filters are passed on: encoded data keep the entries of the stream, and plain
            // data are stored without a filter.
            replaceData(record, dataFlags, nullptr, source);
        } else {
            Bytes samples = std::move(record.data);
            // The size of inline data stays as it is, since the attributes determine it. For an
            // image of 12 bytes, 20 are cut to 12, while 8 replace only the first 8.
            std::ranges::copy(bytes.first(std::min(bytes.size(), samples.size())), samples.begin());
            // Goes through setInlineData to drop the encoded form, which would still show the old
            // picture.
            record.setInlineData(std::move(samples));
        }
    });
}

void QDEImageSetDataStm(QDEImage image, uint32_t dataFlags, const QDEFilterArray* filters, QUStm source) {
    guarded([&] {
        QDEImageRec& record = externalImage(image);
        require(source != nullptr);
        replaceData(record, dataFlags, filters, *source);
    });
}

QUBool QDEImageHasSMask(QDEImage image) {
    return guarded([&] {
        const auto& record = checked<QDEImageRec>(image);
        // Any value of the entry counts here, which is why QDEImageGetSMask has to check that it
        // is a stream.
        return record.xobject && has(record.xobject->object, atom::SMask);
    });
}

QUBool QDEImageHasMaskStream(QDEImage image) {
    return guarded([&] {
        const auto& record = checked<QDEImageRec>(image);
        // Mask can also be an array of colours to leave out. That is no stream and does not count.
        return record.xobject && getStream(record.xobject->object, "Mask"_atom);
    });
}

QDEImage QDEImageGetSMask(QDEImage image) {
    return guarded([&]() -> QDEImage {
        if (!QDEImageHasSMask(image)) return nullptr;
        const auto& record = checked<QDEImageRec>(image);
        const QabObj mask = get(record.xobject->object, atom::SMask);
        require(isStream(mask), error::ExpectedDict);
        return maskElement(record, mask);
    });
}

QDEImage QDEImageGetMaskStream(QDEImage image) {
    return guarded([&]() -> QDEImage {
        if (!QDEImageHasMaskStream(image)) return nullptr;
        const auto& record = checked<QDEImageRec>(image);
        // Needs no check of its own, since QDEImageHasMaskStream accepts nothing but a stream.
        return maskElement(record, get(record.xobject->object, "Mask"_atom));
    });
}

void QDEImageSetSMask(QDEImage image, QDEImage mask) { setMask(image, atom::SMask, mask); }

void QDEImageSetMaskStream(QDEImage image, QDEImage mask) { setMask(image, "Mask"_atom, mask); }
