#pragma once

#include <unordered_map>

#include "objects/access.h"
#include "raster/surfaces/vector_device.h"
#include "render/frontend/state.h"
#include "render/postscript/images.h"
#include "render/postscript/native_shading.h"

namespace nimbrel {

// The operations of a device context as program text, in device space.

void fillRect(PostScriptWriter& out, const QUDeviceRect& rect, DeviceContext::Color color);
void fillPath(PostScriptWriter& out, const DevicePath& path, DeviceFillRule rule, DeviceContext::Color color);
void strokePath(PostScriptWriter& out, const DevicePath& path, const DevicePen& pen, DeviceContext::Color color);
void clipPath(PostScriptWriter& out, const DevicePath& path, DeviceFillRule rule);
void drawImage(PostScriptWriter& out, int32_t level, const QUDeviceRect& target, const DeviceImage& image,
               const DeviceMask* mask);
void drawStencil(PostScriptWriter& out, const QUDeviceRect& target, const DeviceMask& mask, DeviceContext::Color color);

/// A page of a PostScript printer. All that is written for the page goes through `out`, between a save and its restore.
class YRipPSDevice final : public VectorDevice {
public:
    /// The context must take PostScript, and outlive the device. Only level 3 gets what level 2 lacks.
    YRipPSDevice(DeviceContext& context, int32_t languageLevel);
    ~YRipPSDevice() override;

    void save() override { YRipPSGSave(out); }
    void restore() override { YRipPSGRestore(out); }
    void clipPath(const DevicePath& path, DeviceFillRule rule) override { nimbrel::clipPath(out, path, rule); }

    void fillPath(const DevicePath& path, DeviceFillRule rule, PackedPixel pixel) override;
    void strokePath(const DevicePath& path, const DevicePen& pen, PackedPixel pixel) override;
    void drawImage(const YRipIRect& target, const DeviceImage& image, const DeviceMask* mask) override;
    void drawStencil(const YRipIRect& target, const DeviceMask& mask, PackedPixel pixel) override;

    /// The shading as the printer paints it at this place of the program, in this state and through this matrix, or
    /// null. Valid until the next call.
    const NativeShading* nativeShading(const std::shared_ptr<YRipShading>& shading, const YRipState& state,
                                       const FloatMatrix& matrix);

    PostScriptWriter out;
    const int32_t level;

    /// The cell of a tiling pattern that the page's program has defined.
    struct PatternCell {
        FloatMatrix matrix;
        std::shared_ptr<const TransferTables> transfer;  ///< that its colours have gone through
        uint32_t resourceNumber;
    };
    /// By their contents, since a page may set a pattern anew for each of its shapes.
    std::unordered_map<ObjKey, PatternCell> patternCells;

private:
    void fillArea(const YRipIRect& area, PackedPixel pixel) override;

    std::shared_ptr<YRipShading> lastShading_;  ///< text sets its paint again for every run
    std::optional<NativeShading> lastNative_;
};

}  // namespace nimbrel
