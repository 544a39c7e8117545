// Writes objects and object streams, and remembers where each went.
#pragma once

#include "objects/marks.h"
#include "objects/write/writer.h"

namespace nimbrel {

constexpr size_t objectsPerStream = 100;  // given

/// Where an object stands in the output.
struct Placement {
    /// The bytes of a plain object.
    uint32_t start = notWritten;
    uint32_t end = 0;
    /// The object stream that holds any other, and its place there.
    uint32_t container = 0;
    uint16_t index = 0;
    uint16_t generation = 0;

    bool isPlain() const { return start != notWritten; }
    bool isPacked() const { return container != 0; }
};

/// By object number of the output.
using Placements = std::vector<Placement>;

/// A stream that belongs to the file rather than to the document: an object, cross-reference or hint stream.
struct FileStream {
    /// Names FlateDecode; Length is filled in.
    TemporaryObj dictionary;
    /// Not compressed yet.
    Bytes data;
};

class BodyWriter {
public:
    /// The output has the object numbers below `count`. `numberMap` gives the new number of each object, unless they
    /// keep their own.
    BodyWriter(QabDoc objects, OutputSink& out, uint32_t count, std::optional<CryptMode> encryption,
               std::span<const uint32_t> numberMap = {});

    void writePlain(QabObj object) { write(object, encryption_); }
    void writeInTheClear(QabObj object) { write(object, std::nullopt); }

    /// Packs objects into as many object streams as they need, which take consecutive numbers.
    void writeObjectStreams(std::span<const QabObj> members, uint32_t firstNumber);

    /// Writes into any output, and records nothing. A cross-reference stream is never encrypted.
    void writeFileStream(OutputSink& out, uint32_t number, const FileStream& stream) const;

    Placements& placements() { return placements_; }
    const Placements& placements() const { return placements_; }
    /// The position of each plain object, as the writers of tables take them.
    std::vector<uint32_t> offsets() const;

private:
    uint32_t numberOf(QabObj object) const;
    void write(QabObj object, std::optional<CryptMode> encryption);
    FileStream QDObjStmBuild(std::span<const QabObj> members, uint32_t number);

    QabDoc objects_;
    OutputSink& out_;
    std::optional<CryptMode> encryption_;
    std::span<const uint32_t> numberMap_;
    Placements placements_;
};

constexpr uint32_t objectStreamsFor(size_t members) {
    return uint32_t((members + objectsPerStream - 1) / objectsPerStream);
}

}  // namespace nimbrel
