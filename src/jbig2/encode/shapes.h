// Comparing components of one height, and making one like another.
#pragma once

#include <optional>

#include "jbig2/encode/components.h"

namespace nimbrel::jbig2 {

/// The number of pixels that differ, unless it is above `limit`.
std::optional<int32_t> JB2_Component_Match_Distance(const JB2_Component& first, const JB2_Component& second,
                                                    int32_t limit);

/// How unlike two components look, 0 for equal ones; nothing when they are not the same shape at all.
/// The candidate may be a pixel wider.
std::optional<int32_t> JB2_Component_Match_Compare(const JB2_Component& component, const JB2_Component& candidate);

/// Flips those small patches of a component that differ from the symbol and leave its topology alone.
/// Returns whether the two are equal then.
bool JB2_Symbol_Unify_Component(const Bitmap& symbol, JB2_Component& component, int32_t quality);

}  // namespace nimbrel::jbig2
