#include "edit/lifecycle.h"

#include "edit/object.h"
#include "edit/page_contents.h"
#include "edit/wrapper.h"
#include "objects/closing.h"

namespace nimbrel {

void QDEInit() {
    QDEObjRegistryInit();
    setClosingProc([](QabDoc doc) { QDEDocDetachObjects(doc); });
    QDEPageRecordListInit();
}

void QDEFin() {
    setClosingProc(nullptr);
    destroyAllObjects();
    QDEScratchDocFin();
}

}  // namespace nimbrel
