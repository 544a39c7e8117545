// Parsing a shading, and all that its types have in common.
#include "colour/shadings/shading.h"

#include "colour/colour_context.h"
#include "colour/functions/function.h"
#include "colour/shadings/shading_painter.h"

namespace nimbrel {
namespace {

/// An element that is no number reads as 0.
std::vector<float> floatsOf(QabObj array) {
    std::vector<float> values;
    // The 0 holds the place of a bad element, so the numbers after it do not shift: 1, a name and
    // 3 give 1, 0, 3.
    for (const QabObj element : elementsOf(array)) values.push_back(asNumber(element).value_or(0));
    return values;
}

/// Overwrites as many of `values` as the array has elements for.
template <class Number, size_t Count>
void readLeading(QabObj array, std::array<Number, Count>& values) {
    const std::vector<float> given = floatsOf(array);
    std::copy_n(given.begin(), std::min(given.size(), Count), values.begin());
}

// Needs the colour space to be set, since its component count decides how many functions are kept.
// A single function is asked for all components, and several for one each: with three components,
// either one function with three results or three with one.
void readFunctions(YRipShading& shading) {
    const std::vector<QabObj> objects = listOf(get(shading.dict, "Function"_atom));
    const int32_t components = QCColorSpaceGetNumComps(shading.colorSpace);
    for (const QabObj object : objects) {
        // Functions beyond the number of components are never created.
        if (std::ssize(shading.functions) == components) break;
        shading.functions.push_back(QDFunctionCreate(object, objects.size() == 1 ? components : 1));
    }
}

void readFunctionBasedEntries(YRipShading& shading) {
    readLeading(get(shading.dict, atom::Domain), shading.domain);
    // Starts as the identity, and a short array replaces only its leading entries: a lone 2 gives
    // 2, 0, 0, 1, 0, 0.
    std::array<float, 6> m{1, 0, 0, 1, 0, 0};
    readLeading(get(shading.dict, atom::Matrix), m);
    shading.matrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
}

void readGradientEntries(YRipShading& shading) {
    shading.coords = floatsOf(get(shading.dict, atom::Coords));
    readLeading(get(shading.dict, atom::Domain), shading.domain);
    // Without an Extend entry both flags keep the values they had.
    if (const QabObj extend = get(shading.dict, atom::Extend); !isNull(extend)) {
        shading.extendStart = QabBooleanValue(at(extend, 0));
        shading.extendEnd = QabBooleanValue(at(extend, 1));
    }
}

// Stores the field widths as the file gives them; MeshReader checks their range before it reads
// with them. A lattice gets a row length in place of a flag width.
void readMeshEntries(YRipShading& shading) {
    shading.bitsPerCoordinate = QabIntegerValue(get(shading.dict, "BitsPerCoordinate"_atom));
    shading.bitsPerComponent = QabIntegerValue(get(shading.dict, atom::BitsPerComponent));
    if (shading.shadingType == ShadingType::Lattice)
        shading.verticesPerRow = QabIntegerValue(get(shading.dict, "VerticesPerRow"_atom));
    else
        shading.bitsPerFlag = QabIntegerValue(get(shading.dict, "BitsPerFlag"_atom));
    shading.decode = floatsOf(get(shading.dict, atom::Decode));
}

void readEntriesOfType(YRipShading& shading) {
    switch (shading.shadingType) {
        case ShadingType::Function: return readFunctionBasedEntries(shading);
        case ShadingType::Axial:
        case ShadingType::Radial: return readGradientEntries(shading);
        case ShadingType::FreeForm:
        case ShadingType::Lattice:
        case ShadingType::Coons:
        case ShadingType::Tensor: return readMeshEntries(shading);
    }
}

// The gradient and patch painters keep a reference to the shading, so it has to outlive them and
// stay at its address.
std::unique_ptr<ShadingPainter> makePainter(const YRipShading& shading) {
    switch (shading.shadingType) {
        case ShadingType::Function: return functionPainter(shading);
        case ShadingType::Axial: return axialPainter(shading);
        case ShadingType::Radial: return radialPainter(shading);
        case ShadingType::FreeForm: return YRipShadingMeshFreeFormInit(shading);
        case ShadingType::Lattice: return YRipShadingMeshLatticeInit(shading);
        case ShadingType::Coons:
        case ShadingType::Tensor: return YRipShadingPatchInit(shading);
    }
    // The type is cast from an integer in the file, so it can match no case. Such a shading gets
    // no painter and is not drawn.
    return nullptr;
}

// The result is a quad and not a rectangle, because the matrix can turn or skew the box.
std::optional<Quad> deviceBBox(const YRipShading& shading, const Affine& matrix) {
    if (!shading.bbox) return std::nullopt;
    const auto [left, bottom, right, top] = *shading.bbox;
    return matrix.map(rectangleCorners(left, bottom, right, top));
}

}  // namespace

YRipShading::YRipShading() = default;
YRipShading::~YRipShading() = default;

// Reads the entries but makes no painter, which is left to YRipShadingInit. The type and the
// colour space come first, as the background, the functions and the entries of the type depend on
// them.
std::unique_ptr<YRipShading> YRipShadingFromDict(QCColorContext* context, QabObj dict, bool withBackground) {
    auto shading = std::make_unique<YRipShading>();
    shading->dict = dict;
    shading->shadingType = ShadingType(QabIntegerValue(get(dict, atom::ShadingType)));
    shading->colorSpace = QCColorSpaceFromObj(context, get(dict, atom::ColorSpace));
    if (const std::optional<QabObj> background = getArray(dict, "Background"_atom); background && withBackground)
        shading->background = QCColorFromFloats(floatsOf(*background), shading->colorSpace);
    // A shorter array would leave zeros in the box and cut the painting wrongly, so it counts as
    // no BBox.
    if (const QabObj bbox = get(dict, atom::BBox); lengthOf(bbox) >= 4) readLeading(bbox, shading->bbox.emplace());
    readFunctions(*shading);
    readEntriesOfType(*shading);
    return shading;
}

std::shared_ptr<YRipShading> shadingToPaint(QCColorContext* context, QabObj dict) {
    std::shared_ptr<YRipShading> shading;
    // The pointer is assigned only after parsing has finished, so an error on the way leaves it
    // null.
    attempt([&] { shading = YRipShadingFromDict(context, dict, /*withBackground=*/false); });
    return shading;
}

bool YRipShadingInit(YRipShading& shading) {
    // The flag is set before the attempt, so a shading that fails is not parsed again: later calls
    // just return false.
    if (!std::exchange(shading.initialised, true)) attempt([&] { shading.renderData = makePainter(shading); });
    return shading.renderData != nullptr;
}

// Has a result only after YRipShadingInit has made a painter. An empty result stands both for a
// missing painter and for a shading that nothing bounds.
std::optional<YRipIRect> YRipShadingGetDeviceBounds(const YRipShading& shading, const FloatMatrix& ctm) {
    if (!shading.renderData) return std::nullopt;
    const Affine matrix = Affine::from(ctm);
    // A background also covers the pixels that the painter leaves out, so then only the BBox can
    // limit the area.
    const std::optional<Extent> extent = shading.background ? std::nullopt : shading.renderData->extent(matrix);
    const std::optional<Quad> bbox = deviceBBox(shading, matrix);
    if (!bbox) return extent ? std::optional(extent->roundedOut()) : std::nullopt;

    const YRipIRect bounds = Extent::of(*bbox).roundedOut();
    // An extent from 0 to 50 and a box from 20 to 100 leave 20 to 50.
    return extent ? YRipIRectIntersect(extent->roundedOut(), bounds) : bounds;
}

void YRipShadingRender(const ShadingOptions& options, YRipPixelBuffer* buffer, YRipBitMask* mask,
                       const FloatMatrix& matrix, YRipShading& shading) {
    // A pixel with more components than a TargetColor holds cannot be written, so such a buffer is
    // dropped, and a mask can still be drawn alone.
    if (buffer && (buffer->empty() || size_t(buffer->components) > TargetColor().size())) buffer = nullptr;
    if (mask && mask->bits.empty()) mask = nullptr;
    if (!shading.renderData || (!buffer && !mask)) return;

    const Affine toPixels = Affine::from(matrix);
    const ShadingColors colors(shading, options, buffer ? buffer->colorSpace : nullptr);
    ShadingCanvas canvas(buffer, mask, deviceBBox(shading, toPixels));
    if (shading.background) {
        const TargetPixel background = pixelOf(colors.convert(*shading.background));
        // The background goes first, as the painter then draws over it; where the painter leaves a
        // pixel alone, the background stays.
        for (int32_t y = 0; y < canvas.height(); ++y) canvas.fill(y, canvas.paintable(y), background);
    }
    shading.renderData->render(canvas, toPixels, colors);
}

}  // namespace nimbrel
