// Expands object streams. Their decoded data stay in memory: a file would hold them unencrypted.
#include <nimbrel/notifications.h>

#include "objects/characters.h"
#include "objects/read/loader.h"
#include "objects/streams/stream_open.h"
#include "support/error.h"
#include "support/files/bounded_read.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

constexpr PdfVersion firstVersionWithObjectStreams{1, 5};
constexpr int32_t warningCryptOnObjectStream = 2;

/// The first `count` runs of digits; any other ASCII byte separates them.
std::vector<uint32_t> readHeaderNumbers(ByteView header, size_t count) {
    std::vector<uint32_t> numbers;
    bool inNumber = false;
    for (const uint8_t byte : header) {
        if (!isDigit(byte)) {
            if (numbers.size() == count) break;
            require(byte < 0x80, error::Internal);
        } else if (inNumber) {
            numbers.back() = uint32_t(std::min<uint64_t>(numbers.back() * uint64_t(10) + (byte - '0'), UINT32_MAX));
        } else {
            numbers.push_back(byte - '0');
        }
        inNumber = isDigit(byte);
    }
    return numbers;
}

bool hasCryptFilter(QabObj stream) {
    return std::ranges::any_of(listOf(get(stream, atom::Filter)),
                               [](QabObj name) { return isName(name, atom::Crypt); });
}

}  // namespace

ObjectStream readObjectStream(QabDocRec& doc, uint32_t number) {
    const QabObj stream = QabDocGetObjByID(&doc, number);
    const int32_t count = getInt(stream, atom::N).value_or(0);
    const int32_t first = getInt(stream, atom::First).value_or(-1);
    require(count > 0 && first >= 0, error::BadObject);
    if (hasCryptFilter(stream)) {
        Notify_PDDocStreamWarning(doc.owner, warningCryptOnObjectStream, nullptr);
        fail(error::BadObject);
    }

    require(!doc.file.hasTakenTooMuchMemory(), error::OutOfMemory);
    ObjectStream decoded{.data = readWithin(*openText(stream, ExternalData::Ignore), limit::objectStreamBytes)};
    doc.file.takeMemory(decoded.data.size());
    require(size_t(first) <= decoded.data.size(), error::Internal);
    const std::vector<uint32_t> numbers = readHeaderNumbers(ByteView(decoded.data).first(first), 2 * size_t(count));
    const auto textLength = uint32_t(decoded.data.size() - first);
    for (size_t i = 0; i + 1 < numbers.size(); i += 2)
        decoded.members.push_back({numbers[i], first + std::min(numbers[i + 1], textLength)});
    return decoded;
}

void QabObjStmExpand(QabDocRec& doc, uint32_t number) {
    FileState& file = doc.file;
    if (file.objectStreams.contains(number)) return;
    if (!file.hybrid) doc.version = std::max(doc.version, firstVersionWithObjectStreams);
    file.hasObjectStreams = true;

    // A broken stream is not decoded again for each of its members. But while another load is waiting, the
    // failure may only be that the stream's Length lies inside itself, which that load is about to mend.
    // And a call that goes on without a part of the file also fails to read what is sound.
    ObjectStream decoded;
    if (const QUErrorCode failure = attempt([&] { decoded = readObjectStream(doc, number); })) {
        if (doc.loadDepth == 1 && !hasLost() && !isBound(failure)) file.objectStreams[number];
        fail(failure);
    }

    const auto [stored, isNew] = file.objectStreams.try_emplace(number, std::move(decoded.data));
    if (!isNew) return;
    stored->second.shrink_to_fit();
    const QabObj stream = QabDocGetObjByID(&doc, number);
    file.objectStreamDecodedBytes += stored->second.size() - getInt(stream, atom::First).value_or(0);
    for (const auto [memberNumber, offset] : decoded.members) {
        QabObjEntry* entry = doc.entries.find(memberNumber);
        if (!entry || entry->kind != QabObjEntry::Kind::Compressed || entry->container != number) continue;
        if (offset == stored->second.size()) {
            entry->set(QabObjEntry::Unreadable);
            continue;
        }
        entry->kind = QabObjEntry::Kind::Expanded;
        entry->offset = offset;
    }
}

}  // namespace nimbrel
