#include "edit/lifecycle.h"

#include "edit/fonts/font.h"
#include "edit/object.h"
#include "edit/page_contents.h"
#include "edit/wrapper.h"
#include "objects/closing.h"

namespace nimbrel {

void QDEInit() {
    QDEObjRegistryInit();
    setClosingProc([](QabDoc doc) {
        QDEFontsDropDoc(doc);
        QDEDocDetachObjects(doc);
        QDSysFontReleaseForDoc(doc);
    });
    QDEPageRecordListInit();
}

void QDEFin() {
    setClosingProc(nullptr);
    QDSysFontPurgeTempFiles();
    destroyAllObjects();
    QDEScratchDocFin();
}

}  // namespace nimbrel
