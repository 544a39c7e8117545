// Writes objects.
#include "objects/write/writer.h"

#include <charconv>
#include <utility>

#include "objects/document_record.h"
#include "objects/write/prepared_stream.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

std::string hexForm(std::string_view bytes) {
    constexpr size_t longestInLowerCase = 256;  // given
    const char* digits = bytes.size() <= longestInLowerCase ? "0123456789abcdef" : "0123456789ABCDEF";
    std::string text = "<";
    // The unsigned type matters, as a negative char would give an index outside the digits when
    // shifted. The byte 0x4A becomes "4a" in a short string.
    for (const uint8_t byte : bytes) {
        text += digits[byte >> 4];
        text += digits[byte & 0xF];
    }
    return text += '>';
}

std::string literalForm(std::string_view bytes) {
    std::string text = "(";
    for (const char byte : bytes) {
        switch (byte) {
            // A raw carriage return would be read back as a line feed, so it has to be escaped.
            // Parentheses are escaped even where they balance, which makes counting them
            // unnecessary. Bytes that have no case here go out unchanged, including those above
            // 0x7F.
            case '\b': text += "\\b"; break;
            case '\t': text += "\\t"; break;
            case '\n': text += "\\n"; break;
            case '\f': text += "\\f"; break;
            case '\r': text += "\\r"; break;
            case '(':
            case ')':
            case '\\': text += '\\'; [[fallthrough]];
            default: text += byte;
        }
    }
    return text += ')';
}

/// Writes one object with all that it holds directly. Only what starts with a regular character is set off
/// by a space.
class ObjectWriter {
public:
    ObjectWriter(OutputSink& out, std::span<const uint32_t> numberMap, const WriteOptions& options)
        : out_(out), numberMap_(numberMap), options_(options) {}

    uint32_t writeDefinition(QabObj object, ObjectId id) {
        const LockedBody locked(object);
        const uint32_t start = out_.position();
        // The cipher is made for the number that the object has in the output, because PDF can
        // derive keys from it. It serves the strings of this object, while stream data get their
        // own cipher from PreparedStream.
        if (options_.encryption && locked.body() && !isWrittenInTheClear(locked, object))
            cipher_ = QabCryptContextNew(&locked.doc(), id, *options_.encryption);

        writeNumber(id.number);
        out_.write(" ");
        writeNumber(id.generation);
        out_.write(" obj\r");
        // Streams are told apart here because writeValue() refuses them.
        if (locked.as<QabStreamSource>())
            writeStream(object, id);
        else
            writeValue(object);
        if (renumbers() && kindOf(object) < QabName) out_.write(" ");
        out_.write("\rendobj\r");
        reportIfMarked(object, start);
        return start;
    }

    // An indirect object given here is written out by its contents. References inside it come from
    // writeMember(), so the writing never runs on into other objects.
    void writeValue(QabObj object) {
        if (handle::isDirectScalar(object)) return writeScalar(object, /*separated=*/true);
        const LockedBody locked(object);
        if (const auto* scalar = locked.as<QabObj>()) return writeScalar(*scalar, /*separated=*/true);
        if (const auto* string = locked.as<StringBody>()) return writeString(*string);
        // Nobody could read what is nested deeper.
        const DepthGuard guard(depth_, limit::nesting, error::ObjectTooComplex);
        if (const auto* elements = locked.as<ArrayBody>()) return writeArray(*elements);
        if (const auto* dict = locked.as<DictBody>()) return writeDict(dict->pairs());
        require(!locked.body(), error::InvalidObject);  // A stream cannot be written as a bare value.
        writeScalar(nullObj, /*separated=*/true);
    }

private:
    bool isWrittenInTheClear(const LockedBody& locked, QabObj object) const {
        const QabDocRec& doc = locked.doc();
        const CryptState& state = options_.encryption == CryptMode::Read ? doc.fileCrypt : doc.saveCrypt;
        return locked.as<QabStreamSource>() &&
               (getName(object, atom::Type) == atom::XRef || isLeftAloneByHandler(state, object));
    }

    bool renumbers() const { return !numberMap_.empty(); }

    /// An update keeps references to what could not be read.
    bool isLeftOut(QabObj value) const {
        const bool isUpdate = options_.encryption == CryptMode::Read;
        return isUpdate ? isNothing(value) : isNull(value);
    }

    void writeNumber(int64_t number) {
        // The longest 64-bit number takes 20 characters with its sign, so the conversion cannot
        // run out of space.
        std::array<char, 24> text;
        out_.write({text.data(), std::to_chars(text.begin(), text.end(), number).ptr});
    }

    void writeName(QUAtom name) {
        out_.write("/");
        out_.write(QabNameEscape(name));
    }

    void writeScalar(QabObj scalar, bool separated) {
        const uint32_t value = handle::value(scalar);
        // A name starts with a slash, which separates it from what comes before, so it returns
        // ahead of the space.
        if (handle::kind(scalar) == QabName) return writeName(value);
        if (separated) out_.write(" ");
        switch (handle::kind(scalar)) {
            // Marked integers are unsigned offsets. The bits 0xFFFFFFFF give 4294967295 with the
            // mark and -1 without it.
            case QabInteger: return writeNumber(scalar.bits & handle::offsetMark ? int64_t(value) : int32_t(value));
            case QabReal: return out_.write(formatReal(*asNumber(scalar)));
            case QabBoolean: return out_.write(value ? "true" : "false");
            default: return out_.write("null");
        }
    }

    void writeString(const StringBody& string) {
        std::string_view bytes = string.bytes();
        Bytes encrypted;
        // Readers tell it by its digits.
        if (writesSignature_) return out_.write(hexForm(bytes));
        // The handler may leave strings in the clear, in which case select() is false. The cipher
        // must know the length before it encrypts.
        if (cipher_ && cipher_->select(CryptTarget::String)) {
            cipher_->setLength(uint32_t(bytes.size()));
            cipher_->encrypt(asBytes(bytes), /*lastPiece=*/true, encrypted);
            // The view now points into the local buffer, which has to live until the text is
            // written.
            bytes = asText(encrypted);
        }
        out_.write(string.writeAsHex ? hexForm(bytes) : literalForm(bytes));
    }

    void writeReference(QabObj object) {
        ObjectId id{handle::number(object), handle::generation(object)};
        // New numbers come with generation 0. With the map {0, 5}, object 1 is written as "5 0 R",
        // while object 2 lies outside the map and becomes null.
        if (renumbers()) id = {id.number < numberMap_.size() ? numberMap_[id.number] : 0, 0};
        // Null is written instead of nothing, so that the later elements of an array keep their
        // positions.
        if (id.number == 0 || isLeftOut(object)) return writeScalar(nullObj, /*separated=*/true);
        out_.write(" ");
        writeNumber(id.number);
        out_.write(" ");
        writeNumber(id.generation);
        out_.write(" R");
    }

    void writeMember(QabObj member) {
        if (handle::isIndirect(member)) return writeReference(member);
        const uint32_t start = out_.position();
        writeValue(member);
        // Direct arrays and dictionaries can be marked as well, and they are reported with their
        // own range inside the object around them.
        if (handle::isDirectComposite(member)) reportIfMarked(member, start);
    }

    void writeArray(const ArrayBody& elements) {
        out_.write("[");
        for (size_t i = 0; i < elements.size(); ++i) {
            if (handle::isDirectScalar(elements[i]))
                writeScalar(elements[i], i > 0);
            else
                writeMember(elements[i]);
        }
        out_.write("]");
    }

    void writeDict(std::span<const DictPair> pairs) {
        out_.write(pairs.empty() && renumbers() ? "<< " : "<<");
        // PDF leaves the Contents of a signature unencrypted. Without a cipher there is nothing to
        // exempt, and the string keeps its usual form.
        const bool hasClearContents = cipher_ && isSignature(pairs);
        bool hasEmptyName = false;
        for (const auto& [key, value] : pairs) {
            if (isLeftOut(value)) continue;
            // The earlier pairs of repeated keys all have this name, which must not be repeated in turn.
            if (key == atom::Empty && std::exchange(hasEmptyName, true)) continue;
            writeName(key);
            // The flag holds for this one value and is cleared right after it, so the other
            // strings of the signature are encrypted.
            writesSignature_ = hasClearContents && key == atom::Contents;
            writeMember(value);
            writesSignature_ = false;
        }
        out_.write(">>");
    }

    void writeStream(QabObj stream, ObjectId id) {
        if (!options_.withStreamData) {
            writeValue(QabStreamDict(stream));
            return out_.write("stream\r\nendStream");
        }
        // The constructor settles Length and the filters, so it has to run before the dictionary
        // is written.
        PreparedStream prepared(stream, id, options_);
        writeValue(prepared.dictionary());
        out_.write("stream\r\n");
        // The data start here. Rebinding later makes this the stream's position in the new file.
        const uint32_t position = out_.position();
        prepared.writeData(out_);
        out_.write("\r\nendstream");
        // The edited dictionary is handed over last, because the copy leaves the prepared stream
        // with this call. It is null when nothing was edited, and the null file stands for the
        // output itself.
        if (out_.streams) out_.streams->push_back({stream, nullptr, position, prepared.takeEditedDictionary()});
    }

    void reportIfMarked(QabObj object, uint32_t start) {
        // The position is given relative to the whole output, while start counts from where this
        // sink began.
        if (out_.objectWritten && QabObjIsMarked(object))
            out_.objectWritten(object, start + out_.base, out_.position() - start);
    }

    OutputSink& out_;
    std::span<const uint32_t> numberMap_;
    const WriteOptions& options_;
    // Null while strings go out in the clear.
    CryptContextPtr cipher_;
    bool writesSignature_ = false;
    int depth_ = 0;
};

}  // namespace

uint32_t QabWriteObject(OutputSink& out, QabObj object, const WriteOptions& options) {
    // The empty map means that objects and references keep their numbers and generations.
    return ObjectWriter(out, {}, options).writeDefinition(object, {handle::number(object), handle::generation(object)});
}

uint32_t QabWriteObjectRenumbered(OutputSink& out, QabObj object, uint32_t newNumber,
                                  std::span<const uint32_t> numberMap, const WriteOptions& options) {
    return ObjectWriter(out, numberMap, options).writeDefinition(object, {newNumber, 0});
}

void writeObjectValue(OutputSink& out, QabObj object, std::span<const uint32_t> numberMap) {
    // No definition is begun, so there is no cipher and strings are written in the clear. The
    // temporary options live until the call ends, which is as long as the writer refers to them.
    ObjectWriter(out, numberMap, {}).writeValue(object);
}

void QabDocSetSaveObjList(QabDoc doc, std::span<const QabObj> objects) {
    const DocLock lock(doc->lock);
    // Each call replaces the former list. Direct objects are passed over, as the list holds object
    // numbers.
    doc->saveObjList.clear();
    for (const QabObj object : objects)
        if (handle::isIndirect(object)) doc->saveObjList.insert(handle::number(object));
}

bool QabDocInSaveObjList(QabDoc doc, QabObj object) {
    // PreparedStream calls this with the lock already held, so the same thread must be able to
    // take it again.
    const DocLock lock(doc->lock);
    return handle::isIndirect(object) && doc->saveObjList.contains(handle::number(object));
}

}  // namespace nimbrel
