/*
 * Goes through the page contents to learn how large images are drawn and to shrink what the pages
 * carry. `PageScan` walks one page's elements, moves long paths and records image uses in
 * `job.imageUses`, from which image recoding later takes its scale. `PagesPass` then writes a page
 * with moved paths anew, or else takes XObjects that it does not draw out of its resources. Images
 * that the scan cannot measure, such as those inside forms or on pages left alone, are marked to
 * keep their size.
 */
#include "save/optimize_pages.h"

#include <nimbrel/content_pages.h>

#include <cmath>

#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "edit/form.h"
#include "edit/images/image.h"
#include "edit/page_contents.h"
#include "edit/write/content_writer.h"
#include "save/page_xobjects.h"
#include "save/path_reboxing.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// Shorter paths would not gain by being moved.
constexpr size_t shortPathWords = 16;  // given

/// Goes through the content of one page.
class PageScan {
public:
    /// `unit` is how many usual units one of the page's takes.
    PageScan(ImageUses& uses, const QUFixedRect& cropBox, float unit)
        : uses_(uses),
          unit_(unit),
          pageWidth_(unit * (QUFixedToFloat(cropBox.right) - QUFixedToFloat(cropBox.left))),
          pageHeight_(unit * (QUFixedToFloat(cropBox.top) - QUFixedToFloat(cropBox.bottom))) {}

    /// Tells whether paths were moved.
    bool QDOptScanPageContent(const QDEContentRec& content) {
        const ContentLevel level;
        bool changed = false;
        // The `|=` does not short-circuit: elements after the first moved path must still be
        // scanned, or their images would go unrecorded.
        for (const Ref<QDEElementRec>& element : content.elements) changed |= scan(element.get());
        return changed;
    }

    // Meaningful after the scan. `removeUnused` drops what this denies.
    bool draws(QabObj xobject) const { return drawn_.contains(xobject); }

private:
    // Groups with inner content are entered, but a form is just noted as drawn. Images inside it
    // are covered by `keepSizesBelow`. An inline image has no XObject and leaves no record.
    bool scan(QDEElementRec* element) {
        if (auto* path = as<QDEPathRec>(element))
            return path->segments.size() > shortPathWords && QDOptReboxPath(*path);
        if (const QDEContentRec* inner = contentIn(*element)) return QDOptScanPageContent(*inner);
        if (const auto* form = as<QDEFormRec>(element)) drawn_.insert(form->xobject->object);
        if (const auto* image = as<QDEImageRec>(element); image && image->xobject.get()) {
            drawn_.insert(image->xobject->object);
            noteUse(image->xobject->object, image->realMatrix);
        }
        return false;
    }

    // Merges one drawing into the image's record. Several drawings on several pages may add to the
    // same record, and the largest scale wins.
    void noteUse(QabObj image, const QURealMatrix& matrix) {
        ImageUse& use = uses_[ObjKey(image)];
        if (has(image, atom::SMask)) {
            use.scale = ImageUse::keepsSize;
            return;
        }
        const auto width = float(getInt(image, atom::Width).value_or(0));
        const auto height = float(getInt(image, atom::Height).value_or(0));
        // An image fills the unit square, so the lengths of the matrix's two axes are its drawn
        // sides, however it is turned: a = 0 and b = 200 give a width of 200.
        const float drawnWidth = std::round(unit_ * std::hypot(matrix.a, matrix.b));
        const float drawnHeight = std::round(unit_ * std::hypot(matrix.c, matrix.d));
        if (coversPage(drawnWidth, drawnHeight)) {
            use.fullPage = true;
            // On a page 600 units wide an image 1000 pixels wide falls short of 1200, so it keeps
            // its size.
            const bool isTwiceAsFine =
                drawnWidth > 0 && drawnHeight > 0 && width >= 2 * drawnWidth && height >= 2 * drawnHeight;
            if (!isTwiceAsFine) use.scale = ImageUse::keepsSize;
        }
        const bool isReducible = width > drawnWidth && height > drawnHeight;
        // The mean of both ratios in 32nds: 1000 by 800 pixels drawn at 500 by 200 give (0.5 +
        // 0.25) * 16 = 12, which is 12/32. The value is used if both ratios are below 1, so it
        // stays within 32 and fits the byte. A width or height of 0 fails that test, and its
        // quotient is not converted.
        const float scale = std::round((drawnWidth / width + drawnHeight / height) * 16);
        use.scale = std::max(use.scale, isReducible ? uint8_t(scale) : ImageUse::keepsSize);
    }

    bool coversPage(float width, float height) const {
        constexpr float nearlyAll = 0.95F;  // given
        // One side is enough: 580 of 600 units is about 0.97. The tests against 1 keep degenerate
        // boxes out of the divisions.
        return pageWidth_ > 1 && pageHeight_ > 1 &&
               (width / pageWidth_ > nearlyAll || height / pageHeight_ > nearlyAll);
    }

    ImageUses& uses_;
    float unit_, pageWidth_, pageHeight_;
    VisitedSet drawn_;
};

// One instance goes through all pages, so lists of XObjects that pages share are marked once.
class PagesPass {
public:
    explicit PagesPass(SaveJob& job) : job_(job) {}

    /// For a page that is only looked at.
    void keepSizes(QabObj page) {
        const QabObj resources = QDDictGetInherited(page, atom::Resources);
        keepSizesOfImages(resources);
        keepSizesBelow(page, resources);
    }

    void optimize(QabObj page) {
        // A page is changed if nobody else borrows its resources and its content is not held.
        // Otherwise, or if the scan fails halfway, its record of uses is incomplete, and the
        // listed images keep their size.
        const QabObj resources = QDDictGetInherited(page, atom::Resources);
        // Writing the content would lend the page's resources out for good.
        const bool isLeft = borrowers_.findsIn(page, resources) || isHeld(page) ||
                            attempt([&] { scanAndChange(page, resources); }) != 0;
        if (isLeft) keepSizesOfImages(resources);
        keepSizesBelow(page, resources);
    }

private:
    void keepSizesBelow(QabObj page, QabObj resources) {
        nested_.search(page, resources, [&](QabObj content) {
            keepSizesOfImages(get(content, atom::Resources));
            return true;
        });
    }

    bool isHeld(QabObj object) const {
        QDPageRec page{.doc = job_.doc, .object = object};
        return isContentHeld(&page);
    }

    /// What is remembered of resources in use has to be that of the document's own.
    Ref<QDEContentRec> readContents(QabObj page) const {
        const Draft::Aside aside(job_.draft.get());
        return readPageContent(page);
    }

    // Unused entries are removed in two cases: no path was moved, or writing the new content
    // failed and the old one is still in place.
    void scanAndChange(QabObj page, QabObj resources) {
        QDPageRec record{.doc = job_.doc, .object = page};
        const Ref<QDEContentRec> content = readContents(page);
        // A UserUnit of 2 doubles the drawn sizes and the page size alike. Without the entry a
        // unit counts as 1.
        PageScan scan(job_.imageUses, geometryOf(&record).cropBox, getNumber(page, "UserUnit"_atom).value_or(1));
        // Contents that are written anew come with just the resources that they use.
        if (!scan.QDOptScanPageContent(*content) || attempt([&] { writeContents(page, *content); }) != 0)
            removeUnused(page, resources, scan);
    }

    void writeContents(QabObj page, QDEContentRec& content) const {
        // Contents and resources are put into the page after the write has succeeded, and
        // together, because the new stream uses names from the new resources.
        const WrittenContent written =
            QDEContentWrite(content, QDEWriteForPage | QDEWriteKeepRuns, nullptr, job_.objects,
                            QDEPageContentReadFilters(get(page, atom::Contents)));
        QabDictPut(page, atom::Contents, written.stream);
        QabDictPut(page, atom::Resources, written.resources);
    }

    static void removeUnused(QabObj page, QabObj resources, const PageScan& scan) {
        const QabObj xobjects = get(resources, atom::XObject);
        const std::vector<DictPair> listed = pairsOf(xobjects);
        std::vector<QUAtom> drawn;
        for (const auto& [name, xobject] : listed)
            if (scan.draws(xobject)) drawn.push_back(name);
        // If the page draws everything on the list, the resources are not touched.
        if (drawn.size() < listed.size()) keepOnly(drawn, page, resources, xobjects);
    }

    void keepSizesOfImages(QabObj resources) {
        const QabObj xobjects = get(resources, atom::XObject);
        // Pages often share one list, and the set spares walking it again.
        if (!kept_.insert(xobjects)) return;
        for (const auto& [name, xobject] : pairsOf(xobjects))
            if (getName(xobject, atom::Subtype) == atom::Image)
                job_.imageUses[ObjKey(xobject)].scale = ImageUse::keepsSize;
    }

    SaveJob& job_;
    BorrowerSearch borrowers_;
    NestedContents nested_;
    /// The lists whose images all keep their size.
    VisitedSet kept_;
};

}  // namespace

void QDDocOptimizePages(SaveJob& job) {
    const OptionalWork smaller;
    PagesPass pass(job);
    // Hidden pages are not rewritten, but they may draw the same images as the others, which must
    // then not be reduced.
    for (const QabObj page : job.hiddenPages) pass.keepSizes(page);
    for (size_t i = 0; i < job.pages.size(); ++i) {
        job.checkCancelled();
        // An entry that is no dictionary is passed over, yet counts towards the progress.
        if (isDict(job.pages[i])) pass.optimize(job.pages[i]);
        job.setProgress(int32_t((i + 1) * 100 / job.pages.size()));
    }
}

}  // namespace nimbrel
