#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Tells the object writer which streams are attached files, since those may have a crypt filter of their own.
void listEmbeddedFiles(QDDoc doc);

}  // namespace nimbrel
