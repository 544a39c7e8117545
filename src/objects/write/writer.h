// Writes PDF syntax: objects, cross-reference tables and trailers. Lines end in a carriage return.
#pragma once

#include "objects/crypt.h"
#include "objects/marks.h"

#include <functional>
#include <string>

namespace nimbrel {

/// A stream that has been written, as it stands in the output.
struct WrittenStream {
    QabObj stream;
    /// Null for the file that the save makes.
    QUFile file;
    /// Of the data.
    uint32_t position;
    /// What describes them there, unless that is the stream's own dictionary.
    TemporaryObj dictionary;
};

/// Buffered output that counts its position. What is not flushed is lost.
class OutputSink {
public:
    /// Collects everything in memory, for `buffered`.
    OutputSink() = default;

    /// Writes into `file` from `position` on, wherever others move the file in between.
    explicit OutputSink(QUFile file, uint32_t position = 0) : file_(file), flushed_(position) {}

    /// The file position of the next byte.
    uint32_t position() const { return static_cast<uint32_t>(flushed_ + buffer_.size()); }

    void write(std::string_view text) {
        buffer_.append(text);
        if (buffer_.size() >= flushSize) flush();
    }

    void write(std::span<const uint8_t> bytes) { write({reinterpret_cast<const char*>(bytes.data()), bytes.size()}); }

    /// Throws "A file write error has occurred" after a short write.
    void flush();

    std::string_view buffered() const { return buffer_; }

    /// The length of the file that this output will be appended to, if it is written apart from it.
    uint32_t base = 0;

    /// Takes note of every stream that is written, for a document that goes on from the file.
    std::vector<WrittenStream>* streams = nullptr;

    /// Is told the position (`base` included) and length of each object written whose save mark is set.
    std::function<void(QabObj object, uint32_t position, uint32_t length)> objectWritten;

private:
    static constexpr size_t flushSize = 64 * 1024;

    QUFile file_ = nullptr;
    uint64_t flushed_ = 0;
    std::string buffer_;
};

/// Writes by the rules of printf and returns the position before. Not for reals, which follow the locale.
[[gnu::format(printf, 2, 3)]] uint32_t QabDocWriteFormat(OutputSink& out, const char* format, ...);

/// Copies what is left of `data` through a selected cipher, or as it is if that is null.
void writeStreamData(OutputSink& out, Stream& data, QabCryptContext* cipher);

struct WriteOptions {
    /// Which key encrypts strings and streams. Without one they are written in the clear, as the Encrypt
    /// dictionary, the trailer and the members of object streams must be.
    std::optional<CryptMode> encryption = {};
    /// Off, a stream is written as its dictionary alone, as autosave records are.
    bool withStreamData = true;
    /// Adds StmRep to a stream, by which autosave tells that the data are new.
    bool markDataReplaced = false;
};

/// Writes the definition of an indirect object, from its header to endobj, and returns its position.
uint32_t QabWriteObject(OutputSink& out, QabObj object, const WriteOptions& options = {});

/// Writes the definition as object `newNumber` of generation 0 and returns its position. `numberMap`
/// gives the new number of each old one; a reference that it maps to 0 becomes null.
uint32_t QabWriteObjectRenumbered(OutputSink& out, QabObj object, uint32_t newNumber,
                                  std::span<const uint32_t> numberMap, const WriteOptions& options = {});

/// Writes the bare value of a direct or indirect object in the clear: a trailer, or a member of an object
/// stream. References are renumbered if a map is given.
void writeObjectValue(OutputSink& out, QabObj object, std::span<const uint32_t> numberMap = {});

/// The text of a name without its slash.
std::string QabNameEscape(QUAtom name);

/// The shortest text that reads back as the same float. PDF has no exponents.
std::string formatReal(float value);

/// A direct integer that is written unsigned.
QabObj QabNewOffsetInteger(uint32_t offset);

/// Lists the embedded files, which the next save encrypts with the EFF crypt filter.
void QabDocSetSaveObjList(QabDoc doc, std::span<const QabObj> objects);
bool QabDocInSaveObjList(QabDoc doc, QabObj object);

struct QabObjEntry;

/// Whether the document's file lacks the object as it is now.
bool isUnsaved(const QabObjEntry& entry);

/// Whether an object has changed since the last autosave.
bool QabDocHasChanges(QabDoc doc);

// Cross-reference tables. `offsets` holds the position in the output of each object number, and each
// function returns the position of its xref keyword there.

constexpr uint32_t notWritten = UINT32_MAX;

/// The numbers below `count` that the cross-references of a whole file list, as half-open ranges: all but long runs of
/// free ones. A file of one object may give that any number.
std::vector<std::pair<uint32_t, uint32_t>> listedNumbers(uint32_t count,
                                                         const std::function<bool(uint32_t number)>& isFree);

struct XrefOptions {
    /// Off, a full table ends after its trailer.
    bool withStartxref = true;
    /// Numbers that a full table shows as free because only the stream of a hybrid file lists them.
    const std::vector<bool>* excluded = nullptr;
};

/// Writes a table of all numbers, in which those that were not written are free.
uint32_t QabWriteXrefFull(OutputSink& out, QabDoc doc, std::span<const uint32_t> offsets, QabObj trailer,
                          const XrefOptions& options = {});

/// Writes the table of an update: the objects that were written or destroyed. Its offsets have the
/// output's base added and the file's header offset taken off.
uint32_t QabWriteXrefIncr(OutputSink& out, QabDoc doc, std::span<const uint32_t> offsets, QabObj trailer);

/// Writes the table of one append to an autosave file; `previous` is that of the append before, or 0.
uint32_t QabWriteXrefAutosave(OutputSink& out, QabDoc doc, std::span<const uint32_t> offsets, uint32_t previous);

}  // namespace nimbrel
