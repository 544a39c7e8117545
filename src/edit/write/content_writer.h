// Turns the elements of a content back into a content stream.
//
// The stream is written afresh and not patched, so it need not have the operators that it was read from:
// - Clips are written in the space of the content, and each matrix as it is inside a level of q and Q. So no errors add
//   up, and an element that is read back has the matrix that it had before.
// - Levels stay open for as long as the elements that follow can use them, and may end after a marked-content sequence
//   in which they began.
// - Numbers have the digits that it takes to read the same float or fixed-point number again. With one digit less, an
//   edge that lies between two pixels can move by one.
#pragma once

#include <nimbrel/content_images.h>

#include <optional>
#include <span>

#include "edit/content.h"
#include "objects/crypt.h"

namespace nimbrel {

/// The flags of QDEContentToQabObj that tell what a content is for. Without them, texts without runs are left out.
inline constexpr uint32_t writeKind = QDEWriteForPage | QDEWriteForForm;

struct WrittenContent {
    /// A new indirect stream.
    QabObj stream;
    /// A new dictionary.
    QabObj resources;
    /// For a content that belongs to the target, and may be written again.
    std::vector<StandIn> standIns;
};

/// Writes a content into `target`; see QDEContentToQabObj. With `keyOwner` the data can be moved to that stream.
WrittenContent QDEContentWrite(QDEContentRec& content, uint32_t flags, const QDEContentAttrs* attributes, QabDoc target,
                               std::span<const QDEFilterSpec> filters = {}, std::optional<ObjectId> keyOwner = {});

}  // namespace nimbrel
