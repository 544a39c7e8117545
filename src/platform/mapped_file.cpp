/*
 * Maps regular files read-only into memory; both ways in leave the work to map and give its errno
 * value to requireAbsence before they answer.
 */
#include "platform/mapped_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/files.h"

namespace nimbrel {

std::optional<MappedFile> MappedFile::open(const std::string& path) {
    // O_NONBLOCK keeps a named pipe from waiting for a writer; map then turns it away.
    const int descriptor = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    std::optional<MappedFile> file;
    const int error = descriptor < 0 ? errno : map(descriptor, file);
    // The mapping outlives the descriptor.
    if (descriptor >= 0) close(descriptor);
    platform::requireAbsence(error);
    return file;
}

std::optional<MappedFile> MappedFile::ofDescriptor(int descriptor) {
    std::optional<MappedFile> file;
    platform::requireAbsence(map(descriptor, file));
    return file;
}

int MappedFile::map(int descriptor, std::optional<MappedFile>& file) {
    struct stat status {};
    if (fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) return 0;
    void* data = nullptr;
    // mmap refuses a length of 0, so an empty file gets a null pointer, for which Unmap is not
    // called.
    if (status.st_size != 0) data = mmap(nullptr, status.st_size, PROT_READ, MAP_PRIVATE, descriptor, 0);
    if (data == MAP_FAILED) return errno;
    file = MappedFile(data, status.st_size);
    return 0;
}

void MappedFile::Unmap::operator()(uint8_t* data) const { munmap(data, size); }

}  // namespace nimbrel
