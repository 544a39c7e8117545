/*
 * Writes pictures and masks as PostScript image operators together with their samples. The last
 * function prepares a page image: it picks the rows, packs them, chooses a coding and calls the
 * writer for a plain picture, a stencil or a masked picture. Samples pass from RowStream through a
 * compressor and ASCII85 into the program, right behind the operator that reads them. Inside a
 * procedure they become strings instead, because a procedure can't read data from the program text
 * around it. Rows are passed as views, so their owners must live until the writing is done.
 */
#include "render/postscript/images.h"

#include "colour/images/image.h"
#include "filters/dct.h"
#include "filters/lzw.h"
#include "render/postscript/shown_colours.h"
#include "support/call_bounds.h"
#include "support/code_packer.h"

namespace nimbrel {
namespace {

constexpr int32_t rgbBits = 24;

/// The bytes of rows whose first sample may start within a byte.
class RowStream final : public Stream {
public:
    RowStream(const DeviceRows& rows, int32_t bitsPerPixel)
        : rows_(rows),
          firstBit_(ptrdiff_t{rows.firstColumn} * bitsPerPixel),
          rowBits_(ptrdiff_t{rows.width} * bitsPerPixel) {}

private:
    ByteView nextBlock() override {
        if (next_ == rows_.height) return {};
        const uint8_t* row = rows_.data + next_++ * rows_.stride + firstBit_ / 8;
        const auto size = static_cast<size_t>((rowBits_ + 7) / 8);
        const auto shift = firstBit_ % 8;
        // Rows that start on a byte are handed out in place, without a copy.
        if (shift == 0) return {row, size};

        // The source can span one byte more than the result. With a shift of 3, 16 bits come from
        // 3 bytes but fill 2, while 10 bits come from 2 and fill 2; in the second case the byte
        // after the last counts as 0, so nothing beyond the row is read.
        const auto sourceSize = static_cast<size_t>((shift + rowBits_ + 7) / 8);
        aligned_.resize(size);
        for (size_t index = 0; index < size; ++index) {
            const int following = index + 1 < sourceSize ? row[index + 1] : 0;
            aligned_[index] = static_cast<uint8_t>(row[index] << shift | following >> (8 - shift));
        }
        // The buffer is used again for the next row, so a block is good only until the next call.
        return aligned_;
    }

    const DeviceRows& rows_;
    ptrdiff_t firstBit_;
    ptrdiff_t rowBits_;
    int32_t next_ = 0;
    Bytes aligned_;
};

/// A procedure that returns the next row at each call, and starts again after the last.
void writeRowStrings(PostScriptWriter& out, const DeviceRows& rows, int32_t bitsPerPixel) {
    // The dictionary that holds the row counter is built into the procedure itself, so each
    // picture counts on its own, whatever dictionary is current when it runs.
    out.print("1 dict begin /_i 0 def currentdict end mark exch { begin {\n");
    for (int32_t row = 0; row < rows.height; ++row) {
        DeviceRows single = rows;
        single.data += row * rows.stride;
        single.height = 1;
        out.print("<~");
        writeAscii85(out, std::make_unique<RowStream>(single, bitsPerPixel));
    }
    // Three rows give row 0, 1, 2 and then an empty string, which signals the end of the data and
    // sets the counter back to 0.
    out.print("} _i ", rows.height,
              " eq{ /_i 0 def pop ()}{_i get /_i _i 1 add def} ifelse\nend } bind aload pop ] cvx\n");
}

/// Ends a dictionary with its data source, and runs `operation` on it.
void writeSource(PostScriptWriter& out, const DeviceRows& rows, int32_t bitsPerPixel, SampleCoding coding,
                 std::string_view operation) {
    out.print("/DataSource\n");
    // The strings are finished objects by the time the operator runs, so here the operator can
    // come after the data.
    if (out.isInProcedure()) {
        writeRowStrings(out, rows, bitsPerPixel);
        return out.print(">>\n", operation, '\n');
    }
    StreamPtr samples = std::make_unique<RowStream>(rows, bitsPerPixel);
    constexpr int32_t longestJpegSide = 65500;
    // JPEG is used only for 24-bit colour within the side limit. Anything else asked for as JPEG
    // falls back to LZW, which loses nothing.
    const bool isJpeg =
        coding == SampleCoding::Jpeg && bitsPerPixel == rgbBits && std::max(rows.width, rows.height) <= longestJpegSide;
    // The operator starts reading as soon as it runs, so it must be printed before the samples,
    // with nothing but the line end between them.
    out.print("currentfile /ASCII85Decode filter ", isJpeg ? "/DCTDecode" : "/LZWDecode", " filter\n >>", operation,
              '\n');
    writeAscii85(
        out, isJpeg ? QUFilterOpenDCTEncode(
                          std::move(samples),
                          {.width = rows.width, .height = rows.height, .components = 3, .fullColorResolution = true})
                    : QUFilterOpenLZWEncode(std::move(samples)));
}

void writeHead(PostScriptWriter& out, const PostScriptSamples& samples) {
    // The matrix leads from the unit square to samples: a picture of 100 by 50 that fills the
    // square has scales of 100 and 50 and no offset.
    const auto [xScale, yScale, x, y] = samples.scaleAndOffset;
    out.print("<<\n/ImageType 1\n/Width ", samples.rows.width, "\n/Height ", samples.rows.height, "\n/ImageMatrix [",
              xScale, " 0 0 ", yScale, ' ', x, ' ', y, "]\n");
    if (samples.interpolate) out.print("/Interpolate true\n");
}

void writeColorSpace(PostScriptWriter& out, const PostScriptImage& image) {
    if (image.palette.empty()) return out.print("[/DeviceRGB] setcolorspace \n");
    // The operand is the highest index, not the number of colours: 12 palette bytes are 4 colours
    // and print 3.
    out.print("[/Indexed /DeviceRGB ", image.palette.size() / 3 - 1, " <");
    for (const uint8_t byte : image.palette) {
        constexpr std::string_view digits = "0123456789abcdef";
        out.print(digits[byte >> 4], digits[byte & 15]);
    }
    out.print(">] setcolorspace \n");
}

void writeImageHead(PostScriptWriter& out, const PostScriptImage& image) {
    writeHead(out, image);
    if (image.palette.empty())
        out.print("/Decode [0.0 1.0 0.0 1.0 0.0 1.0 ]\n/BitsPerComponent 8 \n");
    else
        out.print("/Decode [0.0 ", (1 << image.bitsPerPixel) - 1, "]\n/BitsPerComponent ", image.bitsPerPixel, " \n");
}

/// In a mask, a sample of 0 paints unless Decode turns it round.
void writeMaskHead(PostScriptWriter& out, const PostScriptMask& mask) {
    writeHead(out, mask);
    out.print(mask.paintedBit ? "/Decode [1.0 0.0]\n" : "/Decode [0.0 1.0]\n", "/BitsPerComponent 1 \n");
}

YRipIRect allCells(const ImageGrid& grid) { return YRipIRect::at(0, 0, grid.columns.cells, grid.rows.cells); }

/// Rows of 8-bit cells, packed to `bits` each. The area may reach beyond the grid, whose outermost cells go on there.
class PackedRows {
public:
    // The area must have a height above zero, as the stride is found by dividing by it.
    template <class SampleOf>
    PackedRows(const GridRows& cells, const ImageGrid& grid, const YRipIRect& area, int32_t bits, SampleOf sampleOf) {
        CodePacker packer;
        for (int32_t row = area.bottom; row < area.top; ++row) {
            // Clamping repeats the outermost cells: over a grid 8 cells wide, columns -2 and -1
            // take cell 0, and column 8 takes cell 7.
            const uint8_t* cell = cells.row(std::clamp(row, 0, grid.rows.cells - 1));
            for (int32_t column = area.left; column < area.right; ++column)
                packer.put(bytes_, sampleOf(cell[std::clamp(column, 0, grid.columns.cells - 1)]),
                           static_cast<unsigned>(bits));
            // Each row starts on a new byte, which makes the stride even: 12 one-bit cells take 2
            // bytes.
            packer.padToByte(bytes_);
        }
        // Set once the bytes have stopped growing, as growth could move them. A copy of this
        // object would still point at the bytes of the first.
        rows_ = {.data = bytes_.data(),
                 .stride = std::ssize(bytes_) / area.height(),
                 .width = area.width(),
                 .height = area.height()};
    }

    const DeviceRows& rows() const { return rows_; }

private:
    Bytes bytes_;
    DeviceRows rows_;
};

/// Every cell that is not quite transparent is painted.
PackedRows YRipPSCoverageToBits(const GridRows& coverage, const ImageGrid& grid, const YRipIRect& area) {
    return {coverage, grid, area, 1, [](uint8_t cell) { return cell != 0 ? 1U : 0U; }};
}

std::array<double, 4> scaleAndOffset(const YRipImageState& image, const ImageGrid& grid, const YRipIRect& area) {
    // Goes from the unit square to the device and back into cells, then counts from the area's
    // corner. The terms b and c are dropped, so the grid must lie parallel to the picture.
    const Affine toCells = placeOf(image).then(grid.invMatrix);
    return {toCells.a, toCells.d, toCells.e - area.left, toCells.f - area.bottom};
}

/// The cells of the mask that are sent: those over exactly the picture's area, to which printers of level 3 stretch
/// them, unless that takes more than the picture's samples do.
YRipIRect maskAreaFor(const YRipImageState& image, int32_t bitsPerPixel) {
    // Maps the picture's corners into mask cells.
    const Affine toMask = image.grid.matrix.then(image.maskGrid.invMatrix);
    const int32_t columns = image.grid.columns.cells, rows = image.grid.rows.cells;
    const Extent extent = Extent::of(toMask.map(rectangleCorners(0, 0, columns, rows)));
    const YRipIRect area{roundToPixel(extent.min.x), roundToPixel(extent.max.y), roundToPixel(extent.max.x),
                         roundToPixel(extent.min.y)};
    const int64_t bits = int64_t{area.width()} * area.height();
    // An 8-bit picture of 100 by 80 allows 64,000 bits. A mask twice as fine takes 200 * 160 =
    // 32,000 and is cut to the area; one four times as fine takes 128,000 and is sent whole. An
    // area that rounds to nothing also gives the whole mask, so the packing never gets an empty
    // area from here.
    return bits > 0 && bits <= int64_t{columns} * rows * bitsPerPixel ? area : allCells(image.maskGrid);
}

/// JPEG would leave marks around the edges of drawings, and where the samples are large enough to be seen one by one.
SampleCoding codingFor(const YRipImageState& image) {
    constexpr int64_t fewSamples = 64 * 64;
    constexpr double largeSample = 8;  // device pixels
    const Affine& toDevice = image.grid.matrix;
    const bool isSmall = int64_t{image.grid.columns.cells} * image.grid.rows.cells <= fewSamples;
    // The lengths of the mapped unit vectors are the sides of one sample on the device; the
    // shorter one decides.
    const bool isEnlarged =
        std::min(std::hypot(toDevice.a, toDevice.b), std::hypot(toDevice.c, toDevice.d)) >= largeSample;
    return image.indexed || isSmall || isEnlarged ? SampleCoding::Lossless : SampleCoding::Jpeg;
}

/// To within half a sample and a rounding error.
bool coverTheSameArea(const PostScriptSamples& a, const PostScriptSamples& b) {
    constexpr double tolerance = 0.5 + 1e-3;
    // Distances are measured in samples of the finer of the two, so that the tolerance means the
    // same for each pair.
    const double columns = std::max(std::abs(a.scaleAndOffset[0]), std::abs(b.scaleAndOffset[0]));
    const double rows = std::max(std::abs(a.scaleAndOffset[1]), std::abs(b.scaleAndOffset[1]));
    const auto sidesOf = [&](const PostScriptSamples& samples) {
        const auto [xScale, yScale, x, y] = samples.scaleAndOffset;
        // Solves the matrix for the edges, at samples 0 and width. With 200 columns, an offset of
        // 0.4 moves both sides by 0.4 and passes; an offset of 1 fails. A scale of 0 gives no
        // finite sides, so the comparison fails as well.
        return std::array{-x / xScale * columns, (samples.rows.width - x) / xScale * columns, -y / yScale * rows,
                          (samples.rows.height - y) / yScale * rows};
    };
    return std::ranges::equal(sidesOf(a), sidesOf(b),
                              [](double first, double second) { return std::abs(first - second) < tolerance; });
}

}  // namespace

// The calls below write samples to their end. A printer that had a part of them would read the pages that follow as the
// rest.

void YRipPSWriteImage(PostScriptWriter& out, const PostScriptImage& image) {
    // The time check may give up, so it comes before the first byte is written and before
    // interruptions are held off until the end of the scope.
    checkTime();
    const Uninterrupted samples;
    writeColorSpace(out, image);
    writeImageHead(out, image);
    writeSource(out, image.rows, image.bitsPerPixel, image.coding, " image");
}

void YRipPSWriteImageMask(PostScriptWriter& out, const PostScriptMask& mask) {
    checkTime();
    const Uninterrupted samples;
    // The short form takes its data from the program and has no place for Interpolate, so these
    // two cases need the dictionary.
    if (out.isInProcedure() || mask.interpolate) {
        writeMaskHead(out, mask);
        return writeSource(out, mask.rows, 1, SampleCoding::Lossless, " imagemask");
    }
    // The short form, because a page of text can have thousands of these.
    const auto [xScale, yScale, x, y] = mask.scaleAndOffset;
    out.print(mask.rows.width, ' ', mask.rows.height, mask.paintedBit ? " true [" : " false [", xScale, " 0 0 ", yScale,
              ' ', x, ' ', y, "] currentfile /ASCII85Decode filter\n/LZWDecode filter imagemask\n");
    writeAscii85(out, QUFilterOpenLZWEncode(std::make_unique<RowStream>(mask.rows, 1)));
}

// Makes the picture a pattern and paints the mask with it. The identity matrix lays the pattern's
// unit cell over the unit square where the mask is painted, so the two line up. It changes the
// current colour, so a caller who needs the old one must save it.
void YRipPSWriteMaskedImageL2(PostScriptWriter& out, const PostScriptImage& image, const PostScriptMask& mask) {
    const std::string procedure = out.procedure([&] { YRipPSWriteImage(out, image); });
    // Printers look at every cell that could show, and under a nearly flat matrix, close ones are beyond number.
    out.print(
        "<< /PatternType 1 /TilingType 1 /PaintType 1 \n/BBox [0 0 1 1] /XStep 32767 /YStep 32767 /PaintProc {pop \n",
        procedure, "} bind >> matrix makepattern setpattern\n");
    YRipPSWriteImageMask(out, mask);
}

void YRipPSWriteMaskedImageL3(PostScriptWriter& out, const PostScriptImage& image, const PostScriptMask& mask) {
    checkTime();
    const Uninterrupted samples;
    writeColorSpace(out, image);
    out.print("<<\n/ImageType 3\n/InterleaveType 3\n/MaskDict\n");
    writeMaskHead(out, mask);
    out.print("/DataSource\n");
    // Only one source can be read from the program text behind the operator, and that is the
    // picture's. The mask therefore goes in as strings.
    writeRowStrings(out, mask.rows, 1);
    out.print(">> \n/DataDict\n");
    writeImageHead(out, image);
    // The extra closing mark ends the outer dictionary, after writeSource has closed the inner
    // one.
    writeSource(out, image.rows, image.bitsPerPixel, image.coding, " >> image");
}

// A mask that covers another area than its picture would be shifted or stretched at level 3, so it
// takes the pattern route there too.
void writeMaskedImage(PostScriptWriter& out, int32_t level, const PostScriptImage& image, const PostScriptMask& mask) {
    // Printers of level 3 stretch a mask to the picture's area.
    const bool isNative = level >= 3 && coverTheSameArea(image, mask);
    (isNative ? YRipPSWriteMaskedImageL3 : YRipPSWriteMaskedImageL2)(out, image, mask);
}

Affine placeOf(const YRipImageState& image) {
    Affine place = Affine::from(image.target.ctm);
    if (image.widened) YRipMatrixWidenThin(place);
    return place;
}

void YRipPSWriteImage(PostScriptWriter& out, int32_t level, const YRipImageState& image) {
    const YRipIRect all = allCells(image.grid);
    if (image.imageMask) {
        // Coverage packs painted cells as 1, and the mask below leaves paintedBit at its default,
        // which has to agree with that.
        const PackedRows bits = YRipPSCoverageToBits(*image.outRows, image.grid, all);
        return YRipPSWriteImageMask(out, {{bits.rows(), scaleAndOffset(image, image.grid, all), image.interpolate}});
    }

    PostScriptImage picture{{{}, scaleAndOffset(image, image.grid, all), image.interpolate}};
    picture.palette = image.devicePalette;
    picture.coding = codingFor(image);
    const bool isMasked = image.stencilMask || image.colorKey;
    // Kept in a variable of the whole function, because the rows of the picture point into it
    // until they are written.
    const std::optional<GridRows> spread = isMasked ? std::optional(spreadShownColours(image)) : std::nullopt;
    const GridRows& cells = spread ? *spread : *image.outRows;
    std::optional<PackedRows> indices;
    if (picture.palette.empty()) {
        picture.rows = {cells.row(0), static_cast<ptrdiff_t>(cells.stride()), image.grid.columns.cells,
                        image.grid.rows.cells};
    } else {
        // A cell holds one byte, so deeper samples count as 8 bits. Indices of 4 bits are packed
        // two to a byte.
        picture.bitsPerPixel = std::min(image.bpc, 8);
        indices.emplace(cells, image.grid, all, picture.bitsPerPixel, [](uint8_t cell) { return uint32_t{cell}; });
        picture.rows = indices->rows();
    }
    if (!isMasked) return YRipPSWriteImage(out, picture);

    // Depends on the depth settled above, since the mask may not take more bits than the picture.
    const YRipIRect area = maskAreaFor(image, picture.bitsPerPixel);
    const PackedRows bits = YRipPSCoverageToBits(*image.maskRows, image.maskGrid, area);
    // The larger a masked image of level 3 is as a whole, the longer printers take, until they give up.
    constexpr int32_t largestSide = 1 << 16;
    const YRipIRect place = Extent::of(placeOf(image).map(rectangleCorners(0, 0, 1, 1))).roundedOut();
    const bool isLarge = std::max(place.width(), place.height()) > largestSide;
    // Passing 2 picks the pattern route whatever the printer can do, as for a picture 70,000
    // device pixels wide.
    writeMaskedImage(out, isLarge ? 2 : level, picture,
                     {{bits.rows(), scaleAndOffset(image, image.maskGrid, area), image.maskInterpolate}});
}

}  // namespace nimbrel
