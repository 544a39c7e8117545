// Painting over the samples of images.
#include "edit/images/samples.h"
#include "geometry/affine.h"
#include "objects/copy.h"
#include "support/bit_field.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

// ---- Colours ----

using Components = std::vector<double>;

/// From 0 to 1, in a device space.
Components QDEColorFromRGB(const QDEImageFillColor& color, int32_t components) {
    const int red = color.red, green = color.green, blue = color.blue;
    const int most = std::max({red, green, blue});
    const auto scaled = [](std::initializer_list<int> values) {
        Components result;
        for (const int value : values) result.push_back(value / 255.0);
        return result;
    };
    switch (components) {
        // The weights add up to 1, so white stays at 255. Pure green gives 0.59 * 255 + 0.5 =
        // 150.95, which is cut to 150.
        case 1: return scaled({int(0.3 * red + 0.59 * green + 0.11 * blue + 0.5)});
        case 3: return scaled({red, green, blue});
        default:
            return scaled(
                {(most - red) * most / 255, (most - green) * most / 255, (most - blue) * most / 255, 255 - most});
    }
}

/// The entry of an Indexed space that comes closest to a colour. One that is missing is added to a new space of the
/// image, if its samples can hold another index.
int32_t indexOf(QDEImageRec& image, const QDEImageFillColor& color, uint32_t highest) {
    const QDEColorSpace space = image.colorSpace.get();
    const int32_t components = QDEColorSpaceGetBaseNumComps(space), last = QDEColorSpaceGetHiVal(space);
    Bytes table(size_t(components) * (last + 1));
    QDEColorSpaceGetCTable(space, table.data());
    Bytes wanted;
    for (const double value : QDEColorFromRGB(color, components)) wanted.push_back(uint8_t(value * 255 + 0.5));

    int32_t best = 0, leastDifference = INT32_MAX;
    for (int32_t index = 0; index <= last; ++index) {
        int32_t difference = 0;
        for (int32_t i = 0; i < components; ++i) {
            const int32_t distance = table[index * components + i] - wanted[i];
            difference += distance * distance;
        }
        if (difference < leastDifference) std::tie(best, leastDifference) = {index, difference};
    }
    constexpr uint32_t highestIndex = 255;
    // An exact match needs no new entry, and a full palette has no room for one. With samples of 2
    // bits and a last index of 3 the closest entry has to do; with 4 bits the colour becomes index
    // 4.
    if (leastDifference == 0 || uint32_t(last) >= std::min(highest, highestIndex)) return best;

    table.insert(table.end(), wanted.begin(), wanted.end());
    // The entry goes into a copy, so that paintOver can still compare with the former space or put
    // it back. Elements 2 and 3 of an Indexed array are the last index and the table, which have
    // to grow together.
    const QabObj larger = directCopyOf(image.colorSpace->object);
    QabArrayPut(larger, 2, makeInt(last + 1));
    QabArrayPut(larger, 3, makeString(QabObjGetDoc(larger), asText(table)));
    image.colorSpace = ownWrapper<QDEColorSpaceRec>(larger);
    return last + 1;
}

/// The samples that the decode array of an image turns into these values.
std::vector<uint32_t> encoded(QDEImageRec& image, const ImageSamples& samples, const Components& values,
                              double highestValue = 1) {
    // This runs the decode array backwards. Each value has its own pair of bounds; without one the
    // range is 0 to `highestValue`, which is 1 for colours and the highest sample for indices.
    // With bounds of 1 and 0 at 8 bits, a value of 0 gives a share of 1 and so the sample 255.
    const QDEImageAttrs attrs = attributesOf(image);
    std::vector<uint32_t> result;
    for (size_t i = 0; i < values.size(); ++i) {
        const bool isDecoded = attrs.flags & QDEImageHasDecode && 2 * i + 1 < std::size(attrs.decode);
        const double low = isDecoded ? QUFixedToFloat(attrs.decode[2 * i]) : 0;
        const double high = isDecoded ? QUFixedToFloat(attrs.decode[2 * i + 1]) : highestValue;
        // Equal bounds would divide by zero, so they give the sample 0. Clamping keeps the result
        // within the bits of a sample.
        const double share = high == low ? 0 : std::clamp((values[i] - low) / (high - low), 0.0, 1.0);
        result.push_back(uint32_t(share * samples.highest() + 0.5));
    }
    return result;
}

/// One pixel of the colour.
std::vector<uint32_t> QDEImageFillSample(QDEImageRec& image, const ImageSamples& samples,
                                         const QDEImageFillColor* color) {
    // Without a colour in DeviceRGB, or in a space that it is not converted to here, each
    // component gets its highest sample, whatever the decode array says.
    const std::vector<uint32_t> highest(samples.components, samples.highest());
    if (!color || color->space != atom::DeviceRGB) return highest;
    // A stencil lets light colours show through, and paints its own in the place of dark ones.
    if (attributesOf(image).flags & QDEImageIsMask)
        return encoded(image, samples, {std::round(QDEColorFromRGB(*color, 1)[0])});
    const QDEColorSpaceRec& space = *image.colorSpace;
    if (isDeviceFamily(space.family)) return encoded(image, samples, QDEColorFromRGB(*color, samples.components));
    if (space.family != atom::Indexed || !isDeviceFamily(asName(at(space.object, 1)).value_or(0))) return highest;
    // This may give the image a new colour space. The index is encoded against the highest sample
    // instead of 1: at 4 bits, index 5 is 5/15 of the range and gives the sample 5 again.
    const int32_t index = indexOf(image, *color, samples.highest());
    return encoded(image, samples, {double(index)}, samples.highest());
}

/// What stands for each sample after a palette has grown beyond `last`: those above it have shown its colour, and still
/// have to, but for those that a Mask makes transparent.
std::vector<uint32_t> withinPalette(QDEImageRec& image, const ImageSamples& samples, int32_t last) {
    // The table has an entry for each value that the bits of a sample can hold. With 4 bits, no
    // decode array, a `last` of 3 and a Mask of [9 9], the samples 4 to 8 and 10 to 15 become 3,
    // while 0 to 3 and 9 stay.
    const QDEImageAttrs attrs = attributesOf(image);
    const bool isDecoded = attrs.flags & QDEImageHasDecode;
    const double highest = samples.highest(), low = isDecoded ? QUFixedToFloat(attrs.decode[0]) : 0,
                 high = isDecoded ? QUFixedToFloat(attrs.decode[1]) : highest;
    const uint32_t lastSample = encoded(image, samples, {double(last)}, highest).front();
    const QabObj mask = get(image.dictionary(), "Mask"_atom);
    const auto firstMasked = asInt(at(mask, 0)), lastMasked = asInt(at(mask, 1));
    std::vector<uint32_t> shown(samples.highest() + size_t(1));
    for (uint32_t sample = 0; sample < shown.size(); ++sample) {
        const bool isMasked = firstMasked <= int32_t(sample) && lastMasked >= int32_t(sample);
        // The decoded index counts, not the sample. With bounds of 15 and 0 at 4 bits, sample 12
        // means index 3 and stays, while sample 11 means index 4 and becomes 12.
        const bool isBeyond = std::round(low + sample * (high - low) / highest) > last;
        shown[sample] = isBeyond && !isMasked ? lastSample : sample;
    }
    return shown;
}

// ---- Painting ----

/// Maps a quadrilateral from the space of the content to that of the samples, whose rows run downwards.
std::optional<Quad> placedOn(const QDEImageRec& image, int32_t width, int32_t height, const QUFixedQuad& quad) {
    // The inverse leads to the unit square, where an image has its top at 1; the second matrix
    // scales that to samples and turns it over. With 100 by 50 samples, (0.5, 1) becomes (50, 0).
    // A matrix without an inverse gives no area.
    const auto toImage = image.exactMatrix().inverse();
    if (!toImage) return std::nullopt;
    return toImage->then({double(width), 0, 0, -double(height), 0, double(height)}).map(cornersAround(quad));
}

/// Coordinates that come this close to the edge of a sample are meant to lie on it.
constexpr double tolerance = 0.001;

// The upright box around the area is measured, so a slanted area counts by its full extent. A
// width of 0.9995 samples still passes as a whole one, 0.9 does not.
bool isWorthPainting(const Quad& area, int32_t width, int32_t height) {
    const auto& [min, max] = Extent::of(area);
    const bool isThin = max.x - min.x < 1 - tolerance || max.y - min.y < 1 - tolerance;
    return !isThin && max.x > 0 && min.x < width && max.y > 0 && min.y < height;
}

struct GridSize {
    int32_t width, height;
};

/// Areas in the space of a grid of samples: that of an image, or of its mask.
struct GridAreas {
    GridSize size;
    std::vector<Quad> areas;
};

/// The rows of an image. Each sample is painted over that shares some place with a sample, of any of the grids, that an
/// area touches.
class PaintedRows final : public Stream {
public:
    /// Those of an image with a palette may first be replaced, by their value.
    PaintedRows(const ImageSamples& samples, std::vector<GridAreas> grids, std::vector<uint32_t> pixel,
                std::vector<uint32_t> replacements = {})
        : samples_(samples),
          grids_(std::move(grids)),
          pixel_(std::move(pixel)),
          replacements_(std::move(replacements)) {}

private:
    // Each call delivers one row in `row_`, which the next call overwrites. Replacing has to come
    // before painting: the pixel may hold the index that was just added to the palette, and the
    // replacements could turn it back into the former last one.
    ByteView nextBlock() override {
        if (y_ == samples_.height) return {};
        row_ = samples_.rows->readAll(samples_.rowSize());
        const auto bits = size_t(samples_.bits);
        for (size_t at = 0; !replacements_.empty() && at + bits <= row_.size() * 8; at += bits)
            putSample(at, replacements_[readBitField(row_, at, samples_.bits)]);
        for (const GridAreas& grid : grids_) paint(grid);
        ++y_;
        return row_;
    }

    // A row of the image may span several rows of the grid or only part of one. For 100 rows and a
    // mask of 200, row 10 looks at the mask rows 20 and 21; with a mask of 50, row 11 looks at row
    // 5.
    void paint(const GridAreas& grid) {
        const double rowHeight = double(grid.size.height) / samples_.height;
        const double columnWidth = double(grid.size.width) / samples_.width;
        const auto last = int64_t(std::ceil((y_ + 1) * rowHeight - tolerance));
        for (auto row = int64_t(y_ * rowHeight + tolerance); row < last; ++row) {
            checkTime();
            for (const Quad& area : grid.areas) {
                // Looking slightly inside the row keeps an area that merely ends on its edge from
                // counting.
                const auto [left, right] = crossingOf(area, double(row) + tolerance, double(row) + 1 - tolerance);
                if (left > right) continue;
                // The crossing is widened to whole columns of the grid first, then to those of the
                // image. With a mask twice as wide, 5.3 to 6.7 covers the mask columns 5 and 6,
                // and so the image columns 2 and 3.
                const double from = std::floor(left + tolerance), to = std::ceil(right - tolerance);
                paint(std::floor(from / columnWidth + tolerance), std::ceil(to / columnWidth - tolerance));
            }
        }
    }

    // The range includes `from` but not `to`. It is cut to the width and to the whole pixels that
    // the row holds, so that a short row is not written past its end.
    void paint(double from, double to) {
        const auto bits = size_t(samples_.bits), pixelBits = bits * pixel_.size();
        const double end = std::min<double>({to, double(samples_.width), double(row_.size() * 8 / pixelBits)});
        if (from >= end) return;
        for (auto x = size_t(std::max(from, 0.0)); x < end; ++x)
            for (size_t i = 0; i < pixel_.size(); ++i) putSample(x * pixelBits + i * bits, pixel_[i]);
    }

    // The most significant bits come first. Sample sizes are powers of two, so one below 8 bits
    // never crosses into the next byte: with 2 bits at position 4 the shift is 2, and the other
    // six bits are kept.
    void putSample(size_t position, uint32_t value) {
        uint8_t* byte = &row_[position / 8];
        if (samples_.bits == 16) *byte++ = uint8_t(value >> 8);
        if (samples_.bits >= 8) {
            *byte = uint8_t(value);
            return;
        }
        const size_t shift = 8 - samples_.bits - position % 8;
        *byte = uint8_t((*byte & ~(samples_.highest() << shift)) | value << shift);
    }

    // This is a reference, so the samples have to outlive the rows. Their stream moves on with
    // each row, which allows for one pass only.
    const ImageSamples& samples_;
    const std::vector<GridAreas> grids_;
    const std::vector<uint32_t> pixel_;
    const std::vector<uint32_t> replacements_;
    Bytes row_;
    int32_t y_ = 0;
};

GridAreas areasOn(const QDEImageRec& image, GridSize size, std::span<const QUFixedQuad> quads) {
    GridAreas grid{size, {}};
    if (size.width <= 0 || size.height <= 0) return grid;
    for (const QUFixedQuad& quad : quads)
        if (const auto area = placedOn(image, size.width, size.height, quad)) grid.areas.push_back(*area);
    return grid;
}

GridSize sizeOf(const ImageSamples& samples) { return {samples.width, samples.height}; }

/// A mask with new samples, which are still to be stored.
struct PaintedMask {
    Ref<QDEImageRec> mask;
    ImageSamples samples;
    Bytes rows;
};

/// Makes an image show wherever it is painted over.
PaintedMask paintMask(const QDEImageRec& image, QabObj stream, double opaque, std::span<const QUFixedQuad> quads) {
    // With the matrix of the image, the same quads fall on the mask. Encoding `opaque` respects
    // its decode array: bounds of 1 and 0 make the sample 1 stand for 0. The rows are read in full
    // here, so that a failure comes before anything is stored.
    const auto mask = imageOf(stream, QDEColorSpaceFromFamily(atom::DeviceGray));
    mask->setMatrix(image.realMatrix);
    ImageSamples samples = openSamples(*mask);
    Bytes rows =
        PaintedRows(samples, {areasOn(*mask, sizeOf(samples), quads)}, encoded(*mask, samples, {opaque})).readAll();
    return {mask, std::move(samples), std::move(rows)};
}

/// Paints every sample that an area touches, and all that lie under such samples of the masks. What can fail for what
/// an image or a mask holds comes before the first change.
void paintOver(QDEImageRec& image, std::span<const QUFixedQuad> quads, const QDEImageFillColor* color) {
    // Both openSamples and indexOf may change the colour space of the image. It goes back if
    // anything fails before the new samples are stored.
    ScopeExit restoreSpace([&, space = image.colorSpace] { image.colorSpace = space; });
    const QabObj stream = image.xobject ? image.xobject->object : nullObj, opacity = opacityInData(image);
    ScopeExit discardOpacity([&] { QabObjDestroy(opacity); });
    std::vector<PaintedMask> masks;
    if (const QabObj mask = isNull(opacity) ? get(stream, atom::SMask) : opacity; isStream(mask))
        masks.push_back(paintMask(image, mask, /*opaque=*/1, quads));
    if (const auto mask = getStream(stream, "Mask"_atom)) masks.push_back(paintMask(image, *mask, /*opaque=*/0, quads));

    const ImageSamples samples = openSamples(image);
    std::vector<GridAreas> grids{areasOn(image, sizeOf(samples), quads)};
    for (const PaintedMask& mask : masks) grids.push_back(areasOn(image, sizeOf(mask.samples), quads));
    // This is taken after openSamples, which may set a space itself, so that a later difference
    // means a grown palette.
    const Ref<QDEColorSpaceRec> spaceBefore = image.colorSpace;
    std::vector<uint32_t> pixel = QDEImageFillSample(image, samples, color);
    std::vector<uint32_t> replacements;
    if (image.colorSpace.get() != spaceBefore.get())
        replacements = withinPalette(image, samples, QDEColorSpaceGetHiVal(spaceBefore.get()));
    PaintedRows rows(samples, std::move(grids), std::move(pixel), std::move(replacements));
    storeSamples(image, samples, rows);
    restoreSpace.dismiss();

    // The image has its new samples by now, so the masks have to follow, or the two would disagree
    // about what shows.
    const Uninterrupted untilMasksAreStored;
    for (const PaintedMask& mask : masks) {
        MemoryStream maskRows(mask.rows);
        storeSamples(*mask.mask, mask.samples, maskRows);
    }
    // storeSamples has removed the entry for opacity in the data, and this mask takes over. Once
    // the image refers to it, it must not be destroyed.
    if (!isNull(opacity)) QabDictPut(stream, atom::SMask, opacity);
    discardOpacity.dismiss();
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

int32_t QDEImageSubQuad(QDEImage image, const QUFixedQuad* quad, const QDEImageFillColor* color) {
    int32_t result = 0;
    QDEImageSubQuad2(image, quad, 1, &result, color);
    return result;
}

int32_t QDEImageSubQuad2(QDEImage image, const QUFixedQuad* quads, int32_t count, int32_t* results,
                         const QDEImageFillColor* color) {
    // The call returns 1 even when no quad applies, and then leaves the image as it was;
    // `results`, which may be null, tells which quads did.
    return guarded([&] {
        auto& record = checked<QDEImageRec>(image);
        require(quads != nullptr);
        const QDEImageAttrs attrs = attributesOf(record);
        std::vector<QUFixedQuad> applied;
        for (int32_t i = 0; i < count; ++i) {
            const auto area = placedOn(record, attrs.width, attrs.height, quads[i]);
            const bool applies = area && isWorthPainting(*area, attrs.width, attrs.height);
            if (results) results[i] = applies;
            if (applies) applied.push_back(quads[i]);
        }
        if (applied.empty()) return 1;
        const NewBundle made(record.dictionary());
        paintOver(record, applied, color);
        return 1;
    });
}

void QDEImageRedact(QDEImage image, const QUFixed* color) {
    guarded([&] {
        auto& record = checked<QDEImageRec>(image);
        // Each component becomes 255 from one half upwards and 0 below: 0.5, 0.2 and 1 give 255, 0
        // and 255. Without a colour the pixel is white.
        Bytes pixel(3, 0xFF);
        for (size_t i = 0; color && i < pixel.size(); ++i) pixel[i] = color[i] >= QUFixedOne / 2 ? 0xFF : 0;
        record.colorSpace = QDEColorSpaceFromFamily(atom::DeviceRGB);
        if (!record.xobject) {
            record.attributes = {.width = 1, .height = 1, .bitsPerComponent = 8};
            record.setInlineData(std::move(pixel));
            record.inlineDict = nullObj;
            record.dictOwner = nullptr;
            record.filters.clear();
            return;
        }
        const NewBundle made(record.dictionary());
        const QabObj stream = record.xobject->object;
        MemoryStream source(pixel);
        // The three bytes are stored as they are, without a filter. The entries for filters, masks
        // and decoding that described the former data go in the loop below, and the few that one
        // pixel needs are put in afterwards.
        QabStreamReplaceData(stream, &source, 0, nullObj, nullObj, /*encode=*/false, -1);
        // It stays in its layer.
        for (const DictPair& entry : pairsOf(stream))
            if (entry.key != atom::Length && entry.key != atom::OC) QabDictRemove(stream, entry.key);
        for (const auto& [key, value] : {DictPair{atom::Type, makeName(atom::XObject)},
                                         {atom::Subtype, makeName(atom::Image)},
                                         {atom::Width, makeInt(1)},
                                         {atom::Height, makeInt(1)},
                                         {atom::ColorSpace, makeName(atom::DeviceRGB)},
                                         {atom::BitsPerComponent, makeInt(8)}})
            QabDictPut(stream, key, value);
    });
}
