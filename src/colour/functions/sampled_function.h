#pragma once

#include "colour/functions/function.h"

namespace nimbrel {

/// Reads the entries and the data that are peculiar to a function of type 0.
std::shared_ptr<QDFunctionRec> readSampledFunction(QabObj stream);

}  // namespace nimbrel
