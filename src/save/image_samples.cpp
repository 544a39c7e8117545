#include "save/image_samples.h"

#include <algorithm>
#include <array>
#include <unordered_map>

#include "filters/flate.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// For each place on a scaled axis, the last of the old places that fall there.
std::vector<size_t> lastPlaces(int32_t length, float scale, int32_t newLength) {
    std::vector<size_t> places(newLength);
    for (int32_t i = 0; i < length; ++i)
        if (const auto place = int32_t(float(i) * scale); place < newLength) places[place] = i;
    return places;
}

/// Whether flat areas make up the picture, as in a drawing. The numbers are given.
bool hasFewColours(const DecodedPixels& image) {
    constexpr size_t mostCounted = 80, fewFrequent = 40;
    const size_t channels = image.channels;
    std::unordered_map<uint32_t, size_t> counts;
    // Where the count of a colour is, found by the colour's bits.
    struct Known {
        uint32_t colour;
        size_t* count;
    };
    std::array<Known, 256> known{};
    size_t i = 0;
    for (; i + channels <= image.data.size() && counts.size() < mostCounted; i += channels) {
        uint32_t colour = 0;
        for (size_t channel = 0; channel < channels; ++channel) colour = colour << 8 | image.data[i + channel];
        Known& entry = known[(colour * 0x9E3779B1) >> 24];
        if (!entry.count || entry.colour != colour) entry = {colour, &counts[colour]};
        ++*entry.count;
    }
    if (counts.size() == mostCounted) return false;

    const size_t rare = std::max<size_t>(image.data.size() / channels >> 12, 1);
    return size_t(std::ranges::count_if(counts, [&](const auto& entry) { return entry.second > rare; })) < fewFrequent;
}

float flateRatio(ByteView samples) {
    const uint64_t length = QUFilterOpenFlateEncode(std::make_unique<MemoryStream>(samples))->skip(samples.size());
    return float(length) / float(samples.size());
}

}  // namespace

DecodedPixels reduced(const DecodedPixels& image, float scale, int32_t newWidth, int32_t newHeight) {
    const size_t channels = image.channels;
    const std::vector<size_t> columns = lastPlaces(image.width, scale, newWidth);
    DecodedPixels result{newWidth, newHeight, image.channels, {}};
    result.data.reserve(columns.size() * newHeight * channels);
    for (const size_t row : lastPlaces(image.height, scale, newHeight)) {
        const uint8_t* const pixels = image.data.data() + row * image.width * channels;
        for (const size_t column : columns)
            result.data.insert(result.data.end(), pixels + column * channels, pixels + (column + 1) * channels);
    }
    return result;
}

float QDOptEstimateFlateRatio(const DecodedPixels& image, float storedRatio) {
    // All numbers here are given.
    constexpr size_t small = 12 * 1024, usualPart = 256 * 1024, leastPart = 32 * 1024;
    constexpr float leastTypical = 0.016F;
    if (hasFewColours(image)) return 0;
    ByteView rest = image.data;
    if (rest.size() <= small) return storedRatio * 0.1F;

    size_t parts = (rest.size() + usualPart - leastPart - 1) / usualPart;
    size_t partLength = usualPart;
    if (parts <= 1) {
        parts = 2;
        partLength = (rest.size() + 1) / 2;
    }
    // Empty margins say nothing about the picture, so parts that compress far better do not count.
    float sum = 0;
    int counted = 0;
    for (; parts > 0; --parts) {
        const ByteView part = parts == 1 ? rest : rest.first(partLength);
        rest = rest.subspan(part.size());
        const float ratio = flateRatio(part);
        if (ratio < storedRatio / 4 || ratio < leastTypical) continue;
        sum += ratio;
        ++counted;
    }
    return counted > 0 ? sum / float(counted) : storedRatio;
}

}  // namespace nimbrel
