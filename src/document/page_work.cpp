#include "document/page_work.h"

#include <nimbrel/files.h>

#include "objects/document.h"
#include "raster/surfaces/device.h"
#include "support/error.h"

namespace nimbrel {
namespace {

constexpr int64_t workOfAnyPage = 15'000'000'000;
constexpr int64_t workOfAnyOpeningStep = 5'000'000'000;
constexpr int64_t workPerFileByte = 1000;
/// A draw is of one page, where other work may go through all of them.
constexpr int64_t drawingWorkPerFileByte = 500;
/// Opening reads what names the objects, and decodes no page.
constexpr int64_t openingWorkPerFileByte = 200;
constexpr int64_t workPerPixel = 100;
constexpr int64_t mostWorkForPixels = 12'000'000'000;

int64_t lengthOf(QUFile file) {
    return file ? valueOr(0u, [&] { return QUFileGetEOF(file); }) : 0;
}

int64_t fileLengthOf(QabDoc doc) {
    if (!doc) return 0;
    const std::lock_guard lock(lockOf(doc));
    return lengthOf(QabDocGetFile(doc));
}

}  // namespace

int64_t workAllowedFor(QabDoc doc, const YRipDevice* target) {
    const int64_t pixels = target ? int64_t{target->width} * target->height : 0;
    return workOfAnyPage + fileLengthOf(doc) * (target ? drawingWorkPerFileByte : workPerFileByte) +
           std::min(pixels, mostWorkForPixels / workPerPixel) * workPerPixel;
}

int64_t workToPrint(QabDoc doc) { return workAllowedFor(doc) + mostWorkForPixels; }

int64_t workToOpen(QUFile file) { return workOfAnyOpeningStep + lengthOf(file) * openingWorkPerFileByte; }

}  // namespace nimbrel
