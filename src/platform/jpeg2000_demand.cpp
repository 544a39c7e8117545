/*
 * Finds the code-stream in a JPEG 2000 file and estimates from its marker segments, without
 * decoding, what time and memory a decoder needs. The walk over the markers hands the layout, the
 * coding styles and the progression changes to a Judge, which keeps the costliest values and
 * combines them at the end. The layout has to come before the coding styles, whose costs depend on
 * the tile size and the number of components. Numbers beyond the end of the data read as 0, so
 * damaged headers still give an estimate rather than an error.
 */
#include "platform/jpeg2000_demand.h"

#include <algorithm>
#include <cmath>

namespace nimbrel::platform {
namespace {

using ByteView = std::span<const uint8_t>;

/// Markers of ITU-T T.800, table A.2.
enum Marker : uint32_t {
    Size = 0xFF51,
    CodingStyle = 0xFF52,
    ComponentCodingStyle = 0xFF53,
    ProgressionChange = 0xFF5F,
    Tile = 0xFF90,
    Data = 0xFF93,
};

/// All that start a segment which the decoder knows.
constexpr uint32_t segmentMarkers[] = {0xFF50, Size,   CodingStyle, ComponentCodingStyle,
                                       0xFF55, 0xFF57, 0xFF58,      0xFF59,
                                       0xFF5C, 0xFF5D, 0xFF5E,      ProgressionChange,
                                       0xFF60, 0xFF61, 0xFF63,      0xFF64,
                                       0xFF74, 0xFF75, 0xFF77,      0xFF78,
                                       Tile};

// The start marker together with the Size marker, which must follow it at once; the pair is less
// likely to turn up by chance than the start alone.
constexpr uint8_t codeStreamStart[] = {0xFF, 0x4F, 0xFF, 0x51};

// Limits the offset, since subspan must not start beyond the end; past it the rest is empty.
ByteView from(ByteView bytes, size_t offset) { return bytes.subspan(std::min(offset, bytes.size())); }

/// A big-endian number. What lies past the end reads as 0.
uint32_t numberAt(ByteView bytes, size_t offset, size_t length) {
    uint32_t value = 0;
    // A number that is cut off keeps its high bytes: 12 34 at the very end, read as four bytes,
    // gives 0x12340000.
    for (size_t i = offset; i < offset + length; ++i) value = value << 8 | (i < bytes.size() ? bytes[i] : 0);
    return value;
}

/// The code-stream box, found by the lengths of the boxes as the decoder finds it.
ByteView codeStreamInBoxes(ByteView file) {
    constexpr uint32_t codeStreamBox = 0x6A703263;
    for (size_t at = 0; at + 8 <= file.size();) {
        const uint32_t length = numberAt(file, at, 4);
        // A length of 1 announces an eight-byte length behind the type, which makes the header 16
        // bytes long.
        const size_t header = length == 1 ? 16 : 8;
        if (numberAt(file, at + 4, 4) == codeStreamBox) return from(file, at + header);
        // Steps over at least the header, so that a length of 0 cannot stall the loop.
        at += std::max<size_t>(length == 1 ? numberAt(file, at + 12, 4) : length, header);
    }
    return {};
}

// Rounds up, as a part that is only partly filled still counts: 100 points in parts of 2^6 make 2.
double divideByPower(double length, int exponent) { return std::ceil(std::ldexp(length, -exponent)); }

/// What the largest tile holds of everything that takes time or memory, in the costliest of all coding styles.
class Judge {
public:
    /// Takes the SIZ segment (A.5.1).
    void setLayout(ByteView segment) {
        // Offsets behind the segment's length field. The vertical number lies 4 bytes after its
        // horizontal one, hence the axes 0 and 4.
        constexpr size_t grid = 2, imageOrigin = 10, tileSize = 18, tileOrigin = 26, componentCount = 34;
        // Multiplies the tiles and points of one axis into the totals and returns the tile's
        // length there, at most the image's. Columns 0 to 1000 with tiles of 256 give 4 tiles,
        // 1000 points and a length of 256. Doubles keep the products from overflowing, and the
        // lower limits of 1 cover zero steps and reversed edges.
        const auto extent = [&](size_t axis) {
            const double end = numberAt(segment, grid + axis, 4), step = numberAt(segment, tileSize + axis, 4);
            const double length = std::max(end - numberAt(segment, imageOrigin + axis, 4), 1.0);
            tiles_ *= std::max(std::ceil((end - numberAt(segment, tileOrigin + axis, 4)) / std::max(step, 1.0)), 1.0);
            points_ *= length;
            return std::clamp(step, 1.0, length);
        };
        // Reset first because extent multiplies into them; a repeated segment thus replaces the
        // layout.
        tiles_ = points_ = 1;
        width_ = extent(0);
        height_ = extent(4);
        top_ = numberAt(segment, imageOrigin + 4, 4);
        bottom_ = numberAt(segment, grid + 4, 4);
        tileTop_ = numberAt(segment, tileOrigin + 4, 4);
        tileHeight_ = numberAt(segment, tileSize + 4, 4);
        components_ = numberAt(segment, componentCount, 2);
        planes_ = 0;
        // Three bytes per component, the last two being its steps. One full plane and two with
        // steps of 2 by 2 count as 1 + 1/4 + 1/4 = 1.5. The loop follows the bytes present, not
        // the stated count.
        for (size_t i = componentCount + 2; i + 2 < segment.size(); i += 3)
            planes_ += 1.0 / (std::max<int>(segment[i + 1], 1) * std::max<int>(segment[i + 2], 1));
    }

    /// Takes a COD segment (A.6.1).
    void addCodingStyle(ByteView segment) {
        layers_ = std::max<double>(layers_, numberAt(segment, 2, 2));
        // The lowest bit of the style byte says that precinct sizes follow the shared parameters.
        addCoding(from(segment, 5), numberAt(segment, 0, 1) & 1);
    }

    /// Takes a COC segment (A.6.2).
    void addComponentStyle(ByteView segment) {
        // The component's index takes one byte below 257 components and two from there on, so the
        // layout must be known.
        const size_t style = components_ < 257 ? 1 : 2;
        addCoding(from(segment, style + 1), numberAt(segment, style, 1) & 1);
    }

    void addProgressions(double count) { progressions_ += count; }

    /// The costs are those of OpenJPEG 2.5.
    JpxDemand demand(int wantedHalvings) const {
        // No more halvings than the coding style with the fewest levels allows.
        const int halvings = std::min(wantedHalvings, fewestLevels_);
        // Each halving quarters the points: 12 million in 3 full planes make 36 million samples,
        // and 9 million after one halving.
        const double pixels = planes_ * std::ldexp(points_, -2 * halvings);
        // Takes the resolution with the most precincts for all of them, which can only raise the
        // estimate.
        const double slots = components_ * resolutions_ * mostPrecincts_ * layers_;
        const double places = components_ * resolutions_ * (width_ / stepX_) * (height_ / stepY_) * progressions_;
        const double tileBytes = 900 * planes_ * blocks_ + 300 * std::max(planes_ * precincts_, components_) +
                                 2 * slots +
                                 (tiles_ > 1 ? 4 * planes_ * std::ldexp(width_ * height_, -2 * halvings) : 0);
        // Time adds up over all tiles, while blocks and precincts take memory for one tile, the
        // largest.
        const double tileTime = 800 * planes_ * blocks_ + 300 * planes_ * precincts_ + 60 * slots + 5 * places;
        return {.nanoseconds = 20 * pixels + tiles_ * (tileTime + 500 * components_),
                .bytes = 4 * pixels + tileBytes + tiles_ * (6000 + 1100 * components_),
                .sampleBytes = 4 * pixels,
                .halvings = halvings,
                .top = top_,
                .bottom = bottom_,
                .tileTop = tileTop_,
                .tileHeight = tileHeight_};
    }

private:
    /// Takes the parameters that both share.
    void addCoding(ByteView coding, bool hasPrecincts) {
        const int levels = std::min<int>(numberAt(coding, 0, 1), 32);
        // The minimum, because a halving has to be possible in every coding style.
        fewestLevels_ = std::min(fewestLevels_, levels);
        double blocks = 0, precincts = 0;
        for (int resolution = 0; resolution <= levels; ++resolution) {
            // The low four bits hold the exponent of the precinct's width, the high ones that of
            // its height. Without stated sizes both are 15, the largest.
            const uint32_t sizes = hasPrecincts ? numberAt(coding, 5 + resolution, 1) : 0xFF;
            // The lowest resolution is a single band; each further one adds three.
            const int halvings = levels - resolution, bands = resolution == 0 ? 1 : 3;
            const Cut across = cut(width_, halvings, bands, sizes & 15, numberAt(coding, 1, 1) & 15);
            const Cut down = cut(height_, halvings, bands, sizes >> 4, numberAt(coding, 2, 1) & 15);
            blocks += bands * across.blocks * down.blocks;
            precincts += bands * across.precincts * down.precincts;
            mostPrecincts_ = std::max(mostPrecincts_, across.precincts * down.precincts);
            stepX_ = std::min(stepX_, across.step);
            stepY_ = std::min(stepY_, down.step);
        }
        // Each maximum is kept by itself, so two styles can add up to more than either of them
        // costs.
        blocks_ = std::max(blocks_, blocks);
        precincts_ = std::max(precincts_, precincts);
        resolutions_ = std::max<double>(resolutions_, levels + 1);
    }

    /// One axis of a tile at one resolution.
    struct Cut {
        // `step` is the distance of precincts on the full grid: exponent 7 at 2 halvings gives 2^9
        // = 512.
        double precincts, blocks, step;
    };

    // The block exponent is stored less 2, and a block is never larger than its precinct, which
    // spans half as much in each band of a split resolution. A length of 1024 with no halvings, 3
    // bands, precinct 15 and block 4 gives 1 precinct and, per band, 512 / 2^6 = 8 blocks.
    static Cut cut(double length, int halvings, int bands, int precinct, int block) {
        const double own = divideByPower(length, halvings);
        const bool isSplit = bands > 1;
        return {.precincts = divideByPower(own, precinct),
                .blocks = divideByPower(isSplit ? own / 2 : own, std::min(block + 2, precinct - isSplit)),
                .step = std::ldexp(1, precinct + halvings)};
    }

    double tiles_ = 1, points_ = 1, components_ = 1;
    /// The components, each counted by the share of the points that it has samples for.
    double planes_ = 1;
    /// Of a tile.
    double width_ = 1, height_ = 1;
    double blocks_ = 0, precincts_ = 0, mostPrecincts_ = 1, resolutions_ = 1, layers_ = 1, progressions_ = 1;
    // Infinite until a coding style brings a smaller step; without one, no places are counted.
    double stepX_ = HUGE_VAL, stepY_ = HUGE_VAL;
    int fewestLevels_ = 32;
    uint32_t top_ = 0, bottom_ = 0, tileTop_ = 0, tileHeight_ = 0;
};

}  // namespace

ByteView codeStreamIn(ByteView file) {
    const auto isCodeStream = [](ByteView bytes) {
        return bytes.size() >= sizeof codeStreamStart && std::ranges::equal(bytes.first(4), codeStreamStart);
    };
    if (isCodeStream(file)) return file;
    // Goes before the search, because the same four bytes may also occur inside an earlier box.
    if (const ByteView boxed = codeStreamInBoxes(file); isCodeStream(boxed)) return boxed;
    // Ends up empty if nothing is found. All three ways reach to the end of the file, on which
    // bringsPalette relies when it subtracts the sizes.
    return {std::ranges::search(file, codeStreamStart).begin(), file.end()};
}

bool bringsPalette(ByteView file) {
    constexpr uint8_t paletteBox[] = {'p', 'c', 'l', 'r'};
    return !std::ranges::search(file.first(file.size() - codeStreamIn(file).size()), paletteBox).empty();
}

JpxDemand judgeJpeg2000(ByteView file, int wantedHalvings) {
    const ByteView stream = codeStreamIn(file);
    Judge judge;
    // The end of the current tile-part; before the first one, that of the stream.
    size_t partEnd = stream.size();
    // Starts behind the start marker. Segments in tile-part headers are taken like those of the
    // main header.
    for (size_t at = 2; at + 2 <= stream.size();) {
        const uint32_t marker = numberAt(stream, at, 2);
        if (marker == Data) {
            // Skips the compressed data. At least the marker is passed, even if the stated end
            // lies behind.
            at = std::max(partEnd, at + 2);
            continue;
        }
        // The decoder looks for the next marker that it knows in steps of two bytes.
        if (!std::ranges::binary_search(segmentMarkers, marker)) {
            // The binary search needs segmentMarkers to stay in ascending order.
            at += 2;
            continue;
        }
        // The length counts its own two bytes; the minimum keeps the subtraction below from
        // wrapping.
        const size_t length = std::max<size_t>(numberAt(stream, at + 2, 2), 2);
        const ByteView segment = from(stream, at + 4).first(std::min(length - 2, from(stream, at + 4).size()));
        if (marker == Size) judge.setLayout(segment);
        if (marker == CodingStyle) judge.addCodingStyle(segment);
        if (marker == ComponentCodingStyle) judge.addComponentStyle(segment);
        // An entry takes 7 bytes, or 9 with many components, so this never counts too few.
        if (marker == ProgressionChange) judge.addProgressions(double(length) / 7);
        if (marker == Tile) {
            const size_t partLength = numberAt(segment, 2, 4);
            // The length counts from the marker itself: 5000 at offset 100 ends at 5100. A length
            // of 0 means up to the end.
            partEnd = partLength == 0 ? stream.size() : at + partLength;
        }
        at += 2 + length;
    }
    return judge.demand(wantedHalvings);
}

}  // namespace nimbrel::platform
