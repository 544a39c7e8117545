// The process-wide table of the handlers that supply appearances, one for each annotation subtype.
#pragma once

#include <nimbrel/annotations.h>

namespace nimbrel {

/// What the handler of the annotation's subtype answers; the null object when there is none to ask.
QabObj askHandlerForAppearance(QDAnnot annot, QUFixedRect* rect, uint32_t mode);

/// Forgets the handlers without calling them.
void QDAnnotHandlerRegistryFin();

}  // namespace nimbrel
