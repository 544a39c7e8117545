/*
 * Opens the samples of an image, either straight from its stream or from decoded bytes kept since
 * an earlier draw. openImageSource looks for a fitting slot first; failing that, it parses the
 * dictionary, works out the halvings and either decodes the whole image into a new slot or hands
 * out the open stream. The opening functions correct the description they are given to what the
 * data deliver, so a layout must be read after opening.
 */
#include "colour/images/image_source.h"

#include "filters/dct.h"
#include "filters/jpx.h"
#include "objects/streams/stream_open.h"
#include "platform/system.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

constexpr int mostJpegHalvings = 3, mostJpxHalvings = 16;

/// How often a decoder may halve the image without going below the device's resolution.
int halvingsFor(const ImageDescription& image, const Affine& ctm) {
    if (image.hasMatte()) return 0;  // It is undone with the opacities of a mask of the same size.
    if (QCColorSpaceIsIndexed(image.colorSpace)) return 0;  // The mean of two indices can stand for any colour.
    const int most = image.jpx ? mostJpxHalvings : mostJpegHalvings;
    const SampleLayout& layout = image.layout;
    // The axis with fewer samples per pixel decides, and more than one sample per pixel is left.
    // If that axis has 1000 samples on 200 pixels, 5 > 2 and 5 > 4 hold but 5 > 8 does not, so two
    // halvings leave 250.
    const double samplesPerPixel = std::min(layout.width / ctm.xScale(), layout.height / ctm.yScale());
    int halvings = 0;
    while (halvings < most && samplesPerPixel > 2 << halvings) ++halvings;
    return halvings;
}

/// Channels that the colour space has no use for are dropped later; too few of them call for another space.
void takeChannels(ImageDescription& image, int32_t channels, QCColorContext* context) {
    image.layout.channels = channels;
    if (!image.colorSpace || channels < image.srcComps())
        image.colorSpace = deviceSpaceWithComponents(context, channels <= 2 ? 1 : 3);
}

/// Where the data and the dictionary disagree, only the data's size gives straight rows.
SampleLayout layoutOfJpeg(const JpegFrame& frame, const SampleLayout& declared) {
    // Some writers leave a height that is too large in the header of an otherwise fitting image.
    const bool hasSpareRows = frame.width == declared.width && frame.height > declared.height;
    return {frame.width, hasSpareRows ? declared.height : frame.height, frame.components, 8};
}

/// Makes the range of the first component that of all three.
template <class T>
void repeatFirstRange(std::vector<T>& ranges) {
    // A decode of {1, 0} becomes {1, 0, 1, 0, 1, 0}, so an inverted picture stays inverted in all
    // three channels. Lists with fewer than two entries stay as they are.
    if (ranges.size() >= 2) ranges = {ranges[0], ranges[1], ranges[0], ranges[1], ranges[0], ranges[1]};
}

/// A colour picture that is labelled gray would show its red channel alone.
void takeGrayAsRgb(ImageDescription& image, QCColorContext* context) {
    image.colorSpace = QCColorContextGetRGBSpace(context);
    repeatFirstRange(image.decode);
    if (image.colorKeyRanges) repeatFirstRange(*image.colorKeyRanges);
}

void takeJpegFrame(ImageDescription& image, const JpegFrame& frame, QCColorContext* context) {
    image.layout = layoutOfJpeg(frame, image.layout);
    // Must come before takeChannels, which would find three channels enough for gray's one
    // component and keep that space.
    if (frame.components == 3 && image.colorSpace->type == ColorFamily::DeviceGray) takeGrayAsRgb(image, context);
    takeChannels(image, frame.components, context);
}

StreamPtr openDecoded(ImageDescription& image, QCColorContext* context, int halvings) {
    // The call below gets the address of this, and the new size follows the value found there
    // afterwards, not `halvings`.
    int32_t reduction = 1 << halvings;
    JpegFrame frame;
    StreamPtr samples =
        QUStmOpenStreamDecoded(image.stream, ExternalData::Honour, {.scale = &reduction, .jpegFrame = &frame});
    require(samples != nullptr);
    image.jpeg = frame.components > 0;
    if (image.jpeg && !image.imageMask) takeJpegFrame(image, frame, context);
    // Rounds up, so that a partly filled last column or row counts: 1001 columns at a reduction of
    // 4 give 251.
    const auto reduced = [&](int64_t size) { return int32_t((size + reduction - 1) / reduction); };
    if (reduction > 1) {
        image.layout.width = reduced(image.layout.width);
        image.layout.height = reduced(image.layout.height);
    }
    return samples;
}

std::unique_ptr<QUJpxDecoder> openJpxDecoder(const ImageDescription& image, bool convertColour, int halvings) {
    const StreamPtr encoded = openJpxData(image.stream);
    auto decoder = QUJpxDecoderOpen(*encoded, {.bilevel = image.imageMask,
                                               .indexed = image.colorSpace && QCColorSpaceIsIndexed(image.colorSpace),
                                               .alpha = image.sMaskInData == 1,
                                               .convertColour = convertColour,
                                               .halvings = halvings});
    require(decoder != nullptr);
    return decoder;
}

StreamPtr openJpx(ImageDescription& image, QCColorContext* context, int halvings) {
    // Channels are left as stored when a colour space is declared to read them. If there are then
    // fewer than that space needs, say one for three, a second decoder that converts takes the
    // place of the first.
    const bool convertColour = !image.imageMask && !image.colorSpace;
    std::unique_ptr<QUJpxDecoder> decoder = openJpxDecoder(image, convertColour, halvings);
    // The dictionary may describe the colours of a palette that the data bring along.
    if (std::cmp_less(decoder->numChannels(), image.srcComps()))
        decoder = openJpxDecoder(image, /*convertColour=*/true, halvings);

    image.layout.width = int32_t(decoder->width());
    image.layout.height = int32_t(decoder->height());
    if (!image.imageMask) takeChannels(image, int32_t(decoder->numChannels()), context);
    return decoder;
}

StreamPtr openSamples(ImageDescription& image, QCColorContext* context, int halvings) {
    return image.jpx ? openJpx(image, context, halvings) : openDecoded(image, context, halvings);
}

StreamPtr openMaskSamples(MaskDescription& mask) {
    JpegFrame frame;
    StreamPtr samples = QUStmOpenStreamDecoded(mask.stream, ExternalData::Honour, {.jpegFrame = &frame});
    require(samples != nullptr);
    if (frame.components > 0) mask.layout = layoutOfJpeg(frame, mask.layout);
    return samples;
}

bool fitsInSlot(const SampleLayout& layout) {
    return layout.height > 0 && layout.storedRowBytes() * size_t(layout.height) <= limit::keptImageBytes;
}

bool canBeKept(const ImageDescription& image) {
    return image.sMaskInData <= 0 && !image.hasMatte() && fitsInSlot(image.layout) &&
           (!image.mask || fitsInSlot(image.mask->layout));
}

/// Raises when the data are short.
Bytes readWhole(Stream& samples, const SampleLayout& layout) {
    require(fitsInSlot(layout));
    const size_t size = layout.storedRowBytes() * size_t(layout.height);
    Bytes data;
    // Between reserve and resize the block exists but is unwritten, so the advice on pages
    // precedes their first use. The resize stays within the capacity and cannot move the block.
    data.reserve(size);
    preferHugePages(data.data(), size);
    data.resize(size);
    require(samples.read(data) == data.size());
    return data;
}

std::shared_ptr<YRipImageSlot> readIntoSlot(const ImageDescription& image, QCColorContext* context, int halvings) {
    // The description goes in twice: openSamples alters `image`, while `declared` must stay as
    // parsed for findSlot.
    auto slot = std::make_shared<YRipImageSlot>(YRipImageSlot{image, halvings, image});
    const StreamPtr samples = openSamples(slot->image, context, halvings);
    // attempt yields true when the read raised; the null result makes openImageSource open the
    // stream directly.
    if (attempt([&] { slot->imageData = readWhole(*samples, slot->image.layout); })) {
        if (image.jpx) QUDebugLog("JPXDecodeRead Fail\n");
        return nullptr;
    }
    if (std::optional<MaskDescription>& mask = slot->image.mask) {
        // An error with the mask is not caught here and gives up the whole slot; openImageSource
        // catches it.
        const StreamPtr maskSamples = openMaskSamples(*mask);
        slot->maskData = readWhole(*maskSamples, mask->layout);
    }
    return slot;
}

void YRipImageSlotAdd(ImageSlots& slots, std::shared_ptr<YRipImageSlot> slot) {
    // Tested before the new slot is added, so the total can pass the limit until the next call
    // empties the list. Sources in use share ownership of their slots and keep their bytes.
    if (slots.bytes > limit::allKeptImageBytes) {
        slots.slots.clear();
        slots.bytes = 0;
    }
    slots.bytes += slot->imageData.size() + slot->maskData.size();
    slots.slots[ObjKey(slot->image.stream)].push_back(std::move(slot));
}

/// The kept data that are as fine as those which the decoder would give for this matrix.
std::shared_ptr<YRipImageSlot> findSlot(const ImageSlots& slots, QabObj stream, const Affine& ctm) {
    const auto found = slots.slots.find(ObjKey(stream));
    if (found == slots.slots.end()) return nullptr;
    // The declared size is needed, as that in `image` is halved already: 1000 columns on 200
    // pixels ask for two halvings, but the 250 kept ones would ask for none and miss their own
    // slot.
    const int halvings = halvingsFor(found->second.front()->declared, ctm);
    const auto fits = [halvings](const auto& slot) { return slot->halvings == halvings || !slot->image.canBeHalved(); };
    const auto slot = std::ranges::find_if(found->second, fits);
    return slot == found->second.end() ? nullptr : *slot;
}

ImageSource sourceFromSlot(const std::shared_ptr<YRipImageSlot>& slot) {
    return {slot->image, std::make_unique<MemoryStream>(slot->imageData),
            std::make_unique<MemoryStream>(slot->maskData), slot};
}

}  // namespace

ImageSource openImageSource(const ImageTarget& target, const Affine& ctm, QabObj stream) {
    bool isRepeated = false;
    if (target.slots) {
        if (const auto slot = findSlot(*target.slots, stream, ctm)) return sourceFromSlot(slot);
        // The first draw only notes the stream; a later one may keep its data.
        isRepeated = !target.slots->seen.insert(stream);
    }

    ImageDescription image = YRipImageParseDict(target.colorContext, stream);
    const int halvings = halvingsFor(image, ctm);
    if (isRepeated && canBeKept(image)) {
        std::shared_ptr<YRipImageSlot> slot;
        // A failure leaves `slot` null and `image` as parsed, since readIntoSlot works on copies,
        // so the code below can start afresh.
        attempt([&] { slot = readIntoSlot(image, target.colorContext, halvings); });
        if (slot) {
            YRipImageSlotAdd(*target.slots, slot);
            return sourceFromSlot(slot);
        }
    }

    StreamPtr samples = openSamples(image, target.colorContext, halvings);
    StreamPtr maskSamples;
    // An error here only leaves the mask out, whereas one in openSamples goes to the caller.
    if (image.mask) attempt([&] { maskSamples = openMaskSamples(*image.mask); });
    return {std::move(image), std::move(samples), std::move(maskSamples)};
}

}  // namespace nimbrel
