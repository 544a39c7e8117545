// The verb "save": a full, linearized or incremental save to another file or over the input.
#include <cstdio>
#include <filesystem>

#include "host.h"

namespace {

void releaseLocalPath(QUPathName path) { QUFileSysReleasePath(nullptr, path); }

void setTitle(QDDoc doc, const std::string& title) {
    const std::string text = toPdfText(title);
    QDDocSetInfo(doc, "Title", text.data(), int32_t(text.size()));
}

/// A page that cannot be taken apart stays as it is.
void rewriteContents(QDDoc doc, const Options& options) {
    forEachPage(options, QDDocGetNumPages(doc), [&](int index) {
        const auto warn = [&](const char* problem) {
            std::fprintf(stderr, "nimbrel: %s: Page %d stays as it is. %s\n", options.input.c_str(), index + 1,
                         problem);
        };
        const Page page(QDDocAcquirePage(doc, index));
        try {
            QDPageAcquireQDEContent(page.get());
        } catch (const LibraryError& failure) {
            return warn(failure.what());
        }
        if (!QDPageSetQDEContent(page.get())) warn("Its new content cannot be written.");
        QDPageReleaseQDEContent(page.get());
    });
}

}  // namespace

uint16_t saveFlags(const Options& options) {
    uint16_t flags = options.incremental ? QDSaveIncrementalToPath : QDSaveFull;
    if (options.linearize) flags |= QDSaveLinearized;
    if (options.optimize) flags |= QDSaveLinearized | QDSaveOptimize;
    if (options.jpeg) flags |= QDSavePreferJpeg;
    // A copy spares the document the move to the new file, but cannot replace the old one.
    std::error_code missing;
    return std::filesystem::equivalent(options.input, options.output, missing) ? flags : flags | QDSaveCopy;
}

void writeDocument(QDDoc doc, const std::string& output, QDDocSaveParams params) {
    const Owned<QUPathName, releaseLocalPath> path(QUPathFromPlatformPath(output.c_str()));
    params.size = sizeof params;
    params.path = path.get();
    try {
        QDDocSaveWithParams(doc, &params);
    } catch (const LibraryError& failure) {
        throw std::runtime_error(output + " cannot be written: " + failure.what());
    }
    reportOutput(QDDocGetNumPages(doc), output);
}

void saveDocument(const Options& options) {
    const Document doc = openDocument(options);
    if (options.title) setTitle(doc.get(), *options.title);
    if (options.rewrite) rewriteContents(doc.get(), options);
    if (options.cipher) chooseEncryption(doc.get(), options);

    if (options.quality) {
        const QDDocParams settings{QDDocParamQuality, *options.quality};
        QDDocSetDocParams(doc.get(), &settings);
    }

    QDDocSaveParams params{};
    params.flags = saveFlags(options);
    if (options.objectStreams) params.options = QDSaveOptionObjectStreams | QDSaveOptionCompressStreams;
    // The library raises the version by itself for the older ciphers only.
    if (options.cipher && options.cipher->method == StdSecurityAESV3) params.majorVersion = 2;
    writeDocument(doc.get(), options.output, params);
}
