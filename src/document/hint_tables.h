// Where the parts of a linearized file lie, as its hint stream tells (ISO 32000-1, F.4).
#pragma once

#include <nimbrel/types.h>

#include <optional>
#include <vector>

#include "support/bytes.h"

namespace nimbrel {

/// Objects with consecutive numbers that lie together in the file.
struct ObjectGroup {
    uint32_t firstObject = 0;
    uint32_t objectCount = 0;
    uint32_t offset = 0;
    uint32_t length = 0;
    /// Indices of the shared groups that these objects refer to.
    std::vector<uint32_t> sharedGroups;
    /// Set from the start for what lies in the first page's section.
    bool fetched = false;
};

struct QDHintTables {
    std::vector<ObjectGroup> pages;
    std::vector<ObjectGroup> shared;

    struct Thumbnail {
        uint32_t page;
        ObjectGroup group;
    };
    std::vector<Thumbnail> thumbnails;
    ObjectGroup sharedByThumbnails;

    std::optional<ObjectGroup> outlines, threads, destinations, info, form;
};

/// Reads the hint stream of a document that was opened remotely. Fails for tables that the data cannot back.
QDHintTables readHintTables(QabDoc objects);

}  // namespace nimbrel
