// The record behind a QDTextSelect.
#pragma once

#include <nimbrel/selections.h>

#include "text/word_finder.h"

struct QDTextSelectRec {
    QDDoc doc;
    /// The page's object, which outlasts changes of its number. The document keeps the handle up to date.
    std::shared_ptr<const QabObj> page;
    std::vector<QDTextSelectRange> ranges;
    /// Present once it is known.
    std::optional<QUFixedRect> bounds;
    QDTextSelect next = nullptr;
};

namespace nimbrel {

/// The words that the ranges of a selection count, for as long as this lives.
class SelectableWords {
public:
    SelectableWords(QDDoc doc, int32_t page) : finder_(QDDocCreateWordFinderUCS(doc, 0, 0, nullptr)) {
        QDWordFinderAcquireVisibleWordList(finder_.get(), page, nullptr, nullptr, nullptr, nullptr, nullptr);
    }

    int32_t count() const { return int32_t(finder_->list.words.size()); }
    QDWordRec& operator[](int32_t index) const { return finder_->list.words[index]; }

    /// The bounds of the words that the ranges hold.
    QUFixedRect boundsOf(std::span<const QDTextSelectRange> ranges) const;

private:
    WordFinderPtr finder_;
};

}  // namespace nimbrel
