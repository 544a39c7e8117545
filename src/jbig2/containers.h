#pragma once

#include <memory_resource>
#include <vector>

namespace nimbrel::jbig2 {

/// Every container of the encoder and the decoder is one of these, on memory that somebody else provides or bounds.
template <class T>
using Vector = std::pmr::vector<T>;
using Memory = std::pmr::memory_resource*;

}  // namespace nimbrel::jbig2
