// Rebuilds the cross-reference data of a damaged file from the object headers and trailers in it.
#include <charconv>
#include <ranges>

#include "objects/characters.h"
#include "objects/read/lexer.h"
#include "objects/read/loader.h"
#include "objects/read/xref.h"

namespace nimbrel {
namespace {

// A file beyond these is not a damaged PDF file but something else that holds pieces of one.
constexpr uint32_t maxObjectNumber = 16'777'000;  // given
constexpr int maxUnclosedObjects = 16;
constexpr uint32_t maxDefinitionsOfOneNumber = 32;

struct FoundObject {
    uint32_t position = 0;
    uint16_t generation = 0;
    uint32_t definitions = 0;
    bool isObjectStream = false;
};

struct Findings {
    /// The last definition of each number.
    std::unordered_map<uint32_t, FoundObject> objects;
    /// The position behind each keyword trailer.
    std::vector<uint64_t> trailers;
    bool isOfPdfFile = true;
};

/// Looks at each word of the file, stream data included, since no Length can be trusted.
class Scanner {
public:
    Findings scan(QUFile file) {
        constexpr size_t blockSize = 64 * 1024;
        QUFileRangeReader reader(blockSize);
        reader.setSource(file, 0, QUFileRangeReader::ToEndOfFile);
        for (ByteView block = reader.peek(); !block.empty(); block = reader.peek()) {
            uint64_t position = reader.offset();
            for (const uint8_t byte : block) feed(byte, position++);
            reader.consume(block.size());
        }
        feed(' ', reader.offset());
        found_.isOfPdfFile &= unclosedObjects_ <= maxUnclosedObjects;
        return std::move(found_);
    }

private:
    struct Number {
        uint64_t value = 0;
        uint64_t position = 0;
    };

    void feed(uint8_t byte, uint64_t position) {
        if (isRegular(byte)) {
            if (wordLength_ < word_.size()) word_[wordLength_] = char(byte);
            ++wordLength_;
            return;
        }
        if (wordLength_ > word_.size())
            numbersInRow_ = 0;
        else if (wordLength_ > 0)
            onWord({word_.data(), wordLength_}, position);
        if (isDelimiter(byte)) numbersInRow_ = 0;
        wordIsName_ = byte == '/';
        wordLength_ = 0;
    }

    void onWord(std::string_view word, uint64_t end) {
        if (wordIsName_) {
            if (word == "ObjStm" && current_) current_->isObjectStream = true;
            return;
        }
        // Writers that leave out a line end run these keywords into their neighbours.
        if (const size_t keyword = word.find("endobj"); keyword != word.npos) {
            --unclosedObjects_;
            numbersInRow_ = 0;
            word.remove_prefix(keyword + std::string_view("endobj").size());
        }
        if (word.starts_with("EOF")) word.remove_prefix(std::string_view("EOF").size());

        if (!word.empty() && std::ranges::all_of(word, isDigit)) return onNumber(word, end - word.size());
        if (numbersInRow_ >= 2 && word.starts_with("obj") && (word.size() == 3 || !isAsciiLetter(word[3]))) onHeader();
        if (word == "trailer") found_.trailers.push_back(end);
        numbersInRow_ = 0;
    }

    void onNumber(std::string_view digits, uint64_t position) {
        number_ = std::exchange(generation_, {UINT64_MAX, position});
        std::from_chars(digits.begin(), digits.end(), generation_.value);
        ++numbersInRow_;
    }

    void onHeader() {
        current_ = nullptr;
        found_.isOfPdfFile &= number_.value <= maxObjectNumber;
        if (number_.value > maxObjectNumber) return;
        ++unclosedObjects_;
        current_ = &found_.objects[uint32_t(number_.value)];
        *current_ = {uint32_t(number_.position), uint16_t(generation_.value), current_->definitions + 1};
        found_.isOfPdfFile &= current_->definitions <= maxDefinitionsOfOneNumber;
    }

    Findings found_;
    FoundObject* current_ = nullptr;
    int64_t unclosedObjects_ = 0;

    /// Longer words mean nothing here.
    std::array<char, 32> word_;
    size_t wordLength_ = 0;
    bool wordIsName_ = false;

    /// The last two numbers.
    Number number_, generation_;
    size_t numbersInRow_ = 0;
};

void enterObjects(QabDocRec& doc, const Findings& found) {
    auto& objectStreams = doc.file.unlistedObjectStreams;
    for (const auto& [number, object] : found.objects) {
        if (number == 0) continue;
        doc.entries.obtain(number).placeAt(object.position, object.generation);
        if (object.isObjectStream) objectStreams.push_back({number, object.position});
    }
    std::ranges::sort(objectStreams, {}, &ScannedObjectStream::position);
    doc.file.objectCount = doc.entries.count();
}

/// The trailers that can be read, the last one in the file first.
std::vector<TemporaryObj> readTrailers(QabDocRec& doc, const Findings& found) {
    // Each of them could otherwise open a string that runs to the end of the file.
    constexpr size_t maxTrailers = 1024;
    constexpr size_t maxTrailerBytes = 128 * 1024;
    std::vector<TemporaryObj> trailers;
    for (const uint64_t position : found.trailers | std::views::reverse | std::views::take(maxTrailers)) {
        attempt([&] {
            doc.reader.seek(position);
            const StreamPtr text = openLimited(borrow(doc.reader), maxTrailerBytes);
            QabLexer lexer(*text, Damage::PassedOver);
            if (lexer.QabLexSkipWhite() != '<') return;
            TemporaryObj trailer(QabParseObj(&doc, lexer, {.knownNumbers = KnownNumbers::Any, .isTrailer = true}));
            if (isDict(trailer)) trailers.push_back(std::move(trailer));
        });
    }
    return trailers;
}

/// The value of `key` in the first trailer where it is `acceptable`.
template <class Test>
QabObj choose(const std::vector<TemporaryObj>& trailers, QUAtom key, Test acceptable) {
    for (const QabObj trailer : trailers)
        if (const QabObj value = get(trailer, key); value.bits != 0 && acceptable(value))
            return detachFromTrailer(trailer, key);
    return nullObj;
}

void chooseTrailerObjects(QabDocRec& doc, const std::vector<TemporaryObj>& trailers) {
    Trailer& chosen = doc.trailer;
    chosen.id = choose(trailers, atom::ID, QabObjIsValid);
    chosen.encrypt = choose(trailers, atom::Encrypt, QabObjIsValid);
    // Without the key, the catalog can neither be checked nor found inside an object stream.
    if (chosen.encrypt.bits == 0) {
        listScannedObjectStreams(doc);
        chosen.root = choose(trailers, atom::Root, [](QabObj root) { return has(root, atom::Pages); });
        chosen.info = choose(trailers, atom::Info, isDict);
    }
    const auto mayExist = [&](QabObj object) {
        return QabObjIsValid(object) || !doc.file.unlistedObjectStreams.empty();
    };
    if (chosen.root.bits == 0) chosen.root = choose(trailers, atom::Root, mayExist);
    if (chosen.info.bits == 0) chosen.info = choose(trailers, atom::Info, mayExist);
}

/// Enters the members of one object stream, but for those that the file defines again behind it.
void listMembers(QabDocRec& doc, const ScannedObjectStream& stream) {
    if (getName(QabDocGetObjByID(&doc, stream.number), atom::Type) != atom::ObjStm) return;
    const bool mayGrow = doc.entries.count() == doc.file.objectCount;
    uint32_t index = 0;
    const ObjectStream decoded = readObjectStream(doc, stream.number);
    for (const auto& member : decoded.members) {
        const uint32_t memberIndex = index++;
        if (member.offset == decoded.data.size()) continue;
        if (member.number == 0 || member.number > (mayGrow ? maxObjectNumber : doc.file.objectCount - 1)) continue;
        QabObjEntry& entry = doc.entries.obtain(member.number);
        if (entry.used() && !entry.inObjectStream() && entry.offset >= stream.position) continue;
        dropBody(entry);
        entry.placeInObjectStream(stream.number, memberIndex);
    }
    if (mayGrow) doc.file.objectCount = doc.entries.count();
}

bool isMisplaced(QabDocRec& doc, uint32_t number, const QabObjEntry& entry) {
    const auto position = entry.kind == QabObjEntry::Kind::Plain ? scannedPosition(doc, number) : std::nullopt;
    return position && position != entry.offset;
}

/// Whether the file has the object, but not as a value, or elsewhere than its row says.
bool isOutOfReach(QabDocRec& doc, uint32_t number, const QabObjEntry& entry) {
    // Who opens a file for repair takes damaged objects as far as they can be read.
    if (entry.body) return entry.has(QabObjEntry::Unreadable) && !doc.repairAllowed;
    if (entry.has(QabObjEntry::Unreadable)) return true;
    if (entry.inObjectStream()) {
        // A stream that was decoded, and lacks the object, makes it null.
        const auto decoded = doc.file.objectStreams.find(entry.container);
        const bool isBroken = decoded == doc.file.objectStreams.end() || decoded->second.empty();
        return isBroken && doc.entries.findUsed(entry.container);
    }
    return isMisplaced(doc, number, entry);
}

}  // namespace

void listScannedObjectStreams(QabDocRec& doc) {
    for (const ScannedObjectStream& stream : std::exchange(doc.file.unlistedObjectStreams, {}))
        attempt([&] { listMembers(doc, stream); });
}

std::optional<uint32_t> scannedPosition(QabDocRec& doc, uint32_t number) {
    auto& positions = doc.file.scannedPositions;
    if (!positions) {
        const Findings found = Scanner().scan(doc.source);
        std::unordered_map<uint32_t, uint32_t> all;
        for (const auto& [each, object] : found.objects) all.emplace(each, object.position);
        positions = std::move(all);
    }
    const auto position = positions->find(number);
    return position == positions->end() ? std::nullopt : std::optional(position->second);
}

bool isOutOfReach(QabDocRec& doc, QabObj object) {
    const QabObjEntry* entry = entryOf(doc, object);
    return entry && isOutOfReach(doc, handle::number(object), *entry);
}

bool isFoundByRepair(QabDocRec& doc, QabObj object) {
    const DocLock lock(doc.lock);
    const QabObjEntry* entry = entryOf(doc, object);
    if (!entry || entry->body) return false;
    if (!entry->inObjectStream()) return isMisplaced(doc, handle::number(object), *entry);
    const QabObjEntry* container = doc.entries.findUsed(entry->container);
    return container && !container->body && isMisplaced(doc, entry->container, *container);
}

std::vector<uint32_t> objectsOutOfReach(QabDocRec& doc) {
    std::vector<uint32_t> numbers;
    // What a repair has not found is lost already.
    if (doc.file.repaired || !doc.source) return numbers;
    doc.entries.forEachUsed([&](uint32_t number, const QabObjEntry& entry) {
        if (isOutOfReach(doc, number, entry)) numbers.push_back(number);
    });
    return numbers;
}

void QabXrefRepairScan(QabDocRec& doc) {
    const Findings found = Scanner().scan(doc.source);
    require(found.isOfPdfFile && !found.objects.empty() && !found.trailers.empty(), error::RepairFailed);
    forgetObjects(doc);
    doc.file.repaired = true;
    enterObjects(doc, found);
    chooseTrailerObjects(doc, readTrailers(doc, found));
}

}  // namespace nimbrel
