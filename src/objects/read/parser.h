// Builds objects from tokens.
#pragma once

#include "objects/body.h"
#include "objects/crypt.h"

#include <string>

namespace nimbrel {

class QabLexer;
struct QabToken;

/// The object numbers that a text may refer to. References to any other become null.
enum class KnownNumbers : uint8_t {
    OfDocument,  ///< those that the document has at present
    OfFile,      ///< those that its file has: what the file lacks must not turn into a new object
    Any,         ///< all, where the count is not known yet
};

struct ParseOptions {
    /// Decrypts the strings.
    QabCryptContext* cipher = nullptr;
    KnownNumbers knownNumbers = KnownNumbers::OfDocument;
    /// The value is an Encrypt dictionary or a file identifier: its strings are binary, and P has 32 bits.
    bool isSecurityData = false;
    /// The value is a trailer or a linearization dictionary, whose integers are unsigned offsets.
    bool isTrailer = false;
    /// The value stays in memory as an object of the file, and counts against what those may take.
    bool isLoaded = false;
};

/// Reads the value that starts with `first` as a direct object of `doc`, whose lock must be held. A
/// keyword gives null, as does a composite that a keyword or the end of the data cuts short. References
/// are known only inside composites.
QabObj QabParseObj(QabDoc doc, QabLexer& lexer, const QabToken& first, const ParseOptions& options = {});

/// Reads the next value.
QabObj QabParseObj(QabDoc doc, QabLexer& lexer, const ParseOptions& options = {});

/// Reads the value of an indirect object. A string that stands alone is never converted from UTF-8.
QabObjBody QabParseIndirect(QabDoc doc, QabLexer& lexer, const QabToken& first, const ParseOptions& options);

/// Reads a value from text.
QabObj parseObject(QabDoc doc, std::string_view text);

/// Reads the keys and values of an inline image as a direct dictionary, and leaves `source` on the first
/// byte of the data behind ID. Throws "Error reading dictionary" for any failure.
QabObj QabParseInlineImageDict(QabDoc doc, Stream& source);
QabObj QabParseInlineImageDict(QabDoc doc, std::span<const uint8_t> source, size_t& consumed);

/// Valid UTF-8 that starts with a byte order mark, as big-endian UTF-16; nullopt for any other bytes.
std::optional<std::string> QabUtf8BomToText(std::string_view bytes);

/// Decrypts a string in place; `cipher` may be null.
void decryptString(QabCryptContext* cipher, std::string& bytes);

}  // namespace nimbrel
