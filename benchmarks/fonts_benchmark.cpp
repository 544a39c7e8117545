/*
 * Measures what fonts cost: starting the library, listing the system's fonts, drawing a page of
 * text with and without a restart before it, and cutting a font down to a hundred glyphs. The
 * library must already be running when a benchmark starts, and each leaves it running. Documents
 * are closed before a restart, while the file they come from stays on disk.
 */
#include <benchmark/benchmark.h>
#include <nimbrel/drawing.h>
#include <nimbrel/library.h>
#include <nimbrel/system_fonts.h>

#include <fstream>
#include <numeric>

#include "common/pdf_builder.h"
#include "common/resource_folder.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "fonts/embed/subset.h"
#include "platform/files.h"
#include "support/files/file.h"

namespace nimbrel {
namespace {

constexpr int lines = 60;
constexpr std::string_view line =
    "The quick brown fox jumps over the lazy dog, and then it does so once again, and again.";

/// A page of text in Times, in a temporary file that outlasts restarts of the library.
class TextFile {
public:
    TextFile() : path_(platform::createTemporaryFile(platform::systemTemporaryFolder())) {
        // The quote operator moves down by the leading of 12 before it shows a string. The first
        // line is thus at 758 and the last of 60 at 770 - 720 = 50, all on the page.
        std::string contents = "BT/F 11 Tf 12 TL 50 770 Td";
        for (int i = 0; i < lines; ++i) contents += "(" + std::string(line) + ")'";
        contents += " ET";
        // The stream is a temporary that closes at the end of the statement, so the file is
        // complete before anyone opens it.
        std::ofstream(path_) << test::buildPdf(test::onePage(
            contents, "/Font<</F<</Subtype/Type1/BaseFont/Times-Roman>>>>", {}, "/MediaBox[0 0 612 792]"));
    }
    ~TextFile() { platform::removeFile(path_.c_str()); }

    DocPtr open() const {
        return DocPtr(QDDocOpen(PathPtr(QUPathFromPlatformPath(path_.c_str())).get(), nullptr, nullptr, false));
    }

private:
    std::string path_;
};

/// A letter page at 144 dpi.
class Canvas {
public:
    void draw(QDDoc doc) {
        // Two pixels to a point turn the page of 612 by 792 into the 1224 by 1584 pixels of the
        // bitmap.
        const QURealMatrix matrix{2, 0, 0, 2, 0, 0};
        QDPageDrawContentsToMemoryExV4(acquirePage(doc, 0).get(), &matrix, 0, nullptr, 0, &desc_, pixels_.data(),
                                       QUFixedOne, nullptr, nullptr);
    }

private:
    static constexpr int width = 1224, height = 1584;

    QDBitmapDesc desc_ = [] {
        QDBitmapDesc desc{.size = sizeof desc, .pixelFormat = QDPixelsRGB24, .textAntialias = true};
        desc.width = width;
        desc.height = height;
        desc.stride = 3 * width;
        return desc;
    }();
    // White at first and not cleared between draws, so later draws put the same text over itself.
    Bytes pixels_ = Bytes(3 * width * height, 0xFF);
};

// Ends the library that is running and starts it again, which keeps the calls paired with those in
// main. No document may be open across it.
void restart() {
    CoreLibFin();
    CoreLibInit(test::resourceFolder().c_str());
}

void startUp(benchmark::State& state) {
    for (auto _ : state) restart();
}
BENCHMARK(startUp)->Unit(benchmark::kMillisecond);

void startUpAndListFonts(benchmark::State& state) {
    for (auto _ : state) {
        restart();
        benchmark::DoNotOptimize(YTFGetSysFontNum());
    }
}
BENCHMARK(startUpAndListFonts)->Unit(benchmark::kMillisecond);

void startUpAndFirstPage(benchmark::State& state) {
    const TextFile file;
    Canvas canvas;
    for (auto _ : state) {
        restart();
        // The document is a temporary and closes at the end of this statement, before the next
        // restart.
        canvas.draw(file.open().get());
    }
}
BENCHMARK(startUpAndFirstPage)->Unit(benchmark::kMillisecond);

void pageOfCachedGlyphs(benchmark::State& state) {
    const TextFile file;
    const DocPtr doc = file.open();
    Canvas canvas;
    // Draws once before the timing, so the timed draws find the glyphs of this page already
    // loaded. The document stays open for all of them.
    canvas.draw(doc.get());
    for (auto _ : state) canvas.draw(doc.get());
    // An item is a character, spaces included: 60 lines of 87 make 5,220 to a page.
    state.SetItemsProcessed(state.iterations() * lines * int64_t(line.size()));
}
BENCHMARK(pageOfCachedGlyphs)->Unit(benchmark::kMillisecond);

/// The size of the subset is reported beside the time.
void subset(benchmark::State& state, const std::string& font, char16_t firstCharacter) {
    // A hundred consecutive characters, U+0020 to U+0083 or U+4E00 to U+4E63.
    std::vector<uint16_t> glyphs(100);
    std::iota(glyphs.begin(), glyphs.end(), firstCharacter);
    const std::string path = test::resourceFolder() + "/fonts/" + font;
    // Replaces the characters by their glyph numbers in place. It must come before the subsetting,
    // which takes glyphs.
    ytt_CodeMapping(path.c_str(), 0, glyphs.data(), int32_t(glyphs.size()), nullptr);
    // Opened outside the loop, so reading the face is not part of the time.
    const auto face = SfntFace::open(path, 0);
    size_t bytes = 0;
    for (auto _ : state) bytes = subsetForCIDFont(*face, glyphs).program.size();
    state.counters["bytes"] = double(bytes);
}
BENCHMARK_CAPTURE(subset, LiberationSans, "LiberationSans-Regular.ttf", u'\u0020')->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(subset, NotoSansCJK, "NotoSansCJK-Regular.ttc", u'\u4E00')->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace nimbrel
