/*
 * Works out the one colour of a region by compositing its stack at a single point, in doubles.
 * YRipRegionFlatColor starts a PointEvaluator on a backdrop of alpha 0, and YRipPointGroup takes
 * the objects from the bottom up: sourceOf turns each into colour, alpha and shape, and
 * YRipPointComposite or YRipPointKnockout merges it into the group's point. A nested group or a
 * soft mask runs YRipPointGroup again, so the recursion is as deep as the nesting. White paper
 * comes in only at the very end.
 */
#include "render/flatten/point_colour.h"

#include "colour/colour_context.h"
#include "colour/colour_space.h"
#include "render/compose/blend.h"
#include "render/frontend/transfer_table.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// Components and opacities from 0 to 1.
using PointColor = std::array<double, 4>;

struct Point {
    PointColor color{};
    double alpha = 0;
};

// The union of two independent coverages: 0.5 and 0.5 give 0.75, and 1 with anything stays 1.
double unite(double a, double b) { return a + b - a * b; }

/// What an object puts on the point. Its shape says how much of what the group held is replaced in a knockout group.
struct PointSource {
    PointColor color{};
    double alpha = 0;  ///< shape included
    double shape = 0;
    BlendMode blendMode = BlendMode::Normal;
};

class PointEvaluator {
public:
    PointEvaluator(QCColorContext* context, const QCColorSpaceRec* space, GlyphMasks masks)
        : context_(context), space_(space), components_(size_t(QCColorSpaceGetNumComps(space))), masks_(masks) {}

    /// A group's objects over its backdrop.
    struct Group {
        Point point;  ///< its colour includes the backdrop, its alpha does not
        double shape = 0;
    };
    Group YRipPointGroup(const PaintStack& objects, const Point& backdrop, bool knockout) const {
        // Starts from the backdrop's colour with alpha and shape 0, which is also the result if
        // the stack is empty or all its objects are left out.
        Group group{.point = {backdrop.color, 0}};
        for (const YRipDLObject* object : objects.objects()) {
            checkTime();
            // In a knockout group each object meets the group's initial backdrop, otherwise what
            // the objects below have made of it.
            const std::optional<PointSource> source = sourceOf(*object, knockout ? backdrop : seenBy(group, backdrop));
            if (!source) continue;
            group.shape = unite(group.shape, source->shape);
            if (knockout)
                YRipPointKnockout(*source, backdrop, group.point);
            else
                YRipPointComposite(*source, backdrop.alpha, group.point);
        }
        return group;
    }

private:
    /// The backdrop of the next object.
    static Point seenBy(const Group& group, const Point& backdrop) {
        return {group.point.color, unite(backdrop.alpha, group.point.alpha)};
    }

    PointColor blended(const PointSource& source, const Point& backdrop) const {
        if (source.blendMode == BlendMode::Normal || backdrop.alpha == 0) return source.color;
        std::array<uint16_t, 4> result{}, above{}, below{};
        for (size_t i = 0; i < components_; ++i) {
            above[i] = uint16_t(source.color[i] * fullComponent);
            below[i] = uint16_t(backdrop.color[i] * fullComponent);
        }
        const auto count = int32_t(components_);
        YRipBlendRow({result.data(), above.data(), below.data(), count}, source.blendMode, count);
        PointColor color{};
        // The blend function counts only as far as the backdrop is opaque: a source of 0.8, a
        // blended 0.4 and a backdrop alpha of 0.5 give 0.6.
        for (size_t i = 0; i < components_; ++i)
            color[i] = std::lerp(source.color[i], double(result[i]) / fullComponent, backdrop.alpha);
        return color;
    }

    /// Over what the group holds so far.
    void YRipPointComposite(const PointSource& source, double backdropAlpha, Point& point) const {
        if (source.alpha == 0) return;
        const PointColor color = blended(source, {point.color, unite(backdropAlpha, point.alpha)});
        point.alpha = unite(point.alpha, source.alpha);
        // The colour above needs the group's old alpha, this divisor the new one, so the order
        // matters. Without a backdrop, a source alpha of 0.5 over a group alpha of 0.5 gets a
        // share of 0.5 / 0.75, or two thirds. The early return keeps the divisor above 0.
        const double share = source.alpha / unite(backdropAlpha, point.alpha);
        for (size_t i = 0; i < components_; ++i) point.color[i] = std::lerp(point.color[i], color[i], share);
    }

    /// Over the group's backdrop, in place of what the group holds.
    void YRipPointKnockout(const PointSource& source, const Point& backdrop, Point& point) const {
        if (source.shape == 0) return;
        const PointColor color = blended(source, backdrop);
        const double kept = 1 - source.shape;
        // Must be taken before point.alpha changes. The three weights add up to `total`: with
        // shape 1, alpha 0.4 and an opaque backdrop they are 0, 0.6 and 0.4, so the old colour
        // goes and the backdrop shows through in its place.
        const double keptWeight = kept * unite(point.alpha, backdrop.alpha);
        const double backdropWeight = (source.shape - source.alpha) * backdrop.alpha;
        point.alpha = kept * point.alpha + source.alpha;
        const double total = unite(point.alpha, backdrop.alpha);
        if (total == 0) return;
        for (size_t i = 0; i < components_; ++i)
            point.color[i] =
                (keptWeight * point.color[i] + backdropWeight * backdrop.color[i] + source.alpha * color[i]) / total;
    }

    /// None for an object that does not count.
    std::optional<PointSource> sourceOf(const YRipDLObject& object, const Point& backdrop) const {
        if (object.kind == YRipDLObject::Kind::PT_Mask && masks_ == GlyphMasks::LeaveOut) return std::nullopt;
        PointSource source{.alpha = 1, .shape = 1, .blendMode = object.blendMode};
        if (object.kind == YRipDLObject::Kind::PT_Group) {
            const Group group = YRipPointNestedGroup(object, backdrop);
            source.color = group.point.color;
            source.alpha = group.point.alpha;
            source.shape = group.shape;
        } else {
            QCColorValue color = object.paint.color;
            if (object.transfer) applyTransfer(*object.transfer, int32_t(components_), color);
            for (size_t i = 0; i < components_; ++i) source.color[i] = double(color[i]) / fullComponent;
        }
        const double opacity = std::clamp(double(object.opacity), 0.0, 1.0) *
                               (object.softMask ? YRipPointSoftMaskValue(*object.softMask) : 1);
        source.alpha *= opacity;
        // Otherwise the shape stays whole, and a faint object in a knockout group still replaces
        // all that lay under it.
        if (object.alphaIsShape) source.shape *= opacity;
        return source;
    }

    /// The group's own colour, without the backdrop.
    Group YRipPointNestedGroup(const YRipDLObject& object, const Point& backdrop) const {
        // An isolated group starts from alpha 0, and then there is no backdrop to remove
        // afterwards.
        const Point initial = object.isolated ? Point{} : backdrop;
        Group group = YRipPointGroup(object.content, initial, object.knockout);
        YRipPointRemoveBackdrop(group.point, initial);
        return group;
    }

    void YRipPointRemoveBackdrop(Point& point, const Point& backdrop) const {
        if (backdrop.alpha == 0 || point.alpha == 0) return;
        // A colour of 0.5 with alpha 0.5 over an opaque 0.8 has the factor 1 / 0.5 - 1 = 1 and
        // becomes 0.5 - 0.3 = 0.2; half of 0.2 over 0.8 is 0.5 again. A small alpha makes the
        // factor large, hence the clamp.
        const double factor = backdrop.alpha / point.alpha - backdrop.alpha;
        for (size_t i = 0; i < components_; ++i)
            point.color[i] = std::clamp(point.color[i] + (point.color[i] - backdrop.color[i]) * factor, 0.0, 1.0);
    }

    double YRipPointSoftMaskValue(const YRipDLSoftMaskRef& mask) const;

    QCColorContext* context_;
    const QCColorSpaceRec* space_;
    size_t components_;
    GlyphMasks masks_;
};

double PointEvaluator::YRipPointSoftMaskValue(const YRipDLSoftMaskRef& mask) const {
    const QCColorSpaceRec* gray = QCColorContextGetGraySpace(context_);
    // Needs an evaluator of its own, because gray has a different number of components from most
    // spaces of the page.
    const Point point =
        PointEvaluator(context_, gray, masks_).YRipPointGroup(mask.content, {}, mask.desc.knockout).point;
    double value = point.alpha;
    if (mask.desc.luminosity) {
        double backdrop = 0;
        if (mask.desc.backdrop && mask.desc.colorSpace)
            backdrop =
                double(QCColorConvert(context_, mask.desc.colorSpace, *mask.desc.backdrop, gray)[0]) / fullComponent;
        // The group is laid on the mask's backdrop, black if none is given: gray 0.6 with alpha
        // 0.5 over black gives 0.3. Where the mask has no content, the backdrop alone decides.
        value = std::lerp(backdrop, point.color[0], point.alpha);
    }
    // Applied even where the mask paints nothing, since a table may turn 0 into something else.
    if (const auto transfer = YRipTransferTableBuild(mask.desc.transfer))
        value = (*transfer)[size_t(value * 255)] / 255.0;
    return value;
}

}  // namespace

QCColorValue YRipRegionFlatColor(const PaintStack& stack, QCColorContext* context, const QCColorSpaceRec* space,
                                 GlyphMasks masks) {
    const Point point = PointEvaluator(context, space, masks).YRipPointGroup(stack, {}, /*knockout=*/false).point;
    QCColorValue color;
    // Full components stand for white here, so a stack that paints nothing gives white. Adding 0.5
    // rounds to the nearest value.
    for (size_t i = 0; i < size_t(QCColorSpaceGetNumComps(space)); ++i)
        color[i] = uint16_t(std::lerp(1.0, point.color[i], point.alpha) * fullComponent + 0.5);
    return color;
}

}  // namespace nimbrel
