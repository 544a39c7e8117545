// Opening and saving: the cost per page should not depend on the number of pages.
#include <benchmark/benchmark.h>
#include <nimbrel/save.h>

#include "document/document.h"
#include "objects/document_record.h"
#include "objects/writer.h"

namespace nimbrel {
namespace {

TemporaryFile temporaryFile() { return TemporaryFile(QUFileSysOpenTempFile(nullptr, nullptr, fileMode::UpdateNew)); }

/// Pages that each have contents and a link, and share a font.
TemporaryFile generatedFile(uint32_t pages) {
    constexpr uint32_t firstPage = 4, objectsPerPage = 3;
    TemporaryFile file = temporaryFile();
    QabOutput out(file.get());
    std::vector<uint32_t> offsets{0};
    const auto begin = [&] { offsets.push_back(QabDocWriteFormat(out, "\n%zu 0 obj\n", offsets.size())); };

    out.write("%PDF-1.7");
    begin();
    out.write("<</Type/Catalog/Pages 2 0 R>>endobj");
    begin();
    QabDocWriteFormat(out, "<</Type/Pages/MediaBox[0 0 612 792]/Count %u/Kids[", pages);
    for (uint32_t i = 0; i < pages; ++i) QabDocWriteFormat(out, "%u 0 R ", firstPage + i * objectsPerPage);
    out.write("]>>endobj");
    begin();
    out.write("<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj");
    for (uint32_t i = 0; i < pages; ++i) {
        const uint32_t page = firstPage + i * objectsPerPage;
        begin();
        QabDocWriteFormat(out, "<</Type/Page/Parent 2 0 R/Resources<</Font<</F 3 0 R>>>>");
        QabDocWriteFormat(out, "/Contents %u 0 R/Annots[%u 0 R]>>endobj", page + 1, page + 2);
        begin();
        QabDocWriteFormat(out, "<</Length 36>>stream\nBT/F 12 Tf 72 720 Td(%09u)Tj ET\nendstream endobj", i);
        begin();
        QabDocWriteFormat(out, "<</Subtype/Link/Rect[72 700 300 712.5]/Dest[%u 0 R/Fit]>>endobj", firstPage);
    }

    const uint32_t table = QabDocWriteFormat(out, "\nxref\n0 %zu\n", offsets.size()) + 1;
    for (const uint32_t offset : offsets) QabDocWriteFormat(out, "%010u 00000 %c \n", offset + 1, offset ? 'n' : 'f');
    QabDocWriteFormat(out, "trailer<</Size %zu/Root 1 0 R>>\nstartxref\n%u\n%%%%EOF\n", offsets.size(), table);
    out.flush();
    return file;
}

void saveCopy(benchmark::State& state, uint16_t flags, uint32_t options) {
    const TemporaryFile source = generatedFile(state.range());
    const PathPtr target(QUFileSysGetTempPathName(nullptr, nullptr));
    for (auto _ : state) {
        const DocPtr doc(QDDocOpenFromQUFile(source.get(), nullptr, false));
        QDDocSaveParams params{
            .size = sizeof params, .flags = uint16_t(flags | QDSaveCopy), .path = target.get(), .options = options};
        QDDocSaveWithParams(doc.get(), &params);
    }
    QUFileSysRemoveFile(nullptr, target.get());
    state.SetItemsProcessed(state.iterations() * state.range());
}

void pageCounts(benchmark::internal::Benchmark* run) { run->Arg(1'000)->Arg(50'000)->Unit(benchmark::kMillisecond); }

BENCHMARK_CAPTURE(saveCopy, full, QDSaveFull, 0)->Apply(pageCounts);
BENCHMARK_CAPTURE(saveCopy, linearized, QDSaveFull | QDSaveLinearized, 0)->Apply(pageCounts);
BENCHMARK_CAPTURE(saveCopy, linearizedWithObjectStreams, QDSaveFull | QDSaveLinearized, QDSaveOptionObjectStreams)
    ->Apply(pageCounts);

}  // namespace
}  // namespace nimbrel
