#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

namespace nimbrel {

/// A resource or font file, mapped read-only so that only the pages that are touched cost memory.
class MappedFile {
public:
    /// Nothing unless the path names a regular file that this process may read. Throws if it cannot be read just now.
    static std::optional<MappedFile> open(const std::string& path);
    /// The same for a file that is open already, and stays so.
    static std::optional<MappedFile> ofDescriptor(int descriptor);

    std::span<const uint8_t> bytes() const { return {data_.get(), data_.get_deleter().size}; }

private:
    struct Unmap {
        size_t size;
        void operator()(uint8_t* data) const;
    };

    /// Answers an errno value if the file cannot be mapped, and 0 for what is no regular file.
    static int map(int descriptor, std::optional<MappedFile>& file);

    MappedFile(void* data, size_t size) : data_(static_cast<uint8_t*>(data), {size}) {}

    std::unique_ptr<uint8_t, Unmap> data_;
};

}  // namespace nimbrel
