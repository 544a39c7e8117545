// What the random host's steps share with the program that runs them without libFuzzer.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace nimbrel::test {

/// One step of the input.
constexpr size_t hostRecordBytes = 8;

/// Whether the calls are printed.
inline bool tracing = false;

/// Whether steps may run out of something.
inline bool withShortages = true;

/// Files that the host opens beside documents of its own.
inline std::vector<std::string> realFiles;

/// Draws the host's own documents in a fresh process, as they have to look in every other. Call it before the library
/// is started.
void prepareHost();

/// The numbers of the steps whose names have this in them.
std::vector<uint8_t> stepsNamed(std::string_view part);

}  // namespace nimbrel::test
