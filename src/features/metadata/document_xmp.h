// A document's XMP packet, and what opening and saving do with it.
#pragma once

#include <nimbrel/metadata.h>

#include "document/attachments.h"
#include "features/metadata/xmp_packet.h"
#include "objects/access.h"
#include "support/text/text.h"

namespace nimbrel {

/// What a packet claims that its document keeps to.
struct ClaimedStandards {
    bool pdfX = false;
    /// 0 for no PDF/A.
    int32_t pdfaPart = 0;
    int32_t pdfaRevision = 0;
};

class DocumentXmp {
public:
    /// Reads the Metadata stream. It is parsed only when the packet is needed, which most hosts never do.
    explicit DocumentXmp(QDDoc doc);

    /// Takes in what has been changed through the catalog and the Info dictionary. New metadata replace the packet with
    /// all its edits. Of Info, only what has changed holds over the packet.
    void followObjects();
    /// Says that the packet agrees with both.
    void agreesWithObjects();

    /// False only if the packet has not been parsed yet and its stream does not hold these bytes.
    bool mayContain(std::string_view text) const;
    /// True only if the packet has not been parsed yet and its stream holds these bytes.
    bool streamContains(std::string_view text) const;

    /// The file's packet, or one made from the Info dictionary when the file has none that can be parsed.
    XmpPacket& packet();
    void replacePacket(XmpPacket packet);

    const ClaimedStandards& standards();

    /// These two do not announce the change.
    void setProperty(XmlNamespace space, std::string_view name, std::string_view value);
    bool mergeKeywords();

    /// Counts a change, and returns the packet for the listeners.
    TextPtr noteChange();
    /// Marks the document as changed and tells the listeners.
    void announceChange();

    /// Whether the packet has changed since it was read or stored.
    bool isEdited() const { return edits_ > 0; }
    /// So many times.
    uint32_t edits() const { return edits_; }
    void wasStored();
    void objectsRenumbered(const ObjectRenumbering&) { agreesWithObjects(); }

    /// Whether saving the packet would destroy a Metadata stream that could not be understood.
    bool standsInForStream() const { return standsInForStream_; }
    /// The host has said what the metadata are to be.
    void supersedeStream() { standsInForStream_ = false; }

private:
    /// An object and its lastChangeOf.
    using ObjectState = std::pair<ObjKey, uint32_t>;
    ObjectState streamNow() const;
    ObjectState infoNow() const;

    ListItems listItems() const;

    QDDoc doc_;
    /// The catalog's Metadata and the Info dictionary, as the packet has taken them in.
    ObjectState stream_, info_;
    std::vector<DictPair> infoEntries_;
    /// Dropped once the packet exists.
    std::string streamData_;
    std::optional<XmpPacket> packet_;
    bool standsInForStream_ = false;
    uint32_t edits_ = 0;
    /// Until the packet changes.
    std::optional<ClaimedStandards> standards_;
};

/// In step with the document's objects. Throws for a null document.
DocumentXmp& xmpOf(QDDoc doc);

/// Never throws. Threads that draw one document may all ask.
bool claimsPdfX(QDDoc doc);

/// The packet for the catalog's Metadata stream; nothing when a save must leave that stream as it is. With a date, that
/// becomes the packet's xmp:ModifyDate and xmp:MetadataDate.
std::optional<std::string> QabDocPrepareXMPForSave(QDDoc doc, const std::optional<std::string>& pdfDate = {});

/// Makes a packet that a save has written the document's.
void takeSavedXmp(QDDoc doc, DocumentXmp& xmp, std::string_view packet);

}  // namespace nimbrel
