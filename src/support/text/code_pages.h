// Choosing a code page for a text, and the data of the table folder.
#pragma once

#include <nimbrel/text.h>

#include <vector>

#include "platform/code_page_conversion.h"
#include "support/bytes.h"

namespace nimbrel {

/// An unknown character set stands for the host's code page, and the other way round.
CodePage QUCharsetToCodePage(QUHostEncoding charset);
QUHostEncoding QUCodePageToCharset(CodePage page);
bool QUHostEncodingIsValid(QUHostEncoding charset);

bool QUCodePageCanEncode(CodePage page, char16_t unit);

/// The supported code pages, those that encode most of the text first. The double-byte ones are left out unless
/// the text has a CJK character.
std::vector<CodePage> QURankCodePagesForText(std::u16string_view text, CodePage preferred);

/// Western for Latin-1 text; otherwise the code page in which the text has the most two-byte characters.
CodePage QUGuessCodePageForUnicode(std::u16string_view text);

/// Reads "CPT.Tab" and remembers the folder, whose name ends in a slash. Fails when the table cannot be opened.
void QUResourceTablesLoad(const std::string& tableFolder);
void QUResourceTablesFree();

/// The ICC profile in "cmyk.dat"; empty when the file is missing or too short to be one.
Bytes QUCMYKDataLoad();

}  // namespace nimbrel
