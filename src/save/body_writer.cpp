/*
 * Writes objects to the output, either plainly or packed into compressed object streams, and notes
 * in a table by output number where each one went. Plain objects go through write. Packed ones are
 * gathered in batches, built into a stream in memory, then compressed, encrypted if need be and
 * written as one object. If a number map is given, objects and the references in them take the new
 * numbers.
 */
#include "save/body_writer.h"

#include "filters/flate.h"
#include "objects/access.h"
#include "objects/document_record.h"

namespace nimbrel {
namespace {

/// Higher levels take several times as long on object streams and save next to nothing.
constexpr int32_t fileStreamFlateLevel = 4;

Bytes deflated(ByteView data) {
    Bytes result;
    QUFlateEncoder encoder(appendingTo(result), fileStreamFlateLevel);
    encoder.write(data);
    // Closing flushes what the encoder still holds, so it must come before the result is returned.
    encoder.close();
    return result;
}

Bytes encrypted(ByteView data, QabCryptContext& cipher) {
    cipher.setLength(uint32_t(data.size()));
    OutputSink out;
    MemoryStream source(data);
    writeStreamData(out, source, &cipher);
    const ByteView bytes = asBytes(out.buffered());
    return {bytes.begin(), bytes.end()};
}

}  // namespace

BodyWriter::BodyWriter(QabDoc objects, OutputSink& out, uint32_t count, std::optional<CryptMode> encryption,
                       std::span<const uint32_t> numberMap)
    : objects_(objects), out_(out), encryption_(encryption), numberMap_(numberMap), placements_(count) {
    // The streams of the file take new numbers, which no object may get that a host makes meanwhile.
    if (numberMap.empty()) objects->entries.growTo(count);
}

// The map is indexed by the old object number. An empty map means that objects keep their numbers.
uint32_t BodyWriter::numberOf(QabObj object) const {
    return numberMap_.empty() ? handle::number(object) : numberMap_[handle::number(object)];
}

void BodyWriter::write(QabObj object, std::optional<CryptMode> encryption) {
    const uint32_t number = numberOf(object);
    // The table has a fixed size, so a number at or beyond the `count` given to the constructor
    // throws here before anything is written.
    Placement& placement = placements_.at(number);
    if (numberMap_.empty()) {
        placement.start = QabWriteObject(out_, object, {encryption});
        // Only objects that keep their number keep their generation. Renumbered ones stay at the
        // default of 0.
        placement.generation = handle::generation(object);
    } else {
        placement.start = QabWriteObjectRenumbered(out_, object, number, numberMap_, {encryption});
    }
    placement.end = out_.position();
}

// 250 members become three streams of 100, 100 and 50, numbered from `firstNumber` on. The caller
// must have left that many numbers free, as objectStreamsFor counts them.
void BodyWriter::writeObjectStreams(std::span<const QabObj> members, uint32_t firstNumber) {
    for (uint32_t number = firstNumber; !members.empty(); ++number) {
        const auto batch = members.first(std::min(members.size(), objectsPerStream));
        members = members.subspan(batch.size());
        const uint32_t start = out_.position();
        writeFileStream(out_, number, QDObjStmBuild(batch, number));
        placements_.at(number) = {start, out_.position()};
    }
}

/// The members are put together in memory: in an encrypted document they are its clear text.
FileStream BodyWriter::QDObjStmBuild(std::span<const QabObj> members, uint32_t number) {
    // The header lists a number and an offset for each member, the offset counted from the end of
    // the header. Members 12 and 15, the first taking 20 bytes, give "12 0 15 20 " and a First of
    // 11.
    std::string header;
    OutputSink texts;
    for (uint16_t index = 0; const QabObj member : members) {
        header.append(std::to_string(numberOf(member))).append(" ");
        header.append(std::to_string(texts.position())).append(" ");
        writeObjectValue(texts, member, numberMap_);
        // `start` stays notWritten, so the member counts as packed and not as plain.
        placements_.at(numberOf(member)) = {.container = number, .index = index++};
    }

    FileStream stream{TemporaryObj(makeDict(objects_, {{atom::Filter, makeName(atom::FlateDecode)},
                                                       {atom::Type, makeName(atom::ObjStm)},
                                                       {atom::First, makeInt(int32_t(header.size()))},
                                                       {atom::N, makeInt(int32_t(members.size()))}})),
                      Bytes(header.begin(), header.end())};
    const ByteView bytes = asBytes(texts.buffered());
    stream.data.insert(stream.data.end(), bytes.begin(), bytes.end());
    return stream;
}

// Compression comes before encryption, because encrypted bytes hardly shrink. Length is put in the
// dictionary only after both, when the final size is known.
void BodyWriter::writeFileStream(OutputSink& out, uint32_t number, const FileStream& stream) const {
    Bytes data = deflated(stream.data);
    if (encryption_ && getName(stream.dictionary, atom::Type) != atom::XRef) {
        if (const auto cipher = selectedCipher(objects_, {number}, *encryption_, CryptTarget::Stream))
            data = encrypted(data, *cipher);
    }
    QabDictPut(stream.dictionary, atom::Length, QabNewOffsetInteger(uint32_t(data.size())));

    // The generation is always 0, which agrees with the placement that writeObjectStreams records.
    QabDocWriteFormat(out, "%u 0 obj\r", number);
    writeObjectValue(out, stream.dictionary, numberMap_);
    out.write("stream\r\n");
    out.write(data);
    out.write("\r\nendstream\rendobj\r");
}

// Objects that are packed or were not written show up as notWritten.
std::vector<uint32_t> BodyWriter::offsets() const {
    std::vector<uint32_t> offsets(placements_.size());
    std::ranges::transform(placements_, offsets.begin(), &Placement::start);
    return offsets;
}

}  // namespace nimbrel
