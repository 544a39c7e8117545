#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Makes the document's progressive draws fail, before the fonts and colours that they draw with are dropped.
void abandonProgressiveDraws(QDDoc doc);

}  // namespace nimbrel
