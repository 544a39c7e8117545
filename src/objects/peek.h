// Learning what an indirect object is without loading it, for walks over more objects than are worth keeping.
#pragma once

#include <nimbrel/objects.h>

namespace nimbrel {

/// What isDict answers, but an object that is not loaded stays so when it lies in an object stream.
bool isDictUnloaded(QabObj object);

}  // namespace nimbrel
