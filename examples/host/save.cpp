// The verb "save": a full, linearized or incremental save to another file or over the input.
#include <filesystem>

#include "host.h"

namespace {

void releaseLocalPath(QUPathName path) { QUFileSysReleasePath(nullptr, path); }

void setTitle(QDDoc doc, const std::string& title) {
    const Owned<QUText, QUTextDestroy> text(QUTextFromUnicode(title.c_str(), QUUTF8));
    int32_t length = 0;
    const Owned<char*, QUfree> string(QUTextGetQDTextCopy(text.get(), &length));
    QDDocSetInfo(doc, "Title", string.get(), length);
}

uint16_t saveFlags(const Options& options) {
    uint16_t flags = options.incremental ? QDSaveIncrementalToPath : QDSaveFull;
    if (options.linearize) flags |= QDSaveLinearized;
    // A copy spares the document the move to the new file, but cannot replace the old one.
    std::error_code missing;
    return std::filesystem::equivalent(options.input, options.output, missing) ? flags : flags | QDSaveCopy;
}

}  // namespace

void saveDocument(const Options& options) {
    const Document doc = openDocument(options);
    if (options.title) setTitle(doc.get(), *options.title);

    const Owned<QUPathName, releaseLocalPath> path(QUPathFromPlatformPath(options.output.c_str()));
    QDDocSaveParams params{};
    params.size = sizeof params;
    params.flags = saveFlags(options);
    params.path = path.get();
    if (options.objectStreams) params.options = QDSaveOptionObjectStreams | QDSaveOptionCompressStreams;
    QDDocSaveWithParams(doc.get(), &params);
}
