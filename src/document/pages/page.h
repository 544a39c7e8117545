// The record behind a QDPage.
#pragma once

#include <nimbrel/pages.h>

#include <cstring>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

#include "objects/access.h"
#include "objects/sources.h"
#include "support/ownership.h"

namespace nimbrel {

/// The bounds of what a page draws within its crop box. Threads that draw one page at once may all measure them.
class ContentBounds {
public:
    std::optional<QUFixedRect> get(const QUFixedRect& cropBox) const {
        const std::lock_guard lock(lock_);
        return std::memcmp(&cropBox_, &cropBox, sizeof cropBox) == 0 ? bounds_ : std::nullopt;
    }
    void set(const QUFixedRect& cropBox, std::optional<QUFixedRect> bounds) {
        const std::lock_guard lock(lock_);
        cropBox_ = cropBox;
        bounds_ = bounds;
    }
    void reset() { set({}, std::nullopt); }

private:
    mutable std::mutex lock_;
    QUFixedRect cropBox_{};
    std::optional<QUFixedRect> bounds_;
};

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
    int32_t number = 0;
    /// Null in a placeholder. Change it with setObject.
    QabObj object{};
    int32_t references = 0;

    /// Ask geometryOf.
    nimbrel::UpToDate<nimbrel::PageGeometry> geometry;

    /// The bounds of what the page draws, from the last time that they were measured until its contents change.
    nimbrel::ContentBounds contentBounds;
    /// A placeholder that stands in only until the file can be read again.
    bool awaitsFile = false;

    void setObject(QabObj newObject) {
        object = newObject;
        geometry.reread();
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

/// Drops what is known of the page's look, and tells everybody that its contents have changed.
void announceContents(QDPage page, EditableContent content, bool invalidateViews);

/// Runs a change of one page and then announces it with its outcome. A failure is raised after that.
void changePage(QDPage page, int16_t kind, const std::function<void()>& change);

/// The same for a change that is also announced before it is made.
void announceAndChangePage(QDPage page, int16_t kind, const std::function<void()>& change);

/// For an operation that gives a page an array of annotations that another page has.
void shareAnnotations(QDDoc doc, QabObj array);

/// Who must hear of changed contents before any listener does: the cache of display lists. Null for nobody.
void setDisplayListInvalidator(void (*invalidate)(QDPage page));

/// The pages of a document whose editable contents were read without a resource of this name, and would use it.
using PagesMissingResource = std::vector<ObjKey> (*)(QDDoc doc, QUAtom name);
void setMissingResourceFinder(PagesMissingResource find);

}  // namespace nimbrel
