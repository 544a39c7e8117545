// How large the pages draw their images, which tells by how much these can be reduced.
#pragma once

#include <algorithm>
#include <unordered_map>

#include "objects/access.h"

namespace nimbrel {

struct ImageUse {
    static constexpr uint8_t keepsSize = 255;

    /// The sum of the drawn size's shares of the image's width and height, in sixteenths; or keepsSize. The largest of
    /// all uses.
    uint8_t reduction = 0;
    /// It was drawn across nearly all of a page.
    bool fullPage = false;

    void add(const ImageUse& other) {
        reduction = std::max(reduction, other.reduction);
        fullPage |= other.fullPage;
    }
};

using ImageUses = std::unordered_map<ObjKey, ImageUse>;

}  // namespace nimbrel
