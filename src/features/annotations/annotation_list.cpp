/*
 * Picks the annotations of a page that the draw flags ask for and puts them in the order that the
 * host's viewer wants. Each is taken with its index in Annots, which stays with it through the
 * sorting, so callers can still find it on the page. A failure on the way gives an empty list
 * instead of an error.
 */
#include "features/annotations/annotation_list.h"

#include <nimbrel/drawing.h>
#include <nimbrel/pages.h>

#include <algorithm>

#include "objects/access.h"
#include "support/error.h"
#include "support/plugins/function_tables.h"

namespace nimbrel {
namespace {

/// The viewer's own record for a subtype, as far as we look into it.
struct ViewerAnnotHandler {
    // Holds the place of the thirteen slots before getOrderKey, whose offset must match the host's
    // record.
    void* slots0To12[13];
    HostProc<int32_t(ViewerAnnotHandler* handler, QDAnnot annot)> getOrderKey;
};

constexpr uint32_t viewerHandlerSelector = 25;

bool isSelected(QDAnnot annot, uint32_t drawFlags) {
    const std::optional<QUAtom> subtype = getName(annot, atom::Subtype);
    if (!subtype || !QDAnnotIsValid(annot)) return false;
    const bool printing = drawFlags & QDDrawForPrinting;
    const bool isWidget = subtype == atom::Widget;
    if (drawFlags & QDDrawFieldsOnly && !isWidget) return false;
    // Without QDDrawAnnots, widgets alone pass, and just for printing.
    if (!(drawFlags & QDDrawAnnots) && !(isWidget && printing)) return false;

    // Flags that cannot be read count as NoView, which leaves the annotation out on screen and,
    // lacking the Print bit, in print too.
    const uint32_t flags = valueOr<uint32_t>(QDAnnotNoView, [&] { return QDAnnotGetFlags(annot); });
    return flags & QDAnnotHidden || (printing ? flags & QDAnnotPrint : !(flags & QDAnnotNoView));
}

void sortAsViewerWants(std::vector<QDFlattenEntry>& list) {
    const auto handlerOf = hostProcedure<ViewerAnnotHandler*(QUAtom)>(HostTable::Viewer, viewerHandlerSelector);
    if (!handlerOf) return;
    // Entries whose subtype has no handler keep INT32_MAX and go last; a handler without the
    // callback gives 0.
    for (QDFlattenEntry& entry : list)
        if (ViewerAnnotHandler* handler = handlerOf(QDAnnotGetSubtype(entry.annotation)))
            entry.key = handler->getOrderKey ? handler->getOrderKey(handler, entry.annotation) : 0;
    // Stable, so that equal keys keep the order of the page.
    std::ranges::stable_sort(list, {}, &QDFlattenEntry::key);
}

}  // namespace

std::vector<QDFlattenEntry> QDPageGetFlattenAnnotList(QDPage page, uint32_t drawFlags) noexcept {
    return valueOr(std::vector<QDFlattenEntry>(), [&] {
        const std::vector<QDAnnot> annots = elementsOf(get(QDPageGetQabObj(page), atom::Annots));
        std::vector<QDFlattenEntry> list;
        for (int32_t index = 0; index < std::ssize(annots); ++index)
            if (isSelected(annots[index], drawFlags)) list.push_back({.annotation = annots[index], .index = index});
        if (!list.empty()) sortAsViewerWants(list);
        return list;
    });
}

}  // namespace nimbrel
