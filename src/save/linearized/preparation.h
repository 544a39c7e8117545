// Changes that let each page, and each object, of a linearized file be read without fetching others.
#pragma once

#include "save/linearized/layout.h"
#include "save/save_job.h"

namespace nimbrel {

void prepareForLinearizing(const SaveJob& job, std::span<const QabObj> pages, Layout layout);

}  // namespace nimbrel
