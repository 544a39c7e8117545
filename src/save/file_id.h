// The file identifier of a save (ISO 32000-1, 14.4).
#pragma once

#include <string>

#include "document/document.h"

namespace nimbrel {

/// The document's permanent identifier, and a new one for this revision.
class FileId {
public:
    /// A document without an identifier is given one at once, since keys are derived from it.
    explicit FileId(QDDoc doc);

    size_t permanentLength() const { return permanent_.size(); }
    /// A new direct array of both parts.
    QabObj makeArray() const;

private:
    QabDoc objects_;
    std::string permanent_;
    std::string revision_;
};

}  // namespace nimbrel
