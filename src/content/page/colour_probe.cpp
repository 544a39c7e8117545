// Finds the kinds of colour that a page paints with, by playing its content without drawing it.
#include "colour/colour_transform.h"
#include "colour/document_colour.h"
#include "colour/images/image_source.h"
#include "content/draw/colours.h"
#include "content/draw/forms.h"
#include "content/page/annotations.h"
#include "content/page/page_draw.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "document/resources/xobject.h"
#include "support/call_bounds.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

using enum PlayResult;

/// What the probes of all streams of a page share.
struct Findings {
    QabDoc doc;
    QCColorContext* colors;
    uint32_t drawFlags;
    NestingContext nesting;

    // The probes of nested streams write into the same two results, which start out empty and only
    // gain.
    QDColorUse use{};
    uint32_t maxImageResolution = 0;
};

/// Without a value, any colour of the space may occur.
void QDProbeClassify(const QCColorSpaceRec* space, const QCColorValue* value, QDColorUse& use) {
    // Level 0 counts as black and white, and every other level as gray.
    const auto neutral = [&](uint16_t level) { (level == 0 ? use.blackAndWhite : use.gray) = true; };
    // These levels are unequal and not zero, so without a value each space gives its widest
    // answer: one component marks gray, three mark RGB and four mark CMYK.
    QCColorValue color{1, 2, 3, 4};
    if (value) {
        color = *value;
        // The value is handed over together with the space, because its components must fit the
        // space that comes back. The switch below then judges the resolved pair.
        space = resolveSpecialSpaces(space, color);
    }
    switch (QCColorSpaceGetBaseNumComps(space)) {
        case 1: neutral(color[0]); break;
        case 3:
            if (color[0] == color[1] && color[1] == color[2])
                neutral(color[0]);
            else
                use.rgb = true;
            break;
        case 4:
            // Black ink alone is neutral: 0, 0, 0, 0 counts as black and white, and 0, 0, 0 with
            // any other black level as gray.
            if (color[0] == 0 && color[1] == 0 && color[2] == 0)
                neutral(color[3]);
            else
                use.cmyk = true;
            break;
    }
}

/// Whether the usage of an XObject's one optional-content group lets it show.
bool QDXObjectUsageVisible(QabObj xobject, uint32_t drawFlags) {
    // Each step gives way to a missing entry, so an XObject without such a usage ends up with no
    // state and counts as visible.
    const QabObj usage = get(get(get(xobject, atom::OC), atom::OCGs), atom::Usage);
    const std::optional<QUAtom> state = drawFlags & (QDDrawOnPrinter | QDDrawForPrinting)
                                            ? getName(get(usage, "Print"_atom), "PrintState"_atom)
                                            : getName(get(usage, atom::View), "ViewState"_atom);
    return !state || state == "ON"_atom;
}

class ColorProbe final : public QDDrawCallbacks {
public:
    explicit ColorProbe(Findings& findings) : findings_(findings), running_(findings.nesting) {}

    /// `matrix` leads from the stream's space to the page's.
    void probeStream(QabObj stream, QabObj resources, const FloatMatrix& matrix, const QDContentGState* baseState) {
        // A stream that is already running further up the chain is skipped, which ends a form that
        // invokes itself.
        if (!running_.mayInvoke(stream)) return;
        // This pointer must live until execute returns. Nested streams may clear the table of
        // decoded bytes, and the context still reads from these.
        const std::shared_ptr<const Bytes> content = findings_.nesting.contentOf(stream);
        // The new probe links the stream into the chain and deepens the nesting until this method
        // returns.
        ColorProbe probe(*this, stream);
        QDContentContext context({.doc = findings_.doc,
                                  .data = *content,
                                  .resources = resourcesOf(stream, resources),
                                  .baseState = baseState,
                                  .recorded = &findings_.nesting.recorded,
                                  .stream = stream},
                                 probe);
        context.setBaseMatrix(matrix);
        context.execute();
    }

    PlayResult showText(const QDPlayStep& step, Play) override {
        // The rendering mode tells whether the text uses the fill colour, the stroke colour, both
        // or neither.
        return probeColors(step.state, colorsOfTextMode(TextMode{step.state.renderMode}));
    }

    PlayResult paintPath(const QDPlayStep& step, Play) override {
        const PaintOp paint = step.element.as<PathElement>().paint;
        return probeColors(step.state,
                           (paint.fills() ? dirty::FillColor : 0u) | (paint.strokes() ? dirty::StrokeColor : 0u));
    }

    PlayResult shadingFill(const QDPlayStep& step, Play) override {
        // The shading brings a colour space of its own, so that is classified in addition to the
        // current fill colour.
        QDProbeClassifySpace(get(step.element.as<ShadingElement>().shading, atom::ColorSpace));
        return probeColors(step.state, dirty::FillColor);
    }

    PlayResult drawInlineImage(const QDPlayStep& step, Play) override {
        QDProbeClassifySpace(step.element.as<InlineImageElement>().attrs.colorSpace);
        return probeColors(step.state, dirty::FillColor);
    }

    PlayResult drawXObject(const QDPlayStep& step, Play play, YRipRect&) override {
        const auto& element = step.element.as<XObjectElement>();
        const QabObj stream = element.xobject->object;
        // The size is noted before the visibility test below, so an image that its usage hides
        // still counts towards the resolution.
        if (!element.isForm) noteResolution(element.xobject->attrs, step.state.ctmReal);
        // The fill colour is looked at for every XObject, since an image mask is painted with it.
        probeColors(step.state, dirty::FillColor);
        if (!QDXObjectUsageVisible(stream, findings_.drawFlags)) return Continue;

        if (element.isForm) {
            const GroupDesc group = QDFormGetGroupAttrs(stream, findings_.colors);
            // The form's matrix applies first, then the current one. The content starts from the
            // invoker's state and falls back on the resources in play.
            probeStream(stream, play.resources, group.matrix->then(step.state.ctmReal), &step.state);
            // A group's own space counts as a whole, with no value to narrow it: a space of three
            // components marks RGB.
            if (group.colorSpace) QDProbeClassify(group.colorSpace, nullptr, findings_.use);
        } else if (const QDImageAttrs& attrs = element.xobject->attrs; isNull(attrs.colorSpace) && !attrs.imageMask) {
            // An image that names no space and is no mask has to be opened to learn its colours.
            probeImageData(stream);
        } else {
            // For a mask without a space this adds nothing, because null is neither a name nor an
            // array.
            QDProbeClassifySpace(attrs.colorSpace);
        }
        return Continue;
    }

private:
    ColorProbe(const ColorProbe& invoker, QabObj stream)
        : findings_(invoker.findings_), running_(invoker.running_, stream) {}

    /// Looks at those of the two colours that have not been looked at since they were set.
    PlayResult probeColors(QDContentGState& state, uint32_t colors) {
        // A set bit means that the colour has changed since it was last looked at. A hundred
        // strings in one colour thus cost one look.
        if (state.dirty & colors & dirty::FillColor) QDProbeColor(state.fill);
        if (state.dirty & colors & dirty::StrokeColor) QDProbeColor(state.stroke);
        // Only the bits asked for are cleared. A stroke colour that has been set but not yet used
        // stays pending for the first stroke.
        state.dirty &= ~colors;
        return Continue;
    }

    void QDProbeColor(const ContentColor& color) {
        // A pattern can carry components too, which colour a cell that has no colours of its own,
        // so they are classified as well as the pattern.
        if (!color.isPattern() || color.compCount > 0) {
            // A colour space that cannot be read costs only what is painted with it.
            attempt([&] {
                const ParsedColor solid = parseColor(color, findings_.colors);
                QDProbeClassify(solid.space, &solid.value, findings_.use);
            });
        }
        // The cell of a tiling pattern runs as a stream of its own, without an inherited state or
        // fallback resources. For a shading pattern the space of the shading is enough.
        if (QDPatternIsTiling(color))
            probeStream(color.pattern, nullObj, QDPatternGetCellDesc(color).matrix, nullptr);
        else
            QDProbeClassifySpace(get(get(color.pattern, atom::Shading), atom::ColorSpace));
    }

    void QDProbeClassifySpace(QabObj space) {
        // Other kinds of object name no space and are passed over. A space that cannot be read
        // loses only this one finding.
        if (isName(space) || isArray(space))
            attempt([&] { QDProbeClassify(QCColorSpaceFromObj(findings_.colors, space), nullptr, findings_.use); });
    }

    /// The data themselves tell the colours, and do so at any resolution.
    void probeImageData(QabObj image) {
        attempt([&] {
            const ImageSource source = openImageSource({.colorContext = findings_.colors}, Affine{}, image);
            QDProbeClassify(source.image.colorSpace, nullptr, findings_.use);
        });
    }

    void noteResolution(const QDImageAttrs& image, const FloatMatrix& ctm) {
        constexpr double lowestCounted = 0.99, pointsPerInch = 72;  // given
        // Samples per point along each axis: 600 samples across 144 points give about 4.17, which
        // is 300 per inch.
        const double across = image.width / ctm.xScale(), down = image.height / ctm.yScale();
        // Both axes must pass the bound. A strip one sample wide, stretched over 10 points, gives
        // 0.1 and is ignored however dense its other axis is.
        if (across <= lowestCounted || down <= lowestCounted) return;
        const auto resolution = saturate<uint32_t>(std::round(pointsPerInch * std::max(across, down)));
        findings_.maxImageResolution = std::max(findings_.maxImageResolution, resolution);
    }

    Findings& findings_;
    const RunningStream running_;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDPageGetUsedColorSpace(QDPage page, uint32_t flags, QDColorUse* use, uint32_t* imageResolution) {
    guarded([&] {
        constexpr uint32_t resolutionWithoutImages = 200;
        require(page);
        const LossWatch losses;
        Findings findings{.doc = page->doc->objects, .colors = documentColorContext(page->doc), .drawFlags = flags};
        ColorProbe probe(findings);
        // When only fields are wanted, the page's own content is skipped and the appearances below
        // are still probed.
        if (!(flags & QDDrawFieldsOnly) && has(page->object, atom::Contents))
            QDContentContext(contentSourceOf(page), probe).execute();
        const OCContextPtr layers = QDPageDrawOCContext(page->doc, flags);
        const auto shows = [&](QabObj object) { return isXObjectShown(layers.get(), object); };
        // The same selection as for drawing decides which appearances count. Layers can then hide
        // the annotation or its form.
        for (const PlacedAppearance& appearance : drawnAppearances(page, {.flags = flags}))
            if (shows(appearance.annot) && shows(appearance.form))
                attempt([&] {
                    // The page's resources serve a form that has none. With no base state, the
                    // form does not inherit the graphics state of the page.
                    probe.probeStream(appearance.form, QDPageGetQabResources(page), appearance.matrix, nullptr);
                });
        // Checked before the results are written, so a failure here leaves the caller's variables
        // as they were.
        losses.check();

        if (use) *use = findings.use;
        if (imageResolution)
            *imageResolution = findings.maxImageResolution ? findings.maxImageResolution : resolutionWithoutImages;
    });
}
