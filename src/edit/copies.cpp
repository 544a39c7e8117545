// Copies of the elements that hold more than values and counted references.
#include "edit/form.h"
#include "edit/images/image.h"
#include "objects/access.h"

using namespace nimbrel;

Ref<QDEElementRec> QDEImageRec::copy(uint32_t flags) const {
    auto copy = copyOf(*this, flags);
    if (isDict(inlineDict)) {
        copy->inlineDict = QabObjCopy(inlineDict, QDEScratchDocGet(), /*deep=*/true);
        copy->dictOwner = ownBundle(copy->inlineDict);
    }
    return copy;
}

Ref<QDEElementRec> QDEFormRec::copy(uint32_t flags) const {
    auto copy = copyOf(*this, flags);
    copy->forgetContent();
    return copy;
}
