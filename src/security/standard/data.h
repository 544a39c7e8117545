// What the parts of the Standard handler share about its record.
#pragma once

#include <nimbrel/standard_security.h>

#include <cstring>

#include "objects/crypt.h"
#include "support/bytes.h"

namespace nimbrel {

/// Every permission; the two lowest bits of P are always clear.
constexpr int32_t unrestricted = -4;

using PasswordField = char[StdSecurityPasswordSize];

/// Revisions 5 and 6 keep a random key under each password; those before derive the key from the user's.
inline bool usesAes256(const StdSecurityData& data) { return data.revision >= 5; }

inline std::string_view textOf(const PasswordField& field) { return {field, strnlen(field, sizeof field - 1)}; }

/// Cuts the text to the field. It may be the field's own.
void setText(PasswordField& field, std::string_view text);

/// A copy in a block of QUmalloc.
void* newRecord(const StdSecurityData& data);

/// The data in force; null unless they are the Standard handler's.
StdSecurityData* currentStandardData(QDDoc doc);

/// The data of the next save if they are the Standard handler's, or else those in force.
StdSecurityData* nextStandardData(QDDoc doc);

/// The owner's password if the document knows it, else the user's, else null.
const char* knownPassword(QDDoc doc);

/// The first part of the file identifier; empty when there is none.
std::string_view permanentFileId(QDDoc doc);

}  // namespace nimbrel
