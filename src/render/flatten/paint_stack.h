// What a page that uses transparency paints on a printer, kept until the page is complete.
#pragma once

#include "colour/images/image.h"
#include "render/frontend/renderer.h"
#include "support/bytes.h"

namespace nimbrel {

struct YRipDLObject;

/// The objects that paint one area, each over those before it. Areas share what their stacks have in common.
class PaintStack {
public:
    bool empty() const { return !top_; }
    /// How much of the area has to be made of pixels: see YRipDLObject::weight().
    int32_t weight() const { return top_ ? top_->weight : 0; }
    /// Only for a stack that is not empty.
    const std::shared_ptr<const YRipDLObject>& top() const { return top_->object; }
    bool hasOneObject() const { return top_ && !top_->below; }

    /// From the bottom up.
    std::vector<const YRipDLObject*> objects() const;

    void push(std::shared_ptr<const YRipDLObject> object);

private:
    struct Node {
        std::shared_ptr<const YRipDLObject> object;
        std::shared_ptr<Node> below;
        int32_t weight;

        Node(std::shared_ptr<const YRipDLObject> topObject, std::shared_ptr<Node> rest);
        Node(const Node&) = delete;
        Node& operator=(const Node&) = delete;
        ~Node();
    };
    std::shared_ptr<Node> top_;
};

/// The part of a soft mask that lies over an object.
struct YRipDLSoftMaskRef {
    SoftMaskDesc desc;
    PaintStack content;  ///< in gray, and empty outside all that the mask's group paints
};

/// A glyph of one bit or one byte per pixel.
struct GlyphBits {
    GlyphBitmap bitmap;  ///< its bits are `bytes`
    Bytes bytes;
    bool isCoverage = false;
};

/// One painting operation, or the part of it that a soft mask treats alike.
struct YRipDLObject {
    enum class Kind : uint8_t { PT_Fill, PT_Mask, PT_Group, PT_Image };

    // Weights
    static constexpr int32_t flat = 0;     ///< has one colour
    static constexpr int32_t stencil = 1;  ///< has one colour, in the shape of a glyph's bits
    static constexpr int32_t pixels = 2;

    Kind kind = Kind::PT_Fill;
    BlendMode blendMode = BlendMode::Normal;
    float opacity = 1;
    bool alphaIsShape = false;
    std::shared_ptr<const YRipDLSoftMaskRef> softMask;

    YRipPaint paint;  ///< of a fill, a mask, or an image that is a stencil
    std::shared_ptr<const TransferTables> transfer;
    float smoothness = 0;

    std::shared_ptr<const GlyphBits> glyph;  ///< PT_Mask
    std::shared_ptr<YRipImageState> image;   ///< PT_Image; all of its rows are read

    PaintStack content;  ///< PT_Group
    bool isolated = false;
    bool knockout = false;

    /// The weights of a stack's objects add up. From `pixels` on, the area has to be made of pixels.
    int32_t weight() const;

    /// Whether the object's settings leave its own colours as they are.
    bool isPlain() const { return opacity == 1 && blendMode == BlendMode::Normal && !softMask; }
};

}  // namespace nimbrel
