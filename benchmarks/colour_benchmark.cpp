// Images and shadings that fill a page at 144 dpi, without the cost of filters or of painting.
#include <benchmark/benchmark.h>
#include <nimbrel/objects.h>

#include <random>

#include "colour/colour_context.h"
#include "colour/images/image.h"
#include "colour/shadings/shading.h"
#include "objects/access.h"
#include "objects/document.h"
#include "objects/read/parser.h"
#include "raster/surfaces/bit_mask.h"
#include "raster/surfaces/pixel_buffer.h"
#include "support/bytes.h"
#include "support/format.h"

namespace nimbrel {
namespace {

// A4 is about 595 by 842 points, and 144 dpi gives two pixels to a point.
constexpr int32_t pageWidth = 1190;
constexpr int32_t pageHeight = 1684;

struct Fixture {
    ObjectsPtr doc{QabDocCreate(0)};
    QCColorContext context;

    // The entries come without the outer brackets, which are added here. The stream belongs to
    // doc, so it must not be used after the fixture is gone.
    QabObj stream(const std::string& entries, ByteView data) {
        return makeStream(doc.get(), data, parseObject(doc.get(), "<<" + entries + ">>"));
    }
};

/// A slope with some grain, as a photograph has.
Bytes photograph(size_t size) {
    // The default seed makes the samples the same in each run. A sample is at most 223 + 31 = 254,
    // so the noise never wraps round to black.
    std::minstd_rand random;
    Bytes samples(size);
    for (size_t index = 0; index < size; ++index) samples[index] = uint8_t(index / 97 % 224 + random() % 32);
    return samples;
}

void image(benchmark::State& state, const char* space, int components, int depth, int width, int height) {
    Fixture fixture;
    // Rows are padded to whole bytes: 2480 bilevel pixels take (2480 + 7) / 8 = 310 bytes. The
    // data has to match the dictionary's width, height and depth.
    const QabObj object =
        fixture.stream(formatted("/Width %d/Height %d/BitsPerComponent %d/ColorSpace%s", width, height, depth, space),
                       photograph(size_t(width * components * depth + 7) / 8 * size_t(height)));
    // The matrix maps the unit square, in which an image lies, to the whole page.
    const ImageTarget target{
        &fixture.context, &fixture.context.rgbRec, {pageWidth, 0, 0, pageHeight}, pageWidth, pageHeight};
    // One row is enough because nothing keeps the samples: each span overwrites those before it.
    Bytes row(3 * pageWidth);
    for (auto _ : state) {
        // The state is made inside the loop, so setting up the image is timed along with sampling
        // it. YRipImageData is then called until it returns false, and the spans present after
        // each call are sampled.
        const std::unique_ptr<YRipImageState> image = YRipImageBegin(target, object);
        while (YRipImageData(*image))
            for (const YRipSpan& span : image->spans.spans)
                YRipImageSampleRow(*image, row.data(), span.xStart, span.xEnd, span.y);
    }
}
// About 2480 / 1190 = 2.1 samples fall on a pixel across the page.
BENCHMARK_CAPTURE(image, rgbReduced, "/DeviceRGB", 3, 8, 2480, 3508)->Unit(benchmark::kMillisecond);
// Here 794 samples spread over 1190 pixels, a magnification of 1.5.
BENCHMARK_CAPTURE(image, rgbMagnified, "/DeviceRGB", 3, 8, 794, 1123)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(image, cmyk, "/DeviceCMYK", 4, 8, 1654, 2339)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(image, bilevel, "/DeviceGray", 1, 1, 2480, 3508)->Unit(benchmark::kMillisecond);

/// A lattice of byte-sized vertices whose coordinates count them.
Bytes lattice(int verticesPerRow) {
    // A vertex takes five bytes, two for its place and three for its colour. Coordinates are
    // single bytes, so a row can hold at most 256 vertices before they wrap.
    std::minstd_rand random;
    Bytes data;
    for (int vertex = 0; vertex < verticesPerRow * verticesPerRow; ++vertex)
        data.insert(data.end(), {uint8_t(vertex % verticesPerRow), uint8_t(vertex / verticesPerRow), uint8_t(random()),
                                 uint8_t(random()), uint8_t(random())});
    return data;
}

void shading(benchmark::State& state, const std::string& entries, const Bytes& data) {
    Fixture fixture;
    const QabObj object = fixture.stream("/ColorSpace/DeviceRGB" + entries, data);
    // Buffer and mask are shared by all iterations, and their allocation is not timed.
    YRipPixelBuffer buffer;
    YRipPixelBufferInit(buffer, &fixture.context.rgbRec, 3, pageWidth, pageHeight);
    YRipBitMask mask;
    YRipBitMaskInit(mask, pageWidth, pageHeight);
    for (auto _ : state) {
        // The shading is built from its dictionary each time, so parsing and YRipShadingInit,
        // which comes before rendering, count too.
        const std::unique_ptr<YRipShading> shading = YRipShadingFromDict(&fixture.context, object, false);
        YRipShadingInit(*shading);
        YRipShadingRender({&fixture.context}, &buffer, &mask, {pageWidth, 0, 0, pageHeight}, *shading);
    }
}

// Both ends are extended, so that the page is filled. The radial circle ends at radius .6, while
// the corners of the unit square are .71 from its centre and get their blue from the extension.
const std::string redToBlue = "/Extend[true true]/Function<</FunctionType 2/Domain[0 1]/N 1/C0[1 0 0]/C1[0 0 1]>>";
BENCHMARK_CAPTURE(shading, axial, "/ShadingType 2/Coords[0 0 1 1]" + redToBlue, {})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(shading, radial, "/ShadingType 3/Coords[.5 .5 0 .5 .5 .6]" + redToBlue, {})
    ->Unit(benchmark::kMillisecond);
// The last of 128 vertices has the coordinate 127, which decodes to 127 / 255 * 2.01 = 1.001. The
// mesh thus reaches just past the edges of the unit square and covers the page.
BENCHMARK_CAPTURE(shading, mesh,
                  "/ShadingType 5/VerticesPerRow 128/BitsPerCoordinate 8/BitsPerComponent 8"
                  "/Decode[0 2.01 0 2.01 0 1 0 1 0 1]",
                  lattice(128))
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nimbrel
