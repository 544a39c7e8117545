// Functions that hosts find by name but that have never done anything.
#include <nimbrel/content_elements.h>
#include <nimbrel/content_images.h>
#include <nimbrel/content_pages.h>

#include "support/error.h"

using namespace nimbrel;

namespace {

// Fails inside guarded, as the functions that do real work do, so that a host learns of this error
// in the same way as of others.
void refuse() {
    guarded([] { fail(error::NotImplemented); });
}

}  // namespace

// These two return 0 without raising an error, so a host gets no sign that nothing was done.
int32_t QDEElementGetAllVisibilities() { return 0; }
int32_t QDEElementMakeVisible() { return 0; }

// From here on nothing is returned, and the error is the only answer that a host gets.
void QDEAttrEnumTable() { refuse(); }
void QDEClipFlattenedEnumElems() { refuse(); }
void QDEContainerGetXAPMetadata() { refuse(); }
void QDEContainerSetXAPMetadata() { refuse(); }
void QDEContentAddPage() { refuse(); }
void QDEImageGetMatteArray() { refuse(); }
void QDEImageSetMatteArray() { refuse(); }
void QDEMergeResourcesDict() { refuse(); }
void QDEObjectDump() { refuse(); }
void QDEPSCreate() { refuse(); }
void QDEPSCreateFromQabObj() { refuse(); }
void QDEPSGetAttrs() { refuse(); }
void QDEPSGetData() { refuse(); }
void QDEPSGetDataStm() { refuse(); }
void QDEPSSetData() { refuse(); }
void QDEPSSetDataStm() { refuse(); }
void QDEPurgeCache() { refuse(); }
void QDPageRegisterForQDEContentNotCached() { refuse(); }
void QDPageUnRegisterForQDEContentNotCached() { refuse(); }
void QDPageSuspendQDEContentChanged() { refuse(); }
void QDPageResumeQDEContentChanged() { refuse(); }
