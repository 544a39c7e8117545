/*
 * Decodes a symbol dictionary: makes new bitmaps in classes of equal height, then selects which
 * symbols to export. The flags at the start of the data decide whether a Huffman or an arithmetic
 * reader supplies the numbers. Each new bitmap is stored in the dictionary and its address joins
 * the list of usable symbols, so that later ones can refine it or be composed of it. Once the
 * counts are read and accepted, a guard sees to it that a failure still leaves an export list.
 */
#include "jbig2/decode/symbol_dictionary.h"

#include <bit>
#include <memory>

#include "jbig2/decode/text_region.h"
#include "support/call_bounds.h"

namespace nimbrel::jbig2 {
namespace {

struct Flags {
    explicit Flags(uint16_t bits)
        : isHuffman(bits & 1),
          refines(bits >> dictionaryRefinesBit & 1),
          heightTable(bits >> 2 & 3),
          widthTable(bits >> 4 & 3),
          sizeTable(bits >> 6 & 1),
          countTable(bits >> 7 & 1),
          usesContexts(bits >> 8 & 1),
          keepsContexts(bits >> 9 & 1),
          genericTemplate(bits >> dictionaryTemplateShift & 3),
          refinementTemplate(bits >> 12 & 1) {}

    bool isHuffman, refines;
    unsigned heightTable, widthTable, sizeTable, countTable;
    bool usesContexts, keepsContexts;
    int genericTemplate, refinementTemplate;
};

// Serves for a single decode into an empty dictionary, because the size of `made` is compared with
// the number of new symbols. The exported pointers lead into `made` or into other dictionaries, so
// all of these must outlive their use.
class DictionaryDecoder {
public:
    DictionaryDecoder(std::span<const Bitmap* const> symbols, SymbolDictionary& dictionary)
        : memory_(dictionary.exported.get_allocator().resource()),
          dictionary_(dictionary),
          symbols_(symbols.begin(), symbols.end(), memory_) {}

    void decode(CodedData data, const SymbolDictionary* previous, TableChoice& tables) {
        ByteReader segment(data.bytes, error::BadObject);
        const Flags flags(segment.u16());
        // Both decoders read from the segment's header as they are made, so the generic one has to
        // come first, and the counts can be read only afterwards.
        if (!flags.isHuffman) dictionary_.generic.emplace(flags.genericTemplate, segment, memory_);
        if (flags.refines) dictionary_.refinement.emplace(flags.refinementTemplate, segment, memory_);
        if (flags.usesContexts) learnFrom(previous);
        const uint32_t exportedSymbols = segment.u32();
        newSymbols_ = segment.u32();
        data.bytes = segment.rest();
        checkCount(data.bytes.size());
        // The count is captured now, while `symbols_` has only the symbols of other dictionaries.
        // A failure before this point leaves the export list untouched.
        ScopeExit keepWhatIsSound([&, count = symbolCount()] { exportLast(exportedSymbols, count); });

        const std::unique_ptr<SymbolReader> reader =
            flags.isHuffman ? huffmanReader(data.bytes, flags, tables) : arithmeticReader(data);
        reader_ = reader.get();
        while (dictionary_.made.size() < newSymbols_) decodeHeightClass();
        exportSymbols();
        require(dictionary_.exported.size() >= exportedSymbols, error::BadObject);
        keepWhatIsSound.dismiss();
        // Another dictionary can learn only from decoders that are still present, so these stay
        // only if the flags ask for it.
        if (!flags.keepsContexts) {
            dictionary_.generic.reset();
            dictionary_.refinement.reset();
        }
    }

private:
    void learnFrom(const SymbolDictionary* previous) {
        // The earlier dictionary must have kept the same kinds of decoder that this one has just
        // made. One that dropped its contexts has neither, and fails here.
        require(previous && previous->generic.has_value() == dictionary_.generic.has_value() &&
                    previous->refinement.has_value() == dictionary_.refinement.has_value(),
                error::BadObject);
        if (dictionary_.generic) dictionary_.generic->learnFrom(*previous->generic);
        if (dictionary_.refinement) dictionary_.refinement->learnFrom(*previous->refinement);
    }

    /// Tables are made for the stated number of symbols, so the data must be able to hold so many.
    void checkCount(size_t bytes) const {
        constexpr size_t alwaysAllowed = 1 << 16, symbolsPerByte = 64;
        // With 10 bytes of data, up to 65536 + 640 = 66176 new symbols are accepted.
        require(newSymbols_ <= alwaysAllowed + symbolsPerByte * bytes, error::BadObject);
    }

    // Holds only until the first symbol is added, since `symbols_` then grows while `newSymbols_`
    // stays the same. Both readers are therefore made before any decoding.
    uint32_t symbolCount() const { return uint32_t(symbols_.size() + newSymbols_); }

    std::unique_ptr<SymbolReader> arithmeticReader(CodedData data) {
        auto reader = std::make_unique<ArithmeticSymbolReader>(data, symbolCount(), memory_);
        arithmetic_ = &reader->decoder();
        return reader;
    }

    std::unique_ptr<SymbolReader> huffmanReader(ByteView data, const Flags& flags, TableChoice& choice) {
        HuffmanSymbolReader::Tables tables{};
        const auto table = [&](Field field) -> const JB2_Huffman_Table*& { return tables[size_t(field)]; };
        // The order of these four calls matters: each selector beyond the standard choices takes
        // the next of the segment's own tables. Here 0 and 1 give standard tables 4 and 5, and 2
        // or 3 takes an own one.
        table(Field::HeightStep) = choice.choose(flags.heightTable, {4, 5});
        table(Field::WidthStep) = choice.choose(flags.widthTable, {2, 3});
        table(Field::CollectiveSize) = choice.choose(flags.sizeTable, {1});
        table(Field::InstanceCount) = choice.choose(flags.countTable, {1});
        table(Field::ExportRun) = choice.standard(1);
        if (flags.refines) {
            table(Field::FirstStep) = choice.standard(6);
            table(Field::InstanceStep) = choice.standard(8);
            table(Field::StripStep) = choice.standard(11);
            for (const Field field : {Field::RefinedWidth, Field::RefinedHeight, Field::RefinedX, Field::RefinedY})
                table(field) = choice.standard(15);
            table(Field::RefinedSize) = choice.standard(1);
            // Each symbol is known by its number, in as many bits as the last one needs.
            const auto bits = uint8_t(std::max<int>(std::bit_width(symbolCount() - 1), 1));
            // For 5 symbols the highest number is 4, so each code has 3 bits. A single symbol
            // still gets a code of 1 bit.
            const Vector<JB2_Huffman_Table::Range> lines(symbolCount(), JB2_Huffman_Table::Range{bits, 0}, memory_);
            // This is a member because the reader keeps a pointer to it.
            symbolCodes_.emplace(0, lines, JB2_Huffman_Table::OuterPrefixLengths{}, memory_);
        }
        auto reader =
            std::make_unique<HuffmanSymbolReader>(BitReader(data), tables, symbolCodes_ ? &*symbolCodes_ : nullptr);
        // This pointer also selects the mode: when it is set, a height class yields only widths,
        // and the pixels come afterwards in one image.
        if (!flags.refines) collectiveBits_ = &reader->bits();
        return reader;
    }

    // The height carries over from class to class, but the width starts again at 0. Width steps of
    // 5, 2 and -1 give symbols 5, 7 and 6 wide, and an out-of-band value ends the class.
    void decodeHeightClass() {
        moveBy(height_, reader_->readNumber(Field::HeightStep));
        const size_t before = dictionary_.made.size();
        Vector<int64_t> widths(memory_);
        int64_t width = 0;
        while (const auto step = reader_->read(Field::WidthStep)) {
            // Widths still waiting for their collective bitmap count too, so a class cannot go
            // beyond the stated number of symbols.
            require(dictionary_.made.size() + widths.size() < newSymbols_, error::BadObject);
            moveBy(width, *step);
            if (collectiveBits_) {
                widths.push_back(width);
            } else {
                add(decodeSymbol(width));
            }
            checkTime();
        }
        if (collectiveBits_) splitCollectiveBitmap(widths);
        // A class without symbols brings the loop in `decode` no nearer to its end, so the number
        // of such classes is limited.
        if (dictionary_.made.size() == before) idleSteps_.add();
    }

    // A deque does not move its elements when it grows at the end, so the addresses in `symbols_`
    // stay valid.
    void add(Bitmap symbol) { symbols_.push_back(&dictionary_.made.emplace_back(std::move(symbol))); }

    Bitmap decodeSymbol(int64_t width) {
        Bitmap bitmap = bitmapOfSize(width, height_, memory_);
        // Huffman coding without refinement goes through `splitCollectiveBitmap` instead, so
        // `arithmetic_` is set whenever this branch is taken.
        if (!dictionary_.refinement) {
            dictionary_.generic->decode(*arithmetic_, bitmap);
            return bitmap;
        }
        RefinementDecoder& refinement = *dictionary_.refinement;
        const int64_t instances = reader_->readNumber(Field::InstanceCount);
        require(instances >= 0 && instances <= UINT32_MAX, error::BadObject);
        // A single instance is coded without strips, position or size changes: just a symbol
        // number and an offset. Any other count, even 0, is read as a small text region.
        if (instances == 1) {
            const Bitmap& symbol = readSymbol(*reader_, symbols_);
            const int64_t dx = reader_->readNumber(Field::RefinedX), dy = reader_->readNumber(Field::RefinedY);
            reader_->readRefined(refinement, bitmap, symbol, dx, dy);
        } else {
            drawText(*reader_, {.instances = uint32_t(instances), .refines = true}, symbols_, &refinement, bitmap);
        }
        return bitmap;
    }

    /// Under Huffman coding, the symbols of one height are a single image.
    void splitCollectiveBitmap(std::span<const int64_t> widths) {
        int64_t width = 0;
        for (const int64_t symbolWidth : widths) {
            require(symbolWidth >= 0, error::BadObject);
            moveBy(width, symbolWidth);
        }
        const auto size = size_t(reader_->readNumber(Field::CollectiveSize));
        // Rows are padded to whole bytes: widths of 5, 7 and 6 make 18 pixels, or 3 bytes a row.
        const size_t stride = (size_t(width) + 7) / 8;
        // A size of 0 stands for plain rows.
        const ByteView data =
            collectiveBits_->takeBytes(size > 0 ? size : stride * size_t(std::max<int64_t>(height_, 0)));
        Bitmap all = bitmapOfSize(width, height_, memory_);
        if (size > 0) {
            decodeMmr(data, all);
        } else {
            for (int32_t y = 0; y < all.rows(); ++y) all.setRow(y, &data[y * stride]);
        }
        int64_t left = 0;
        for (const int64_t symbolWidth : widths) {
            Bitmap symbol = bitmapOfSize(symbolWidth, height_, memory_);
            // The negative offset brings the symbol's first column to 0. For widths of 5, 7 and 6,
            // the offsets are 0, -5 and -12.
            symbol.combine(all, -left, 0, Combination::Replace);
            add(std::move(symbol));
            left += symbolWidth;
        }
    }

    /// Runs of symbols are kept back and exported in turn.
    void exportSymbols() {
        bool isExported = false;
        // The first run is of symbols kept back, and may be 0. With 3 symbols from elsewhere and 5
        // new ones, runs of 3 and 5 export the new ones, while 0 and 8 export all.
        for (size_t index = 0; index < symbols_.size(); isExported = !isExported) {
            checkTime();
            const int64_t run = reader_->readNumber(Field::ExportRun);
            require(run >= 0 && uint64_t(run) <= symbols_.size() - index, error::BadObject);
            if (run == 0) idleSteps_.add();
            const auto first = symbols_.begin() + index;
            if (isExported) dictionary_.exported.insert(dictionary_.exported.end(), first, first + run);
            index += run;
        }
    }

    /// Most dictionaries export all of their own symbols, or also all that they refer to.
    void exportLast(uint32_t count, uint32_t symbolCount) {
        const Bitmap& missing = dictionary_.made.emplace_back(0, 0, memory_);
        // All the symbols that were not reached share one empty bitmap, so that numbers keep their
        // meaning. If 2 of 5 were made after 3 from elsewhere, the list grows from 5 entries to 8.
        symbols_.resize(symbolCount, &missing);
        dictionary_.exported.assign(symbols_.end() - std::min(count, symbolCount), symbols_.end());
    }

    Memory memory_;
    SymbolDictionary& dictionary_;
    /// Those of other dictionaries, and then the ones made so far.
    Vector<const Bitmap*> symbols_;
    uint32_t newSymbols_ = 0;
    // This and the next two point into the reader that `decode` owns, and are valid only during
    // that call.
    SymbolReader* reader_ = nullptr;
    ArithmeticDecoder* arithmetic_ = nullptr;
    BitReader* collectiveBits_ = nullptr;
    std::optional<JB2_Huffman_Table> symbolCodes_;
    int64_t height_ = 0;
    // Empty height classes and empty export runs draw on the same allowance.
    IdleSteps idleSteps_;
};

}  // namespace

void decodeSymbolDictionary(CodedData data, std::span<const Bitmap* const> symbols, const SymbolDictionary* previous,
                            TableChoice& tables, SymbolDictionary& dictionary) {
    DictionaryDecoder(symbols, dictionary).decode(data, previous, tables);
}

}  // namespace nimbrel::jbig2
