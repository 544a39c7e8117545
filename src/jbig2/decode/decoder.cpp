/*
 * Walks through the segments of a JBIG2 stream and either draws a region on the page or keeps a
 * result under its segment's number, where later segments look it up. A region goes from decode to
 * decodeRegion, which reads its place, then to drawRegion and the method for its kind, and at last
 * to show or keep. An error other than TooComplex ends just its segment, and what a region or
 * dictionary held by then is still used. Results and working bitmaps share the budget of memory_.
 * The page must be started before regions are shown, and referred segments must precede those that
 * use them.
 */
#include "jbig2/decode/decoder.h"

#include "jbig2/decode/text_region.h"
#include "support/call_bounds.h"

namespace nimbrel::jbig2 {

// The first check keeps left_ from wrapping below zero. left_ shrinks last, once the block exists,
// so a throw from an earlier step leaves it as it was.
void* BoundedMemory::do_allocate(size_t size, size_t alignment) {
    // What a single segment asks for beyond this is damage, and the others still show.
    require(size <= left_, error::BadObject);
    checkTime();
    takeMemory(int64_t(size));
    void* const block = std::pmr::new_delete_resource()->allocate(size, alignment);
    left_ -= size;
    return block;
}

// Undoes both accounts of do_allocate, so that a working bitmap, once freed, makes room for later
// segments.
void BoundedMemory::do_deallocate(void* block, size_t size, size_t alignment) {
    std::pmr::new_delete_resource()->deallocate(block, size, alignment);
    returnMemory(int64_t(size));
    left_ += size;
}

/// What every region begins with (T.88 7.4.1).
struct Decoder::Place {
    // Each initialiser reads on in the segment, and they run in the order in which the members are
    // declared. Reordering the members would therefore mix up the values.
    explicit Place(ByteReader& segment)
        : width(segment.u32()), height(segment.u32()), x(int32_t(segment.u32())), y(int32_t(segment.u32())) {
        // Three bits can hold more values than there are combinations, so those past Replace are
        // refused before they reach a bitmap.
        combination = Combination(segment.u8() & 7);
        require(combination <= Combination::Replace, error::BadObject);
    }

    uint32_t width, height;
    int32_t x, y;
    Combination combination;
};

namespace {

// The low two bits of a region's type tell its form. For text, 4 is intermediate, while 6 and 7
// are shown at once: isShown is true for both, and intermediate turns both into 4, which lets
// drawRegion switch on one value for each kind.
constexpr uint8_t regionForm = 3;

bool isShown(SegmentType type) { return (uint8_t(type) & regionForm) != 0; }
SegmentType intermediate(SegmentType type) { return SegmentType(uint8_t(type) & ~regionForm); }

// Each call takes its bits off the low end of the flags, so the calls must stay in the order of
// the bits. Flags of 0x0009 give 1 for the first field, 2 for the second and 0 for the others.
HuffmanSymbolReader::Tables textTables(uint16_t flags, TableChoice& choice) {
    HuffmanSymbolReader::Tables tables{};
    const auto choose = [&](Field field, std::initializer_list<int> numbers, int bits = 2) {
        tables[size_t(field)] = choice.choose(flags & ((1 << bits) - 1), numbers);
        flags >>= bits;
    };
    choose(Field::FirstStep, {6, 7});
    choose(Field::InstanceStep, {8, 9, 10});
    choose(Field::StripStep, {11, 12, 13});
    choose(Field::RefinedWidth, {14, 15});
    choose(Field::RefinedHeight, {14, 15});
    choose(Field::RefinedX, {14, 15});
    choose(Field::RefinedY, {14, 15});
    choose(Field::RefinedSize, {1}, 1);
    return tables;
}

/// Reads the lengths of the codes that stand for the numbers of symbols (T.88 7.4.3.1.7).
JB2_Huffman_Table readSymbolCodes(BitReader& bits, size_t symbolCount, Memory memory) {
    using Range = JB2_Huffman_Table::Range;
    // The lengths are themselves coded. First come 35 lengths of four bits each, for the run
    // codes; of these, 0 to 31 stand for a symbol's length and 32 to 34 for runs.
    constexpr int runCodes = 35, repeatLast = 32, shortZeros = 33, longZeros = 34;
    std::array<Range, runCodes> codes{};
    for (Range& code : codes) code.prefixLength = uint8_t(bits.read(4));
    const JB2_Huffman_Table lengths(0, codes, {}, memory);

    Vector<Range> symbols(memory);
    while (symbols.size() < symbolCount) {
        const int64_t code = *lengths.read(bits);
        // A repeat at the very start has no length before it and yields zeros.
        const uint8_t last = symbols.empty() ? 0 : symbols.back().prefixLength;
        size_t count = 1;
        // Code 32 followed by the bits 01 repeats the last length 3 + 1 = 4 times; code 34
        // followed by a 5 in seven bits gives 16 zeros.
        if (code == repeatLast) count = 3 + bits.read(2);
        if (code == shortZeros) count = 3 + bits.read(3);
        if (code == longZeros) count = 11 + bits.read(7);
        // No run may go past the last symbol, so the loop ends with exactly symbolCount entries,
        // and the index of an entry is the number of its symbol.
        require(count <= symbolCount - symbols.size(), error::BadObject);
        symbols.insert(symbols.end(), count,
                       {code < repeatLast    ? uint8_t(code)
                        : code == repeatLast ? last
                                             : uint8_t(0),
                        0});
    }
    // What follows in the same BitReader starts at a whole byte; drawTextRegion goes on reading
    // there.
    bits.alignToByte();
    return JB2_Huffman_Table(0, symbols, {}, memory);
}

}  // namespace

void Decoder::read(ByteView data) {
    constexpr size_t shortestSegment = 11;
    while (data.size() >= shortestSegment) {
        // Stays true if takeSegment fails, because nobody knows then where the next segment
        // starts. If decode fails, the type has already been looked at, and reading goes on with
        // the next segment.
        bool isAtEnd = true;
        const QUErrorCode failure = attempt([&] {
            const Segment segment = takeSegment(data, &memory_);
            isAtEnd = segment.type == SegmentType::EndOfPage || segment.type == SegmentType::EndOfFile;
            decode(segment);
        });
        // TooComplex is passed on to the caller, as going on would not help. Other failures are
        // only remembered for isWhole.
        require(failure != error::TooComplex, failure);
        hasFailed_ |= failure != 0;
        if (isAtEnd) return;
    }
}

void Decoder::decode(const Segment& segment) {
    switch (segment.type) {
        case SegmentType::PageInformation: return startPage(segment.data.bytes);
        case SegmentType::EndOfStripe: return endStripe(segment.data.bytes);
        case SegmentType::SymbolDictionary: return decodeSymbols(segment);
        case SegmentType::PatternDictionary:
            return keepSound(segment, Patterns(&memory_),
                             [&](Patterns& patterns) { decodePatterns(segment.data, patterns); });
        case SegmentType::Tables: return keep(segment, JB2_Huffman_Table_New_User(segment.data.bytes, &memory_));
        case SegmentType::EndOfPage:
        case SegmentType::EndOfFile:
        case SegmentType::Profiles:
        case SegmentType::ColourPalette:
        case SegmentType::Extension: return;
        // Any type not named above is treated as a region; drawRegion refuses those it does not
        // know.
        default: return decodeRegion(segment);
    }
}

void Decoder::startPage(ByteView data) {
    constexpr uint32_t unknownHeight = UINT32_MAX;
    require(!page_, error::BadObject);
    ByteReader in(data, error::BadObject);
    const uint32_t width = in.u32(), height = in.u32();
    in.skip(2 * sizeof(uint32_t));  // The resolution.
    isBlack_ = in.u8() >> pageIsBlackBit & 1;
    hasKnownHeight_ = height != unknownHeight;
    // Rows take whole bytes, so a width of 10 needs 2 for each. The product of the largest width
    // and height still fits 64 bits, and it is checked before anything is allocated. An unknown
    // height counts as 0 rows, which growTo adds to later.
    const uint64_t bytes = (uint64_t{width} + 7) / 8 * (hasKnownHeight_ ? height : 0);
    require(bytes <= mostPageBytes, error::OutOfMemory);
    growBoundsWithPicture(int64_t(8 * bytes));
    page_ = bitmapOfSize(width, hasKnownHeight_ ? height : 0, &memory_);
    if (isBlack_) page_->blacken();
}

// The segment names the last row of the stripe, counted from 0, so the height is one more. In 64
// bits the largest row number does not wrap to 0.
void Decoder::endStripe(ByteView data) { growTo(ByteReader(data, error::BadObject).u32() + int64_t{1}); }

void Decoder::growTo(int64_t height) {
    require(page_.has_value(), error::BadObject);
    // A height stated by the page is final. Otherwise the page only gets taller, and new rows take
    // its background colour.
    if (hasKnownHeight_ || height <= page_->height()) return;
    require(height <= INT32_MAX, error::BadObject);
    page_->setHeight(int32_t(height), isBlack_);
    growBoundsWithPicture(page_->width() * height);
}

void Decoder::decodeSymbols(const Segment& segment) {
    const auto symbols = symbolsFor(segment);
    const auto tables = tablesFor(segment);
    TableChoice choice(tables, &memory_);
    keepSound(segment, SymbolDictionary(&memory_), [&](SymbolDictionary& dictionary) {
        decodeSymbolDictionary(segment.data, symbols, lastReferred<SymbolDictionary>(segment), choice, dictionary);
    });
}

/// A damaged size could take all the time that there is for the image.
void Decoder::requireCredible(const Place& place) const {
    // The larger allowance counts: a page of 1000 x 1000 allows 2^24 pixels, since 16 times its
    // size is less, while one of 2000 x 3000 allows 96 million. Doubles keep the products from
    // overflowing.
    constexpr double alwaysAllowed = 1 << 24, most = 16;
    const double pixels = double(place.width) * place.height;
    const bool isOnKnownPage = page_ && hasKnownHeight_;
    require(!isOnKnownPage || pixels <= std::max(alwaysAllowed, most * page_->width() * page_->height()),
            error::BadObject);
}

Bitmap Decoder::newRegion(const Segment& segment, const Place& place) {
    const uint32_t height = std::min(place.height, segment.rows.value_or(UINT32_MAX));
    // A sound region must not be left out. What is larger than the page is damage.
    const bool fitsPage = page_ && place.width <= uint32_t(page_->width()) && height <= uint32_t(page_->height());
    // Reported here as OutOfMemory, whereas BoundedMemory would call the same shortage BadObject.
    require(!fitsPage || page_->bytes().size() <= memory_.left(), error::OutOfMemory);
    return bitmapOfSize(place.width, height, &memory_);
}

bool Decoder::fillsPage(const Place& place) const {
    return page_ && place.x == 0 && place.y == 0 && place.width == uint32_t(page_->width()) &&
           place.height == uint32_t(page_->height());
}

/// Whether a region is the whole page, on which nothing has been shown yet, and so may be drawn right there.
bool Decoder::fillsBlankPage(const Segment& segment, const Place& place) const {
    // With segment.rows set, the region may have fewer rows than its place says, so it needs a
    // bitmap of its own.
    const bool isBlankPage = fillsPage(place) && showsNothing_ && !isBlack_ && !segment.rows;
    // On white, Or, Xor and Replace all give the region itself. And would leave white, and Xnor
    // would invert it.
    const bool staysAsItIs = place.combination != Combination::And && place.combination != Combination::Xnor;
    // A refinement without a bitmap to refer to takes the page as its reference, and must not
    // overwrite what it still has to read.
    const bool readsPage =
        intermediate(segment.type) == SegmentType::IntermediateRefinementRegion && !lastReferred<Bitmap>(segment);
    return isBlankPage && staysAsItIs && isShown(segment.type) && !readsPage;
}

void Decoder::decodeRegion(const Segment& segment) {
    ByteReader in(segment.data.bytes, error::BadObject);
    const Place place(in);
    requireCredible(place);
    const CodedData data{in.rest(), segment.data.isCut};
    if (fillsBlankPage(segment, place)) {
        // Set before drawing, since a drawing that fails may already have left marks.
        showsNothing_ = false;
        return drawRegion(segment, data, place, *page_);
    }
    Bitmap region = newRegion(segment, place);
    // The failure is held back until the rows decoded so far are shown or kept, and then raised so
    // that read can note it.
    const QUErrorCode failure = attempt([&] { drawRegion(segment, data, place, region); });
    if (isShown(segment.type)) {
        show(region, place, /*isWhole=*/failure == 0);
    } else {
        keep(segment, std::move(region));
    }
    raiseIf(failure);
}

void Decoder::drawRegion(const Segment& segment, CodedData data, const Place& place, Bitmap& region) {
    switch (intermediate(segment.type)) {
        case SegmentType::IntermediateTextRegion: return drawTextRegion(segment, data, region);
        case SegmentType::IntermediateHalftoneRegion: {
            const Patterns* const patterns = lastReferred<Patterns>(segment);
            require(patterns && !patterns->empty(), error::BadObject);
            return drawHalftone(data, *patterns, region);
        }
        case SegmentType::IntermediateGenericRegion: return drawGeneric(data, region);
        case SegmentType::IntermediateRefinementRegion: return drawRefinement(segment, data, place, region);
        default: fail(error::BadObject);
    }
}

void Decoder::drawGeneric(CodedData data, Bitmap& region) {
    ByteReader in(data.bytes, error::BadObject);
    const GenericRegionFlags flags(in.u8());
    if (flags.isMmr) {
        decodeMmr(in.rest(), region);
        return;
    }
    // The constructor reads the adaptive pixels from the segment, so in.rest() is the coded data
    // only after it has run.
    GenericDecoder generic(flags.templateNumber, in, &memory_, flags.isExtended);
    ArithmeticDecoder decoder({in.rest(), data.isCut});
    generic.decode(decoder, region, flags.isTypical);
}

void Decoder::drawRefinement(const Segment& segment, CodedData data, const Place& place, Bitmap& region) {
    ByteReader in(data.bytes, error::BadObject);
    const uint8_t flags = in.u8();
    RefinementDecoder refinement(flags & 1, in, &memory_);
    ArithmeticDecoder decoder({in.rest(), data.isCut});
    const bool isTypical = flags >> 1 & 1;
    const Bitmap* const reference = lastReferred<Bitmap>(segment);
    if (reference || fillsPage(place))
        return refinement.decode(decoder, region, reference ? *reference : *page_, 0, 0, isTypical);
    // What the page shows in the same place.
    require(page_.has_value(), error::BadObject);
    Bitmap below(region.width(), region.height(), &memory_);
    // Moves the page so that its pixel at the region's corner lands on (0, 0): for a place of
    // (100, 50) it goes to (-100, -50). Widening comes before the minus because the lowest 32-bit
    // number has no positive counterpart.
    below.combine(*page_, -int64_t{place.x}, -int64_t{place.y}, Combination::Replace);
    refinement.decode(decoder, region, below, 0, 0, isTypical);
}

void Decoder::drawTextRegion(const Segment& segment, CodedData data, Bitmap& region) {
    ByteReader in(data.bytes, error::BadObject);
    const uint16_t flags = in.u16();
    const bool isHuffman = flags & 1;
    const uint16_t tableFlags = isHuffman ? in.u16() : 0;
    // The spacing is a signed number in bits 10 to 14. The shift to the left puts bit 14 on the
    // sign, and the shift back spreads it, so five ones become -1 and the range is -16 to 15.
    TextLayout layout{.stripExponent = flags >> textStripShift & 3,
                      .corner = Corner(flags >> textCornerShift & 3),
                      .isTransposed = (flags >> 6 & 1) != 0,
                      .combination = Combination(flags >> textOperatorShift & 3),
                      .spacing = int16_t(flags << 1) >> 11,
                      .refines = (flags >> textRefinesBit & 1) != 0};
    if (flags >> 9 & 1) region.blacken();
    std::optional<RefinementDecoder> refinement;
    // Reads adaptive pixels between the flags and the number of instances, so it cannot be moved
    // below in.u32().
    if (layout.refines) refinement.emplace(flags >> 15, in, &memory_);
    layout.instances = in.u32();

    const auto symbols = symbolsFor(segment);
    data.bytes = in.rest();
    if (!isHuffman) {
        ArithmeticSymbolReader reader(data, uint32_t(symbols.size()), &memory_);
        return drawText(reader, layout, symbols, refinement ? &*refinement : nullptr, region);
    }
    const auto tables = tablesFor(segment);
    TableChoice choice(tables, &memory_);
    const auto fieldTables = textTables(tableFlags, choice);
    BitReader bits(data.bytes);
    // The codes of the symbols stand before the instances in the same bits, and must be read
    // before the reader takes over.
    const JB2_Huffman_Table symbolCodes = readSymbolCodes(bits, symbols.size(), &memory_);
    HuffmanSymbolReader reader(bits, fieldTables, &symbolCodes, layout.stripExponent);
    drawText(reader, layout, symbols, refinement ? &*refinement : nullptr, region);
}

void Decoder::show(const Bitmap& region, const Place& place, bool isWhole) {
    growTo(int64_t{place.y} + region.height());
    showsNothing_ = false;
    // The white of what is missing must not wipe out what is there.
    const bool keepsPage = isWhole || place.combination == Combination::Xor;
    page_->combine(region, place.x, place.y, keepsPage ? place.combination : Combination::Or);
}

// A deque does not move its elements when it grows at the end, so the pointers in byNumber_ stay
// good. If a number comes twice, the later result is found, while the earlier one lives on for
// those who point to it.
void Decoder::keep(const Segment& segment, Result result) {
    byNumber_[segment.number] = &results_.emplace_back(std::move(result));
}

template <class Kind>
void Decoder::keepSound(const Segment& segment, Kind result, auto decode) {
    const QUErrorCode failure = attempt([&] { decode(result); });
    keep(segment, std::move(result));
    raiseIf(failure);
}

// Numbers that are unknown or belong to another kind are passed over, so one list can mix
// dictionaries and tables, and each kind comes in the order of the list.
template <class Kind>
void Decoder::forEachReferred(const Segment& segment, auto visit) const {
    for (const uint32_t number : segment.references) {
        const auto found = byNumber_.find(number);
        const Kind* const result = found == byNumber_.end() ? nullptr : std::get_if<Kind>(found->second);
        if (result) visit(*result);
    }
}

template <class Kind>
const Kind* Decoder::lastReferred(const Segment& segment) const {
    const Kind* last = nullptr;
    forEachReferred<Kind>(segment, [&](const Kind& result) { last = &result; });
    return last;
}

// The place in this list is the symbol's number: after a dictionary that exports 10 symbols, the
// first of the next one is number 10.
Vector<const Bitmap*> Decoder::symbolsFor(const Segment& segment) {
    Vector<const Bitmap*> symbols(&memory_);
    forEachReferred<SymbolDictionary>(segment, [&](const SymbolDictionary& dictionary) {
        symbols.insert(symbols.end(), dictionary.exported.begin(), dictionary.exported.end());
    });
    return symbols;
}

Vector<const JB2_Huffman_Table*> Decoder::tablesFor(const Segment& segment) {
    Vector<const JB2_Huffman_Table*> tables(&memory_);
    forEachReferred<JB2_Huffman_Table>(segment, [&](const JB2_Huffman_Table& table) { tables.push_back(&table); });
    return tables;
}

}  // namespace nimbrel::jbig2
