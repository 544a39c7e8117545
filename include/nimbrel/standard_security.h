/* The settings of the "Standard" security handler, which protects a document with passwords (ISO 32000-2, 7.6.4).
 *
 * To save with passwords, choose the handler with QDDocSetNewCryptHandler, fill in the record that QDDocNewSecurityData
 * returns, hand it over with QDDocSetNewSecurityData, and save in full.
 *
 *     cipher     keyLength  revision  method
 *     RC4-40     5          2         StdSecurityRC4
 *     RC4-128    16         3         StdSecurityRC4
 *     AES-128    16         4         StdSecurityAESV2
 *     AES-256    32         6         StdSecurityAESV3
 *
 * A save raises QUErrEncryptionUnsupported for numbers that fit no cipher, and QUErrBadParameter when it needs a
 * password that is flagged as set but whose text is empty. It raises the header's version as revisions 2 to 4 need; for
 * the others, ask for one. */
#ifndef NIMBREL_STANDARD_SECURITY_H
#define NIMBREL_STANDARD_SECURITY_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Sizes in StdSecurityData. */
enum {
    /** What the `size` field holds. The record is longer: allocate and copy it by sizeof. */
    StdSecurityDataSize = 548,
    StdSecurityPasswordSize = 256
};

/** The methods of the crypt filter. Files with StdSecurityAESV1 cannot be written. */
enum { StdSecurityRC4 = 2, StdSecurityAESV1 = 5, StdSecurityAESV2 = 6, StdSecurityAESV3 = 7 };

/** The security data of the Standard handler, in a block of QUmalloc. Password bytes are used as they are given. */
typedef struct StdSecurityData {
    uint32_t size;
    /** Set this, or `recomputeOwner`, after changing a password. */
    QUBool recomputeUser;
    QUBool userPasswordRequired;
    /** Empty while it is not known. */
    char userPassword[StdSecurityPasswordSize];
    QUBool recomputeOwner;
    /** Without one, whatever opens the document also gives owner access. */
    QUBool ownerPasswordSet;
    /** Empty while it is not known. */
    char ownerPassword[StdSecurityPasswordSize];
    /** What the user may do: -4, less the QDPerm bits to be denied. */
    int32_t permissions;
    /** In bytes. */
    uint32_t keyLength;
    uint32_t revision;
    QUBool encryptMetadata;
    uint32_t method;
    QUBool embeddedFilesOnly;

    /* The handler works out the rest. */
    uint32_t version;
    uint8_t UE[32];
    uint8_t OE[32];
    uint8_t fileKey[32];
    uint8_t U[128];
    uint8_t O[128];
    uint8_t Perms[16];
} StdSecurityData;
static_assert(sizeof(StdSecurityData) == 920 && offsetof(StdSecurityData, version) == StdSecurityDataSize,
              "hosts fill this record");

/** Tells whether both passwords are set and are the same. With AES-256 one known text is enough to tell; if it passes
 *  for the other, that field receives it. */
NIMBREL_API QUBool StdSecurityCheckSamePW(StdSecurityData* data);

NIMBREL_END_C

#endif
