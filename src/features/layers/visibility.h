// What a walk over page content needs of optional content, beside <nimbrel/optional_content.h>.
#pragma once

#include <nimbrel/optional_content.h>

#include "support/ownership.h"

namespace nimbrel {

using OCContextPtr = Owned<QDOCContext, QDOCContextFree>;

/// Enters marked content with these properties, which may be any object; QDOCContextPopOCMD leaves it.
void QDOCContextPushOCDict(QDOCContext context, QabObj properties);

/// As QDOCContextXObjectIsVisible, but it judges each layer once however often the walk meets it.
bool isXObjectShown(QDOCContext context, QabObj xobject);

}  // namespace nimbrel
