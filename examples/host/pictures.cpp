/*
 * Works out how many pixels a page needs, prepares a buffer for them, and writes the result as PPM
 * or PNG. PageSize measures the page, prepare() fits a Picture to that size and fills it with
 * white, and PictureFiles writes it once it has been drawn. One Picture can serve page after page,
 * as its memory is replaced only when a page needs more. Without %d in the name one file stays
 * open across pages, so finish() must follow the last write.
 */
#include "pictures.h"

#include <png.h>
#include <sys/mman.h>

#include <algorithm>
#include <cmath>
#include <memory>

namespace {

constexpr double pointsPerInch = 72;
constexpr double mostPixels = 256e6;

/// Faulting a large picture in by small pages takes longer than filling it, so this asks for huge ones. The system
/// gives them where it has them; the block must not have been written yet.
void preferHugePages(void* block, size_t size) {
    constexpr size_t hugePage = 2 << 20;
    // align() moves the start up to a 2 MiB boundary and takes the skipped bytes off the size, or
    // returns null if no whole huge page fits. A 5 MiB block that starts 1 MiB past a boundary
    // keeps 4 MiB, which is two huge pages.
    if (std::align(hugePage, hugePage, block, size)) madvise(block, size - size % hugePage, MADV_HUGEPAGE);
}

bool writePpm(const Picture& picture, FILE* file) {
    const std::vector<uint8_t>* pixels = &picture.pixels;
    std::vector<uint8_t> redFirst;
    if (picture.blueFirst) {
        // PPM wants red first. The swap is done on a copy because the picture is const; writePng
        // needs none, as libpng reads either order.
        redFirst = picture.pixels;
        for (size_t i = 0; i < redFirst.size(); i += Picture::bytesPerPixel) std::swap(redFirst[i], redFirst[i + 2]);
        pixels = &redFirst;
    }
    return std::fprintf(file, "P6\n%u %u\n255\n", picture.width, picture.height) > 0 &&
           std::fwrite(pixels->data(), pixels->size(), 1, file) == 1;
}

bool writePng(const Picture& picture, FILE* file) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = picture.width;
    image.height = picture.height;
    image.format = picture.blueFirst ? PNG_FORMAT_BGR : PNG_FORMAT_RGB;
    return png_image_write_to_stdio(&image, file, /*convert_to_8_bit=*/false, picture.pixels.data(), 0, nullptr);
}

}  // namespace

QURealMatrix atResolution(const QUFixedMatrix& matrix, double dpi) {
    // Turns fixed-point numbers into floats and points into pixels: at 144 dpi each value doubles.
    const auto scaled = [dpi](QUFixed value) { return float(value * (dpi / pointsPerInch) / QUFixedOne); };
    return {scaled(matrix.a), scaled(matrix.b), scaled(matrix.c), scaled(matrix.d), scaled(matrix.h), scaled(matrix.v)};
}

PageSize::PageSize(QDPage page, double dpi) : pageNumber(QDPageGetNumber(page) + 1) {
    QUFixedRect box;
    QDPageGetCropBox(page, &box);
    const double scale = dpi / pointsPerInch;
    // Subtracts as doubles, so that a very large box cannot overflow the fixed-point type.
    width = (double(box.right) - box.left) / QUFixedOne * scale;
    height = (double(box.top) - box.bottom) / QUFixedOne * scale;
    // True for 90 and 270 degrees, where the page lies on its side.
    if (QDPageGetRotate(page) % 180 == 90) std::swap(width, height);

    const auto wholePixels = [](double length) {
        constexpr double roundingNoise = 1e-3;
        // Rounds up so that no part of the page is cut off, but ignores a tiny excess: 1224.0004
        // gives 1224 and 1224.5 gives 1225. Even an empty box gets one pixel.
        return uint32_t(std::clamp(std::ceil(length - roundingNoise), 1.0, double(INT32_MAX)));
    };
    columns = wholePixels(width);
    rows = wholePixels(height);
}

void prepare(Picture& picture, const PageSize& size) {
    // Multiplied as doubles, since the product could exceed 32 bits. A picture of 16000 by 16000
    // is just allowed.
    if (double(size.columns) * size.rows > mostPixels)
        throw std::runtime_error("Page " + std::to_string(size.pageNumber) +
                                 " would have more than 256 million pixels; try a lower --dpi.");
    picture.width = size.columns;
    picture.height = size.rows;
    const size_t bytes = size_t{picture.stride()} * picture.height;
    // Emptying the vector first makes resize() below write every byte, so nothing of the page
    // before shows through.
    picture.pixels.clear();
    if (bytes > picture.pixels.capacity()) {
        picture.pixels.shrink_to_fit();  // Old and new need not be there at once.
        picture.pixels.reserve(bytes);
        // Must come after reserve() and before resize(), whose filling is the first write to the
        // memory.
        preferHugePages(picture.pixels.data(), bytes);
    }
    picture.pixels.resize(bytes, 0xFF);
}

PictureFiles::PictureFiles(const Options& options, int pageCount)
    : options_(options), pattern_(options.output), numberAt_(pattern_.find("%d")) {
    // Compares the last page that exists with the first one asked for: five pages with the default
    // range are refused, while 3-3 passes.
    if (isPng() && !isNumbered() && std::min(options.lastPage, pageCount) > options.firstPage)
        throw std::runtime_error("A PNG file holds one page: choose it with --pages, or put %d in the output's name.");
}

void PictureFiles::write(const Picture& picture, int pageNumber) {
    std::string name = pattern_;
    // Only the first %d is replaced: "out-%d.png" becomes "out-7.png" for page 7.
    if (isNumbered()) name.replace(numberAt_, 2, std::to_string(pageNumber));
    // Without a number the file from the first page is still open, and later PPM pictures are
    // appended to it.
    if (!file_) file_.emplace(options_, name);
    if (!(isPng() ? writePng : writePpm)(picture, file_->stream())) file_->failToWrite();
    if (isNumbered()) finish();
}

void PictureFiles::finish() {
    // Does nothing when no file is open, as after numbered pages, which write() has already
    // finished.
    if (file_) file_->finish();
    file_.reset();
}
