#include "objects/read/loader.h"

#include "objects/characters.h"
#include "objects/marks.h"
#include "objects/peek.h"
#include "objects/read/lexer.h"
#include "objects/read/xref.h"
#include "support/checked.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

constexpr std::string_view endstream = "endstream";
constexpr uint64_t longestLikelyHeader = 1024;

/// The value of an object, or the number of the object that it merely refers to.
struct Definition {
    QabObjBody body;
    uint32_t refersTo = 0;
    /// Faults of syntax have kept the value, or a part of it, from being read.
    bool isDamaged = false;
    /// The keyword stream has ended the value.
    bool isBeforeData = false;
};

bool isObject(QabObj reference, uint32_t number) {
    return handle::isIndirect(reference) && handle::number(reference) == number;
}

/// Whether "0 R" follows an integer.
bool skipReferenceTail(QabLexer& lexer) {
    if (!isDigit(lexer.QabLexSkipWhite()) || !lexer.QabLexScan().whole) return false;
    return lexer.QabLexSkipWhite() == 'R' && lexer.QabLexScan().kind == QabToken::Reference;
}

bool startsValue(const QabToken& token) {
    return token.kind == QabToken::Scalar || token.kind == QabToken::String || token.kind == QabToken::ArrayOpen ||
           token.kind == QabToken::DictOpen;
}

Definition parseValue(QabDocRec& doc, QabLexer& lexer, uint32_t number, const ParseOptions& options) {
    QabToken first = lexer.QabLexScan();
    if (first.endsObject()) return {.isDamaged = lexer.hasRunOver()};
    while (lexer.passesOverDamage() && !first.endsObject() && !startsValue(first)) first = lexer.QabLexScan();
    if (!startsValue(first)) return {.isDamaged = true};
    if (first.whole && skipReferenceTail(lexer)) return {.refersTo = *first.asUnsigned()};
    // The permission bits of the Encrypt dictionary keep all 32 bits also as an object of their own.
    if (first.whole && !isInteger(first.scalar) && isObject(get(doc.trailer.encrypt, atom::P), number))
        return {makeInt(int32_t(*first.whole))};
    Definition definition{QabParseIndirect(&doc, lexer, first, options)};
    definition.isDamaged = first.kind != QabToken::Scalar && kindOf(definition.body) == QabNull;
    return definition;
}

/// Unlike a failure to read, it would be met again the next time.
constexpr bool isSyntaxFault(QUErrorCode code) {
    return code == error::BadDict || code == error::BadHexString || code == error::ObjectTooComplex;
}

std::optional<ObjectId> scanObjectHeader(QabLexer& lexer) {
    constexpr int maxJunkTokens = 2;
    QabToken number = lexer.QabLexScan();
    for (int skipped = 0; !number.whole && skipped < maxJunkTokens; ++skipped) number = lexer.QabLexScan();
    if (!number.whole) return std::nullopt;
    const uint32_t generation = lexer.QabLexScan().asUnsigned().value_or(0);
    if (lexer.QabLexScan().kind != QabToken::Obj) return std::nullopt;
    return ObjectId{*number.asUnsigned(), uint16_t(generation)};
}

/// `start` returns the source at the start of the value. What is damaged is read a second time, as far as it goes.
template <class Start>
Definition readValue(QabDocRec& doc, Start start, uint32_t number, ParseOptions options) {
    options.isLoaded = true;
    for (Damage damage = Damage::Fails;;) {
        Stream& source = start();
        const uint64_t position = source.position();
        QabLexer lexer(source, damage);
        Definition definition;
        const QUErrorCode code = attempt([&] { definition = parseValue(doc, lexer, number, options); });
        doc.file.bytesLoaded += source.position() - position;
        require(!code || isSyntaxFault(code), code);
        definition.isDamaged |= code != 0 || (lexer.passesOverDamage() && lexer.hasRunOver());
        definition.isBeforeData = lexer.isBeforeData();
        if (!definition.isDamaged || lexer.passesOverDamage()) return definition;
        damage = lexer.hasRunOver() ? Damage::InStringsAsWell : Damage::PassedOver;
    }
}

Definition readValueOrStream(QabDocRec& doc, QUFile file, QUFileRangeReader& reader, ObjectId id,
                             const ParseOptions& options) {
    const auto start = [&, offset = reader.offset()]() -> Stream& {
        reader.seek(offset);
        return reader;
    };
    Definition definition = readValue(doc, start, id.number, options);
    if (kindOf(definition.body) != QabDict) return definition;
    QabLexer lexer(reader);
    const auto isNext = [&](char start, QabToken::Kind kind) {
        return lexer.QabLexSkipWhite() == start && lexer.QabLexScan().kind == kind;
    };
    // Some dictionaries have a closer too many.
    while (!definition.isBeforeData && isNext('>', QabToken::DictClose)) {
    }
    if (definition.isBeforeData || isNext('s', QabToken::StreamStart)) {
        const QabObj dictionary = addDirectObject(doc, std::move(definition.body));
        definition.body = QabStreamSource{dictionary, file, uint32_t(reader.offset()), id};
    }
    return definition;
}

std::optional<ObjectId> readHeaderAt(QUFileRangeReader& reader, uint32_t offset, uint32_t number) {
    reader.seek(offset);
    QabLexer lexer(reader);
    const auto id = readObjectHeader(lexer);
    return id && id->number == number ? id : std::nullopt;
}

/// Corrects the offset that a wrong cross-reference row has given the entry.
std::optional<ObjectId> findMisplacedHeader(QabDocRec& doc, uint32_t number, QabObjEntry& entry) {
    const auto position = doc.repairAllowed ? scannedPosition(doc, number) : std::nullopt;
    if (!position) return std::nullopt;
    entry.offset = *position;
    // An update puts the row right.
    entry.set(QabObjEntry::Changed);
    return readHeaderAt(doc.reader, entry.offset, number);
}

Definition readFromFile(QabDocRec& doc, QUFile file, QUFileRangeReader& reader, uint32_t number, QabObjEntry& entry) {
    ParseOptions options{.knownNumbers = KnownNumbers::OfFile,
                         .isSecurityData = isObject(doc.trailer.encrypt, number) || isObject(doc.trailer.id, number),
                         .isTrailer = entry.has(QabObjEntry::XrefStream)};
    auto id = readHeaderAt(reader, entry.offset, number);
    if (!id && file == doc.source) id = findMisplacedHeader(doc, number, entry);
    if (const uint64_t length = reader.offset() - entry.offset; length > longestLikelyHeader)
        doc.file.bytesLoaded += length;
    require(id.has_value(), error::BadObjectLabel);

    CryptContextPtr cipher;
    if (!options.isTrailer && !isObject(doc.trailer.encrypt, number)) {
        // A handler may read objects of its own while it makes the context.
        const uint64_t valueOffset = reader.offset();
        cipher = QabCryptContextNew(&doc, *id, CryptMode::Read);
        reader.seek(valueOffset);
    }
    options.cipher = cipher.get();
    return readValueOrStream(doc, file, reader, *id, options);
}

/// The text of a member, up to the end of its object stream; null when that cannot be read.
std::optional<ByteView> memberText(QabDocRec& doc, QabObjEntry& entry) {
    if (entry.kind == QabObjEntry::Kind::Compressed) {
        const QabObjEntry* container = doc.entries.find(entry.container);
        if (container && container->inObjectStream()) {
            entry.set(QabObjEntry::Used, false);
            return std::nullopt;
        }
        QabObjStmExpand(doc, entry.container);
        if (entry.kind != QabObjEntry::Kind::Expanded) return std::nullopt;
    }
    return ByteView(doc.file.objectStreams.at(entry.container)).subspan(entry.offset);
}

std::optional<Definition> readFromObjectStream(QabDocRec& doc, uint32_t number, QabObjEntry& entry) {
    const std::optional<ByteView> bytes = memberText(doc, entry);
    if (!bytes) return std::nullopt;
    std::optional<MemoryStream> text;
    return readValue(doc, [&]() -> Stream& { return text.emplace(*bytes); }, number,
                     {.knownNumbers = KnownNumbers::OfFile, .isSecurityData = isObject(doc.trailer.id, number)});
}

std::optional<Definition> readDefinition(QabDocRec& doc, uint32_t number) {
    QabObjEntry* entry = doc.entries.find(number);
    if (entry && entry->has(QabObjEntry::RowUnread)) fetchUnreadRow(&doc, number);
    if (!entry || !entry->used() || entry->offset == QabObjEntry::noOffset) return std::nullopt;

    if (entry->inObjectStream()) return readFromObjectStream(doc, number, *entry);
    if (entry->kind == QabObjEntry::Kind::Plain)
        return doc.source ? std::optional(readFromFile(doc, doc.source, doc.reader, number, *entry)) : std::nullopt;

    QUFileRangeReader reader(QabDocRec::readerBlockSize);
    reader.setSource(doc.sideFile.get(), 0, QUFileRangeReader::ToEndOfFile);
    return readFromFile(doc, doc.sideFile.get(), reader, number, *entry);
}

/// Follows objects whose whole value is a reference. One that leads nowhere, or in a circle, is null.
std::optional<Definition> followedDefinition(QabDocRec& doc, uint32_t number) {
    auto definition = readDefinition(doc, number);
    if (!definition) return std::nullopt;
    for (int steps = 0; definition && definition->refersTo != 0 && steps < limit::loadDepth; ++steps)
        definition = readDefinition(doc, definition->refersTo);
    return definition ? std::move(definition) : Definition();
}

/// Whether endstream stands at `offset`, or up to four bytes behind it.
bool endstreamIsNear(QabDocRec& doc, QUFile file, uint64_t offset) {
    std::array<uint8_t, endstream.size() + 4> window{};
    if (file == doc.source) {
        doc.reader.seek(offset);
        doc.reader.read(window);
    } else {
        readFileAt(file, offset, window);
    }
    return asText(window).find(endstream) != std::string_view::npos;
}

void storeMeasuredLength(QabDocRec& doc, QabObj stream, const QabStreamSource& source) {
    const bool inSource = source.file == doc.source;
    if (inSource && source.position >= doc.file.noEndstreamFrom) return;
    if (const auto measured = QabStreamFindEndstream(source.file, source.position)) {
        doc.file.bytesLoaded += *measured;
        // What is being read from the stream on this thread or another need not be read again.
        const KeepLastChange sameData(stream);
        QabDictPut(stream, atom::Length, makeInt(int32_t(*measured)));
    } else if (inSource) {
        doc.file.noEndstreamFrom = source.position;
    }
}

/// Objects do not overlap, so loading them all and reading their streams passes over the file about twice. Those of a
/// hostile file may each run on to its end, and a save would write all that for each of them.
bool hasReadTooMuch(const FileState& file) {
    constexpr uint64_t passes = 4;
    const uint64_t bound = passes * (file.length + file.objectStreamDecodedBytes) + limit::rereadBytes;
    return file.bytesLoaded > bound && file.bytesLoaded > limit::scaled(bound);
}

}  // namespace

std::optional<ObjectId> readObjectHeader(QabLexer& lexer) {
    // Behind a wrong offset there may not even be tokens.
    std::optional<ObjectId> id;
    const QUErrorCode code = attempt([&] { id = scanObjectHeader(lexer); });
    require(!code || isSyntaxFault(code), code);
    return id;
}

QabObjBody readObjectValue(QabDocRec& doc, QUFile file, QUFileRangeReader& reader, ObjectId id,
                           const ParseOptions& options) {
    return readValueOrStream(doc, file, reader, id, options).body;
}

void checkStreamLength(QabDocRec& doc, QabObj stream) {
    const QabStreamSource source = QabStreamGetSource(stream);
    const QabObj declared = get(stream, atom::Length);
    const int32_t length = isInteger(declared) ? *asInt(declared) : -1;
    const uint64_t end = uint64_t(source.position) + length;
    if (length < 0 || !endstreamIsNear(doc, source.file, end)) {
        const KeepDirtyState stayClean(&doc);
        storeMeasuredLength(doc, stream, source);
    } else if (doc.file.repaired && !QabFileMatchKeywordAt(source.file, end, endstream)) {
        storeMeasuredLength(doc, stream, source);
    }
    if (source.file != doc.source || source.position >= doc.file.length) return;
    const int64_t settled = std::max(getInt(stream, atom::Length).value_or(0), 0);
    doc.file.bytesLoaded += std::min<uint64_t>(settled, doc.file.length - source.position);
}

bool isDictUnloaded(QabObj object) {
    const QabDoc doc = handle::isIndirect(object) ? documentOf(object) : nullptr;
    if (!doc) return isDict(object);
    return waitingUnlocked([&] {
        const DocLock lock(doc->lock);
        QabObjEntry* entry = entryOf(*doc, object);
        if (!entry || entry->body || !entry->inObjectStream()) return isDict(object);
        const ReadingForDocument belongsToIt(*doc);
        std::optional<ByteView> bytes;
        attempt([&] { bytes = memberText(*doc, *entry); });
        if (!bytes) return false;
        MemoryStream text(*bytes);
        const QabToken first = QabLexer(text).QabLexScan();
        return first.kind == QabToken::DictOpen || (first.whole && isDict(object));
    });
}

void QabLoadIndirect(QabDocRec& doc, uint32_t number) {
    const ReadingForDocument belongsToIt(doc);
    QabObjEntry& entry = doc.entries.obtain(number);
    if (entry.body || entry.has(QabObjEntry::Loading)) return;
    require(!hasReadTooMuch(doc.file), error::TooComplex);
    const DepthGuard depth(doc.loadDepth, limit::loadDepth, error::ObjectTooComplex);
    entry.set(QabObjEntry::Loading);
    const ScopeExit done([&] { entry.set(QabObjEntry::Loading, false); });

    const uint32_t lostBefore = doc.file.lostReferences;
    auto definition = followedDefinition(doc, number);
    requireArrived();
    if (!definition) return;
    replaceBody(doc, number, std::move(definition->body));
    entry.set(QabObjEntry::Unreadable, definition->isDamaged);
    // New objects may take the numbers that the file lacks. So that its old text does not come to refer to them, an
    // update writes the object again.
    if (doc.file.lostReferences != lostBefore) entry.set(QabObjEntry::Changed);
    if (kindOf(*entry.body) != QabStream) return;
    ScopeExit unload([&] { dropBody(entry); });
    checkStreamLength(doc, referenceTo(doc, number, entry.generation));
    requireArrived();
    unload.dismiss();
}

}  // namespace nimbrel
