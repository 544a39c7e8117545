// Which objects make up a document's logical structure, for writers that store those apart.
#pragma once

#include <nimbrel/types.h>

#include <optional>
#include <vector>

namespace nimbrel {

/// A set of object numbers.
class StructureObjects {
public:
    explicit StructureObjects(uint32_t objectCount = 0) : members_(objectCount) {}

    bool contains(uint32_t number) const { return number < members_.size() && members_[number]; }

    /// False when the number is a member already, or is not below the object count.
    bool insert(uint32_t number) {
        if (number >= members_.size() || members_[number]) return false;
        members_[number] = true;
        return true;
    }

private:
    std::vector<bool> members_;
};

/// The tree's root and all that its kids, maps and trees lead to, short of streams, pages and the objects that the
/// tree describes. Empty for a document without a structure tree; nullopt on failure.
std::optional<StructureObjects> QDSTreeCollectObjects(QDDoc doc) noexcept;

}  // namespace nimbrel
