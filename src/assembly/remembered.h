// What operations on one document after another would otherwise work out again.
#pragma once

#include <nimbrel/types.h>

#include <optional>

#include "document/document.h"
#include "objects/change_count.h"
#include "support/complete.h"

namespace nimbrel {

/// An attachment of a document that holds what its changes have kept right, until anything else changes how pages,
/// fields, annotations or structure elements are linked.
///
///     auto& remembered = rememberedBy<FormIndex>(doc);
///     remembered.open();
///     remembered.obtain([&] { return FormIndex(form); }).append(field);
///     remembered.keep();
template <class T>
class Remembered {
public:
    explicit Remembered(QabDoc doc) : doc_(doc) {}

    /// Begins an operation that either keeps the value right or fails.
    void open() {
        if (changes_ != linkChangeCountOf(doc_)) value_.reset();
        changes_.reset();
    }

    /// Ends it.
    void keep() { changes_ = linkChangeCountOf(doc_); }

    template <class Make>
    T& obtain(Make make) {
        return value_ ? *value_ : value_.emplace(complete(make));
    }

    void objectsRenumbered(const ObjectRenumbering&) { value_.reset(); }

private:
    QabDoc doc_;
    std::optional<T> value_;
    /// How often the document's links had changed at the end of the last operation.
    std::optional<uint64_t> changes_;
};

template <class T>
Remembered<T>& rememberedBy(QDDoc doc) {
    return doc->attachments.obtain<Remembered<T>>(doc->objects);
}

}  // namespace nimbrel
