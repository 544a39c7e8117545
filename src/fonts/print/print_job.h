// What the printing of a document's pages as PostScript does for their text.
#pragma once

#include <nimbrel/document.h>

#include "platform/device_context.h"

namespace nimbrel {

/// Starts the fonts of a new job, anew if the job has some already. Other jobs may print the document meanwhile.
void QDPSFontCacheAdd(QDDoc document, const DeviceContext& printer);
/// Sends the abbreviations that the fonts and the text rely on. Each page needs them, and the first one before its
/// fonts.
void QDPSSendProcSet(DeviceContext& printer);

}  // namespace nimbrel
