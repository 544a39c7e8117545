/*
 * Gives tests temporary folders, whole files as strings, and the output of shell commands. A
 * folder exists on disk from its constructor to its destructor, and pixelsFrom is built on run.
 */
#include "common/testing.h"

#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

namespace nimbrel::test {

TempFolder::TempFolder() : path_(std::filesystem::temp_directory_path() / "nimbrel-test-XXXXXX") {
    // mkdtemp replaces the X's inside path_ itself, which from then on holds the real name.
    if (!mkdtemp(path_.data())) throw std::runtime_error("cannot make a temporary folder");
}

TempFolder::~TempFolder() {
    // With an error code to fill, remove_all reports failures there and does not throw out of the
    // destructor.
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
}

std::string TempFolder::write(std::string_view name, std::string_view contents) const {
    // The unnamed stream closes at the end of this statement, so the contents are written out
    // before the path is returned.
    std::ofstream(file(name), std::ios::binary) << contents;
    return file(name);
}

std::string readFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

CommandResult run(const std::string& command) {
    FILE* pipe = popen(command.c_str(), "r");
    if (!pipe) return {-1, ""};
    std::string output;
    char block[4096];
    while (const size_t count = fread(block, 1, sizeof block, pipe)) output.append(block, count);
    const int status = pclose(pipe);
    // A command ended by a signal has no exit status and gives -1, as a failed popen does.
    return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, output};
}

std::string pixelsFrom(const std::string& command, size_t size) {
    const std::string picture = run(command).output;
    // Output of exactly `size` bytes is refused too, because a picture has a header before its
    // pixels.
    if (picture.size() <= size) throw std::runtime_error("no picture of that size from: " + command);
    return picture.substr(picture.size() - size);
}

}  // namespace nimbrel::test
