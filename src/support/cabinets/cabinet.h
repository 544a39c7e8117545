// The inside of a cabinet, for the files that implement its operations.
#pragma once

#include <nimbrel/cabinets.h>
#include <nimbrel/memory.h>

#include <map>
#include <string_view>
#include <variant>
#include <vector>

#include "support/ownership.h"

namespace nimbrel {

using CabPtr = Owned<QUCab, QUCabDestroy>;

struct CabBinary {
    Owned<char*, QUfree> data;
    uint32_t length;

    std::string_view bytes() const { return {data.get(), length}; }
};

struct CabPointer {
    const char* type;
    void* pointer;
};

/// The index of the alternative is the value's kind.
using CabValue = std::variant<QUBool, int32_t, QUAtom, double, Owned<char*, QUfree>, QUText, CabBinary, CabPointer,
                              QUCab, std::monostate, uint32_t>;

}  // namespace nimbrel

struct QUCabRec {
    /// The keys are atoms' names, so those handed to a host stay valid.
    std::map<std::string_view, nimbrel::CabValue> entries;
    QUCab parent = nullptr;
    uint32_t nextKey = 0;

    const nimbrel::CabValue* find(std::string_view key) const {
        const auto found = entries.find(key);
        return found == entries.end() ? nullptr : &found->second;
    }

    std::vector<std::string_view> keysInWalkOrder() const;
};

namespace nimbrel {

/// Fails for a handle that is not a live cabinet.
QUCabRec& liveCabinet(QUCab cab);

/// Frees the cabinets that are still alive, without running the destroy procedures of their pointers.
void QUCabRegistryFin();

}  // namespace nimbrel
