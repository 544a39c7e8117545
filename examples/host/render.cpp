// The verb "render": pages as anti-aliased RGB pictures, with their annotations.
#include <png.h>
#include <sys/mman.h>

#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "host.h"

namespace {

constexpr double pointsPerInch = 72;
constexpr double mostPixels = 256e6;
constexpr uint32_t bytesPerPixel = 3;

/// Rows of red, green and blue bytes without padding, the top row first.
struct Picture {
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> pixels;
};

/// Faulting a large picture in by small pages takes longer than filling it, so this asks for huge ones. The system
/// gives them where it has them; the block must not have been written yet.
void preferHugePages(void* block, size_t size) {
    constexpr size_t hugePage = 2 << 20;
    if (std::align(hugePage, hugePage, block, size)) madvise(block, size - size % hugePage, MADV_HUGEPAGE);
}

void paintWhite(Picture& picture) {
    const size_t size = size_t{picture.width} * picture.height * bytesPerPixel;
    picture.pixels.clear();
    if (size > picture.pixels.capacity()) {
        picture.pixels.shrink_to_fit();  // Old and new need not be there at once.
        picture.pixels.reserve(size);
        preferHugePages(picture.pixels.data(), size);
    }
    picture.pixels.resize(size, 0xFF);
}

/// Gives the picture the page's size, paints it white, and returns the matrix that fits the page into it.
QURealMatrix prepare(Picture& picture, QDPage page, double dpi) {
    QUFixedRect box;
    QDPageGetCropBox(page, &box);
    const double scale = dpi / pointsPerInch;
    double width = (double(box.right) - box.left) / QUFixedOne * scale;
    double height = (double(box.top) - box.bottom) / QUFixedOne * scale;
    if (QDPageGetRotate(page) % 180 == 90) std::swap(width, height);

    constexpr double roundingNoise = 1e-3;
    const double columns = std::max(std::ceil(width - roundingNoise), 1.0);
    const double rows = std::max(std::ceil(height - roundingNoise), 1.0);
    if (columns * rows > mostPixels)
        throw std::runtime_error("Page " + std::to_string(QDPageGetNumber(page) + 1) +
                                 " would have more than 256 million pixels; try a lower --dpi.");
    picture.width = uint32_t(columns);
    picture.height = uint32_t(rows);
    paintWhite(picture);

    QUFixedMatrix fixed;
    QDPageGetDefaultMatrix(page, &fixed);
    const auto scaled = [scale](QUFixed value) { return float(value * scale / QUFixedOne); };
    const auto alignTop = float(rows - height);
    return {scaled(fixed.a), scaled(fixed.b), scaled(fixed.c),
            scaled(fixed.d), scaled(fixed.h), scaled(fixed.v) + alignTop};
}

void draw(Picture& picture, QDPage page, double dpi) {
    const QURealMatrix matrix = prepare(picture, page, dpi);
    QDBitmapDesc desc{};
    desc.size = sizeof desc;
    desc.pixelFormat = QDPixelsRGB24;
    desc.width = picture.width;
    desc.height = picture.height;
    desc.stride = int32_t(picture.width * bytesPerPixel);
    desc.textAntialias = desc.antialias = desc.smoothImages = desc.exactAntialias = true;
    QDPageDrawContentsToMemoryExV4(page, &matrix, QDDrawAnnots, nullptr, 0, &desc, picture.pixels.data(), QUFixedOne,
                                   nullptr, nullptr);
}

bool writePpm(const Picture& picture, FILE* file) {
    return std::fprintf(file, "P6\n%u %u\n255\n", picture.width, picture.height) > 0 &&
           std::fwrite(picture.pixels.data(), picture.pixels.size(), 1, file) == 1;
}

bool writePng(const Picture& picture, FILE* file) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = picture.width;
    image.height = picture.height;
    image.format = PNG_FORMAT_RGB;
    return png_image_write_to_stdio(&image, file, /*convert_to_8_bit=*/false, picture.pixels.data(), 0, nullptr);
}

/// Where the pictures go: a file for each page when the name has "%d", and else all into one.
class PictureFiles {
public:
    explicit PictureFiles(std::string pattern) : pattern_(std::move(pattern)), numberAt_(pattern_.find("%d")) {}

    bool holdsOnlyOnePage() const { return isPng() && !isNumbered(); }

    void write(const Picture& picture, int pageNumber) {
        std::string name = pattern_;
        if (isNumbered()) name.replace(numberAt_, 2, std::to_string(pageNumber));
        if (isNumbered() || !file_) file_.reset(std::fopen(name.c_str(), "wb"));
        const bool written =
            file_ && (isPng() ? writePng : writePpm)(picture, file_.get()) && std::fflush(file_.get()) == 0;
        if (!written) throw std::runtime_error(name + " cannot be written: " + std::strerror(errno));
    }

private:
    bool isPng() const { return pattern_.ends_with(".png"); }
    bool isNumbered() const { return numberAt_ != std::string::npos; }

    std::string pattern_;
    size_t numberAt_;
    Owned<FILE*, std::fclose> file_;
};

}  // namespace

void renderPages(const Options& options) {
    const Document doc = openDocument(options);
    const int pageCount = QDDocGetNumPages(doc.get());
    PictureFiles files(options.output);
    if (files.holdsOnlyOnePage() && std::min(options.lastPage, pageCount) > std::max(options.firstPage, 1))
        throw std::runtime_error("A PNG file holds one page: choose it with --pages, or put %d in the output's name.");

    Picture picture;
    forEachPage(options, pageCount, [&](int index) {
        const Page page(QDDocAcquirePage(doc.get(), index));
        draw(picture, page.get(), options.dpi);
        files.write(picture, index + 1);
    });
}
