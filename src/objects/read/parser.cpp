/*
 * Turns the tokens of a lexer into object bodies and handles. Scalars are taken over from their
 * token, strings are deciphered in the lexer's own buffer, and arrays and dictionaries go through
 * an Assembler, which folds each level into one member of the level around it. QabParseIndirect
 * returns a body for the caller to place, while QabParseObj stores strings and composites as
 * direct objects of the document. A string token must be used before the next scan, because its
 * text lies in the lexer. The functions that take a lexer leave locking the document to their
 * caller.
 */
#include "objects/read/parser.h"

#include "objects/document_record.h"
#include "objects/marks.h"
#include "objects/read/lexer.h"
#include "platform/code_page_conversion.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

bool opensComposite(const QabToken& token) {
    return token.kind == QabToken::ArrayOpen || token.kind == QabToken::DictOpen;
}

// An estimate that counts one handle for each token, even a closing one, and a slot for those that
// start a direct object. "[1 (a)]" has four tokens and comes to four handles and two slots; the
// bytes of the string are not included.
size_t memoryFor(const QabToken& token) {
    return sizeof(QabObj) + (opensComposite(token) || token.kind == QabToken::String ? sizeof(DirectSlot) : 0);
}

/// Assembles one array or dictionary without recursion. It owns the members that it has read, and frees
/// them if the composite is never finished.
class Assembler {
public:
    Assembler(QabDocRec& doc, QabLexer& lexer, const ParseOptions& options)
        : doc_(doc), lexer_(lexer), options_(options), passesOverDamage_(lexer.passesOverDamage()) {
        members_.reserve(usualMemberCount);
        levels_.reserve(usualDepth);
    }

    ~Assembler() { dropFrom(0); }

    /// Reads up to the closer that matches `opener`. If something else ends the composite, the body is null, or what
    /// there was before that.
    QabObjBody assemble(const QabToken& opener) {
        // The opener must be that of an array or dictionary: it creates the first level, and
        // handling the later tokens relies on there being one. When the last level closes, the
        // composite is complete. A misplaced token ends strict reading but is skipped if the lexer
        // passes over damage.
        for (QabToken token = opener;; token = lexer_.QabLexScan()) {
            if (options_.isLoaded) doc_.file.takeMemory(memoryFor(token));
            if (token.endsObject()) return passesOverDamage_ ? closeAll(token) : QabObjBody();
            if (!take(token) && !passesOverDamage_) return {};
            if (levels_.empty()) return std::move(whole_);
        }
    }

    /// Makes an object of the string that the lexer has just read.
    QabObj takeString() {
        std::string& bytes = lexer_.text();
        // Whether it is a signature's, only the end of the dictionary tells.
        if (options_.cipher && lexer_.isHexText() && keyBefore(members_.size()) == atom::Contents) {
            // The index is where the caller is about to add this string. It stays enciphered until
            // the composite around it closes and decryptUnlessSignature decides.
            undecided_.push_back(members_.size());
            return addDirectObject(doc_, StringBody(bytes));
        }
        decryptString(options_.cipher, bytes);
        // The mark can only be seen once the text is deciphered. Strings of security data keep
        // their exact bytes.
        if (!insideSecurityData())
            if (auto text = QabUtf8BomToText(bytes)) bytes = std::move(*text);
        return addDirectObject(doc_, StringBody(bytes));
    }

private:
    static constexpr size_t usualMemberCount = 32, usualDepth = 8;

    // Marks off one open composite within the shared list of members. For a dictionary opened when
    // the list has 3 members, both positions start at 3; its first key goes there and moves
    // `nextKey` to 5.
    struct Level {
        QabKind kind;
        size_t firstMember;
        /// In a dictionary, where the next key has its place.
        size_t nextKey;
    };

    /// False for a token that does not belong where it stands.
    bool take(const QabToken& token) {
        switch (token.kind) {
            case QabToken::Scalar: return add(scalarOf(token));
            case QabToken::String: return add(takeString());
            case QabToken::ArrayOpen: return open(QabArray);
            case QabToken::DictOpen: return open(QabDict);
            case QabToken::Reference: return joinReference();
            case QabToken::ArrayClose: return closeTo(QabArray);
            case QabToken::DictClose: return closeTo(QabDict);
            default:
                // A name without its slash.
                if (token.word != QUAtomNull && !awaitsKey()) add(makeName(token.word));
                // Also false if the name was added, so strict reading stops at such a word while
                // tolerant reading keeps it as a value.
                return false;
        }
    }

    bool open(QabKind kind) {
        require(levels_.size() < limit::nesting, error::ObjectTooComplex);
        levels_.push_back({kind, members_.size(), members_.size()});
        return true;
    }

    // Tells a key from a name that is a value. In "/Type /Page" from position 0, the first name
    // moves `nextKey` to 2; at the second the size is 1, so it is the value.
    bool awaitsKey() const { return levels_.back().kind == QabDict && members_.size() >= levels_.back().nextKey; }

    // Surplus members are not refused at once, because in "/A 1 0 R" the 0 looks like one until
    // the R joins it with the 1. Only the next key or the end of the dictionary shows that they
    // are strays.
    [[gnu::always_inline]] bool add(QabObj member) {
        if (handle::kind(member) == QabName && awaitsKey()) {
            if (hasStrays()) dropStrays();
            levels_.back().nextKey += 2;
        }
        members_.push_back(member);
        return true;
    }

    /// Whether something stands between a value and the next key.
    bool hasStrays() const { return members_.size() != levels_.back().nextKey; }

    [[gnu::cold]] void dropStrays() {
        require(passesOverDamage_, error::BadDict);
        dropFrom(levels_.back().nextKey);
    }

    /// Also closes the composites of the other kind that were left open inside.
    bool closeTo(QabKind kind) {
        // In "[<< /A 1 ]" the bracket closes the dictionary first, then the array. A closer whose
        // kind is not open at all changes nothing.
        if (std::ranges::find(levels_, kind, &Level::kind) == levels_.end()) return false;
        while (levels_.back().kind != kind) close();
        close();
        return true;
    }

    /// The object ends, though not all of its composites do.
    QabObjBody closeAll(const QabToken& end) {
        constexpr size_t labelSize = 2;
        const size_t first = levels_.back().firstMember;
        // The keyword obj means that the next object has begun, so its number and generation were
        // read as members here. "<< /A 12 0 obj" keeps only /A, which then gets a null value. The
        // maximum keeps the cut from reaching into the level outside.
        if (end.kind == QabToken::Obj) dropFrom(std::max(members_.size(), first + labelSize) - labelSize);
        while (!levels_.empty()) close();
        return std::move(whole_);
    }

    void close() {
        const auto [kind, first, nextKey] = levels_.back();
        // The last key has no value. Tolerant reading supplies null, which keeps the members in
        // pairs for QabLexMakeDict.
        if (kind == QabDict && !awaitsKey()) {
            require(passesOverDamage_, error::BadDict);
            members_.push_back(nullObj);
        }
        if (kind == QabDict && hasStrays()) dropStrays();
        decryptUnlessSignature(kind, first);
        const auto members = std::span(members_).subspan(first);
        QabObjBody body = kind == QabDict ? QabObjBody(QabLexMakeDict(members))
                                          : QabObjBody(ArrayBody(members.begin(), members.end()));
        // The members now belong to the body, so they are taken off the list without being
        // destroyed. The level must go too before `add`, which works on the innermost level left.
        members_.resize(first);
        levels_.pop_back();
        if (levels_.empty())
            whole_ = std::move(body);
        else
            add(addDirectObject(doc_, std::move(body)));
    }

    /// Deciphers the strings that were left as they are since the member `first`.
    void decryptUnlessSignature(QabKind kind, size_t first) {
        // Inner composites have settled their own strings by now, so the indices from `first` on
        // belong to this one. A signature's string stays as it is in the file; others are
        // deciphered and replaced in their slots.
        for (; !undecided_.empty() && undecided_.back() >= first; undecided_.pop_back()) {
            std::vector<DictPair> entries;
            for (size_t i = first; kind == QabDict && i + 1 < members_.size(); i += 2)
                entries.push_back({handle::value(members_[i]), members_[i + 1]});
            if (isSignature(entries)) continue;
            auto& string = std::get<StringBody>(slotOf(doc_, members_[undecided_.back()])->body);
            std::string bytes(string.bytes());
            decryptString(options_.cipher, bytes);
            string = StringBody(QabUtf8BomToText(bytes).value_or(bytes));
        }
    }

    static DictBody QabLexMakeDict(std::span<const QabObj> members) {
        return DictBody(members.size() / 2, [&](size_t i) {
            return DictPair{handle::value(members[2 * i]), members[2 * i + 1]};
        });
    }

    /// Turns the last two members into a reference, which is null if no such object can exist.
    bool joinReference() {
        // Keeps the reference from taking members of the enclosing composite.
        if (members_.size() < levels_.back().firstMember + 2) return false;
        const QabObj number = members_.end()[-2];
        const QabObj generation = members_.back();
        const auto isNumeric = [](QabObj member) {
            return handle::kind(member) == QabInteger || handle::kind(member) == QabReal;
        };
        if (!isNumeric(number) || !isNumeric(generation)) return false;
        members_.resize(members_.size() - 2);

        const bool possible = handle::kind(number) == QabInteger && handle::kind(generation) == QabInteger &&
                              mayReferTo(handle::value(number));
        members_.push_back(possible ? referenceTo(doc_, handle::value(number), uint16_t(handle::value(generation)))
                                    : nullObj);
        return true;
    }

    bool mayReferTo(uint32_t number) {
        if (number == 0 || number > handle::numberMask) return false;
        if (options_.knownNumbers == KnownNumbers::Any) return true;
        if (options_.knownNumbers == KnownNumbers::OfDocument) return number < doc_.entries.count();
        // A number past the end of the file's objects is counted as lost, and the reference
        // becomes null.
        const bool isInFile = number < doc_.file.objectCount;
        doc_.file.lostReferences += !isInFile;
        return isInFile;
    }

    QabObj scalarOf(const QabToken& token) const {
        // A whole number too large for an integer arrives as a real. As the P of security data,
        // 4294967292 becomes -4, which has the same 32 bits.
        const bool exceedsInteger = token.whole && handle::kind(token.scalar) == QabReal;
        if (!exceedsInteger) return token.scalar;
        // The permission bits are often written unsigned, and the file key depends on every one of them.
        if (insideSecurityData() && keyBefore(members_.size()) == atom::P) return makeInt(int32_t(*token.whole));
        return options_.isTrailer ? makeInt(int32_t(*token.asUnsigned())) : token.scalar;
    }

    // In a trailer, the second level is the composite directly inside it, and the member before
    // its first one is its key. In "<< /ID [<AB>" the array starts at member 1, after /ID at 0.
    // Anything nested deeper still counts, as that level stays open.
    bool insideSecurityData() const {
        if (options_.isSecurityData) return true;
        if (!options_.isTrailer || levels_.size() < 2) return false;
        const QUAtom trailerKey = keyBefore(levels_[1].firstMember);
        return trailerKey == atom::ID || trailerKey == atom::Encrypt;
    }

    QUAtom keyBefore(size_t index) const {
        const bool follows = index > 0 && handle::kind(members_[index - 1]) == QabName;
        return follows ? handle::value(members_[index - 1]) : atom::Empty;
    }

    void dropFrom(size_t first) {
        for (size_t i = first; i < members_.size(); ++i)
            if (handle::isDirectComposite(members_[i])) QabObjDestroyDeep(members_[i]);
        // Indices of dropped members must go as well, or a later close would decipher whatever
        // took their place.
        members_.resize(first);
        while (!undecided_.empty() && undecided_.back() >= first) undecided_.pop_back();
    }

    QabDocRec& doc_;
    QabLexer& lexer_;
    const ParseOptions& options_;
    const bool passesOverDamage_;
    // Members of all open levels in one list, the innermost last. After "<< /A [1 2" it holds /A,
    // 1 and 2, and the levels start at 0 and 1.
    std::vector<QabObj> members_;
    std::vector<Level> levels_;
    /// Which members are enciphered if their dictionary is no signature.
    std::vector<size_t> undecided_;
    /// The composite, once it is closed.
    QabObjBody whole_;
};

QabObj parseInlineImageDict(QabDocRec& doc, Stream& source) {
    constexpr size_t maxPairs = 49;
    const DocLock lock(doc.lock);
    QabLexer lexer(source);
    std::vector<DictPair> pairs;
    // Frees the values read so far if a later pair fails. It is dismissed once all are read, when
    // they pass to the dictionary.
    ScopeExit dropValues([&] {
        for (const DictPair& pair : pairs) destroyIfDirect(pair.value);
    });
    for (QabToken key = lexer.QabLexScan(); key.kind != QabToken::ImageData; key = lexer.QabLexScan()) {
        const QabToken value = lexer.QabLexScan();
        require(pairs.size() < maxPairs && isName(key.scalar) && value.kind != QabToken::ImageData, error::BadDict);
        pairs.push_back({handle::value(key.scalar), QabParseObj(&doc, lexer, value)});
    }
    dropValues.dismiss();
    return addDirectObject(doc, DictBody(pairs));
}

}  // namespace

// A lone string goes through an Assembler for the conversion of marked UTF-8, which
// QabParseIndirect does not do. Scalars are returned as handles and take no slot.
QabObj QabParseObj(QabDoc doc, QabLexer& lexer, const QabToken& first, const ParseOptions& options) {
    if (first.kind == QabToken::String) return Assembler(*doc, lexer, options).takeString();
    QabObjBody body = QabParseIndirect(doc, lexer, first, options);
    const auto* scalar = std::get_if<QabObj>(&body);
    return scalar ? *scalar : addDirectObject(*doc, std::move(body));
}

QabObj QabParseObj(QabDoc doc, QabLexer& lexer, const ParseOptions& options) {
    return QabParseObj(doc, lexer, lexer.QabLexScan(), options);
}

QabObjBody QabParseIndirect(QabDoc doc, QabLexer& lexer, const QabToken& first, const ParseOptions& options) {
    if (opensComposite(first)) return Assembler(*doc, lexer, options).assemble(first);
    if (first.kind != QabToken::String) return first.scalar;
    std::string& bytes = lexer.text();
    decryptString(options.cipher, bytes);
    return StringBody(bytes);
}

// Takes the lock itself and reads just the first object; text after it is ignored.
QabObj parseObject(QabDoc doc, std::string_view text) {
    MemoryStream source(asBytes(text));
    QabLexer lexer(source);
    const DocLock lock(doc->lock);
    return QabParseObj(doc, lexer);
}

QabObj QabParseInlineImageDict(QabDoc doc, Stream& source) {
    QabObj dict{};
    // Whatever went wrong, the caller sees BadDict.
    require(attempt([&] { dict = parseInlineImageDict(*doc, source); }) == 0, error::BadDict);
    return dict;
}

QabObj QabParseInlineImageDict(QabDoc doc, std::span<const uint8_t> source, size_t& consumed) {
    MemoryStream stream(source);
    // Runs on a throw as well, so `consumed` is set even if the dictionary is bad.
    const ScopeExit report([&] { consumed = stream.position(); });
    return QabParseInlineImageDict(doc, stream);
}

// Gives big-endian UTF-16, with the mark converted like the rest: EF BB BF 41 becomes FE FF 00 41.
// Bytes that are not valid UTF-8 throughout are left to the caller unchanged.
std::optional<std::string> QabUtf8BomToText(std::string_view bytes) {
    if (!bytes.starts_with("\xEF\xBB\xBF") || !isValidUtf8(bytes)) return std::nullopt;
    Bytes text;
    for (const char16_t unit : fromUtf8(bytes)) appendBigEndian(text, unit, 2);
    return std::string(asText(text));
}

// Works in place and leaves the bytes alone if there is no cipher or it selects none for strings.
// The enciphered length is noted before the buffer is doubled; afterwards the buffer shrinks to
// the length that `decrypt` returns.
void decryptString(QabCryptContext* cipher, std::string& bytes) {
    if (!cipher || !cipher->select(CryptTarget::String)) return;
    const size_t length = bytes.size();
    cipher->setLength(uint32_t(length));
    bytes.resize(2 * length);
    bytes.resize(cipher->decrypt({reinterpret_cast<uint8_t*>(bytes.data()), bytes.size()}, length, /*lastPiece=*/true));
}

}  // namespace nimbrel
