#pragma once

namespace nimbrel {

/// The three forms of a linearized file.
enum class Layout {
    Tables,   ///< Two cross-reference tables.
    Hybrid,   ///< The same, with the logical structure in object streams that only newer readers see.
    Streams,  ///< Two cross-reference streams, and object streams in every section.
};

}  // namespace nimbrel
