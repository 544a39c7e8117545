// The input is a whole file. It is opened, its first and last pages are drawn and read, the first one is rewritten, its
// pages are merged and printed, and it is saved.
#include <nimbrel/save.h>

#include "common/document_work.h"
#include "fuzzer.h"

namespace nimbrel::test {
namespace {

struct SaveKind {
    uint16_t flags;
    uint32_t options;
};

constexpr SaveKind saveKinds[] = {
    {QDSaveFull | QDSaveCopy, 0},
    {QDSaveFull, QDSaveOptionObjectStreams | QDSaveOptionCompressStreams},
    {QDSaveFull | QDSaveLinearized | QDSaveCopy, QDSaveOptionObjectStreams},
    {QDSaveFull | QDSaveLinearized | QDSaveOptimize, 0},
    {QDSaveIncrementalToPath, 0},
};

void save(const TestDoc& doc, const SaveKind& kind) {
    const PathPtr path(QUPathFromPlatformPath(doc.file().folder().file("saved.pdf").c_str()));
    QDDocSaveParams params{.size = sizeof params, .flags = kind.flags, .path = path.get(), .options = kind.options};
    QDDocSetInfo(doc, "Title", "New", 3);
    QDDocSaveWithParams(doc, &params);
}

/// Brings all pages into a new document twice, since the second time meets what the first has brought.
void mergeAndPrint(const TestDoc& doc, size_t variant) {
    const DocPtr both = merged({doc, doc});
    postScriptOf(both.get(), QDDocGetNumPages(both.get()) - 1, uint32_t(variant % 4));
}

}  // namespace

void fuzz(ByteView input) {
    const TestDoc doc(asText(input), Repair::Allowed);
    const size_t variant = input.size();
    drawAndExtract(doc, 0, variant);
    attempt([&] { rewriteContent(doc, 0); });
    attempt([&] { mergeAndPrint(doc, variant); });
    save(doc, saveKinds[variant % std::size(saveKinds)]);
    // Most saves move the document to the new file, and it must go on working there.
    drawAndExtract(doc, QDDocGetNumPages(doc) - 1, variant);
}

}  // namespace nimbrel::test
