// Marked content as it is in the editable content of pages.
#pragma once

#include "edit/content.h"

namespace nimbrel {

/// The MCID of a container; empty for one that is in no structure.
std::optional<int32_t> mcidOf(const QDEContainerRec& container);

/// The container with that MCID in a page's own contents, or in the stream of a form that the page draws. Null when
/// there is none. It belongs to the page's content, which the library keeps for a while.
QDEContainerRec* QDSPageFindMCContainer(QabObj page, QabObj stream, int32_t mcid);

}  // namespace nimbrel
