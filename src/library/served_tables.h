#pragma once

namespace nimbrel {

/// Registers the library's own function tables. HFTRegistryFree takes them down with the hosts' tables.
void QUHFTServersInit();

}  // namespace nimbrel
