/*
 * Gives Little CMS a context whose memory comes from the library's own allocation functions, and
 * shares that one context among all callers.
 */
#include "filters/colour_engine_memory.h"

#include <lcms2_plugin.h>

#include "support/error.h"
#include "support/library_memory.h"

namespace nimbrel {
namespace {

cmsContext makeContext() {
    cmsPluginMemHandler memory{};
    memory.base = {cmsPluginMagicNumber, LCMS_VERSION, cmsPluginMemHandlerSig, nullptr};
    // Little CMS derives its other allocation functions from these three.
    memory.MallocPtr = [](cmsContext, cmsUInt32Number size) { return mallocForLibrary(size); };
    memory.ReallocPtr = [](cmsContext, void* block, cmsUInt32Number size) { return reallocForLibrary(block, size); };
    memory.FreePtr = [](cmsContext, void* block) { freeForLibrary(block); };
    const cmsContext context = cmsCreateContext(&memory, nullptr);
    require(context != nullptr, error::OutOfMemory);
    return context;
}

}  // namespace

cmsContext colourEngineContext() {
    // Made on the first call; if that throws, the next call tries again.
    static const cmsContext context = makeContext();
    return context;
}

}  // namespace nimbrel
