// The revisions of a file that was saved incrementally.
#include <cstring>

#include "ciphers/md5.h"
#include "objects/read/lexer.h"
#include "objects/read/loader.h"
#include "objects/read/xref.h"

using namespace nimbrel;

static_assert(sizeof(QabRevision) == 40);

namespace {

/// Just behind the first end-of-file marker at or after `start`, and behind a CR or CR LF that follows it.
uint32_t endOfRevision(QUFile file, uint64_t start) {
    constexpr std::string_view marker = "%%EOF";
    const auto found = findInFile(file, start, marker);
    require(found.has_value(), error::NoEofMarker);
    std::array<uint8_t, 2> lineEnd{};
    readFileAt(file, *found + marker.size(), lineEnd);
    return uint32_t(*found + marker.size() + (lineEnd[0] == '\r') + (lineEnd[1] == '\n'));
}

/// The end of each cross-reference section's part of the file, newest first.
std::vector<uint32_t> QabDocListEOFs(QabDocRec& doc) {
    std::vector<uint32_t> ends;
    if (doc.file.repaired || !doc.source) return ends;
    std::unordered_set<uint32_t> visited;
    for (auto offset = QabFindStartxref(doc.reader, QUFileGetEOF(doc.source));
         offset && visited.insert(*offset).second;) {
        const XrefSection section = readXrefSection(doc, doc.source, doc.reader, *offset + doc.file.headerOffset);
        const auto previous = section.offsetAt(atom::Prev);
        const bool isFirstPageStream = section.stream && previous > offset;
        if (!isFirstPageStream) ends.push_back(endOfRevision(doc.source, section.end));
        offset = previous;
    }
    return ends;
}

/// Leaves out the ends that lie inside an older revision, as that of a linearized file's first page does.
std::vector<uint32_t> revisionEnds(QabDoc doc) {
    const DocLock lock(doc->lock);
    const std::vector<uint32_t> listed = QabDocListEOFs(*doc);
    std::vector<uint32_t> ends;
    for (size_t i = 0; i < listed.size(); ++i)
        if (i + 1 == listed.size() || listed[i] > listed[i + 1]) ends.push_back(listed[i]);
    return ends;
}

QabObj readPlainInfo(QabDocRec& doc, uint32_t position, ObjectId info) {
    const CryptContextPtr cipher = QabCryptContextNew(&doc, info, CryptMode::Read);
    doc.reader.seek(position);
    QabLexer lexer(doc.reader);
    return readObjectHeader(lexer) ? QabParseObj(&doc, lexer, {.cipher = cipher.get()}) : nullObj;
}

QabObj readCompressedInfo(QabDocRec& doc, uint32_t streamNumber, ObjectId info) {
    const ObjectStream stream = readObjectStream(doc, streamNumber);
    const auto member = std::ranges::find(stream.members, info.number, &ObjectStream::Member::number);
    return member == stream.members.end() ? nullObj : parseObject(&doc, asText(stream.data).substr(member->offset));
}

/// The Info dictionary as the part of the file from `start` to `end` defines it; null if it does not.
TemporaryObj infoBetween(QabDocRec& doc, uint32_t start, uint32_t end) {
    const DocLock lock(doc.lock);
    const ObjectId info{handle::number(doc.trailer.info), handle::generation(doc.trailer.info)};
    for (const RevisionRecord& record : doc.file.revisions) {
        const QabObjEntry* stream = record.inObjectStream ? doc.entries.findUsed(record.position) : nullptr;
        if (record.inObjectStream && !stream) continue;
        const uint32_t position = stream ? stream->offset : record.position;
        if (position < start || position >= end) continue;
        return TemporaryObj(stream ? readCompressedInfo(doc, record.position, info)
                                   : readPlainInfo(doc, position, info));
    }
    return TemporaryObj();
}

/// A label starts with the digest of the date that it was written with. Any other is left over from a revision
/// before one by a program that knows nothing of labels.
std::optional<std::string_view> labelOf(QabObj info, std::string_view modDate) {
    const auto label = getString(get(info, "RevInfo"_atom), "Label"_atom);
    if (!label || !label->starts_with(asText(MD5Digest(asBytes(modDate))))) return std::nullopt;
    return label->substr(MD5DigestSize);
}

bool reportRevision(QabDoc doc, QabObj info, uint32_t end, QabDocEnumRevisionProc proc, void* clientData) {
    constexpr size_t maxDateLength = 99;
    const auto storedDate = getString(info, atom::ModDate);
    const std::string date(storedDate.value_or("").substr(0, maxDateLength));
    const auto label = storedDate ? labelOf(info, date.c_str()) : std::nullopt;
    const QabRevision revision{sizeof revision,
                               end,
                               label ? label->data() : nullptr,
                               label ? int32_t(label->size()) : 0,
                               storedDate ? date.c_str() : nullptr,
                               clientData};
    return proc(doc, &revision);
}

}  // namespace

QUBool QabDocEnumEOFs(QabDoc doc, QabDocEnumEOFsProc proc, void* clientData) {
    return guarded([&] {
        return doc && proc &&
               std::ranges::all_of(revisionEnds(doc), [&](uint32_t end) { return proc(doc, end, clientData); });
    });
}

QUBool QabDocEnumRevision(QabDoc doc, QabDocEnumRevisionProc proc, void* clientData) {
    return guarded([&] {
        if (!doc || !proc || !isDict(doc->trailer.info)) return false;
        const std::vector<uint32_t> ends = revisionEnds(doc);
        for (size_t i = 0; i < ends.size(); ++i) {
            const TemporaryObj info = infoBetween(*doc, i + 1 < ends.size() ? ends[i + 1] : 0, ends[i]);
            if (!reportRevision(doc, info, ends[i], proc, clientData)) return false;
        }
        return true;
    });
}
