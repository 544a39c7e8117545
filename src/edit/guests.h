// Elements that come from elsewhere, and what they bring along.
//
// An element that was read from a document stands for that document's objects, also where a host has put it into the
// content of another. Any other element belongs to the document that it was last written into, and so do the images,
// forms, patterns and graphics states that it is drawn with: whoever changes them there must not change their source.
#pragma once

#include <optional>

#include "document/resources/resource_copies.h"
#include "edit/content.h"
#include "edit/wrapper.h"

namespace nimbrel {

/// Brings the resources of elements into one document.
class GuestResources {
public:
    /// `standIns` are those of a content that is written again.
    explicit GuestResources(QabDoc target, const std::vector<StandIn>& standIns = {});
    ~GuestResources();
    GuestResources(const GuestResources&) = delete;
    GuestResources& operator=(const GuestResources&) = delete;

    /// What the target's resources can refer to in the place of `resource`.
    QabObj adopt(QabObj resource);

    /// For what hosts have made.
    const std::vector<StandIn>& standIns() const { return standIns_; }

private:
    const QabDoc target_;
    QDCopyTable copies_;
    /// None for a document that is only open at object level.
    std::optional<ResourceReuse> reuse_;
    std::vector<StandIn> standIns_;
};

/// Gives what the elements are drawn with all that it uses of the resources around it. That comes before any of it is
/// copied, since one may be among the resources of another.
void completeResources(const QDEContentRec& content);

/// Gives the elements of a document's own content objects of that document in the place of others'. What hosts have
/// made stays with their elements, which they may go on to write into other documents. Returns whether there is any, or
/// an element that is in another content too: then whoever changes what the content has, changes more than its page.
bool settleGuests(QDEContentRec& content, QabDoc doc);

/// Whether other contents were written with elements of this one.
bool hasSharedElements(const QDEContentRec& content);

}  // namespace nimbrel
