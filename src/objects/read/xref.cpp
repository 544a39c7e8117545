// Builds a document's entries from its chain of cross-reference sections.
#include "objects/read/xref.h"

#include "objects/read/loader.h"
#include "objects/streams/stream_open.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

constexpr PdfVersion firstVersionWithXrefStreams{1, 5};

/// The header comes before the first object.
constexpr uint32_t leastOffset = std::string_view("%PDF-1.0").size();

enum StreamRowType : uint32_t { FreeRow = 0, PlainRow = 1, CompressedRow = 2 };

using FieldWidths = std::array<uint32_t, 3>;

/// The three fields of a row of a cross-reference stream; nullopt when the data end before it does.
std::optional<std::array<uint32_t, 3>> QabXrefStmDecodeEntry(Stream& data, const FieldWidths& widths) {
    std::array<uint32_t, 3> fields{widths[0] == 0 ? PlainRow : FreeRow, 0, 0};
    for (size_t i = 0; i < fields.size(); ++i) {
        for (uint32_t remaining = widths[i]; remaining > 0; --remaining) {
            const int byte = data.get();
            if (byte == Stream::End) return std::nullopt;
            fields[i] = fields[i] << 8 | byte;
        }
    }
    return fields;
}

uint32_t countFrom(QabObj value) {
    require(isInteger(value) && asInt(value) >= 0, error::RepairFailed);
    return *asInt(value);
}

FieldWidths fieldWidthsOf(QabObj dict) {
    constexpr uint32_t maxWidth = 16;
    FieldWidths widths;
    for (size_t i = 0; i < widths.size(); ++i) widths[i] = countFrom(at(get(dict, atom::W), i));
    require(widths != FieldWidths{} && std::ranges::max(widths) <= maxWidth, error::RepairFailed);
    return widths;
}

std::vector<XrefSubsection> subsectionsOfStream(QabObj dict) {
    const auto index = getArray(dict, atom::Index);
    if (!index) return {{0, 0, countFrom(get(dict, atom::Size))}};
    std::vector<XrefSubsection> subsections;
    for (size_t i = 0; i + 1 < lengthOf(*index); i += 2)
        subsections.push_back({0, countFrom(at(*index, i)), countFrom(at(*index, i + 1))});
    return subsections;
}

/// Reads sections from the newest to the oldest. The first row to mention a number decides about it.
class XrefReader {
public:
    XrefReader(QabDocRec& doc, Sections sections, const KnownSections* known)
        : doc_(doc), file_(doc.file), sections_(sections), known_(known) {}

    void readChain(uint32_t newestOffset) {
        file_.newestXrefOffset = newestOffset + file_.headerOffset;
        // Until the last section is read, the file may turn out to have any number.
        file_.objectCount = handle::numberMask + 1;
        XrefSection newest = sectionAt(newestOffset);
        file_.newestSectionIsStream = file_.hasObjectStreams = newest.stream.has_value();
        if (const QabObj info = get(newest.trailer, atom::Info); handle::isIndirect(info))
            file_.infoNumber = handle::number(info);
        readRows(newest, newestOffset);

        // Prev may name a table or a stream at every step, and a damaged file may name one twice.
        const bool followsPrev = sections_ == Sections::All || newest.stream;
        for (auto offset = newest.offsetAt(atom::Prev); followsPrev && offset && !visited_.contains(*offset);) {
            if (isKnown(*offset)) {
                takeKnownRows();
                break;
            }
            XrefSection section = sectionAt(*offset);
            readRows(section, *offset);
            offset = section.offsetAt(atom::Prev);
        }
        file_.objectCount = doc_.entries.count();
        keepTrailer(newest);
    }

private:
    XrefSection sectionAt(uint32_t offset) {
        visited_.insert(offset);
        const uint64_t position = uint64_t(offset) + file_.headerOffset;
        XrefSection section = readXrefSection(doc_, doc_.source, doc_.reader, position);
        sectionBytes_ += section.end - position;
        require(!hasReadTooMuch(), error::BadXrefHeader);
        return section;
    }

    /// Sections do not overlap, so reading them all passes over the file at most once by each of these measures. Those
    /// of a hostile file may each contain all the others.
    bool hasReadTooMuch() const {
        return std::max({sectionBytes_, file_.xrefBytes, file_.bytesLoaded}) > 2 * uint64_t(file_.length);
    }

    /// A document that was read while its file arrived knows only the newest section whole.
    bool isKnown(uint32_t offset) const {
        return known_ && offset + file_.headerOffset == known_->file.newestXrefOffset &&
               file_.infoNumber == known_->file.infoNumber && known_->file.linearization.fileLength == 0;
    }

    /// Rows of objects that have changed since do no harm: the update has written them, or the document retains them.
    void takeKnownRows() {
        const auto& [entries, file] = *known_;
        doc_.entries.growTo(file.objectCount);
        for (uint32_t number = 1; number < file.objectCount; ++number) {
            const QabObjEntry* known = entries.findUsed(number);
            if (!known || !claim(number)) continue;
            QabObjEntry& entry = newEntry(number);
            if (known->inObjectStream())
                entry.placeInObjectStream(known->container, known->index);
            else
                entry.placeAt(known->offset, known->generation);
            entry.set(known->flags & QabObjEntry::XrefStream);
            file_.hasCompressedEntries |= known->inObjectStream();
        }
        file_.hybrid |= file.hybrid;
        file_.xrefBytes += file.xrefBytes;
        file_.subsections.insert(file_.subsections.end(), file.subsections.begin(), file.subsections.end());
        for (const RevisionRecord& record : file.revisions) noteRevision(*file.infoNumber, record);
    }

    void keepTrailer(const XrefSection& newest) {
        readWrapperOffset(doc_, newest);
        const auto take = [&](QUAtom key) {
            const QabObj value = detachFromTrailer(newest.trailer, key);
            return handle::isIndirect(value) && handle::number(value) >= file_.objectCount ? nullObj : value;
        };
        doc_.trailer = {take(atom::Root), take(atom::Info), take(atom::ID), take(atom::Encrypt)};
        require(doc_.trailer.root.bits != 0, error::BadRoot);
        if (newest.stream) doc_.version = std::max(doc_.version, firstVersionWithXrefStreams);
    }

    void readRows(const XrefSection& section, uint32_t offset) {
        if (section.stream) return QabXrefReadStreams(section, offset, /*freeRowsHide=*/true);

        if (section.offsetAt(atom::Prev)) doc_.entries.growTo(section.offsetAt(atom::Size).value_or(0));
        // The stream of a hybrid file defines objects that its table shows as free to older readers.
        const std::vector<uint32_t> freeNumbers = QabXrefReadTables(section);
        if (const auto hidden = section.offsetAt(atom::XRefStm); hidden && !visited_.contains(*hidden)) {
            file_.hybrid = true;
            const XrefSection stream = sectionAt(*hidden);
            if (stream.stream) QabXrefReadStreams(stream, *hidden, /*freeRowsHide=*/false);
        }
        for (const uint32_t number : freeNumbers) claim(number);
    }

    /// Enters the rows that are in use and returns the numbers of the free ones.
    std::vector<uint32_t> QabXrefReadTables(const XrefSection& table) {
        std::vector<uint32_t> freeNumbers;
        for (XrefSubsection subsection : table.subsections) {
            file_.xrefBytes += subsection.count * xrefRowSize;

            doc_.reader.seek(subsection.position);
            for (uint32_t i = 0; i < subsection.count; ++i) {
                const XrefRow row = readXrefRow(doc_.reader);
                if (i == 0 && startsWithObject0(table, subsection, row)) subsection.first = 0;
                if (row.type == XrefRow::InUse) enterPlain(subsection.first + i, row.offset, row.generation);
                if (row.type == XrefRow::Free) freeNumbers.push_back(subsection.first + i);
            }
            doc_.entries.growTo(uint64_t(subsection.first) + subsection.count);
            file_.subsections.push_back(subsection);
        }
        return freeNumbers;
    }

    /// Some writers start the table of a file at 1 although its first row is that of object 0, which is never in use.
    /// Others leave out that row, and may state a Size that is too small by one.
    static bool startsWithObject0(const XrefSection& table, const XrefSubsection& subsection, const XrefRow& row) {
        if (subsection.position != table.subsections[0].position || table.offsetAt(atom::Prev)) return false;
        if (table.subsections.size() == 1 && table.offsetAt(atom::Size) == subsection.count)
            return row.type != XrefRow::InUse || row.offset < leastOffset;
        return subsection.first == 1 && subsection.count > 1 && row.type == XrefRow::Free && row.offset == 0 &&
               row.generation == UINT16_MAX;
    }

    void QabXrefReadStreams(const XrefSection& section, uint32_t offset, bool freeRowsHide) {
        const ObjectId id = section.stream->keyOwner;
        doc_.entries.growTo(std::max(countFrom(get(section.trailer, atom::Size)), id.number + 1));
        const FieldWidths widths = fieldWidthsOf(section.trailer);
        const StreamPtr data = openRows(*section.stream);
        file_.xrefBytes += std::max(getInt(section.trailer, atom::Length).value_or(0), 0);

        // The stream need not list itself.
        const uint32_t position = offset + file_.headerOffset;
        const bool isUnclaimed = !isClaimed(id.number);
        for (const XrefSubsection& subsection : subsectionsOfStream(section.trailer))
            readStreamRows(*data, widths, subsection, freeRowsHide);
        QabObjEntry& entry = doc_.entries.obtain(id.number);
        if (isUnclaimed && !entry.inObjectStream()) {
            claim(id.number);
            entry.placeAt(position, id.generation);
        }
        if (entry.kind == QabObjEntry::Kind::Plain && entry.offset == position) entry.set(QabObjEntry::XrefStream);
    }

    void readStreamRows(Stream& data, const FieldWidths& widths, const XrefSubsection& rows, bool freeRowsHide) {
        for (uint64_t number = rows.first; number < uint64_t(rows.first) + rows.count; ++number) {
            const auto fields = QabXrefStmDecodeEntry(data, widths);
            if (!fields) return;
            require(number < doc_.entries.count(), error::RepairFailed);
            checkTime();
            const auto [type, second, third] = *fields;
            if (type == FreeRow && freeRowsHide) claim(number);
            if (type == PlainRow) enterPlain(number, second, uint16_t(third));
            if (type == CompressedRow) enterCompressed(number, second, third);
        }
    }

    /// Opening a stream takes an object, so it borrows the entry of its number, which may belong to a newer one.
    StreamPtr openRows(QabStreamSource source) {
        const uint32_t number = source.keyOwner.number;
        QabObjEntry& entry = doc_.entries.obtain(number);
        QabObjEntry saved = std::exchange(entry, {.flags = QabObjEntry::Used});
        const ScopeExit restore([&] {
            entry = std::move(saved);
            QabDirectSetParent(doc_, source.dictionary, nullObj);
        });
        replaceBody(doc_, number, source);
        const QabObj stream = referenceTo(doc_, number, 0);
        checkStreamLength(doc_, stream);
        return openText(stream, ExternalData::Ignore);
    }

    void enterPlain(uint32_t number, uint32_t offset, uint16_t generation) {
        noteRevision(number, {offset + file_.headerOffset, false});
        if (claim(number)) newEntry(number).placeAt(offset + file_.headerOffset, generation);
    }

    void enterCompressed(uint32_t number, uint32_t container, uint32_t index) {
        noteRevision(number, {container, true});
        if (!claim(number)) return;
        newEntry(number).placeInObjectStream(container, index);
        file_.hasCompressedEntries = true;
    }

    QabObjEntry& newEntry(uint32_t number) {
        // However well it is compressed, an object takes more than a byte of the file.
        require(++entryCount_ <= file_.length, error::RepairFailed);
        return doc_.entries.obtain(number);
    }

    void noteRevision(uint32_t number, RevisionRecord record) {
        if (number == file_.infoNumber && file_.revisions.size() < RevisionRecord::maxCount)
            file_.revisions.push_back(record);
    }

    bool isClaimed(uint32_t number) const { return number < claimed_.size() && claimed_[number]; }

    /// True for the first row that names an object number.
    bool claim(uint32_t number) {
        if (number == 0 || isClaimed(number)) return false;
        if (number >= claimed_.size()) claimed_.resize(std::max<size_t>(number + 1, 2 * claimed_.size()));
        claimed_[number] = true;
        return true;
    }

    QabDocRec& doc_;
    FileState& file_;
    Sections sections_;
    const KnownSections* known_;
    std::unordered_set<uint32_t> visited_;
    std::vector<bool> claimed_;
    uint64_t sectionBytes_ = 0;
    uint64_t entryCount_ = 0;
};

}  // namespace

void QabTrailerRead(QabDocRec& doc, uint32_t offset, Sections sections, const KnownSections* known) {
    XrefReader(doc, sections, known).readChain(offset);
}

}  // namespace nimbrel
