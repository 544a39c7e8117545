/*
 * Hands text to a printer as fonts, by one of two routes. A PostScript page gets Type 3 fonts
 * filled glyph by glyph, unless system fonts are asked for; otherwise the printer's context shows
 * the run with a system font. drawNativeText does this at once, while recordNativeText packs the
 * same work into a function that is given the colour later. Glyphs that neither route can take go
 * back to the caller.
 */
#include "fonts/print/native_text.h"

#include <nimbrel/drawing.h>
#include <nimbrel/objects.h>

#include <algorithm>

#include "document/document.h"
#include "fonts/print/system_text.h"
#include "fonts/print/type3_fonts.h"
#include "raster/surfaces/context_units.h"
#include "render/flatten/vector_renderers.h"
#include "render/frontend/front.h"
#include "render/postscript/device.h"
#include "render/postscript/renderer.h"
#include "support/format.h"

namespace nimbrel {
namespace {

/// The PostScript page that is printed; null for any other printer.
YRipPSDevice* pageOf(const DrawClient& client) { return dynamic_cast<YRipPSDevice*>(client.device); }

DeviceContext& printerOf(const YRipRenderer& renderer) { return *renderer.params.printerDraw->context; }

bool usesType3Fonts(const DrawClient& client) { return pageOf(client) && !(client.flags & QDDrawSystemFonts); }

// ---- Fonts that a PostScript printer is given ----

struct Type3Run {
    std::vector<PlacedType3Glyph> placed;
    std::vector<ShownGlyph> shown;   ///< the glyphs that these stand for
    std::vector<ShownGlyph> others;  ///< must be drawn as shapes
};

/// The factors lead from the places of the glyphs to those on the printer.
Type3Run type3Run(const YRipRenderer& renderer, const QDGlyphScaler& scaler, CodeKind kind,
                  std::span<const ShownGlyph> glyphs, ResolutionFactors factors = {}) {
    // The client's device must be a PostScript page, which the callers establish with
    // usesType3Fonts.
    YRipPSDevice& page = *pageOf(*YRipGetClientData(renderer));
    const QDDoc document = QDDocFromQabDoc(QabObjGetDoc(scaler.renderFont->font->fontDict));
    // Without a document there is nowhere to keep downloaded fonts, and every glyph ends up in
    // `others`.
    const auto fonts = document ? downloadOf(document, printerOf(renderer)) : nullptr;
    Type3Run run;
    for (const ShownGlyph& glyph : glyphs) {
        const auto found = fonts ? fonts->QDPSType3AddGlyph(page, scaler, kind, glyph) : std::nullopt;
        (found ? run.shown : run.others).push_back(glyph);
        // Only the places are scaled here. The caller must scale the matrix by the same factors.
        if (found) run.placed.push_back({*found, glyph.x * float(factors.x), glyph.y * float(factors.y)});
    }
    return run;
}

/// Around a run of which only the origins of the glyphs are known.
YRipIRect roomyBoxAround(std::span<const PlacedType3Glyph> glyphs, const FloatMatrix& matrix) {
    constexpr double em = 2;
    // Allows two em on every side, by the longer axis of the matrix: text at 12 units per em gets
    // a margin of 24.
    const double reach = em * std::max(std::hypot(matrix.a, matrix.b), std::hypot(matrix.c, matrix.d));
    const auto [left, right] = std::ranges::minmax(glyphs, {}, &PlacedType3Glyph::x);
    const auto [bottom, top] = std::ranges::minmax(glyphs, {}, &PlacedType3Glyph::y);
    return roundRectOut({float(left.x - reach), float(top.y + reach), float(right.x + reach), float(bottom.y - reach)});
}

std::string colorText(DeviceContext::Color color) {
    // PostScript takes components from 0 to 1, so 128 becomes 0.502. The space at the end
    // separates the operator from what follows.
    constexpr double full = 255;
    return formatted("%.3f %.3f %.3f setrgbcolor ", color.red / full, color.green / full, color.blue / full);
}

// ---- Fonts of the printer's system ----

DeviceContext::Color fillColorOf(const YRipRenderer& renderer) {
    QCColorValue color = renderer.state.fillPaint.color;
    // The transfer is applied to the colour before the device converts it.
    YRipApplyTransfer(renderer, renderer.params.colorSpace, color);
    return contextColor(renderer.device->colorToPixel(color));
}

void showSystemText(DeviceContext& printer, YRipPSDevice* page, const SystemText& text, DeviceContext::Color color) {
    // The context writes behind what the page has written so far.
    if (page) page->out.flush();
    text.QDGDIShowGlyphs(printer, color);
}

}  // namespace

std::vector<ShownGlyph> drawNativeText(YRipRenderer& renderer, const QDGlyphScaler& scaler, CodeKind kind,
                                       std::span<const ShownGlyph> glyphs) {
    const DrawClient& client = *YRipGetClientData(renderer);
    const YRipPaint& paint = renderer.state.fillPaint;
    // Returning no glyphs keeps the caller from drawing them as shapes.
    if (paint.sepNone) return {};
    if (usesType3Fonts(client)) {
        Type3Run run = type3Run(renderer, scaler, kind, glyphs);
        // The paint is set on the page beforehand, over a box that covers the run, so the show
        // call gets a blank in place of a colour. If no paint is set, the placed glyphs are not
        // shown, and they are not returned either.
        if (!run.placed.empty() && YRipPSSetBoxPaint(renderer, roomyBoxAround(run.placed, scaler.matrix)))
            QDPSType3ShowText(*pageOf(client), run.placed, scaler.matrix, " ");
        return std::move(run.others);
    }

    const bool inProcedure = pageOf(client) && pageOf(client)->out.isInProcedure();
    // System text is shown in one plain colour and through the context instead of the page's own
    // output, so a pattern or an open procedure rules it out. It takes the run as a whole: without
    // it, all glyphs go back.
    const auto text = paint.pattern || inProcedure ? std::nullopt : systemText(scaler, kind, glyphs);
    if (!text) return {glyphs.begin(), glyphs.end()};
    showSystemText(printerOf(renderer), pageOf(client), *text, fillColorOf(renderer));
    return {};
}

RecordableRun recordNativeText(const YRipRenderer& renderer, const QDGlyphScaler& scaler, CodeKind kind,
                               std::span<const ShownGlyph> glyphs) {
    const DrawClient& client = *YRipGetClientData(renderer);
    const ResolutionFactors factors = YRipVectorRendererGetScaleDown(renderer);
    // Brings the matrix to the printer's resolution, to agree with the places that type3Run
    // scales.
    const FloatMatrix matrix = scaler.matrix.then({float(factors.x), 0, 0, float(factors.y)});
    if (usesType3Fonts(client)) {
        Type3Run run = type3Run(renderer, scaler, kind, glyphs, factors);
        // The function owns the placed glyphs but only points to the page, which must still exist
        // when the text is shown. Moving `placed` leaves `shown` and `others` intact for the
        // result.
        const auto show = [page = pageOf(client), placed = std::move(run.placed), matrix](DeviceContext::Color color) {
            QDPSType3ShowText(*page, placed, matrix, colorText(color));
        };
        return {std::make_shared<RecordedText>(show), std::move(run.shown), std::move(run.others)};
    }

    auto text = systemText(scaler, kind, glyphs, factors);
    if (!text) return {nullptr, {}, {glyphs.begin(), glyphs.end()}};
    // The printer is held by reference and must outlive the recorded text. `page` is null for a
    // printer that is not PostScript, which showSystemText allows for.
    const auto show = [&printer = printerOf(renderer), page = pageOf(client), text = std::move(*text)](auto color) {
        showSystemText(printer, page, text, color);
    };
    return {std::make_shared<RecordedText>(show), {glyphs.begin(), glyphs.end()}, {}};
}

}  // namespace nimbrel
