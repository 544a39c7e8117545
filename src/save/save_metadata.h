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
    /// Decides whether there is anything to record.
    explicit MetadataUpdate(const SaveJob& job);

    /// Sets the dates and the revision label of the draft, and stores the packet in its catalog.
    void apply();

    /// Makes the saved packet the document's, unless a host has edited the former one meanwhile.
    void documentHasMoved() const;

private:
    const SaveJob& job_;
    QDDoc doc_;
    uint32_t documentFlags_;
    bool wanted_;
    std::optional<std::string> packet_;
    uint32_t packetEdits_ = 0;
};

}  // namespace nimbrel
