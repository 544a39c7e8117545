// The layers of copied pages.
#pragma once

#include "document/document.h"
#include "objects/cross_copy.h"

namespace nimbrel {

/// Makes the copies of the source's groups groups of the destination, in the states that they have in the source, and
/// adds what the source's default configuration says about them to the destination's.
void QDDocMergeOptionalContent(QDDoc destination, QDDoc source, const QDCopyTable& copies);

}  // namespace nimbrel
