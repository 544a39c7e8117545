// Draws images band by band. A renderer opens the image, and for each band that YRipImageData delivers it fills the
// band's spans with what the samplers give for them:
//
//     while (YRipImageData(*image))
//         for (const YRipSpan& span : image->spans.spans)
//             YRipImageSampleRow(*image, row, span.xStart, span.xEnd, span.y);
#pragma once

#include <nimbrel/types.h>

#include <memory>
#include <unordered_map>

#include "colour/colour_value.h"
#include "colour/images/image_grid.h"
#include "objects/access.h"
#include "raster/scan/span_list.h"
#include "support/bytes.h"

struct QDImageAttrs;

namespace nimbrel {

class ImageReader;
struct QCColorContext;
struct QCColorSpaceRec;
struct YRipImageSlot;

/// Keeps the images that are drawn again, so that tiles and logos are decoded only once more. It belongs to one draw.
struct ImageSlots {
    VisitedSet seen;
    std::unordered_map<ObjKey, std::vector<std::shared_ptr<YRipImageSlot>>> slots;  ///< one for each fineness
    size_t bytes = 0;
};

enum class ImageMode {
    Banded,        ///< bands of `rowsPerBand` rows, each with its spans
    WithoutSpans,  ///< the whole image at once, and nothing else
    Vector,        ///< the whole image at once, its area filled as a path
};

/// Where and how an image is drawn.
struct ImageTarget {
    QCColorContext* colorContext = nullptr;
    const QCColorSpaceRec* colorSpace = nullptr;  ///< of the device; at most four components
    FloatMatrix ctm;
    int32_t deviceWidth = 0;
    int32_t deviceHeight = 0;
    const YRipSpanList* clip = nullptr;        ///< must last as long as bands are asked for
    std::optional<YRipRect> clipRect;          ///< the clip of an image without spans
    const TransferTables* transfer = nullptr;  ///< null when the transfer functions are off
    bool smooth = true;                        ///< average when reducing, and soften the edges of magnified cells
    bool takesPalette = false;                 ///< a vector device: images of one component may keep their samples
    ImageMode mode = ImageMode::Banded;
    int32_t rowsPerBand = 32;  ///< 0 for the whole image
    ImageSlots* slots = nullptr;
};

/// One image that is being drawn. Destroying it ends the image.
struct YRipImageState {
    YRipImageState();
    ~YRipImageState();

    bool imageMask = false;       ///< the image is a stencil: its samples are the coverage of the fill paint
    bool stencilMask = false;     ///< Mask is a stream
    bool colorKey = false;        ///< Mask is an array
    bool softMask = false;        ///< SMask, SMaskInData 1, or a Mask stream of more than one bit
    bool softMaskOpaque = false;  ///< the soft mask hides nothing in the bands delivered so far
    bool indexed = false;         ///< has an Indexed colour space
    bool interpolate = false;
    bool maskInterpolate = false;
    bool widened = false;  ///< see YRipMatrixWidenThin

    int32_t width = 0;
    int32_t height = 0;
    int32_t bpc = 0;  ///< 16 is read as 8
    int32_t srcComps = 0;
    int32_t outComps = 0;  ///< bytes per sampled pixel: 1 for a stencil, otherwise the device's components

    /// Red, green and blue for each sample value. When it is not empty, the samplers give packed samples: 1-bit ones
    /// eight to a byte, 2-bit and 4-bit ones two to a byte.
    Bytes devicePalette;

    /// What the present band covers, within the clip and the device.
    YRipSpanList spans;

    ImageTarget target;
    ImageGrid grid;
    ImageGrid maskGrid;
    std::shared_ptr<GridRows> outRows;   ///< device colours; at least the present band
    std::shared_ptr<GridRows> maskRows;  ///< opacities; all rows
    int32_t bandFirst = 0;               ///< the present band's first row, which was the last of the band before
    int32_t rowsDone = 0;
    std::unique_ptr<ImageReader> reader;  ///< null once there is nothing left to read

    bool hasMask() const { return stencilMask || colorKey || softMask; }

    /// False when YRipImageSampleMaskRow would give nothing but 255 for the present band.
    bool maskHidesPixels() const { return hasMask() && !(softMask && softMaskOpaque); }
};

/// Opens an image XObject. Null when it is faulty or cannot be seen. Never raises.
std::unique_ptr<YRipImageState> YRipImageBegin(const ImageTarget& target, QabObj image);

/// Opens an inline image from its decoded samples. Its one band is ready at once, and YRipImageData delivers no
/// other. Null when it is faulty or cannot be seen. Never raises.
std::unique_ptr<YRipImageState> YRipImageBeginDecoded(const ImageTarget& target, const QDImageAttrs& attrs,
                                                      std::span<const uint8_t> samples);

/// Moves on to the next band, which ends early where the data do. False when there is none left. Never raises.
bool YRipImageData(YRipImageState& state);

/// Writes the colours of the pixels `xStart` to `xEnd` - 1 of device row `y`: `outComps` bytes each.
void YRipImageSampleRow(const YRipImageState& state, uint8_t* out, int32_t xStart, int32_t xEnd, int32_t y);

/// Writes the opacity of the same pixels, one byte each. Only for an image that has a mask.
void YRipImageSampleMaskRow(const YRipImageState& state, uint8_t* out, int32_t xStart, int32_t xEnd, int32_t y);

}  // namespace nimbrel
