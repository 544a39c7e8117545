// The set-up that every draw of a page or a form goes through.
#pragma once

#include <nimbrel/drawing.h>

#include "content/draw/painter.h"

namespace nimbrel {

/// What a host asks of a draw, whatever its target.
struct DrawingRequest {
    FloatMatrix matrix;
    uint32_t flags = 0;
    /// The parts of user space to draw; empty for all.
    std::vector<YRipRect> rects;
    /// Only the options count; see `optionsFromPreferences` and `completeDesc`.
    QDBitmapDesc options{};
    QDCancelProc abortProc = nullptr;
    void* abortData = nullptr;
    /// Null for the document's. The draw works on a copy.
    QDOCContext ocContext = nullptr;
    QUFixed zoom = QUFixedOne;
    /// See DrawSession.
    bool approximateBlending = false;
    /// It holds for a page's content, and not for its annotations.
    PassFilter passFilter;
    /// TextOnly leaves out the annotations too.
    PassMode passMode = PassMode::Normal;
    /// Movie annotations show their posters.
    bool moviePosters = false;
    /// Null unless the device is a printer, which wants shapes rather than pixels: no option counts, and only large
    /// patterns are drawn by tiles.
    PrinterDraw* printer = nullptr;
};

/// A descriptor that has the drawing options of the preferences, and no bitmap.
QDBitmapDesc optionsFromPreferences();

/// A copy of a host's descriptor, with zeros for the fields beyond its size.
QDBitmapDesc completeDesc(const QDBitmapDesc& desc);

/// What a renderer needs to know of a host's options, for a matrix from user space to pixels.
QDDrawParams drawParamsOf(const FloatMatrix& matrix, const QDBitmapDesc& options, QCColorContext* colors);

/// None for a null pointer, and else at least one.
std::vector<YRipRect> toRects(const QUFixedRect* rects, int32_t count = 1);

/// A copy of the document's context, with the automatic states of printing or exporting when the flags ask for them.
OCContextPtr QDPageDrawOCContext(QDDoc doc, uint32_t flags);

/// A renderer on a device, with the session and the painter that draw on it.
class RenderContext {
public:
    /// `transparency` says that the content needs compositing. The device must outlive the context.
    RenderContext(QabDoc doc, YRipDevice& device, const DrawingRequest& request, std::span<const YRipRect> clipRects,
                  bool transparency);
    ~RenderContext();

    /// Null when no pixel of the device can be reached.
    Painter* painter() { return painter_ ? &*painter_ : nullptr; }
    DrawSession& session() { return session_; }

    /// Writes the final output after a draw that ended that way; after an abort, what there is of it.
    void end(PlayResult result);

private:
    QCColorContext* colorContextOf(QDDoc doc);

    DrawSession session_;
    std::unique_ptr<QCColorContext> ownColorContext_;
    std::unique_ptr<YRipRenderer> renderer_;
    std::optional<Painter> painter_;
};

}  // namespace nimbrel
