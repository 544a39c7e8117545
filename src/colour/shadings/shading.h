// The seven shading types of ISO 32000-1, 8.7.4.5.
#pragma once

#include <nimbrel/types.h>

#include <memory>
#include <optional>
#include <vector>

#include "colour/colour_value.h"
#include "geometry/matrix.h"

namespace nimbrel {

class ShadingPainter;
struct QCColorContext;
struct QCColorSpaceRec;
struct QDFunctionRec;
struct YRipBitMask;
struct YRipPixelBuffer;

enum class ShadingType : int32_t { Function = 1, Axial, Radial, FreeForm, Lattice, Coons, Tensor };

/// A parsed shading dictionary. It keeps what it decodes and converts from one render to the next, so it serves one
/// thread at a time.
struct YRipShading {
    YRipShading();
    ~YRipShading();

    QabObj dict{};
    ShadingType shadingType{};  ///< any other number leaves the record inert
    const QCColorSpaceRec* colorSpace = nullptr;
    std::optional<QCColorValue> background;
    std::optional<std::array<float, 4>> bbox;  ///< in the order of the array
    std::vector<std::shared_ptr<const QDFunctionRec>> functions;

    std::array<double, 4> domain{0, 1, 0, 1};  ///< of a function-based shading; axial and radial ones use two values
    FloatMatrix matrix;
    std::vector<float> coords;
    bool extendStart = false;
    bool extendEnd = false;

    int32_t bitsPerCoordinate = 0;
    int32_t bitsPerComponent = 0;
    int32_t bitsPerFlag = 0;
    int32_t verticesPerRow = 0;
    std::vector<float> decode;

    bool initialised = false;
    std::unique_ptr<ShadingPainter> renderData;  ///< null when there is nothing to draw

    /// Whether a render paints every pixel of its target, so that it needs no mask.
    bool coversEverything() const { return background && !bbox; }
};

/// What a render needs of the graphics state.
struct ShadingOptions {
    QCColorContext* colorContext = nullptr;
    float smoothness = 0.005f;                 // given
    const TransferTables* transfer = nullptr;  ///< null when the transfer functions are off
};

/// Parses a shading. Background counts only for a pattern's shading. Raises when a required entry cannot be read.
std::unique_ptr<YRipShading> YRipShadingFromDict(QCColorContext* context, QabObj dict, bool withBackground);

/// The shading that the operator sh paints; null when a required entry cannot be read.
std::shared_ptr<YRipShading> shadingToPaint(QCColorContext* context, QabObj dict);

/// Prepares the shading, once, and tells whether there is anything to draw. Never raises.
bool YRipShadingInit(YRipShading& shading);

/// The pixels outside which a prepared shading paints nothing; none when it has no bound.
std::optional<YRipIRect> YRipShadingGetDeviceBounds(const YRipShading& shading, const FloatMatrix& ctm);

/// Paints a prepared shading into `buffer`, whose space has at most four components, and sets the bit of `mask` for
/// every pixel painted. Either may be null. `matrix` leads from the shading's space to their pixels, whatever the
/// buffer's origin. A large area can be rendered in strips at little extra cost.
void YRipShadingRender(const ShadingOptions& options, YRipPixelBuffer* buffer, YRipBitMask* mask,
                       const FloatMatrix& matrix, YRipShading& shading);

}  // namespace nimbrel
