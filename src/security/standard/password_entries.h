// Which of a record's entries a save computes afresh. A document that was opened with one password does not know the
// other, so the entries that need that one are kept, and a change that would make them wrong is refused.
#pragma once

#include "security/standard/data.h"

namespace nimbrel {

/// Readies O, U, the file key and what goes with them. Throws if that needs a password whose text is not known.
void computePasswordEntries(QDDoc doc, StdSecurityData& data);

/// The same, whatever the recompute requests say, for a record that asks for AES-256; any other is left alone.
void StdSecurityComputeAES256Entries(QDDoc doc, StdSecurityData& data);

}  // namespace nimbrel
