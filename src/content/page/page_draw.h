// The one way in which a page is drawn, whatever the target: its content, and then its annotations.
#pragma once

#include "content/page/render_context.h"
#include "support/files/read_watch.h"

namespace nimbrel {

/// The contents of a page, for a context that goes through the display-list cache.
ContentSource contentSourceOf(QDPage page);

class PageDrawing {
public:
    /// The page and the device must outlive the draw.
    PageDrawing(QDPage page, YRipDevice& device, DrawingRequest request);

    /// Draws until the page is Finished, the host has Aborted, or the time is over and the page Unfinished.
    PlayResult run(uint32_t timeBudget);

    /// Gives up what is left of the first of two passes, and draws the second.
    void runTextPass();

    /// Closes whatever is unfinished, and writes the output of a draw that ended that way.
    void end(PlayResult result);

    RenderContext& context() { return context_; }
    const DrawingRequest& request() const { return request_; }

private:
    void beginContent(PassMode pass);
    void endContent();
    PlayResult play(uint32_t timeBudget);

    QDPage page_;
    DrawingRequest request_;
    int64_t pixels_;   ///< Of the device.
    ReadWatch reads_;  ///< Since the call began.
    RenderContext context_;
    std::optional<QDContentContext> content_;
    bool annotationsDrawn_ = false;
};

/// Draws a whole page and writes the output. False when the host has aborted.
bool QDPageDrawCore(QDPage page, YRipDevice& device, DrawingRequest request);

/// Content that stands in for a form's own.
struct SubstituteContent {
    ByteView bytes;
    std::optional<FloatMatrix> matrix;
    std::optional<YRipRect> bbox;
};

/// The same for a single form.
bool QDDrawFormObjectCore(QabObj form, YRipDevice& device, const DrawingRequest& request,
                          const std::optional<SubstituteContent>& substitute = std::nullopt);

}  // namespace nimbrel
