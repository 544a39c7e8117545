// The renderer for pages that use transparency on a printer, which knows none: it keeps all that is painted until the
// page is complete.
#pragma once

#include "platform/system.h"
#include "render/backends/pixel_scope.h"
#include "render/flatten/regions.h"

namespace nimbrel {

/// What a draw leaves to be printed as a picture, because taking it apart would cost too much.
class Leftover {
public:
    /// Adds an area and a margin around it.
    void updateShadingRect(const YRipRect& area) {
        box_ = united(box_, widenRect(area, margin, margin));
        QUDebugLog("updateShadingRect  [%.2f,%.2f,%.2f,%.2f] \n", box_.left, box_.bottom, box_.right, box_.top);
    }
    /// Whether an area is left over already.
    bool YRipInShadingRect(const YRipRect& area) const {
        return YRipBoxContains(widenRect(box_, -margin, -margin), area);
    }
    /// In device pixels; an empty box when there is nothing.
    const YRipRect& box() const { return box_; }

private:
    static constexpr float margin = 16;
    YRipRect box_ = emptyBox;
};

class RecordingRenderer : public YRipRenderer {
public:
    bool fill(FillRule rule) override;
    bool stroke() override;
    bool fillStroke(FillRule rule) override;
    bool clip() override;
    bool shFill(QabObj dictionary) override;

    ImageHandle imageBegin(QabObj image) override;
    bool drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView lookup) override;

    void fillMonoBitmap(const GlyphBitmap& bitmap) override;
    void fillGrayBitmap(const GlyphBitmap& bitmap, bool threeSamples) override;

    std::optional<PaintPattern> tilingPattern(const YRipPatternCellDesc& desc, QabObj content, FormRunner run) override;

    YRipRenderer* beginGroup(const GroupDesc& desc) override;
    void endGroup(YRipRenderer& group) override;
    void setSoftMask(const SoftMaskDesc& desc, FormRunner run) override;
    PrinterText printerText() const override { return PrinterText::Recorded; }

protected:
    /// The renderer of a page with `area` as its pixels.
    RecordingRenderer(YRipDevice& printer, const QDDrawParams& drawParams, QCColorContext* context,
                      const YRipIRect& area);

    /// Everything that has been painted.
    const YRipDL& list() const { return list_; }
    const PixelScope& scope() const { return scope_; }
    const Leftover& leftover() const { return draw_->leftover; }

private:
    /// What the renderers of one draw share.
    struct DrawRecord {
        Leftover leftover;
        int64_t steps = 0;  ///< of taking the page apart
        size_t imageBytes = 0;
    };
    struct RecordedMask;

    /// A renderer for the content of a group or a soft mask. It has the pixels of its parent, but paints only in
    /// `area`.
    RecordingRenderer(const RecordingRenderer& parent, const QDDrawParams& drawParams, YRipState firstState,
                      const YRipIRect& area, bool isolated, bool knockout);

    /// Runs an operation that takes the page apart. If that gets too complex, its clip is left to be printed as a
    /// picture.
    bool orLeaveOver(const std::function<void()>& operation);

    const YRipPath& currentClip() const { return state.clipPath ? *state.clipPath : wholeArea_; }
    YRipPath areaOf(const YRipPath& shape, const FloatMatrix& matrix, FillRule rule) const;
    YRipPath areaOfStroke() const;
    void keepThinParts();
    void applyPendingClip(std::optional<FillRule> fillRule, const YRipPath& areaOfFill);

    ImageTarget imageTarget() const;
    YRipDLObject objectWith(YRipDLObject::Kind kind, const YRipPaint& paint, float opacity) const;
    Cover coverOf(const YRipDLObject& object) const;
    bool isCostly(const YRipDLObject& object) const;
    bool isTooCostly(const YRipDLObject& object, Cover cover);
    /// Adds the parts that an object comes to: one for each stack of the soft mask in force.
    void appendParts(std::vector<PaintedArea>& parts, const YRipPath& area, const YRipDLObject& object);
    void YRipDLAddPaint(YRipPath area, const YRipDLObject& object);
    void YRipDLAddImage(std::unique_ptr<YRipImageState> image);
    void YRipDLAddMask(const GlyphBitmap& bitmap, bool isCoverage);

    std::shared_ptr<DrawRecord> draw_;
    PixelScope scope_;
    YRipPath wholeArea_;
    YRipDL list_;
    const bool isNested_;
    const bool isolated_;
    const bool knockout_;
    int32_t costlyObjects_ = 0;
    std::vector<std::unique_ptr<RecordingRenderer>> openGroups_;
};

}  // namespace nimbrel
