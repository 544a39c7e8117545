// The record behind a QDWordFinder.
#pragma once

#include "support/ownership.h"
#include "text/word.h"

struct QDWordFinderRec {
    static constexpr int32_t noPage = -1;

    QDDoc doc;
    nimbrel::Alphabet alphabet;
    uint16_t algorithmVersion;

    /// The words of one page, and what they were found under.
    nimbrel::WordList list;
    int32_t page = noPage;
    /// Another page takes the number when pages before it are inserted or deleted.
    QabObj pageObject{};
    QUFixedRect cropBox{};
    /// The list is found anew on the next request: the page has changed, or visibility had a say in it.
    bool stale = false;
};

namespace nimbrel {

using WordFinderPtr = Owned<QDWordFinder, QDWordFinderDestroy>;

/// Listens for the changes of pages that make word lists stale.
void QDWordFinderRegisterHooks();

/// To be called when the document's font records are freed. The words that hosts hold stay, without their fonts.
void detachWordListsFromFonts(QDDoc doc);

}  // namespace nimbrel
