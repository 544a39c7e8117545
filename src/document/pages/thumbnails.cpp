// Reading and writing the thumbnail of one page.
#include <nimbrel/notifications.h>
#include <nimbrel/pages.h>
#include <nimbrel/thumbnails.h>

#include <algorithm>

#include "document/document.h"
#include "document/remote.h"
#include "document/resources/color_components.h"
#include "document/resources/indexed_lookup.h"
#include "objects/copy.h"
#include "support/atoms.h"
#include "support/checked.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

constexpr size_t rgbBytes = 3;

// An empty optional means only that the hints cannot answer, so the page's own dictionary is
// asked. A listed thumbnail whose bytes have not arrived raises a timeout instead, which
// QDThumbGet passes on.
QabObj findThumb(QDDoc doc, int32_t number) {
    require(doc != nullptr);
    const std::optional<QabObj> listed = QDDocRemoteGetThumbObj(doc, number);
    return listed ? *listed : get(QDDocGetPageObjByNum(doc, number), atom::Thumb);
}

int32_t widthOf(QabObj thumb) { return getInt(thumb, atom::Width).value_or(0); }
int32_t heightOf(QabObj thumb) { return getInt(thumb, atom::Height).value_or(0); }

/// 256 RGB colours for a gray or an Indexed space. Indices beyond the table are white.
Bytes paletteOf(QabObj space) {
    // All 256 entries exist whatever the table's length, so any byte of a stream can index the
    // palette.
    Bytes palette(256 * rgbBytes, 0xFF);
    if (colorSpaceFamily(space) == atom::DeviceGray) {
        // Three bytes in a row get the same value: bytes 0 to 2 are 0, and 765 to 767 are 255.
        for (size_t i = 0; i < palette.size(); ++i) palette[i] = uint8_t(i / rgbBytes);
        return palette;
    }
    const auto table = QDColorSpaceCacheAcquireIndexed(space);
    const int32_t components = QDColorSpaceNumComps(at(space, 1));
    require(table && (components == 1 || components == rgbBytes), error::BadColorSpace);
    // A base of one component repeats each table byte three times, so byte 5 of the table fills
    // palette bytes 15 to 17; a base of three is copied as it is.
    const size_t repeats = rgbBytes / components;
    for (size_t i = 0; i < table->size() * repeats; ++i) palette[i] = (*table)[i / repeats];
    return palette;
}

Bytes readPixels(QabObj thumb) {
    const QabObj space = get(thumb, atom::ColorSpace);
    const QUAtom family = colorSpaceFamily(space);
    require(family == atom::DeviceGray || family == atom::DeviceRGB || family == atom::Indexed, error::BadColorSpace);
    const size_t pixelBytes = checkedSize(widthOf(thumb), heightOf(thumb), rgbBytes);
    // An RGB stream holds three bytes a pixel, the other families one: 10 by 10 pixels take 300
    // bytes or 100.
    const size_t sampleBytes = family == atom::DeviceRGB ? pixelBytes : pixelBytes / rgbBytes;
    Bytes samples = openStream(thumb)->readAll(sampleBytes);
    // Too short a stream is refused, so the result covers width times height pixels.
    require(samples.size() == sampleBytes, error::FileDamaged);
    if (family == atom::DeviceRGB) return samples;

    const Bytes palette = paletteOf(space);
    Bytes pixels;
    for (const uint8_t sample : samples) std::copy_n(&palette[sample * rgbBytes], rgbBytes, std::back_inserter(pixels));
    return pixels;
}

// The distance is the sum of the three channel differences. On a tie the lower index wins, and an
// empty palette gives 0.
uint8_t nearestEntry(ByteView palette, int red, int green, int blue) {
    size_t nearest = 0;
    int leastDistance = INT32_MAX;
    for (size_t entry = 0; entry < palette.size() / rgbBytes; ++entry) {
        const uint8_t* color = &palette[entry * rgbBytes];
        const int distance = std::abs(color[0] - red) + std::abs(color[1] - green) + std::abs(color[2] - blue);
        if (distance < leastDistance) std::tie(nearest, leastDistance) = std::pair(entry, distance);
    }
    return uint8_t(nearest);
}

/// Snaps each pixel to a coarse grid of colours, whose nearest palette entries are found only once.
Bytes quantize(ByteView pixels, ByteView palette) {
    // Levels 0 to 8 stand for 0, 32, 64 and so on to 224, then 255 in place of 256.
    constexpr int levels = 9, levelStep = 32;  // given
    const auto valueOf = [](int level) { return std::min(level * levelStep, 255); };
    // Rounds down, so 62 becomes level 1. The added 1 lets 255 reach level 8; without it pure
    // white would be matched as 224.
    const auto levelOf = [](int value) { return (value + 1) / levelStep; };

    // Filling the grid takes 729 palette searches whatever the picture's size; after that a pixel
    // costs one lookup.
    uint8_t grid[levels][levels][levels];
    for (int r = 0; r < levels; ++r)
        for (int g = 0; g < levels; ++g)
            for (int b = 0; b < levels; ++b) grid[r][g][b] = nearestEntry(palette, valueOf(r), valueOf(g), valueOf(b));

    Bytes indices;
    for (size_t i = 0; i < pixels.size(); i += rgbBytes)
        indices.push_back(grid[levelOf(pixels[i])][levelOf(pixels[i + 1])][levelOf(pixels[i + 2])]);
    return indices;
}

Bytes encodeSamples(ByteView pixels, QabObj space) {
    if (colorSpaceFamily(space) == atom::DeviceRGB) return {pixels.begin(), pixels.end()};
    const Bytes palette = paletteOf(space);
    // Only the hival + 1 real entries may be chosen. The white filling behind them could otherwise
    // be nearest and give an index above hival.
    return quantize(pixels, ByteView(palette).first((hivalOf(space) + 1) * rgbBytes));
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDThumbIsValid(QDDoc doc, int32_t index) {
    return guarded([&] {
        return valueOr(false, [&] {
            const QabObj thumb = findThumb(doc, index);
            return widthOf(thumb) >= 1 || heightOf(thumb) >= 1;
        });
    });
}

QUBool QDThumbGetSize(QDDoc doc, int32_t index, int32_t* width, int32_t* height) {
    return guarded([&] {
        require(width && height);
        *width = *height = 0;
        const QabObj thumb = findThumb(doc, index);
        *width = widthOf(thumb);
        *height = heightOf(thumb);
        return !isNull(thumb);
    });
}

int32_t QDThumbGet(QDDoc doc, int32_t index, int32_t* width, int32_t* height, uint8_t** pixels) {
    return guarded([&] {
        require(width && height && pixels);
        *width = *height = 0;
        *pixels = nullptr;
        QabObj thumb = nullObj;
        // A timeout goes to the host as an error. Other failures are swallowed here and leave the
        // thumbnail null.
        require(attempt([&] { thumb = findThumb(doc, index); }) != error::FileTimeout, error::FileTimeout);

        const Bytes rgb = valueOr(Bytes(), [&] { return readPixels(thumb); });
        // The outputs are still zero and null here, so a result of 0 does not come with a size.
        if (rgb.empty()) return 0;
        *pixels = reinterpret_cast<uint8_t*>(copyForHost(asText(rgb)));
        *width = widthOf(thumb);
        *height = heightOf(thumb);
        return int32_t(rgb.size());
    });
}

QabObj QDThumbGetColorSpace(QDDoc doc, QUAtom family, int32_t hival, const uint8_t* table) {
    return guarded([&] {
        if (family != atom::DeviceRGB) return nullObj;
        // A palette needs both a table and a hival other than 0; otherwise plain RGB is the
        // answer.
        if (hival == 0 || !table) return makeName(atom::DeviceRGB);
        require(hival > 0 && hival <= 255);

        const QabDoc objects = QDDocGetQabDoc(doc);
        // hival is the highest index, not the count: with 255 the caller's table must hold 256
        // colours, 768 bytes.
        const QabObj lookup = makeStream(objects, {table, (hival + 1) * rgbBytes},
                                         makeDict(objects, {{atom::Filter, makeName(atom::FlateDecode)}}));
        const QabObj space = QabNewArray(objects, /*indirect=*/true, 4);
        for (const QabObj item : {makeName(atom::Indexed), makeName(atom::DeviceRGB), makeInt(hival), lookup})
            append(space, item);
        return space;
    });
}

void QDThumbSet(QDDoc doc, int32_t index, int32_t width, int32_t height, const uint8_t* pixels, QabObj colorSpace,
                int32_t) {
    guarded([&] {
        const QUAtom family = colorSpaceFamily(colorSpace);
        // Other families, gray included, are ignored without an error.
        if (family != atom::DeviceRGB && family != atom::Indexed) return;
        const QabObj page = QDDocGetPageObjByNum(doc, index);
        require(isDict(page) && pixels && width >= 0 && height >= 0);

        const QabDoc objects = doc->objects;
        // The host's pixels are RGB triples even for an Indexed space; encodeSamples turns those
        // into one index each. This happens before the page is touched, so a failure leaves its
        // old thumbnail.
        const Bytes samples = encodeSamples({pixels, checkedSize(width, height, rgbBytes)}, colorSpace);
        const QabObj dict = makeDict(objects, {{atom::Width, makeInt(width)},
                                               {atom::Height, makeInt(height)},
                                               {atom::Filter, makeName(atom::FlateDecode)},
                                               {atom::ColorSpace, QabObjCopyDirect(objects, colorSpace)},
                                               {atom::BitsPerComponent, makeInt(8)}});
        QabDictPut(page, atom::Thumb, makeStream(objects, samples, dict));
    });
}

void QDDocDeleteThumbs(QDDoc doc, int32_t first, int32_t last) {
    guarded([&] {
        // The range includes last, and is checked whole before the first page changes.
        require(first >= 0 && first <= last && last < QDDocGetNumPages(doc));
        for (int32_t number = first; number <= last; ++number)
            QabDictRemove(QDDocGetPageObjByNum(doc, number), atom::Thumb);
        Notify_PDDocDidChangeThumbs(doc);
    });
}
