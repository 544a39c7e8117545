// File specifications, as far as the layers below need them.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// The ExternalPathResolver for streams that keep their data in another file. Only local files are named.
QUPathName localPathOfFileSpec(QabObj fileSpec, QUPathName base);

}  // namespace nimbrel
