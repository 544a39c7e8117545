#include "objects/crypt.h"

#include <cstring>

#include "ciphers/rc4.h"
#include "objects/read/xref.h"

namespace nimbrel {
namespace {

std::atomic<CryptProvider*> installedProvider;

CryptFilter readCryptFilter(QabObj encrypt, QUAtom key) {
    const QUAtom name = getName(encrypt, key).value_or(atom::Identity);
    const QabObj definition = name == atom::Identity ? nullObj : get(get(encrypt, atom::CF), name);
    return {name, getName(definition, atom::CFM).value_or(atom::None)};
}

/// Where V names no known form, the other entries tell.
int32_t versionOf(QabObj encrypt) {
    using namespace cryptVersion;
    constexpr int32_t shortKeyBits = 8 * keyLength40;
    const int32_t stated = getInt(encrypt, atom::V).value_or(0);
    if (stated == ShortRC4 || stated == LongRC4 || stated == CryptFilters) return stated;
    if (getDict(encrypt, atom::CF)) return CryptFilters;
    return getInt(encrypt, atom::Length).value_or(shortKeyBits) == shortKeyBits ? ShortRC4 : LongRC4;
}

void setKey(CryptState& state, std::span<const uint8_t> key) {
    state.key.assign(key.begin(), key.begin() + std::min(key.size(), CryptState::maxKeyLength));
}

}  // namespace

void setCryptProvider(CryptProvider* provider) { installedProvider = provider; }

CryptProvider* cryptProvider() { return installedProvider; }

CryptContextPtr QabCryptContextNew(QabDoc doc, ObjectId object, CryptMode mode) {
    const DocLock lock(doc->lock);
    const CryptState& state = mode == CryptMode::Read ? doc->fileCrypt : doc->saveCrypt;
    if (!state.active()) return nullptr;
    CryptProvider* provider = cryptProvider();
    require(provider || state.key.empty(), error::EncryptionUnsupported);
    return provider ? provider->newContext(doc, state, object, mode) : nullptr;
}

CryptContextPtr selectedCipher(QabDoc doc, ObjectId object, CryptMode mode, CryptTarget target) {
    CryptContextPtr cipher = QabCryptContextNew(doc, object, mode);
    return cipher && cipher->select(target) ? std::move(cipher) : nullptr;
}

bool isSignature(std::span<const DictPair> entries) {
    return std::ranges::any_of(entries, [](const DictPair& entry) {
        return entry.key == atom::ByteRange || (entry.key == atom::Type && isName(entry.value, atom::Sig));
    });
}

void QabCryptConfigParse(QabObj encrypt, QabCryptConfig& config, std::optional<bool> encryptMetadata) {
    if (!isDict(encrypt)) return;
    config = {.enabled = true, .encryptMetadata = getBool(encrypt, atom::EncryptMetadata).value_or(true)};
    if (getName(encrypt, atom::Filter) == "MicrosoftIRMServices"_atom) return;

    config.version = versionOf(encrypt);
    if (config.version != cryptVersion::CryptFilters) {
        config.strings = config.streams = config.embeddedFiles = {atom::StdCF, atom::V2};
        config.encryptMetadata = true;
        return;
    }
    config.strings = readCryptFilter(encrypt, atom::StrF);
    config.streams = readCryptFilter(encrypt, atom::StmF);
    config.embeddedFileFilterGiven = getName(encrypt, atom::EFF).has_value();
    config.embeddedFiles = config.embeddedFileFilterGiven ? readCryptFilter(encrypt, atom::EFF) : config.streams;
    config.encryptMetadata = encryptMetadata.value_or(config.encryptMetadata);
}

void QabDocSetCryptKey(QabDoc doc, std::span<const uint8_t> key) {
    const DocLock lock(doc->lock);
    QabCryptConfigParse(doc->trailer.encrypt, doc->fileCrypt.config);
    setKey(doc->fileCrypt, key);
    // Object streams that were tried without the key get another chance.
    std::erase_if(doc->file.objectStreams, [](const auto& stream) { return stream.second.empty(); });
    listScannedObjectStreams(*doc);
}

void QabDocSetNewCryptKey(QabDoc doc, QabObj encrypt, std::span<const uint8_t> key,
                          std::optional<bool> encryptMetadata) {
    const DocLock lock(doc->lock);
    setKey(doc->saveCrypt, key);
    doc->saveCrypt.dictionary = encrypt;
    QabCryptConfigParse(encrypt, doc->saveCrypt.config, encryptMetadata);
}

}  // namespace nimbrel

using namespace nimbrel;

void QabEncryptData(const void* source, int32_t length, void* destination, const char* key, int32_t keyLength) {
    guarded([&] {
        if (length <= 0) return;
        RC4State state;
        require(source && destination && key && keyLength > 0 && RC4SetKey(key, keyLength, &state));
        std::memmove(destination, source, length);
        RC4Crypt(destination, length, &state);
    });
}

void QabDecryptData(const void* source, int32_t length, void* destination, const char* key, int32_t keyLength) {
    QabEncryptData(source, length, destination, key, keyLength);
}

int32_t QabCryptGetVersion() { return 3; }

int32_t QabEncryptGetMaxKeyBytes(int32_t version) { return version == 2 ? keyLength40 : keyLength128; }

int32_t QabDecryptGetMaxKeyBytes(int32_t version) { return QabEncryptGetMaxKeyBytes(version); }
