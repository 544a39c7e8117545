// The boxes and the rotation of pages.

#include <algorithm>

#include "document/document.h"
#include "document/number_arrays.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/pages/page_tree_edit.h"
#include "geometry/public_types.h"
#include "support/atoms.h"
#include "support/files/read_watch.h"

namespace nimbrel {
namespace {

// C++ keeps the sign of the dividend in a remainder, hence the added full turn: -90 gives 270, and
// 450 gives 90. The result lies in 0 to 359, but need not be a multiple of 90.
int16_t reducedRotation(int16_t degrees) { return int16_t((degrees % 360 + 360) % 360); }

int16_t inheritedRotation(QabObj dict) {
    return reducedRotation(int16_t(asInt(QDDictGetInherited(dict, atom::Rotate)).value_or(0)));
}

/// Fewer than four numbers are no box.
std::optional<QUFixedRect> asBox(QabObj array) {
    if (!isArray(array) || lengthOf(array) < 4) return std::nullopt;
    QUFixedRect box{};
    QDArrayToFixedRect(array, &box);
    return box;
}

void writeBox(const QDPageRec& page, QUAtom name, const QUFixedRect& box) {
    QabDictPut(page.object, name, QDFixedRectToArray(page.doc->objects, &box));
}

QUFixedRect readMediaBox(const QDPageRec& page) {
    const ReadWatch reads(page.doc->file);
    if (const auto box = asBox(QDDictGetInherited(page.object, atom::MediaBox))) return *box;
    // An entry that could not be read looks like one that is missing. Without this check, a
    // passing read failure would put the default box into the page.
    raiseIf(reads.failure());
    // The entry written below mends the page and is no edit, so the document keeps the dirty state
    // it had.
    const KeepDirtyState repairIsNoChange(page.doc->objects);
    writeBox(page, atom::MediaBox, defaultMediaBox);
    return defaultMediaBox;
}

/// A box that is a single point, such as [0 0 0 0], was never filled in and would hide the whole page.
QUFixedRect unlessBlank(const QUFixedRect& box, const QUFixedRect& otherwise) {
    // Both extents have to be zero. A box without width but with some height is kept, and
    // `normalizeSides` widens it later.
    return box.left == box.right && box.bottom == box.top ? otherwise : box;
}

// Swaps sides that are the wrong way round and spreads equal ones, so that `low < high` holds
// afterwards. Sides of 10 and 4 become 4 and 10.
void normalizeSides(QUFixed& low, QUFixed& high) {
    constexpr QUFixed leastExtent = 3 * QUFixedOne;  // given
    if (low > high) std::swap(low, high);
    if (low != high) return;
    // Makes room for the addition below: sides that both lie at INT32_MAX would otherwise
    // overflow.
    low = std::min(low, INT32_MAX - leastExtent);
    high = low + leastExtent;
}

/// Null for any name but ArtBox, BleedBox and TrimBox.
std::optional<QUFixedRect>* optionalBox(PageGeometry& geometry, QUAtom name) {
    // The pointer leads into `geometry`, so it lasts no longer than that does. `readGeometry`
    // fills the boxes through it.
    switch (name) {
        case atom::ArtBox: return &geometry.artBox;
        case atom::BleedBox: return &geometry.bleedBox;
        case atom::TrimBox: return &geometry.trimBox;
        default: return nullptr;
    }
}

enum class YAxis { Up, Down };

// Each matrix moves the corner of the crop box that becomes the origin after rotation to (0, 0).
// For a crop box 600 wide and 800 high at the origin, rotation 90 and `YAxis::Up`, x' = y and y' =
// 600 - x: the point (600, 0) lands on (0, 0), and (0, 800) on (800, 600).
QUFixedMatrix pageMatrix(const PageGeometry& page, YAxis axis) {
    using Matrix = QUFixedMatrix;
    constexpr QUFixed one = QUFixedOne;
    // The binding goes by position, so these names have to follow the order of the fields in
    // QUFixedRect.
    const auto [left, top, right, bottom] = page.cropBox;
    const QUFixed minusLeft = fixedNegate(left), minusBottom = fixedNegate(bottom);
    const bool up = axis == YAxis::Up;
    switch (page.rotation) {
        case 0: return up ? Matrix{one, 0, 0, one, minusLeft, minusBottom} : Matrix{one, 0, 0, -one, minusLeft, top};
        case 90:
            return up ? Matrix{0, -one, one, 0, minusBottom, right} : Matrix{0, one, one, 0, minusBottom, minusLeft};
        case 180: return up ? Matrix{-one, 0, 0, -one, right, top} : Matrix{-one, 0, 0, one, right, minusBottom};
        case 270: return up ? Matrix{0, one, -one, 0, top, minusLeft} : Matrix{0, -one, -one, 0, top, right};
        // Reached by angles between the quarter turns, such as 45, which `reducedRotation` passes
        // on as they are.
        default: return {};
    }
}

void getPageMatrix(QDPage page, YAxis axis, QUFixedMatrix* matrix) {
    guarded([&] {
        require(page != nullptr);
        // A null `matrix` is accepted and nothing is computed for it, whereas a null page is an
        // error.
        if (matrix) *matrix = pageMatrix(geometryOf(page), axis);
    });
}

/// The crop box never reaches beyond the media box, whatever the file states, and is the same where that states none.
QUFixedRect readCropBox(QabObj page, const QUFixedRect& mediaBox) {
    const QUFixedRect stated = asBox(QDDictGetInherited(page, atom::CropBox)).value_or(mediaBox);
    // A blank crop box has to be replaced before the boxes are intersected, or the blank would
    // win.
    QUFixedRect cropBox = common(unlessBlank(stated, mediaBox), mediaBox);
    QDFixedRectNormalize(&cropBox);
    return cropBox;
}

PageGeometry readGeometry(const QDPageRec& page) {
    PageGeometry geometry{.rotation = inheritedRotation(page.object)};
    // The media box comes first, because the crop box falls back to it and is cut to it. A blank
    // media box is replaced in the result alone; the page keeps its entry.
    geometry.mediaBox = unlessBlank(readMediaBox(page), defaultMediaBox);
    geometry.cropBox = readCropBox(page.object, geometry.mediaBox);
    QDFixedRectNormalize(&geometry.mediaBox);
    // These three come from the page itself, not from the nodes above it, and are kept as stated,
    // neither cut to the media box nor normalized.
    for (const QUAtom name : {atom::ArtBox, atom::BleedBox, atom::TrimBox})
        *optionalBox(geometry, name) = asBox(get(page.object, name));
    return geometry;
}

}  // namespace

void QDFixedRectNormalize(QUFixedRect* box) {
    normalizeSides(box->left, box->right);
    normalizeSides(box->bottom, box->top);
}

PageGeometry geometryOf(QDPage page) {
    constexpr QUFixedRect placeholderBox = {0, 100 * QUFixedOne, 100 * QUFixedOne, 0};
    // The cached value is used where there is one, and the function below computes it otherwise.
    return page->geometry.get([&] {
        if (isDict(page->object)) return readGeometry(*page);
        // The object is no dictionary any more, so the last geometry known stands in for it, or a
        // square of 100 units if there was none.
        return page->geometry.last().value_or(PageGeometry{placeholderBox, placeholderBox});
    });
}

}  // namespace nimbrel

using namespace nimbrel;

void QDPageGetMediaBox(QDPage page, QUFixedRect* box) {
    guarded([&] {
        require(page && box);
        *box = geometryOf(page).mediaBox;
    });
}

void QDPageGetCropBox(QDPage page, QUFixedRect* box) { QDPageGetBox(page, atom::CropBox, box); }

// The box is filled in either way; the result tells whether it was stated. A page without a
// TrimBox gives its crop box and false. CropBox itself gives true even where it comes from the
// media box.
QUBool QDPageGetBox(QDPage page, QUAtom name, QUFixedRect* box) {
    return guarded([&]() -> QUBool {
        require(page && box);
        PageGeometry geometry = geometryOf(page);
        const auto* optional = optionalBox(geometry, name);
        const bool present = optional && optional->has_value();
        *box = present ? **optional : geometry.cropBox;
        return present || name == atom::CropBox;
    });
}

void QDPageSetMediaBox(QDPage page, const QUFixedRect* box) {
    guarded([&] {
        require(box != nullptr);
        announceAndChangePage(page, QDPageMediaBoxSet, [&] { writeBox(*page, atom::MediaBox, *box); });
    });
}

void QDPageSetCropBox(QDPage page, const QUFixedRect* box) { QDPageSetBox(page, atom::CropBox, box); }

void QDPageSetBox(QDPage page, QUAtom name, const QUFixedRect* box) {
    guarded([&] {
        require(page && box);
        // An empty geometry that serves to check the name. MediaBox is refused here, as it has a
        // setter and a notification of its own.
        PageGeometry names;
        require(name == atom::CropBox || optionalBox(names, name), error::Internal);
        announceAndChangePage(page, QDPageBoxSet, [&] {
            const Uninterrupted change;
            writeBox(*page, name, *box);
            // The stored thumbnail shows the page as it was cropped before. The other boxes do not
            // alter what it shows.
            if (name == atom::CropBox) QabDictRemove(page->object, atom::Thumb);
        });
    });
}

int16_t QDPageGetRotate(QDPage page) {
    return guarded([&] { return page ? geometryOf(page).rotation : int16_t{0}; });
}

void QDPageSetRotate(QDPage page, int16_t degrees) {
    guarded([&] {
        announceAndChangePage(page, QDPageRotationSet, [&] {
            const int16_t rotation = reducedRotation(degrees);
            if (rotation == geometryOf(page).rotation) return;
            // Zero has to be written out where the parent hands down another rotation: below a
            // node with /Rotate 90, a page without an entry would still be turned. Elsewhere a
            // null value, which in a PDF dictionary equals a missing entry, does for zero.
            const bool needsEntry = rotation != 0 || inheritedRotation(get(page->object, atom::Parent)) != 0;
            QabDictPut(page->object, atom::Rotate, needsEntry ? makeInt(rotation) : nullObj);
            QabDictRemove(page->object, atom::Thumb);
        });
    });
}

void QDPageGetDefaultMatrix(QDPage page, QUFixedMatrix* matrix) { getPageMatrix(page, YAxis::Up, matrix); }

void QDPageGetFlippedMatrix(QDPage page, QUFixedMatrix* matrix) { getPageMatrix(page, YAxis::Down, matrix); }
