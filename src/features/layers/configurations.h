// What a configuration of optional content says about its groups (ISO 32000-1, 8.11.4.3).
#pragma once

#include <nimbrel/optional_content.h>

#include <optional>

#include "objects/access.h"

namespace nimbrel {

/// A QDOCBaseState... value.
uint8_t baseStateOf(QabObj config);

/// The states in which a configuration dictionary starts the groups.
class InitialStates {
public:
    explicit InitialStates(QabObj config);

    /// Empty for a group that the configuration leaves unchanged.
    std::optional<bool> of(QDOCG group) const;

private:
    uint8_t baseState_;
    VisitedSet on_, off_;
};

}  // namespace nimbrel
