#include "edit/lifecycle.h"

#include "document/resources/resource_cache.h"
#include "edit/fonts/system_font.h"
#include "edit/object.h"
#include "edit/page_contents.h"
#include "edit/wrapper.h"
#include "objects/closing.h"

namespace nimbrel {

void QDEInit() {
    startRegistry();
    setClosingProc([](QabDoc doc) {
        QDEDocDetachObjects(doc);
        QDSysFontReleaseForDoc(doc);
        // Those of a document that was only opened for its objects; others have dropped theirs by now.
        QDResCachePurgeDoc(doc);
    });
    QDEPageRecordListInit();
}

void QDEFin() {
    setClosingProc(nullptr);
    QDSysFontPurgeTempFiles();
    destroyAllObjects();
    endScratchDoc();
}

}  // namespace nimbrel
