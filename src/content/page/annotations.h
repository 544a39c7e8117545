// Which annotations a draw shows, and where their appearances go (ISO 32000-1, 12.5.5).
#pragma once

#include "content/page/render_context.h"

namespace nimbrel {

inline bool mayDrawAnnotations(uint32_t flags) { return flags & (QDDrawFieldsOnly | QDDrawForPrinting | QDDrawAnnots); }

struct PlacedAppearance {
    QabObj annot;
    QabObj form;
    /// From the form's space to the page's; it stands for the form's own Matrix.
    FloatMatrix matrix;
};

/// The appearances that a draw of the page shows, in order. Only the request's flags, matrix, zoom and choice of
/// posters count.
std::vector<PlacedAppearance> drawnAppearances(QDPage page, const DrawingRequest& request);

/// Finished or Aborted. An annotation that fails is left out.
PlayResult QDPageDrawAnnots(QDPage page, const Painter& painter, const DrawingRequest& request);

/// Tells the listeners of each annotation of a page that it is about to be printed.
void announceAnnotationPrinting(QDPage page);

}  // namespace nimbrel
