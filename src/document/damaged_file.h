#pragma once

namespace nimbrel {

/// Attached to a document whose file a save has damaged and could not put back, or could not read back.
struct DamagedFile {};

}  // namespace nimbrel
