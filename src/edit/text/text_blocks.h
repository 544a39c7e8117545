// How the runs of a content form blocks.
#pragma once

#include <nimbrel/content_layout.h>

#include <vector>

namespace nimbrel {

/// The block of a run that is in none yet.
inline constexpr int32_t noBlock = -1;

/// Gives each run the number of its block, and returns the boxes of the blocks. Some numbers may be left over.
std::vector<QURealRect> QDETextBoxGroup(std::vector<QDETextBox>& runs);

}  // namespace nimbrel
