#include "edit/property_list.h"

#include "objects/access.h"
#include "objects/copy.h"

namespace nimbrel {

PropertyList::PropertyList(QabObj list, bool isInline) {
    if (isNull(list)) return;
    isInline_ = isInline;
    shared_ = QDEWrapperCacheLookup<QDEXObjectRec>(list);
}

PropertyList PropertyList::copy() const {
    const QabObj list = object();
    if (!isDict(list) || QabObjIsIndirect(list)) return *this;
    const QabObj copied = directCopyOf(list);
    return owner_ ? PropertyList(copied, std::make_shared<const InlineObject>(copied))
                  : PropertyList(copied, isInline_);
}

}  // namespace nimbrel
