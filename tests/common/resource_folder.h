#pragma once

#include <unistd.h>

#include <string>

namespace nimbrel::test {

/// The generated resource folder of the build tree that the running program belongs to.
inline std::string resourceFolder() {
    std::string program(4096, '\0');
    const ssize_t length = readlink("/proc/self/exe", program.data(), program.size());
    program.resize(length > 0 ? length : 0);
    return program.substr(0, program.rfind('/')) + "/../share/nimbrel";
}

}  // namespace nimbrel::test
