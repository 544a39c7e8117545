// The editable contents of a document's pages.
#pragma once

#include <nimbrel/content_images.h>
#include <nimbrel/pages.h>

#include <functional>
#include <vector>

#include "edit/content.h"

namespace nimbrel {

/// The document flag by which a host keeps the contents that it has released, however many they become.
inline constexpr uint32_t keepReleasedContents = 0x200000;

/// Starts to follow changes of pages' contents.
void QDEPageRecordListInit();

/// Drops the contents that no host holds, and has the next reading of pages that were written back join their texts
/// again. For a document that moves to a saved file.
void QDEDocReleasePageContents(QabDoc doc);

/// The content of a page, read afresh.
Ref<QDEContentRec> readPageContent(QabObj page);

/// With which filters the contents of a page can be written back.
std::vector<QDEFilterSpec> QDEPageContentReadFilters(QabObj contents);

/// Whether a host holds the content of a page, with changes that may not be meant for a file yet.
bool isContentHeld(QDPage page);

/// Writes the content that is held back to its page. `beforeChange` is called when everything is written but not on the
/// page yet, and only a shortage of memory can still keep it from there.
void writeContents(
    QDPage page, const std::function<void()>& beforeChange = [] {});

/// Gives a page other contents and resources, or fails and leaves it as it was.
void exchangeContents(QDPage page, QabObj contents, QabObj resources);

/// Forgets the content of a page that goes or is replaced. What a host holds of it stays valid, apart from the page.
void QDPageDiscardQDEContent(QDDoc doc, QabObj page);

}  // namespace nimbrel
