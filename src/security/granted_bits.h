#pragma once

#include "security/operations.h"

namespace nimbrel {

/// The permission bits that a handler grants, read as ISO 32000-1, table 22 defines them.
class GrantedBits {
public:
    GrantedBits(uint32_t bits, int32_t revision) : bits_(bits), revision_(revision) {}

    bool allow(int32_t kind, int32_t operation) const;

    bool any(uint32_t mask) const { return bits_ & mask; }
    /// For the bits that revision 3 introduced.
    bool anyNewer(uint32_t mask) const { return revision_ >= 3 && any(mask); }

    bool assembles() const { return any(QDPermEdit) || anyNewer(QDPermAssemble); }

private:
    bool editsFields() const { return any(QDPermEdit) && any(QDPermEditNotes); }
    bool fillsIn() const { return any(QDPermEdit | QDPermEditNotes) || anyNewer(QDPermFillAndSign); }

    bool allowOnDocument(int32_t operation) const;

    uint32_t bits_;
    int32_t revision_;
};

}  // namespace nimbrel
