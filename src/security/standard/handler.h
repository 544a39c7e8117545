// The Standard security handler, which protects a document with a user's and an owner's password.
#pragma once

#include <nimbrel/security.h>

namespace nimbrel {

extern const QDCryptHandler standardHandler;

}  // namespace nimbrel
