// Images as hosts make, read and change them.
#include "edit/images/image.h"
#include "common/document_fixture.h"
#include "common/jpeg2000_file.h"
#include "common/sample_data.h"
#include "document/resources/xobject.h"
#include "filters/jpx.h"
#include "geometry/public_types.h"

namespace nimbrel::test {
namespace {

// Makes image elements from samples in memory or from streams in a small document, and compares
// what the image calls report with what went in. Samples made up by newImage go through
// QDEImageCreate, and the dictionaries in a TestDoc go through QDEImageCreateFromQabObj. The
// helper dataOf then reads an element's decoded data, while rowsOf reads an image XObject row by
// row, so that the two ways can be held against each other. An external image has its data in a
// stream behind its xobject field, where a test can also look at the raw bytes.
constexpr int32_t recordSize = sizeof(QDEImageAttrs);

using ImagePtr = Ref<QDEImageRec>;
// The calls return a plain handle together with its reference, which adopt takes over, so the
// result must not be released by hand as well. The cast is unchecked and fits image handles only.
ImagePtr own(QDEImage image) { return ImagePtr::adopt(static_cast<QDEImageRec*>(image)); }

std::string dataOf(const ImagePtr& image) {
    // The call that fills the string gets no buffer size, so the string must have the reported
    // length beforehand. Bytes that are not written would show up as question marks.
    std::string data(QDEImageGetDataLen(image.get()), '?');
    QDEImageGetData(image.get(), 0, data.data());
    return data;
}

std::string rowsOf(QDXObject image) {
    std::string rows;
    // The lambda captures nothing so that it can serve as a plain callback. The string reaches it
    // through the client pointer instead.
    const auto keep = [](const char* row, int32_t length, void* out) -> QUBool {
        static_cast<std::string*>(out)->append(row, length);
        return true;
    };
    QDXObjectGetData(image, keep, &rows);
    return rows;
}

/// Two by one samples in DeviceRGB, or a stencil as wide as `data` has bits.
ImagePtr newImage(uint32_t flags, std::string_view data, uint32_t dataFlags = 0,
                  const QDEFilterArray* filters = nullptr) {
    const bool stencil = flags & QDEImageIsMask;
    // One row must account for the data: two pixels of three 8-bit components take 6 bytes, as
    // "abcdef" has, and a stencil given the single byte "s" is 8 pixels wide. Encoded data may be
    // longer, since the width here is that of the decoded samples.
    const QDEImageAttrs attrs{.flags = flags,
                              .width = stencil ? int32_t(data.size() * 8) : 2,
                              .height = 1,
                              .bitsPerComponent = stencil ? 1 : 8};
    const auto rgb = QDEColorSpaceFromFamily(atom::DeviceRGB);
    return own(QDEImageCreate(&attrs, recordSize, &fixedIdentity, dataFlags, rgb.get(), nullptr, filters, nullptr,
                              data.data(), int32_t(data.size())));
}

TEST(ContentImages, TellTheDecodeArrayOfAnInlineImage) {
    const auto image = newImage(0, "abcdef");
    // Without a buffer the call only counts, and an image that was given no array counts none.
    EXPECT_EQ(QDEImageGetDecodeArray(image.get(), nullptr, 0), 0);
    // There is one pair of values for each component, so DeviceRGB takes 3 * 2 = 6. Each pair runs
    // from one to zero, which inverts its component.
    const QUFixed inverted[] = {QUFixedOne, 0, QUFixedOne, 0, QUFixedOne, 0};
    QDEImageSetDecodeArray(image.get(), inverted, 6);
    QUFixed values[6];
    EXPECT_EQ(QDEImageGetDecodeArray(image.get(), values, 6), 6);
    EXPECT_TRUE(std::ranges::equal(values, inverted));
}

TEST(ContentImages, KeepTheirDataInAStreamOrInTheElement) {
    const QDEFilterArray hex{.count = 1, .filters = {{.name = atom::ASCIIHexDecode}}};
    // Without QDEImageDataEncoded the data are plain samples, and the filter says how to encode
    // them for the stream.
    const auto external = newImage(QDEImageExternal | QDEImageInterpolate, "abcdef", 0, &hex);
    EXPECT_TRUE(QDEImageIsQabObj(external.get()));
    EXPECT_EQ(dataOf(external), "abcdef");
    EXPECT_EQ(asText(*readStream(external->xobject->object, 99)), "abcdef");
    // These are the stored bytes before any filter is undone: "a" is 61 in hexadecimal and "b" is
    // 62.
    EXPECT_EQ(openStream(external->xobject->object, QabOpenDecrypted)->readAll(4), Bytes({'6', '1', '6', '2'}));

    // Here the flag says that the data are encoded already, so they are taken as hexadecimal
    // digits up to the closing mark and come out as six samples.
    const auto decoded = newImage(0, "616263646566>", QDEImageDataEncoded, &hex);
    EXPECT_EQ(dataOf(decoded), "abcdef");
    EXPECT_TRUE(QDEImageDataIsEncoded(decoded.get()));
    // Two bytes replace only the first two samples, and the other four stay.
    QDEImageSetData(decoded.get(), 0, "xy", 2);
    EXPECT_EQ(dataOf(decoded), "xycdef");
    // This image lies in the element and has no stream of its own, so it can neither give one out
    // nor be cloned as an external image can.
    EXPECT_RAISES(QUErrBadParameter, QDEImageGetDataStm(decoded.get(), 0));
    EXPECT_EQ(QDEImageCreateClone(decoded.get()), nullptr);

    EXPECT_EQ(dataOf(newImage(QDEImageIsMask, "s")), "s");
    EXPECT_RAISES(QUErrBadParameter, QDEImageCreate(nullptr, 0, nullptr, 0, nullptr, nullptr, nullptr, nullptr, "", 0));
}

TEST(ContentImages, ReplaceTheirData) {
    const QDEFilterArray flate{.count = 1, .filters = {{.name = atom::FlateDecode}}};
    const auto image = newImage(QDEImageExternal, "abcdef", 0, &flate);
    const QabObj stream = image->xobject->object;
    EXPECT_EQ(QDEImageGetFilterArray(image.get(), nullptr), 1);

    // Plain data without a filter array leave no filter behind, otherwise readers would try to
    // inflate bytes that are not compressed. The handle was taken before the change, so the same
    // stream must have been altered in place.
    QDEImageSetData(image.get(), 0, "ghijkl", 6);
    EXPECT_EQ(dataOf(image), "ghijkl");
    EXPECT_FALSE(has(stream, atom::Filter));

    // A predictor of 1 means no prediction, so these parameters can be stored and found again
    // without changing how the data are read.
    const QabObj predictor = makeDict(QDEScratchDocGet(), {{atom::Predictor, makeInt(1)}});
    const QDEFilterArray hex{.count = 1, .filters = {{.decodeParms = predictor, .name = atom::ASCIIHexDecode}}};
    MemoryStream encoded(asBytes("6D6E6F707172>"));
    QDEImageSetDataStm(image.get(), QDEImageDataEncoded, &hex, &encoded);
    EXPECT_EQ(dataOf(image), "mnopqr");
    QDEFilterArray found{};
    EXPECT_EQ(QDEImageGetFilterArray(image.get(), &found), 1);
    EXPECT_EQ(found.filters[0].name, atom::ASCIIHexDecode);
    EXPECT_EQ(getInt(found.filters[0].decodeParms, atom::Predictor), 1);
}

/// Whatever parameters a host gives, those count that the encoders keep to.
TEST(ContentImages, StoreParametersThatDescribeTheirData) {
    const QabDoc scratch = QDEScratchDocGet();
    // A predictor of 12 would have a reader expect a tag byte before each row of 6 bytes. Given as
    // decodeParms only, it must not end up describing data that were encoded without such bytes.
    const QabObj predictor = makeDict(scratch, {{atom::Predictor, makeInt(12)}, {atom::Columns, makeInt(6)}});
    const QabObj group3 = makeDict(scratch, {{atom::K, makeInt(0)}, {atom::Columns, makeInt(16)}});
    const QDEFilterArray flate{.count = 1, .filters = {{.decodeParms = predictor, .name = atom::FlateDecode}}};
    const QDEFilterArray fax{.count = 1,
                             .filters = {{.decodeParms = group3, .encodeParms = group3, .name = atom::CCITTFaxDecode}}};
    const auto image = newImage(QDEImageExternal, "abcdef", 0, &flate);
    EXPECT_EQ(dataOf(image), "abcdef");
    // Sixteen columns of one bit make rows of 2 bytes, so these 6 bytes are three rows. None of
    // them is zero, which would end the literal early.
    MemoryStream rows(asBytes("\xF0\x0F\xFF\x01\x23\x45"));
    QDEImageSetDataStm(image.get(), 0, &fax, &rows);
    EXPECT_EQ(dataOf(image), "\xF0\x0F\xFF\x01\x23\x45");
}

/// The data have three channels, of which the dictionary counts one as a colour.
TEST(ContentImages, LeaveTheOpacityInJpeg2000DataOut) {
    Bytes pixels;
    for (int i = 0; i < 16 * 16; ++i) pixels.insert(pixels.end(), {200, 100, 50});
    const TestDoc doc(onePage("", "",
                              {stream("/Subtype/Image/Width 16/Height 16/BitsPerComponent 8/Filter/JPXDecode"
                                      "/ColorSpace/DeviceGray/SMaskInData 1",
                                      asText(QUJpxEncode(16, 16, /*grey=*/false, 0, pixels)))}));
    // Objects handed to onePage are numbered from 5, after its own four.
    const QabObj object = doc.obj(5);
    const std::string samples = dataOf(own(QDEImageCreateFromQabObj(&object, &fixedIdentity, nullptr, nullptr)));
    // One byte for each of the 16 * 16 pixels, although the data hold three channels.
    ASSERT_EQ(samples.size(), 256u);
    // The cast matters where char is signed, as 200 would otherwise be compared as -56. The
    // tolerance allows for small changes by the codec.
    for (const char sample : samples) EXPECT_NEAR(uint8_t(sample), 200, 2);
    EXPECT_EQ(rowsOf(acquireXObject(object)), samples);
}

/// Where the dictionary says nothing about the samples, the data do.
TEST(ContentImages, TakeTheirColoursFromJpeg2000DataWithoutASpace) {
    const std::string lastIsOpacity = box("cdef", fromHex("0004000000000001000100000002000200000003000300010000"));
    // Two pixels of four bytes each: 10 20 30 80 and 40 50 60 70. The last byte of each pixel is
    // the opacity and is absent from the colours expected below.
    const std::string file = jp2Of(fromHex("1020308040506070"), colourBox(Srgb) + lastIsOpacity);
    const TestDoc doc(onePage("", "", {stream("/Subtype/Image/Width 2/Height 1/Filter/JPXDecode", file)}));
    const QabObj object = doc.obj(5);
    const auto image = own(QDEImageCreateFromQabObj(&object, &fixedIdentity, nullptr, nullptr));
    const std::string colours = fromHex("102030405060");
    EXPECT_TRUE(isName(static_cast<QDEColorSpaceRec*>(QDEImageGetColorSpace(image.get()))->object, atom::DeviceRGB));
    EXPECT_EQ(dataOf(image), colours);
    EXPECT_EQ(drain(StreamPtr(QDEImageGetDataStm(image.get(), 0))), colours);
    // Asked for encoded data, the image gives the whole file as it was stored, opacity included.
    EXPECT_EQ(drain(StreamPtr(QDEImageGetDataStm(image.get(), QDEImageDataEncoded))), file);

    const QDXObject xobject = acquireXObject(object);
    EXPECT_EQ(QDXObjectGetDataLength(xobject), 6);
    EXPECT_EQ(rowsOf(xobject), colours);
}

/// JPEG 2000 data say what samples they have; others don't.
TEST(ContentImages, DescribeTheSamplesThatReplaceJpeg2000Data) {
    const std::string encoded(asText(QUJpxEncode(16, 16, /*grey=*/true, 0, Bytes(256, 200))));
    const TestDoc doc(onePage("", "", {stream("/Subtype/Image/Width 16/Height 16/Filter/JPXDecode", encoded)}));
    const QabObj object = doc.obj(5);
    const auto image = own(QDEImageCreateFromQabObj(&object, &fixedIdentity, nullptr, nullptr));
    // The replacement is 16 * 16 plain bytes that cannot describe themselves, so the dictionary
    // has to gain the depth and colour space it did without before. The temporary string lives
    // until the call has returned.
    QDEImageSetData(image.get(), 0, std::string(256, 'x').data(), 256);
    EXPECT_EQ(getInt(object, atom::BitsPerComponent), 8);
    EXPECT_TRUE(isName(get(object, atom::ColorSpace), atom::DeviceGray));
}

TEST(ContentImages, DescribeWhatTheirDictionariesSay) {
    const TestDoc doc(onePage("", "",
                              {stream("/Subtype/Image/Width 10/Height 3/ImageMask true/Mask 6 0 R", ""),
                               stream("/Subtype/Image/Width 1/Height 1/ColorSpace[/Indexed/DeviceRGB 1<000000FFFFFF>]"
                                      "/Decode[0 1 0 1 0 1]/SMask/None/Mask[0 0]",
                                      "x")}));
    const auto element = [&](uint32_t number) {
        const QabObj object = doc.obj(number);
        const auto gray = QDEColorSpaceFromFamily(atom::DeviceGray);
        return own(QDEImageCreateFromQabObj(&object, &fixedIdentity, gray.get(), nullptr));
    };
    QDEImageAttrs attrs;
    const auto stencil = element(5);
    QDEImageGetAttrs(stencil.get(), &attrs, recordSize);
    EXPECT_EQ(attrs.flags, QDEImageExternal | QDEImageIsMask | QDEImageMaskedByDict);
    EXPECT_EQ(attrs.bitsPerComponent, 1);
    // The stream is empty, so the length comes from the dictionary: 10 pixels of one bit round up
    // to 2 bytes a row, times 3 rows.
    EXPECT_EQ(QDEImageGetDataLen(stencil.get()), 6);
    // Object 5 names object 6 as its mask, and both ways of reaching that object must end at the
    // same one.
    EXPECT_EQ(own(QDEImageGetMaskStream(stencil.get()))->xobject->object.bits, element(6)->xobject->object.bits);

    const auto indexed = element(6);
    QDEImageGetAttrs(indexed.get(), &attrs, recordSize);
    EXPECT_EQ(attrs.flags, QDEImageExternal | QDEImageIndexed | QDEImageHasDecode | QDEImageMaskedByColor);
    QUFixed values[6] = {};
    // An indexed image has one component and needs two values, but the array is reported with the
    // six that the dictionary has.
    EXPECT_EQ(QDEImageGetDecodeArray(indexed.get(), nullptr, 0), 6);
    // A smaller buffer limits how many values are written, and the result counts those written.
    EXPECT_EQ(QDEImageGetDecodeArray(indexed.get(), values, 2), 2);
    EXPECT_EQ(values[1], QUFixedOne);
    EXPECT_FALSE(QDEImageHasMaskStream(indexed.get()));
    // The soft mask is the name None here and not a stream, which the getter refuses.
    EXPECT_RAISES(error::ExpectedDict, QDEImageGetSMask(indexed.get()));

    // Setting a mask replaces that name, after which the same getter succeeds.
    QDEImageSetSMask(indexed.get(), stencil.get());
    EXPECT_TRUE(own(QDEImageGetSMask(indexed.get())));
    const auto clone = own(QDEImageCreateClone(indexed.get()));
    // The clone has a record of its own for its XObject, with the same data.
    EXPECT_NE(clone->xobject, indexed->xobject);
    EXPECT_EQ(dataOf(clone), "x");
}

}  // namespace
}  // namespace nimbrel::test
