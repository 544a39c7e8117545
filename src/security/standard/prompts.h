// The Standard handler's procedures that reach the user through the host's viewer table. Without it they answer false.
#pragma once

#include <nimbrel/security.h>

namespace nimbrel {

/// Asks for the password that an operation on a kind of object needs.
QUBool StdSecurityGetAuthDataEx(QDDoc doc, int32_t kind, int32_t operation, void** authData);

/// Lets the user edit a copy of the next save's settings, which the caller then owns.
QUBool StdSecurityUpdateSecurityData(QDDoc doc, QUAtom* handler, void** securityData);

QUBool StdSecurityDisplaySecurityData(QDDoc doc, QUAtom handler);

/// Asks, up to three times, for the password of the embedded files.
QUBool StdSecurityCryptFilterAuthorize(QabDoc objects, QUAtom filter, QabObj encrypt, QUBool encrypting,
                                       QUBool mayPrompt);

}  // namespace nimbrel
