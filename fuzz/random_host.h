// What the random host's steps share with the program that runs them without libFuzzer.
#pragma once

#include <cstddef>

namespace nimbrel::test {

/// One step of the input.
constexpr size_t hostRecordBytes = 8;

/// Whether the calls are printed.
inline bool tracing = false;

}  // namespace nimbrel::test
