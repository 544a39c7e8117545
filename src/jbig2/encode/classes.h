// Sorting components of one height into classes of similar shapes.
#pragma once

#include "jbig2/encode/components.h"

namespace nimbrel::jbig2 {

/// A place in a class's minimum spanning tree. Components are given by their index in the group.
struct ClassMember {
    uint32_t member;
    uint32_t parent;  ///< The member itself for the root.
    uint32_t degree;  ///< 0 in a class of one.
    bool equalsParent;
};

/// Lists every class of a group that is sorted by width: the root first, and each member after its parent.
Vector<ClassMember> JB2_Component_Group_Build_Classes(std::span<const JB2_Component> group, Memory memory);

}  // namespace nimbrel::jbig2
