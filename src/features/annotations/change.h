// What the setters of annotations share.
#pragma once

#include <nimbrel/annotations.h>
#include <nimbrel/objects.h>

#include "support/error.h"

namespace nimbrel {

/// The body of a setter: runs the change between its two notifications, and raises a failure after the second.
template <class Change>
void changeAnnot(QDAnnot annot, QUAtom key, Change change) {
    guarded([&] {
        QDAnnotNotifyWillChange(annot, key);
        const QUErrorCode failure = attempt([&] {
            require(QabObjGetType(annot) == QabDict, error::ExpectedDict);
            change();
        });
        QDAnnotNotifyDidChange(annot, key, failure);
        raiseIf(failure);
    });
}

}  // namespace nimbrel
