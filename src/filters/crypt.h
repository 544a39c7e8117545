// The Crypt filter (ISO 32000-1, 7.4.10).
#pragma once

#include "support/files/file_range.h"

namespace nimbrel {

StreamPtr QUFilterOpenCrypt(StreamPtr source, std::unique_ptr<StreamDecryptor> decryptor);

}  // namespace nimbrel
