#pragma once

#include <lcms2.h>

namespace nimbrel {

/// The context in which Little CMS tells the call when it runs out of memory. Its functions answer null then, just as
/// for a damaged profile.
cmsContext colourEngineContext();

}  // namespace nimbrel
