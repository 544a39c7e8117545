// What the fuzz targets share.
#pragma once

#include <nimbrel/types.h>

#include "support/bytes.h"

namespace nimbrel::test {

/// Each target defines this. The library is started, and an error that it raises is no finding.
void fuzz(ByteView input);

/// Draws the page into a small bitmap, in a format and a quality that `variant` picks, and finds its words.
void drawAndExtract(QDDoc doc, int32_t pageNumber, size_t variant);

/// Takes the page apart into elements, asks where these are, and writes them back.
void rewriteContent(QDDoc doc, int32_t pageNumber);

}  // namespace nimbrel::test
