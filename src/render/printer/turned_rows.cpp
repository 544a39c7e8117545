#include "render/printer/turned_rows.h"

#include <cstring>

#include "support/checked.h"

namespace nimbrel {
namespace {

/// Calls `visit(cell, x, y)` for every cell, with its place on the device.
template <class Visit>
void forEachTurnedCell(const GridRows& cells, const ImageGrid& grid, Orientation orientation, Visit visit) {
    const int32_t columns = grid.columns.cells, rows = grid.rows.cells;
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
    if (std::abs(matrix.b) > std::abs(matrix.a)) return {true, matrix.c < 0, matrix.b < 0};
    return {false, matrix.a < 0, matrix.d < 0};
}

TurnedImage::TurnedImage(const GridRows& cells, const ImageGrid& grid, Orientation orientation)
    : rows_{.width = grid.columns.cells, .height = grid.rows.cells} {
    if (!orientation.transposed && !orientation.mirrored) {
        const auto stride = ptrdiff_t(cells.stride());
        rows_.data = cells.row(orientation.flipped ? rows_.height - 1 : 0);
        rows_.stride = orientation.flipped ? -stride : stride;
        return;
    }
    if (orientation.transposed) std::swap(rows_.width, rows_.height);
    const auto components = size_t(cells.components());
    rows_.stride = ptrdiff_t(components) * rows_.width;
    copy_.resize(checkedSize(rows_.stride, rows_.height));
    rows_.data = copy_.data();
    forEachTurnedCell(cells, grid, orientation, [&](const uint8_t* cell, int32_t x, int32_t y) {
        std::memcpy(&copy_[size_t(y) * size_t(rows_.stride) + size_t(x) * components], cell, components);
    });
}

YRipBitMask YRipTurnMask(const GridRows& cells, const ImageGrid& grid, Orientation orientation) {
    YRipBitMask mask;
    if (orientation.transposed)
        YRipBitMaskInit(mask, grid.rows.cells, grid.columns.cells);
    else
        YRipBitMaskInit(mask, grid.columns.cells, grid.rows.cells);
    forEachTurnedCell(cells, grid, orientation, [&](const uint8_t* cell, int32_t x, int32_t y) {
        if (*cell) mask.row(y)[x >> 3] |= uint8_t(0x80 >> (x & 7));
    });
    return mask;
}

}  // namespace nimbrel
