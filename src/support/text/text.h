// Text objects as the library makes, owns and reads them.
#pragma once

#include <nimbrel/text.h>

#include "platform/code_page_conversion.h"
#include "support/ownership.h"
#include "support/text/pdf_text.h"

namespace nimbrel {

using TextPtr = Owned<QUText, QUTextDestroy>;

/// A new text, which ends at the first zero.
TextPtr makeText(std::u16string_view unicode);
/// The text's own UTF-16, valid until the text changes.
std::u16string_view unicodeOf(QUText text);
std::string utf8Of(QUText text);
inline void setUtf8(QUText text, const std::string& utf8) { QUTextSetUnicode(text, utf8.c_str(), QUUTF8); }
/// The text as a PDF text string.
std::string pdfStringOf(QUText text);

/// Frees the texts that are still alive.
void freeTexts();

}  // namespace nimbrel
