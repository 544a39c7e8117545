// What the renderers for pages without transparency have in common, whatever the kind of printer.
#pragma once

#include "raster/surfaces/vector_device.h"
#include "render/backends/pixel_scope.h"
#include "render/frontend/shared_operations.h"
#include "render/printer/path_output.h"

namespace nimbrel {

/// Paints at once, in the order of the page. The printer's clip always follows the state's.
class OpaqueRenderer : public YRipRenderer {
public:
    bool fill(FillRule rule) final {
        keepThinParts();
        paintFill(rule);
        return clip();
    }
    bool stroke() final {
        if (state.strokePaint.pattern && params.cancelled()) return false;
        paintStroke();
        return clip();
    }
    bool fillStroke(FillRule rule) final {
        paintFill(rule);
        paintStroke();
        return clip();
    }
    /// Comes after painting, so that a stroke keeps its outer half.
    bool clip() final {
        if (pendingClip) {
            keepThinParts();
            clipToPath(*pendingClip);
        }
        pendingClip.reset();
        return true;
    }

    void fillGrayBitmap(const GlyphBitmap&, bool) final {}
    YRipRenderer* beginGroup(const GroupDesc& desc) final { return YRipBeginFormInPlace(*this, desc); }
    void endGroup(YRipRenderer&) final { YRipEndFormInPlace(*this); }
    void setSoftMask(const SoftMaskDesc&, FormRunner) final {}

    PrinterText printerText() const final { return PrinterText::Direct; }
    void saveHook() final { printer_.save(); }
    void restoreHook() final { printer_.restore(); }

protected:
    OpaqueRenderer(VectorDevice& printer, const QDDrawParams& drawParams, QCColorContext* context)
        : YRipRenderer(printer, drawParams, context),
          printer_(printer),
          scope_(*this, layerFormat(ColorStorage::Straight, params.colorSpace, /*recordsColor=*/true), printer.width,
                 printer.height) {}

    /// For a pattern's cell, which is drawn on the same printer.
    OpaqueRenderer(const OpaqueRenderer& parent, const QDDrawParams& cellParams, YRipState firstState)
        : YRipRenderer(parent, cellParams, std::move(firstState)),
          printer_(parent.printer_),
          scope_(*this, parent.scope_, parent.scope_.format(), printer_.width, printer_.height) {}

    virtual void paintFill(FillRule rule) = 0;
    virtual void paintStroke() = 0;
    virtual void clipToPath(FillRule rule) = 0;

    VectorDevice& printer_;
    PixelScope scope_;

private:
    void keepThinParts() { widenThinParts(path, state.ctm, /*paintsTouchedPixels=*/printer_.isPostScript); }
};

}  // namespace nimbrel
