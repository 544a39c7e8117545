// XObjects that may have lost the last page that draws them. Other pages may still list them, until a full save drops
// them.
#pragma once

#include "document/document.h"

namespace nimbrel {

/// Notes the XObjects in the resources of a page that goes, or gets other contents.
void noteOrphans(QDDoc doc, QabObj resources);

/// Says that an XObject has been added to a list. What a host adds before it has contents for it is no orphan.
void noteAddedXObject(QabObj list, QabObj xobject);

/// What has been noted. It stays so until the document moves to a file without them.
VisitedSet orphansOf(QDDoc doc);
void forgetOrphans(QDDoc doc);

}  // namespace nimbrel
