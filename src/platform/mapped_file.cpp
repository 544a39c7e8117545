#include "platform/mapped_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace nimbrel {

std::optional<MappedFile> MappedFile::open(const std::string& path) {
    const int descriptor = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (descriptor < 0) return std::nullopt;
    auto file = ofDescriptor(descriptor);
    close(descriptor);
    return file;
}

std::optional<MappedFile> MappedFile::ofDescriptor(int descriptor) {
    struct stat status {};
    void* data = MAP_FAILED;
    if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode))
        data = status.st_size == 0 ? nullptr : mmap(nullptr, status.st_size, PROT_READ, MAP_PRIVATE, descriptor, 0);
    if (data == MAP_FAILED) return std::nullopt;
    return MappedFile(data, status.st_size);
}

void MappedFile::Unmap::operator()(uint8_t* data) const { munmap(data, size); }

}  // namespace nimbrel
