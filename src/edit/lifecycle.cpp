#include "edit/lifecycle.h"

#include "document/resources/resource_cache.h"
#include "edit/fonts/system_font.h"
#include "edit/object.h"
#include "edit/page_contents.h"
#include "edit/page_resources.h"
#include "edit/wrapper.h"
#include "objects/closing.h"
#include "objects/copy.h"

namespace nimbrel {

void QDEInit() {
    startRegistry();
    setClosingProc([](QabDoc doc) {
        QDEDocDetachObjects(doc);
        QDSysFontReleaseForDoc(doc);
        // Those of a document that was only opened for its objects; others have dropped theirs by now.
        QDResCachePurgeDoc(doc);
    });
    // A host may take a form to where other resources are around it.
    setCopiedProc([](QabObj source, QabObj copy, CopyTable& copies) {
        const Ref<Wrapper> form = findWrapper(QDETypeXObject, source);
        const std::vector<QabObj> lenders = form ? form->lenders() : std::vector<QabObj>();
        if (!lenders.empty()) giveBorrowedResources(copy, lenders, &copies);
    });
    QDEPageRecordListInit();
}

void QDEFin() {
    setClosingProc(nullptr);
    setCopiedProc(nullptr);
    QDSysFontPurgeTempFiles();
    destroyAllObjects();
    endScratchDoc();
}

}  // namespace nimbrel
