// Where the object layer meets encryption: it holds the keys, and the security layer supplies the ciphers.
#pragma once

#include "objects/access.h"

#include "support/bytes.h"
#include "support/files/file_range.h"

#include <optional>

namespace nimbrel {

/// The kind of data that a cipher is selected for: the crypt filters StrF, StmF and EFF.
enum class CryptTarget { String, Stream, EmbeddedFile };

/// Which of a document's two keys to use: the one that its file is encrypted with, or that of the next save.
enum class CryptMode { Read = 1, Write = 2 };

struct CryptFilter {
    QUAtom name = 0;
    /// The filter's CFM: V2, AESV2, AESV3 or None.
    QUAtom method = 0;
};

/// The forms of encryption, by the V entry of an Encrypt dictionary. Later values count as CryptFilters.
namespace cryptVersion {
inline constexpr int32_t ShortRC4 = 1, LongRC4 = 2, CryptFilters = 4;
}

/// Key lengths in bytes, named by their bits.
inline constexpr uint32_t keyLength40 = 5, keyLength128 = 16, keyLength192 = 24, keyLength256 = 32;

/// What an Encrypt dictionary says about ciphers.
struct QabCryptConfig {
    bool enabled = false;
    int32_t version = 0;  ///< One of cryptVersion; 0 for a handler that brings its own scheme.
    CryptFilter strings;
    CryptFilter streams;
    CryptFilter embeddedFiles;
    bool encryptMetadata = true;
    /// Whether EFF is named itself, rather than taken from StmF.
    bool embeddedFileFilterGiven = false;

    const CryptFilter& filterFor(CryptTarget target) const {
        return target == CryptTarget::String ? strings : target == CryptTarget::Stream ? streams : embeddedFiles;
    }
};

/// A file key with its configuration. Without a key nothing is enciphered.
struct CryptState {
    static constexpr size_t maxKeyLength = 40;

    Bytes key;
    QabCryptConfig config;
    /// The Encrypt dictionary that QabDocSetNewCryptKey was given.
    QabObj dictionary{};

    /// A handler that brings its own cipher has a configuration but may have no key.
    bool active() const { return config.enabled || !key.empty(); }
};

/// The cipher of one object. Select a target, announce the length, then pass the data in pieces of whole
/// cipher blocks, flagging the last one. A context of either mode can do both directions.
class QabCryptContext : public StreamDecryptor {
public:
    /// Starts a new string or stream. False if such data are stored in the clear.
    virtual bool select(CryptTarget target) = 0;

    /// Appends the enciphered form of one piece to `out`. The last piece may be empty.
    virtual void encrypt(std::span<const uint8_t> piece, bool lastPiece, Bytes& out) = 0;

    /// The number of bytes that `encrypt` will make of a stream of the selected target. It is asked
    /// after `setLength` and before the first piece.
    virtual uint32_t encryptedLength(uint32_t clearLength) = 0;
};

using CryptContextPtr = std::unique_ptr<QabCryptContext>;

/// The number and generation that an object's key is derived from.
struct ObjectId {
    uint32_t number = 0;
    uint16_t generation = 0;
};

/// What the security layer supplies.
class CryptProvider {
public:
    virtual ~CryptProvider() = default;

    /// Called under the document's lock for a state that has a key or an enabled configuration. Null if the object is
    /// not enciphered.
    virtual CryptContextPtr newContext(QabDoc doc, const CryptState& state, ObjectId object, CryptMode mode) = 0;

    /// Whether data behind the Crypt filter of that Name may be read.
    virtual bool authorizesFilter(QabDoc doc, QUAtom name) = 0;

    /// Whether a security handler is registered under that Filter name.
    virtual bool hasHandler(QUAtom filterName) = 0;
};

/// Installs the process-wide provider, which must outlive its use; null removes it.
void setCryptProvider(CryptProvider* provider);
CryptProvider* cryptProvider();

/// The cipher of one object; null if it is not enciphered. Throws if there is a key but no provider.
CryptContextPtr QabCryptContextNew(QabDoc doc, ObjectId object, CryptMode mode);

/// The cipher of one object, with `target` selected; null if such data are in the clear.
CryptContextPtr selectedCipher(QabDoc doc, ObjectId object, CryptMode mode, CryptTarget target);

/// Whether these are the entries of a signature, whose Contents are never enciphered (ISO 32000-2, 7.6.2).
bool isSignature(std::span<const DictPair> entries);

/// Reads an Encrypt dictionary into `config`; anything else leaves it unchanged.
void QabCryptConfigParse(QabObj encrypt, QabCryptConfig& config, std::optional<bool> encryptMetadata = {});

/// Installs the key of the document's file, configured by the trailer's Encrypt dictionary.
void QabDocSetCryptKey(QabDoc doc, std::span<const uint8_t> key);

/// Installs the key of the next save, configured by `encrypt`; `encryptMetadata` overrides that dictionary.
void QabDocSetNewCryptKey(QabDoc doc, QabObj encrypt, std::span<const uint8_t> key,
                          std::optional<bool> encryptMetadata = {});

}  // namespace nimbrel
