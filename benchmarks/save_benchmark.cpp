// Opening and saving: the cost per page should not depend on the number of pages.
#include <benchmark/benchmark.h>
#include <nimbrel/save.h>

#include "generated_file.h"

namespace nimbrel {
namespace {

/// Pages that each have contents and a link, and share a font.
test::Objects linkedPages(uint32_t pages) {
    // Objects 1 to 3 are the catalog, the page tree and the font. Page i then takes three numbers,
    // for itself, its contents and its link: page 2 has 10, 11 and 12.
    constexpr uint32_t firstPage = 4, objectsPerPage = 3;
    // Object 2 is left empty to hold its number until the loop has gathered all kids.
    test::Objects objects = {"<</Type/Catalog/Pages 2 0 R>>", "", "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"};
    std::string kids;
    for (uint32_t i = 0; i < pages; ++i) {
        const uint32_t page = firstPage + i * objectsPerPage;
        kids += formatted("%u 0 R ", page);
        objects.push_back("<</Type/Page/Parent 2 0 R/Resources<</Font<</F 3 0 R>>>>" +
                          formatted("/Contents %u 0 R/Annots[%u 0 R]>>", page + 1, page + 2));
        // Nine digits give each page a text of its own while all contents have the same length.
        objects.push_back(test::stream("", formatted("BT/F 12 Tf 72 720 Td(%09u)Tj ET", i)));
        objects.push_back(formatted("<</Subtype/Link/Rect[72 700 300 712.5]/Dest[%u 0 R/Fit]>>", firstPage));
    }
    objects[1] = formatted("<</Type/Pages/MediaBox[0 0 612 792]/Count %u/Kids[", pages) + kids + "]>>";
    return objects;
}

void saveCopy(benchmark::State& state, uint16_t flags, uint32_t options) {
    const TemporaryFile source = generatedFile(linkedPages(state.range()));
    const PathPtr target(QUFileSysGetTempPathName(nullptr, nullptr));
    for (auto _ : state) {
        // Opened in every round, so the time covers both opening and saving, and no save starts
        // from a document that was saved before.
        const DocPtr doc = openDocument(source);
        QDDocSaveParams params{
            .size = sizeof params, .flags = uint16_t(flags | QDSaveCopy), .path = target.get(), .options = options};
        QDDocSaveWithParams(doc.get(), &params);
    }
    // All rounds write to the same path, so one removal at the end is enough.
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
