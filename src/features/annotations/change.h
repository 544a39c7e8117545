// What the setters of annotations share.
#pragma once

#include <nimbrel/annotations.h>
#include <nimbrel/objects.h>

#include "support/plugins/notifications.h"

namespace nimbrel {

/// The body of a setter: runs the change between its two notifications, and raises a failure after the second.
template <class Change>
void changeAnnot(QDAnnot annot, QUAtom key, Change change) {
    guarded([&] {
        const auto checked = [&] {
            require(QabObjGetType(annot) == QabDict, error::ExpectedDict);
            change();
        };
        runAnnounced([&] { QDAnnotNotifyWillChange(annot, key); }, checked,
                     [&](QUErrorCode failure) { QDAnnotNotifyDidChange(annot, key, failure); });
    });
}

}  // namespace nimbrel
