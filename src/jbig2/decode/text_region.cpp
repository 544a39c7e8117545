/*
 * Draws a text region by reading symbol instances strip by strip and combining their bitmaps with
 * the target. One position runs across the strips and another along the current strip; both build
 * up from coded steps. The values must be read in exactly the coded order, since each read
 * advances the shared reader.
 */
#include "jbig2/decode/text_region.h"

#include "support/call_bounds.h"

namespace nimbrel::jbig2 {
namespace {

class TextDrawing {
public:
    TextDrawing(SymbolReader& reader, const TextLayout& layout, std::span<const Bitmap* const> symbols,
                RefinementDecoder* refinement, Bitmap& target)
        : reader_(reader), layout_(layout), symbols_(symbols), refinement_(refinement), target_(target) {}

    void draw() {
        int64_t first = 0;
        // The first strip step counts backwards, and the loop then adds a further one before each
        // strip.
        moveToStrip(-1);
        for (uint32_t left = layout_.instances; left > 0;) {
            moveToStrip(1);
            // `first` builds up from one strip's start to the next, regardless of where the last
            // symbol of a strip ended.
            moveBy(first, reader_.readNumber(Field::FirstStep));
            column_ = first;
            // The end of a strip is coded even after the last instance.
            for (std::optional<int64_t> step = 0; step && left > 0; --left) {
                moveBy(column_, *step);
                drawInstance();
                step = reader_.read(Field::InstanceStep);
                // The spacing is added only to a real step; an out-of-band value must stay empty
                // to end the strip.
                if (step) *step += layout_.spacing;
            }
        }
    }

private:
    void moveToStrip(int direction) {
        const int64_t step = reader_.readNumber(Field::StripStep);
        // Strip steps count whole strips: with an exponent of 2, a step of 3 moves by 12.
        moveBy(strip_, direction * (step << layout_.stripExponent));
    }

    void drawInstance() {
        // With strips of one row, no row is coded, and reading one would put the reader out of
        // step.
        const int64_t row = strip_ + (layout_.stripExponent > 0 ? reader_.readNumber(Field::RowInStrip) : 0);
        const Bitmap& symbol = readSymbol(reader_, symbols_);
        if (layout_.refines && reader_.readNumber(Field::IsRefined)) {
            place(refined(symbol), row);
        } else {
            place(symbol, row);
        }
    }

    Bitmap refined(const Bitmap& symbol) {
        const int64_t wider = reader_.readNumber(Field::RefinedWidth),
                      taller = reader_.readNumber(Field::RefinedHeight);
        const int64_t dx = reader_.readNumber(Field::RefinedX), dy = reader_.readNumber(Field::RefinedY);
        Bitmap bitmap = bitmapOfSize(symbol.width() + wider, symbol.height() + taller, target_.memory());
        // The symbol is centred first.
        reader_.readRefined(*refinement_, bitmap, symbol, (wider >> 1) + dx, (taller >> 1) + dy);
        return bitmap;
    }

    /// Moves on by the length of the symbol, before or after it is placed, according to the corner.
    void place(const Bitmap& symbol, int64_t row) {
        const bool isRight = layout_.corner == Corner::TopRight || layout_.corner == Corner::BottomRight;
        const bool isBottom = layout_.corner == Corner::BottomLeft || layout_.corner == Corner::BottomRight;
        // These are distances from the first pixel to the last. A symbol 10 wide at column 20
        // moves the position to 29. With a right corner, the position goes to 29 first and the
        // symbol is drawn from 29 - 9 = 20.
        const int64_t width = symbol.width() - int64_t{1}, height = symbol.height() - int64_t{1};
        const int64_t length = layout_.isTransposed ? height : width;
        const bool movesFirst = layout_.isTransposed ? isBottom : isRight;
        if (movesFirst) moveBy(column_, length);
        // In a transposed region the position along the strip is y, and the strip gives x.
        const int64_t x = layout_.isTransposed ? row : column_, y = layout_.isTransposed ? column_ : row;
        target_.combine(symbol, isRight ? x - width : x, isBottom ? y - height : y, layout_.combination);
        if (!movesFirst) moveBy(column_, length);
        checkTime();
    }

    SymbolReader& reader_;
    const TextLayout& layout_;
    std::span<const Bitmap* const> symbols_;
    RefinementDecoder* refinement_;
    Bitmap& target_;
    int64_t strip_ = 0;
    int64_t column_ = 0;
};

}  // namespace

const Bitmap& readSymbol(SymbolReader& reader, std::span<const Bitmap* const> symbols) {
    const uint32_t number = reader.readSymbolNumber();
    // The Huffman reader returns UINT32_MAX for an out-of-band value, which also ends here.
    require(number < symbols.size(), error::BadObject);
    return *symbols[number];
}

void drawText(SymbolReader& reader, const TextLayout& layout, std::span<const Bitmap* const> symbols,
              RefinementDecoder* refinement, Bitmap& target) {
    TextDrawing(reader, layout, symbols, refinement, target).draw();
}

}  // namespace nimbrel::jbig2
