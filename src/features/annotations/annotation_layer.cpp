// Annotations as optional content (ISO 32000-1, 8.11.3.3).
#include <nimbrel/annotations.h>

#include "objects/access.h"
#include "support/error.h"

using namespace nimbrel;

QDOCMD QDAnnotGetOCMD(QDAnnot annot) {
    return guarded([&] { return QabDictKnown(annot, atom::OC) ? QDOCMDGetFromQabObj(get(annot, atom::OC)) : nullptr; });
}

// Runs under guarded alone and not through changeAnnot, as the setters for title or colour do.
void QDAnnotSetOCMD(QDAnnot annot, QDOCMD membership) {
    guarded([&] { QabDictPut(annot, atom::OC, QDOCMDGetQabObj(membership)); });
}

void QDAnnotRemoveOCMD(QDAnnot annot) { QabDictRemove(annot, atom::OC); }

QUBool QDAnnotIsCurrentlyVisible(QDAnnot annot, QDOCContext context) {
    return guarded([&] {
        // The list ends with a null pointer. An annotation without a membership is visible, and
        // the context is then not consulted.
        QDOCMD memberships[] = {QDAnnotGetOCMD(annot), nullptr};
        return !memberships[0] || QDOCMDsAreCurrentlyVisible(memberships, context);
    });
}
