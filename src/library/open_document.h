// The steps that every way of opening a document shares.
#pragma once

#include "document/document.h"

namespace nimbrel {

struct OpenRequest {
    /// At most one of the two procedures is given.
    QDAuthProc authorize = nullptr;
    QDAuthProcEx authorizeEx = nullptr;
    void* clientData = nullptr;
    const char* password = nullptr;

    bool repair = false;
    /// Returns the open document of the same file, if there is one, and lets later opens share a new one.
    bool reuse = true;
    bool announce = true;
};

/// The open document of the same file, with a new reference; null when there is none that may be shared.
DocPtr findSharedDocument(QUFile file);

/// Opens a document over a file that stays the caller's.
DocPtr QDDocOpenCore(QUFile file, const OpenRequest& request);

using NewDocument = std::unique_ptr<QDDocRec>;

/// A record that owns `objects`, which were opened over `file`.
NewDocument QDDocRecNew(QUFile file, ObjectsPtr objects);

QabDocOpenParams openParamsFor(QUFile file, bool repair);

/// Finds the document's security handler and has it grant access, or fails.
void unlockDocument(QDDoc doc, const OpenRequest& request);

/// Registers and announces a document whose pages have been read. After a failure it is gone.
DocPtr publishDocument(NewDocument doc, const OpenRequest& request);

/// Closes every open document, whatever its references.
void QDDocRegistryCloseAll();

}  // namespace nimbrel
