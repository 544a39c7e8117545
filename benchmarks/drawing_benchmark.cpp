// Redrawing a part of a page under the pointer must cost by that part, whatever the page holds and however large it is.
#include <benchmark/benchmark.h>
#include <nimbrel/content_fonts.h>
#include <nimbrel/direct_drawing.h>

#include "document/pages/page.h"
#include "edit/graphics_state.h"
#include "generated_file.h"
#include "geometry/public_types.h"

namespace nimbrel {
namespace {

test::Objects pageOfShapes(int64_t count) {
    // The factors scatter the curves, and the remainders keep their points on the page. For i =
    // 100 the path is "100 100 m 100 400 100 300 300 400 c". They all end at 300 400.
    std::string content;
    for (int64_t i = 0; i < count; ++i)
        content += formatted("%d %d m %d %d %d %d 300 400 c f ", int(i % 600), int(i % 700), int(i * 7 % 600),
                             int(i * 11 % 700), int(i * 13 % 600), int(i * 17 % 700));
    return test::onePage(content, "", {}, "/MediaBox[0 0 600 800]");
}

/// Begins a draw, fills a small rectangle and ends it. The arguments are the side of the updated square, the shapes on
/// the page, and its magnification.
void redrawFromThePicture(benchmark::State& state) {
    const TemporaryFile file = generatedFile(pageOfShapes(state.range(1)));
    const DocPtr doc = openDocument(file);
    const PagePtr page = acquirePage(doc.get(), 0);
    const auto side = int32_t(state.range(0)), scale = int32_t(state.range(2));
    // Maps a unit of the page to scale pixels.
    const QURealMatrix pageMatrix{float(scale), 0, 0, float(scale), 0, 0};
    const QUFixedRect pageRect{0, 800 * QUFixedOne, 600 * QUFixedOne, 0};
    // The updated square is given in page units and fills the bitmap exactly: 512 pixels at
    // magnification 4 are 128 units. The rectangles list left, top, right and bottom. The shape is
    // 9 units by 1 in the bottom left corner, inside the square except at 32 pixels and
    // magnification 4, where the square is only 8 units wide.
    const QUFixedRect updated{0, side * QUFixedOne / scale, side * QUFixedOne / scale, 0}, shape{0, QUFixedOne, 9, 0};
    const QDBitmapDesc desc{.size = sizeof desc,
                            .pixelFormat = QDPixelsBGR24,
                            .width = uint32_t(side),
                            .height = uint32_t(side),
                            .stride = 3 * side};
    Bytes pixels(size_t(desc.stride) * side);

    const GStatePtr black = defaultGState();
    const QDEGraphicState paint = recordForHost(black);
    VyrEditingBegin(doc.get());
    // One complete redraw. The context comes from VyrPageDrawBegin and is given up by
    // VyrPageDrawEnd, so each redraw needs its own.
    const auto draw = [&] {
        const VyrDrawContext context = VyrPageDrawBegin(doc.get(), page.get(), 0, &pageMatrix, &pageRect, &pageMatrix,
                                                        &updated, 1, &desc, pixels.data(), nullptr, nullptr);
        VyrFillRect(context, &shape, &paint, sizeof paint);
        VyrPageDrawEnd(context);
    };
    // A first draw outside the timing, so that whatever later draws can reuse from it is there
    // when the loop starts.
    draw();
    for (auto _ : state) draw();
}
// Runs all eight combinations. Times for 10 and 10,000 shapes should be close at the same side and
// magnification, while 512 pixels may cost more than 32.
BENCHMARK(redrawFromThePicture)->ArgsProduct({{32, 512}, {10, 10000}, {1, 4}})->Unit(benchmark::kMicrosecond);

/// The same with a string in an installed font, whose face and glyphs are kept.
void drawStrings(benchmark::State& state) {
    const TemporaryFile file = generatedFile(
        test::onePage("", "/Font<</F 5 0 R>>", {"<</Type/Font/Subtype/TrueType/BaseFont/LiberationSans>>"}));
    const DocPtr doc = openDocument(file);
    // The font is the one extra object of the page, which its resources name as 5 0 R.
    const QabObj dict = QabDocGetObjByID(doc->objects, 5);
    // Declared after the document, so it is released before the document closes.
    const Owned<QDEFont, QDERelease> font(QDEFontCreateFromQabObj(&dict));
    constexpr int32_t side = 100;
    // With the identity matrix this is one pixel to a unit, 100 by 100. The same rectangle serves
    // as the page and as the updated part.
    const QUFixedRect updated{0, side * QUFixedOne, side * QUFixedOne, 0};
    const QDBitmapDesc desc{
        .size = sizeof desc, .pixelFormat = QDPixelsBGR24, .width = side, .height = side, .stride = 3 * side};
    Bytes pixels(size_t(desc.stride) * side);
    // The baseline starts at the left edge, halfway up.
    const QUFixedPoint origin{0, side * QUFixedOne / 2};
    // The flag tells which members are set; here that is the font size alone, 12 units.
    const QDETextState textState{.setFlags = QDEFontSizeSet, .fontSize = 12 * QUFixedOne};
    const std::u16string_view text = u"Sixteen letters.";
    const GStatePtr black = defaultGState();
    const QDEGraphicState paint = recordForHost(black);
    for (auto _ : state) {
        // No page is passed, so the time is that of a draw with just the string in it. Font, text
        // and paint are prepared outside the loop.
        const VyrDrawContext context = VyrPageDrawBegin(doc.get(), nullptr, 0, &realIdentity, &updated, &realIdentity,
                                                        &updated, 1, &desc, pixels.data(), nullptr, nullptr);
        VyrDrawString(context, &origin, /*usePoints=*/false, text.data(), nullptr, int32_t(text.size()), font.get(),
                      &paint, sizeof paint, &textState, sizeof textState, &realIdentity,
                      /*bold=*/false, /*obliqueAngle=*/0);
        VyrPageDrawEnd(context);
    }
}
BENCHMARK(drawStrings)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace nimbrel
