// What hosts do with a document besides drawing it, for tests of what must hold whatever is done.
#pragma once

#include <nimbrel/assembly.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_pages.h>

#include "common/picture.h"
#include "common/print_fixture.h"

namespace nimbrel::test {

/// Takes the first element out of a page's content, and writes the others back.
inline void removeFirstElement(QDDoc doc) {
    const PagePtr page = acquirePage(doc, 0);
    QDEContentRemoveElem(QDPageAcquireQDEContent(page.get()), 0);
    EXPECT_TRUE(QDPageSetQDEContent(page.get()));
    QDPageReleaseQDEContent(page.get());
}

/// All pages of the documents, with all that belongs to them, in a new one.
inline DocPtr merged(std::initializer_list<QDDoc> sources) {
    DocPtr doc(QDDocCreate());
    for (const QDDoc source : sources)
        QDDocInsertPagesExt(doc.get(), QDLastPage, source, 0, QDAllPages, QDInsertAll | QDInsertSignedFields,
                            QDInsertByCopying, nullptr, nullptr, nullptr, nullptr);
    return doc;
}

/// The first 100 units of a page as a job for a PostScript printer. With another `psLevel` than 2 and 3, the printer
/// is sent shapes in place of a program. Raises when nothing could be printed.
inline std::string postScriptOf(QDDoc doc, int32_t pageNumber, uint32_t psLevel) {
    const PagePtr page = acquirePage(doc, pageNumber);
    QUFixedMatrix matrix;
    QDPageGetFlippedMatrix(page.get(), &matrix);
    const QURealMatrix toSheet = QUFixedMatrixToReal(matrix);
    PrintJob job(72, 100, 100);
    const int32_t status = QDPageDrawContentsToPrinterEx(page.get(), nullptr, job.context, false, &toSheet,
                                                         QDDrawForPrinting | QDDrawAnnots | QDDrawStartsJob, nullptr,
                                                         psLevel, nullptr, nullptr);
    require(status == 0, error::Internal);
    return job.finish();
}

}  // namespace nimbrel::test
