// Which of a page's annotations are drawn or flattened, and in what order.
#pragma once

#include <nimbrel/annotations.h>

#include <vector>

namespace nimbrel {

struct QDFlattenEntry {
    QDAnnot annotation;
    /// Where the host's viewer wants the annotation in the order; a negative key keeps it from being flattened.
    int32_t key = INT32_MAX;
    /// Its place in the page's Annots.
    int32_t index = 0;
};

/// The valid annotations that QDDrawAnnots, QDDrawForPrinting and QDDrawFieldsOnly in `drawFlags` select, in the
/// viewer's order and else in the page's. Hidden ones are included, since flattening may want them. Empty on failure.
std::vector<QDFlattenEntry> QDPageGetFlattenAnnotList(QDPage page, uint32_t drawFlags) noexcept;

}  // namespace nimbrel
