// What a save records about itself in the Info dictionary and in the XMP packet.
#pragma once

#include "save/save_job.h"

namespace nimbrel {

/// Puts the edited XMP packet into the catalog's Metadata stream.
void storeXmpPacket(QDDoc doc);

/// Tells the object layer which stream the catalog's metadata are.
void noteMetadataNumber(QabDoc objects);

class MetadataUpdate {
public:
    /// Decides whether there is anything to record, and makes the strings of Info direct.
    explicit MetadataUpdate(const SaveJob& job);

    /// Sets the dates and the revision label, and stores the packet in the catalog.
    void apply() const;

private:
    QDDoc doc_;
    uint32_t documentFlags_;
    bool wanted_;
};

}  // namespace nimbrel
