// The record behind a QDPage.
#pragma once

#include <nimbrel/pages.h>

#include <functional>
#include <optional>
#include <vector>

#include "objects/access.h"
#include "objects/sources.h"
#include "support/ownership.h"

namespace nimbrel {

/// The boxes and the rotation of a page, its own or inherited.
struct PageGeometry {
    QUFixedRect mediaBox{};
    QUFixedRect cropBox{};
    /// Present when the page's own dictionary has them.
    std::optional<QUFixedRect> artBox, bleedBox, trimBox;
    /// 0 to 359 degrees.
    int16_t rotation = 0;
};

}  // namespace nimbrel

struct QDPageRec {
    QDDoc doc = nullptr;
    /// Ask QDPageGetNumber. This one is -1 for a page that has left the tree, and may have come back since.
    int32_t number = 0;
    /// Null in a placeholder. Change it with setObject.
    QabObj object{};
    int32_t references = 0;

    /// Ask geometryOf.
    nimbrel::UpToDate<nimbrel::PageGeometry> geometry;

    /// Of what the page's contents draw inside the crop box; null for contents that break off.
    nimbrel::UpToDate<std::optional<QUFixedRect>> contentBounds;
    /// Why this is a placeholder, if that may pass; or 0. The next look at the page tries again.
    QUErrorCode passingFailure = 0;

    void setObject(QabObj newObject) {
        object = newObject;
        geometry.reread();
        contentBounds.reread();
    }
};

namespace nimbrel {

/// Holds one reference of a page.
using PagePtr = Owned<QDPage, QDPageRelease>;

inline PagePtr acquirePage(QDDoc doc, int32_t number) { return PagePtr(QDDocAcquirePage(doc, number)); }

/// Finds the object of page `number` for a record. Fails if the page cannot be read.
void QDDocBuildPageRecord(QDDoc doc, int32_t number, QDPage page);

/// As the page's object has them now. A page without a media box is given one; a placeholder keeps what it had.
PageGeometry geometryOf(QDPage page);

inline bool QDPageIsInUse(QDPage page) { return page && page->references > 0; }

/// Orders the sides, and gives a box without width or height 3 points of it.
void QDFixedRectNormalize(QUFixedRect* box);

/// What the editable content of a page is worth after a change of the page's contents.
enum class EditableContent { IsOutdated, IsCurrent };

/// Tells everybody that the page's contents have changed.
void announceContents(QDPage page, EditableContent content, bool invalidateViews);

/// Runs a change of one page and then announces it with its outcome. A failure is raised after that.
void changePage(QDPage page, int16_t kind, const std::function<void()>& change);

/// The same for a change that is also announced before it is made.
void announceAndChangePage(QDPage page, int16_t kind, const std::function<void()>& change);

/// Has the pages looked through again for arrays of annotations that several share.
void forgetSharedAnnotations(QDDoc doc);

/// The pages of a document whose editable contents were read without a resource of this name, and would use it.
using PagesMissingResource = std::vector<ObjKey> (*)(QDDoc doc, QUAtom name);
void setMissingResourceFinder(PagesMissingResource find);

}  // namespace nimbrel
