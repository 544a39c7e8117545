/*
 * Connects libFuzzer to the fuzz() of a target and holds the page work that targets share. The
 * library is started once, and then each input runs inside attempt(), which turns a raised error
 * into a code that is ignored here. Only a crash or an abort therefore counts as a finding, and
 * checks have to abort rather than raise.
 */
#include "fuzzer.h"

#include <cstdlib>

#include "common/varied_page.h"
#include "edit/content.h"
#include "edit/parse/parser.h"

namespace nimbrel::test {
namespace {

constexpr uint32_t bitmapSide = 96;
constexpr uint32_t formats[] = {QDPixelsRGB24,  QDPixelsRGB24,    QDPixelsGray8, QDPixelsCMYK32,
                                QDPixelsRGB555, QDPixelsHalftone, QDPixelsMono};

// Variant 5 draws in QDPixelsHalftone with all smoothing on, while multiples of 4 turn it off.
// Four bytes per pixel in the stride are enough for the widest format, QDPixelsCMYK32.
void draw(QDPage page, size_t variant) {
    const QURealMatrix matrix = intoSquare(geometryOf(page).cropBox, bitmapSide);
    QDBitmapDesc desc{.size = sizeof desc, .pixelFormat = formats[variant % std::size(formats)]};
    desc.width = desc.height = bitmapSide;
    desc.stride = 4 * bitmapSide;
    desc.textAntialias = desc.antialias = desc.smoothImages = variant % 4 != 0;
    desc.exactAntialias = variant % 2;
    Bytes pixels(desc.stride * desc.height, 0xFF);
    QDPageDrawContentsToMemoryExV4(page, &matrix, QDDrawAnnots, nullptr, 0, &desc, pixels.data(), QUFixedOne, nullptr,
                                   nullptr);
}

// Goes down into containers. Each question has its own attempt(), so an element that raises does
// not keep the next from being asked.
void measure(const QDEContentRec& content) {
    const ContentLevel level;
    for (const auto& element : content.elements) {
        attempt([&] { element->quad(); });
        attempt([&] {
            FormBoxes boxes;
            element->contentBox(boxes);
        });
        if (const auto* container = as<QDEContainerRec>(element.get())) measure(*container->content());
    }
}

}  // namespace

void drawAndExtract(QDDoc doc, int32_t pageNumber, size_t variant) {
    attempt([&] { draw(acquirePage(doc, pageNumber).get(), variant); });
    attempt([&] { wordBytes(doc, pageNumber); });
}

void rewriteContent(QDDoc doc, int32_t pageNumber) {
    const PagePtr page = acquirePage(doc, pageNumber);
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    // An error in measuring must not skip the writing and the release below.
    attempt([&] { measure(checked<QDEContentRec>(content)); });
    const bool written = QDPageSetQDEContent(page.get());
    QDPageReleaseQDEContent(page.get());
    if (!written) return;

    // What the library has written it can read, unless that is too much.
    const QUErrorCode code =
        attempt([&] { QDEContentParse(get(page->object, atom::Contents), QDPageGetQabResources(page.get())); });
    // Raising would be swallowed by the caller's attempt(), so output that cannot be parsed again
    // aborts.
    if (code != 0 && !isBound(code)) std::abort();
}

}  // namespace nimbrel::test

using namespace nimbrel;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    if (CoreLibInit(test::resourceFolder().c_str()) != 0) std::abort();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    attempt([&] { test::fuzz({data, size}); });
    return 0;
}
