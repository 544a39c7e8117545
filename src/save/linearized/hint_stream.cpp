#include "save/linearized/hint_stream.h"

#include "support/code_packer.h"

namespace nimbrel {
namespace {

using Values = std::vector<uint32_t>;

uint32_t QDHintBitCount(uint64_t value) { return std::bit_width(value); }

/// How a run of values is stored: each as its difference from the least, in that many bits.
struct Coding {
    uint32_t least = 0;
    uint32_t width = 0;
};

/// `slack` is added to the greatest difference.
Coding codingOf(const Values& values, uint32_t slack = 0) {
    if (values.empty()) return {};
    const auto [least, greatest] = std::ranges::minmax(values);
    return {least, QDHintBitCount(uint64_t(greatest - least) + slack)};
}

uint32_t greatestOf(const Values& values) { return values.empty() ? 0 : std::ranges::max(values); }

class TablePacker {
public:
    void put16(uint32_t value) { appendBigEndian(data_, value, 2); }
    void put32(uint32_t value) { appendBigEndian(data_, value, 4); }

    void put(Coding coding) {
        put32(coding.least);
        put16(coding.width);
    }

    /// Every run starts at a whole byte.
    void putRun(const Values& values, Coding coding) {
        constexpr uint32_t half = 16;
        CodePacker packer;
        for (const uint32_t value : values) {
            const uint32_t difference = value - coding.least;
            if (coding.width > half) packer.put(data_, difference >> half, coding.width - half);
            packer.put(data_, difference & 0xFFFF, std::min(coding.width, half));
        }
        packer.padToByte(data_);
    }

    void putZeros(size_t count, uint32_t width) { data_.resize(data_.size() + (count * width + 7) / 8); }

    uint32_t position() const { return uint32_t(data_.size()); }
    Bytes take() { return std::move(data_); }

private:
    Bytes data_;
};

/// The tables speak of objects as a viewer fetches them: an object stream stands for all its members. Such an object
/// is called a group here.
class HintWriter {
public:
    HintWriter(const ObjectOrder& order, const NumberPlan& plan, const Placements& placements)
        : order_(order), plan_(plan), placements_(placements) {
        listSharedGroups();
    }

    FileStream makeStream(QabDoc objects) {
        writePageOffsetTable();
        const QabObj shared = writeSharedObjectTable();
        const QabObj thumbnails = writeThumbnailTable();
        const QabObj outlines = writeGenericTable(NumberPlan::Outlines);
        const QabObj threads = writeGenericTable(NumberPlan::Threads);
        const QabObj destinations = writeGenericTable(NumberPlan::Destinations);
        const QabObj form = writeExtendedTable(NumberPlan::Form, order_.widgets);
        const QabObj pageLabels = writeGenericTable(NumberPlan::PageLabels);
        const QabObj structure = writeExtendedTable(NumberPlan::Structure, order_.sharedByStructure);
        return {TemporaryObj(makeDict(objects, {{atom::Filter, makeName(atom::FlateDecode)},
                                                {atom::P, makeInt(0)},
                                                {atom::S, shared},
                                                {atom::T, thumbnails},
                                                {atom::O, outlines},
                                                {atom::E, destinations},
                                                {atom::A, threads},
                                                {atom::V, form},
                                                {atom::L, pageLabels},
                                                {atom::C, structure}})),
                out_.take()};
    }

private:
    uint32_t groupOf(uint32_t oldNumber) const {
        const uint32_t number = plan_.numberMap[oldNumber];
        return placements_[number].isPacked() ? placements_[number].container : number;
    }

    /// In the order in which the list first names them.
    Values QDHintDistinctGroups(const QDSaveIdList& oldNumbers) const {
        Values groups;
        std::unordered_set<uint32_t> seen;
        for (const uint32_t oldNumber : oldNumbers)
            if (seen.insert(groupOf(oldNumber)).second) groups.push_back(groupOf(oldNumber));
        return groups;
    }

    /// The index of each group in the shared object table; 0 for one that is not there.
    Values identifiersOf(const QDSaveIdList& oldNumbers) const {
        Values identifiers = QDHintDistinctGroups(oldNumbers);
        for (uint32_t& group : identifiers) group = sharedIndex_[group];
        return identifiers;
    }

    uint32_t lengthOf(uint32_t number) const { return placements_[number].end - placements_[number].start; }
    uint32_t startOf(const Section& section) const { return placements_[section.firstNumber].start; }
    uint32_t endOf(const Section& section) const { return placements_[section.endNumber() - 1].end; }

    /// Readers find the entries of the first page by adding up their lengths, so every object there has one.
    void listSharedGroups() {
        for (const Section* section : {&plan_.firstPage, &plan_.groups[NumberPlan::Shared]})
            for (uint32_t number = section->firstNumber; number < section->endNumber(); ++number)
                sharedGroups_.push_back(number);
        sharedIndex_.resize(plan_.size);
        for (uint32_t index = 0; index < sharedGroups_.size(); ++index) sharedIndex_[sharedGroups_[index]] = index;
    }

    void writePageOffsetTable() {
        constexpr uint32_t numeratorWidth = 4, denominator = 8;
        const uint32_t firstPageStart = startOf(plan_.firstPage);
        Values objectCounts{plan_.firstPage.count()};
        Values lengths{endOf(plan_.firstPage) - firstPageStart};
        Values referenceCounts{0};  // All that the first page needs is in its own section.
        Values identifiers;
        for (size_t page = 1; const Section& section : plan_.laterPages) {
            Values references = identifiersOf(order_.pages[page++].sharedReferences);
            std::erase(references, 0);  // No page is drawn with the page object of another.
            objectCounts.push_back(section.count());
            lengths.push_back(endOf(section) - startOf(section));
            referenceCounts.push_back(uint32_t(references.size()));
            identifiers.insert(identifiers.end(), references.begin(), references.end());
        }

        const Coding objectCoding = codingOf(objectCounts), lengthCoding = codingOf(lengths);
        const Coding referenceCoding{0, QDHintBitCount(greatestOf(referenceCounts) + 1)};
        const Coding identifierCoding{0, QDHintBitCount(sharedGroups_.size())};
        out_.put32(objectCoding.least);
        out_.put32(firstPageStart);
        out_.put16(objectCoding.width);
        out_.put(lengthCoding);
        // The contents count as the whole page: no offset, and the page's length again.
        out_.put(Coding{});
        out_.put({0, lengthCoding.width});
        out_.put16(referenceCoding.width);
        out_.put16(identifierCoding.width);
        out_.put16(numeratorWidth);
        out_.put16(denominator);

        out_.putRun(objectCounts, objectCoding);
        out_.putRun(lengths, lengthCoding);
        out_.putRun(referenceCounts, referenceCoding);
        out_.putRun(identifiers, identifierCoding);
        out_.putZeros(identifiers.size(), numeratorWidth);
        out_.putRun(lengths, lengthCoding);
    }

    // Each of the other tables returns its offset in the stream, or null if there is nothing for it to describe.

    QabObj offsetOfNextTable() const { return makeInt(int32_t(out_.position())); }

    QabObj writeSharedObjectTable() {
        const QabObj offset = offsetOfNextTable();
        Values lengths;
        for (const uint32_t group : sharedGroups_) lengths.push_back(lengthOf(group));
        const Coding lengthCoding = codingOf(lengths, /*slack=*/2);

        writeStart(plan_.groups[NumberPlan::Shared]);
        out_.put32(plan_.firstPage.count());
        out_.put32(uint32_t(sharedGroups_.size()));
        out_.put16(0);  // Every group is one object,
        out_.put(lengthCoding);
        out_.putRun(lengths, lengthCoding);
        out_.putZeros(lengths.size(), 1);  // and has no signature.
        return offset;
    }

    QabObj writeThumbnailTable() {
        const Section& images = plan_.groups[NumberPlan::Thumbnails];
        if (images.count() == 0) return nullObj;
        Values pagesSkipped, lengths;
        for (uint32_t skipped = 0; const PageObjects& page : order_.pages) {
            const uint32_t number = plan_.numberMap[page.thumbnail];
            if (number < images.firstNumber || number >= images.endNumber()) {
                ++skipped;
                continue;
            }
            pagesSkipped.push_back(std::exchange(skipped, 0));
            lengths.push_back(lengthOf(number));
        }

        const QabObj offset = offsetOfNextTable();
        const Coding skipCoding{0, QDHintBitCount(greatestOf(pagesSkipped))};
        const Coding lengthCoding = codingOf(lengths, /*slack=*/10);
        const Section& contents = plan_.groups[NumberPlan::ThumbnailContents];
        writeStart(images);
        out_.put32(images.count());
        out_.put16(skipCoding.width);
        out_.put(lengthCoding);
        out_.put({1, 0});  // Every thumbnail is one object.
        writeStart(contents);
        out_.put32(contents.count());
        out_.put32(0);
        out_.putRun(pagesSkipped, skipCoding);
        out_.putRun(lengths, lengthCoding);
        return offset;
    }

    QabObj writeGenericTable(NumberPlan::Group group) {
        const Section& section = plan_.groups[group];
        if (section.count() == 0) return nullObj;
        const QabObj offset = offsetOfNextTable();
        writeStart(section);
        out_.put32(section.count());
        out_.put32(endOf(section) - startOf(section));
        return offset;
    }

    QabObj writeExtendedTable(NumberPlan::Group group, const QDSaveIdList& sharedObjects) {
        const QabObj offset = writeGenericTable(group);
        if (isNull(offset)) return nullObj;
        const Values identifiers = identifiersOf(sharedObjects);
        const Coding coding{0, QDHintBitCount(greatestOf(identifiers))};
        out_.put32(uint32_t(identifiers.size()));
        out_.put16(coding.width);
        out_.putRun(identifiers, coding);
        return offset;
    }

    /// The number and the location of a section's first object; zeros for an empty section.
    void writeStart(const Section& section) {
        out_.put32(section.count() > 0 ? section.firstNumber : 0);
        out_.put32(section.count() > 0 ? startOf(section) : 0);
    }

    const ObjectOrder& order_;
    const NumberPlan& plan_;
    const Placements& placements_;

    /// The entries of the shared object table, those of the first page first, and the index of each by its number.
    Values sharedGroups_;
    Values sharedIndex_;
    TablePacker out_;
};

}  // namespace

FileStream QDHintStreamMake(QabDoc objects, const ObjectOrder& order, const NumberPlan& plan,
                            const Placements& placements) {
    return HintWriter(order, plan, placements).makeStream(objects);
}

}  // namespace nimbrel
