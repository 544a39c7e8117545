// The record behind a QDWordFinder.
#pragma once

#include "objects/sources.h"
#include "support/ownership.h"
#include "text/word.h"

struct QDWordFinderRec {
    static constexpr int32_t noPage = -1;

    QDDoc doc;
    nimbrel::Alphabet alphabet;
    uint16_t algorithmVersion;

    /// The words of one page.
    nimbrel::WordList list;
    int32_t page = noPage;
    /// Another page takes the number when pages before it are inserted or deleted.
    QabObj pageObject{};
    /// Of a list of all words. That of the visible ones is found anew on each request.
    nimbrel::Sources sources;
};

namespace nimbrel {

using WordFinderPtr = Owned<QDWordFinder, QDWordFinderDestroy>;

/// To be called when the document's font records are freed. The words that hosts hold stay, without their fonts.
void detachWordListsFromFonts(QDDoc doc);

}  // namespace nimbrel
