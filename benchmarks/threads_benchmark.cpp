// Threads should draw nearly as many pages a second as processes do, which share nothing.
#include <benchmark/benchmark.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "common/picture.h"
#include "generated_file.h"

namespace nimbrel {
namespace {

constexpr int workers = 6;
constexpr int pageCount = 600;

/// Pages of text that changes its font at every word, as manuals do.
test::Objects pagesOfText() {
    constexpr int fonts = 8, lines = 50, wordsInLine = 8;
    constexpr const char* names[] = {"Times-Roman", "Times-Bold", "Times-Italic", "Courier",
                                     "Helvetica",   "Symbol",     "Courier-Bold", "Helvetica-Bold"};
    // Pages are objects 3 to 602, fonts 603 to 610 and contents 611 to 1210, so the loops below
    // must push them in this order.
    const int firstFont = 3 + pageCount, firstContent = firstFont + fonts;
    std::string kids, fontList, content = "BT 12 TL 40 750 Td ";
    for (int i = 0; i < pageCount; ++i) kids += formatted("%d 0 R ", 3 + i);
    for (int i = 0; i < fonts; ++i) fontList += formatted("/Face%d %d 0 R", i, firstFont + i);
    // As 5 and 8 share no factor, the fonts come as 0, 5, 2, 7, 4, 1, 6, 3 and then again, so no
    // two neighbours have the same one. Every eighth word ends its line.
    for (int i = 0; i < lines * wordsInLine; ++i)
        content += formatted("/Face%d %d Tf (word%d ) Tj %s ", i * 5 % fonts, 9 + i % 3, i,
                             i % wordsInLine == wordsInLine - 1 ? "T*" : "");
    test::Objects objects = {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/MediaBox[0 0 612 792]/Resources<</Font<<" +
                                                                  fontList + ">>>>/Kids[" + kids +
                                                                  formatted("]/Count %d>>", pageCount)};
    for (int i = 0; i < pageCount; ++i)
        objects.push_back(formatted("<</Type/Page/Parent 2 0 R/Contents %d 0 R>>", firstContent + i));
    for (const char* name : names) objects.push_back(formatted("<</Type/Font/Subtype/Type1/BaseFont/%s>>", name));
    for (int i = 0; i < pageCount; ++i) objects.push_back(test::stream("", content + "ET"));
    return objects;
}

void drawShareOf(QDDoc doc, int worker) {
    const LibraryFrame errorsThrow;
    const HostTurn callsHaveTheirOwnBounds;
    // Worker 2 draws pages 2, 8, 14 and so on up to 596, so each page is drawn once and each
    // worker gets 100.
    for (int i = worker; i < pageCount; i += workers) {
        const PagePtr page = acquirePage(doc, i);
        test::Picture(page.get()).draw(page.get());
    }
}

// The jthreads join when the vector is destroyed, so work, taken by reference, outlives them all.
// The worker number is copied, as the loop changes it.
void onThreads(const auto& work) {
    std::vector<std::jthread> threads;
    for (int worker = 0; worker < workers; ++worker) threads.emplace_back([&, worker] { work(worker); });
}

void inProcesses(const auto& work) {
    for (int worker = 0; worker < workers; ++worker)
        if (fork() == 0) {
            work(worker);
            // Leaves without running destructors, so a child does not clean up what its parent
            // still uses, such as the temporary file, nor go on with the loop.
            _exit(0);
        }
    // wait fails once no child is left, which ends the loop.
    while (wait(nullptr) > 0) {
    }
}

/// Every round runs in a process of its own, so that none finds the caches filled.
void drawPages(benchmark::State& state, const auto& draw) {
    const TemporaryFile file = generatedFile(pagesOfText());
    for (auto _ : state) {
        if (fork() == 0) {
            draw(file);
            _exit(0);
        }
        wait(nullptr);
    }
    state.SetItemsProcessed(state.iterations() * pageCount);
}

void drawInProcesses(benchmark::State& state) {
    drawPages(state, [](const TemporaryFile& file) {
        inProcesses([&](int worker) { drawShareOf(openDocument(file).get(), worker); });
    });
}
// The drawing happens in child processes, whose CPU time is not that of the benchmark process, so
// the rate has to come from the wall clock.
BENCHMARK(drawInProcesses)->UseRealTime()->Unit(benchmark::kMillisecond);

void drawOnThreadsWithADocumentEach(benchmark::State& state) {
    drawPages(state, [](const TemporaryFile& file) {
        onThreads([&](int worker) { drawShareOf(openDocument(file).get(), worker); });
    });
}
BENCHMARK(drawOnThreadsWithADocumentEach)->UseRealTime()->Unit(benchmark::kMillisecond);

void drawOnThreadsThatShareADocument(benchmark::State& state) {
    drawPages(state, [](const TemporaryFile& file) {
        // Opened before the threads start, and closed only after onThreads has joined them.
        const DocPtr doc = openDocument(file);
        onThreads([&](int worker) { drawShareOf(doc.get(), worker); });
    });
}
BENCHMARK(drawOnThreadsThatShareADocument)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nimbrel
