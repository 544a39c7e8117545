// The file that holds the data of streams made through the interface. It only grows by itself.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

uint32_t temporaryDataSize(QabDoc doc);

/// Makes the file anew, with the data that streams still have. Whoever is reading others keeps the old file.
void dropUnusedTemporaryData(QabDoc doc);

}  // namespace nimbrel
