// The steps of a linearized save.
#include "objects/handle.h"
#include "save/linearized/assembly.h"
#include "save/linearized/preparation.h"
#include "save/optimize_images.h"
#include "save/rebind.h"
#include "save/writers.h"

namespace nimbrel {
namespace {

// The object stream option wins over the others. Streams that the document already has are kept
// unless classic tables are asked for, and this is decided before the hybrid option is looked at:
// a document with object streams and the hybrid option set still gets Streams, and gets Hybrid
// only if classic tables are set as well.
Layout chooseLayout(const SaveJob& job) {
    const bool keepsStreams = QabDocHasObjStreams(job.objects) && !job.hasOption(QDSaveOptionClassicTables);
    if (job.hasOption(QDSaveOptionObjectStreams) || keepsStreams) return Layout::Streams;
    return job.hasOption(QDSaveOptionHybrid) ? Layout::Hybrid : Layout::Tables;
}

PdfVersion chooseVersion(const SaveJob& job, Layout layout) {
    // A requested version is taken as it stands, even below this minimum. Without one, a 1.4
    // document becomes 1.6 in the Streams layout, and a 1.7 document stays 1.7.
    const PdfVersion least = layout == Layout::Streams ? PdfVersion{1, 6} : PdfVersion{1, 3};
    return job.requestedVersion.value_or(std::max(QabDocGetVersion(job.objects), least));
}

/// The hints give every page a page object of its own, which a damaged tree may not.
bool areDistinctObjects(std::span<const QabObj> pages, QabObj catalog) {
    // The catalog goes in first, so that a page that is the catalog itself fails just like a page
    // met twice.
    VisitedSet seen;
    seen.insert(catalog);
    return std::ranges::all_of(
        pages, [&](QabObj page) { return handle::isIndirect(page) && isDict(page) && seen.insert(page); });
}

}  // namespace

void QDDocWriteLinearized(const SaveJob& job) {
    const std::span<const QabObj> pages = job.pages;
    if (!areDistinctObjects(pages, catalogOf(job.doc))) {
        // Cleared before the full save starts, so that the job no longer asks for a linearized
        // file.
        job.params.flags &= ~QDSaveLinearized;
        return QDDocWriteFull(job);
    }

    const Layout layout = chooseLayout(job);
    NewFile file(job, chooseVersion(job, layout));
    file.requireVersion(QDDocOptimizeImages(job));
    // This can add objects and change entries, so it comes before the lists and the numbers are
    // made.
    prepareForLinearizing(job, pages, layout);

    ProgressTicker progress(job);
    const OrderRequest request{.objects = job.objects,
                               .layout = layout,
                               .pages = pages,
                               .info = isPdfA4(job) ? nullObj : job.objects->trailer.info,
                               .placedElsewhere = file.security().clearObjects()};
    const ObjectOrder order = orderObjects(request, progress);
    const NumberPlan plan = planNumbers(request, order);
    assembleLinearizedFile(job, file, request, order, plan, progress);
    file.commit([&] { detachFromUnnumbered(job.doc, plan.numberMap); }, [](Rebinding&) {}, plan.numberMap);
}

}  // namespace nimbrel
