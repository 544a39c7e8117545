#include "document/hint_tables.h"

#include <algorithm>

#include "objects/access.h"
#include "objects/document.h"
#include "objects/read/remote.h"
#include "objects/streams/stream_open.h"
#include "support/atoms.h"
#include "support/bit_field.h"

namespace nimbrel {
namespace {

/// Each bit may become a table entry. A file with longer hints is downloaded whole.
constexpr size_t maxHintBytes = 8 << 20;

/// Reads bit fields, most significant bit first.
class FieldReader {
public:
    FieldReader(ByteView data, uint64_t byteOffset) : data_(data), position_(byteOffset * 8) {}

    uint32_t bits(uint32_t width) {
        require(width <= 32 && position_ + width <= data_.size() * 8, error::BadHintData);
        return readBitField(data_, std::exchange(position_, position_ + width), int32_t(width));
    }
    uint32_t u16() { return bits(16); }
    uint32_t u32() { return bits(32); }

    /// How an item is stored: as its difference from the least value, in that many bits.
    struct Coding {
        uint32_t least = 0;
        uint32_t width = 0;
    };
    Coding coding() { return {u32(), u16()}; }

    /// One item of every entry; the next array starts at a whole byte.
    std::vector<uint32_t> array(size_t count, Coding coding) {
        std::vector<uint32_t> items(count);
        for (uint32_t& item : items) item = coding.least + bits(coding.width);
        position_ = (position_ + 7) / 8 * 8;
        return items;
    }

    std::vector<uint32_t> identifiers(uint32_t count, uint32_t width) {
        // Without any bits they are all 0, which is a group of the first page and never fetched.
        std::vector<uint32_t> identifiers;
        while (width > 0 && identifiers.size() < count) identifiers.push_back(bits(width));
        return identifiers;
    }

private:
    ByteView data_;
    uint64_t position_;
};

class HintStreamReader {
public:
    explicit HintStreamReader(QabDoc objects)
        : file_(linearizationOf(objects)),
          objectCount_(std::min(QabDocGetObjCount(objects), file_.fileLength)),
          data_(openText(file_.hintStream, ExternalData::Ignore)->readAll(maxHintBytes)) {}

    QDHintTables read() {
        readPages(tableAt(atom::P).value_or(FieldReader(data_, 0)));
        if (const auto table = tableAt(atom::S)) readShared(*table);
        if (const auto table = tableAt(atom::T)) readThumbnails(*table);
        tables_.outlines = genericTable(atom::O);
        tables_.threads = genericTable(atom::A);
        tables_.destinations = genericTable(atom::E);
        tables_.info = genericTable(atom::I);
        if (const auto table = tableAt(atom::V)) readForm(*table);
        return std::move(tables_);
    }

private:
    std::optional<FieldReader> tableAt(QUAtom key) const {
        const auto offset = getInt(file_.hintStream, key);
        return offset ? std::optional(FieldReader(data_, uint32_t(*offset))) : std::nullopt;
    }

    /// Locations are written as if the hint stream were not in the file.
    uint32_t location(FieldReader& table) const { return table.u32() + file_.hintLength; }

    /// Items may take no bits at all, so only the number of objects bounds a table.
    uint32_t entryCount(uint32_t count) const {
        require(count <= objectCount_, error::BadHintData);
        return count;
    }

    void readPages(FieldReader table) {
        const uint32_t leastObjects = table.u32();
        uint32_t offset = location(table);
        const FieldReader::Coding objectCounts{leastObjects, table.u16()};
        const FieldReader::Coding lengths = table.coding();
        table.coding();  // The offsets of content streams,
        table.coding();  // and their lengths.
        const uint32_t referenceCountWidth = table.u16();
        const uint32_t identifierWidth = table.u16();
        table.u32();  // Where in its contents a page needs a shared object.
        require(lengths.least > 0 && offset > 0, error::BadHintData);

        const uint32_t count = entryCount(file_.pageCount);
        const auto objects = table.array(count, objectCounts);
        const auto length = table.array(count, lengths);
        const auto references = table.array(count, {0, referenceCountWidth});
        // The first page's objects come last in the numbering; those of the other pages start at 1.
        uint32_t nextObject = 1;
        for (uint32_t page = 0; page < count; ++page) {
            const uint32_t firstObject =
                page == 0 ? file_.firstPageObject : std::exchange(nextObject, nextObject + objects[page]);
            tables_.pages.push_back({firstObject, objects[page], offset, length[page],
                                     table.identifiers(references[page], identifierWidth), page == 0});
            offset += length[page];
        }
    }

    void readShared(FieldReader table) {
        uint32_t nextObject = table.u32();
        uint32_t offset = location(table);
        const uint32_t ofFirstPage = table.u32();
        const uint32_t count = entryCount(table.u32());
        table.u16();  // Groups of several objects are rare; their further rows are read on demand.

        for (const uint32_t length : table.array(count, table.coding())) {
            if (tables_.shared.size() < ofFirstPage)
                tables_.shared.push_back({.fetched = true});
            else
                tables_.shared.push_back({nextObject++, 1, std::exchange(offset, offset + length), length});
        }
    }

    void readThumbnails(FieldReader table) {
        uint32_t nextObject = table.u32();
        uint32_t offset = location(table);
        const uint32_t count = entryCount(table.u32());
        const uint32_t skipWidth = table.u16();
        const FieldReader::Coding lengths = table.coding();
        const FieldReader::Coding objectCounts = table.coding();
        tables_.sharedByThumbnails = readGroup(table);
        tables_.sharedByThumbnails.fetched = tables_.sharedByThumbnails.objectCount == 0;

        const auto skipped = table.array(count, {0, skipWidth});
        const auto objects = table.array(count, objectCounts);
        const auto length = table.array(count, lengths);
        for (uint32_t i = 0, page = 0; i < count; ++i, ++page) {
            page += skipped[i];
            tables_.thumbnails.push_back({page, {nextObject, objects[i], offset, length[i]}});
            nextObject += objects[i];
            offset += length[i];
        }
    }

    ObjectGroup readGroup(FieldReader& table) const {
        ObjectGroup group;
        group.firstObject = table.u32();
        group.offset = location(table);
        group.objectCount = table.u32();
        group.length = table.u32();
        return group;
    }

    std::optional<ObjectGroup> genericTable(QUAtom key) const {
        auto table = tableAt(key);
        if (!table) return std::nullopt;
        ObjectGroup group = readGroup(*table);
        group.fetched = group.offset < file_.firstPageEnd;
        return group;
    }

    void readForm(FieldReader table) {
        tables_.form = readGroup(table);
        const uint32_t references = table.u32();
        const uint32_t identifierWidth = table.u16();
        const bool allSharedAreFetched = tables_.shared.empty() || tables_.shared.back().fetched;
        if (!allSharedAreFetched) tables_.form->sharedGroups = table.identifiers(references, identifierWidth);
    }

    const Linearization& file_;
    uint32_t objectCount_;
    Bytes data_;
    QDHintTables tables_;
};

}  // namespace

QDHintTables readHintTables(QabDoc objects) { return HintStreamReader(objects).read(); }

}  // namespace nimbrel
