// Destroying the beads of a page or a thread that goes. A damaged bead does not stop either.
#pragma once

#include <nimbrel/articles.h>

#include <span>

namespace nimbrel {

/// Destroys the beads on pages; their threads go on with the beads that are left.
void QDPageDestroyBeads(std::span<const QabObj> pages);

/// Takes all beads of a thread off their pages and destroys them.
void destroyBeadsOf(QDThread thread);

}  // namespace nimbrel
