// The memory of off-screen rasters. A page with many groups and masks frees and allocates megabytes for each of them;
// left to the allocator, most of its time would go into having the system map the same pages again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace nimbrel {

struct RasterBlockRelease {
    size_t size = 0;
    void operator()(uint8_t* block) const noexcept;
};

using RasterBlock = std::unique_ptr<uint8_t[], RasterBlockRelease>;

/// At least `size` bytes of undefined content; null for 0.
RasterBlock allocateRasterBlock(size_t size);

/// While one of these lives, on any thread, a few large blocks that were released are kept for the next request.
class RasterRecycling {
public:
    RasterRecycling();
    ~RasterRecycling();
    RasterRecycling(const RasterRecycling&) = delete;
    RasterRecycling& operator=(const RasterRecycling&) = delete;
};

}  // namespace nimbrel
