/*
 * Builds the stacks of objects that lie over an area and weighs whether it needs pixels. A push
 * sets a new node on a chain that other stacks may share, so the nodes below stay as they are.
 * Each node keeps the capped sum of the weights up to it.
 */
#include "render/flatten/paint_stack.h"

#include <algorithm>

namespace nimbrel {

PaintStack::Node::Node(std::shared_ptr<const YRipDLObject> topObject, std::shared_ptr<Node> rest)
    : object(std::move(topObject)), below(std::move(rest)) {
    // Two stencils already reach the cap: 1 + 1 = 2, the weight of pixels.
    weight = std::min((below ? below->weight : 0) + object->weight(), YRipDLObject::pixels);
}

// A stack can be too deep for each node to destroy the next.
PaintStack::Node::~Node() {
    // Stops at the first node that another stack still holds.
    for (std::shared_ptr<Node> next = std::move(below); next && next.use_count() == 1;) next = std::move(next->below);
}

std::vector<const YRipDLObject*> PaintStack::objects() const {
    std::vector<const YRipDLObject*> result;
    for (const Node* node = top_.get(); node; node = node->below.get()) result.push_back(node->object.get());
    std::ranges::reverse(result);
    return result;
}

void PaintStack::push(std::shared_ptr<const YRipDLObject> object) {
    top_ = std::make_shared<Node>(std::move(object), std::move(top_));
}

int32_t YRipDLObject::weight() const {
    const int32_t ofMask = softMask ? softMask->content.weight() : flat;
    switch (kind) {
        case Kind::PT_Fill: return ofMask + (paint.pattern ? pixels : flat);
        case Kind::PT_Mask: return ofMask + (paint.pattern || glyph->isCoverage ? pixels : stencil);
        case Kind::PT_Image: return pixels;
        case Kind::PT_Group: return ofMask + content.weight();
    }
    return pixels;
}

}  // namespace nimbrel
