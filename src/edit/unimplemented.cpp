// Functions that hosts find by name but that have never done anything.
#include <nimbrel/content_elements.h>

#include "support/error.h"

using namespace nimbrel;

namespace {

void refuse() {
    guarded([] { fail(error::NotImplemented); });
}

}  // namespace

void QDEAttrEnumTable() { refuse(); }
void QDEClipFlattenedEnumElems() { refuse(); }
void QDEContainerGetXAPMetadata() { refuse(); }
void QDEContainerSetXAPMetadata() { refuse(); }
void QDEContentAddPage() { refuse(); }
void QDEMergeResourcesDict() { refuse(); }
void QDEObjectDump() { refuse(); }
void QDEPSGetAttrs() { refuse(); }
void QDEPSSetData() { refuse(); }
void QDEPSSetDataStm() { refuse(); }
void QDEPurgeCache() { refuse(); }
