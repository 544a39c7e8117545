/*
 * Turns the places of objects into the binary table of a cross-reference stream. Either
 * rowsOfRange or rowsOfUpdate makes the rows, and QDXRefStmBuild packs them into fields of fixed
 * width, on a dictionary from makeTrailer. The rows must ascend by number throughout, because the
 * packed data holds no numbers: Index alone tells which object a row belongs to.
 */
#include "save/xref_stream.h"

#include <ranges>

#include "objects/copy.h"
#include "objects/document.h"
#include "objects/write/writer.h"

namespace nimbrel {
namespace {

// Zero still takes one byte. 255 gives (8 + 7) / 8 = 1, 256 gives (9 + 7) / 8 = 2, and 65,536
// gives 3.
int bytesFor(uint32_t value) { return std::max((int(std::bit_width(value)) + 7) / 8, 1); }

/// The first number and the length of each run of consecutive numbers.
QabObj makeIndex(QabDoc objects, const XrefStreamRows& rows) {
    const QabObj index = makeArray(objects);
    // Rows for 0, 1, 2, 7 and 8 give the index 0 3 7 2.
    for (size_t first = 0, end = 0; first < rows.size(); first = end) {
        for (++end; end < rows.size() && rows[end].number == rows[end - 1].number + 1;) ++end;
        append(index, makeInt(int32_t(rows[first].number)));
        append(index, makeInt(int32_t(end - first)));
    }
    return index;
}

}  // namespace

XrefStreamRows rowsOfRange(const Placements& placements, uint32_t first, uint32_t end) {
    const auto runs = listedNumbers(end - first, [&](uint32_t index) {
        const Placement& placement = placements[first + index];
        return !placement.isPacked() && !placement.isPlain();
    });
    XrefStreamRows rows;
    // The walk runs backwards so that each free row can name the free number after it. With 3 and
    // 7 free, 7 gets 0, which ends the list, and 3 gets 7.
    uint32_t nextFree = 0;
    for (const auto& [runStart, runEnd] : runs | std::views::reverse) {
        for (const uint32_t number : std::views::iota(first + runStart, first + runEnd) | std::views::reverse) {
            const Placement& placement = placements[number];
            if (placement.isPacked())
                rows.push_back({number, XrefStreamRow::Packed, placement.container, placement.index});
            else if (placement.isPlain())
                rows.push_back({number, XrefStreamRow::Plain, placement.start, placement.generation});
            else if (number != 0)
                rows.push_back(
                    {number, XrefStreamRow::Free, std::exchange(nextFree, number), placement.generation + 1u});
            else
                rows.push_back({});
        }
    }
    // Back to ascending order, which makeIndex relies on.
    std::ranges::reverse(rows);
    return rows;
}

XrefStreamRows rowsOfUpdate(QabDoc objects, const Placements& placements, uint32_t headerOffset) {
    XrefStreamRows rows;
    for (uint32_t number = 1; number < placements.size(); ++number) {
        // Offsets count from the header: a start of 1,500 with the header at 100 gives 1,400.
        // Numbers that are neither plain nor free get no row, so earlier sections still speak for
        // them.
        const Placement& placement = placements[number];
        if (placement.isPlain())
            rows.push_back({number, XrefStreamRow::Plain, placement.start - headerOffset, placement.generation});
        else if (QabDocObjIsFree(objects, number))
            rows.push_back({number, XrefStreamRow::Free, 0, 1});
    }
    return rows;
}

FileStream QDXRefStmBuild(QabDoc objects, const XrefStreamRows& rows, uint32_t size, QabObj trailer) {
    int placeWidth = 1, detailWidth = 1;
    // Largest values of 70,000 and 300 give the widths 1, 3 and 2, so six bytes a row. A plain
    // object at 70,000 with generation 0 becomes 01 01 11 70 00 00 in hexadecimal.
    for (const XrefStreamRow& row : rows) {
        placeWidth = std::max(placeWidth, bytesFor(row.place));
        detailWidth = std::max(detailWidth, bytesFor(row.detail));
    }

    const QabObj widths = makeArray(objects, {makeInt(1), makeInt(placeWidth), makeInt(detailWidth)});
    // The rows are added below uncompressed, so Filter and Length become true only once the data
    // has been compressed and its length put in.
    FileStream stream{makeTrailer(objects, {{atom::Size, makeInt(int32_t(size))},
                                            {atom::Filter, makeName(atom::FlateDecode)},
                                            {atom::Type, makeName(atom::XRef)},
                                            {atom::Index, makeIndex(objects, rows)},
                                            {atom::W, widths},
                                            {atom::Prev, get(trailer, atom::Prev)},
                                            {atom::Length, makeInt(0)}})};
    for (const auto& [key, value] : pairsOf(trailer))
        QabDictPut(stream.dictionary, key, QabObjCopyDirect(objects, value));

    stream.data.reserve(rows.size() * (1 + placeWidth + detailWidth));
    for (const XrefStreamRow& row : rows) {
        // The value of the enum goes out as it is, so Free, Plain and Packed must stay 0, 1 and 2,
        // as the format defines them.
        stream.data.push_back(row.type);
        appendBigEndian(stream.data, row.place, placeWidth);
        appendBigEndian(stream.data, row.detail, detailWidth);
    }
    return stream;
}

TemporaryObj makeTrailer(QabDoc objects, std::initializer_list<DictPair> entries) {
    TemporaryObj trailer(makeDict(objects));
    for (const auto& [key, value] : entries) {
        const bool isShared = key == atom::Root || key == atom::Info || key == atom::Encrypt;
        QabDictPut(trailer, key, isShared ? QabObjCopyDirect(objects, value) : value);
    }
    return trailer;
}

}  // namespace nimbrel
