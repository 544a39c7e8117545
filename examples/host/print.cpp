// The verb "print": pages on a printer, which is a bitmap or takes PostScript.
#include "pictures.h"

namespace {

using Printer = Owned<QUDeviceContext, QUDeviceContextDelete>;

// Low-quality printing is asked for first. Only when it is not granted must the password of the
// options open the document as its owner. A refusal throws, so printPages never gets as far as an
// output file.
void requirePermission(QDDoc doc, const Options& options) {
    const bool isAllowed = QDDocPermRequest(doc, QDPermObjDoc, QDPermOpPrintLow, nullptr) == QDPermGranted;
    if (!isAllowed && !presentPassword(doc, QDPermOwner, options.password))
        throw std::runtime_error("The document may only be printed with the owner's password.");
}

void print(QDPage page, QUDeviceContext printer, const Options& options, uint32_t psLevel, uint32_t flags) {
    QUFixedMatrix flipped;  // The first row is at the top of the sheet.
    QDPageGetFlippedMatrix(page, &flipped);
    const QURealMatrix matrix = atResolution(flipped, options.printDpi);
    // Any result but 0 becomes an exception. The library counts pages from 0, so index 4 is
    // reported as page 5.
    if (QDPageDrawContentsToPrinterEx(page, nullptr, printer, false, &matrix,
                                      flags | QDDrawForPrinting | QDDrawPrintNotes | QDDrawAnnots, nullptr, psLevel,
                                      nullptr, nullptr) != 0)
        throw std::runtime_error("Page " + std::to_string(QDPageGetNumber(page) + 1) + " could not be printed.");
}

void printOnBitmap(Picture& sheet, QDPage page, const Options& options) {
    constexpr uint32_t noPostScript = UINT32_MAX;
    prepare(sheet, PageSize(page, options.printDpi));
    // The context draws straight into the sheet's pixels, so prepare must have sized them before,
    // and they must not move while the context lives. It is gone on return, before the picture is
    // written.
    const Printer printer(QUBitmapContextCreate(sheet.pixels.data(), int32_t(sheet.width), int32_t(sheet.height),
                                                int32_t(sheet.stride()), options.printDpi, nullptr));
    print(page, printer.get(), options, noPostScript, 0);
}

// With an item size of 1, fwrite returns the bytes written, so a partial write counts as a failure
// too.
QUErrorCode writeJob(const void* bytes, int32_t size, void* file) {
    return std::fwrite(bytes, 1, size_t(size), static_cast<FILE*>(file)) == size_t(size) ? 0 : QUErrFileIO;
}

void printJob(QDDoc doc, const Options& options) {
    OutputFile file(options, options.output);
    Printer job(QUPostScriptJobCreate(nullptr, writeJob, file.stream(), options.printDpi));
    // Marks the first page that is printed, whatever its number; the callback clears it after that
    // page.
    uint32_t flags = QDDrawStartsJob;
    const int printed = forEachPage(options, QDDocGetNumPages(doc), [&](int index) {
        const Page page(QDDocAcquirePage(doc, index));
        const PageSize size(page.get(), options.printDpi);
        QUPostScriptJobBeginPage(job.get(), int32_t(size.columns), int32_t(size.rows));
        print(page.get(), job.get(), options, options.psLevel, flags);
        QUPostScriptJobEndPage(job.get());
        flags = 0;
    });
    // The job is released so that its deleter does not run on a job that has ended. When a page
    // throws, this line is skipped and the deleter runs instead. The end comes before finish
    // because the job writes into that file.
    QUPostScriptJobEnd(job.release());
    file.finish();
    reportOutput(printed, options.output);
}

void printPictures(QDDoc doc, const Options& options) {
    const int pageCount = QDDocGetNumPages(doc);
    PictureFiles files(options, pageCount);
    Picture sheet{.blueFirst = true};
    const int printed = forEachPage(options, pageCount, [&](int index) {
        const Page page(QDDocAcquirePage(doc, index));
        printOnBitmap(sheet, page.get(), options);
        files.write(sheet, index + 1);
    });
    files.finish();
    reportOutput(printed, options.output);
}

}  // namespace

// The ending is compared with its case: "out.ps" becomes a PostScript job, while "out.PS" goes to
// printPictures.
void printPages(const Options& options) {
    const Document doc = openDocument(options);
    requirePermission(doc.get(), options);
    (options.output.ends_with(".ps") ? printJob : printPictures)(doc.get(), options);
}
