/*
 * Recodes images with codecs that make them shorter, after duplicates have been merged so that
 * each group of copies is handled once. For the first image of a group the dictionary is summed
 * up, a filter is chosen and doubtful cases are turned away; then the samples are decoded, encoded
 * anew and put into the same object. `ImagesPass` holds what the images share: the budget of
 * sample bytes, the JPEG coarseness to compare with and the version that the new codecs need. The
 * sizes at which images are drawn come from `job.imageUses`, which has to be filled before.
 */
#include "save/optimize_images.h"

#include <cmath>

#include "document/resources/color_components.h"
#include "filters/dct.h"
#include "filters/flate.h"
#include "filters/jbig2.h"
#include "filters/jpx.h"
#include "objects/copy.h"
#include "objects/streams/stream.h"
#include "objects/streams/stream_open.h"
#include "save/merge_duplicates.h"
#include "save/recoded_image.h"
#include "support/call_bounds.h"
#include "support/checked.h"
#include "support/files/bounded_read.h"

namespace nimbrel {
namespace {

bool isImageCodec(QUAtom filter) {
    return filter == atom::CCITTFaxDecode || filter == atom::DCTDecode || filter == atom::JBIG2Decode ||
           filter == atom::JPXDecode;
}

/// 0 for a list without any of the filters that matter.
QUAtom QDOptPrimaryFilter(QabObj filter) {
    // A single name is returned whatever it is. In a list an image codec wins over the general
    // filters: Flate followed by DCT gives DCT, ASCII85 followed by LZW gives LZW, and ASCII85
    // alone gives 0.
    if (!isArray(filter)) return asName(filter).value_or(0);
    QUAtom general = 0;
    for (const QabObj element : elementsOf(filter)) {
        const QUAtom name = asName(element).value_or(0);
        if (isImageCodec(name)) return name;
        if (name == atom::FlateDecode || name == atom::LZWDecode) general = name;
    }
    return general;
}

bool isMask(QabObj image) { return getBool(image, atom::ImageMask).value_or(false); }

/// The colours that do not show are given by their exact samples.
bool hasColourKey(QabObj image) { return isArray(get(image, "Mask"_atom)); }

// True for 0 1 0 1 and so on, and for an image without Decode. An inverting pair 1 0 fails at its
// first value.
bool hasPlainDecode(QabObj image) {
    const std::vector<QabObj> values = elementsOf(get(image, atom::Decode));
    for (size_t i = 0; i < values.size(); ++i)
        if (asNumber(values[i]) != float(i % 2)) return false;
    return true;
}

// Missing entries get defaults that later steps rely on. `channels` is 0 where no colour space is
// stated, as in masks and in JPEG 2000 images that carry their own. A missing length becomes 0,
// which no new data can undercut, so such an image changes only if `mustChangeCodec` says so.
SourceImage describe(QabObj stream, const ImageUse& use) {
    const QabObj space = get(stream, atom::ColorSpace);
    const QUAtom filter = QDOptPrimaryFilter(get(stream, atom::Filter));
    const bool isBilevel = isMask(stream) || filter == atom::CCITTFaxDecode || filter == atom::JBIG2Decode;
    return {.stream = stream,
            .width = getInt(stream, atom::Width).value_or(0),
            .height = getInt(stream, atom::Height).value_or(0),
            .bitsPerComponent = getInt(stream, atom::BitsPerComponent).value_or(isBilevel ? 1 : 8),
            .channels = isNull(space) ? 0 : QDColorSpaceNumComps(space),
            .length = getInt(stream, atom::Length).value_or(0),
            .filter = filter,
            .use = use};
}

/// For 8-bit samples that are not JPEG 2000 yet. 0 to leave them alone.
QUAtom filterForBytes(const SourceImage& image, bool prefersJpeg) {
    constexpr int32_t smallSide = 128;           // given
    constexpr double largestForJpeg2000 = 6000;  // given
    if (image.filter == atom::RunLengthDecode && image.width < smallSide && image.height < smallSide)
        return atom::FlateDecode;
    // Samples of an indexed space are positions in a palette, and a lossy codec would turn them
    // into other colours.
    if (colorSpaceFamily(get(image.stream, atom::ColorSpace)) == atom::Indexed) return 0;
    if (image.channels == 4) return atom::DCTDecode;
    if (image.channels != 1 && image.channels != 3) return 0;
    // Compares the side of a square of equal area: 9000 by 4500 pixels give about 6364, so that
    // image becomes JPEG.
    const bool isHuge = std::sqrt(double(image.width) * image.height) > largestForJpeg2000;
    return prefersJpeg || isHuge ? atom::DCTDecode : atom::JPXDecode;
}

// Returns 0 to leave the image alone. The result may equal the present filter: JPEG and JPEG 2000
// images can be encoded again with the same codec, if later checks allow it.
QUAtom chooseFilter(const SourceImage& image, bool prefersJpeg) {
    const QabObj filter = get(image.stream, atom::Filter);
    if (isNull(filter)) return atom::FlateDecode;
    if (!isName(filter) && !isArray(filter)) return 0;
    switch (image.filter) {
        case atom::CCITTFaxDecode: return atom::JBIG2Decode;
        case atom::JBIG2Decode: return 0;
        case atom::JPXDecode: return prefersJpeg ? atom::DCTDecode : atom::JPXDecode;
        case atom::FlateDecode:
        case atom::LZWDecode:
            // A mask has no colour space, thus 0 channels. With Flate or LZW it falls through,
            // fails the test for 8 bits and stays. A mask with CCITT data does become JBIG2.
            if (image.bitsPerComponent == 1 && image.channels == 1) return atom::JBIG2Decode;
            [[fallthrough]];
        case atom::DCTDecode:
        case atom::RunLengthDecode: return image.bitsPerComponent == 8 ? filterForBytes(image, prefersJpeg) : 0;
        default: return atom::FlateDecode;
    }
}

// Turns away images whose look depends on exact samples or on entries that the new codec would
// treat differently. Lossless targets pass at once.
bool wouldSuffer(const SourceImage& image, QUAtom newFilter) {
    const QabObj stream = image.stream;
    const bool isLossy = newFilter == atom::DCTDecode || newFilter == atom::JPXDecode;
    if (!isLossy) return false;
    // The colours behind a matte are magnified where the mask is thin, and errors with them.
    if (hasColourKey(stream) || isMask(stream) || has(get(stream, atom::SMask), "Matte"_atom)) return true;
    const bool wasJpeg2000 = image.filter == atom::JPXDecode;
    // Readers apply Decode to all data but JPEG 2000.
    if ((wasJpeg2000 || newFilter == atom::JPXDecode) && !hasPlainDecode(stream)) return true;
    // Opacity inside the JPEG 2000 data would be lost, and `replace` states 8 bits for what it
    // makes from such data.
    return wasJpeg2000 && (getInt(stream, "SMaskInData"_atom).value_or(0) != 0 || image.bitsPerComponent != 8 ||
                           colorSpaceFamily(get(stream, atom::ColorSpace)) == atom::Indexed);
}

/// Whether the new data may be longer than the old. A host asks for JPEG because readers lack JPEG 2000. Data without a
/// codec get one that all readers have.
bool mustChangeCodec(const SourceImage& image, QUAtom newFilter) {
    return image.filter == 0 || (image.filter == atom::JPXDecode && newFilter == atom::DCTDecode);
}

/// Data that are not of the size which the dictionary states would come out sheared.
std::optional<Bytes> readSamples(const SourceImage& image) {
    // Each row is padded to whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2 bytes. Without a
    // colour space an image that is no mask gets size 0 and is refused.
    const int32_t pixelBits = isMask(image.stream) ? 1 : image.bitsPerComponent * image.channels;
    const size_t size = checkedSize((checkedSize(image.width, pixelBits) + 7) / 8, image.height);
    if (size == 0 || size > limit::recompressedBytes) return std::nullopt;
    const StreamPtr data = QUStmOpenStreamDecoded(image.stream, ExternalData::Ignore, {.refuseBlanks = true});
    if (!data) return std::nullopt;
    Bytes samples(size);
    // Both ends are checked: data that stop early fail the first test, and data that go on after
    // the last row fail the second.
    const bool isWhole = data->read(samples) == size && data->peekByte() == Stream::End;
    return isWhole ? std::optional(std::move(samples)) : std::nullopt;
}

/// In the colours that the dictionary states, or else in grey or RGB.
std::optional<DecodedPixels> readJpeg2000(const SourceImage& image) {
    // The decoder must agree with the dictionary on width, height and number of channels, as the
    // result is written under that dictionary. An image stated as RGB whose data hold four
    // channels is refused.
    if (!isJpx(image.stream)) return std::nullopt;
    const Bytes data = readWithin(*openJpxData(image.stream), limit::bufferBytes);
    // Few colours would be blurred.
    if (hasPalette(data)) return std::nullopt;
    MemoryStream source(data);
    const auto decoder = QUJpxDecoderOpen(source, {.convertColour = image.channels == 0});
    if (!decoder || !decoder->storesBytes() || std::cmp_not_equal(decoder->width(), image.width) ||
        std::cmp_not_equal(decoder->height(), image.height))
        return std::nullopt;
    const auto channels = int32_t(decoder->numChannels());
    // Without a stated space just 1 or 3 channels will do, because `replace` then has to name
    // DeviceGray or DeviceRGB.
    if (image.channels == 0 ? channels != 1 && channels != 3 : channels != image.channels) return std::nullopt;
    const size_t size = checkedSize(image.width, image.height, channels);
    if (size > limit::recompressedBytes) return std::nullopt;
    return DecodedPixels{image.width, image.height, channels, decoder->readAll(size)};
}

std::optional<DecodedPixels> readPixels(const SourceImage& image) {
    if (image.filter == atom::JPXDecode) return readJpeg2000(image);
    auto samples = readSamples(image);
    if (!samples) return std::nullopt;
    return DecodedPixels{image.width, image.height, image.channels, std::move(*samples)};
}

/// How many bytes of samples a pass may recode. Scans have some thirty for each byte of the file, and screenshots a
/// hundred. Since time would decide otherwise, it is given for all of them.
int64_t mostSampleBytes(const SaveJob& job) {
    constexpr int64_t inAnyFile = int64_t(1) << 26, perFileByte = 100;
    // For a file of 1,000,000 bytes this gives 67,108,864 + 100,000,000 = 167,108,864 bytes.
    return inAnyFile + perFileByte * job.objects->file.length;
}

// One instance serves all images of a save, so that the budget and the needed version add up over
// them.
class ImagesPass {
public:
    explicit ImagesPass(const SaveJob& job) : job_(job), sampleBytesLeft_(mostSampleBytes(job)) {}

    // The checks run from cheap to dear. Those on the dictionary come first, then those that may
    // look into the data, and the budget is charged once the image has passed them. Images that
    // are left alone by these checks therefore take nothing from the others.
    void recode(QabObj stream, const ImageUse& use) {
        const SourceImage image = describe(stream, use);
        const QUAtom filter = chooseFilter(image, job_.has(QDSavePreferJpeg));
        if (filter == 0 || has(stream, atom::F) || wouldSuffer(image, filter)) return;
        if (image.filter == atom::DCTDecode && isCoarseJpeg(stream)) return;
        if (filter == atom::JPXDecode && !mayGainByJpeg2000(image, quality())) return;
        if (!payFor(image)) return;
        if (filter == atom::JBIG2Decode) return recodeBilevel(image);
        if (filter == atom::FlateDecode) return recodeAsFlate(image);
        const auto samples = readPixels(image);
        // Four channels are not written as JPEG 2000, so a CMYK image that has this codec keeps
        // its data unless JPEG is preferred.
        if (!samples || (samples->channels == 4 && filter == atom::JPXDecode)) return;
        if (filter == atom::DCTDecode) return recodeAsJpeg(image, *samples);
        if (const auto recoded = recodeAsJpeg2000(image, *samples, quality()))
            replace(image, *recoded, samples->channels);
    }

    PdfVersion leastVersion() const { return leastVersion_; }

private:
    // Charges the estimated size of the decoded samples before any are read. An RGB image of 1000
    // by 1000 pixels with 8 bits counts 3001 bytes a row, thus 3,001,000 bytes, and adds about 0.9
    // seconds to the time limit. A refused image is not charged, so a smaller one after it may
    // still fit.
    bool payFor(const SourceImage& image) {
        constexpr int64_t nanosecondsPerByte = 300;
        constexpr int32_t mostChannelsUnstated = 3;
        const int32_t pixelBits = image.bitsPerComponent * (image.channels ? image.channels : mostChannelsUnstated);
        const auto bytes = int64_t(checkedSize(checkedSize(image.width, pixelBits) / 8 + 1, image.height));
        if (bytes > sampleBytesLeft_) return false;
        sampleBytesLeft_ -= bytes;
        addTime(nanosecondsPerByte * bytes);
        return true;
    }

    // For JPEG 2000. A new setting of 50 percent gives 0.5, while 0 and 100 are held to 0.05 and
    // 0.95.
    Quality quality() const {
        constexpr Quality usual = 0.333F, least = 0.05F, best = 0.95F;  // given
        const SaveSettings& settings = job_.doc->saveSettings;
        return settings.isQualityNew ? std::clamp(float(settings.imageQualityPercent) / 100, least, best) : usual;
    }

    // Maps 0 to 100 percent onto 25 to 85: 50 percent gives 25 + 30 = 55. Values outside the range
    // mean the named medium quality.
    int32_t jpegQuality() const {
        constexpr int32_t worst = 25;  // given
        const int32_t percent = job_.doc->saveSettings.imageQualityPercent;
        return percent < 0 || percent > 100 ? jpegQualityNamed("Medium") : worst + percent * 6 / 10;
    }

    /// What has been made here must not lose detail again in each later save.
    bool isCoarseJpeg(QabObj stream) {
        constexpr size_t headerRoom = 256 * 1024;
        // Measured once, on a JPEG of a single pixel encoded with the quality of this pass.
        if (quantisation_ == 0) {
            const Bytes pixel{0};
            quantisation_ = quantisationOf(
                QUFilterOpenDCTEncode(std::make_unique<MemoryStream>(pixel),
                                      {.width = 1, .height = 1, .components = 1, .quality = jpegQuality()})
                    ->readAll());
        }
        // The last filter is left undone, so this yields the JPEG data themselves, even if another
        // filter is wrapped around them. The start of the data is enough for the tables. An equal
        // result counts as coarse, which is what keeps images of an earlier pass with the same
        // quality.
        const StreamPtr jpeg = QUStmOpenStreamDecoded(stream, ExternalData::Ignore, {.exceptLast = true});
        return quantisationOf(jpeg->readAll(headerRoom)) >= quantisation_;
    }

    void recodeBilevel(const SourceImage& image) {
        constexpr int32_t smallLength = 256;  // given
        if (image.length <= smallLength || image.bitsPerComponent != 1 || image.channels > 1) return;
        const auto samples = readSamples(image);
        if (!samples) return;
        const auto decode = asNumbers<2>(get(image.stream, atom::Decode));
        // A Decode of 1 0 is worked into the data, and the entry is then dropped: a sample 1,
        // which stood for 0, is read back as 0. With a colour key the samples must keep their
        // values, since the key names them, so Decode stays as well.
        const bool inverts = decode == std::array{1.0F, 0.0F} && !hasColourKey(image.stream);
        MemoryStream source(*samples);
        const StreamPtr encoded = QUFilterOpenJBIG2Encode(source, image.width, image.height, /*blackIs1=*/inverts);
        require(encoded != nullptr, error::Internal);
        replace(image, {atom::JBIG2Decode, encoded->readAll(), image.width, image.height}, image.channels,
                inverts ? atom::Decode : 0);
    }

    void recodeAsFlate(const SourceImage& image) {
        const auto samples = readSamples(image);
        if (!samples) return;
        const StreamPtr encoded = QUFilterOpenFlateEncode(std::make_unique<MemoryStream>(*samples));
        replace(image, {atom::FlateDecode, encoded->readAll(), image.width, image.height}, image.channels);
    }

    // The metadata of the image go together with its old data. Those of the soft mask are removed
    // after `replace` has reported success, so an image that stays as it is keeps both.
    void recodeAsJpeg(const SourceImage& image, const DecodedPixels& samples) {
        const StreamPtr encoded =
            QUFilterOpenDCTEncode(std::make_unique<MemoryStream>(samples.data),
                                  {samples.width, samples.height, samples.channels, jpegQuality()});
        if (replace(image, {atom::DCTDecode, encoded->readAll(), image.width, image.height}, samples.channels,
                    atom::Metadata))
            QabDictRemove(get(image.stream, atom::SMask), atom::Metadata);
    }

    /// Changes the data and what describes them in one step, so that no failure can part them.
    /// Drawings of few colours, and patterns, can be shorter as they are, and stay so: then it returns false.
    bool replace(const SourceImage& image, const RecodedImage& recoded, int32_t channels, QUAtom droppedEntry = 0) {
        // New data of equal length do not count as a gain: 40,000 bytes for 40,000 leave the image
        // as it was.
        if (std::cmp_greater_equal(recoded.data.size(), image.length) && !mustChangeCodec(image, recoded.filter))
            return false;
        const QabDoc objects = job_.objects;
        // The entries are changed in a copy, and the image keeps its old dictionary until the new
        // stream is complete.
        const QabObj dict = directCopyOf(image.stream);
        QabDictPut(dict, atom::Filter, makeName(recoded.filter));
        QabDictPut(dict, atom::Width, makeInt(recoded.width));
        QabDictPut(dict, atom::Height, makeInt(recoded.height));
        // The parameters belonged to the old filter and would mislead the new one.
        QabDictRemove(dict, atom::DecodeParms);
        if (droppedEntry) QabDictRemove(dict, droppedEntry);
        // JPEG 2000 data describe their own depth and colours, so the dictionary may lack both.
        // Other codecs need them stated.
        if (image.filter == atom::JPXDecode) {
            QabDictPut(dict, atom::BitsPerComponent, makeInt(8));
            if (image.channels == 0)
                QabDictPut(dict, atom::ColorSpace, makeName(channels == 1 ? atom::DeviceGray : atom::DeviceRGB));
        }
        MemoryStream data(recoded.data);
        // The number and generation are those of the image, not of the temporary stream, because
        // the data end up in the image.
        const ObjectId keyOwner{QabObjGetID(image.stream), uint16_t(QabObjGetGeneration(image.stream))};
        const QabObj written = QabNewStreamEx(objects, data, /*encode=*/false, dict, nullObj, -1, keyOwner);
        // The image takes over data and dictionary under its own object number, so references to
        // it stay valid. The temporary stream can then go.
        QabStreamCopySource(image.stream, written);
        QabObjDestroy(written);

        // Raised after a replacement has been made, so an attempt that gained nothing does not ask
        // for a newer version.
        if (recoded.filter == atom::JPXDecode) leastVersion_ = std::max(leastVersion_, PdfVersion{1, 5});
        if (recoded.filter == atom::JBIG2Decode) leastVersion_ = std::max(leastVersion_, PdfVersion{1, 4});
        return true;
    }

    const SaveJob& job_;
    int64_t sampleBytesLeft_;
    /// That of the JPEG images that the pass makes; 0 until it is asked for.
    uint32_t quantisation_ = 0;
    PdfVersion leastVersion_;
};

/// An image stands for its copies, so it must do for all their uses.
ImageUse commonUse(const ImageUses& uses, const std::vector<QabObj>& copies) {
    // A copy without a recorded use was not measured on a page, and so counts as one that keeps
    // its size.
    ImageUse common;
    for (const QabObj copy : copies) {
        const auto use = uses.find(ObjKey(copy));
        common.add(use == uses.end() ? ImageUse{.scale = ImageUse::keepsSize} : use->second);
    }
    return common;
}

/// The images that others take for their masks, which are drawn as large as those.
VisitedSet masksIn(QabDoc objects) {
    // Runs after the merge, so masks of copies that are no longer reachable do not count. Numbers
    // start at 1, as object 0 is never a real object. A Mask entry may also be a colour key array,
    // which does no harm here, since it matches no image.
    VisitedSet masks;
    const std::vector<bool> reachable = QabDocMarkReachable(objects);
    for (uint32_t number = 1; number < reachable.size(); ++number) {
        const QabObj image = reachable[number] ? QabDocGetObjByNum(objects, number) : nullObj;
        if (getName(image, atom::Subtype) != atom::Image) continue;
        for (const QUAtom key : {atom::SMask, "Mask"_atom}) masks.insert(get(image, key));
    }
    return masks;
}

}  // namespace

// The merge also runs without QDSaveOptimize; recoding does not, and the default version then asks
// for nothing.
PdfVersion QDDocOptimizeImages(const SaveJob& job) {
    const std::vector<std::vector<QabObj>> images = mergeDuplicateResources(job);
    if (!job.has(QDSaveOptimize)) return {};
    const OptionalWork smaller;
    ImagesPass pass(job);
    const VisitedSet masks = masksIn(job.objects);
    for (size_t i = 0; i < images.size() && hasTimeLeft(); ++i) {
        job.checkCancelled();
        ImageUse use = commonUse(job.imageUses, images[i]);
        if (std::ranges::any_of(images[i], [&](QabObj image) { return masks.contains(image); }))
            use.scale = ImageUse::keepsSize;
        // The front image stands for its group. A failure is confined to this image, and the loop
        // goes on with the next.
        attempt([&] { pass.recode(images[i].front(), use); });
        job.setProgress(int32_t((i + 1) * 100 / images.size()));
    }
    return pass.leastVersion();
}

}  // namespace nimbrel
