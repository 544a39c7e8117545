/*
 * Translates between an Encrypt dictionary and the Standard handler's record. Reading settles
 * revision and key length first, since the sizes of the entries and the use of crypt filters
 * depend on them. Before a save, the record is normalized, which refuses combinations that cannot
 * be written and derives V; the writer then stores the fields as they are. It computes no password
 * entries, so O, U and the AES-256 ones must be filled in beforehand.
 */
#include "security/standard/encrypt_dict.h"

#include <algorithm>

#include "objects/access.h"
#include "security/standard/rc4_passwords.h"

namespace nimbrel {
namespace {

/// O and U of revisions 5 and 6 are written with zeros up to this length.
constexpr size_t aesEntrySize = 127;

// Searched both ways: by name when reading a filter, by number when writing one.
constexpr struct Method {
    uint32_t number;
    QUAtom name;
} methods[] = {{StdSecurityRC4, atom::V2},
               {StdSecurityAESV1, atom::AESV1},
               {StdSecurityAESV2, atom::AESV2},
               {StdSecurityAESV3, atom::AESV3}};

size_t entrySizeOf(const StdSecurityData& data) { return usesAes256(data) ? aesEntrySize : rc4EntrySize; }

// Reading

bool usesCryptFilters(QabObj encrypt) {
    return std::ranges::any_of(std::array{atom::StmF, atom::StrF, atom::EFF}, [&](QUAtom key) {
        const auto name = getName(encrypt, key);
        // A name counts only if CF defines it, so StmF naming a filter that CF lacks does not.
        return name && has(get(encrypt, atom::CF), *name);
    });
}

/// Only an algorithm with keys of variable length takes it from Length.
uint32_t revision3KeyLength(QabObj encrypt) {
    const auto bits = getInt(encrypt, atom::Length), version = getInt(encrypt, atom::V);
    if (!bits || (version != 2 && version != 3)) return keyLength40;
    // Accepts 40 to 128 bits and returns bytes, so 64 gives 8.
    require(*bits >= 8 * int32_t(keyLength40) && *bits <= 8 * int32_t(keyLength128), error::EncryptionUnsupported);
    return *bits / 8;
}

void StdSecurityReadVersion(QabObj encrypt, StdSecurityData& data) {
    data.revision = getInt(encrypt, atom::R).value_or(0);
    // A missing R reads as 0 and is refused. A negative one becomes a huge unsigned number and is
    // refused as well.
    require(data.revision >= 2 && data.revision <= 6, error::EncryptionUnsupported);
    const int32_t bits = getInt(encrypt, atom::Length).value_or(0);
    const bool hasLongKey = bits == 8 * keyLength128 || (bits == 8 * keyLength256 && data.revision > 3);

    // What passes this branch is revision 3 with a 128-bit key, or a later revision.
    if (data.revision == 2 || (data.revision == 3 && !hasLongKey)) {
        data.version = cryptVersion::ShortRC4;
        data.keyLength = data.revision == 2 ? keyLength40 : revision3KeyLength(encrypt);
        return;
    }
    // Revision 3 with Length 128 stays revision 3 with long RC4 if no defined crypt filter is
    // used, and is otherwise raised to 4. Revision 4 without a usable Length counts as filtered
    // and gets a 16-byte key.
    const bool filtered = !hasLongKey || usesCryptFilters(encrypt);
    if (filtered) data.revision = std::max(data.revision, 4u);
    // Here the version follows the revision, so it can be 6; normalizing for a save brings it down
    // to 5.
    data.version = filtered ? data.revision : cryptVersion::LongRC4;
    data.keyLength = usesAes256(data) ? keyLength256 : keyLength128;
}

void StdSecurityReadCryptFilters(QabObj encrypt, StdSecurityData& data) {
    QabCryptConfig config;
    QabCryptConfigParse(encrypt, config);
    data.embeddedFilesOnly = config.strings.name == atom::Identity && config.streams.name == atom::Identity &&
                             config.embeddedFiles.name != atom::Identity;

    // The first filter with a method from the table decides for the whole record. If none has one,
    // the RC4 set by the caller stays.
    for (const CryptFilter& filter : {config.streams, config.strings, config.embeddedFiles}) {
        const auto method = std::ranges::find(methods, filter.method, &Method::name);
        if (method == std::end(methods)) continue;
        data.method = method->number;
        break;
    }
    data.encryptMetadata = !data.embeddedFilesOnly && getBool(encrypt, atom::EncryptMetadata).value_or(true);
}

void readString(QabObj encrypt, QUAtom key, std::span<uint8_t> field) {
    // A longer string is cut to the field; after a shorter one the zeros of the new record remain.
    std::ranges::copy(getString(encrypt, key).value_or("").substr(0, field.size()), field.begin());
}

// Writing

bool fitsACipher(const StdSecurityData& data) {
    // This method can be read but not written.
    if (data.method == StdSecurityAESV1) return false;
    switch (data.revision) {
        case 2:
        case 3: return data.keyLength >= keyLength40 && data.keyLength <= keyLength128;
        case 4:
            return data.keyLength == keyLength128 && (data.method == StdSecurityRC4 || data.method == StdSecurityAESV2);
        case 5:
        // The method is not checked, because the writer uses AESV3 for these revisions whatever
        // the record says.
        case 6: return data.keyLength == keyLength256;
        default: return false;
    }
}

/// The entry V: 4 for revision 4, 5 for the later ones, and before that only a matter of the key's length.
uint32_t versionFor(const StdSecurityData& data) {
    if (data.revision >= 4) return std::min(data.revision, 5u);
    return data.keyLength == keyLength40 ? cryptVersion::ShortRC4 : cryptVersion::LongRC4;
}

void writeString(QabObj encrypt, QUAtom key, ByteView bytes) {
    QabDictPut(encrypt, key, makeString(QabObjGetDoc(encrypt), asText(bytes)));
}

void writeCryptFilters(const StdSecurityData& data, QabObj encrypt) {
    const QabDoc doc = QabObjGetDoc(encrypt);
    // The search result is used without a test for the end, so the record must have been
    // normalized: that leaves only RC4 and AESV2 for revision 4.
    const QUAtom method =
        usesAes256(data) ? atom::AESV3 : std::ranges::find(methods, data.method, &Method::number)->name;
    // Length is in bytes here but in bits in the Encrypt dictionary itself: 16 against 128.
    const QabObj filter =
        makeDict(doc, {{atom::Length, makeInt(int32_t(data.keyLength))},
                       {"AuthEvent"_atom, makeName(data.embeddedFilesOnly ? "EFOpen"_atom : "DocOpen"_atom)},
                       {atom::CFM, makeName(method)}});
    QabDictPut(encrypt, atom::CF, makeDict(doc, {{atom::StdCF, filter}}));
    if (data.embeddedFilesOnly) QabDictPut(encrypt, atom::EFF, makeName(atom::StdCF));
    for (const QUAtom key : {atom::StrF, atom::StmF})
        QabDictPut(encrypt, key, makeName(data.embeddedFilesOnly ? atom::Identity : atom::StdCF));
    // Written only when false, since a missing entry reads as true.
    if (!data.encryptMetadata) QabDictPut(encrypt, atom::EncryptMetadata, makeBool(false));
}

}  // namespace

StdSecurityData readEncryptDict(QabObj encrypt) {
    // The result when there is no dictionary. Otherwise a starting point, of which the method
    // survives for revisions below 4.
    StdSecurityData data{.size = StdSecurityDataSize,
                         .permissions = unrestricted,
                         .revision = 3,
                         .encryptMetadata = true,
                         .method = StdSecurityRC4,
                         .version = cryptVersion::LongRC4};
    if (!isDict(encrypt)) return data;

    StdSecurityReadVersion(encrypt, data);
    if (data.revision >= 4) StdSecurityReadCryptFilters(encrypt, data);
    // A missing P grants nothing, unlike a missing dictionary, which leaves everything allowed.
    data.permissions = getInt(encrypt, atom::P).value_or(0);
    readString(encrypt, atom::U, {data.U, entrySizeOf(data)});
    readString(encrypt, atom::O, {data.O, entrySizeOf(data)});
    if (usesAes256(data)) {
        readString(encrypt, "UE"_atom, data.UE);
        readString(encrypt, "OE"_atom, data.OE);
        readString(encrypt, "Perms"_atom, data.Perms);
    }
    return data;
}

void normalizeForSave(StdSecurityData& data) {
    // Comes first, so a refused record is left unchanged.
    require(fitsACipher(data), error::EncryptionUnsupported);
    // Must precede the version, which depends on the key length: a 16-byte key in revision 2 is
    // cut to 5 bytes and so gets the short RC4 version.
    if (data.revision == 2) data.keyLength = keyLength40;
    data.version = versionFor(data);
    // Clears the two lowest bits, so -1 becomes -4.
    data.permissions &= unrestricted;

    if (data.revision < 4) data.encryptMetadata = true;
    // Encrypting attachments alone takes crypt filters, which are written from revision 4 on, and
    // in that revision it also takes AES.
    if (data.revision < 4 || (data.revision == 4 && data.method == StdSecurityRC4)) data.embeddedFilesOnly = false;
    // Follows the line above, which may have cleared the flag.
    if (data.embeddedFilesOnly && data.method == StdSecurityAESV2) data.permissions = unrestricted;
}

void writeEncryptDict(const StdSecurityData& data, QabObj encrypt) {
    // The dictionary may hold entries from earlier settings. Those that are not written for every
    // revision have to go, or they would contradict the new ones.
    for (const QUAtom key :
         {atom::CF, atom::StrF, atom::StmF, atom::EFF, atom::EncryptMetadata, "OE"_atom, "UE"_atom, "Perms"_atom})
        QabDictRemove(encrypt, key);

    writeString(encrypt, atom::O, {data.O, entrySizeOf(data)});
    writeString(encrypt, atom::U, {data.U, entrySizeOf(data)});
    if (usesAes256(data)) {
        writeString(encrypt, "OE"_atom, data.OE);
        writeString(encrypt, "UE"_atom, data.UE);
        writeString(encrypt, "Perms"_atom, data.Perms);
    }
    QabDictPut(encrypt, atom::P, makeInt(data.permissions));
    QabDictPut(encrypt, atom::V, makeInt(int32_t(data.version)));
    QabDictPut(encrypt, atom::R, makeInt(int32_t(data.revision)));
    QabDictPut(encrypt, atom::Filter, makeName(atom::Standard));
    QabDictPut(encrypt, atom::Length, makeInt(int32_t(8 * data.keyLength)));
    if (data.revision >= 4) writeCryptFilters(data, encrypt);
}

}  // namespace nimbrel
