// The editable contents of a document's pages.
#pragma once

#include <nimbrel/pages.h>

namespace nimbrel {

/// The document flag by which a host keeps the contents that it has released, however many they become.
inline constexpr uint32_t keepReleasedContents = 0x200000;

/// The document flag by which a pass over all pages keeps released contents from piling up.
inline constexpr uint32_t discardReleasedContents = 0x08000000;

/// Starts to follow changes of pages' contents.
void QDEPageRecordListInit();

/// Drops the contents that no host holds, as before a save.
void QDEDocReleasePageContents(QabDoc doc);

enum class PageLook { IsTheSame, HasChanged };

/// Makes the acquired content the page's contents. Returns false, and leaves the page as it was, on any failure. A
/// thumbnail goes with the old look.
bool writeBackContent(QDPage page, PageLook look);

/// Has the next reading of pages that were written back join their texts again.
void forgetWrittenPages(QDDoc doc);

/// Forgets the content of a page that goes or is replaced. What a host holds of it stays valid, apart from the page.
void QDPageDiscardQDEContent(QDDoc doc, QabObj page);

}  // namespace nimbrel
