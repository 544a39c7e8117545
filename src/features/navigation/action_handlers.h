// The process-wide list of the handlers that copy and paste actions.
#pragma once

#include <nimbrel/actions.h>

namespace nimbrel {

/// The first handler that was registered for the subtype, or null.
QDActionHandler* QDGetActionHandlerByType(QUAtom subtype);

/// Tells every handler that it is no longer needed, and forgets it. Others may be registered afterwards.
void QDActionHandlerRegistryFin();

}  // namespace nimbrel
