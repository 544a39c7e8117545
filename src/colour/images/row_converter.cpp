/*
 * Builds functions that turn rows of 8-bit samples into bytes of a transform's destination space.
 * The way is chosen once, in makeRowConverter: a table for one component, a direct way where the
 * samples suit the source space as they are, and otherwise a converter that remembers results.
 * PixelConverter does the full calculation for the table and the remembering converter, while the
 * direct ways bypass it. A returned function must own or outlive whatever it refers to, as it runs
 * after the choice is made.
 */
#include "colour/images/row_converter.h"

#include <cstring>

#include "colour/device_colour.h"
#include "colour/profile_transform.h"
#include "raster/surfaces/component_count.h"

namespace nimbrel {
namespace {

using Kind = QCColorTransform::Kind;

bool isDefault(std::span<const DecodeRange> decode) {
    return std::ranges::all_of(decode, [](const DecodeRange& range) { return range == DecodeRange{}; });
}

/// Converts one pixel the plain way.
class PixelConverter {
public:
    PixelConverter(const QCColorTransform& transform, std::span<const DecodeRange> decode)
        : transform_(transform),
          decode_(decode.begin(), decode.end()),
          outComps_(size_t(QCColorSpaceGetNumComps(transform.dest))) {}

    size_t inComps() const { return decode_.size(); }
    size_t outComps() const { return outComps_; }

    void operator()(const uint8_t* in, uint8_t* out) const {
        QCColorValue color;
        for (size_t index = 0; index < decode_.size(); ++index) color[index] = decode_[index].decode(in[index]);
        color = QCColorTransformApply(&transform_, color);
        for (size_t index = 0; index < outComps_; ++index) out[index] = color.byte(index);
    }

private:
    QCColorTransform transform_;
    std::vector<DecodeRange> decode_;
    size_t outComps_;
};

RowConverter throughTable(const PixelConverter& convert) {
    // One result for each value a byte can have, so the transform runs 256 times however large the
    // image is. With three components, sample 5 finds its result in bytes 15 to 17.
    Bytes table(256 * convert.outComps());
    for (size_t value = 0; value < 256; ++value) {
        const auto sample = uint8_t(value);
        convert(&sample, &table[value * convert.outComps()]);
    }
    return makeTableConverter(std::move(table), int32_t(convert.outComps()));
}

/// For samples that are in the device's space already.
RowConverter decodeOnly(std::span<const DecodeRange> decode) {
    const size_t components = decode.size();
    if (isDefault(decode)) return makeCopyConverter(int32_t(components));

    TransferTables tables;
    for (size_t component = 0; component < components; ++component)
        for (size_t value = 0; value < 256; ++value)
            tables[component][value] = highByte(decode[component].decode(uint8_t(value)));
    // The tables are applied in place, so the samples are copied to the output first and the input
    // stays unchanged.
    return [tables, components](const uint8_t* in, uint8_t* out, size_t pixels) {
        std::memcpy(out, in, pixels * components);
        applyTransfer(tables, int32_t(components), {out, pixels * components});
    };
}

void rgbToGray(const uint8_t* in, uint8_t* out, size_t pixels) {
    for (size_t pixel = 0; pixel < pixels; ++pixel, in += 3)
        out[pixel] = highByte(grayFromRGB(widen(in[0]), widen(in[1]), widen(in[2])));
}

/// Four inks to three components.
class LatticeConverter {
public:
    LatticeConverter(const InkLattice& lattice, std::span<const DecodeRange> decode) : lattice_(lattice) {
        // Decoding is done here for all 4 x 256 ink values, which leaves four lookups and one
        // interpolation per pixel. `decode` must have four ranges.
        for (size_t ink = 0; ink < positions_.size(); ++ink)
            for (size_t value = 0; value < 256; ++value)
                positions_[ink][value] = InkLattice::locate(ink, decode[ink].decode(uint8_t(value)));
    }

    void operator()(const uint8_t* __restrict in, uint8_t* __restrict out, size_t pixels) const {
        InkLattice::Color color{};
        for (size_t pixel = 0; pixel < pixels; ++pixel, in += 4) {
            // A pixel equal to the one before it reuses its colour. The first has none before it
            // in the row, so it is tested by number before memcmp looks back.
            if (pixel == 0 || std::memcmp(in, in - 4, 4) != 0)
                color = lattice_.interpolate(positions_[0][in[0]], positions_[1][in[1]], positions_[2][in[2]],
                                             positions_[3][in[3]]);
            for (const uint16_t component : color) *out++ = highByte(component);
        }
    }

private:
    const InkLattice& lattice_;
    std::array<std::array<InkLattice::Position, 256>, 4> positions_;
};

/// Remembers results, for tint transforms and the other conversions that are slow.
class RememberingConverter {
public:
    explicit RememberingConverter(PixelConverter convert)
        : convert_(std::move(convert)), entries_(entryCount * entryBytes()) {}

    void operator()(const uint8_t* in, uint8_t* out, size_t pixels) {
        const size_t inComps = convert_.inComps();
        const size_t outComps = convert_.outComps();
        for (size_t pixel = 0; pixel < pixels; ++pixel, in += inComps, out += outComps) {
            uint8_t* entry = &entries_[slotOf(in) * entryBytes()];
            uint8_t* samples = entry + 1;
            uint8_t* result = samples + inComps;
            // Different samples can share a slot, so the stored ones are compared in full and the
            // newcomer replaces them. The flag keeps an unused entry of zeros from passing for the
            // result of samples that are all 0.
            if (!entry[0] || !std::equal(in, in + inComps, samples)) {
                entry[0] = true;
                std::copy_n(in, inComps, samples);
                convert_(in, result);
            }
            std::copy_n(result, outComps, out);
        }
    }

private:
    static constexpr size_t slotBits = 14;
    static constexpr size_t entryCount = 1 << slotBits;

    /// An entry holds whether it is in use, the samples and their result.
    size_t entryBytes() const { return 1 + convert_.inComps() + convert_.outComps(); }

    size_t slotOf(const uint8_t* samples) const {
        uint32_t hash = 0;
        // Each product carries a sample's influence upwards, so the slot is taken from the top 14
        // bits, which gives 0 to 16383. Samples 0, 0, 1 hash to 0x9E3779B1 and land in slot 10125.
        for (size_t index = 0; index < convert_.inComps(); ++index) hash = (hash + samples[index]) * 0x9E3779B1u;
        return hash >> (32 - slotBits);
    }

    // Must be declared before `entries_`, whose size is worked out from it during construction.
    PixelConverter convert_;
    Bytes entries_;
};

/// The family in which a transform finds its colours once a profile that changes nothing is left out.
std::optional<ColorFamily> deviceSourceOf(const QCColorTransform& transform) {
    if (transform.kind == Kind::DeviceFormulas) return transform.source->type;
    if (transform.shared && transform.shared->isIdentity()) return ColorFamily::DeviceRGB;
    return std::nullopt;
}

/// The quick ways for the samples of a space without a tint transform; null when none applies.
RowConverter directConverter(const QCColorTransform& transform, std::span<const DecodeRange> decode) {
    if (transform.fromRGB) return nullptr;
    const std::optional<ColorFamily> source = deviceSourceOf(transform);
    const ColorFamily dest = deviceFamilyFor(*transform.dest);
    // An empty `source` equals no family, so a transform with a real profile passes this test and
    // the next.
    if (source == dest) return decodeOnly(decode);
    if (source == ColorFamily::DeviceRGB && dest == ColorFamily::DeviceGray && isDefault(decode)) return rgbToGray;
    if (dest != ColorFamily::DeviceRGB) return nullptr;

    const QCSharedTransform* shared =
        source == ColorFamily::DeviceCMYK ? defaultCMYKTransform() : transform.shared.get();
    // Any decode will do here, as it is worked into the positions. LatticeConverter only refers to
    // its lattice, so `keep` holds on to the transform's shared part for as long as the function
    // lives.
    if (shared && shared->lattice())
        return [convert = LatticeConverter(*shared->lattice(), decode), keep = transform.shared](
                   const uint8_t* in, uint8_t* out, size_t pixels) { convert(in, out, pixels); };
    if (shared && isDefault(decode) && shared->convertsBytes())
        return std::bind_front(&QCSharedTransform::convertBytes, transform.shared);
    return nullptr;
}

}  // namespace

RowConverter makeRowConverter(const QCColorTransform& transform, std::span<const DecodeRange> decode) {
    const PixelConverter convert(transform, decode);
    // Comes first because a table serves any transform, special families included.
    if (decode.size() == 1) return throughTable(convert);

    // With a special family, or when the ranges and the source's components differ in number, the
    // samples are not yet colours of the source space, and the direct ways would misread them.
    const bool takesSamplesAsTheyAre =
        !isSpecialFamily(transform.requested->type) && std::ssize(decode) == QCColorSpaceGetNumComps(transform.source);
    if (takesSamplesAsTheyAre)
        if (RowConverter direct = directConverter(transform, decode)) return direct;
    return RememberingConverter(convert);
}

RowConverter makeTableConverter(Bytes table, int32_t componentCount) {
    // The table must hold 256 entries of `componentCount` bytes, since any sample may index it.
    // The inner function takes just a pointer to them, so no row copies the table.
    return [table = std::move(table), componentCount](const uint8_t* in, uint8_t* out, size_t pixels) {
        withComponentCount(size_t(componentCount), [=, entries = table.data()](auto components) {
            for (size_t pixel = 0; pixel < pixels; ++pixel)
                std::memcpy(out + pixel * components, entries + in[pixel] * components, components);
        });
    };
}

RowConverter makeCopyConverter(int32_t components) {
    return [=](const uint8_t* in, uint8_t* out, size_t pixels) { std::memcpy(out, in, pixels * size_t(components)); };
}

}  // namespace nimbrel
