// The verb "render": pages as anti-aliased RGB pictures, with their annotations.
#include "pictures.h"

namespace {

/// The matrix that fits a page into a picture of that size.
QURealMatrix matrixOf(QDPage page, const PageSize& size, double dpi) {
    QUFixedMatrix fixed;
    QDPageGetDefaultMatrix(page, &fixed);
    QURealMatrix matrix = atResolution(fixed, dpi);
    // The picture has whole rows, the page often a fraction less. A height of 791.4 in 792 rows
    // adds 0.6 to v, which leaves the spare strip at the low end of that axis.
    matrix.v += float(size.rows - size.height);
    return matrix;
}

void draw(Picture& picture, QDPage page, double dpi) {
    const PageSize size(page, dpi);
    prepare(picture, size);
    const QURealMatrix matrix = matrixOf(page, size, dpi);
    // The braces set every field that is not named below to zero, and size tells the library how
    // large the structure is.
    QDBitmapDesc desc{};
    desc.size = sizeof desc;
    desc.pixelFormat = QDPixelsRGB24;
    desc.width = picture.width;
    desc.height = picture.height;
    desc.stride = int32_t(picture.stride());
    desc.textAntialias = desc.antialias = desc.smoothImages = desc.exactAntialias = true;
    QDPageDrawContentsToMemoryExV4(page, &matrix, QDDrawAnnots, nullptr, 0, &desc, picture.pixels.data(), QUFixedOne,
                                   nullptr, nullptr);
}

}  // namespace

// One picture serves all pages in turn, so each must be written before the next is drawn over it.
void renderPages(const Options& options) {
    const Document doc = openDocument(options);
    const int pageCount = QDDocGetNumPages(doc.get());
    PictureFiles files(options, pageCount);
    Picture picture;
    const int drawn = forEachPage(options, pageCount, [&](int index) {
        const Page page(QDDocAcquirePage(doc.get(), index));
        draw(picture, page.get(), options.dpi);
        files.write(picture, index + 1);
    });
    files.finish();
    reportOutput(drawn, options.output);
}
