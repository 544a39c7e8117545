// What contents ask of their resources in vain.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Takes note of a name that a drawn content has not found among its resources. It may show something else as soon as
/// they have one of that name.
void noteMissingResource(QabDoc doc, QUAtom name);

/// Whether any content of the document has missed a resource of that name.
bool isResourceMissed(QDDoc doc, QUAtom name);

}  // namespace nimbrel
