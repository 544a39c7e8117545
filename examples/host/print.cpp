// The verb "print": pages on a printer, which here is a bitmap.
#include "pictures.h"

namespace {

using Printer = Owned<QUDeviceContext, QUDeviceContextDelete>;

void requirePermission(QDDoc doc, const Options& options) {
    const bool isAllowed = QDDocPermRequest(doc, QDPermObjDoc, QDPermOpPrintLow, nullptr) == QDPermGranted;
    if (!isAllowed && !presentPassword(doc, QDPermOwner, options.password))
        throw std::runtime_error("The document may only be printed with the owner's password.");
}

/// Takes the page to the printer's pixels, whose first row is at the top of the sheet.
QURealMatrix matrixOf(QDPage page, double dpi) {
    QUFixedMatrix fixed;
    QDPageGetFlippedMatrix(page, &fixed);
    constexpr double pointsPerInch = 72;
    const auto scaled = [dpi](QUFixed value) { return float(value * (dpi / pointsPerInch) / QUFixedOne); };
    return {scaled(fixed.a), scaled(fixed.b), scaled(fixed.c), scaled(fixed.d), scaled(fixed.h), scaled(fixed.v)};
}

void print(QDPage page, QUDeviceContext printer, const Options& options, uint32_t psLevel, uint32_t flags) {
    const QURealMatrix matrix = matrixOf(page, options.printDpi);
    if (QDPageDrawContentsToPrinterEx(page, nullptr, printer, false, &matrix, flags | QDDrawForPrinting | QDDrawAnnots,
                                      nullptr, psLevel, nullptr, nullptr) != 0)
        throw std::runtime_error("Page " + std::to_string(QDPageGetNumber(page) + 1) + " could not be printed.");
}

void printOnBitmap(Picture& sheet, QDPage page, const Options& options) {
    constexpr uint32_t noPostScript = UINT32_MAX;
    prepare(sheet, PageSize(page, options.printDpi));
    const Printer printer(QUBitmapContextCreate(sheet.pixels.data(), int32_t(sheet.width), int32_t(sheet.height),
                                                int32_t(sheet.stride()), int32_t(options.printDpi), nullptr));
    print(page, printer.get(), options, noPostScript, 0);
}

}  // namespace

void printPages(const Options& options) {
    const Document doc = openDocument(options);
    requirePermission(doc.get(), options);
    const int pageCount = QDDocGetNumPages(doc.get());
    PictureFiles files(options, pageCount);
    Picture sheet{.blueFirst = true};
    forEachPage(options, pageCount, [&](int index) {
        const Page page(QDDocAcquirePage(doc.get(), index));
        printOnBitmap(sheet, page.get(), options);
        files.write(sheet, index + 1);
    });
}
