// Destroying the beads of a page or a thread that goes. A damaged bead does not stop either.
#pragma once

#include <nimbrel/articles.h>

namespace nimbrel {

/// Destroys the beads on a page; their threads go on with the beads that are left.
void QDPageDestroyBeads(QabObj page);

/// Takes all beads of a thread off their pages and destroys them.
void destroyBeadsOf(QDThread thread);

}  // namespace nimbrel
