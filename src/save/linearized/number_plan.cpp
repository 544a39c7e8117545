/*
 * Turns the lists of an object order into sections and gives their objects new numbers. The place
 * functions fill the sections first, then the number functions count through them with next_. The
 * first list that names an object keeps it, so the order of the calls in run() decides where an
 * object lies. That is not the order of the numbers: the first page is placed first but numbered
 * last. All sections must be full before numbering starts, because the numbers a section takes up
 * depend on how many packed objects it has.
 */
#include "save/linearized/number_plan.h"

#include "objects/handle.h"
#include "save/save_job.h"

namespace nimbrel {
namespace {

class Planner {
public:
    Planner(const OrderRequest& request, const ObjectOrder& order)
        : request_(request),
          order_(order),
          usesStreams_(request.layout == Layout::Streams),
          placed_(QabDocGetObjCount(request.objects)) {
        plan_.numberMap.resize(placed_.size());
    }

    NumberPlan run() {
        placeFirstPage();
        // An object that several lists name goes to the first section that asks for it.
        place(plan_.groups[NumberPlan::Shared], order_.shared);
        placeLaterPages();
        placeGroups();
        numberMainPart();
        numberFirstPagePart();
        return std::move(plan_);
    }

private:
    void place(Section& section, std::span<const uint32_t> numbers, bool packs) {
        for (const uint32_t number : numbers) {
            // A page without a thumbnail appears here as 0.
            if (number == 0 || placed_[number]) continue;
            placed_[number] = true;
            const QabObj object = QabDocGetObjByNum(request_.objects, number);
            (packs && !QDSaveObjNeedsPlain(object) ? section.packed : section.plain).push_back(object);
        }
    }

    void place(Section& section, std::span<const uint32_t> numbers) { place(section, numbers, usesStreams_); }
    void placePlain(Section& section, uint32_t number) { place(section, {&number, 1}, /*packs=*/false); }

    void placeFirstPage() {
        const PageObjects& page = order_.pages.front();
        // These are not marked in placed_, which works because no list of the order holds them.
        // They stay plain in every layout.
        plan_.security.plain.assign(request_.placedElsewhere.begin(), request_.placedElsewhere.end());
        place(plan_.opening, order_.documentLevel);
        place(plan_.opening, order_.nameTrees);
        // The hints speak of one run of objects that begins with the page's own.
        placePlain(plan_.firstPage, page.own.front());
        place(plan_.firstPage, page.own);
        place(plan_.firstPage, page.shareable);
    }

    void placeLaterPages() {
        // Only the own objects are placed here. What is shareable on these pages has already been
        // placed with the first page or the shared objects.
        for (const PageObjects& page : std::span(order_.pages).subspan(1)) {
            Section& section = plan_.laterPages.emplace_back();
            placePlain(section, page.own.front());
            place(section, page.own);
        }
    }

    void placeGroups() {
        auto& groups = plan_.groups;
        place(groups[NumberPlan::Form], order_.form);
        place(groups[NumberPlan::Outlines], order_.outlines);
        for (const PageObjects& page : order_.pages) placePlain(groups[NumberPlan::Thumbnails], page.thumbnail);
        place(groups[NumberPlan::ThumbnailContents], order_.thumbnailContents);
        place(groups[NumberPlan::Threads], order_.threads);
        place(groups[NumberPlan::Destinations], order_.destinations);
        // The only group that a hybrid file packs. With tables alone it stays plain.
        place(groups[NumberPlan::Structure], order_.structure, request_.layout != Layout::Tables);
        place(groups[NumberPlan::PageLabels], order_.pageLabels);

        Section& last = groups[NumberPlan::InfoAndPageTree];
        // With streams the page tree goes before the info objects, and the metadata gets a group
        // of its own. The second call for the page tree then finds its objects placed and adds
        // nothing.
        if (usesStreams_) {
            if (const auto metadata = QabDocGetMetadataStream(request_.objects))
                placePlain(groups[NumberPlan::Metadata], handle::number(*metadata));
            place(last, order_.pageTree);
        }
        place(last, order_.info);
        place(last, order_.pageTree);
    }

    void numberEach(std::span<const QabObj> objects) {
        for (const QabObj object : objects) plan_.numberMap[handle::number(object)] = next_++;
    }

    void numberSection(Section& section) {
        section.firstNumber = next_;
        numberEach(section.plain);
        // Leaves room for the object streams. With a first number of 10, three plain objects and
        // two streams, the plain ones get 10 to 12, the streams have 13 and 14, and next_ becomes
        // 15.
        next_ = section.endNumber();
    }

    void numberMainPart() {
        for (Section& section : plan_.laterPages) numberSection(section);
        for (Section& section : plan_.groups) numberSection(section);
        if (usesStreams_) plan_.mainXrefNumber = next_++;
        plan_.firstPackedNumber = next_;
        for (const Section& section : plan_.laterPages) numberEach(section.packed);
        for (const Section& section : plan_.groups) numberEach(section.packed);
    }

    void numberFirstPagePart() {
        // Must be worked out before next_ moves on, since the number of the linearization
        // dictionary alone would make the comparison true.
        const bool hasPackedObjects = plan_.firstPackedNumber < next_;
        plan_.linearizationNumber = next_++;
        numberEach(std::array{QabDocGetRoot(request_.objects)});
        numberSection(plan_.security);
        if (usesStreams_) plan_.hintNumber = next_++;
        numberSection(plan_.opening);
        numberSection(plan_.firstPage);
        // A hybrid file needs this number only if its structure has packed objects.
        if (usesStreams_ || hasPackedObjects) plan_.firstXrefNumber = next_++;
        numberEach(plan_.opening.packed);
        numberEach(plan_.firstPage.packed);
        if (!usesStreams_) plan_.hintNumber = next_++;
        plan_.size = next_;
    }

    const OrderRequest& request_;
    const ObjectOrder& order_;
    bool usesStreams_;
    /// By old number.
    std::vector<bool> placed_;
    NumberPlan plan_;
    uint32_t next_ = 1;
};

}  // namespace

NumberPlan planNumbers(const OrderRequest& request, const ObjectOrder& order) { return Planner(request, order).run(); }

}  // namespace nimbrel
