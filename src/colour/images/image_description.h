// What the dictionary of an image says.
#pragma once

#include <nimbrel/geometry.h>
#include <nimbrel/xobjects.h>

#include "colour/colour_context.h"
#include "colour/images/sample_rows.h"

namespace nimbrel {

/// A Mask stream or an SMask.
struct MaskDescription {
    QabObj stream{};
    SampleLayout layout;
    bool interpolate = false;
    std::array<QUFixed, 2> decode{0, QUFixedOne};
    std::vector<QUFixed> matte;
};

struct ImageDescription {
    QabObj stream{};  ///< the null object for an inline image
    SampleLayout layout;
    bool imageMask = false;
    bool interpolate = false;

    /// Null for a stencil, and for a JPEG 2000 image until its data have told.
    const QCColorSpaceRec* colorSpace = nullptr;
    std::vector<QUFixed> decode;  ///< as far as it is given

    bool jpx = false;
    bool jpeg = false;  ///< known once the data are opened
    int32_t declaredBpc = 0;
    int32_t sMaskInData = 0;

    std::optional<MaskDescription> mask;
    bool maskIsSMask = false;
    bool softMask = false;
    std::optional<std::vector<int32_t>> colorKeyRanges;

    int32_t srcComps() const { return imageMask ? 1 : QCColorSpaceGetNumComps(colorSpace); }
    bool canBeHalved() const { return jpx || jpeg; }
    bool hasMatte() const { return mask && !mask->matte.empty(); }
    bool hasAlphaChannel() const { return sMaskInData == 1 && layout.channels > srcComps(); }
};

/// Raises for an image that cannot be drawn.
ImageDescription YRipImageParseDict(QCColorContext* context, QabObj stream);
ImageDescription describeInlineImage(QCColorContext* context, const QDImageAttrs& attrs);

}  // namespace nimbrel
