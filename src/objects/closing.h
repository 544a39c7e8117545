// Lets an upper layer act before the objects of a document go.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Has a procedure called with each document that closes, while its objects can still be read. Null removes it.
void setClosingProc(void (*proc)(QabDoc doc));

}  // namespace nimbrel
