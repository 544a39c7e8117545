// What every test program has. Tests run inside a LibraryFrame, so a raised error is a thrown nimbrel::Error.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "common/resource_folder.h"
#include "support/error.h"

/// Expects the statement to raise the given error code.
#define EXPECT_RAISES(code, ...) EXPECT_EQ(::nimbrel::attempt([&] { __VA_ARGS__; }), QUErrorCode(code))

namespace nimbrel::test {

/// A fresh folder that is removed, with all it holds, at the end of its scope.
class TempFolder {
public:
    TempFolder();
    ~TempFolder();
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::string& path() const { return path_; }
    std::string file(std::string_view name) const { return path_ + "/" + std::string(name); }
    /// Writes a file into the folder and returns its path.
    std::string write(std::string_view name, std::string_view contents) const;

private:
    std::string path_;
};

std::string readFile(const std::string& path);

struct CommandResult {
    int status;
    std::string output;
};

/// Runs a shell command, usually an independent checker such as qpdf, and captures its standard output.
CommandResult run(const std::string& command);

/// The last `size` bytes that a command prints: the pixels of a PBM, PGM or PPM picture, without its header.
/// Throws when it prints too little.
std::string pixelsFrom(const std::string& command, size_t size);

}  // namespace nimbrel::test
