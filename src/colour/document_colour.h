#pragma once

#include "colour/colour_context.h"
#include "document/document.h"

namespace nimbrel {

/// The colour context of a document. It is made on first use and freed when the document closes.
inline QCColorContext* documentColorContext(QDDoc doc) { return &doc->attachments.obtain<QCColorContext>(); }

}  // namespace nimbrel
