// One save in progress: what was asked for, and the way back to the host.
#pragma once

#include <nimbrel/save.h>

#include <functional>

#include "document/document.h"
#include "features/metadata/document_xmp.h"
#include "objects/access.h"
#include "objects/draft.h"
#include "objects/load_watch.h"
#include "objects/write/writer.h"
#include "save/image_uses.h"

namespace nimbrel {

struct SaveJob {
    QDDoc doc;
    QabDoc objects;
    /// Its flags are corrected where the save has to differ from what they ask for.
    QDDocSaveParams& params;

    /// What is really done, which need not be what the record asks.
    uint16_t flags = 0;
    uint32_t options = 0;
    /// The file is too big for the passes that only make it smaller.
    bool large = false;

    // Settled by planSave. A host asks for QDSaveKeepUnreachable when it saves in the midst of its work.

    /// Not in the midst of work: new numbers would leave the host none of its unreachable objects.
    bool linearizes = false;
    /// Only objects that can be reached are written. A large document is spared the search for them, unless the others
    /// have to be known because they are kept.
    bool writesOnlyReachable = false;
    /// Objects that are left out move to a side file, where the host can still use them. A copy moves nothing.
    bool keepsLeftOut = false;
    /// Pages lose ProcSet and the images that they do not draw, a version below 1.3 is raised, PDF/A-4 loses its Info,
    /// and QDDocFlagNoNewInfo ends with an update. In the midst of work, what seems superfluous may be needed again.
    bool tidies = false;
    /// Whoever works along is told when the file itself is written.
    bool announcesWriting = false;
    /// The interface promises that a save in the midst of work runs to its end.
    bool canBeCancelled = false;
    /// Streams without a filter, or with a weaker one, get Flate.
    bool compresses = false;
    /// In the midst of work, only documents on the default file system can be updated.
    bool updatesOnlyDefaultFileSys = false;

    std::optional<PdfVersion> requestedVersion = {};
    /// Whether the host has marked objects and wants to know where they are.
    bool reportsObjects = false;

    /// What the save prepares and writes in place of the document's own objects.
    std::unique_ptr<Draft> draft = {};
    /// The page dictionaries in order, as they were when the draft was made. Null for a direct one, which is no object
    /// of the draft.
    std::vector<QabObj> pages = {};
    /// The template pages, which scripts may insert. They can share resources with the others.
    std::vector<QabObj> hiddenPages = {};
    /// For an update: by number, the objects that could be reached then.
    std::vector<bool> reachable = {};

    ClaimedStandards standards = {};

    /// Filled by an optimizing save.
    ImageUses imageUses = {};

    LoadWatch loads{*doc->objects};

    /// Off while the file is written again, since a host's procedure has changed the document.
    bool callsHost = true;
    /// Whether one has changed it since the draft was made. The two share objects, so the file may then lack something.
    mutable bool hostHasEdited = false;

    /// Where a marked object stands in the file.
    struct Report {
        QabObj object;
        uint32_t position, length;
    };
    mutable std::vector<Report> reports = {};

    bool has(uint16_t flag) const { return (flags & flag) != 0; }
    bool hasOption(uint32_t option) const { return (options & option) != 0; }
    bool optimizesImages() const { return linearizes && has(QDSaveOptimize); }

    /// Has `out` note the marked objects in `reports`.
    void followMarkedObjects(OutputSink& out) const;
    /// Tells the host of them.
    void sendReports() const;
    /// To be called when all is written. The host can change nothing any more.
    void prepareCommit() const;

    /// Throws when the host wants the save to stop.
    void checkCancelled() const;
    void setProgress(int32_t percent) const;
    /// Checks for a cancel and reports the progress of a pass over `total` object numbers.
    void step(uint32_t number, uint32_t total) const;

private:
    /// Runs `call` on the document as it is without the save. Throws if the host has changed it, even if that was only
    /// by having a page read.
    template <class Call>
    void callHostAside(Call call) const;
};

/// PDF/A-4 forbids the Info dictionary.
inline bool isPdfA4(const SaveJob& job) { return job.standards.pdfaPart == 4 && job.standards.pdfaRevision >= 2020; }

/// The document's page dictionaries in order; the null object where the page tree leads to none.
std::vector<QabObj> pageObjectsOf(QDDoc doc);

/// Replaces a direct catalog or Info dictionary. The strings of a trailer are never encrypted, and that of a linearized
/// file has room for references only.
void makeTrailerEntriesIndirect(QabDoc objects);

/// An object stream or a cross-reference stream. They describe the file that they are in, and no other.
bool isFileStructure(QabObj object);

/// Whether an object can be in no object stream: other streams, and signatures, which must keep a place in the file
/// that their byte range can leave out.
bool QDSaveObjNeedsPlain(QabObj object);

}  // namespace nimbrel
