/*
 * Puts the cells of an image into the order of the device's rows. YRipImageOrientation() reads
 * quarter turns and reflections from a matrix, and YRipTurnImage() and YRipTurnMask() apply them
 * to colours and masks. An image and its mask need the same orientation to stay aligned.
 */
#include "render/printer/turned_rows.h"

#include <cstring>

#include "support/checked.h"

namespace nimbrel {
namespace {

/// Calls `visit(cell, x, y)` for every cell, with its place on the device.
template <class Visit>
void forEachTurnedCell(const GridRows& cells, const ImageGrid& grid, Orientation orientation, Visit visit) {
    const int32_t columns = grid.columns.cells, rows = grid.rows.cells;
    // Taken from the turned size: 3 columns and 2 rows, transposed, reach x = 1 and y = 2.
    const int32_t lastX = (orientation.transposed ? rows : columns) - 1;
    const int32_t lastY = (orientation.transposed ? columns : rows) - 1;
    for (int32_t row = 0; row < rows; ++row) {
        const uint8_t* cell = cells.row(row);
        for (int32_t column = 0; column < columns; ++column, cell += cells.components()) {
            const int32_t x = orientation.transposed ? row : column;
            const int32_t y = orientation.transposed ? column : row;
            visit(cell, orientation.mirrored ? lastX - x : x, orientation.flipped ? lastY - y : y);
        }
    }
}

}  // namespace

Orientation YRipImageOrientation(const Affine& matrix) {
    // Columns run mainly down or up the device here, so the sign of c decides about left and
    // right, and that of b about up and down.
    if (std::abs(matrix.b) > std::abs(matrix.a)) return {true, matrix.c < 0, matrix.b < 0};
    return {false, matrix.a < 0, matrix.d < 0};
}

TurnedImage YRipTurnImage(const GridRows& cells, const ImageGrid& grid, Orientation orientation) {
    TurnedImage turned{{.width = grid.columns.cells, .height = grid.rows.cells}};
    DeviceRows& rows = turned.rows;
    // Rows that stay rows need no copy. Flipped ones are read from the last row with a negative
    // stride. The result then points into `cells`, which must outlive it.
    if (!orientation.transposed && !orientation.mirrored) {
        const auto stride = ptrdiff_t(cells.stride());
        rows.data = cells.row(orientation.flipped ? rows.height - 1 : 0);
        rows.stride = orientation.flipped ? -stride : stride;
        return turned;
    }
    if (orientation.transposed) std::swap(rows.width, rows.height);
    const auto components = size_t(cells.components());
    rows.stride = ptrdiff_t(components) * rows.width;
    turned.copy.resize(checkedSize(rows.stride, rows.height));
    // Taken after the resize, which may move the buffer.
    rows.data = turned.copy.data();
    forEachTurnedCell(cells, grid, orientation, [&](const uint8_t* cell, int32_t x, int32_t y) {
        std::memcpy(&turned.copy[size_t(y) * size_t(rows.stride) + size_t(x) * components], cell, components);
    });
    return turned;
}

YRipBitMask YRipTurnMask(const GridRows& cells, const ImageGrid& grid, Orientation orientation) {
    YRipBitMask mask;
    if (orientation.transposed)
        YRipBitMaskInit(mask, grid.rows.cells, grid.columns.cells);
    else
        YRipBitMaskInit(mask, grid.columns.cells, grid.rows.cells);
    forEachTurnedCell(cells, grid, orientation, [&](const uint8_t* cell, int32_t x, int32_t y) {
        // The leftmost pixel is the highest bit: x = 10 sets 0x20 in byte 1.
        if (*cell) mask.row(y)[x >> 3] |= uint8_t(0x80 >> (x & 7));
    });
    return mask;
}

}  // namespace nimbrel
