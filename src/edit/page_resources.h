// What draws with the resources of a page for want of its own: forms, tiling patterns, soft masks, Type 3 fonts and the
// appearances of annotations. They are given what they use before the page gets new resources. Anything more would keep
// in the file what a host has removed.
#pragma once

#include <nimbrel/types.h>

#include "objects/access.h"

namespace nimbrel {

/// Gives a stream without resources those that it uses of its surroundings, and so on for all that it draws with them.
void inheritResources(QabObj stream, QabObj resources);

/// The same for a Type 3 font, which every page may lend some more. The document does not count as changed by that.
void QDEParserType3Resources(QabObj font, QabObj resources);

/// The same for all that a page or a form leads to. Objects in `finished` have been looked at before.
void handDownResources(QabObj owner, QabObj resources, VisitedSet& finished);

}  // namespace nimbrel
