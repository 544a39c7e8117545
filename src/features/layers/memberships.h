// Reading membership dictionaries. A group dictionary reads as the membership of that one group.
#pragma once

#include <nimbrel/optional_content.h>

#include <optional>
#include <vector>

namespace nimbrel {

/// Those of its groups that the document has.
std::vector<QDOCG> groupsOf(QabObj membership);
uint8_t policyOf(QabObj membership);
std::optional<QabObj> expressionOf(QabObj membership);

}  // namespace nimbrel
