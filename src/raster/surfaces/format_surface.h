// The one implementation of all memory surfaces. It picks a source and a mask once for each operation, and leaves
// the single pixel to a format, which has:
//
//     PackedPixel colorToPixel(std::span<const uint16_t>)
//     DeviceColor pixelToColor(PackedPixel)
//     PackedPixel pack(const uint8_t* rgb, int32_t x, int32_t y)
//     void store(uint8_t* row, int32_t x, int32_t y, PackedPixel)
//     void blend(uint8_t* row, int32_t x, int32_t y, PackedPixel, int32_t weight)      for weights from 1 to 255
//
// and, where it can do these things or do them faster:
//
//     void unpack(const uint8_t* row, int32_t x, uint8_t* rgb)
//     void blendSamples(uint8_t* row, int32_t x, PackedPixel, std::array<int32_t, 3> weights)
//     void storeRun(uint8_t* row, int32_t x, int32_t count, PackedPixel or const uint8_t* rgb)
//     void blendRun(uint8_t* row, int32_t x, int32_t count, PackedPixel, int32_t weight)
//     bool blendCoverage(MutablePixelRows, PixelRows weights, width, height, PackedPixel)    false when it declines
//     Blit reinterpret(Blit)                                                 its own reading of an operation
#pragma once

#include "raster/surfaces/blit_area.h"
#include "raster/surfaces/samples.h"
#include "raster/surfaces/surface.h"

namespace nimbrel::surface {

inline constexpr int32_t opaque = 255;

/// What a format is like unless it says otherwise.
struct FormatDefaults {
    static constexpr ColorModel colorModel = ColorModel::RGB;
    /// Through a mask, any opacity above 0 paints at full strength.
    static constexpr bool masksIgnoreOpacity = false;
    /// Unmasked rows with an opacity are blended even when it is 255.
    static constexpr bool rowsAlwaysBlend = false;
};

constexpr int32_t moveTowards(int32_t from, int32_t to, int32_t weight) { return from + (((to - from) * weight) >> 8); }

constexpr uint8_t byteOf(PackedPixel pixel, int index) { return static_cast<uint8_t>(pixel >> (8 * index)); }

constexpr uint8_t bitOfColumn(ptrdiff_t x) { return static_cast<uint8_t>(0x80 >> (x & 7)); }

constexpr ptrdiff_t paddedToFour(ptrdiff_t bytes) { return (bytes + 3) & ~ptrdiff_t{3}; }

/// The pixels x to x + count - 1 of a device row.
struct Run {
    int32_t x;
    int32_t y;
    int32_t count;
};

// ---- Sources and masks. Each is made for one run and indexed from its start. ----

struct SolidSource {
    SolidSource(const Blit& blit, const Run&) : value(blit.pixel) {}
    PackedPixel pixel(const auto& /*format*/, const Run&, int32_t) const { return value; }

    PackedPixel value;
};

struct RowSource {
    RowSource(const Blit& blit, const Run& run) : value(bytesAt(blit.source, blit.area, run.x, run.y, 3)) {}
    PackedPixel pixel(const auto& format, const Run& run, int32_t i) const {
        return format.pack(value + ptrdiff_t{3} * i, run.x + i, run.y);
    }

    const uint8_t* value;
};

struct NoMask {
    NoMask(const Blit&, const Run&) {}
    bool paints(int32_t) const { return true; }
};

class BitMask {
public:
    BitMask(const Blit& blit, const Run& run)
        : row_(blit.mask1.row(run.y - blit.area.bottom)), first_(columnAt(blit.mask1, blit.area, run.x)) {}
    bool paints(int32_t i) const { return row_[(first_ + i) >> 3] & bitOfColumn(first_ + i); }

private:
    const uint8_t* row_;
    ptrdiff_t first_;
};

class ByteMask {
public:
    ByteMask(const Blit& blit, const Run& run) : bytes_(bytesAt(blit.mask8, blit.area, run.x, run.y, 1)) {}
    int32_t weight(int32_t i, int32_t opacity) const { return bytes_[i] ? scaleSample(bytes_[i], opacity) : 0; }

private:
    const uint8_t* bytes_;
};

/// Three samples of coverage per pixel, under a byte mask if there is one.
class SampleMask {
public:
    SampleMask(const Blit& blit, const Run& run)
        : samples_(bytesAt(blit.mask24, blit.area, run.x, run.y, 3)),
          bytes_(blit.mask8 ? bytesAt(blit.mask8, blit.area, run.x, run.y, 1) : &open),
          byteStep_(blit.mask8 ? 1 : 0) {}

    std::array<int32_t, 3> weights(int32_t i, int32_t opacity) const {
        const uint8_t* sample = samples_ + ptrdiff_t{3} * i;
        const int32_t strength = scaleSample(bytes_[i * byteStep_], opacity);
        return {scaleSample(strength, sample[0]), scaleSample(strength, sample[1]), scaleSample(strength, sample[2])};
    }

    int32_t weight(int32_t i, int32_t opacity) const {
        const uint8_t* sample = samples_ + ptrdiff_t{3} * i;
        return scaleSample(scaleSample(bytes_[i * byteStep_], (sample[0] + sample[1] + sample[2]) / 3), opacity);
    }

private:
    static constexpr uint8_t open = 255;

    const uint8_t* samples_;
    const uint8_t* bytes_;
    ptrdiff_t byteStep_;
};

// ---- The surface ----

template <class Format>
class FormatSurface final : public PixelSurface {
public:
    explicit FormatSurface(const Format& format) : format_(format) {
        colorModel = Format::colorModel;
        isMemory = true;
    }

    PackedPixel colorToPixel(std::span<const uint16_t> color) const override { return format_.colorToPixel(color); }
    DeviceColor pixelToColor(PackedPixel pixel) const override { return format_.pixelToColor(pixel); }

    void paint(const Blit& blit) override { dispatch(blit, nullptr, /*coverageIsOpacity=*/false); }
    void paintSpans(const Blit& blit, const YRipSpanList& spans, bool blend) override { dispatch(blit, &spans, blend); }

    bool readArea(const YRipIRect& area, const MutablePixelRows& out) const override {
        if constexpr (requires { &Format::unpack; }) {
            const YRipIRect part = partMetBy(YRipIRectIntersect(area, bounds()), area, out);
            for (int32_t y = part.bottom; y < part.top && part.left < part.right; ++y) {
                const uint8_t* pixels = row(y);
                uint8_t* rgb = bytesAt(out, area, part.left, y, 3);
                for (int32_t x = part.left; x < part.right; ++x, rgb += 3) format_.unpack(pixels, x, rgb);
            }
            return true;
        }
        return false;
    }

private:
    /// One operation, cut to the device.
    struct Job {
        const Blit& blit;
        YRipIRect area;
        const YRipSpanList* spans;  ///< null for the whole area
        bool coverageIsOpacity;
    };

    void dispatch(const Blit& blit, const YRipSpanList* spans, bool coverageIsOpacity) {
        const YRipIRect area = paintedArea(blit, bounds());
        if (YRipIRectIsEmpty(area)) return;
        if constexpr (requires { &Format::reinterpret; })
            chooseSource({Format::reinterpret(blit), area, spans, coverageIsOpacity});
        else
            chooseSource({blit, area, spans, coverageIsOpacity});
    }

    void chooseSource(const Job& job) { job.blit.source ? chooseMask<RowSource>(job) : chooseMask<SolidSource>(job); }

    template <class Source>
    void chooseMask(const Job& job) {
        if (job.blit.mask1) return paintRuns<Source, BitMask>(job);
        if (job.blit.mask24) return paintRuns<Source, SampleMask>(job);
        if (job.blit.mask8 && paintAsGlyph(job)) return;
        if (job.blit.mask8) return paintRuns<Source, ByteMask>(job);
        paintRuns<Source, NoMask>(job);
    }

    /// One opaque colour through a rectangle of coverage, which is nearly all text. False when the job is another.
    bool paintAsGlyph(const Job& job) {
        if constexpr (requires { &Format::blendCoverage; }) {
            const Blit& blit = job.blit;
            const YRipIRect& area = job.area;
            if (job.spans || blit.source || blit.opacity.value_or(opaque) < opaque) return false;
            const PixelRows weights{bytesAt(blit.mask8, blit.area, area.left, area.bottom, 1), blit.mask8.stride};
            return format_.blendCoverage(mutableRowsAt(area.left, area.bottom), weights, area.width(), area.height(),
                                         blit.pixel);
        }
        return false;
    }

    template <class Source, class Mask>
    void paintRuns(const Job& job) {
        const YRipIRect area = job.area;
        if (!job.spans) {
            for (int32_t y = area.bottom; y < area.top; ++y)
                paintRun<Source, Mask>(job.blit, {area.left, y, area.width()}, job.blit.opacity);
            return;
        }
        forEachSpanWithin(*job.spans, area, [&](const YRipSpan& span) {
            paintRun<Source, Mask>(job.blit, {span.xStart, span.y, span.xEnd - span.xStart},
                                   job.coverageIsOpacity ? span.coverage : job.blit.opacity);
        });
    }

    template <class Source, class Mask>
    void paintRun(const Blit& blit, const Run run, std::optional<int32_t> givenOpacity) {
        constexpr bool isMasked = !std::is_same_v<Mask, NoMask>;
        int32_t opacity = std::min(givenOpacity.value_or(opaque), opaque);
        if (opacity < 1) return;
        if (isMasked && Format::masksIgnoreOpacity) opacity = opaque;

        const Source source(blit, run);
        const Mask mask(blit, run);
        if constexpr (requires { &Mask::weight; }) {
            blendByWeights(run, source, mask, opacity);
        } else {
            constexpr bool alwaysBlends = Format::rowsAlwaysBlend && !isMasked && std::is_same_v<Source, RowSource>;
            if (opacity < opaque || (alwaysBlends && givenOpacity))
                blendEvenly(run, source, mask, opacity);
            else
                store(run, source, mask);
        }
    }

    // These work on a copy of the format, which the compiler knows that the pixels cannot overlap.

    template <class Source, class Mask>
    void store(const Run run, const Source source, const Mask mask) {
        const Format format = format_;
        uint8_t* pixels = row(run.y);
        if constexpr (std::is_same_v<Mask, NoMask> && requires { format.storeRun(pixels, 0, 0, source.value); }) {
            format.storeRun(pixels, run.x, run.count, source.value);
        } else {
            for (int32_t i = 0; i < run.count; ++i)
                if (mask.paints(i)) format.store(pixels, run.x + i, run.y, source.pixel(format, run, i));
        }
    }

    template <class Source, class Mask>
    void blendEvenly(const Run run, const Source source, const Mask mask, int32_t opacity) {
        const Format format = format_;
        uint8_t* pixels = row(run.y);
        if constexpr (std::is_same_v<Mask, NoMask> && requires { format.blendRun(pixels, 0, 0, source.value, 0); }) {
            format.blendRun(pixels, run.x, run.count, source.value, opacity);
        } else {
            for (int32_t i = 0; i < run.count; ++i)
                if (mask.paints(i)) format.blend(pixels, run.x + i, run.y, source.pixel(format, run, i), opacity);
        }
    }

    template <class Source, class Mask>
    void blendByWeights(const Run run, const Source source, const Mask mask, int32_t opacity) {
        const Format format = format_;
        uint8_t* pixels = row(run.y);
        if constexpr (std::is_same_v<Mask, SampleMask> && requires { &Format::blendSamples; }) {
            if (hasThreeSamples) {
                for (int32_t i = 0; i < run.count; ++i)
                    format.blendSamples(pixels, run.x + i, source.pixel(format, run, i), mask.weights(i, opacity));
                return;
            }
        }
        for (int32_t i = 0; i < run.count; ++i)
            if (const int32_t weight = mask.weight(i, opacity); weight != 0)
                format.blend(pixels, run.x + i, run.y, source.pixel(format, run, i), weight);
    }

    const Format format_;
};

/// Null without a buffer.
template <class Format>
SurfacePtr create(const Format& format, void* buffer, int32_t width, int32_t height, ptrdiff_t stride,
                  bool topDown = false) {
    if (!buffer) return nullptr;
    auto surface = std::make_unique<FormatSurface<Format>>(format);
    surface->attach(buffer, width, height, stride, topDown);
    return surface;
}

}  // namespace nimbrel::surface
