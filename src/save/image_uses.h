// How large the pages draw their images, which tells by how much these can be reduced.
#pragma once

#include <algorithm>
#include <unordered_map>

#include "objects/access.h"

namespace nimbrel {

struct ImageUse {
    static constexpr uint8_t keepsSize = 255;

    /// The scale that is enough for all uses, in sixteenths; or keepsSize. It leaves about two samples for each unit of
    /// the page.
    uint8_t scale = 0;
    /// It was drawn across nearly all of a page.
    bool fullPage = false;

    void add(const ImageUse& other) {
        scale = std::max(scale, other.scale);
        fullPage |= other.fullPage;
    }
};

using ImageUses = std::unordered_map<ObjKey, ImageUse>;

}  // namespace nimbrel
