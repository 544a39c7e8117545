// The boxes of the runs in a content, and how they form blocks.
#pragma once

#include <nimbrel/content_layout.h>

#include <vector>

namespace nimbrel {

/// Gives each run the number of its block, and returns the boxes of the blocks. Some numbers may be left over.
std::vector<QURealRect> QDETextBoxGroup(std::vector<QDETextBox>& runs);

}  // namespace nimbrel
