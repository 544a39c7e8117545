// Pictures of pages, over which hosts draw.
#pragma once

#include <nimbrel/drawing.h>
#include <nimbrel/preferences.h>

#include <memory>
#include <vector>

#include "geometry/rect.h"
#include "objects/access.h"
#include "objects/sources.h"
#include "support/bytes.h"

namespace nimbrel {

/// What a picture depends on, beside the page. Two are equal when all their bytes are.
struct PictureSettings {
    QURealMatrix matrix;
    QUFixedRect pageRect;
    /// A form that the host draws by itself, and what follows it on the page covers the host's drawing. QUAtomNull for
    /// none; then the page's invisible text does that.
    QUAtom form;
    uint32_t replacesColors;
    QDColorReplacement colors;

    bool operator==(const PictureSettings& other) const;
};

/// Rows start at the top and have `width` pixels. Those of the image take `stride` bytes: blue, green, red.
struct VyrPageCache {
    /// White, and not covering anything. Fails for a picture that is too large.
    VyrPageCache(QabObj pageObject, const PictureSettings& pictureSettings);

    ObjKey page;
    PictureSettings settings;
    YRipIRect bounds;  ///< Of the page rectangle on the device.
    int32_t width, height, stride;
    Bytes image;
    /// How much each pixel of the page covers what the host draws.
    Bytes mask;
    /// What a complete picture was made from.
    Sources sources;
    /// The rows where it covers any of it.
    std::vector<bool> coveringRows;
};

/// Draws the page. False when the host has asked to stop; the picture is then incomplete.
bool renderPicture(VyrPageCache& picture, QDPage page, const QDBitmapDesc& options, QDCancelProc cancelProc,
                   void* cancelData);

/// A rectangle of user space in device pixels. Halves go up.
YRipIRect pixelRectOf(const QUFixedRect& rect, const QURealMatrix& matrix);

/// The host's pixels, of three bytes each. They show the device from the lower left corner of all update rectangles on.
struct HostPixels {
    uint8_t* bytes;
    int32_t width, height, stride;
};

enum class BlitPass {
    Background,  ///< Copies the picture.
    Foreground   ///< Brings back what covers the host's drawing.
};

/// Copies the parts of the picture that lie in the update rectangles, as far as the host's pixels reach.
void VyrPageCacheBlit(const VyrPageCache& picture, std::span<const QUFixedRect> updateRects, const HostPixels& pixels,
                      BlitPass pass);

}  // namespace nimbrel
