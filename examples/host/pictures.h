// Pages as pictures, and the files that take them.
#pragma once

#include <string>
#include <vector>

#include "host.h"

/// Rows without padding, the top one first.
struct Picture {
    static constexpr uint32_t bytesPerPixel = 3;

    uint32_t width = 0, height = 0;
    bool blueFirst = false;  ///< Blue, green and red bytes, not red, green and blue ones.
    std::vector<uint8_t> pixels;

    uint32_t stride() const { return width * bytesPerPixel; }
};

/// What QDPageGetDefaultMatrix or QDPageGetFlippedMatrix has given, for so many pixels per inch.
QURealMatrix atResolution(const QUFixedMatrix& matrix, double dpi);

/// The size of a page, as it is turned for viewing, in pixels.
struct PageSize {
    PageSize(QDPage page, double dpi);

    int pageNumber;  ///< From 1 on.
    double width, height;
    uint32_t columns, rows;  ///< The whole pixels that hold it.
};

/// Gives the picture that many white pixels. Fails when there are too many for one.
void prepare(Picture& picture, const PageSize& size);

/// Where the pictures go: a file for each page when the name has "%d", and else all into one.
class PictureFiles {
public:
    /// Fails when the pages of the options cannot go into such files.
    PictureFiles(const Options& options, int pageCount);

    void write(const Picture& picture, int pageNumber);
    void finish();

private:
    bool isPng() const { return pattern_.ends_with(".png"); }
    bool isNumbered() const { return numberAt_ != std::string::npos; }

    const Options& options_;
    std::string pattern_;
    size_t numberAt_;
    std::optional<OutputFile> file_;
};
